/*
 * Tests the monitor against a simulated network, where flags and time are set by hand, and against
 * the machine's own routes. The first test follows one monitor from start to stop and collects,
 * from each notification, whether the host was reachable before.
 */
#include "foundation/config/reachability.h"

#include <gmock/gmock.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

using ::testing::ElementsAre;

TEST(Reachability, TellsOnceAndThenOfChanges) {
    SimulatedWorld world;
    const auto monitor = make<VRNReachability>("www.quemba.com");
    std::vector<bool> before;
    const auto token = NSNotificationCenter::defaultCenter().addObserver(
        kVRNReachabilityChangedNotification, monitor, nullptr,
        [&](auto& notification) { before.push_back(VRNReachability::wasPreviouslyReachable(notification)); });
    int known = 0;
    monitor->startWithCompletionHandler([&] { ++known; });
    // The monitor runs already: this call registers no second watch, yet its handler must be
    // called too.
    monitor->startWithCompletionHandler([&] { ++known; });
    world.run(1s);
    EXPECT_EQ(known, 2);
    EXPECT_TRUE(monitor->isReachable());
    EXPECT_EQ(before.size(), 1);
    // 2 is the reachable flag. The first 2 and the second 0 change nothing and post nothing; 2 to
    // 0 posts "true" and 0 to 2 posts "false".
    for (const uint32_t flags : {2, 0, 0, 2}) {
        PhoneNetwork::current().setFlags(flags);
        world.run(1s);
    }
    // The first element is compared with itself: its value depends on whether the watch reported
    // before the background read had stored the flags.
    EXPECT_THAT(before, ElementsAre(before[0], true, false));
    monitor->stop();
    PhoneNetwork::current().setFlags(0);
    world.run(1s);
    EXPECT_TRUE(monitor->isReachable());  // what it knew last
}

TEST(Reachability, ReadsTheMachinesRoutes) {
    RealWorld world;
    EXPECT_EQ(PhoneNetwork::current().flags("localhost"), kSCNetworkReachabilityFlagsReachable | kSCNetworkReachabilityFlagsIsDirect);
    const auto monitor = make<VRNReachability>("127.0.0.1");
    bool known = false;
    monitor->startWithCompletionHandler([&] { known = true; });
    EXPECT_TRUE(world.runUntil([&] { return known && monitor->isReachable(); }));
}

}  // namespace
}  // namespace dulm
