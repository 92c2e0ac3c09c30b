#pragma once
#include "net/quic/connection/fec_recovery_group.h"
#include "net/quic/wire/quic_packet_codec.h"
#include "net/runtime/random.h"

namespace net {

/// Random bits, 64 to a draw.
class RandomBoolSource {
public:
    explicit RandomBoolSource(RandomSource* random) : random_(random) {}
    bool Next() {
        if (mask_ == 0) {
            bits_ = random_->NextUint64();
            mask_ = 1;
        }
        const bool bit = bits_ & mask_;
        mask_ <<= 1;
        return bit;
    }

private:
    RandomSource* const random_;
    uint64_t bits_ = 0, mask_ = 0;
};

/// Fills one packet with frames at a time, and knows how much room is left. The numbers of packets follow one another; their length changes
/// only between packets, and never within an FEC group. A built packet refers to the caller's buffer.
class QuicPacketBuilder {
public:
    QuicPacketBuilder(QuicConnectionId connection_id, QuicPacketCodec* codec, RandomSource* random);

    void SetMaxPacketLength(size_t length);
    size_t max_packet_length() const { return max_packet_length_; }
    bool CanSetMaxPacketLength() const { return !fec_group_ && queued_frames_.empty(); }
    void SetEncrypter(EncryptionLevel level, std::unique_ptr<QuicEncrypter> encrypter);
    void set_encryption_level(EncryptionLevel level) { encryption_level_ = level; }
    void SetConnectionIdLength(size_t wanted);  // rounded up to one that there is
    void UpdateSequenceNumberLength(QuicSequenceNumber least_packet_awaited_by_peer, uint64_t packets_in_flight);
    void StopSendingVersion();

    size_t BytesFree();
    bool HasRoomForStreamFrame(QuicStreamId stream_id, uint64_t offset);
    bool HasPendingFrames() const { return !queued_frames_.empty(); }
    bool HasPendingRetransmittableFrames() const;
    const QuicFrame& last_frame() const { return queued_frames_.back(); }

    /// Puts as much data into a frame as there is room for, and tells how much. The data is copied to the buffer.
    size_t CreateStreamFrame(QuicStreamId stream_id, std::string_view data, uint64_t offset, bool fin, StreamFrameRecord* frame,
                             std::unique_ptr<char[]>* buffer);
    // False, and nothing changes, when it doesn't fit. What has to arrive is kept, to be sent again.
    bool AddSavedFrame(QuicFrame frame, std::unique_ptr<char[]> buffer = nullptr);
    bool AddPaddedSavedFrame(QuicFrame frame, std::unique_ptr<char[]> buffer = nullptr);  // the packet is filled up

    // An empty result when it fails; its frames are gone, for the connection can't go on.
    BuiltPacket SerializePacket(char* buffer, size_t length);
    BuiltPacket SerializeFec(char* buffer, size_t length);
    /// Frames that were sent before go into a packet of their own, with a number as long as then.
    BuiltPacket ReserializeAllFrames(const RetransmittableFrameSet& frames, SequenceNumberLength original_length, char* buffer,
                                     size_t length);

    // Packets in a group are protected by another one.
    void StartFecProtectingPackets();
    void StopFecProtectingPackets();
    void ResetFecGroup();
    bool ShouldSendFec(bool force_close) const;
    bool IsFecGroupOpen() const { return fec_group_ != nullptr; }
    bool IsFecProtected() const { return should_fec_protect_; }
    void set_max_packets_per_fec_group(size_t count) {
        max_packets_per_fec_group_ = std::clamp<size_t>(count, 2, 255);  // each tells its distance from the first in a byte
    }
    QuicSequenceNumber fec_group_number() const { return fec_group_number_; }  // 0: none

private:
    bool UpdateLengthsAndMaybeStartFec();
    size_t PacketSize();
    size_t ExpansionOnNewFrame() const;
    bool AddFrame(QuicFrame frame);
    void ClearPacket();
    void MaybeAddPadding();
    PacketHeaderRecord FillPacketHeader(QuicSequenceNumber fec_group, bool fec_flag);
    BuiltPacket SerializeQueuedFrames(char* buffer, size_t length);
    BuiltPacket Seal(const PacketHeaderRecord& header, const PlainPacket& packet, char* buffer, size_t length);

    const QuicConnectionId connection_id_;
    QuicPacketCodec* const codec_;
    RandomBoolSource random_bool_source_;
    EncryptionLevel encryption_level_ = ENCRYPTION_NONE;
    QuicSequenceNumber sequence_number_ = 0;
    bool send_version_in_packet_;
    size_t max_packet_length_ = kDefaultMaxPacketSize, max_plaintext_size_;
    ConnectionIdLength connection_id_length_ = 8;
    SequenceNumberLength next_sequence_number_length_ = 1, sequence_number_length_ = 1;

    bool should_fec_protect_ = false;
    QuicSequenceNumber fec_group_number_ = 0;
    std::unique_ptr<QuicFecRecoveryGroup> fec_group_;
    size_t max_packets_per_fec_group_ = 10;

    // The packet under construction.
    size_t packet_size_ = 0;
    std::vector<QuicFrame> queued_frames_;
    std::vector<std::unique_ptr<char[]>> buffers_;
    bool needs_padding_ = false;
};

}  // namespace net
