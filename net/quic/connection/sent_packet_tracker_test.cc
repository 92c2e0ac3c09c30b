/*
 * Drives a packet tracker through sends, acks and alarms on a manual clock, and checks which
 * packets go out again, why and after what wait. Tracked plays the connection: Send and SendAgain
 * hand out rising sequence numbers, Ack plays the peer, and AwaitAlarm moves the clock to the
 * alarm and sends what is due. Many expectations name bare sequence numbers, so one packet more or
 * less in a test shifts those after it. MeasureRtt uses up a number too, which is why several
 * tests see their own first packet as 2.
 */
#include "net/quic/connection/sent_packet_tracker.h"

#include <gmock/gmock.h>

#include "net/quic/testing/manual_clock.h"

namespace net {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::IsEmpty;

/// A tracker, and a connection that does what it says.
struct Tracked {
    ManualClock clock;
    QuicConnectionCounters counters;
    // The tracker gets the addresses of the clock and the counters, so both are declared above it:
    // members are built in that order and destroyed in reverse.
    QuicSentPacketTracker tracker{Perspective::kClient, &clock, &counters, kCubic, kNack, true};
    QuicSequenceNumber last_sent = 0;

    QuicSequenceNumber Send(QuicStreamId stream_id = 5, EncryptionLevel level = ENCRYPTION_FORWARD_SECURE) {
        BuiltPacket packet;
        packet.sequence_number = ++last_sent;
        packet.retransmittable_frames = std::make_unique<RetransmittableFrameSet>();
        packet.retransmittable_frames->frames = {StreamFrameRecord{stream_id}};
        packet.retransmittable_frames->encryption_level = level;
        // This comes before OnPacketSent, while the packet still has its frames: the ledger moves
        // them out of a packet that it records.
        tracker.OnPacketSerialized(packet);
        tracker.OnPacketSent(&packet, 0, clock.now, 1000, NOT_RETRANSMISSION, true);
        return last_sent;
    }
    /// The numbers that go out again, with the reason.
    std::vector<std::pair<QuicSequenceNumber, TransmissionType>> SendAgain() {
        std::vector<std::pair<QuicSequenceNumber, TransmissionType>> sent;
        // The loop ends because OnPacketSent with the old number settles the pending entry. The
        // new packet brings no frames, as they come from the old record.
        while (const auto pending = tracker.NextPendingRetransmission()) {
            sent.emplace_back(pending->number, pending->type);
            BuiltPacket packet;
            packet.sequence_number = ++last_sent;
            tracker.OnPacketSent(&packet, pending->number, clock.now, 1000, pending->type, true);
        }
        return sent;
    }
    void Ack(QuicSequenceNumber largest, std::set<QuicSequenceNumber> missing = {}) {
        AckFrameRecord ack;
        ack.largest_observed = largest;
        ack.missing_packets = std::move(missing);
        tracker.OnIncomingAck(ack, clock.now);
    }
    void MeasureRtt(QuicTimeDelta rtt) {
        Send();
        clock.Advance(rtt);
        Ack(last_sent);
    }
    /// How long until the alarm rings; then it does, and what it asks for is sent.
    QuicTimeDelta AwaitAlarm() {
        // Something must be in flight here: otherwise the alarm time is null and the difference
        // means nothing.
        const QuicTimeDelta wait = tracker.GetRetransmissionTime() - clock.now;
        clock.Advance(wait);
        tracker.OnRetransmissionTimeout();
        sent_again = SendAgain();
        // A tail loss probe has to be asked for after the time-out. If there is one, its list
        // replaces the first.
        if (tracker.MaybeRetransmitTailLossProbe()) sent_again = SendAgain();
        return wait;
    }
    std::vector<std::pair<QuicSequenceNumber, TransmissionType>> sent_again;  // by the last alarm
};

TEST(SentPacketTracker, ProbesTwiceAndThenWaitsLongerAndLonger) {
    Tracked tracked;
    tracked.MeasureRtt(100ms);
    EXPECT_TRUE(tracked.tracker.GetRetransmissionTime().IsNull());
    // These are packets 2 to 5. The probes repeat 2 and 3 as 6 and 7, each after twice the round
    // trip of 100 ms.
    for (int i = 0; i < 4; ++i) tracked.Send();
    EXPECT_EQ(tracked.AwaitAlarm(), QuicTimeDelta(200ms));
    EXPECT_THAT(tracked.sent_again, ElementsAre(std::pair(2, TLP_RETRANSMISSION)));
    EXPECT_EQ(tracked.AwaitAlarm(), QuicTimeDelta(200ms));
    EXPECT_THAT(tracked.sent_again, ElementsAre(std::pair(3, TLP_RETRANSMISSION)));
    QuicTimeDelta expected = 300ms;  // round trip and four times its deviation
    // The deviation after one sample of 100 ms is 50 ms, hence 100 + 4 * 50. The eighth wait is
    // 38.4 s; the ninth would be 76.8 s but stops at 60 s.
    for (int i = 0; i < 20; ++i, expected = std::min<QuicTimeDelta>(2 * expected, 60s)) {
        EXPECT_EQ(tracked.AwaitAlarm(), expected);
        EXPECT_EQ(tracked.sent_again.size(), 2u);
    }
    EXPECT_EQ(tracked.counters.tail_loss_probes, 2u);
    EXPECT_EQ(tracked.counters.retransmission_timeouts, 20u);
    // Twenty time-outs have left the window alone. It falls to two segments with the ack of the
    // last copy, number 47: 1 + 4 + 2 + 20 * 2.
    EXPECT_EQ(tracked.tracker.send_algorithm().GetCongestionWindow(), 32 * kTcpSegmentSize);
    tracked.clock.Advance(100ms);
    tracked.Ack(tracked.last_sent);
    EXPECT_EQ(tracked.tracker.send_algorithm().GetCongestionWindow(), 2 * kTcpSegmentSize);
    EXPECT_FALSE(tracked.tracker.HasUnackedPackets());
}

TEST(SentPacketTracker, WaitsLongerForTheAckOfASinglePacket) {
    Tracked tracked;
    tracked.MeasureRtt(100ms);
    tracked.Send();
    EXPECT_EQ(tracked.AwaitAlarm(), QuicTimeDelta(250ms));
    Tracked quick;
    quick.MeasureRtt(4ms);
    quick.Send(), quick.Send();
    // Twice 4 ms would be 8 ms, but the wait is expected not to go below 10 ms.
    EXPECT_EQ(quick.AwaitAlarm(), QuicTimeDelta(10ms));
}

TEST(SentPacketTracker, ATimeOutThatWasNeedlessLeavesTheWindowAlone) {
    Tracked tracked;
    tracked.MeasureRtt(100ms);
    const QuicSequenceNumber late = tracked.Send();
    // The single packet 2 goes out again as 3, 4 and 5, after two probes and one time-out.
    for (int i = 0; i < 3; ++i) tracked.AwaitAlarm();
    const size_t window = tracked.tracker.send_algorithm().GetCongestionWindow();
    // With 2 as the largest number seen, it was the original that arrived, so the three copies
    // were needless. Its round trip spans all three waits.
    tracked.Ack(late);
    EXPECT_GE(tracked.tracker.send_algorithm().GetCongestionWindow(), window);
    EXPECT_GT(tracked.tracker.GetRttStats().smoothed_rtt(), QuicTimeDelta(500ms));
    EXPECT_EQ(tracked.counters.packets_spuriously_retransmitted, 3u);
}

TEST(SentPacketTracker, SendsTheHandshakeAgainFirst) {
    Tracked tracked;
    tracked.Send(5);
    tracked.Send(kCryptoStreamId, ENCRYPTION_NONE);
    EXPECT_EQ(tracked.AwaitAlarm(), QuicTimeDelta(150ms));
    EXPECT_THAT(tracked.sent_again, ElementsAre(std::pair(2, HANDSHAKE_RETRANSMISSION)));
    EXPECT_EQ(tracked.AwaitAlarm(), QuicTimeDelta(300ms));
    EXPECT_EQ(tracked.sent_again.size(), 1u);
    tracked.tracker.RetransmitUnackedPackets(ALL_UNACKED_RETRANSMISSION);
    // The handshake data has moved from 2 to 3 to 4, and it goes ahead of packet 1 although that
    // is older. The two leave as 5 and 6.
    EXPECT_THAT(tracked.SendAgain(), ElementsAre(std::pair(4, ALL_UNACKED_RETRANSMISSION), std::pair(1, ALL_UNACKED_RETRANSMISSION)));
    tracked.tracker.NeuterUnencryptedPackets();
    EXPECT_FALSE(tracked.tracker.HasRetransmittableFrames(5));
    EXPECT_TRUE(tracked.tracker.HasRetransmittableFrames(6));
    EXPECT_EQ(tracked.tracker.GetRetransmissionTime(), tracked.clock.now + 250ms);
}

TEST(SentPacketTracker, RepeatsWhatIsLostOnce) {
    Tracked tracked;
    tracked.MeasureRtt(100ms);
    for (int i = 0; i < 5; ++i) tracked.Send();
    tracked.clock.Advance(100ms);
    // Packets 2 to 6 are out. With 5 the largest, 2 is behind by three and 3 by two, and only 2
    // counts as lost. Once 6 arrives, 3 is behind by three as well, while 2, already sent again as
    // 7, isn't repeated.
    tracked.Ack(5, {2, 3});
    EXPECT_THAT(tracked.SendAgain(), ElementsAre(std::pair(2, LOSS_RETRANSMISSION)));
    tracked.Ack(6, {2, 3});
    EXPECT_THAT(tracked.SendAgain(), ElementsAre(std::pair(3, LOSS_RETRANSMISSION)));
    EXPECT_EQ(tracked.tracker.least_packet_awaited_by_peer(), 2u);
    tracked.Ack(6, {3});  // 2 was only late
    EXPECT_EQ(tracked.counters.packets_spuriously_retransmitted, 1u);
    // Packet 8 is the copy of 3. Its only frame belongs to stream 5, so nothing is left to repeat.
    tracked.tracker.CancelRetransmissionsForStream(5);
    EXPECT_FALSE(tracked.tracker.HasRetransmittableFrames(8));
    EXPECT_THAT(tracked.SendAgain(), IsEmpty());
}

TEST(SentPacketTracker, TakesWhatBothEndsAgreedOn) {
    const struct {
        QuicTagVector options;
        CongestionControlType type;
    } cases[] = {
        {{"RENO"_tag}, kReno}, {{"BYTE"_tag}, kCubicBytes}, {{"RENO"_tag, "BYTE"_tag}, kRenoBytes}, {{"TBBR"_tag}, kCubic}, {{}, kCubic},
    };
    for (const auto& c : cases) {
        QuicConfig config;
        CryptoHandshakeMessage hello;
        config.connection_options.SetSendValue(c.options);
        config.socket_receive_buffer.SetSendValue(8192);
        config.initial_round_trip_time_us.SetSendValue(1000);
        config.ToHandshakeMessage(&hello);
        std::string details;
        Tracked tracked;
        // This call comes before the peer's values are known, the later one after them. The
        // config's own message is played back as the server's hello, so both ends agree.
        tracked.tracker.SetFromConfig(config);
        EXPECT_EQ(config.ProcessPeerHello(hello, HelloType::kServer, &details), QUIC_NO_ERROR);
        tracked.tracker.SetFromConfig(config);
        EXPECT_EQ(tracked.tracker.send_algorithm().GetCongestionControlType(), c.type);
        // The 1000 microseconds that were agreed on are raised to 10 ms.
        EXPECT_EQ(tracked.tracker.GetRttStats().initial_rtt(), QuicTimeDelta(10ms));
        // Packets are paced with a new sender, too.
        for (int i = 0; i < 25; ++i) tracked.Send();
        const QuicTimeDelta wait = tracked.tracker.TimeUntilSend(tracked.clock.now, true);
        EXPECT_TRUE(wait > QuicTimeDelta() && wait < kInfiniteSpan) << c.type;
    }
}

}  // namespace
}  // namespace net
