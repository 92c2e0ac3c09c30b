/*
 * Checks that a screen controller sends no hit when it appears unnamed, and that once named it
 * sends a screen view through the default tracker and leaves the name set there.
 */
#include "analytics/screens/tracked_view_controller.h"

#include <gtest/gtest.h>

#include "analytics/dzw.h"
#include "analytics/testing/recording_tracker.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {

TEST(TrackedViewController, SendsAScreenViewOnlyWithAName) {
    SimulatedWorld world;
    const auto tracker = make<RecordingTracker>();
    DZW::sharedInstance().setDefaultTracker(tracker);
    const auto screen = make<DZWTrackedViewController>();
    screen->viewDidAppear(false);
    screen->screenName = "Home";
    screen->viewDidAppear(false);
    // One hit from two appearances shows that the unnamed one sent none.
    EXPECT_EQ(tracker->takeHits(), (std::vector<Dictionary>{{{"&t", "screenview"}, {"&cd", "Home"}}}));
    EXPECT_EQ(tracker->get("&cd"), "Home");
}

}  // namespace dulm
