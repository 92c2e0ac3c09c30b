/*
 * Checks the header on two levels. The first tests feed offsets straight into the arithmetic and
 * compare height, shift, glide target and phase with worked numbers. The others put a real header
 * over a scroll view in a simulated window: a set offset or a simulated finger reaches the header
 * through the scroll view's delegate, and frame, insets, shadow or status bar are read back. Time
 * is simulated, too, so settling and the life of a picture advance as a test runs the world.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/text/calendar.h"
#include "platform/ui/testing/user.h"
#include "ui/kit/header/flexible_header_view_controller.h"

namespace dulm {
namespace {

constexpr auto stays = NRVFlexibleHeaderShiftNone, leaves = NRVFlexibleHeaderShiftOffscreen,
               leavesWithStatusBar = NRVFlexibleHeaderShiftOffscreenHidingStatusBar;

/// 76 to 176 high, resting over 3000 points of content.
struct ScrolledState : NRVFlexibleHeaderState {
    // `skipMovement` comes last because it takes the offset of that moment as the start; without
    // it the first offset of a test would have nothing to be measured from.
    explicit ScrolledState(NRVFlexibleHeaderShiftBehavior behavior) {
        maximumHeight = 176;
        shiftBehavior = behavior;
        scroll = {.offset = -176, .contentHeight = 3000, .viewHeight = 600};
        skipMovement();
    }
    // One `follow` per offset, so that what counts is the way from each to the next, and from -176
    // to the first.
    void scrollThrough(const std::vector<double>& offsets) {
        for (const double offset : offsets) {
            scroll.offset = offset;
            follow(false);
        }
    }
};

TEST(FlexibleHeaderState, TurnsOffsetsIntoHeightAndShift) {
    using Change = void (*)(ScrolledState&);
    // The change is applied after the state is set up and before the first offset. As a plain
    // function pointer it takes lambdas without captures.
    struct Case {
        NRVFlexibleHeaderShiftBehavior behavior;
        std::vector<double> offsets;
        double height, shift;
        Change change = [](ScrolledState&) {};
    };
    // The way below the minimum starts at -76: at -66 it is 10, at 500 it is more than the
    // greatest shift, which is 56, or 76 if the hint can't overlap or the status bar goes along.
    // In the rows from 1000, 175 points back use up the reserve, so 185 bring 10 points into view
    // and leave a shift of 66; with high importance the reserve is 25, and 35 do the same. In the
    // last row the content ends at 3000 - 600 = 2400, so coming back from 2700 counts for nothing.
    const Case cases[] = {
        {stays, {-200}, 200, 0},
        {stays, {-200}, 176, 0, [](ScrolledState& state) { state.canOverExtend = false; }},
        {stays, {-100}, 100, 0},
        {stays, {500}, 76, 0},
        {leaves, {-66}, 76, 10},  // only the way below the minimum counts
        {leaves, {-66, -100}, 100, 0},
        {leaves, {500}, 76, 56},
        {leaves, {500}, 76, 76, [](ScrolledState& state) { state.statusBarHintCanOverlapHeader = false; }},
        {leaves, {500}, 76, 0, [](ScrolledState& state) { state.scroll.isPaging = true; }},
        {leavesWithStatusBar, {1000, 825}, 76, 76},
        {leavesWithStatusBar, {1000, 815}, 76, 66},
        {leavesWithStatusBar,
         {1000, 965},
         76,
         66,
         [](ScrolledState& state) { state.headerContentImportance = NRVHeaderContentImportanceHigh; }},
        {leavesWithStatusBar, {1000, 300}, 76, 76, [](ScrolledState& state) { state.isBeingScrubbed = true; }},
        {leavesWithStatusBar, {100, 1, -30}, 76, 45},       // near the top the reserve is gone
        {leavesWithStatusBar, {2390, 2700, 2400}, 76, 76},  // a bounce at the end
    };
    for (const Case& one : cases) {
        ScrolledState state(one.behavior);
        one.change(state);
        state.scrollThrough(one.offsets);
        // The pointer difference is the index of the row that failed.
        EXPECT_EQ(std::pair(state.height(), state.shift()), std::pair(one.height, one.shift)) << &one - cases;
    }
}

TEST(FlexibleHeaderState, AFingersDirectionCountsAfterFivePointsAndDecidesAtTheTop) {
    ScrolledState state(leaves);
    state.scroll.isTracking = true;
    // At 497 the finger has gone back 3 points, too few to turn the direction, so the way down
    // still decides and the glide is to end at 0. At 494 it is 6 points, and the glide ends at
    // -76, with the minimum height in view.
    state.scrollThrough({500, 497});
    EXPECT_EQ(state.adjustedTargetOffset(-30), 0);
    state.scrollThrough({494});
    EXPECT_EQ(state.adjustedTargetOffset(-30), -76);
    EXPECT_FALSE(state.adjustedTargetOffset(-80));
    EXPECT_FALSE(state.adjustedTargetOffset(10));
    EXPECT_FALSE(ScrolledState(stays).adjustedTargetOffset(-30));
}

TEST(FlexibleHeaderState, NamesItsPhase) {
    struct Case {
        double offset;
        NRVFlexibleHeaderPhase phase;
        double value, percentage;
    };
    // 264 / 176 = 1.5; (101 - 76) / (176 - 76) = 0.25; at 48 the shift is 76 - 48 = 28, half of
    // 56. These shares are exact in binary, so they can be compared without a tolerance.
    for (const Case& one : {Case{-264, NRVFlexibleHeaderPhaseOverExtending, 264, 1.5},
                            Case{-101, NRVFlexibleHeaderPhaseCollapsing, 101, 0.25}, Case{-48, NRVFlexibleHeaderPhaseShifting, 48, 0.5}}) {
        ScrolledState state(leaves);
        state.scrollThrough({one.offset});
        const auto is = state.phase();
        EXPECT_EQ(std::tie(is.phase, is.value, is.percentage), std::tie(one.phase, one.value, one.percentage));
    }
}

struct FlexibleHeader : testing::Test {
    FlexibleHeader() {
        scroll->setContentSize({100, 3000});
        scroll->setDelegate(container->headerViewController());
        content->setView(scroll);
        header->setMaximumHeight(176);
        header->setTrackingScrollView(scroll);
        window->setRootViewController(container);
        window->makeKeyAndVisible();
        world.run(10ms);
    }
    void scrollTo(double y) { scroll->setContentOffset({0, y}); }
    static bool statusBarIsHidden() { return UIScreen::mainScreen().isStatusBarHidden(); }
    void waitForSecond(int second) {
        // Adding 60 keeps the difference from going negative: from second 58 to second 10 it is
        // (10 + 60 - 58) % 60 = 12.
        world.run(std::chrono::seconds((second + 60 - NSCalendar::currentCalendar().components(Date::now()).second) % 60));
    }

    // The order matters: members are built from top to bottom and later ones use earlier ones, and
    // the world, being first, outlives the views.
    SimulatedWorld world;
    const std::shared_ptr<UIWindow> window = make<UIWindow>();
    const std::shared_ptr<UIScrollView> scroll = make<UIScrollView>(window->bounds());
    const std::shared_ptr<UIViewController> content = make<UIViewController>();
    const std::shared_ptr<NRVFlexibleHeaderContainerViewController> container = make<NRVFlexibleHeaderContainerViewController>(content);
    const std::shared_ptr<NRVFlexibleHeaderView> header = container->headerViewController()->headerView();
    const double width = window->bounds().width;
};

TEST_F(FlexibleHeader, TakesBackExactlyTheRoomThatItHasTaken) {
    EXPECT_EQ(header->frame(), CGRect(0, 0, width, 176));
    // The 10 points beyond the header's 176 belong to the caller. Resting content goes along, from
    // -176 to -186.
    header->changeContentInsets([&] { scroll->setContentInset({186, 0, 0, 0}); });
    EXPECT_EQ(scroll->contentOffset().y, -186);
    // 200 is above the maximum of 176 and lifts that as well, so the inset becomes 200 + 10.
    header->setMinimumHeight(200);
    EXPECT_EQ(scroll->contentInset().top, 210);
    EXPECT_EQ(header->frame().height, 200);
    scrollTo(300);
    // This time the minimum comes down with the maximum. At 300 the content doesn't rest at its
    // top, so the smaller inset leaves the offset alone.
    header->setMaximumHeight(60);
    EXPECT_EQ(scroll->contentOffset().y, 300);
    EXPECT_EQ(header->frame().height, 60);
    EXPECT_EQ(scroll->scrollIndicatorInsets.top, 60);

    header->setTrackingScrollView(nullptr);
    EXPECT_EQ(scroll->contentInset().top, 10);
    EXPECT_EQ(scroll->scrollIndicatorInsets.top, 0);
    EXPECT_FLOAT_EQ(float(header->layer()->shadowOpacity()), 0.4F);
}

TEST_F(FlexibleHeader, SharedAmongScrollViewsItDoesNotJumpBetweenThem) {
    header->sharedWithManyScrollViews = true;
    header->setShiftBehavior(leaves);
    const auto other = make<UIScrollView>(window->bounds());
    other->setContentSize({100, 3000});
    scrollTo(-100);
    header->trackingScrollWillChangeToScrollView(*other);
    EXPECT_EQ(other->contentOffset().y, -100);
    // The header is now shifted by its full 56, so the other content must not show an empty gap
    // where it was: it goes from -100 to 176 - 176 = 0.
    scrollTo(500);
    header->trackingScrollWillChangeToScrollView(*other);
    header->setTrackingScrollView(other);
    EXPECT_EQ(other->contentOffset().y, 0);
    EXPECT_EQ(header->frame().y, -56);
    scrollTo(-176);  // not the tracked one any more
    EXPECT_EQ(header->frame().y, -56);
    header->setTrackingScrollView(scroll);
    EXPECT_EQ(scroll->contentInset().top, 176);
    EXPECT_EQ(other->contentInset().top, 176);
}

TEST_F(FlexibleHeader, TheShadowComesOverEightPoints) {
    // At -72 the header's 76 points reach 4 over the content, half of the eight.
    for (const auto& [offset, intensity] : {std::pair(-76.0, 0.0), {-72, 0.5}, {100, 1}}) {
        scrollTo(offset);
        EXPECT_NEAR(header->layer()->shadowOpacity(), 0.4 * intensity, 1e-6);
    }
    double told = -1;
    header->setShadowLayer(make<CALayer>(), [&](auto&, double intensity) { told = intensity; });
    header->setShiftBehavior(leavesWithStatusBar);
    scrollTo(174);
    EXPECT_EQ(told, 0.25);  // two points of the header are left
    EXPECT_EQ(header->layer()->shadowOpacity(), 0);
}

TEST_F(FlexibleHeader, NeverRestsHalfwayAndCanBeDraggedItself) {
    header->setShiftBehavior(leaves);
    header->forwardTouchEventsForView(header->contentView());
    // The finger's 140 points alone would take the offset from -176 to about -36, between -76 and
    // 0, where the header would stay half shown.
    User().drag({100, 150}, {100, 10}, 200ms, 500ms);
    world.run(4s);
    EXPECT_EQ(scroll->contentOffset().y, 0);  // the rest of its room has gone, too
    EXPECT_EQ(header->frame().y, -56);

    // 42 is three quarters of 56, the least shift from which the end of a glide hides the header.
    // The first frame covers a fifth of the remaining way: from -42 towards -56 that is -44.8.
    for (const auto& [shifted, restsAt] : {std::pair(42.0, -56.0), {41.9, 0}}) {
        scrollTo(500);
        header->shiftHeaderOnScreenAnimated(false);
        scrollTo(500 + shifted);
        header->trackingScrollViewDidEndDecelerating();
        world.run(CADisplayLink::frame + 1ms);
        EXPECT_NEAR(header->frame().y, -shifted + (restsAt + shifted) * 0.2, 1e-3);
        world.run(1s);
        EXPECT_EQ(header->frame().y, restsAt);
    }
    // 30 points are fewer than those 42, yet the header leaves: after a drag the finger's
    // direction decides.
    User().drag({100, 400}, {100, 370}, 200ms, 500ms);
    world.run(1s);
    EXPECT_EQ(header->frame().y, -56);
    header->setShiftBehavior(stays);
    world.run(1s);
    EXPECT_EQ(header->frame().y, 0);
}

TEST_F(FlexibleHeader, InsideTheScrollViewItStaysAtTheTopAndInFront) {
    scroll->addSubview(header);
    scroll->addSubview(make<UIView>());
    scrollTo(400);
    EXPECT_EQ(header->convertRectToView(header->bounds(), nullptr), CGRect(0, 0, width, 76));
    EXPECT_EQ(scroll->subviews().back(), header);
}

TEST_F(FlexibleHeader, APictureOfTheStatusBarRidesAlongUntilTheMinuteIsOver) {
    header->setShiftBehavior(leavesWithStatusBar);
    const size_t plain = header->subviews().size();
    // At second 10 the picture lasts the 50 seconds to the full minute. At second 58 it lasts 3
    // seconds, although the minute ends in 2.
    for (const auto& [second, life] : {std::pair(10, 50s), {58, 3s}}) {
        waitForSecond(second);
        scrollTo(-66);
        world.run(life - 10ms);
        EXPECT_TRUE(statusBarIsHidden());
        EXPECT_EQ(header->subviews().size(), plain + 1);
        world.run(20ms);
        EXPECT_FALSE(statusBarIsHidden());
        EXPECT_EQ(header->subviews().size(), plain);
        scrollTo(-56);
        EXPECT_TRUE(statusBarIsHidden());
        scrollTo(0);
        EXPECT_TRUE(header->isHidden());
        scrollTo(-176);
        EXPECT_FALSE(statusBarIsHidden() || header->isHidden());
    }
    // Without a picture the status bar stays until the header has gone 20 points; at -56.1 it is
    // 19.9.
    header->setContentIsTranslucent(true);
    scrollTo(-56.1);
    EXPECT_FALSE(statusBarIsHidden());
    scrollTo(0);
    header->setStatusBarHintCanOverlapHeader(false);
    EXPECT_FALSE(statusBarIsHidden());
}

TEST_F(FlexibleHeader, WhatATurnMovesIsNoScrolling) {
    header->setShiftBehavior(leaves);
    scrollTo(500);
    header->shiftHeaderOnScreenAnimated(false);
    // The jump from 500 to 900 falls into the turn and doesn't count, while the 10 points after it
    // do. The width is read anew, as the fixture's was taken before the turn.
    UIScreen::mainScreen().rotate(UIInterfaceOrientationLandscapeLeft);
    scrollTo(900);
    world.run(1s);
    scrollTo(910);
    EXPECT_EQ(header->frame(), CGRect(0, -10, window->bounds().width, 76));
}

}  // namespace
}  // namespace dulm
