/*
 * Checks, one class at a time, the records a connection keeps about packets: the group that
 * rebuilds a lost one, the tracker of arrivals behind ack frames, the notifiers that report acks,
 * and the ledger of what was sent. Nothing is encoded and no clock runs; numbers, payloads and
 * times are passed in by hand. Within a test the calls build on one another, so moving one changes
 * what later lines expect.
 */
#include <gmock/gmock.h>

#include "net/quic/connection/ack_notifier.h"
#include "net/quic/connection/fec_recovery_group.h"
#include "net/quic/connection/received_packet_tracker.h"
#include "net/quic/connection/unacked_packet_ledger.h"

namespace net {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::IsEmpty;

QuicTime At(int64_t ms) { return QuicTime::FromMicroseconds(ms * 1000); }

TEST(FecRecoveryGroup, RebuildsTheOnePacketThatIsMissing) {
    QuicFecRecoveryGroup sent, received;
    const std::string payloads[] = {"first", "the second one", "third", "4"};
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(sent.RecordPacket(ENCRYPTION_INITIAL, QuicSequenceNumber(10 + i), payloads[i]));
    const std::string redundancy(sent.Parity());
    // Shorter payloads count as if filled up with zeros, so the parity is as long as the longest
    // payload, 14 bytes here.
    EXPECT_EQ(redundancy.size(), payloads[1].size());

    EXPECT_TRUE(received.RecordPacket(ENCRYPTION_FORWARD_SECURE, 10, payloads[0]));
    EXPECT_TRUE(received.RecordPacket(ENCRYPTION_INITIAL, 11, payloads[1]));
    EXPECT_FALSE(received.RecordPacket(ENCRYPTION_INITIAL, 11, payloads[1]));
    EXPECT_TRUE(received.RecordFec(ENCRYPTION_FORWARD_SECURE, 14, {10, redundancy}));
    EXPECT_FALSE(received.RecordFec(ENCRYPTION_FORWARD_SECURE, 14, {10, redundancy}));
    // The redundancy is packet 14, so the group covers numbers below 14; 13 is still welcome
    // further down.
    EXPECT_FALSE(received.RecordPacket(ENCRYPTION_INITIAL, 14, "x"));
    // Both 12 and 13 are missing, and one parity can rebuild just one packet.
    EXPECT_FALSE(received.CanRevive());
    EXPECT_TRUE(received.RecordPacket(ENCRYPTION_INITIAL, 13, payloads[3]));
    ASSERT_TRUE(received.CanRevive());
    PacketHeaderRecord header;
    // The group doesn't know how long the lost payload was, so the 5 bytes of "third" come back
    // with 9 zeros behind them, 14 in all.
    EXPECT_EQ(received.Revive(&header), payloads[2] + std::string(9, '\0'));
    EXPECT_EQ(header.packet_sequence_number, 12u);
    // The weakest level among the recorded packets counts, because the rebuilt one depends on all
    // of them.
    EXPECT_EQ(received.effective_encryption_level(), ENCRYPTION_INITIAL);
    EXPECT_FALSE(received.CanRevive());
    // True when the whole group lies below the number: its last packet is 13, so 14 qualifies and
    // 13 doesn't.
    EXPECT_TRUE(received.ProtectsPacketsBefore(14) && !received.ProtectsPacketsBefore(13));
    EXPECT_FALSE(QuicFecRecoveryGroup().RecordPacket(ENCRYPTION_NONE, 1, std::string(1453, 'x')));
}

PacketHeaderRecord Received(QuicSequenceNumber number, uint8_t entropy_hash = 0) {
    PacketHeaderRecord header;
    header.packet_sequence_number = number;
    header.entropy_hash = entropy_hash;
    return header;
}

TEST(ReceivedPacketTracker, TellsWhatIsMissing) {
    QuicConnectionCounters counters;
    QuicReceivedPacketTracker tracker(&counters);
    AckFrameRecord ack;
    tracker.UpdateReceivedPacketInfo(&ack, At(1));
    // Before anything has arrived there is no largest packet to measure from, which infinity
    // expresses.
    EXPECT_EQ(ack.delta_time_largest_observed, kInfiniteSpan);

    tracker.RecordPacketReceived(Received(1, 2), At(10));
    // Tracking covers the span from the first gap on. Packet 1 leaves no gap, while 4 leaves 2 and
    // 3 open, which makes three numbers to track.
    EXPECT_EQ(tracker.NumTrackedPackets(), 0u);
    tracker.RecordPacketReceived(Received(4, 16), At(20));
    EXPECT_EQ(tracker.NumTrackedPackets(), 3u);
    EXPECT_TRUE(tracker.IsMissing(3) && tracker.IsAwaitingPacket(5) && !tracker.IsAwaitingPacket(1) && tracker.HasNewMissingPackets());
    tracker.UpdateReceivedPacketInfo(&ack, At(25));
    EXPECT_THAT(ack.missing_packets, ElementsAre(2, 3));
    EXPECT_EQ(ack.entropy_hash, 18);
    // The hash is cumulative: up to 3 only packet 1 has arrived, giving 2, and up to 4 it is 2 ^
    // 16 = 18.
    EXPECT_EQ(tracker.EntropyHash(3), 2);
    EXPECT_EQ(ack.delta_time_largest_observed, QuicTimeDelta(5ms));
    EXPECT_THAT(ack.received_packet_times, ElementsAre(std::pair(1, At(10)), std::pair(4, At(20))));

    tracker.RecordPacketRevived(3);
    // A revived packet may still arrive itself. It then stops counting as revived, and its hash,
    // unknown until now, joins in: 18 ^ 8 = 26.
    tracker.RecordPacketReceived(Received(3, 8), At(30));
    tracker.RecordPacketReceived(Received(2), At(31));
    tracker.UpdateReceivedPacketInfo(&ack, At(31));
    EXPECT_THAT(ack.missing_packets, IsEmpty());
    EXPECT_THAT(ack.revived_packets, IsEmpty());
    EXPECT_EQ(ack.entropy_hash, 26);
    EXPECT_EQ(tracker.NumTrackedPackets(), 0u);
    EXPECT_EQ(counters.packets_reordered, 2u);
    // Measured against the largest packet, 4, which came at 20 ms: packet 2 is 2 numbers behind,
    // and at 31 ms it is 11 ms late.
    EXPECT_EQ(counters.max_sequence_reordering, 2u);
    EXPECT_EQ(counters.max_time_reordering_us, 11000);
}

TEST(ReceivedPacketTracker, StopsWaitingWhenThePeerSaysSo) {
    QuicConnectionCounters counters;
    QuicReceivedPacketTracker tracker(&counters);
    for (const QuicSequenceNumber number : {1, 3, 5, 7}) tracker.RecordPacketReceived(Received(number, uint8_t(1 << number)), At(1));
    tracker.UpdatePacketInformationSentByPeer({0x40, 4});  // 0x40 stands for 1 to 3, of which we have missed 2
    AckFrameRecord ack;
    tracker.UpdateReceivedPacketInfo(&ack, At(1));
    EXPECT_THAT(ack.missing_packets, ElementsAre(4, 6));
    // The peer's hash replaces what we gathered for 1 to 3, and the arrivals from 4 on, 5 and 7,
    // are added to it.
    EXPECT_EQ(ack.entropy_hash, 0x40 ^ 1 << 5 ^ 1 << 7);
    tracker.UpdatePacketInformationSentByPeer({0, 3});  // an old one
    // The least awaited number doesn't move backwards, so a late, older frame can't make us wait
    // for 2 again.
    EXPECT_EQ(tracker.peer_least_packet_awaiting_ack(), 4u);
    EXPECT_FALSE(tracker.IsAwaitingPacket(2));
    tracker.RecordPacketReceived(Received(12), At(2));
    // 12 opens the gap from 8 to 11 right below itself, which is recent enough to count as new.
    EXPECT_TRUE(tracker.HasNewMissingPackets());
    tracker.RecordPacketReceived(Received(16), At(2));
    tracker.RecordPacketReceived(Received(14), At(2));
    tracker.RecordPacketReceived(Received(13), At(2));
    tracker.RecordPacketReceived(Received(15), At(2));
    EXPECT_FALSE(tracker.HasNewMissingPackets());  // 11 is old news
}

TEST(ReceivedPacketTracker, TellsOnlyRecentArrivals) {
    QuicConnectionCounters counters;
    QuicReceivedPacketTracker tracker(&counters);
    for (QuicSequenceNumber number = 1; number <= 300; ++number) tracker.RecordPacketReceived(Received(number), At(int64_t(number)));
    AckFrameRecord ack;
    tracker.UpdateReceivedPacketInfo(&ack, At(300));
    EXPECT_EQ(ack.received_packet_times.size(), 255u);
    // Of 300 arrivals the latest 255 are listed, so the first one is 300 - 254 = 46.
    EXPECT_EQ(ack.received_packet_times[0].first, 46u);
}

struct CountingDelegate : AckNotifierDelegate {
    void OnAckNotification(int packets, int bytes, QuicTimeDelta delta) override {
        calls.push_back({packets, bytes, int(delta.InMilliseconds())});
    }
    std::vector<std::vector<int>> calls;
};

BuiltPacket Built(QuicSequenceNumber number, std::vector<std::shared_ptr<AckNotifier>> notifiers = {}) {
    BuiltPacket packet;
    packet.sequence_number = number;
    packet.notifiers = std::move(notifiers);
    return packet;
}

TEST(AckNotifier, TellsOnceAllPacketsHaveArrived) {
    const auto delegate = std::make_shared<CountingDelegate>();
    // The registry holds the notifier by shared pointer, which keeps it alive once the block below
    // has let go of it.
    AckNotifierRegistry registry;
    {
        const auto notifier = std::make_shared<AckNotifier>(delegate);
        for (const QuicSequenceNumber number : {1, 2, 3}) registry.OnPacketSerialized(Built(number, {notifier}));
    }
    registry.OnPacketAcked(1, 1ms);
    registry.OnPacketRetransmitted(2, 4, 1000);
    registry.OnPacketAcked(2, 2ms);  // its data is in 4 now
    registry.OnPacketAcked(3, 3ms);
    EXPECT_THAT(delegate->calls, IsEmpty());
    registry.OnPacketAcked(4, 4ms);
    // One call for the three packets, made at the last ack: 1 packet with 1000 bytes was sent
    // again, and 4 ms is the delay given with that ack.
    EXPECT_THAT(delegate->calls, ElementsAre(ElementsAre(1, 1000, 4)));
    // After the call the notifier is gone from the registry, and its hold on the delegate with it.
    EXPECT_EQ(delegate.use_count(), 1);
}

TEST(AckNotifier, NeverTellsOfWhatWasGivenUp) {
    const auto delegate = std::make_shared<CountingDelegate>();
    AckNotifierRegistry registry;
    const auto notifier = std::make_shared<AckNotifier>(delegate);
    for (const QuicSequenceNumber number : {1, 2}) registry.OnPacketSerialized(Built(number, {notifier}));
    // Packet 1 leaves without an ack, so the ack of 2 can't complete the set and the delegate
    // stays silent.
    registry.OnPacketRemoved(1);
    registry.OnPacketAcked(2, {});
    EXPECT_THAT(delegate->calls, IsEmpty());
}

/// A ledger, and short ways to send.
struct Ledger {
    AckNotifierRegistry registry;
    // Declared after the registry it points to, so it is also destroyed before it.
    QuicUnackedPacketLedger packets{&registry};

    // The 0 says that no earlier packet is replaced. The number doubles as the time of sending in
    // milliseconds.
    void Send(QuicSequenceNumber number, QuicStreamId stream_id = 5) {
        BuiltPacket packet = Built(number);
        packet.retransmittable_frames = std::make_unique<RetransmittableFrameSet>();
        packet.retransmittable_frames->frames = {StreamFrameRecord{stream_id}};
        packets.AddSentPacket(&packet, 0, NOT_RETRANSMISSION, At(int64_t(number)), 1000, true);
    }
    // The new packet is built without frames, since the ledger moves those of the old one over.
    // The old one leaves flight first, so that its 1000 bytes aren't counted twice.
    void SendAgain(QuicSequenceNumber old_number, QuicSequenceNumber number, TransmissionType type = LOSS_RETRANSMISSION) {
        packets.RemoveFromInFlight(old_number);
        BuiltPacket packet = Built(number);
        packets.AddSentPacket(&packet, old_number, type, At(int64_t(number)), 1000, true);
    }
    // The ledger keeps no list for a packet that isn't linked to another transmission; that shows
    // here as an empty chain.
    std::vector<QuicSequenceNumber> Chain(QuicSequenceNumber number) {
        const auto chain = packets.GetTransmissionRecord(number).all_transmissions;
        return chain ? *chain : std::vector<QuicSequenceNumber>();
    }
};

TEST(UnackedPacketLedger, FollowsDataThatIsSentAgain) {
    Ledger ledger;
    QuicUnackedPacketLedger& packets = ledger.packets;
    ledger.Send(1);
    ledger.Send(3);  // 2 was never sent
    EXPECT_FALSE(packets.IsUnacked(2));
    ledger.SendAgain(1, 8);
    EXPECT_THAT(ledger.Chain(8), ElementsAre(1, 8));
    EXPECT_TRUE(packets.HasRetransmittableFrames(8) && !packets.HasRetransmittableFrames(1));
    // Packets 3 and 8 count, at 1000 bytes each; 1 left flight when it was sent again.
    EXPECT_EQ(packets.bytes_in_flight(), 2000u);
    packets.IncreaseLargestObserved(9);
    ledger.SendAgain(8, 12);
    // With 9 observed, sending again drops 1 from the chain, so the least unacked packet becomes
    // 3.
    EXPECT_THAT(ledger.Chain(12), ElementsAre(8, 12));
    EXPECT_EQ(packets.GetLeastUnacked(), 3u);  // 1 is forgotten
    // Naming an older member is enough: the data, by now in 12, is let go, and the chain is
    // dissolved.
    packets.RemoveRetransmittability(8);
    EXPECT_FALSE(packets.HasRetransmittableFrames(12));
    EXPECT_THAT(ledger.Chain(12), IsEmpty());

    ledger.Send(13);
    ledger.SendAgain(13, 14, ALL_UNACKED_RETRANSMISSION);
    // This type of retransmission links nothing: 13 is forgotten at once and 14 starts without a
    // chain.
    EXPECT_FALSE(packets.IsUnacked(13));
    EXPECT_THAT(ledger.Chain(14), IsEmpty());
}

TEST(UnackedPacketLedger, ForgetsOldPacketsOfWhichATruncatedAckCantTell) {
    Ledger ledger;
    QuicUnackedPacketLedger& packets = ledger.packets;
    ledger.Send(1);
    ledger.SendAgain(1, 2);
    ledger.Send(3);
    packets.IncreaseLargestObserved(3);
    packets.RemoveObsoletePackets();
    // Packet 1 has no data and isn't in flight, but its link to 2 keeps it until the links are
    // cleared.
    EXPECT_EQ(packets.GetLeastUnacked(), 1u);
    packets.ClearAllPreviousRetransmissions();
    EXPECT_EQ(packets.GetLeastUnacked(), 2u);  // still under way
    EXPECT_THAT(ledger.Chain(2), IsEmpty());
}

TEST(UnackedPacketLedger, DropsTheDataOfAStream) {
    Ledger ledger;
    QuicUnackedPacketLedger& packets = ledger.packets;
    ledger.Send(1, kCryptoStreamId);
    ledger.Send(2, 5);
    packets.CancelRetransmissionsForStream(5);
    EXPECT_FALSE(packets.HasRetransmittableFrames(2));
    // Cancelling takes away the data of packet 2, not its place in flight, so both packets still
    // count there.
    EXPECT_TRUE(packets.HasPendingCryptoPackets() && packets.HasMultipleInFlightPackets());
    packets.RemoveRetransmittability(1);
    packets.RemoveFromInFlight(1);
    EXPECT_FALSE(packets.HasPendingCryptoPackets() || packets.HasMultipleInFlightPackets() || packets.HasUnackedRetransmittableFrames());
    // Packet 2 is the one left in flight, sent at 2 ms.
    EXPECT_EQ(packets.GetLastPacketSentTime(), At(2));
}

}  // namespace
}  // namespace net
