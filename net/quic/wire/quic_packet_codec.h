#pragma once
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "net/quic/crypto/packet_protection.h"
#include "net/quic/protocol/quic_protocol.h"

namespace net {

class QuicDataReader;
class QuicDataWriter;
class QuicPacketCodec;

/// Told what is in a packet, step by step, while it is parsed. Records and the bytes that they point to live only for the call.
class QuicPacketCodecVisitor {
public:
    virtual ~QuicPacketCodecVisitor() = default;

    virtual void OnCodecError(QuicPacketCodec* codec) = 0;
    virtual void OnPacketStart() = 0;
    virtual void OnPublicResetPacket(const PublicResetRecord& packet) = 0;
    virtual void OnVersionNegotiationPacket(const PublicHeaderRecord& packet) = 0;  // to a client
    virtual void OnRevivedPacket() = 0;                                             // the next one was rebuilt

    // False drops the packet.
    virtual bool OnProtocolVersionMismatch(QuicVersion version) = 0;  // to a server: the client speaks another version
    virtual bool OnPublicHeaderParsed(const PublicHeaderRecord& header) = 0;
    virtual bool OnHeaderParsed(const PacketHeaderRecord& header) = 0;  // before decryption: anybody may have sent it
    virtual void OnPacketDecrypted(EncryptionLevel level) = 0;
    virtual bool OnPacketHeader(const PacketHeaderRecord& header) = 0;

    // False: the rest of the packet is skipped.
    virtual bool OnStreamFrame(const StreamFrameRecord& frame) = 0;
    virtual bool OnAckFrame(const AckFrameRecord& frame) = 0;
    virtual bool OnStopWaitingFrame(const StopWaitingFrameRecord& frame) = 0;
    virtual bool OnPingFrame(const PingFrameRecord& frame) = 0;
    virtual bool OnRstStreamFrame(const RstStreamFrameRecord& frame) = 0;
    virtual bool OnConnectionCloseFrame(const ConnectionCloseFrameRecord& frame) = 0;
    virtual bool OnGoAwayFrame(const GoAwayFrameRecord& frame) = 0;
    virtual bool OnWindowUpdateFrame(const WindowUpdateFrameRecord& frame) = 0;
    virtual bool OnBlockedFrame(const BlockedFrameRecord& frame) = 0;

    virtual void OnFecProtectedPayload(std::string_view payload) = 0;  // all frames of a packet in an FEC group, before the first of them
    virtual void OnFecData(const FecDataRecord& fec) = 0;
    virtual void OnPacketComplete() = 0;
};

/// Knows what all packets received up to a number have to prove that they were.
class ReceivedEntropySource {
public:
    virtual ~ReceivedEntropySource() = default;
    virtual uint8_t EntropyHash(QuicSequenceNumber number) const = 0;
};

/// Turns datagrams into frames and frames into packets, and keeps the connection's keys. Every number stands low byte first.
///
///     public flags | connection id | version | sequence number | private flags | place in the FEC group | frames | tag
///     readable, but vouched for                                | encrypted
///
/// While it parses, its visitor may have it write other packets.
class QuicPacketCodec {
public:
    QuicPacketCodec(QuicVersionList supported_versions, QuicTime creation_time, Perspective perspective);

    void set_visitor(QuicPacketCodecVisitor* visitor) { visitor_ = visitor; }
    void set_entropy_source(const ReceivedEntropySource* source) { entropy_source_ = source; }

    const QuicVersionList& supported_versions() const { return supported_versions_; }
    bool SupportsVersion(QuicVersion version) const;
    QuicVersion version() const { return version_; }
    void SetVersion(QuicVersion version) { version_ = version; }
    Perspective perspective() const { return perspective_; }

    // What went wrong last.
    QuicErrorCode error() const { return error_; }
    const std::string& detailed_error() const { return detailed_error_; }

    // False when the packet is no good. One that the visitor dropped is fine, unless it stopped at OnHeaderParsed.
    bool ParsePacket(const SealedPacket& packet);
    bool ParseRevivedPacket(PacketHeaderRecord header, std::string_view payload);

    /// Tries this one, too. Once it has opened a packet, it stays alone, if `latch_once_used`; else the two change places.
    void InstallAlternativeDecrypter(EncryptionLevel level, std::unique_ptr<QuicDecrypter> decrypter, bool latch_once_used);
    const QuicDecrypter* AlternativeDecrypter() const { return alternative_decrypter_.get(); }
    const QuicDecrypter* decrypter() const { return decrypter_.get(); }
    void InstallEncrypter(EncryptionLevel level, std::unique_ptr<QuicEncrypter> encrypter);

    /// What fits into a packet at any level.
    size_t MaxPlaintextSize(size_t ciphertext_size) const;
    /// Without its data. The last frame of a packet needs no length.
    static size_t MinStreamFrameSize(QuicStreamId stream_id, uint64_t offset, bool is_last_frame, bool is_in_fec_group);
    /// 0 when it doesn't fit. An ack that stands first takes what there is, and is cut down to it.
    size_t SerializedFrameLength(const QuicFrame& frame, size_t free_bytes, bool is_first_frame, bool is_last_frame, bool is_in_fec_group,
                                 SequenceNumberLength sequence_number_length) const;

    // Written to the caller's buffer, which the result refers to. None when it doesn't fit.
    std::optional<PlainPacket> SerializeDataPacket(const PacketHeaderRecord& header, std::span<const QuicFrame> frames, char* buffer,
                                                   size_t packet_length);
    std::optional<PlainPacket> SerializeFecPacket(const PacketHeaderRecord& header, std::string_view redundancy, char* buffer,
                                                  size_t buffer_length);
    std::optional<SealedPacket> SealPacket(EncryptionLevel level, QuicSequenceNumber number, const PlainPacket& packet, char* buffer,
                                           size_t buffer_length);
    static SealedPacket SerializeVersionNegotiation(QuicConnectionId connection_id, const QuicVersionList& versions);

private:
    bool Fail(QuicErrorCode error, const char* details);

    // Each gives the text of what went wrong, or null.
    const char* ReadPublicHeader(QuicDataReader* reader, PublicHeaderRecord* header);
    const char* ReadPrivateHeader(QuicDataReader* reader, PacketHeaderRecord* header) const;
    const char* ReadAckFrame(uint8_t type, QuicDataReader* reader, AckFrameRecord* frame);
    const char* ReadTimestamps(QuicDataReader* reader, AckFrameRecord* frame);
    const char* ReadRstStreamFrame(QuicDataReader* reader, RstStreamFrameRecord* frame) const;

    bool ParseVersionNegotiation(QuicDataReader* reader, PublicHeaderRecord header);
    bool ParsePublicReset(QuicDataReader* reader, const PublicHeaderRecord& public_header);
    bool ParseDataPacket(const SealedPacket& packet, QuicDataReader* reader, const PublicHeaderRecord& public_header);
    bool ParseFrames(const PacketHeaderRecord& header, std::string_view payload);
    /// Of one frame. None: go on with the next.
    std::optional<bool> ParseFrame(uint8_t type, const PacketHeaderRecord& header, QuicDataReader* reader);
    template <class Frame>
    std::optional<bool> Deliver(const char* fault, QuicErrorCode error, const Frame& frame,
                                bool (QuicPacketCodecVisitor::*deliver)(const Frame&));
    bool Decrypt(QuicSequenceNumber number, std::string_view associated_data, std::string_view ciphertext, char* output, size_t* length,
                 size_t max_length);

    bool AppendPacketHeader(const PacketHeaderRecord& header, QuicDataWriter* writer);
    bool AppendFrame(const QuicFrame& frame, const PacketHeaderRecord& header, bool is_last_frame, QuicDataWriter* writer) const;
    bool AppendAckFrame(const AckFrameRecord& frame, QuicDataWriter* writer) const;
    bool AppendTimestamps(const AckFrameRecord& frame, QuicDataWriter* writer) const;

    QuicPacketCodecVisitor* visitor_ = nullptr;
    const ReceivedEntropySource* entropy_source_ = nullptr;
    const QuicVersionList supported_versions_;
    const QuicTime creation_time_;  // where the peer's timestamps begin
    const Perspective perspective_;
    QuicVersion version_;
    QuicErrorCode error_ = QUIC_NO_ERROR;
    std::string detailed_error_;

    // What shortened numbers are completed from.
    QuicSequenceNumber last_sequence_number_ = 0;
    QuicConnectionId last_serialized_connection_id_ = 0;
    uint64_t last_timestamp_us_ = 0;

    std::unique_ptr<QuicDecrypter> decrypter_, alternative_decrypter_;
    EncryptionLevel decrypter_level_ = ENCRYPTION_NONE, alternative_decrypter_level_ = ENCRYPTION_NONE;
    bool alternative_decrypter_latch_ = false;
    std::unique_ptr<QuicEncrypter> encrypters_[NUM_ENCRYPTION_LEVELS];
};

}  // namespace net
