/*
 * Keeps a record for each sent packet in a deque whose index is the sequence number minus the
 * least unacked one. AddSentPacket appends a record, and for a retransmission moves the frames
 * over from the old one and links both through a shared list of numbers. Acks and losses then
 * strip a record of its reasons to stay: in-flight state, frames, chain, or use for measuring.
 * Records leave only at the front, so stripping one frees nothing until RemoveObsoletePackets or
 * ClearAllPreviousRetransmissions runs.
 */
#include "net/quic/connection/unacked_packet_ledger.h"

#include "net/runtime/logging.h"

namespace net {

void QuicUnackedPacketLedger::AddSentPacket(BuiltPacket* packet, QuicSequenceNumber old_number, TransmissionType type, QuicTime sent_time,
                                            size_t bytes_sent, bool set_in_flight) {
    const QuicSequenceNumber number = packet->sequence_number;
    // Numbers may be skipped but not go back. The loop below fills gaps so that the index stays
    // right: with least unacked 1, four records and number 7, it adds records for 5 and 6.
    Check(number > largest_sent_packet_, "number > largest_sent_packet_");
    while (least_unacked_ + records_.size() < number) records_.emplace_back().is_unackable = true;  // never sent

    TransmissionRecord record;
    record.retransmittable_frames = std::move(packet->retransmittable_frames);
    record.sequence_number_length = packet->sequence_number_length;
    record.sent_time = sent_time;
    record.bytes_sent = bytes_sent;
    record.transmission_type = type;
    record.is_fec_packet = packet->is_fec_packet;
    record.in_flight = set_in_flight;
    // Handshake data is counted when it is first sent. A retransmission only moves the frames, so
    // counting it again would leave the count above zero after the ack.
    if (old_number != 0) {
        // The new record isn't in the deque yet, so the callee must not look it up by its number.
        TransferRetransmission(old_number, number, type, &record);
    } else if (record.retransmittable_frames && record.retransmittable_frames->HasCryptoHandshake()) {
        ++pending_crypto_packet_count_;
    }
    largest_sent_packet_ = number;
    if (set_in_flight) bytes_in_flight_ += bytes_sent;
    records_.push_back(std::move(record));
    // The old record has given up its frames and may have had no other reason to stay.
    if (old_number != 0) RemoveObsoletePackets();
}

void QuicUnackedPacketLedger::TransferRetransmission(QuicSequenceNumber old_number, QuicSequenceNumber new_number, TransmissionType type,
                                                     TransmissionRecord* new_record) {
    TransmissionRecord& old_record = At(old_number);
    if (!old_record.retransmittable_frames) {
        LogRecord(kLogError) << "Attempt to retransmit packet with no retransmittable frames: " << old_number;
    }
    new_record->retransmittable_frames = std::move(old_record.retransmittable_frames);

    // One transmission older than the last ack is enough to notice that sending again was needless.
    const auto chain = old_record.all_transmissions;
    // With the chain 2, 7, 9 and 8 as the largest observed, 2 leaves because 7 is below 8; then 9
    // isn't, and 7, 9 remain. A chained number can be looked up here because IsUseful keeps its
    // record.
    while (chain && chain->size() > 1 && (*chain)[1] < largest_observed_ && !At(chain->front()).in_flight) {
        At(chain->front()).all_transmissions.reset();
        chain->erase(chain->begin());
    }

    // In this case the new packet starts without a chain, so an ack of an old number can't settle
    // its data.
    if (type == ALL_UNACKED_RETRANSMISSION || type == ALL_INITIAL_RETRANSMISSION) {
        // The peer couldn't read the old ones.
        for (const QuicSequenceNumber number : chain ? *chain : std::vector{old_number}) {
            At(number).is_unackable = true;
            At(number).all_transmissions.reset();
        }
        return;
    }
    // The list is made at the first retransmission and holds the old number, then the new one. Old
    // and new records share it, so later additions show in both.
    if (!old_record.all_transmissions) { old_record.all_transmissions = std::make_shared<std::vector<QuicSequenceNumber>>(1, old_number); }
    old_record.all_transmissions->push_back(new_number);
    new_record->all_transmissions = old_record.all_transmissions;
}

bool QuicUnackedPacketLedger::IsUseful(QuicSequenceNumber number) const {
    const TransmissionRecord& record = At(number);
    // A number at or below the largest observed can no longer give a round-trip sample.
    const bool can_measure = !record.is_unackable && number > largest_observed_;
    return can_measure || record.in_flight || record.retransmittable_frames || record.all_transmissions;
}

void QuicUnackedPacketLedger::DropFirst() {
    // The registry is told first, while least_unacked_ still names the packet that goes.
    registry_->OnPacketRemoved(least_unacked_);
    records_.pop_front();
    ++least_unacked_;
}

// An obsolete record behind a useful one stays, which is why IsUnacked also asks IsUseful.
void QuicUnackedPacketLedger::RemoveObsoletePackets() {
    while (!records_.empty() && !IsUseful(least_unacked_)) DropFirst();
}

void QuicUnackedPacketLedger::ClearAllPreviousRetransmissions() {
    while (!records_.empty() && least_unacked_ < largest_observed_) {
        const TransmissionRecord& first = records_.front();
        // Data still to be delivered, or bytes still counted, end the clearing even if later
        // records could go.
        if (first.in_flight || first.retransmittable_frames) return;
        if (const auto chain = first.all_transmissions) {
            chain->erase(chain->begin());
            // A chain of one is no chain: if 3 leaves 3, 8, the record of 8 loses its pointer and
            // no longer stays on that account.
            if (chain->size() == 1) At(chain->front()).all_transmissions.reset();
        }
        DropFirst();
    }
}

void QuicUnackedPacketLedger::NackPacket(QuicSequenceNumber number, uint64_t min_nacks) {
    // The count never falls: 2 stays 2 when the new minimum is 1, and becomes 3 when it is 3.
    At(number).nack_count = std::max(At(number).nack_count, min_nacks);
}

void QuicUnackedPacketLedger::RemoveFromInFlight(QuicSequenceNumber number) {
    TransmissionRecord& record = At(number);
    // A second call finds the flag cleared and returns, so the bytes are subtracted once.
    if (!std::exchange(record.in_flight, false)) return;
    bytes_in_flight_ -= record.bytes_sent;
}

void QuicUnackedPacketLedger::DropFrames(TransmissionRecord* record) {
    if (!record->retransmittable_frames) return;
    if (record->retransmittable_frames->HasCryptoHandshake()) --pending_crypto_packet_count_;
    record->retransmittable_frames.reset();
}

void QuicUnackedPacketLedger::RemoveRetransmittability(QuicSequenceNumber number) {
    const auto chain = At(number).all_transmissions;
    // The conditional yields a vector of its own, so resetting the records' pointers doesn't
    // disturb the loop.
    for (const QuicSequenceNumber each : chain ? *chain : std::vector{number}) {
        DropFrames(&At(each));
        At(each).all_transmissions.reset();
    }
}

void QuicUnackedPacketLedger::CancelRetransmissionsForStream(QuicStreamId stream_id) {
    for (size_t i = 0; i < records_.size(); ++i) {
        RetransmittableFrameSet* const frames = records_[i].retransmittable_frames.get();
        if (!frames) continue;
        frames->RemoveFramesForStream(stream_id);
        // This strips records but removes none, so the index stays valid. A packet with frames of
        // other streams left remains retransmittable.
        if (frames->frames.empty()) RemoveRetransmittability(least_unacked_ + i);
    }
}

QuicTime QuicUnackedPacketLedger::GetLastPacketSentTime() const {
    // Records are in sending order, so the first one in flight from the back is the latest.
    for (auto record = records_.rbegin(); record != records_.rend(); ++record)
        if (record->in_flight) return record->sent_time;
    LogError("GetLastPacketSentTime requires in flight packets.");
    return {};
}

bool QuicUnackedPacketLedger::HasMultipleInFlightPackets() const {
    int count = 0;
    for (auto record = records_.rbegin(); record != records_.rend(); ++record)
        if (record->in_flight && ++count > 1) return true;
    return false;
}

bool QuicUnackedPacketLedger::HasUnackedRetransmittableFrames() const {
    // Both conditions must hold for the same packet: frames of a packet that is no longer in
    // flight don't count.
    for (auto record = records_.rbegin(); record != records_.rend(); ++record)
        if (record->in_flight && record->retransmittable_frames) return true;
    return false;
}

}  // namespace net
