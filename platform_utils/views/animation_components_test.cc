/*
 * Drives animation components by hand and checks views, pixels and logged lines. The fixture nests
 * a red view in a parent in a container, so a snapshot placed in the container needs converted
 * coordinates. The tests prepare a component, move its snapshot through the animator or directly,
 * and look at the result. The last one compares the curve solver with the platform's timing
 * function.
 */
#include <gtest/gtest.h>

#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"
#include "platform_utils/views/cubic_bezier.h"
#include "platform_utils/views/snapshot_animation_component.h"

namespace dulm {
namespace {

struct AnimationComponents : testing::Test {
    AnimationComponents() {
        container->addSubview(parent);
        parent->addSubview(view);
        view->setBackgroundColor(UIColor::colorWithRed(1, 0, 0));
    }
    SimulatedWorld world;
    // The view's corner (10, 20) in a parent at (100, 100) lies at (110, 120) in the container.
    const std::shared_ptr<UIView> container = make<UIView>(CGRect(0, 0, 300, 300)), parent = make<UIView>(CGRect(100, 100, 100, 100)),
                                  view = make<UIView>(CGRect(10, 20, 40, 30));
    const std::shared_ptr<VRNViewSnapshotAnimationComponent> component = make<VRNViewSnapshotAnimationComponent>(view, container);
};

TEST_F(AnimationComponents, RunInTheirOrderAndGiveBackWhatTheyPreserve) {
    view->setAlpha(0.75);
    std::vector<double> alphas;
    const auto mover = make<VRNBasicAnimationComponent>([&](double) {
        alphas.push_back(view->alpha());
        view->setFrame({});
        view->layer()->setCornerRadius(9);
    });
    mover->setupBlock = [&] { view->layer()->setCornerRadius(2); };
    mover->preserveFrameForView(view);
    mover->preserveValueForView(view, "layer.cornerRadius");
    // The fade runs before the mover, so each alpha noted is already that of the step: 1 -
    // progress, clamped, turns -0.5, 0.25 and 1.5 into 1, 0.75 and 0.
    const auto all =
        make<VRNAnimationComponents>(VRNAnimationComponents::List{VRNBasicAnimationComponent::fadeOutComponentWithView(view), mover});
    all->prepareForAnimation();
    for (double progress : {-0.5, 0.25, 1.5}) all->updateProgress(progress);
    all->animationComplete();
    EXPECT_EQ(alphas, (std::vector<double>{1, 0.75, 0}));
    // The radius comes back as 2, not 9, because it was saved after the set-up block.
    EXPECT_EQ(std::tuple(view->alpha(), view->frame(), view->layer()->cornerRadius()), std::tuple(0.75, CGRect(10, 20, 40, 30), 2.0));
}

TEST_F(AnimationComponents, ASnapshotTakesTheViewsPlaceWithItsShadow) {
    view->layer()->setShadowOpacity(0.5);
    component->animator = [](auto& snapshot, double progress) { snapshot.setFrame({0, 0, 80 * progress, 60}); };
    for (const uint64_t strategy : {0, 1, 2, 3}) {
        component->snapshotStrategy = strategy;
        component->prepareForAnimation();
        const auto snapshot = component->snapshot();
        EXPECT_TRUE(view->isHidden());
        EXPECT_EQ(snapshot->frame(), CGRect(110, 120, 40, 30));
        EXPECT_EQ(std::pair(snapshot->layer()->shadowOpacity(), view->layer()->shadowOpacity()), std::pair(0.5, 0.5));
        component->updateProgress(1);
        // Pixel (150, 110) is point (75, 55) at two pixels a point: outside a snapshot of 40 by
        // 30, inside one grown to 80 by 60. Strategies 0 to 2 fill it with the view's red, 3 does
        // not.
        EXPECT_EQ(container->layer()->picture()->bitmap()->at(150, 110) == 0xffff0000, strategy < 3) << strategy;
        component->animationComplete();
        EXPECT_FALSE(view->isHidden() || snapshot->superview());
    }
}

TEST_F(AnimationComponents, AGrownSnapshotIsStretchedAndStillThrowsAShadow) {
    const auto leftHalf = make<UIView>(CGRect(0, 0, 20, 30));
    leftHalf->setBackgroundColor(UIColor::colorWithRed(0, 0, 1));
    view->addSubview(leftHalf);
    view->layer()->setShadowOpacity(1);
    view->layer()->setShadowRadius(1);
    view->layer()->setShadowOffset({0, 20});
    const auto at = [&](int x, int y) { return container->layer()->picture()->bitmap()->at(x * 2, y * 2); };
    component->prepareForAnimation();
    // The view covers y 120 to 150 and its shadow lies 20 lower, so y 160 shows the shadow alone.
    EXPECT_EQ(at(130, 160), 0xff000000);
    component->snapshot()->setFrame({0, 0, 80, 30});
    // Stretched from 40 to 80 wide, the blue half reaches x 40, so 30 is blue and 50 is red. The
    // shadow covers y 20 to 50, so y 40 is black below the snapshot.
    EXPECT_EQ(std::tuple(at(30, 15), at(50, 15), at(70, 40)), std::tuple(0xff0000ff, 0xffff0000, 0xff000000));
}

TEST_F(AnimationComponents, AHiddenViewStaysSoAndNobodyWaitsInTheBackground) {
    const auto log = RecordedLog::install();
    UIApplication::sharedApplication().enterBackground();
    component->snapshotStrategy = VRNViewSnapshotAnimationComponent::ResizableAfterScreenUpdates;
    for (const bool hidden : {false, true}) {
        view->setHidden(hidden);
        component->prepareForAnimation();
        // A visible view still gets content in the background; a hidden one gets none.
        EXPECT_EQ(!component->snapshot()->contentView, hidden);
        component->animationComplete();
        EXPECT_EQ(view->isHidden(), hidden);
    }
    EXPECT_EQ(log->lines(), std::vector<std::string>{"E Cannot snapshot after updates while app is in the background."});
}

TEST_F(AnimationComponents, TheSnapshotsShadowFollowsItsBounds) {
    view->layer()->setShadowPath(UIBezierPath::bezierPathWithRoundedRect(view->bounds(), 4));
    component->prepareForAnimation();
    const auto layer = component->snapshot()->layer();
    const auto widthOfShadowAfter = [&](Duration time) {
        world.run(time);
        const auto path = std::get<UIBezierPath>(layer->presentedValueForKeyPath("shadowPath"));
        double width = 0;
        // The path starts at x 0, so its largest x is its width.
        for (auto& step : path.steps()) width = std::max(width, step.to.x);
        return width;
    };
    UIView::animateWithDuration(2, 0, UIViewAnimationOptionCurveLinear, [&] { component->snapshot()->setBounds({0, 0, 80, 30}); });
    // Halfway through the linear growth from 40 to 80, the path is 60 wide.
    EXPECT_NEAR(widthOfShadowAfter(1s), 60, 0.1);
    EXPECT_NEAR(widthOfShadowAfter(2s), 80, 0.1);

    CAKeyframeAnimation grow("bounds");
    grow.values = {CGRect(0, 0, 100, 30), CGRect(0, 0, 200, 30)};
    grow.duration = 4;
    layer->addAnimation(grow, "bounds");
    // One of four seconds has passed, a quarter of the way from 100 to 200.
    EXPECT_NEAR(widthOfShadowAfter(1s), 125, 0.1);
}

TEST(CubicBezier, AgreesWithThePlatformAndAlwaysEnds) {
    // The second curve has x = t³, flat at the start; the third is flat in x at t = 0.5, where x
    // is 0.5. So 0.001 and 0.499 lie where steps that divide by the slope do badly.
    for (const CAMediaTimingFunction function : {CAMediaTimingFunction::standard(), {0, 1, 0, 1}, {1, 0, 0, 1}}) {
        const auto curve = VRNCubicBezier::bezierWithFunction(function);
        for (double x : {0.001, 0.2, 0.499, 0.9}) {
            EXPECT_NEAR(curve.solveWithX(x, 1e-10), function.at(x), 1e-6);
            // Rounding may keep a tolerance of 0 from being met, so the solver needs another way
            // to end.
            EXPECT_NEAR(curve.solveWithX(x, 0), function.at(x), 1e-6);
        }
    }
    const auto ease = VRNCubicBezier::bezierWithName("easeInEaseOut");
    EXPECT_NEAR(ease.solveWithXDuration(0.5, 1), 0.5, 0.005);
    // An x outside 0 to 1 gives the value at the nearer end.
    EXPECT_EQ(ease.solveWithX(-1, 0), 0);
    EXPECT_EQ(ease.solveWithX(2, 0), 1);
}

}  // namespace
}  // namespace dulm
