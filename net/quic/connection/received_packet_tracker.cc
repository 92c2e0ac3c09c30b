/*
 * Collects what an ack has to say: the largest packet seen, the missing and revived ones, receipt
 * times and a hash over the entropy of the packets. Each packet received goes into the ack frame
 * and into the entropy tracker, and UpdateReceivedPacketInfo copies the result out. Stop waiting
 * frames move the lower end up.
 */
#include "net/quic/connection/received_packet_tracker.h"

#include "net/runtime/logging.h"

namespace net {

constexpr uint64_t kMaxPacketsAfterNewMissing = 4;
constexpr uint64_t kMaxReceiptTimeDistance = 255;  // from the largest observed: an ack has one byte for it

void ReceivedEntropyTracker::AdvanceFirstGap() {
    // The entry at index i belongs to packet first_gap_ + i, so both must move together. The hash
    // of a dropped entry stays in the total.
    for (; !records_.empty() && records_.front().is_seen; ++first_gap_) records_.pop_front();
}

void ReceivedEntropyTracker::Record(QuicSequenceNumber number, uint8_t entropy_hash) {
    if (number < first_gap_) return;
    packets_entropy_hash_ ^= entropy_hash;
    if (number > largest_observed_) {
        // With the gap at 2, packet 4 makes three entries, of which 2 and 3 are unseen and add 0
        // to the hash.
        records_.resize(number - first_gap_ + 1);
        largest_observed_ = number;
    }
    records_[number - first_gap_] = {entropy_hash, true};
    AdvanceFirstGap();
}

uint8_t ReceivedEntropyTracker::EntropyHash(QuicSequenceNumber number) const {
    uint8_t hash = packets_entropy_hash_;
    // XOR undoes itself, so the later packets are taken out of the total: with 3 and 4 seen, the
    // hash up to 3 is the total without that of 4.
    for (QuicSequenceNumber later = largest_observed_; later > number && later >= first_gap_; --later) {
        hash ^= records_[later - first_gap_].entropy_hash;
    }
    return hash;
}

void ReceivedEntropyTracker::Restart(QuicSequenceNumber number, uint8_t entropy_hash) {
    for (; first_gap_ < number; ++first_gap_)
        if (!records_.empty()) records_.pop_front();
    // Keeps the size of records_ at largest_observed_ - first_gap_ + 1, even if number is beyond
    // all that came.
    largest_observed_ = std::max(largest_observed_, first_gap_ - 1);
    packets_entropy_hash_ = entropy_hash;
    for (const Packet& packet : records_) packets_entropy_hash_ ^= packet.entropy_hash;
    AdvanceFirstGap();
}

void QuicReceivedPacketTracker::RecordPacketReceived(const PacketHeaderRecord& header, QuicTime receipt_time) {
    const QuicSequenceNumber number = header.packet_sequence_number, largest = ack_frame_.largest_observed;
    // After 5, packet 8 leaves 6 and 7 missing, except those the peer no longer wants
    // acknowledged.
    InsertMissingPacketsBetween(&ack_frame_, std::max(largest + 1, peer_least_packet_awaiting_ack_), number);
    if (number < largest) {
        ack_frame_.missing_packets.erase(number);
        ++counters_->packets_reordered;
        counters_->max_sequence_reordering = std::max(counters_->max_sequence_reordering, largest - number);
        counters_->max_time_reordering_us =
            std::max(counters_->max_time_reordering_us, (receipt_time - time_largest_observed_).InMicroseconds());
    } else {
        ack_frame_.largest_observed = number;
        time_largest_observed_ = receipt_time;
    }
    entropy_tracker_.Record(number, header.entropy_hash);
    received_packet_times_.emplace_back(number, receipt_time);
    ack_frame_.revived_packets.erase(number);
}

void QuicReceivedPacketTracker::RecordPacketRevived(QuicSequenceNumber number) {
    if (!IsAwaitingPacket(number)) LogRecord(kLogError) << "Revived a packet that nobody awaits: " << number;
    ack_frame_.revived_packets.insert(number);
}

bool QuicReceivedPacketTracker::IsAwaitingPacket(QuicSequenceNumber number) const { return net::IsAwaitingPacket(ack_frame_, number); }

bool QuicReceivedPacketTracker::HasNewMissingPackets() const {
    const auto& missing = ack_frame_.missing_packets;
    // With 4 as the last one missing, this holds up to a largest of 8 and no longer at 9.
    return !missing.empty() && ack_frame_.largest_observed - *missing.rbegin() <= kMaxPacketsAfterNewMissing;
}

void QuicReceivedPacketTracker::UpdateReceivedPacketInfo(AckFrameRecord* ack_frame, QuicTime approximate_now) {
    *ack_frame = ack_frame_;
    ack_frame->entropy_hash = EntropyHash(ack_frame_.largest_observed);
    if (time_largest_observed_.IsNull()) return;
    // The approximate time may lie before the receipt, hence the floor of zero.
    ack_frame->delta_time_largest_observed = std::max(approximate_now - time_largest_observed_, QuicTimeDelta());
    // With a largest of 300, packet 46 is kept and 45 dropped. The rest is moved out, so each time
    // is reported in one ack.
    std::erase_if(received_packet_times_,
                  [&](const auto& packet) { return ack_frame_.largest_observed - packet.first >= kMaxReceiptTimeDistance; });
    ack_frame->received_packet_times = std::exchange(received_packet_times_, {});
}

void QuicReceivedPacketTracker::UpdatePacketInformationSentByPeer(const StopWaitingFrameRecord& stop_waiting) {
    const QuicSequenceNumber least_unacked = stop_waiting.least_unacked;
    if (least_unacked <= peer_least_packet_awaiting_ack_) return;
    auto& missing = ack_frame_.missing_packets;
    auto& revived = ack_frame_.revived_packets;
    revived.erase(revived.begin(), revived.lower_bound(least_unacked));
    const auto first_awaited = missing.lower_bound(least_unacked);
    // The hash of packets that never came can't be worked out here, so the peer's takes its place
    // when missing ones are given up.
    if (first_awaited != missing.begin()) {
        missing.erase(missing.begin(), first_awaited);
        entropy_tracker_.Restart(least_unacked, stop_waiting.entropy_hash);
    }
    peer_least_packet_awaiting_ack_ = least_unacked;
}

}  // namespace net
