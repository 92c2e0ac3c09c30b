#include "simulator/window/mouse_finger.h"

#include <gtest/gtest.h>

#include "ui/kit/core/testing/screen_world.h"
#include "ui/kit/dialogs/sheets/bottom_sheet_controller.h"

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
    } cases[] = {{1000, {1, 1, 1}, 1117}, {1000, {-1, -1, 1}, 961}, {1000, {1, -1}, 1000}, {0, {-1}, 0}, {end - 30, {1, 1}, end}};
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

TEST(MouseFinger, OneClickThrowsNoSheetAway) {
    ScreenWorld screen;
    const auto content = make<UIViewController>();
    content->setView(make<UIScrollView>());
    const auto sheet = make<FUEBottomSheetController>(content);
    screen.root->presentViewController(sheet, true);
    screen.world.run(1s);
    const CGRect place = content->view()->accessibilityFrame();
    const auto finger = make<MouseFinger>();
    finger->turnWheel(place.center(), -1);
    screen.world.run(1s);
    EXPECT_EQ(content->view()->accessibilityFrame(), place);
}

}  // namespace
}  // namespace dulm
