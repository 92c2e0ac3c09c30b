/*
 * Tests the ink layer and the touch controller that drives it, in simulated time and with
 * simulated fingers. Ink puts a 100 by 40 ink view into a base view at (50, 50), and InkTouches
 * adds a delegate that records where ink spreads. The tests let time pass with world.run, then
 * compare the ripple list, the layer values shown at that moment and the completion flags. Most
 * expected numbers follow from the view's size and the layer's timing constants.
 */
#include "ui/kit/core/ink_view.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/touch_screen.h"
#include "ui/kit/core/ink_touch_controller.h"

namespace dulm {
namespace {

// Members are built in the order they are declared: the world comes before the views that run in
// it, and the ink before the reference to its layer.
struct Ink : testing::Test {
    Ink() {
        window->makeKeyAndVisible();
        base->addSubview(ink);
        window->addSubview(base);
        world.run(10ms);
    }
    SimulatedWorld world;
    const std::shared_ptr<UIWindow> window = make<UIWindow>();
    const std::shared_ptr<UIView> base = make<UIView>(CGRect(50, 50, 100, 40));
    const std::shared_ptr<BWLInkView> ink = make<BWLInkView>(CGRect(0, 0, 100, 40));
    BWLInkLayer& layer = ink->inkLayer();

    // The ripple itself already holds its final transform, so growth can be seen in the
    // presentation layer alone. Without rotation, the matrix element a is the scale.
    static double shownScale(const CALayer& ripple) { return ripple.presentationLayer()->transform().a; }
};

TEST_F(Ink, GrowsFastAtFirstAndDriftsToTheCentre) {
    // The square root of 100² + 40² is 107.703, below the limit of 150. At 0.003 seconds a point
    // that takes 0.3231 seconds.
    EXPECT_NEAR(layer.rippleRadius(), 107.703, 1e-3);
    EXPECT_NEAR(layer.spreadDuration(), 0.3231, 1e-4);
    layer.maxRippleRadius = 0;
    EXPECT_EQ(layer.spreadDuration(), 1.1);

    bool done = false;
    ink->spreadFromPoint({10, 20}, [&] { done = true; });
    const auto ripple = layer.ripples().front();
    // Half of the 1.1 seconds that a spread without a limit takes.
    world.run(550ms);
    // About 0.888: at half time the ripple has 89% of its size and has drifted 35.5 of the 40
    // points to the centre, while the linear background is at 0.5.
    const double part = 1 - std::pow(80, -0.5);
    EXPECT_NEAR(shownScale(*ripple), part * layer.rippleRadius() / 20, 1e-6);
    EXPECT_NEAR(ripple->presentationLayer()->transform().tx, part * 40, 1e-6);
    EXPECT_NEAR(layer.backgroundFadeLayer()->presentationLayer()->opacity(), 0.5, 1e-6);
    EXPECT_FALSE(done);
    world.run(600ms);
    EXPECT_TRUE(done);
    // The animation is over by now, so this shows that the size stays.
    EXPECT_NEAR(shownScale(*ripple), layer.rippleRadius() / 20, 1e-9);
}

TEST_F(Ink, SpreadsOnOnlyWhenItHasNearlySpread) {
    struct Case {
        Duration held;
        bool fills, spreadsOn;
    };
    // Half of the spread is about 0.16 seconds, which lies between the first two cases. The last
    // one is held long enough, but without the background fill no ripple spreads on.
    for (auto& one : {Case{100ms, true, false}, Case{200ms, true, true}, Case{1s, true, true}, Case{1s, false, false}}) {
        layer.shouldFillBackgroundOnSpread = one.fills;
        ink->spreadFromPoint({50, 20});
        const auto ripple = layer.ripples().front();
        world.run(one.held);
        bool gone = false;
        ink->evaporateWithCompletion([&] { gone = true; });
        EXPECT_TRUE(layer.ripples().empty());
        EXPECT_EQ(ripple->animationForKey("RippleSpreadFurther") != nullptr, one.spreadsOn);
        // The layer's own opacity is 0 from the start of the fade; what is seen takes 0.3 seconds
        // to get there.
        EXPECT_EQ(ripple->opacity(), 0);
        // 250 ms is short of the 300 ms fade and 350 ms is past it, so the completion must come in
        // between.
        world.run(250ms);
        EXPECT_FALSE(gone);
        world.run(100ms);
        EXPECT_TRUE(gone);
        EXPECT_FALSE(ripple->superlayer());
    }
}

TEST_F(Ink, LetsGoOfTheOldestFirst) {
    for (int i = 0; i < 3; ++i) ink->spreadFromPoint({10.0 * i, 0});
    // A copy, since ripples() returns a reference to the list that the next call shortens.
    const auto ripples = layer.ripples();
    ink->evaporateToPoint({30, 30});
    EXPECT_EQ(layer.ripples(), (std::vector{ripples[1], ripples[2]}));
    // The first ripple was placed at (0, 0), so its translation equals the finger's position.
    const auto& condensed = ripples[0]->transform();  // a circle of 4 points around the finger
    EXPECT_NEAR(condensed.a * 20, 4, 1e-6);
    EXPECT_EQ((CGPoint{condensed.tx, condensed.ty}), (CGPoint{30, 30}));
    // Two ripples are still held, so the background stays until reset() takes the last one.
    EXPECT_EQ(layer.backgroundFadeLayer()->opacity(), 1);
    ink->reset();
    EXPECT_TRUE(layer.ripples().empty());
    EXPECT_EQ(layer.backgroundFadeLayer()->opacity(), 0);
    bool called = false;
    ink->evaporateWithCompletion([&] { called = true; });
    world.run(2s);
    EXPECT_FALSE(called);
}

// By default the delegate supplies no views, and the tests then use the ink view of the controller
// itself. With supplies set, the controller asks for a view at the touch, which may be null.
struct InkTouches : Ink {
    struct Delegate : NSObject, BWLInkTouchControllerDelegate {
        bool suppliesInkViews() const override { return supplies; }
        std::shared_ptr<BWLInkView> inkTouchControllerInkViewAtTouchLocation(BWLInkTouchController&, CGPoint) override { return ink; }
        bool shouldInkTouchControllerProcessInkTouches(BWLInkTouchController&) override { return allows; }
        void inkTouchControllerDidProcessInkView(BWLInkTouchController&, BWLInkView&, CGPoint at) override { spreads.push_back(at); }
        bool supplies = false, allows = true;
        std::shared_ptr<BWLInkView> ink;
        std::vector<CGPoint> spreads;
    };
    const std::shared_ptr<Delegate> delegate = make<Delegate>();
    UITouchScreen& screen = UITouchScreen::current();
    std::shared_ptr<BWLInkTouchController> control() { return make<BWLInkTouchController>(base, std::nullopt, delegate); }
};

TEST_F(InkTouches, ComesWithTheFingerAndFollowsItOut) {
    const auto controller = control();
    const auto finger = screen.down({60, 60});
    world.run(20ms);
    // The screen point (60, 60) is (10, 10) in the base view, which begins at (50, 50).
    EXPECT_EQ(delegate->spreads, (std::vector<CGPoint>{{10, 10}}));
    const auto ripple = controller->inkView()->inkLayer().ripples().at(0);
    // The base ends at x = 150, so 165 is 15 points outside and keeps the ripple. 175 is 25 points
    // outside and lets go of it.
    screen.move(finger, {165, 60});  // within 20 points of the edge
    EXPECT_EQ(controller->inkView()->inkLayer().ripples().size(), 1U);
    screen.move(finger, {175, 60});
    EXPECT_TRUE(controller->inkView()->inkLayer().ripples().empty());
    EXPECT_TRUE(ripple->animationForKey("RippleCondense"));
    screen.up(finger);

    delegate->allows = false;
    screen.up(screen.down({60, 60}));
    world.run(20ms);
    // Still the one spread from before: the refused touch added none.
    EXPECT_EQ(delegate->spreads.size(), 1U);
}

TEST_F(InkTouches, WaitsToSeeWhetherItIsAScroll) {
    const auto controller = control();
    controller->delayResponseToTouch = true;
    for (int i = 0; i < 3; ++i) {  // short taps, one soon after the other
        const auto finger = screen.down({60, 60});
        // Each tap lifts before the delay is over, so its ink must be dropped and must not turn up
        // during a later tap.
        world.run(60ms);
        screen.up(finger);
    }
    world.run(1s);
    const auto finger = screen.down({60, 60});
    // Two points of movement are enough to call the ink off, even though the finger then rests for
    // a second.
    screen.move(finger, {62, 60});
    world.run(1s);
    screen.up(finger);
    EXPECT_TRUE(delegate->spreads.empty());
    screen.down({60, 60});
    // Nothing at 90 ms and ink at 110 ms puts the end of the delay between the two.
    world.run(90ms);
    EXPECT_TRUE(delegate->spreads.empty());
    world.run(20ms);
    EXPECT_EQ(delegate->spreads.size(), 1U);
}

TEST_F(InkTouches, AnotherInkForEveryTouch) {
    delegate->supplies = true;
    const auto controller = control();
    EXPECT_FALSE(controller->inkView());
    const auto first = screen.down({60, 60});
    world.run(20ms);
    screen.up(first);
    EXPECT_TRUE(delegate->spreads.empty());  // there was none at that place
    delegate->ink = ink;
    const auto second = screen.down({60, 60});
    world.run(20ms);
    // Checked while the finger is down, because lifting it takes the ripple off the list.
    EXPECT_EQ(layer.ripples().size(), 1U);
    screen.up(second);
}

TEST_F(InkTouches, TwoFingersMakeNone) {
    const auto controller = control();
    // Without this a view gets only the first of several touches, and the test would not see two
    // fingers.
    base->multipleTouchEnabled = true;
    screen.down({{60, 60}, {80, 60}});
    world.run(1s);
    EXPECT_TRUE(delegate->spreads.empty());
}

}  // namespace
}  // namespace dulm
