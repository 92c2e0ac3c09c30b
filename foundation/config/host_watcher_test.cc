#include "foundation/config/host_watcher.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {

TEST(HostWatcher, TellsOnlyOfChangesOfTheStatus) {
    using enum HostStatus;
    SimulatedWorld world;
    std::vector<HostStatus> told;
    const auto watcher = make<HostWatcher>("host.test", [&](HostStatus status) { told.push_back(status); });
    ASSERT_TRUE(watcher->start());
    EXPECT_FALSE(watcher->setNetwork(make<PhoneNetwork>()));
    for (const uint32_t flags : {2u, 2u | 0x40000, 2u | 4, 0u, 2u | 4 | 32, 2u | 4 | 8, 2u | 4 | 32 | 16}) {
        PhoneNetwork::current().setFlags(flags);
        world.run(1s);
    }
    watcher->stop();
    PhoneNetwork::current().setFlags(2);
    world.run(1s);
    EXPECT_EQ(told, (std::vector{Reachable, ReachableOverCellular, NotReachable, Reachable, NotReachable}));
    EXPECT_EQ(watcher->reachabilityStatus(), Unknown);
}

}  // namespace dulm
