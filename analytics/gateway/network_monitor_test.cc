/*
 * Drives the monitor and the indicator through changes in a simulated world, and checks which of
 * them become visible outside.
 */
#include "analytics/gateway/network_monitor.h"

#include <gmock/gmock.h>

#include "analytics/gateway/testing/recorded_events.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"

namespace dulm {

using testing::ElementsAre;

TEST(NetworkMonitor, TellsOnlyOfGoingOnOrOffLine) {
    SimulatedWorld world;
    RecordedEvents events;
    auto& center = NSNotificationCenter::defaultCenter();
    const auto host = make<VRNReachability>("host.test");
    host->start();
    const auto monitor = make<JEUNetworkConnectionMonitor>(host, strong(&center));
    world.run(1s);
    // Drops what was logged while the host and the monitor started, so that the first line taken
    // later belongs to the cellular flags.
    events.take();
    std::vector<std::string> told;
    center.addObserver(std::nullopt, monitor, nullptr, [&](auto& notification) { told.push_back(notification.name); });
    constexpr uint32_t reachable = kSCNetworkReachabilityFlagsReachable;
    // Cellular keeps the phone connected and tells nothing. No flags at 50 s disconnect it, the
    // direct host at 100 s changes nothing, and the plain reachable one at 150 s connects it
    // again.
    for (const uint32_t flags :
         {reachable | kSCNetworkReachabilityFlagsIsWWAN, 0u, reachable | kSCNetworkReachabilityFlagsIsDirect, reachable}) {
        PhoneNetwork::current().setFlags(flags);
        world.run(50s);
    }
    EXPECT_THAT(told, ElementsAre(kJEUNotificationNetworkDisconnected, kJEUNotificationNetworkConnected));
    EXPECT_EQ(events.take().front(), "Reachability | Connection Type | Cellular");
    EXPECT_EQ(monitor->numberOfRecentNetworkEvents(), 2u);
    // At 200 s the two events are 150 s and 50 s old, and both count. Now they are 280 s and 180 s
    // old, and an age of exactly 180 s is already stale.
    world.run(130s);
    EXPECT_EQ(monitor->numberOfRecentNetworkEvents(), 0u);
    EXPECT_NEAR(monitor->timeOfLastNetworkEvent()->sinceNow(), -180, 0.01);
}

TEST(NetworkIndicator, APopTooManyIsOwed) {
    SimulatedWorld world;
    auto& indicator = JEUNetworkIndicator::sharedNetworkIndicator();
    std::string shown;
    for (const char step : std::string("++---++")) {
        if (step == '+')
            indicator.pushEvent();
        else
            indicator.popEvent();
        shown += UIApplication::sharedApplication().networkActivityIndicatorVisible ? '1' : '0';
    }
    // The count runs 1, 2, 1, 0, -1, 0, 1, so the push after the surplus pop only brings it back
    // to zero and shows nothing.
    EXPECT_EQ(shown, "1110001");
}

}  // namespace dulm
