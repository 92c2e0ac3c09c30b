#pragma once
#include <deque>

#include "net/quic/connection/connection_counters.h"
#include "net/quic/wire/quic_packet_codec.h"

namespace net {

/// The XOR of the entropy of all packets up to any number between the first gap and the largest one received. Keeps a record of each packet
/// only from the first gap on.
class ReceivedEntropyTracker {
public:
    void Record(QuicSequenceNumber number, uint8_t entropy_hash);
    uint8_t EntropyHash(QuicSequenceNumber number) const;
    /// The peer no longer tells of the packets before this one: what they come to is its word.
    void Restart(QuicSequenceNumber number, uint8_t entropy_hash);
    size_t size() const { return records_.size(); }

private:
    struct Packet {
        uint8_t entropy_hash = 0;
        bool is_seen = false;
    };
    void AdvanceFirstGap();

    std::deque<Packet> records_;  // from the first gap to the largest observed
    uint8_t packets_entropy_hash_ = 0;
    QuicSequenceNumber first_gap_ = 1, largest_observed_ = 0;
};

/// Remembers which packets have come and which are missing, and writes it into acks. Each packet is recorded once.
class QuicReceivedPacketTracker : public ReceivedEntropySource {
public:
    explicit QuicReceivedPacketTracker(QuicConnectionCounters* counters) : counters_(counters) {}

    void RecordPacketReceived(const PacketHeaderRecord& header, QuicTime receipt_time);
    void RecordPacketRevived(QuicSequenceNumber number);

    bool IsAwaitingPacket(QuicSequenceNumber number) const;
    bool IsMissing(QuicSequenceNumber number) const { return ack_frame_.missing_packets.contains(number); }
    bool HasNewMissingPackets() const;
    size_t NumTrackedPackets() const { return entropy_tracker_.size(); }

    /// Times of arrival are told once, in the next ack.
    void UpdateReceivedPacketInfo(AckFrameRecord* ack_frame, QuicTime approximate_now);
    void UpdatePacketInformationSentByPeer(const StopWaitingFrameRecord& stop_waiting);
    QuicSequenceNumber peer_least_packet_awaiting_ack() const { return peer_least_packet_awaiting_ack_; }
    uint8_t EntropyHash(QuicSequenceNumber number) const override { return entropy_tracker_.EntropyHash(number); }

private:
    QuicConnectionCounters* const counters_;
    ReceivedEntropyTracker entropy_tracker_;
    QuicSequenceNumber peer_least_packet_awaiting_ack_ = 0;
    AckFrameRecord ack_frame_;  // without times
    QuicTime time_largest_observed_;
    std::vector<std::pair<QuicSequenceNumber, QuicTime>> received_packet_times_;
};

}  // namespace net
