/*
 * Runs layers, views and transactions on a simulated clock and checks what shows at chosen
 * moments. Time passes only through world.run, so the values expected can be worked out exactly.
 * Most tests compare two things: the presented value, read with shown, and the value the layer or
 * view itself holds. Completions and delegates write their names into calls, whose order and
 * moment are part of what is checked.
 */
#include "platform/ui/animation.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/view.h"

namespace dulm {

using Calls = std::vector<std::string>;

// Tests of views point layer at the view's own layer, so that shown reads from it. The world is
// declared first and so outlives the layer.
struct Animations : testing::Test {
    SimulatedWorld world;
    Calls calls;
    std::shared_ptr<CALayer> layer = make<CALayer>();

    // Works for key paths that lead to a number; for anything else std::get throws and the test
    // fails.
    double shown(const std::string& keyPath) const { return std::get<double>(layer->presentedValueForKeyPath(keyPath)); }
    // The returned function holds the fixture by pointer and the name by value, so it may be
    // called after the test's own locals are gone.
    std::function<void(bool)> noting(std::string name) {
        return [this, name](bool finished) { calls.push_back(name + (finished ? "" : " cut off")); };
    }
};

TEST_F(Animations, ShowOneValueWhileAnotherHolds) {
    CABasicAnimation fade("opacity");
    fade.toValue = 0.5;
    fade.duration = 1;
    layer->addAnimation(fade, "fade");
    fade.toValue = 0.0;  // the layer has its own copy
    layer->setOpacity(0.2);
    world.run(500ms);
    // The start of 1 was kept when the animation was added, so setting 0.2 afterwards doesn't move
    // it: 1 + (0.5 - 1) * 0.5 = 0.75.
    EXPECT_DOUBLE_EQ(shown("opacity"), 0.75);  // from where it was when the animation came
    EXPECT_EQ(layer->opacity(), 0.2);
    world.run(500ms);
    // At the full second the animation is over and has no fill mode, so the layer's own 0.2 comes
    // through.
    EXPECT_EQ(shown("opacity"), 0.2);
    EXPECT_EQ(layer->animationForKey("fade"), nullptr);
}

TEST_F(Animations, StayAtTheirEndWhenTheyAreTo) {
    CABasicAnimation turn("transform.rotation.z");
    turn.fromValue = 1.0;
    turn.toValue = 2.0;
    turn.duration = 1;
    turn.fillMode = kCAFillModeForwards;
    // Both settings are needed: this one keeps the animation on the layer, and the fill mode makes
    // it go on writing its end value after its time.
    turn.removedOnCompletion = false;
    layer->addAnimation(turn, "turn");
    world.run(5s);
    EXPECT_NEAR(shown("transform.rotation.z"), 2, 1e-9);
    // The animation changes only what is presented; the layer's own transform is untouched.
    EXPECT_EQ(layer->transform(), CGAffineTransform());
    layer->removeAllAnimations();
    EXPECT_EQ(shown("transform.rotation.z"), 0);
}

TEST_F(Animations, JumpFromPictureToPicture) {
    CAKeyframeAnimation sprites("contentsRect");
    for (int i = 0; i < 4; ++i) {
        sprites.values.push_back(CGRect(0, i * 0.25, 1, 0.25));
        sprites.keyTimes.push_back(i * 0.25);
    }
    sprites.calculationMode = kCAAnimationDiscrete;
    sprites.duration = 0.4;
    sprites.repeatCount = 2;
    layer->addAnimation(sprites, "sprites");
    std::vector<double> seen;
    for (int i = 0; i < 9; ++i) {
        // The first wait is half as long, so the samples fall at 50, 150, up to 850 ms, in the
        // middle of each picture's 100 ms and away from the edges.
        world.run(i ? 100ms : 50ms);
        seen.push_back(shown("contentsRect.origin.y"));
    }
    // Two turns of 0.4 s are over at 800 ms, so the ninth sample shows the layer's own rectangle
    // again.
    EXPECT_EQ(seen, (std::vector<double>{0, 0.25, 0.5, 0.75, 0, 0.25, 0.5, 0.75, 0}));
}

TEST_F(Animations, RunTogetherInAGroup) {
    CAAnimationGroup group;
    CABasicAnimation radius("shadowRadius"), opacity("shadowOpacity");
    radius.toValue = 13.0;
    opacity.toValue = 1.0;
    group.add(radius);
    group.add(opacity);
    CATransaction::begin();
    // Neither the group nor its parts have a duration. The group takes 0.2 from the transaction,
    // and the parts take it from the group.
    CATransaction::setAnimationDuration(0.2);
    layer->addAnimation(group);
    CATransaction::commit();
    // Set after adding, so the radius still starts from the old value of 3; half way to 13 is 8.
    layer->setShadowRadius(13);
    world.run(100ms);
    EXPECT_DOUBLE_EQ(shown("shadowRadius"), 8);
    EXPECT_DOUBLE_EQ(shown("shadowOpacity"), 0.5);
    world.run(100ms);
    EXPECT_FALSE(layer->isAnimating());
}

TEST_F(Animations, TellTheirTransactionWhenAllHaveEnded) {
    auto add = [&](const char* key, double duration) {
        // Without start and end values nothing visibly moves; only the time it takes matters here.
        CABasicAnimation animation(key);
        animation.duration = duration;
        layer->addAnimation(animation, key);
    };
    auto within = [&](std::string name, const std::function<void()>& body) {
        CATransaction::begin();
        CATransaction::setCompletionBlock([this, name] { calls.push_back(name); });
        body();
        CATransaction::commit();
    };
    within("empty", [] {});
    EXPECT_EQ(calls, Calls{"empty"});  // at once
    within("outer", [&] {
        add("opacity", 0.1);
        within("inner", [&] { add("position", 0.3); });
    });
    world.run(200ms);
    // The outer transaction's own animation ended at 100 ms, but it also waits for the one nested
    // in it, which takes 300 ms.
    EXPECT_EQ(calls, Calls{"empty"});
    world.run(100ms);
    EXPECT_EQ(calls, (Calls{"empty", "inner", "outer"}));
    within("removed", [&] { add("opacity", 9); });
    within("replaced", [&] { add("position", 9); });
    layer->removeAnimationForKey("opacity");
    // Adding under a key in use pushes out the animation there, which ends the transaction called
    // "replaced". The clock doesn't run in between, so both completions must come from within
    // these calls.
    add("position", 1);
    EXPECT_EQ(calls, (Calls{"empty", "inner", "outer", "removed", "replaced"}));
    within("gone with its layer", [&] { add("opacity", 9); });
    // Drops the test's hold on the layer. Its animation would take 9 s, yet the completion comes
    // with the next run of the clock.
    layer = nullptr;
    world.run(1ms);
    EXPECT_EQ(calls.back(), "gone with its layer");
}

TEST_F(Animations, TellTheirDelegateAndKeepIt) {
    struct Delegate : CAAnimationDelegate {
        explicit Delegate(Calls& calls) : calls(calls) {}
        void animationDidStart(const CAAnimation&) override { calls.push_back("start"); }
        void animationDidStop(const CAAnimation&, bool finished) override { calls.push_back(finished ? "stop" : "stop early"); }
        Calls& calls;
    };
    CABasicAnimation animation("opacity");
    animation.duration = 1;
    animation.delegate = std::make_shared<Delegate>(calls);
    layer->addAnimation(animation, "a");
    // From here on only the layer's copy of the animation keeps the delegate alive.
    animation.delegate = nullptr;
    world.run(1s);
    EXPECT_EQ(calls, (Calls{"start", "stop"}));
}

TEST_F(Animations, ComeByThemselvesOnceALayerHasBeenSeen) {
    layer->setOpacity(0.5);
    // Before its first layout a layer takes a new value at once, without an animation.
    EXPECT_FALSE(layer->isAnimating());
    layer->layoutIfNeeded();
    CATransaction::begin();
    CATransaction::setAnimationDuration(0.1);
    CATransaction::setAnimationTimingFunction(CAMediaTimingFunction::linear());
    layer->setOpacity(1);
    // Holds for changes made after it: the opacity above already has its animation, while the
    // corner radius gets none.
    CATransaction::setDisableActions(true);
    layer->setCornerRadius(4);
    CATransaction::commit();
    world.run(50ms);
    EXPECT_DOUBLE_EQ(shown("opacity"), 0.75);
    EXPECT_EQ(layer->animationKeys(), Calls{"opacity"});
}

TEST_F(Animations, GoByTheClockOfTheirLayer) {
    auto outer = make<CALayer>();
    outer->addSublayer(layer);
    CABasicAnimation move("position.x");
    move.toValue = 100.0;
    move.duration = 1;
    CATransaction::begin();
    CATransaction::setCompletion(noting("moved"));
    layer->addAnimation(move, "move");
    CATransaction::commit();
    world.run(250ms);
    // With speed 0 the local time is just the offset, so the clock stands at the moment it had
    // reached. The inner layer's time stands with it, 250 ms into the move.
    outer->setTiming({0, outer->currentTime(), 0});  // stands still
    world.run(10s);
    EXPECT_NEAR(shown("position.x"), 25, 1e-6);
    EXPECT_EQ(calls, Calls());
    // Counting from now and from the offset at which it stood, the clock goes on without a jump.
    // 250 ms at double speed add half of the way: 25 becomes 75. The last quarter then takes 125
    // ms.
    outer->setTiming({CACurrentMediaTime(), outer->timing().timeOffset, 2});  // and goes on, twice as fast
    world.run(250ms);
    EXPECT_NEAR(shown("position.x"), 75, 1e-6);
    world.run(125ms);
    EXPECT_EQ(calls, Calls{"moved"});
}

TEST_F(Animations, OfViewsGoFromWhatShowsToWhatHolds) {
    auto view = make<UIView>(CGRect(0, 0, 10, 10));
    layer = view->layer();
    auto move = [&](double to, std::string name) {
        UIView::animateWithDuration(
            1, 0, UIViewAnimationOptionCurveLinear | UIViewAnimationOptionBeginFromCurrentState,
            [&] {
                view->setCenter({to, 0});
            },
            noting(name));
    };
    move(105, "away");
    // The view itself has its new centre at once; only what shows is still on the way.
    EXPECT_EQ(view->center(), (CGPoint{105, 0}));
    world.run(500ms);
    EXPECT_NEAR(shown("position.x"), 55, 1e-6);
    // Starts from the 55 that shows and not from the 105 the view holds, so half way to 5 is 30.
    // It takes the place of the first move, whose completion is told with finished false, but only
    // once the clock runs.
    move(5, "back");            // half way
    EXPECT_EQ(calls, Calls());  // never inside the caller
    world.run(500ms);
    EXPECT_EQ(calls, Calls{"away cut off"});
    EXPECT_NEAR(shown("position.x"), 30, 1e-6);
    world.run(501ms);
    EXPECT_EQ(calls, (Calls{"away cut off", "back"}));
    view->setCenter({0, 0});  // outside a block nothing moves slowly
    EXPECT_FALSE(layer->isAnimating());
}

TEST_F(Animations, OfViewsCanBeSwitchedOff) {
    auto view = make<UIView>();
    layer = view->layer();
    UIView::animateWithDuration(
        0, [&] { view->setAlpha(0.9); }, noting("no time"));
    UIView::animateWithDuration(
        1, [&] { UIView::performWithoutAnimation([&] { view->setAlpha(0.5); }); }, noting("without"));
    UIView::setAnimationsEnabled(false);
    UIView::animateWithDuration(
        1, [&] { view->setAlpha(0.1); }, noting("off"));
    UIView::setAnimationsEnabled(true);
    EXPECT_FALSE(layer->isAnimating());
    // With animations switched off the completion is called before animateWithDuration returns.
    // The two blocks before it, which only had nothing to animate, are told at the next run, so
    // "off" comes first though it was started last.
    EXPECT_EQ(calls, Calls{"off"});
    world.run(1ms);
    EXPECT_EQ(calls, (Calls{"off", "no time", "without"}));
}

TEST_F(Animations, OfViewsWaitAndSpring) {
    auto view = make<UIView>(CGRect(0, 0, 10, 10));
    layer = view->layer();
    UIView::animateWithDuration(1, 0.5, UIViewAnimationOptionCurveLinear, [&] { view->setAlpha(0); });
    world.run(500ms);
    // The wait of 0.5 s has just passed and no part of the way is done, so the old value still
    // shows although the view's alpha is already 0.
    EXPECT_EQ(shown("opacity"), 1);
    world.run(500ms);
    EXPECT_NEAR(shown("opacity"), 0.5, 1e-6);

    UIView::animateWithDuration(1, 0, 0.4, 0, 0, [&] { view->setCenter({105, 5}); });
    const auto spring = std::dynamic_pointer_cast<const CASpringAnimation>(layer->animationForKey("position"));
    ASSERT_TRUE(spring);
    EXPECT_EQ(spring->damping, 0.4);
    double furthest = 0;
    for (int i = 0; i < 100; ++i) {
        world.run(10ms);
        furthest = std::max(furthest, shown("position.x"));
    }
    // With damping 0.4 the first swing goes about a quarter too far, to around 130, so 110 leaves
    // room for the coarse steps of 10 ms.
    EXPECT_GT(furthest, 110);
    EXPECT_EQ(shown("position.x"), 105);
}

TEST_F(Animations, OfViewsGoFromFrameToFrame) {
    auto view = make<UIView>();
    layer = view->layer();
    UIView::animateKeyframesWithDuration(1, 0, UIViewAnimationOptionCurveLinear, [&] {
        UIView::addKeyframe(0, 0.25, [&] { view->setAlpha(0); });
        UIView::addKeyframe(0.5, 0.5, [&] { view->setAlpha(0.8); });
    });
    std::vector<double> seen;
    // The samples fall at 125, 375 and 750 ms: half way through the first keyframe, in the pause
    // between the two where 0 holds, and half way through the second, from 0 to 0.8.
    for (Duration wait : {125ms, 250ms, 375ms}) {
        world.run(wait);
        // Rounded to thousandths, so that the list can be compared exactly.
        seen.push_back(std::round(shown("opacity") * 1000) / 1000);
    }
    EXPECT_EQ(seen, (std::vector{0.5, 0.0, 0.4}));
    EXPECT_EQ(view->alpha(), 0.8);
}

TEST_F(Animations, OfViewsNeedNoKeyframeAndLetOneHaveItsCurve) {
    auto view = make<UIView>();
    layer = view->layer();
    UIView::animateKeyframesWithDuration(1, 0, UIViewAnimationOptionCurveLinear, [&] {
        UIView::addKeyframe(0, 1, [&] {
            CATransaction::begin();
            // A transaction inside the keyframe gives its change a curve of its own. Half way
            // through the time easeIn has covered about 0.315, so the opacity is 0.685.
            CATransaction::setAnimationTimingFunction(CAMediaTimingFunction::easeIn());
            view->setAlpha(0);
            CATransaction::commit();
        });
        // A change outside any keyframe runs over the whole duration, in a straight line here: 50
        // at half time.
        view->setCenter({100, 0});
    });
    world.run(500ms);
    EXPECT_NEAR(shown("position.x"), 50, 0.01);
    EXPECT_NEAR(shown("opacity"), 0.685, 0.01);
}

TEST_F(Animations, EndAlsoWhenTheirLayerLeavesAClockThatStands) {
    const auto stage = make<UIView>(), view = make<UIView>();
    stage->addSubview(view);
    // The clock stands at the present moment, so an animation inside it would not reach its end.
    stage->layer()->setTiming({0, CACurrentMediaTime(), 0});
    UIView::animateWithDuration(
        1, [&] { view->setAlpha(0); }, noting("faded"));
    // Away from the stage the view's layer no longer goes by the standing clock, so the fade runs
    // out and is told as finished.
    view->removeFromSuperview();
    world.run(2s);
    EXPECT_EQ(calls, Calls{"faded"});
}

TEST_F(Animations, LeadFromOneViewToAnother) {
    auto window = make<UIView>(CGRect(0, 0, 50, 50)), from = make<UIView>(CGRect(0, 0, 50, 50)), to = make<UIView>(CGRect(0, 0, 50, 50));
    window->addSubview(from);
    UIView::transitionFromView(from, to, 0.2, UIViewAnimationOptionTransitionCrossDissolve, noting("changed"));
    EXPECT_EQ(window->subviews(), std::vector{to});  // at once; what was there before fades above it
    // The old view is no longer a subview, but a second layer stays in the window until the fade
    // is over.
    EXPECT_EQ(window->layer()->sublayers().size(), 2);
    world.run(201ms);
    EXPECT_EQ(calls, Calls{"changed"});
    EXPECT_EQ(window->layer()->sublayers().size(), 1);
}

TEST(TimingFunctions, GoThroughTheirCurve) {
    const auto ease = CAMediaTimingFunction::easeInEaseOut();
    // The curve is symmetric about its middle, so half of the time is half of the way.
    EXPECT_NEAR(ease.at(0.5), 0.5, 1e-6);
    EXPECT_LT(ease.at(0.1), 0.05);
    // A curve without that symmetry, so the search for s matters: x is 0.5 at s of about 0.693,
    // where y is 0.7756.
    EXPECT_NEAR(CAMediaTimingFunction(0.4f, 0, 0.2f, 1).at(0.5), 0.7756, 1e-4);
    EXPECT_EQ(ease.getControlPoint(1), (CGPoint{0.42f, 0}));
}

}  // namespace dulm
