/*
 * Pushes and pops screens in a StackWorld and checks the transition from outside. Most tests stop
 * the clock partway and compare what is on screen with frames worked out by hand; one only asks a
 * transition which ways of moving it would choose. The expected numbers belong to a content area
 * of 320 by 488 below a header 80 high, so they depend on the constants in the tweens.
 */
#include "ui/kit/state_navigation/transitions/default_transition.h"

#include <gtest/gtest.h>

#include "ui/kit/state_navigation/testing/stack_world.h"

namespace dulm {
namespace {

constexpr auto crossFade = FUEUINavigationTransitionTypeCrossFade, stretch = FUEUINavigationTransitionTypeStretch,
               fromBottom = FUEUINavigationTransitionTypeSlideFromBottom, fromTop = FUEUINavigationTransitionTypeSlideFromTop,
               sideways = FUEUINavigationTransitionTypePush;

struct Look {
    CGRect frame;
    double alpha = 1;
};

// Reads the presentation layer, since the view itself already holds its final values as soon as
// the animation has begun.
void expectToShow(const UIView& view, const Look& look, const char* what) {
    SCOPED_TRACE(what);
    const auto shown = view.layer()->presentationLayer();
    EXPECT_NEAR(shown->frame().x, look.frame.x, 0.5);
    EXPECT_NEAR(shown->frame().y, look.frame.y, 0.5);
    EXPECT_NEAR(shown->frame().width, look.frame.width, 0.5);
    EXPECT_NEAR(shown->frame().height, look.frame.height, 0.5);
    EXPECT_NEAR(shown->opacity(), look.alpha, 0.01);
}

TEST(DefaultStateTransition, HalfwayEachViewIsWhereItsTypeSaysOnTheWayThereAndBack) {
    // The numbers are those at part 0.5. A push moves by half of 320, to -160 and 160. A stretch
    // has scale 0.95, which takes 8 off each side and 12.2 off top and bottom. Under a slide from
    // the bottom, the lower content has scale 0.9: 288 wide, starting at 16. In the first case the
    // header cross-fades by type but keeps alpha 1, as the headers hand over to each other
    // instead.
    const struct {
        FUEUIViewController::TransitionType view, header;
        Look lower, upper, upperHeader;
    } cases[] = {
        {{}, {}, {{-160, 80, 320, 488}}, {{160, 80, 320, 488}}, {{0, 0, 320, 80}}},
        {crossFade, sideways, {{0, 80, 320, 488}}, {{0, 80, 320, 488}, 0.5}, {{160, 0, 320, 80}}},
        {stretch, fromTop, {{0, 80, 320, 488}}, {{8, 92.2, 304, 463.6}, 0.5}, {{0, -40, 320, 80}}},
        {fromBottom, fromBottom, {{16, 104.4, 288, 439.2}}, {{0, 364, 320, 488}}, {{0, 284, 320, 80}}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(&one - cases);
        StackWorld world;
        world.show();
        const auto lower = world.push("A"), upper = make<StackScreen>("B");
        upper->viewMoves = one.view;
        upper->headerMoves = one.header;
        world.navigation->pushViewController(upper, true);
        const auto upperHeader = world.header();
        // One set of numbers serves both directions, because halfway back looks the same as
        // halfway there.
        for (const char* way : {"there", "back"}) {
            SCOPED_TRACE(way);
            world.run(200ms);
            expectToShow(*lower->view(), one.lower, "lower");
            expectToShow(*upper->view(), one.upper, "upper");
            expectToShow(*upperHeader, one.upperHeader, "header");
            // The order follows upper and lower, not coming and leaving, so it too holds both
            // ways.
            const auto order = world.navigation->view()->subviews();
            EXPECT_TRUE(order[0] == lower->view() && order[1] == upper->view() && order.back() == upperHeader);
            EXPECT_EQ(upper->view()->subviews().size(), one.view == fromBottom ? 1u : 0u) << "the grey line";
            world.settle();
            EXPECT_TRUE(upper->view()->subviews().empty());
            EXPECT_FALSE(upper->view()->layer()->shouldRasterize());
            // Starts the way back, which the next pass measures.
            world.navigation->popViewControllerAnimated(true);
        }
    }
}

TEST(DefaultStateTransition, WhatIsNotAskedForIsChosenByBothScreens) {
    // In the first case the footer is pushed because the content is. Asking for a stretch lifts
    // that, and the footer slides from the bottom. When only the upper screen extends, header and
    // footer are both pushed, unless the screen asks for a type itself, as in the last case.
    const struct {
        std::function<void(StackScreen&)> shape;
        FUEUINavigationTransitionType view, header, footer;
    } cases[] = {
        {[](auto&) {}, sideways, crossFade, sideways},
        {[](auto& upper) { upper.viewMoves = stretch; }, stretch, crossFade, fromBottom},
        {[](auto& upper) { upper.floats = true; }, sideways, fromTop, sideways},
        {[](auto& upper) { upper.extends = true; }, sideways, sideways, sideways},
        {[](auto& upper) {
             upper.extends = true;
             upper.headerMoves = upper.footerMoves = crossFade;
         },
         sideways, crossFade, crossFade},
    };
    for (const auto& one : cases) {
        StackWorld world;
        world.show();
        world.push("A");
        const auto lower = world.navigation->topState();
        world.push("B", one.shape);
        // Only built, never performed: the ways can be read straight after construction. As it is
        // a pop, the current state is the upper one and decides.
        const auto back = make<FUEUINavigationDefaultStateTransition>(world.navigation->topState(), lower, false, *world.navigation);
        EXPECT_EQ(std::tuple(back->viewTransition(), back->headerTransition(), back->footerTransition()),
                  std::tuple(one.view, one.header, one.footer))
            << &one - cases;
    }
}

// B leaves A scaled to 0.8, and the push back from C never touches the scale, so only
// prepareContent() can undo it.
TEST(DefaultStateTransition, AViewThatWasCoveredComesBackInFullSizeByAnotherWay) {
    StackWorld world;
    world.show();
    const auto a = world.push("A");
    world.push("B", [](auto& screen) { screen.viewMoves = fromBottom; });
    world.push("C");
    world.navigation->popToRootViewControllerAnimated(true);
    world.run(200ms);
    expectToShow(*a->view(), {{-160, 80, 320, 488}}, "halfway");
    // The bounds tell more than the frame: a frame 320 wide set on a view still scaled to 0.8
    // would give bounds of 400.
    EXPECT_EQ(a->view()->bounds().width, 320);
}

TEST(DefaultStateTransition, AScreenMayBringItsOwnTransition) {
    struct Fading : FUEUINavigationDefaultStateTransition {
        using FUEUINavigationDefaultStateTransition::FUEUINavigationDefaultStateTransition;
        // Called with 0 before the animation and with 1 inside it, so the alpha set here is
        // animated as well and is 0.5 halfway. The base class still does the push, hence x is 160.
        void tween(double part, bool animating) override {
            FUEUINavigationDefaultStateTransition::tween(part, animating);
            nextState()->view()->setAlpha(part);
        }
    };
    StackWorld world;
    world.show();
    world.push("A");
    const auto b = make<StackScreen>("B");
    b->ownTransition = FUEUITransitionClassOf<Fading>();
    world.navigation->pushViewController(b, true);
    world.run(200ms);
    expectToShow(*b->view(), {{160, 80, 320, 488}, 0.5}, "halfway");
}

}  // namespace
}  // namespace dulm
