/*
 * Drives a bundler through a delegate that rations its sends, and checks the text that a second
 * codec logs on parsing the packets. A serialized packet is parsed inside OnPacketSerialized,
 * since its bytes live only for that call. So the log is complete as soon as the bundler returns.
 */
#include "net/quic/connection/frame_bundler.h"

#include <gtest/gtest.h>

#include "net/quic/testing/codec_log.h"
#include "net/quic/testing/simulated_link.h"

namespace net {
namespace {

/// A bundler that may send only so often, and the codec that reads its packets.
struct Bundled : QuicWorld, QuicFrameBundlerDelegate {
    Bundled() { reader.set_visitor(&log); }

    // A refusal costs nothing, because the first test keeps the budget from dropping below zero.
    bool MaySendPacket(bool, bool) override { return allowed > 0 && allowed-- > 0; }
    void FillAckFrame(AckFrameRecord* frame) override { frame->largest_observed = 1; }
    void FillStopWaitingFrame(StopWaitingFrameRecord* frame) override { frame->least_unacked = 1; }
    void OnPacketSerialized(BuiltPacket packet) override { reader.ParsePacket(*packet.packet); }
    void CloseConnection(QuicErrorCode, bool) override {}
    void OnFecGroupReset() override {}

    int allowed = 1000;
    CodecLog log;
    QuicPacketCodec writer{SupportedQuicVersions(), {}, Perspective::kServer}, reader{SupportedQuicVersions(), {}, Perspective::kClient};
    QuicFrameBundler bundler{77, &writer, &DefaultRandomSource::Get(), this};
};

TEST(QuicFrameBundler, ProtectsNoMorePacketsThanTheRedundancyCanName) {
    Bundled world;
    world.bundler.OnCongestionWindowChange(2000);
    for (int i = 0; i < 300; ++i) world.bundler.ConsumeData(5, "x", uint64_t(i), false, MUST_FEC_PROTECT, nullptr);
    // Half of 2000 is clamped to 255, so packets 1 to 255 fill group 1 and its redundancy goes out
    // as packet 256.
    EXPECT_NE(world.log.text.find("packet 256\nfec of 1: "), std::string::npos);
}

TEST(QuicFrameBundler, GivesUpOnlyWhatFitsNoPacket) {
    Bundled world;
    world.bundler.SetMaxPacketLength(28, false);  // after the header and the hash, room for a frame of 5 bytes
    world.allowed = 0;
    world.bundler.AddControlFrame(BlockedFrameRecord{5});
    world.bundler.SetShouldSendAck(false);
    world.allowed = 10;
    world.bundler.SetShouldSendAck(false);
    EXPECT_EQ(world.log.text, "packet 1\nblocked 5\nend\n");
    // The ack doesn't fit and is dropped; budget left over shows that the bundler doesn't retry it
    // until refused.
    EXPECT_GT(world.allowed, 0);
}

}  // namespace
}  // namespace net
