/*
 * Checks the kit's curves, arcs and layer commits against known numbers. The curve table and the
 * arcs are plain arithmetic. The tests that need a layer or a view make a SimulatedWorld first,
 * and the last one runs its clock by hand to look at an animation halfway.
 */
#include "ui/kit/core/animation_curve.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(AnimationCurve, ByNumber) {
    EXPECT_EQ(BWLAnimationCurve::animationTimingFunctionForCurve(3), CAMediaTimingFunction::linear());
    // Points 1 and 2 are the inner control points; points 0 and 3 are fixed at (0, 0) and (1, 1).
    // The F matters, since the comparison is exact and the curve is declared with 0.4F.
    EXPECT_EQ(BWLAnimationCurve::animationTimingFunctionForCurve(4)->getControlPoint(1), (CGPoint{0.4F, 0}));
    EXPECT_EQ(BWLAnimationCurve::animationTimingFunctionForCurve(4)->getControlPoint(2), (CGPoint{0.2F, 1}));
    EXPECT_FALSE(BWLAnimationCurve::animationTimingFunctionForCurve(7));
}

TEST(AnimationCurve, ArcsBowAsMuchAsTheyTurn) {
    using Points = BWLAnimationCurve::ControlPoints;
    auto arc = [](CGPoint to) { return BWLAnimationCurve::birreloArcFromPoint({0, 0}, to, 10, 90); };
    const Points none = arc({0, 0}), vertical = arc({0, 100});
    EXPECT_EQ(none.first, (CGPoint{0, 0}));
    EXPECT_EQ(vertical.first, (CGPoint{0, 0}));  // a straight line
    EXPECT_EQ(vertical.second, (CGPoint{0, 100}));

    // Level: down by the least offset, the same on both sides.
    const Points level = arc({100, 0});
    // Half the chord, 50, under 10 degrees puts the centre 283.56 away and makes the radius
    // 287.94, so the arc bows by 4.37. The slope expected at the start is 4.37 / 50 = 0.0875, the
    // tangent of 5 degrees.
    const double across = 50 / std::tan(10 * M_PI / 180), apex = std::hypot(50, across) - across;
    EXPECT_NEAR(level.first.y / level.first.x, apex / 50, 1e-9);
    EXPECT_NEAR(level.second.x, 100 - level.first.x, 1e-9);
    EXPECT_NEAR(level.second.y, level.first.y, 1e-9);

    // Down to the right: leaves along the axis, and bows to that side.
    const Points slanted = arc({200, 100});
    EXPECT_NEAR(slanted.first.x, 81.508, 1e-3);
    EXPECT_NEAR(slanted.first.y, 0, 1e-9);
    EXPECT_NEAR(std::hypot(200 - slanted.second.x, 100 - slanted.second.y), slanted.first.x, 1e-9);
}

TEST(Animation, LeavesItsEndInTheLayer) {
    SimulatedWorld world;
    const auto layer = make<CALayer>();
    CABasicAnimation fade("opacity");
    fade.toValue = 0.25;
    CAKeyframeAnimation move("position");
    move.values = {CGPoint{1, 1}, CGPoint{7, 8}};
    CAAnimationGroup both;
    both.add(fade);
    both.add(move);
    BWLAnimation::commitAnimation(both, *layer);
    EXPECT_EQ(layer->opacity(), 0.25);
    EXPECT_EQ(layer->position(), (CGPoint{7, 8}));

    // The toValue of an additive animation is a difference, not a place to end, so the opacity
    // must stay at 0.25.
    fade.toValue = 0.5;
    fade.additive = true;
    BWLAnimation::commitAnimation(fade, *layer);
    BWLAnimation::commitAnimation(CABasicAnimation("position"), *layer);  // goes to where the layer is
    EXPECT_EQ(layer->opacity(), 0.25);
    EXPECT_EQ(layer->position(), (CGPoint{7, 8}));
}

TEST(Animation, ViewsMoveOnTheCurve) {
    SimulatedWorld world;
    const auto view = make<UIView>(CGRect(0, 0, 10, 10));
    bwl_animateWithDuration(1, 0, BWLAnimationCurveTypeBirreloEaseIn, 0, [&] { view->setAlpha(0); });
    world.run(500ms);
    // Half of the second has passed and alpha goes from 1 to 0, so 1 minus the curve's value at
    // 0.5 is left.
    EXPECT_NEAR(view->layer()->presentationLayer()->opacity(), 1 - BWLAnimationCurve::birreloEaseIn().at(0.5), 1e-6);
}

}  // namespace
}  // namespace dulm
