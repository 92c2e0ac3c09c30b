#pragma once
#include <deque>

#include "net/quic/connection/ack_notifier.h"
#include "net/quic/protocol/quic_protocol.h"

namespace net {

/// A packet that was sent.
struct TransmissionRecord {
    std::unique_ptr<RetransmittableFrameSet> retransmittable_frames;  // null once they are in a later packet, or acknowledged
    SequenceNumberLength sequence_number_length = 1;
    QuicTime sent_time;
    size_t bytes_sent = 0;
    uint64_t nack_count = 0;  // how many packets sent later have arrived
    TransmissionType transmission_type = NOT_RETRANSMISSION;
    /// The numbers of all packets with the same data, the oldest first. Null while there is only one.
    std::shared_ptr<std::vector<QuicSequenceNumber>> all_transmissions;
    bool in_flight = false;
    bool is_unackable = false;  // an ack of it means nothing
    bool is_fec_packet = false;
};

/// Every packet that is still of use: in flight, to be sent again, or good for measuring a round trip. Data that is sent again moves to the
/// new packet; an ack for any of its packets settles all.
class QuicUnackedPacketLedger {
public:
    explicit QuicUnackedPacketLedger(AckNotifierRegistry* registry) : registry_(registry) {}

    /// Takes the packet's frames. An old number means that they come from there.
    void AddSentPacket(BuiltPacket* packet, QuicSequenceNumber old_number, TransmissionType type, QuicTime sent_time, size_t bytes_sent,
                       bool set_in_flight);
    void IncreaseLargestObserved(QuicSequenceNumber number) { largest_observed_ = number; }
    void NackPacket(QuicSequenceNumber number, uint64_t min_nacks);
    void RemoveFromInFlight(QuicSequenceNumber number);
    void RemoveRetransmittability(QuicSequenceNumber number);  // and that of all packets with the same data
    void CancelRetransmissionsForStream(QuicStreamId stream_id);
    void RemoveObsoletePackets();
    /// After a truncated ack, which can't tell of every old packet: the peer must get on.
    void ClearAllPreviousRetransmissions();

    bool IsUnacked(QuicSequenceNumber number) const { return Holds(number) && IsUseful(number); }
    bool HasRetransmittableFrames(QuicSequenceNumber number) const { return Holds(number) && At(number).retransmittable_frames; }
    /// It must lie between the least unacked and the largest sent packet.
    const TransmissionRecord& GetTransmissionRecord(QuicSequenceNumber number) const { return records_[number - least_unacked_]; }
    bool Holds(QuicSequenceNumber number) const { return number >= least_unacked_ && number - least_unacked_ < records_.size(); }

    QuicTime GetLastPacketSentTime() const;  // of those in flight
    bool HasUnackedPackets() const { return !records_.empty(); }
    bool HasInFlightPackets() const { return bytes_in_flight_ > 0; }
    bool HasMultipleInFlightPackets() const;
    bool HasPendingCryptoPackets() const { return pending_crypto_packet_count_ > 0; }
    bool HasUnackedRetransmittableFrames() const;
    QuicSequenceNumber GetLeastUnacked() const { return least_unacked_; }
    QuicSequenceNumber largest_sent_packet() const { return largest_sent_packet_; }
    QuicSequenceNumber largest_observed() const { return largest_observed_; }
    size_t bytes_in_flight() const { return bytes_in_flight_; }

private:
    TransmissionRecord& At(QuicSequenceNumber number) { return records_[number - least_unacked_]; }
    const TransmissionRecord& At(QuicSequenceNumber number) const { return records_[number - least_unacked_]; }
    bool IsUseful(QuicSequenceNumber number) const;
    void TransferRetransmission(QuicSequenceNumber old_number, QuicSequenceNumber new_number, TransmissionType type,
                                TransmissionRecord* new_record);
    void DropFrames(TransmissionRecord* record);
    void DropFirst();

    QuicSequenceNumber largest_sent_packet_ = 0, largest_observed_ = 0;
    std::deque<TransmissionRecord> records_;  // one for each number from the least unacked on
    QuicSequenceNumber least_unacked_ = 1;
    size_t bytes_in_flight_ = 0;
    size_t pending_crypto_packet_count_ = 0;
    AckNotifierRegistry* const registry_;
};

}  // namespace net
