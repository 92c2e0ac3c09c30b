#include "simulator/window/mouse_finger.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/scroll_view.h"

namespace dulm {
namespace {

TEST(MouseFinger, EachClickOfTheWheelScrollsAsFarHoweverSlowlyItTurns) {
    SimulatedWorld world;
    const auto window = make<UIWindow>();
    window->makeKeyAndVisible();
    const auto list = make<UIScrollView>(window->bounds());
    list->setContentSize({100, 4000});
    window->addSubview(list);
    const auto finger = make<MouseFinger>();
    const double end = list->contentSize().height - list->bounds().height;
    const struct {
        double from;
        std::vector<int> clicks;
        double to;
    } cases[] = {{1000, {1, 1, 1}, 1120}, {1000, {-1, -1, 1}, 960}, {1000, {1, -1}, 1000}, {0, {-1}, 0}, {end - 30, {1, 1}, end}};
    for (const auto& c : cases)
        for (const Duration pause : {0ms, 50ms, 1000ms}) {
            list->setContentOffset({0, c.from});
            for (const int click : c.clicks) {
                finger->turnWheel({50, 50}, click);
                world.run(pause);
            }
            world.run(2s);
            EXPECT_EQ(list->contentOffset().y, c.to) << "from " << c.from << " every " << seconds(pause);
        }
}

}  // namespace
}  // namespace dulm
