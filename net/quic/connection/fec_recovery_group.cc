/*
 * Rebuilds one lost packet of a group from the XOR of the others. Payloads and redundancy are
 * folded into the same parity_ in whatever order they come; when one packet is missing, what is
 * left there is its payload. The set of received numbers guards the parity, because folding a
 * payload in twice would cancel it.
 */
#include "net/quic/connection/fec_recovery_group.h"

namespace net {

bool QuicFecRecoveryGroup::Fold(std::string_view bytes) {
    // Checked before anything changes, so a refused payload leaves the group as it was.
    if (bytes.size() > parity_.size()) return false;
    for (size_t i = 0; i < bytes.size(); ++i) parity_[i] = char(parity_[i] ^ bytes[i]);
    parity_length_ = std::max(parity_length_, bytes.size());
    return true;
}

bool QuicFecRecoveryGroup::RecordPacket(EncryptionLevel level, QuicSequenceNumber number, std::string_view payload) {
    if (received_packets_.contains(number)) return false;
    if (HasFec() && (number < min_protected_packet_ || number > max_protected_packet_)) return false;
    if (!Fold(payload)) return false;
    received_packets_.insert(number);
    effective_encryption_level_ = std::min(effective_encryption_level_, level);
    return true;
}

bool QuicFecRecoveryGroup::RecordFec(EncryptionLevel level, QuicSequenceNumber fec_packet_number, const FecDataRecord& fec) {
    if (HasFec()) return false;
    // The redundancy must come after all packets received so far, and none of them may lie before
    // the group's first number.
    if (!received_packets_.empty() && (*received_packets_.rbegin() >= fec_packet_number || *received_packets_.begin() < fec.fec_group)) {
        return false;
    }
    if (!Fold(fec.redundancy)) return false;
    min_protected_packet_ = fec.fec_group;
    max_protected_packet_ = fec_packet_number - 1;
    effective_encryption_level_ = std::min(effective_encryption_level_, level);
    return true;
}

bool QuicFecRecoveryGroup::CanRevive() const {
    // The range holds one more packet than this difference: for 10 to 13 it is 3, so three of the
    // four have come.
    return HasFec() && received_packets_.size() == max_protected_packet_ - min_protected_packet_;
}

std::string_view QuicFecRecoveryGroup::Revive(PacketHeaderRecord* header) {
    if (!CanRevive()) return {};
    QuicSequenceNumber missing = min_protected_packet_;
    while (received_packets_.contains(missing)) ++missing;
    // From here on the group is complete: CanRevive turns false, and the real packet is refused as
    // a duplicate if it still comes.
    received_packets_.insert(missing);
    header->packet_sequence_number = missing;
    header->entropy_flag = false;
    return Parity();
}

bool QuicFecRecoveryGroup::ProtectsPacketsBefore(QuicSequenceNumber number) const {
    // Until the redundancy has come the group's end isn't known, so one received packet before
    // number is enough.
    if (HasFec()) return max_protected_packet_ < number;
    return !received_packets_.empty() && *received_packets_.begin() < number;
}

}  // namespace net
