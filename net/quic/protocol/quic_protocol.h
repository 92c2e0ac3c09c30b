#pragma once
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "net/base/ip_address.h"
#include "net/quic/protocol/quic_errors.h"
#include "net/quic/protocol/quic_tag.h"
#include "net/quic/protocol/quic_time.h"

// The words that all parts of QUIC share: versions, sizes, frames, headers and packets. Plain data.

namespace net {

class AckNotifier;

using QuicConnectionId = uint64_t;
using QuicStreamId = uint32_t;
using QuicSequenceNumber = uint64_t;  // of a packet; the first is 1, and 0 is none

enum class Perspective { kServer = 0, kClient = 1 };

enum QuicVersion : int { QUIC_VERSION_UNSUPPORTED = 0, QUIC_VERSION_24 = 24, QUIC_VERSION_25 = 25 };
using QuicVersionList = std::vector<QuicVersion>;

inline QuicVersionList SupportedQuicVersions() { return {QUIC_VERSION_25, QUIC_VERSION_24}; }  // the preferred first
QuicTag QuicVersionToTag(QuicVersion version);
QuicVersion QuicTagToVersion(QuicTag tag);
const char* QuicVersionName(QuicVersion version);

constexpr size_t kMaxPacketSize = 1452;  // what travels over any network with IPv6 and Ethernet; more is refused
constexpr size_t kDefaultMaxPacketSize = 1350;
constexpr size_t kQuicVersionSize = 4;
constexpr QuicStreamId kCryptoStreamId = 1;

// How many bytes a number takes in a packet.
using SequenceNumberLength = size_t;  // 1, 2, 4 or 6
using ConnectionIdLength = size_t;    // 0, 1, 4 or 8
/// The fewest bytes that hold it.
constexpr SequenceNumberLength MinSequenceNumberLength(uint64_t value) {
    return value < 1 << 8 ? 1 : value < 1 << 16 ? 2 : value < uint64_t(1) << 32 ? 4 : 6;
}

/// How well a packet is protected. Each level has an encrypter of its own.
enum EncryptionLevel { ENCRYPTION_NONE = 0, ENCRYPTION_INITIAL = 1, ENCRYPTION_FORWARD_SECURE = 2, NUM_ENCRYPTION_LEVELS = 3 };

/// Why a packet goes out.
enum TransmissionType {
    NOT_RETRANSMISSION = 0,
    HANDSHAKE_RETRANSMISSION = 1,
    ALL_UNACKED_RETRANSMISSION = 2,  // the version has changed
    ALL_INITIAL_RETRANSMISSION = 3,  // the keys have changed
    LOSS_RETRANSMISSION = 4,
    RTO_RETRANSMISSION = 5,
    TLP_RETRANSMISSION = 6,
};

// Frames. In a QuicFrame they stand in the order of their kinds, which are also the type bytes of the simple ones.

struct PaddingFrameRecord {};  // fills the rest of the packet

struct RstStreamFrameRecord {
    QuicStreamId stream_id = 0;
    QuicRstStreamErrorCode error_code = QUIC_STREAM_NO_ERROR;
    uint64_t byte_offset = 0;  // what was written on the stream
    std::string error_details;
};

struct ConnectionCloseFrameRecord {
    QuicErrorCode error_code = QUIC_NO_ERROR;
    std::string error_details;
};

struct GoAwayFrameRecord {
    QuicErrorCode error_code = QUIC_NO_ERROR;
    QuicStreamId last_good_stream_id = 0;
    std::string reason_phrase;
};

struct WindowUpdateFrameRecord {
    QuicStreamId stream_id = 0;  // 0 is the connection
    uint64_t byte_offset = 0;
};

struct BlockedFrameRecord {
    QuicStreamId stream_id = 0;
};

struct StopWaitingFrameRecord {
    uint8_t entropy_hash = 0;  // of all packets before the least unacked one
    QuicSequenceNumber least_unacked = 0;
};

struct PingFrameRecord {};

struct StreamFrameRecord {
    QuicStreamId stream_id = 0;
    bool fin = false;
    uint64_t offset = 0;
    std::string_view data;  // in a buffer kept elsewhere
};

struct AckFrameRecord {
    uint8_t entropy_hash = 0;  // of all packets received up to the largest observed
    QuicSequenceNumber largest_observed = 0;
    QuicTimeDelta delta_time_largest_observed = kInfiniteSpan;  // between its arrival and this ack
    std::set<QuicSequenceNumber> missing_packets;
    bool truncated = false;
    std::set<QuicSequenceNumber> revived_packets;                                // rebuilt, not received
    std::vector<std::pair<QuicSequenceNumber, QuicTime>> received_packet_times;  // in order of arrival
};
inline bool IsAwaitingPacket(const AckFrameRecord& ack, QuicSequenceNumber number) {
    return number > ack.largest_observed || ack.missing_packets.contains(number);
}
void InsertMissingPacketsBetween(AckFrameRecord* ack, QuicSequenceNumber lower, QuicSequenceNumber higher);  // without `higher`

struct MtuDiscoveryFrameRecord {};  // a ping to the peer

using QuicFrame =
    std::variant<PaddingFrameRecord, RstStreamFrameRecord, ConnectionCloseFrameRecord, GoAwayFrameRecord, WindowUpdateFrameRecord,
                 BlockedFrameRecord, StopWaitingFrameRecord, PingFrameRecord, StreamFrameRecord, AckFrameRecord, MtuDiscoveryFrameRecord>;
enum QuicFrameKind : uint8_t {
    PADDING_FRAME = 0,
    RST_STREAM_FRAME = 1,
    CONNECTION_CLOSE_FRAME = 2,
    GOAWAY_FRAME = 3,
    WINDOW_UPDATE_FRAME = 4,
    BLOCKED_FRAME = 5,
    STOP_WAITING_FRAME = 6,
    PING_FRAME = 7,
    STREAM_FRAME = 8,
    ACK_FRAME = 9,
    MTU_DISCOVERY_FRAME = 10,
};
inline QuicFrameKind KindOf(const QuicFrame& frame) { return QuicFrameKind(frame.index()); }
/// Whether it has to go out again when its packet is lost.
bool IsRetransmittable(const QuicFrame& frame);

/// The redundancy of a group of packets, from which a lost one can be rebuilt.
struct FecDataRecord {
    QuicSequenceNumber fec_group = 0;  // the first packet that it protects
    std::string_view redundancy;
};

// Headers

struct PublicHeaderRecord {
    QuicConnectionId connection_id = 0;
    ConnectionIdLength connection_id_length = 8;
    bool reset_flag = false;
    bool version_flag = false;
    SequenceNumberLength sequence_number_length = 6;
    QuicVersionList versions;
};

struct PacketHeaderRecord {
    PublicHeaderRecord public_header;
    QuicSequenceNumber packet_sequence_number = 0;
    bool fec_flag = false;  // the packet holds redundancy, not frames
    bool entropy_flag = false;
    uint8_t entropy_hash = 0;
    bool is_in_fec_group = false;
    QuicSequenceNumber fec_group = 0;  // its first packet
};

struct PublicResetRecord {
    PublicHeaderRecord public_header;
    uint64_t nonce_proof = 0;
    QuicSequenceNumber rejected_sequence_number = 0;
    IPAndPort client_address;
};

/// The entropy bit at the place that belongs to the packet's number. XORed over all packets, it proves that an ack's sender has seen them.
constexpr uint8_t PacketEntropyHash(const PacketHeaderRecord& header) {
    return uint8_t(uint8_t(header.entropy_flag) << (header.packet_sequence_number % 8));
}

/// Where the encrypted part of a packet begins. All before it is vouched for, but can be read.
constexpr size_t StartOfEncryptedData(ConnectionIdLength connection_id_length, bool include_version, SequenceNumberLength number_length) {
    return 1 + connection_id_length + (include_version ? kQuicVersionSize : 0) + number_length;
}
/// Where the first frame of a packet in an FEC group begins: behind its private flags and its place in the group.
constexpr size_t StartOfFecProtectedData(ConnectionIdLength connection_id_length, bool include_version,
                                         SequenceNumberLength number_length) {
    return StartOfEncryptedData(connection_id_length, include_version, number_length) + 2;
}
constexpr size_t PacketHeaderSize(ConnectionIdLength connection_id_length, bool include_version, SequenceNumberLength number_length,
                                  bool is_in_fec_group) {
    return StartOfEncryptedData(connection_id_length, include_version, number_length) + 1 + (is_in_fec_group ? 1 : 0);
}
inline size_t PacketHeaderSize(const PacketHeaderRecord& header) {
    return PacketHeaderSize(header.public_header.connection_id_length, header.public_header.version_flag,
                            header.public_header.sequence_number_length, header.is_in_fec_group);
}

// Packets

/// A packet before encryption, in the buffer that it was written to.
struct PlainPacket {
    std::string_view bytes;
    size_t encrypted_start = 0;

    std::string_view AssociatedData() const { return bytes.substr(0, encrypted_start); }
    std::string_view Plaintext() const { return bytes.substr(encrypted_start); }
    std::string_view FecProtectedData() const { return bytes.substr(encrypted_start + 2); }
};

/// A packet as it travels. It refers to somebody's buffer; a clone has its own.
class SealedPacket {
public:
    explicit SealedPacket(std::string_view bytes) : bytes_(bytes) {}
    SealedPacket(std::unique_ptr<char[]> buffer, size_t length) : buffer_(std::move(buffer)), bytes_(buffer_.get(), length) {}
    SealedPacket Clone() const;
    std::string_view bytes() const { return bytes_; }
    size_t length() const { return bytes_.size(); }
    bool owns_buffer() const { return buffer_ != nullptr; }

private:
    std::unique_ptr<char[]> buffer_;
    std::string_view bytes_;
};

/// What has to go out again when a packet is lost.
struct RetransmittableFrameSet {
    std::vector<QuicFrame> frames;
    EncryptionLevel encryption_level = ENCRYPTION_NONE;
    bool needs_padding = false;
    std::vector<std::unique_ptr<char[]>> buffers;  // of the stream frames

    bool HasCryptoHandshake() const;
    void RemoveFramesForStream(QuicStreamId stream_id);
};

/// What the packet builder hands to the connection.
struct BuiltPacket {
    std::optional<SealedPacket> packet;  // none: it couldn't be built
    std::unique_ptr<RetransmittableFrameSet> retransmittable_frames;
    QuicSequenceNumber sequence_number = 0;
    SequenceNumberLength sequence_number_length = 1;
    uint8_t entropy_hash = 0;
    bool is_fec_packet = false;
    std::vector<std::shared_ptr<AckNotifier>> notifiers;  // told once the packet is acknowledged
};

}  // namespace net
