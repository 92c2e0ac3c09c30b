#include "platform/ui/view.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/button.h"
#include "platform/ui/window.h"

namespace dulm {

struct Recorder : UIView {
    Recorder(std::string name, std::vector<std::string>& calls) : name(std::move(name)), calls(calls) {}
    void note(const std::string& call) { calls.push_back(name + " " + call); }
    void willMoveToSuperview(UIView* view) override { note(view ? "willMoveToSuperview" : "willLeaveSuperview"); }
    void didMoveToSuperview() override { note("didMoveToSuperview"); }
    void willMoveToWindow(UIWindow* window) override { note(window ? "willMoveToWindow" : "willLeaveWindow"); }
    void didMoveToWindow() override { note("didMoveToWindow"); }
    void didAddSubview(UIView&) override { note("didAddSubview"); }
    void willRemoveSubview(UIView&) override { note("willRemoveSubview"); }
    std::string name;
    std::vector<std::string>& calls;
};

TEST(Views, AreToldWhereTheyMove) {
    SimulatedWorld world;
    auto window = make<UIWindow>();
    std::vector<std::string> calls;
    auto outer = make<Recorder>("outer", calls), inner = make<Recorder>("inner", calls);
    outer->addSubview(inner);
    EXPECT_EQ(calls, (std::vector<std::string>{"inner willMoveToSuperview", "inner didMoveToSuperview", "outer didAddSubview"}));
    calls.clear();
    window->addSubview(outer);
    EXPECT_EQ(calls, (std::vector<std::string>{"outer willMoveToSuperview", "outer willMoveToWindow", "inner willMoveToWindow",
                                               "outer didMoveToWindow", "inner didMoveToWindow", "outer didMoveToSuperview"}));
    calls.clear();
    window->addSubview(inner);  // straight from one superview to the other
    EXPECT_EQ(calls, (std::vector<std::string>{"inner willMoveToSuperview", "outer willRemoveSubview", "inner didMoveToSuperview"}));
    EXPECT_EQ(window->subviews(), (std::vector<std::shared_ptr<UIView>>{outer, inner}));
    EXPECT_EQ(window->layer()->sublayers(), (std::vector{outer->layer(), inner->layer()}));
}

TEST(Views, AnimateFromWhatShowsToWhatHolds) {
    SimulatedWorld world;
    auto view = make<UIView>(CGRect(0, 0, 10, 10));
    std::vector<bool> ends;
    auto move = [&](double to) {
        UIView::animateWithDuration(
            1, 0, UIViewAnimationOptionCurveLinear | UIViewAnimationOptionBeginFromCurrentState,
            [&] {
                view->setCenter({to, 0});
            },
            [&](bool finished) { ends.push_back(finished); });
    };
    move(105);
    EXPECT_EQ(view->center(), (CGPoint{105, 0}));
    world.run(500ms);
    EXPECT_NEAR(view->layer()->presentationLayer()->position().x, 55, 1e-6);
    move(5);  // turns back half way
    world.run(500ms);
    EXPECT_EQ(ends, std::vector{false});
    EXPECT_NEAR(view->layer()->presentationLayer()->position().x, 30, 1e-6);
    world.run(500ms);
    EXPECT_EQ(ends, (std::vector{false, true}));
    EXPECT_FALSE(view->layer()->isAnimating());
}

}  // namespace dulm
