/*
 * Drives a real track in a window with simulated touches and simulated time, and checks its
 * values, its events and where its thumb is drawn. The fixture is the track's delegate, while a
 * separate listener collects the control events, so what the delegate hears and what counts as a
 * user's change can be checked apart. Places are given as parts of the thumb's way: 0 is the
 * minimum and 1 the maximum. Animations advance only while the world runs, so a test has to run it
 * before it looks at an arrival.
 */
#include "ui/kit/core/thumb_track.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/touch_screen.h"

namespace dulm {
namespace {

/// A track of 100 points from x 56, where its thumb is at the minimum.
struct ThumbTrack : testing::Test, BWLThumbTrackDelegate {
    struct Listener : NSObject {
        std::vector<double> changes;
        std::string touches;
    };
    ThumbTrack() {
        window->makeKeyAndVisible();
        window->addSubview(track);
        // The delegate is held weakly. This pointer shares the track's ownership but points to the
        // fixture, so it stays valid for as long as the track lives.
        track->delegate = std::shared_ptr<BWLThumbTrackDelegate>(track, this);
        listen(UIControlEventValueChanged, [this] { listener->changes.push_back(track->value()); });
        listen(UIControlEventTouchDown, [this] { listener->touches += "down "; });
        listen(UIControlEventTouchUpInside, [this] { listener->touches += "inside "; });
        listen(UIControlEventTouchUpOutside, [this] { listener->touches += "outside "; });
        world.run(10ms);
    }
    void listen(unsigned event, std::function<void()> code) { track->addTarget(UIAction(listener.get(), std::move(code)), event); }
    bool thumbTrackShouldJumpToValue(BWLThumbTrack&, double) override { return allowsTaps; }
    void thumbTrackWillJumpToValue(BWLThumbTrack&, double value) override { jumps.push_back(value); }
    void thumbTrackDidAnimateToValue(BWLThumbTrack&, double value) override { arrivals.push_back(value); }

    // The frame starts at 50 and the thumb's radius is 6, so its centre travels from 56 to 156 in
    // the window; at(0.5) is x 106, halfway down the track's height.
    static CGPoint at(double part) { return {56 + 100 * part, 62}; }
    void tap(double part) {
        screen.up(screen.down(at(part)));
        world.run(500ms);
    }
    // Reads the presentation layer, which shows the thumb on its way, whereas thumbPosition()
    // tells where it has been put. The 6 is the centre's x at the minimum, in the track's own
    // coordinates.
    double shownPosition() const { return (track->thumbView()->layer()->presentationLayer()->position().x - 6) / 100; }

    // Declared first, so it is made before the window and the track and outlives them.
    SimulatedWorld world;
    UITouchScreen& screen = UITouchScreen::current();
    const std::shared_ptr<UIWindow> window = make<UIWindow>();
    const std::shared_ptr<BWLThumbTrack> track = make<BWLThumbTrack>(CGRect(50, 50, 112, 24));
    const std::shared_ptr<Listener> listener = make<Listener>();
    bool allowsTaps = true;
    std::vector<double> jumps, arrivals;
};

TEST_F(ThumbTrack, KeepsToRangeAndSteps) {
    track->setValue(7);
    EXPECT_EQ(track->value(), 1);
    track->setNumDiscreteValues(5);
    // Five values lie 0.25 apart. 0.375 is halfway between two of them and goes up; -1 is brought
    // into the range first.
    const double cases[][2] = {{0.3, 0.25}, {0.375, 0.5}, {0.9, 1}, {-1, 0}};
    for (auto& [set, becomes] : cases) {
        track->setValue(set);
        EXPECT_EQ(track->value(), becomes);
    }
    track->setNumDiscreteValues(0);
    track->setValue(1);
    // The delegate also hears of values set by the program, so the earlier ones are cleared before
    // the range shrinks below the value.
    jumps.clear();
    track->setMaximumValue(0.5);
    EXPECT_EQ(track->value(), 0.5);
    EXPECT_TRUE(jumps.empty());
    track->setMinimumValue(0.5);  // a range without length
    EXPECT_EQ(track->thumbPosition().x, 6);
    EXPECT_TRUE(listener->changes.empty());
}

TEST_F(ThumbTrack, GoesWhereItIsTapped) {
    tap(0.5);
    EXPECT_EQ(listener->changes, std::vector{0.5});
    EXPECT_EQ(arrivals, std::vector{0.5});
    // Two points from the centre of a thumb of radius 6: such a tap is ignored unless
    // tapsAllowedOnThumb is set.
    tap(0.52);  // on the thumb
    allowsTaps = false;
    tap(0.9);
    track->setEnabled(false);
    tap(0.9);
    EXPECT_EQ(listener->changes, std::vector{0.5});
    EXPECT_EQ(listener->touches, "");
}

TEST_F(ThumbTrack, ASwitchGoesToTheOtherSide) {
    track->setNumDiscreteValues(2);
    // With two values a tap means the other one, not the nearest: 0.2 is closer to 0, where the
    // thumb already is, yet it goes to 1.
    tap(0.2);
    tap(0.8);
    tap(0.8);
    EXPECT_EQ(listener->changes, (std::vector<double>{1, 0, 1}));
}

TEST_F(ThumbTrack, FollowsTheFinger) {
    track->setValue(0.5);
    auto finger = screen.down(at(0.52));  // beside its centre
    screen.move(finger, at(0.72));
    screen.move(finger, at(0.82));
    EXPECT_TRUE(track->isTracking());
    // A dragged thumb is put in its place without animation, so no time has to pass before this
    // holds.
    EXPECT_EQ(track->thumbPosition().x - track->thumbPositionForValue(track->value()).x, 0);
    const double dragged = track->value();
    EXPECT_GT(dragged, 0.5);
    // Far beyond the right end: the value stops at the maximum, and lifting there counts as
    // outside. The lift adds no further change, since 1 has been reported already.
    screen.move(finger, at(3));
    EXPECT_EQ(track->value(), 1);
    screen.up(finger);
    EXPECT_FALSE(track->isTracking());
    world.run(500ms);
    EXPECT_EQ(listener->changes, (std::vector{dragged, 1.0}));
    EXPECT_EQ(listener->touches, "down outside ");

    track->continuousUpdateEvents = false;
    finger = screen.down(at(1));
    screen.move(finger, at(0.8));
    screen.move(finger, at(0.3));
    EXPECT_EQ(listener->changes.size(), 2U);
    screen.up(finger);
    world.run(500ms);
    EXPECT_EQ(listener->changes.size(), 3U);
}

TEST_F(ThumbTrack, CrossesTheAnchorInTwoLegs) {
    track->setMinimumValue(-1);
    track->setFilledTrackAnchorValue(0);
    track->setValue(-0.5);
    bool arrived = false;
    // From -0.5 to the anchor at 0 is 0.5, and from there to 1 is 1, so the first leg gets a third
    // of some 250 ms. The thumb then stands at x 56, the middle of its way.
    track->setValue(1, true, false, [&] { arrived = true; });
    EXPECT_EQ(track->value(), 1);  // holds at once, whatever is shown
    world.run(84ms);               // a third of the time for the first half
    EXPECT_NEAR(shownPosition(), 0.5, 0.01);
    world.run(150ms);
    EXPECT_FALSE(arrived);
    world.run(30ms);
    EXPECT_TRUE(arrived);
    EXPECT_EQ(track->thumbPosition().x, 106);

    // What is left of an earlier way doesn't disturb a later one.
    track->setValue(-1, true);
    // Still on the first leg, so the second is yet to come when the next value is set; it must not
    // carry the thumb off to -1.
    world.run(20ms);
    track->setValue(0.2);
    world.run(1s);
    EXPECT_EQ(track->value(), 0.2);
    EXPECT_EQ(track->thumbPosition(), track->thumbPositionForValue(0.2));
}

TEST_F(ThumbTrack, FilledFromTheAnchorToTheThumb) {
    track->setValue(0.5);
    // The default anchor lies below the range, so the filling starts at the track's left edge and
    // ends at the thumb's centre, 6 + 50.
    EXPECT_EQ(track->trackOnLayer()->frame(), CGRect(0, 0, 56, 2));
    track->setFilledTrackAnchorValue(1);
    EXPECT_EQ(track->trackOnLayer()->frame(), CGRect(56, 0, 56, 2));
    track->trackEndsAreInset = true;
    // trackEndsAreInset is a plain field, so setting it doesn't lay anything out. The filling then
    // ends at 106, a thumb's radius before the edge.
    track->setNeedsLayout();
    track->layoutIfNeeded();
    EXPECT_EQ(track->trackOnLayer()->frame(), CGRect(56, 0, 50, 2));
}

TEST_F(ThumbTrack, TakesTheColorOfItsValue) {
    track->setThumbOffColor(UIColor::colorWithWhite(1));
    track->setInterpolateOnOffColors(true);
    track->setValue(0.5);
    const auto on = *BWLColorGroup::quembaBlueColors()->regularColor().getRed();
    // Halfway through the range the red part is the mean of the off colour's, 1, and the on
    // colour's. A disabled thumb takes its own colour instead, whatever the value.
    EXPECT_NEAR(track->thumbView()->backgroundColor()->getRed()->red, (1 + on.red) / 2, 1e-9);
    track->setThumbDisabledColor(UIColor::colorWithWhite(0.7));
    track->setEnabled(false);
    EXPECT_EQ(track->thumbView()->backgroundColor(), UIColor::colorWithWhite(0.7));
}

TEST_F(ThumbTrack, IsLargeEnoughForAFinger) {
    EXPECT_TRUE(track->pointInside({-11, -11}, nullptr));
    EXPECT_FALSE(track->pointInside({0, -13}, nullptr));
    // A radius of 6 leaves 18 points to add on each side, so -17 is inside and -19 is not.
    EXPECT_TRUE(track->thumbView()->pointInside({-17, 6}, nullptr));
    EXPECT_FALSE(track->thumbView()->pointInside({-19, 6}, nullptr));
}

}  // namespace
}  // namespace dulm
