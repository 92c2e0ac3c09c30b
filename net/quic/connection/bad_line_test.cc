// Two connections with a line between them that loses, delays, doubles and mixes packets.
#include <gtest/gtest.h>

#include <random>

#include "net/quic/testing/test_peer.h"

namespace net {
namespace {

using namespace std::literals;

// The two directions of stream 5 carry different amounts, so a mix-up between them would show in
// what arrives.
TEST(QuicLine, CarriesStreamsBothWays) {
    QuicPair world;
    ASSERT_TRUE(world.Connect());
    world.client.Send(5, 100000);
    world.server.Send(5, 50000);
    EXPECT_TRUE(world.runUntil([&] { return world.server.HasReceived(5, 100000) && world.client.HasReceived(5, 50000); }));
    EXPECT_EQ(world.client.wrong_bytes + world.server.wrong_bytes, 0u);
    EXPECT_EQ(world.client.connection.encryption_level(), ENCRYPTION_FORWARD_SECURE);
    EXPECT_EQ(world.server.connection.encryption_level(), ENCRYPTION_FORWARD_SECURE);
    // A needless retransmission would otherwise go unnoticed, because the data still arrives
    // whole.
    EXPECT_EQ(world.client.connection.GetCounters().packets_retransmitted, 0u);
}

// Checks that enough data gets under way to fill the line: at 10 Mbit/s and 100 ms one way, the
// round trip of 200 ms holds 250000 bytes.
TEST(QuicLine, FillsALongLine) {
    for (const auto delay : {50ms, 100ms}) {  // one way
        SimulatedLink::Conditions conditions;
        conditions.bits_per_second = 10000000;
        conditions.delay = delay;
        QuicPair world(0, conditions);
        ASSERT_TRUE(world.Connect());
        const size_t size = 20 << 20;
        const QuicTime start = world.clock.PreciseTime();
        world.client.Send(5, size);
        ASSERT_TRUE(world.runUntil([&] { return world.server.HasReceived(5, size); }, 60s));
        const double seconds = (world.clock.PreciseTime() - start).InSecondsF();
        // 20 MiB are 167772160 bits, about 16.8 s at the full rate. Staying above 0.8 of it means
        // arriving in less than 21 s, with the slow beginning and all headers included.
        EXPECT_GT(double(size) * 8 / seconds, 0.8 * double(conditions.bits_per_second));
    }
}

/// Every seed has its own bad line, and its own wishes.
TEST(QuicLine, EverythingArrivesOverABadLine) {
    const QuicTagVector wishes = {"RENO"_tag, "BYTE"_tag, "TIME"_tag, "NTLP"_tag, "NRTO"_tag,
                                  "1CON"_tag, "NCON"_tag, "FSPA"_tag, "MTUH"_tag};
    for (int seed = 0; seed < dulm::seeds(300); ++seed) {
        // All conditions and options come from this one generator, so a seed repeats its case. A
        // draw added or moved changes what the later ones give for the same seed.
        std::mt19937 random{unsigned(seed)};
        // Gives thousandths of the limit, from 0 up to just below it: draw(0.2) ends at 0.1998.
        const auto draw = [&](double limit) { return limit * double(random() % 1000) / 1000; };
        SimulatedLink::Conditions conditions;
        conditions.delay = Duration::Microseconds(int64_t(draw(200000)));
        conditions.jitter = Duration::Microseconds(int64_t(draw(60000)));
        conditions.loss = draw(0.2);
        conditions.duplication = draw(0.1);
        // Two seeds in three, roughly, have no blocking at all. The second number is drawn just
        // for the others.
        conditions.blocking = random() % 3 == 0 ? draw(0.2) : 0;
        conditions.buffers_blocked_data = random() % 2 == 0;
        TestPeer::Options options;
        for (const QuicTag wish : wishes)
            if (random() % 4 == 0) options.connection_options.push_back(wish);
        if (random() % 3 == 0) options.fec_protection = MUST_FEC_PROTECT;
        TestPeer::Options old_server = options;
        // The client keeps its own versions, so in these runs the two sides must settle on 24.
        if (random() % 3 == 0) old_server.versions = {QUIC_VERSION_24};

        QuicPair world(seed, conditions, options, old_server);
        SCOPED_TRACE("seed " + std::to_string(seed));
        // Nothing checks here that the connection stands before both sides are given their data,
        // so the streams have to cope with a handshake still under way.
        world.client.Connect();
        for (const QuicStreamId stream_id : {5, 7, 9}) {
            world.client.Send(stream_id, 30000);
            world.server.Send(stream_id, 30000);
        }
        const auto has_all = [](const TestPeer& peer) {
            return peer.HasReceived(5, 30000) && peer.HasReceived(7, 30000) && peer.HasReceived(9, 30000);
        };
        // A closed client also ends the wait, so that a dead connection doesn't use up the 120 s.
        // The checks below tell the two endings apart.
        const bool is_done =
            world.runUntil([&] { return (has_all(world.client) && has_all(world.server)) || !world.client.connection.connected(); }, 120s);
        EXPECT_TRUE(is_done);
        EXPECT_EQ(world.client.wrong_bytes + world.server.wrong_bytes, 0u);
        // Both ends must still be connected, unless the client was never ready and timed out. Any
        // other close fails the test, and its message names the error and who closed.
        for (TestPeer* peer : {&world.client, &world.server}) {
            // A line that swallows every greeting for seconds is none.
            const bool is_dead_line = !world.client.is_ready() && world.client.close_error == QUIC_CONNECTION_TIMED_OUT;
            EXPECT_TRUE(peer->connection.connected() || is_dead_line) << ErrorCodeName(peer->close_error) << " " << peer->closed_by_peer;
        }
    }
}

}  // namespace
}  // namespace net
