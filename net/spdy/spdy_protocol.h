#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "net/spdy/alt_svc.h"

// The words that all parts of the SPDY layer share: versions, frame types, settings, statuses, their codes on the
// wire, and the records that describe frames to send. SPDY/3 and SPDY/3.1 frame alike.

namespace net {

enum SpdyMajorVersion : int { SPDY2 = 2, SPDY3 = 3, HTTP2 = 4 };

using SpdyStreamId = uint32_t;  // 31 bits; 0 is the connection
constexpr SpdyStreamId kNoStream = 0xFFFFFFFF;

/// Header names and values. Several values of one name are joined with NUL bytes.
using SpdyHeaderBlock = std::map<std::string, std::string, std::less<>>;

enum class SpdyFrameType {
    DATA = 0,
    SYN_STREAM = 1,
    SYN_REPLY = 2,
    RST_STREAM = 3,
    SETTINGS = 4,
    PING = 5,
    GOAWAY = 6,
    HEADERS = 7,
    WINDOW_UPDATE = 8,
    CREDENTIAL = 10,  // skipped when received, never sent
    PUSH_PROMISE = 11,
    CONTINUATION = 12,
    PRIORITY = 13,
    BLOCKED = 14,
    ALTSVC = 15,
};

enum SpdyFlags : uint8_t {
    FLAG_FIN = 0x01,             // DATA, SYN_STREAM, SYN_REPLY, HEADERS; END_STREAM in HTTP/2
    FLAG_UNIDIRECTIONAL = 0x02,  // SYN_STREAM
    FLAG_CLEAR_SETTINGS = 0x01,  // SPDY SETTINGS
    FLAG_ACK = 0x01,             // HTTP/2 SETTINGS and PING
    FLAG_END_SEGMENT = 0x02,     // HTTP/2 DATA and HEADERS: accepted, means nothing
    FLAG_END_HEADERS = 0x04,     // HTTP/2 HEADERS, PUSH_PROMISE, CONTINUATION
    FLAG_PADDED = 0x08,          // HTTP/2 DATA, HEADERS, PUSH_PROMISE
    FLAG_PRIORITY = 0x20,        // HTTP/2 HEADERS
};

enum class SpdySettingsId {
    UPLOAD_BANDWIDTH = 1,
    DOWNLOAD_BANDWIDTH = 2,
    ROUND_TRIP_TIME = 3,
    MAX_CONCURRENT_STREAMS = 4,
    CURRENT_CWND = 5,
    DOWNLOAD_RETRANS_RATE = 6,
    INITIAL_WINDOW_SIZE = 7,
    HEADER_TABLE_SIZE = 8,
    ENABLE_PUSH = 9,
    MAX_FRAME_SIZE = 10,
    MAX_HEADER_LIST_SIZE = 11,
};

enum SpdySettingsFlags : uint8_t { SETTINGS_FLAG_PERSIST_VALUE = 0x01, SETTINGS_FLAG_PERSISTED = 0x02 };

enum class SpdyRstStreamStatus {
    INVALID = 0,
    PROTOCOL_ERROR = 1,
    INVALID_STREAM = 2,
    REFUSED_STREAM = 3,
    UNSUPPORTED_VERSION = 4,
    CANCEL = 5,
    INTERNAL_ERROR = 6,
    FLOW_CONTROL_ERROR = 7,
    STREAM_IN_USE = 8,
    STREAM_ALREADY_CLOSED = 9,
    INVALID_CREDENTIALS = 10,
    FRAME_TOO_LARGE = 11,
    CONNECT_ERROR = 13,
    ENHANCE_YOUR_CALM = 14,
    INADEQUATE_SECURITY = 15,
    HTTP_1_1_REQUIRED = 16,
};

enum class SpdyGoAwayStatus {
    NO_ERROR = 0,
    PROTOCOL_ERROR = 1,
    INTERNAL_ERROR = 2,
    FLOW_CONTROL_ERROR = 3,
    SETTINGS_TIMEOUT = 4,
    STREAM_CLOSED = 5,
    FRAME_SIZE_ERROR = 6,
    REFUSED_STREAM = 7,
    CANCEL = 8,
    COMPRESSION_ERROR = 9,
    CONNECT_ERROR = 10,
    ENHANCE_YOUR_CALM = 11,
    INADEQUATE_SECURITY = 12,
    HTTP_1_1_REQUIRED = 13,
};

/// What ends a connection whose bytes make no sense. Numbered for the session's statistics.
enum class SpdyFramerError {
    NO_ERROR = 0,
    INVALID_CONTROL_FRAME = 1,      // malformed, unknown or out of place
    CONTROL_PAYLOAD_TOO_LARGE = 2,  // also when the visitor refuses header-block bytes
    ZLIB_INIT_FAILURE = 3,          // no longer raised
    UNSUPPORTED_VERSION = 4,
    DECOMPRESS_FAILURE = 5,
    COMPRESS_FAILURE = 6,  // no longer raised
    GOAWAY_DATA_REJECTED = 7,
    RST_STREAM_DATA_REJECTED = 8,
    SPDY_INVALID_DATA_FRAME_FLAGS = 9,  // also when the padding is longer than the payload
    SPDY_INVALID_CONTROL_FRAME_FLAGS = 10,
    UNEXPECTED_FRAME = 11,  // CONTINUATION is missing or comes unasked
};

/// Translates between the shared words and their codes in each version. What can't be translated is logged and gives
/// the value named beside the function. Ask whether a received code is valid before parsing it.
struct SpdyProtocol {
    static bool IsValidFrameType(SpdyMajorVersion version, int wire);
    static SpdyFrameType ParseFrameType(SpdyMajorVersion version, int wire);      // DATA
    static int SerializeFrameType(SpdyMajorVersion version, SpdyFrameType type);  // -1
    static int DataFrameType(SpdyMajorVersion version);

    static bool IsValidSettingId(SpdyMajorVersion version, int wire);
    static SpdySettingsId ParseSettingId(SpdyMajorVersion version, int wire);    // UPLOAD_BANDWIDTH
    static int SerializeSettingId(SpdyMajorVersion version, SpdySettingsId id);  // -1

    static bool IsValidRstStreamStatus(SpdyMajorVersion version, int wire);
    static SpdyRstStreamStatus ParseRstStreamStatus(SpdyMajorVersion version, int wire);        // PROTOCOL_ERROR
    static int SerializeRstStreamStatus(SpdyMajorVersion version, SpdyRstStreamStatus status);  // -1

    static bool IsValidGoAwayStatus(SpdyMajorVersion version, int wire);
    static SpdyGoAwayStatus ParseGoAwayStatus(SpdyMajorVersion version, int wire);        // PROTOCOL_ERROR
    static int SerializeGoAwayStatus(SpdyMajorVersion version, SpdyGoAwayStatus status);  // -1

    static SpdyMajorVersion ParseMajorVersion(int number);       // SPDY3
    static int SerializeMajorVersion(SpdyMajorVersion version);  // -1

    static size_t ControlFrameHeaderSize(SpdyMajorVersion version);
    static size_t DataFrameHeaderSize(SpdyMajorVersion version);
    static size_t FrameHeaderSize(bool is_data, SpdyMajorVersion version);
    static size_t MinimumSynStreamSize(SpdyMajorVersion version);
    static size_t MaxFrameSize(SpdyMajorVersion version);  // header included
    static size_t MaxPayloadSize(SpdyMajorVersion version);
    static size_t SettingEntrySize(SpdyMajorVersion version);
};

/// The framing of a protocol negotiated with TLS (100 "spdy/2" … 107 "h2"); SPDY2 for those that have none.
SpdyMajorVersion SpdyVersionForNextProtocol(int next_protocol);

/// SPDY priorities run from 0, the highest, to 7; HTTP/2 weights, as one byte, from 255 to 0.
uint8_t Http2WeightToPriority(uint8_t weight);
uint8_t PriorityToHttp2Weight(uint8_t priority);

/// The first word of a SPDY SETTINGS entry. SPDY/2 writes the id with its low byte first, and before the flags.
struct SpdySettingWireId {
    uint8_t flags = 0;
    uint32_t id = 0;  // 24 bits

    static SpdySettingWireId Make(uint8_t flags, uint32_t id);
    static SpdySettingWireId Parse(SpdyMajorVersion version, uint32_t word);
    uint32_t Serialize(SpdyMajorVersion version) const;
};

// Frames to send. SpdyFramer turns a record into bytes and keeps nothing of it.

class SpdyFrameRecordVisitor;

struct SpdyFrameRecord {
    virtual ~SpdyFrameRecord() = default;
    virtual void Visit(SpdyFrameRecordVisitor* visitor) const = 0;

    SpdyStreamId stream_id = 0;
};

struct SpdyHeaderBlockRecord : SpdyFrameRecord {
    bool fin = false;
    SpdyHeaderBlock header_block;
};

struct SpdyDataRecord : SpdyFrameRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    bool fin = false;
    std::string data;
    bool padded = false;
    uint8_t padding_length = 0;  // zero bytes after the data
};

struct SpdySynStreamRecord : SpdyHeaderBlockRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    SpdyStreamId associated_to_stream_id = 0;
    uint8_t priority = 0;
    bool unidirectional = false;
};

struct SpdySynReplyRecord : SpdyHeaderBlockRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
};

struct SpdyHeadersRecord : SpdyHeaderBlockRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    bool has_priority = false;
    uint32_t priority = 0;  // 0 to 7, as in SPDY
    SpdyStreamId parent_stream_id = 0;
    bool exclusive = false;
    bool padded = false;
    uint8_t padding_length = 0;
};

struct SpdyPushPromiseRecord : SpdyHeaderBlockRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    SpdyStreamId promised_stream_id = 0;
    bool padded = false;
    uint8_t padding_length = 0;
};

struct SpdyContinuationRecord : SpdyHeaderBlockRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    bool end_headers = false;
};

struct SpdyRstStreamRecord : SpdyFrameRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    SpdyRstStreamStatus status = SpdyRstStreamStatus::INVALID;
    std::string_view description;  // opaque data, HTTP/2 only
};

struct SpdySettingValue {
    bool persist_value = false;
    bool persisted = false;
    uint32_t value = 0;
};

struct SpdySettingsRecord : SpdyFrameRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    void AddSetting(SpdySettingsId id, bool persist_value, bool persisted, uint32_t value) {
        values[id] = {persist_value, persisted, value};
    }
    std::map<SpdySettingsId, SpdySettingValue> values;
    bool clear_settings = false;  // SPDY only
    bool is_ack = false;          // HTTP/2 only; such a record has no values
};

struct SpdyPingRecord : SpdyFrameRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    uint64_t id = 0;  // SPDY sends the low 32 bits
    bool is_ack = false;
};

struct SpdyGoAwayRecord : SpdyFrameRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    SpdyStreamId last_good_stream_id = 0;
    SpdyGoAwayStatus status = SpdyGoAwayStatus::NO_ERROR;
    std::string_view description;  // opaque debug data, HTTP/2 only
};

struct SpdyWindowUpdateRecord : SpdyFrameRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    uint32_t delta = 0;
};

struct SpdyPriorityRecord : SpdyFrameRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    SpdyStreamId parent_stream_id = 0;
    uint8_t weight = 0;
    bool exclusive = false;
};

struct SpdyBlockedRecord : SpdyFrameRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
};

struct SpdyAltSvcRecord : SpdyFrameRecord {
    void Visit(SpdyFrameRecordVisitor* visitor) const override;
    std::string origin;
    std::vector<AltSvcEntry> alternatives;
};

class SpdyFrameRecordVisitor {
public:
    virtual void VisitSynStream(const SpdySynStreamRecord& record) = 0;
    virtual void VisitSynReply(const SpdySynReplyRecord& record) = 0;
    virtual void VisitRstStream(const SpdyRstStreamRecord& record) = 0;
    virtual void VisitSettings(const SpdySettingsRecord& record) = 0;
    virtual void VisitPing(const SpdyPingRecord& record) = 0;
    virtual void VisitGoAway(const SpdyGoAwayRecord& record) = 0;
    virtual void VisitHeaders(const SpdyHeadersRecord& record) = 0;
    virtual void VisitWindowUpdate(const SpdyWindowUpdateRecord& record) = 0;
    virtual void VisitBlocked(const SpdyBlockedRecord& record) = 0;
    virtual void VisitPushPromise(const SpdyPushPromiseRecord& record) = 0;
    virtual void VisitContinuation(const SpdyContinuationRecord& record) = 0;
    virtual void VisitAltSvc(const SpdyAltSvcRecord& record) = 0;
    virtual void VisitPriority(const SpdyPriorityRecord& record) = 0;
    virtual void VisitData(const SpdyDataRecord& record) = 0;
    virtual ~SpdyFrameRecordVisitor() = default;
};

/// The bytes of one frame, or of several in a row. Empty when the frame could not be made: its sender must then end
/// the connection, since the peer would miss a part of the compressed headers.
class SpdySerializedFrame {
public:
    SpdySerializedFrame() = default;
    SpdySerializedFrame(std::unique_ptr<char[]> data, size_t size) : data_(std::move(data)), size_(size) {}
    explicit SpdySerializedFrame(std::string_view bytes);

    const char* data() const { return data_.get(); }
    size_t size() const { return size_; }
    bool empty() const { return size_ == 0; }
    std::string_view bytes() const { return {data_.get(), size_}; }

private:
    std::unique_ptr<char[]> data_;
    size_t size_ = 0;
};

}  // namespace net
