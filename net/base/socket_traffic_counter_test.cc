/*
 * Checks that reads and writes each keep their own byte count and their own time of last use.
 */
#include "net/base/socket_traffic_counter.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;

TEST(SocketTrafficCounter, KeepsTheDirectionsApart) {
    dulm::SimulatedWorld world;
    SocketTrafficCounter& counter = SocketTrafficCounter::Instance();
    counter.AddBytesReceived(3);
    counter.AddBytesReceived(4);
    // The last read ends up 2 s + 1 s old and the write 1 s, so a shared time would show.
    world.run(2s);
    counter.AddBytesSent(5);
    world.run(1s);
    EXPECT_EQ(std::pair(counter.BytesReceived(), counter.TimeSinceLastRead()), std::pair(uint64_t(7), Duration(3s)));
    EXPECT_EQ(std::pair(counter.BytesSent(), counter.TimeSinceLastWrite()), std::pair(uint64_t(5), Duration(1s)));
}

}  // namespace
}  // namespace net
