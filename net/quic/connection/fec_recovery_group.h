#pragma once
#include <array>
#include <set>

#include "net/quic/protocol/quic_protocol.h"

namespace net {

/// Consecutive packets with one more that holds the XOR of their payloads: any one of them can be lost and rebuilt. The sender makes that
/// redundancy here, the receiver uses it.
class QuicFecRecoveryGroup {
public:
    // False for a packet that doesn't belong here, or came before.
    bool RecordPacket(EncryptionLevel level, QuicSequenceNumber number, std::string_view payload);
    bool RecordFec(EncryptionLevel level, QuicSequenceNumber fec_packet_number, const FecDataRecord& fec);

    /// Exactly one packet is missing.
    bool CanRevive() const;
    /// Fills in its number. Its payload, perhaps with zeros at the end, stays here; empty when there is none to rebuild.
    std::string_view Revive(PacketHeaderRecord* header);

    bool ProtectsPacketsBefore(QuicSequenceNumber number) const;  // and no others
    size_t PacketCount() const { return received_packets_.size(); }
    std::string_view Parity() const { return {parity_.data(), parity_length_}; }
    /// The weakest of all packets: a rebuilt one is worth no more.
    EncryptionLevel effective_encryption_level() const { return effective_encryption_level_; }

private:
    bool Fold(std::string_view bytes);
    bool HasFec() const { return min_protected_packet_ != 0; }

    std::set<QuicSequenceNumber> received_packets_;
    QuicSequenceNumber min_protected_packet_ = 0, max_protected_packet_ = 0;  // 0 until the redundancy has come
    std::array<char, kMaxPacketSize> parity_{};
    size_t parity_length_ = 0;
    EncryptionLevel effective_encryption_level_ = NUM_ENCRYPTION_LEVELS;
};

}  // namespace net
