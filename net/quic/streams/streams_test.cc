/*
 * Checks the order in which blocked streams get to write, and the flow control frames that a
 * controller sends. The list is tested with a table of pushes and expected pops. The controller
 * tests use a FlowControlWorld, where packets cross a simulated link to a second codec, whose log
 * shows what the other end was told.
 */
#include <gtest/gtest.h>

#include "net/quic/streams/flow_controller.h"
#include "net/quic/streams/write_blocked_list.h"
#include "net/quic/testing/codec_log.h"
#include "net/quic/testing/test_peer.h"

namespace net {
namespace {

using namespace std::literals;

TEST(QuicWriteBlockedList, TheMostUrgentGoesFirst) {
    // By row: priority 1 passes 3; a second push at the same priority keeps its place; a push at
    // another priority moves 5 behind 7; streams 1 and 3 go first whatever their priority.
    const struct {
        std::vector<std::pair<QuicStreamId, uint32_t>> pushed;
        std::vector<QuicStreamId> popped;
    } cases[] = {
        {{{5, 3}, {7, 1}, {9, 3}}, {7, 5, 9}},
        {{{5, 3}, {7, 3}, {5, 3}}, {5, 7}},
        {{{5, 3}, {7, 6}, {5, 6}}, {7, 5}},
        {{{5, 0}, {3, 7}, {1, 7}}, {1, 3, 5}},
    };
    for (const auto& [pushed, popped] : cases) {
        QuicWriteBlockedList list;
        for (const auto& [id, priority] : pushed) list.PushBack(id, priority);
        std::vector<QuicStreamId> found;
        while (list.HasWriteBlockedStreams()) found.push_back(list.PopFront());
        EXPECT_EQ(found, popped);
    }
}

struct FlowControlWorld : QuicWorld {
    FlowControlWorld() {
        codec.set_visitor(&log);
        line.set_receiver([this](const SealedPacket& packet) { codec.ParsePacket(packet); });
    }
    /// What the other end was told meanwhile.
    std::string Told() {
        run(1ms);
        std::string told;
        // Emptying the log here makes each call give only what came since the last one.
        for (const QuicFrame& frame : std::exchange(log.frames, {}))
            if (KindOf(frame) == WINDOW_UPDATE_FRAME || KindOf(frame) == BLOCKED_FRAME) told += TextOfFrame(frame) + "\n";
        return told;
    }
    // Declared before the peer, which needs its writer while it is being built.
    SimulatedLink line{this, {0ms}};
    TestPeer peer{helper, Perspective::kClient, line.Writer(), {}};
    CodecLog log;
    QuicPacketCodec codec{SupportedQuicVersions(), clock.PreciseTime(), Perspective::kServer};
};

TEST(QuicFlowController, GrantsMoreWhenHalfIsRead) {
    FlowControlWorld world;
    QuicFlowController controller(&world.peer.connection, 5, 16384, 16384, true);
    EXPECT_TRUE(controller.UpdateHighestReceivedOffset(16384));
    EXPECT_FALSE(controller.FlowControlViolation());
    EXPECT_TRUE(controller.UpdateHighestReceivedOffset(16385));
    EXPECT_TRUE(controller.FlowControlViolation());
    // After 8192 bytes exactly half of the window is left and nothing is sent. One byte more moves
    // the limit to 8193 + 16384 = 24577, which also covers the 16385 received.
    controller.AddBytesConsumed(8192);
    EXPECT_EQ(world.Told(), "");
    controller.AddBytesConsumed(1);
    EXPECT_EQ(world.Told(), TextOfFrame(WindowUpdateFrameRecord{5, 24577}) + "\n");
    EXPECT_FALSE(controller.FlowControlViolation());
}

TEST(QuicFlowController, SaysOnceForEachWindowThatItIsBlocked) {
    FlowControlWorld world;
    QuicFlowController controller(&world.peer.connection, 5, 100, 16384, false);
    controller.AddBytesSent(99);
    controller.MaybeSendBlocked();
    EXPECT_EQ(world.Told(), "");
    controller.AddBytesSent(1);
    for (int i = 0; i < 3; ++i) controller.MaybeSendBlocked();
    EXPECT_EQ(world.Told(), TextOfFrame(BlockedFrameRecord{5}) + "\n");
    // The same offset opens nothing and gives false. 101 leaves room for one byte, so sending two
    // closes the connection.
    EXPECT_FALSE(controller.UpdateSendWindowOffset(100));
    EXPECT_TRUE(controller.UpdateSendWindowOffset(101));
    EXPECT_EQ(controller.SendWindowSize(), 1u);
    controller.AddBytesSent(2);
    EXPECT_EQ(world.peer.close_error, QUIC_FLOW_CONTROL_SENT_TOO_MUCH_DATA);
}

}  // namespace
}  // namespace net
