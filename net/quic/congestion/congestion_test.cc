/*
 * Checks round trip statistics, loss detection, the bandwidth recorder and the congestion senders
 * against times and sizes worked out by hand, without any network. SentPackets fills a ledger with
 * packets for the loss algorithms. Sending joins a sender to a manual clock and keeps the count of
 * bytes in flight that a connection would keep, so its tests advance time and acknowledge or lose
 * packets themselves.
 */
#include <gmock/gmock.h>

#include "net/quic/congestion/hybrid_slow_start.h"
#include "net/quic/congestion/loss_detection.h"
#include "net/quic/congestion/paced_congestion_sender.h"
#include "net/quic/congestion/sustained_bandwidth_recorder.h"
#include "net/quic/testing/manual_clock.h"

namespace net {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(RttStats, SmoothsWhatIsMeasured) {
    RttStats rtt;
    EXPECT_EQ(rtt.SmoothedOrInitialRtt(), QuicTimeDelta(100ms));
    // Samples of zero or of infinite length are ignored, so nothing is smoothed yet.
    rtt.UpdateRtt({}, {});
    rtt.UpdateRtt(kInfiniteSpan, {});
    EXPECT_EQ(rtt.smoothed_rtt(), QuicTimeDelta());
    // An infinite ack delay isn't subtracted. The first sample is taken whole, with half of it as
    // the deviation.
    rtt.UpdateRtt(100ms, kInfiniteSpan);
    EXPECT_EQ(rtt.smoothed_rtt(), QuicTimeDelta(100ms));
    EXPECT_EQ(rtt.mean_deviation(), QuicTimeDelta(50ms));
    // The delay is subtracted, leaving 200 ms. The deviation becomes 3/4 of 50 plus 1/4 of the
    // difference of 100, 62.5 ms; the smoothed time 7/8 of 100 plus 1/8 of 200, 112.5 ms.
    rtt.UpdateRtt(210ms, 10ms);
    EXPECT_EQ(rtt.mean_deviation(), QuicTimeDelta(62500us));
    EXPECT_EQ(rtt.smoothed_rtt(), QuicTimeDelta(112500us));
    // Both rise to what the latest sample of 200 ms calls for: the smoothed time to the sample
    // itself, the deviation to 200 - 112.5 = 87.5 ms.
    rtt.ExpireSmoothedMetrics();
    EXPECT_EQ(rtt.smoothed_rtt(), QuicTimeDelta(200ms));
    EXPECT_EQ(rtt.mean_deviation(), QuicTimeDelta(87500us));
    EXPECT_EQ(rtt.min_rtt(), QuicTimeDelta(100ms));
}

/// Packets sent a millisecond apart, of which the last was acknowledged after 100 ms.
struct SentPackets {
    AckNotifierRegistry registry;
    // Must stay below registry, whose address it takes.
    QuicUnackedPacketLedger packets{&registry};
    RttStats rtt;

    explicit SentPackets(QuicSequenceNumber count) {
        for (QuicSequenceNumber number = 1; number <= count; ++number) {
            BuiltPacket packet;
            packet.sequence_number = number;
            packet.retransmittable_frames = std::make_unique<RetransmittableFrameSet>();
            packets.AddSentPacket(&packet, 0, NOT_RETRANSMISSION, SentTime(number), 1000, true);
        }
        rtt.UpdateRtt(100ms, {});
    }
    static QuicTime SentTime(QuicSequenceNumber number) { return QuicTime::FromMicroseconds(int64_t(number) * 1000); }
    // Acknowledges only the largest and counts the others as missed: after Ack(4) packet 1 has
    // been missed 3 times, packet 2 twice and packet 3 once.
    void Ack(QuicSequenceNumber largest) {
        packets.RemoveFromInFlight(largest);
        for (QuicSequenceNumber number = 1; number < largest; ++number) packets.NackPacket(number, largest - number);
    }
};

TEST(LossDetection, TakesThreeLaterPacketsOrALittleMoreThanARoundTrip) {
    SentPackets sent(5);
    const auto tcp = CreateLossAlgorithm(kNack), time = CreateLossAlgorithm(kTime);
    sent.Ack(4);
    const QuicTime now = sent.SentTime(104);
    // Packet 1 has the three misses it takes. By time, a packet is lost 1.25 round trips after it
    // was sent, 125 ms here: packet 1 at 126 ms, which at 104 ms is still to come.
    EXPECT_THAT(tcp->DetectLostPackets(sent.packets, now, 4, sent.rtt), ElementsAre(1));
    EXPECT_TRUE(tcp->GetLossTimeout().IsNull());
    EXPECT_THAT(time->DetectLostPackets(sent.packets, now, 4, sent.rtt), IsEmpty());
    EXPECT_EQ(time->GetLossTimeout(), sent.SentTime(1) + 125ms);
    // At 127 ms packets 1 and 2 are both due; packet 3 would be at 128.
    EXPECT_THAT(time->DetectLostPackets(sent.packets, sent.SentTime(2) + 125ms, 4, sent.rtt), ElementsAre(1, 2));

    sent.Ack(5);  // nothing else is under way
    // Packets 1 and 2 now have 4 and 3 misses. Packet 3 has 2 and, with nothing sent later, can't
    // get a third, so it gets a timer. Detecting a loss doesn't remove the packet from the ledger,
    // so the same ones are found again below.
    EXPECT_THAT(tcp->DetectLostPackets(sent.packets, now, 5, sent.rtt), ElementsAre(1, 2));
    EXPECT_EQ(tcp->GetLossTimeout(), sent.SentTime(3) + 125ms);
    EXPECT_THAT(tcp->DetectLostPackets(sent.packets, sent.SentTime(3) + 125ms, 5, sent.rtt), ElementsAre(1, 2, 3));
}

TEST(SustainedBandwidthRecorder, WaitsForThreeRoundTripsWithoutALoss) {
    SustainedBandwidthRecorder recorder;
    // Gives a rate in bytes per second at a time in ms, with a round trip of 100 ms, and returns
    // the estimate in the same unit.
    const auto record = [&](int ms, int64_t rate, bool in_recovery = false) {
        recorder.RecordEstimate(in_recovery, false, QuicBitRate::FromBytesPerSecond(rate), QuicTime::FromMicroseconds(ms * 1000), ms,
                                100ms);
        return recorder.bandwidth_estimate().ToBitsPerSecond() / 8;
    };
    // The stretch begins at 1 ms, so three round trips are over at 301 and not yet at 300.
    // Recovery at 302 ends it without touching the estimate; the next begins at 303 and counts
    // from 603. The lower rate then replaces the estimate, but not the maximum.
    EXPECT_EQ(record(1, 50), 0);
    EXPECT_EQ(record(300, 50), 0);
    EXPECT_EQ(record(301, 60), 60);
    EXPECT_EQ(record(302, 70, true), 60);
    EXPECT_EQ(record(303, 70), 60);
    EXPECT_EQ(record(603, 40), 40);
    EXPECT_EQ(recorder.max_bandwidth_estimate(), QuicBitRate::FromBytesPerSecond(60));
    EXPECT_EQ(recorder.max_bandwidth_timestamp(), 301);
}

TEST(HybridSlowStart, NoticesLongerRoundTrips) {
    // The limit is an eighth of the shortest round trip on top of it, but at least 4 and at most
    // 16 ms: 100 gives 112.5, 20 gives 24 and 200 gives 216. It has to be exceeded, and the window
    // must be at least 16.
    const struct {
        QuicTimeDelta min_rtt, latest_rtt;
        size_t window;
        bool exits;
    } cases[] = {
        {100ms, 112500us, 16, false}, {100ms, 112501us, 16, true}, {100ms, 112501us, 15, false},
        {20ms, 24001us, 100, true},   {20ms, 24ms, 100, false},    {200ms, 216001us, 100, true},
    };
    for (const auto& c : cases) {
        HybridSlowStart slow_start;
        // Seven samples are too few to decide anything; the eighth does.
        for (int i = 0; i < 7; ++i) EXPECT_FALSE(slow_start.ShouldExitSlowStart(c.latest_rtt, c.min_rtt, c.window));
        EXPECT_EQ(slow_start.ShouldExitSlowStart(c.latest_rtt, c.min_rtt, c.window), c.exits);
    }
}

/// A sender of some type, and the packets that it has sent.
struct Sending {
    explicit Sending(CongestionControlType type, size_t window = 10) : sender(CreateSendAlgorithm(&clock, &rtt, type, &counters, window)) {
        rtt.UpdateRtt(60ms, {});
    }
    size_t Window() const { return sender->GetCongestionWindow() / kTcpSegmentSize; }
    // Stops at any wait, be it endless because the window is full or short because of pacing.
    void SendWhatMayGo() {
        while (sender->TimeUntilSend(clock.now, bytes_in_flight, true) == QuicTimeDelta()) {
            sender->OnPacketSent(clock.now, bytes_in_flight, ++last_sent, kTcpSegmentSize, true);
            bytes_in_flight += kTcpSegmentSize;
        }
    }
    void Ack(size_t count) {
        AckedOrLostPackets acked;
        for (size_t i = 0; i < count; ++i) acked.push_back({++last_acked, kTcpSegmentSize});
        // The sender is told of the bytes in flight before the event, so they are reduced only
        // afterwards.
        sender->OnCongestionEvent(true, bytes_in_flight, acked, {});
        bytes_in_flight -= count * kTcpSegmentSize;
    }
    // Takes its numbers from last_acked as Ack does, so each packet is either acknowledged or
    // lost, in the order of sending.
    void Lose(size_t count) {
        AckedOrLostPackets lost;
        for (size_t i = 0; i < count; ++i) lost.push_back({++last_acked, kTcpSegmentSize});
        sender->OnCongestionEvent(false, bytes_in_flight, {}, lost);
        bytes_in_flight -= count * kTcpSegmentSize;
    }
    /// Each ack lets more packets go.
    void RoundTrip() {
        SendWhatMayGo();
        clock.Advance(60ms);
        // last is fixed at the start, so packets let go by these acks belong to the next round.
        // They are acknowledged in twos, with a single one left over if the number is odd.
        for (const QuicSequenceNumber last = last_sent; last_acked < last; SendWhatMayGo()) Ack(std::min<size_t>(2, last - last_acked));
    }

    ManualClock clock;
    RttStats rtt;
    QuicConnectionCounters counters;
    // Declared after clock, rtt and counters, whose addresses it is given when constructed.
    std::unique_ptr<SendAlgorithmInterface> sender;
    QuicSequenceNumber last_sent = 0, last_acked = 0;
    size_t bytes_in_flight = 0;
};

constexpr CongestionControlType kAllTypes[] = {kCubic, kCubicBytes, kReno, kRenoBytes};

TEST(CongestionSender, DoublesUntilSomethingIsLost) {
    for (const CongestionControlType type : kAllTypes) {
        Sending sending(type);
        EXPECT_EQ(sending.sender->GetCongestionControlType(), type);
        // 14600 bytes are the ten segments of the window, so it is full. What needs no
        // retransmission may go all the same.
        EXPECT_EQ(sending.sender->TimeUntilSend({}, 14600, true), kInfiniteSpan);
        EXPECT_EQ(sending.sender->TimeUntilSend({}, 14600, false), QuicTimeDelta());
        sending.RoundTrip();
        EXPECT_GE(sending.Window(), 18u);
        sending.RoundTrip();
        sending.SendWhatMayGo();
        const size_t window = sending.sender->GetCongestionWindow();
        sending.Lose(1);
        EXPECT_NEAR(double(sending.sender->GetCongestionWindow()), 0.85 * double(window), kTcpSegmentSize);
        EXPECT_FALSE(sending.sender->InSlowStart());
        sending.Ack(1);
        EXPECT_TRUE(sending.sender->InRecovery());
        const size_t reduced_window = sending.Window();
        // Packets sent before the window was reduced don't reduce it again: there is one loss
        // event, though all 1 + 3 lost packets are counted.
        sending.Lose(3);  // of the same round trip
        EXPECT_EQ(sending.Window(), reduced_window);
        EXPECT_EQ(sending.counters.tcp_loss_events, 1u);
        EXPECT_EQ(sending.counters.slowstart_packets_lost, 4u);

        sending.sender->OnRetransmissionTimeout(true);
        EXPECT_EQ(sending.Window(), 2u);
        EXPECT_EQ(sending.sender->GetSlowStartThreshold() / kTcpSegmentSize, reduced_window / 2);
    }
}

TEST(CongestionSender, ComesBackAfterALossAndLooksForMore) {
    for (const CongestionControlType type : kAllTypes) {
        Sending sending(type, 50);
        sending.SendWhatMayGo();
        sending.Lose(1);
        // 50 * 0.85 = 42.5, of which Window shows the whole segments.
        EXPECT_EQ(sending.Window(), 42u);
        sending.Ack(49);
        size_t window = sending.Window();
        for (int i = 0; i < 100; ++i) {
            sending.RoundTrip();
            EXPECT_GE(sending.Window(), window);
            window = sending.Window();
            // Growth has to be careful at first: for ten round trips the window stays below 64.
            EXPECT_TRUE(i > 9 || window < 64) << window;
        }
        EXPECT_GT(window, 80u);
        EXPECT_LE(window, 170u);
        // The cube of a long time is a very large number.
        sending.clock.Advance(std::chrono::hours(5));
        sending.RoundTrip();
        EXPECT_GE(sending.Window(), window);
        EXPECT_LE(sending.Window(), 170u);
    }
}

// Of the window's 14600 bytes, 2000 in flight are too few for growth. 8000 are more than half,
// which is enough in slow start but not later; 12000 are enough in both.
TEST(CongestionSender, GrowsOnlyAWindowThatIsInUse) {
    const struct {
        size_t bytes_in_flight;
        bool grows_in_slow_start, grows_later;
    } cases[] = {{2000, false, false}, {8000, true, false}, {12000, true, true}, {14600, true, true}};
    for (const auto& c : cases) {
        Sending slow_start(kReno), later(kReno, 12);
        slow_start.sender->OnCongestionEvent(false, c.bytes_in_flight, {{1, 1000}}, {});
        EXPECT_EQ(slow_start.Window(), c.grows_in_slow_start ? 11u : 10u) << c.bytes_in_flight;
        // One loss ends slow start and takes the window from 12 to 10.2 segments, so both senders
        // are compared at 10. The five acks that follow are enough for one segment more.
        later.sender->OnCongestionEvent(false, 0, {}, {{1, 1000}});
        ASSERT_EQ(later.Window(), 10u);
        for (QuicSequenceNumber number = 2; number < 7; ++number) {
            later.sender->OnCongestionEvent(false, c.bytes_in_flight, {{number, 1000}}, {});
        }
        EXPECT_EQ(later.Window(), c.grows_later ? 11u : 10u) << c.bytes_in_flight;
    }
}

TEST(CongestionSender, TakesTheClientsWishesAndWhatWasKnownBefore) {
    QuicConfig config;
    CryptoHandshakeMessage hello;
    config.connection_options.SetSendValue({"IW10"_tag, "MIN4"_tag});
    config.ToHandshakeMessage(&hello);
    std::string details;
    // The config reads back its own hello, so this one object holds the wishes both as sent and as
    // received.
    ASSERT_EQ(config.ProcessPeerHello(hello, HelloType::kClient, &details), QUIC_NO_ERROR);
    for (const CongestionControlType type : kAllTypes) {
        Sending sending(type, 32);
        // The options count only for a server; a client leaves its window as it was.
        sending.sender->SetFromConfig(config, Perspective::kClient);
        EXPECT_EQ(sending.Window(), 32u);
        sending.sender->SetFromConfig(config, Perspective::kServer);
        EXPECT_EQ(sending.Window(), 10u);

        // 1000000 bytes per second over 100 ms are 100000 bytes, or 68 whole segments. A state
        // exactly an hour old is still used; one second later it is refused and the window stays.
        const CachedNetworkState state{1000000, 2000000, 100, sending.clock.wall - 3600};
        EXPECT_TRUE(sending.sender->ResumeConnectionState(state, false));
        EXPECT_EQ(sending.Window(), 68u);
        sending.clock.wall += 1;
        EXPECT_FALSE(sending.sender->ResumeConnectionState(state, true));
        EXPECT_EQ(sending.Window(), 68u);
    }
    // Nothing is made for this type, so the null arguments are not used.
    EXPECT_EQ(CreateSendAlgorithm(nullptr, nullptr, kBBR, nullptr, 10), nullptr);
}

TEST(PacedCongestionSender, SpreadsPacketsAfterTheFirstBurst) {
    Sending sending(kReno, 64);
    sending.sender = std::make_unique<PacedCongestionSender>(std::move(sending.sender), 1ms, 10);
    sending.SendWhatMayGo();
    // The burst is 10 packets, and a few more go because waits shorter than the 1 ms granularity
    // count as none.
    const size_t burst = sending.last_sent;
    EXPECT_GE(burst, 11u);
    EXPECT_LE(burst, 13u);
    EXPECT_EQ(sending.sender->TimeUntilSend(sending.clock.now, sending.bytes_in_flight, false), QuicTimeDelta());
    // 64 packets in 60 ms, twice as fast in slow start.
    for (int i = 0; i < 10; ++i) {
        sending.clock.Advance(sending.sender->TimeUntilSend(sending.clock.now, sending.bytes_in_flight, true));
        sending.SendWhatMayGo();
    }
    // A packet every 60000 / 128 = 468.75 microseconds after the burst. A new ManualClock shows
    // the time at which this one started.
    EXPECT_NEAR(double((sending.clock.now - ManualClock().now).InMicroseconds()), 60000.0 / 128 * double(sending.last_sent - burst), 2000);
    sending.clock.Advance(10ms);  // the alarm came late
    const size_t before = sending.last_sent;
    sending.SendWhatMayGo();
    EXPECT_GE(sending.last_sent, before + 1);
    // With nothing left in flight, the sender allows a whole burst again.
    sending.Ack(sending.bytes_in_flight / kTcpSegmentSize);
    const size_t after_pause = sending.last_sent;
    sending.SendWhatMayGo();
    EXPECT_GE(sending.last_sent, after_pause + 11);
}

}  // namespace
}  // namespace net
