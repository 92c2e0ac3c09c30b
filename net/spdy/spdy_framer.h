#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "net/spdy/spdy_protocol.h"

namespace net {

class HpackDecoder;
class HpackEncoder;
class SpdyFrameReader;
class SpdyFramer;
class SpdyHeaderCompressor;
class SpdyHeaderDecompressor;

enum class SpdyFramerState {
    FRAMER_ERROR = 0,  // a failure was reported: nothing more is read
    FRAMER_RESET = 1,  // between frames
    FRAMER_AUTO_RESET = 2,
    READING_FRAME_HEADER = 3,
    READING_FIXED_CONTROL_FRAME = 4,  // PING, WINDOW_UPDATE, PRIORITY, BLOCKED
    READING_PAD_LENGTH = 5,           // of a DATA frame
    CONSUMING_PADDING = 6,
    SKIPPING_PAYLOAD = 7,
    FORWARDING_DATA = 8,
    READING_FIXED_FIELDS = 9,  // what stands before a header block or settings
    READING_HEADER_BLOCK = 10,
    READING_GOAWAY_PAYLOAD = 11,
    READING_RST_STREAM_PAYLOAD = 12,
    READING_SETTINGS_PAYLOAD = 13,
    READING_ALTSVC_PAYLOAD = 14,
};

/// Hears what a framer reads, during ProcessInput. It must not destroy the framer there.
class SpdyFramerVisitor {
public:
    virtual ~SpdyFramerVisitor() = default;
    virtual void OnFramerError(SpdyFramer* framer) = 0;
    virtual void OnDataFrameStart(SpdyStreamId stream_id, size_t length, bool fin) = 0;
    /// No data and `fin` mark the end of the stream, whatever frame brought it.
    virtual void OnDataPayload(SpdyStreamId stream_id, std::string_view data, bool fin) = 0;
    virtual void OnDataPadding(SpdyStreamId stream_id, size_t length) = 0;
    /// A piece of a header block in its uncompressed SPDY form; HTTP/2's come in that of SPDY/3. No data end the block,
    /// and the answer is then ignored.
    virtual bool OnHeaderBlockData(SpdyStreamId stream_id, std::string_view data) = 0;
    virtual void OnSynStreamFrame(SpdyStreamId stream_id, SpdyStreamId associated_to_stream_id, uint8_t priority, bool fin,
                                  bool unidirectional) = 0;
    virtual void OnSynReplyFrame(SpdyStreamId stream_id, bool fin) = 0;
    virtual void OnRstStreamFrame(SpdyStreamId stream_id, SpdyRstStreamStatus status) = 0;
    virtual void OnSettingsFrameStart(bool /*clear_persisted*/) {}
    virtual void OnSettingEntry(SpdySettingsId id, uint8_t flags, uint32_t value) = 0;
    virtual void OnSettingsAckFrame() = 0;
    virtual void OnSettingsFrameEnd() = 0;
    virtual void OnPingFrame(uint64_t id, bool is_ack) = 0;
    virtual void OnGoAwayFrame(SpdyStreamId last_accepted_stream_id, SpdyGoAwayStatus status) = 0;
    virtual void OnHeadersFrame(SpdyStreamId stream_id, bool has_priority, uint8_t priority, SpdyStreamId parent_stream_id, bool exclusive,
                                bool fin, bool end_headers) = 0;
    virtual void OnWindowUpdateFrame(SpdyStreamId stream_id, uint32_t delta) = 0;  // stream 0: the connection
    /// Opaque data in pieces, then a call without data.
    virtual bool OnGoAwayOpaqueData(std::string_view /*data*/) { return true; }
    virtual bool OnRstStreamOpaqueData(std::string_view /*data*/) { return true; }
    virtual void OnBlockedFrame(SpdyStreamId /*stream_id*/) {}
    virtual void OnPushPromiseFrame(SpdyStreamId stream_id, SpdyStreamId promised_stream_id, bool end_headers) = 0;
    virtual void OnContinuationFrame(SpdyStreamId stream_id, bool end_headers) = 0;
    virtual void OnAltSvcFrame(SpdyStreamId /*stream_id*/, std::string_view /*origin*/, const std::vector<AltSvcEntry>& /*alternatives*/) {}
    virtual void OnPriorityFrame(SpdyStreamId /*stream_id*/, SpdyStreamId /*parent*/, uint8_t /*weight*/, bool /*exclusive*/) {}
    /// Whether a frame type that HTTP/2 doesn't know may be skipped.
    virtual bool OnUnknownFrame(SpdyStreamId stream_id, int wire_type) = 0;
};

/// Learns how large frames with header blocks are on the wire.
class SpdyFramerDebugVisitor {
public:
    virtual ~SpdyFramerDebugVisitor() = default;
    virtual void OnSendCompressedFrame(SpdyStreamId stream_id, SpdyFrameType type, size_t uncompressed_length, size_t frame_length) = 0;
    virtual void OnReceiveCompressedFrame(SpdyStreamId stream_id, SpdyFrameType type, size_t frame_length) = 0;
};

/// The frames of one SPDY/2, SPDY/3 or HTTP/2 connection: bytes in, calls to a visitor out; records in, bytes out.
///
/// Input may be cut anywhere. Header compression remembers earlier frames in both directions, so frames must be read and
/// sent in order, and none may be left out. After an error, or when a record gives no frame, the connection is lost.
class SpdyFramer {
public:
    explicit SpdyFramer(SpdyMajorVersion version);
    SpdyFramer(const SpdyFramer&) = delete;
    virtual ~SpdyFramer();

    void set_visitor(SpdyFramerVisitor* visitor) { visitor_ = visitor; }
    void set_debug_visitor(SpdyFramerDebugVisitor* visitor) { debug_visitor_ = visitor; }
    void set_enable_compression(bool enabled) { enable_compression_ = enabled; }
    /// HTTP/2: for the peer's SETTINGS_HEADER_TABLE_SIZE, before it is acknowledged.
    void ApplyHeaderTableSizeSetting(uint32_t size);

    /// Gives the number of bytes read: all of them, unless there was an error.
    size_t ProcessInput(std::string_view bytes);
    /// Forgets the current frame, but nothing that lasts longer.
    void Reset();
    SpdyFramerState state() const { return state_; }
    SpdyFramerError error_code() const { return error_code_; }
    static const char* ErrorCodeToString(SpdyFramerError error);
    SpdyMajorVersion protocol_version() const { return protocol_version_; }

    /// Reads an uncompressed header block, and gives the number of its bytes; 0 when it is malformed.
    size_t ParseHeaderBlockInBuffer(std::string_view bytes, SpdyHeaderBlock* block) const;
    static std::string SerializeHeaderBlockWithoutCompression(SpdyMajorVersion version, const SpdyHeaderBlock& block);
    static size_t GetSerializedLength(SpdyMajorVersion version, const SpdyHeaderBlock& block);

    SpdySerializedFrame SerializeFrame(const SpdyFrameRecord& record);
    SpdySerializedFrame SerializeData(const SpdyDataRecord& record);
    SpdySerializedFrame SerializeSynStream(const SpdySynStreamRecord& record);
    SpdySerializedFrame SerializeSynReply(const SpdySynReplyRecord& record);
    SpdySerializedFrame SerializeRstStream(const SpdyRstStreamRecord& record);
    SpdySerializedFrame SerializeSettings(const SpdySettingsRecord& record);
    SpdySerializedFrame SerializePing(const SpdyPingRecord& record);
    SpdySerializedFrame SerializeGoAway(const SpdyGoAwayRecord& record);
    SpdySerializedFrame SerializeHeaders(const SpdyHeadersRecord& record);
    SpdySerializedFrame SerializeWindowUpdate(const SpdyWindowUpdateRecord& record);
    SpdySerializedFrame SerializeBlocked(const SpdyBlockedRecord& record);
    SpdySerializedFrame SerializePushPromise(const SpdyPushPromiseRecord& record);
    SpdySerializedFrame SerializeContinuation(const SpdyContinuationRecord& record);
    SpdySerializedFrame SerializeAltSvc(const SpdyAltSvcRecord& record);
    SpdySerializedFrame SerializePriority(const SpdyPriorityRecord& record);

protected:
    // Made on first use; null when there is no memory.
    virtual SpdyHeaderCompressor* GetHeaderCompressor();
    virtual SpdyHeaderDecompressor* GetHeaderDecompressor();

private:
    // Reading, in spdy_framer.cc. Each step takes what it can use from the front of the input.
    void ProcessStep(std::string_view* input);
    void ReadFrameHeader(std::string_view* input);
    void WarnOfLargeFrame() const;
    void BeginDataFrame();
    void ProcessControlFrameHeader(int wire_type);
    void ReadFixedFields(std::string_view* input);
    void BeginHeaderBlock();
    void BeginSynStream(SpdyFrameReader* fields);
    void BeginHeaders(SpdyFrameReader* fields);
    void BeginPushPromise(SpdyFrameReader* fields);
    void BeginContinuation();
    void BeginSettings();
    void ProcessControlFrameHeaderBlock(std::string_view* input);
    bool ProcessHeaderBlockPiece(std::string_view piece);
    bool DeliverHeaderBlockData(std::string_view data);
    bool DeliverHpackBlockAsSpdy3Block();
    void ReadSettings(std::string_view* input);
    bool ProcessSetting(std::string_view entry);
    void ReadFixedControlFrame(std::string_view* input);
    void ReadRstStream(std::string_view* input);
    void ReadGoAway(std::string_view* input);
    void ReadOpaqueData(std::string_view* input, bool (SpdyFramerVisitor::*deliver)(std::string_view), SpdyFramerError refused);
    void ReadAltSvc(std::string_view* input);
    void ReadPadLength(std::string_view* input);
    void ForwardData(std::string_view* input);
    void ConsumePadding(std::string_view* input);
    void SkipPayload(std::string_view* input);
    std::string_view TakePayload(std::string_view* input, size_t most);
    bool Collect(std::string_view* input, size_t size);
    bool CollectPayload(std::string_view* input, size_t size);
    std::string_view CollectedPayload() const;
    void SetError(SpdyFramerError error);
    HpackDecoder& GetHpackDecoder();

    // Writing, in spdy_framer_output.cc.
    bool SerializeHeaderBlock(const SpdyHeaderBlock& block, std::string* bytes);
    SpdySerializedFrame SerializeSpdyHeaderFrame(SpdyFrameType type, uint8_t flags, std::string_view fields,
                                                 const SpdyHeaderBlockRecord& record);
    HpackEncoder& GetHpackEncoder();
    std::string EncodeHpackBlock(const SpdyHeaderBlock& block);
    SpdySerializedFrame SerializeHttp2HeaderFrame(SpdyFrameType type, uint8_t flags, std::string_view fields,
                                                  std::optional<uint8_t> padding, const SpdyHeaderBlockRecord& record);
    SpdySerializedFrame ReportSent(SpdySerializedFrame frame, SpdyFrameType type, const SpdyHeaderBlockRecord& record);

    const SpdyMajorVersion protocol_version_;
    const size_t header_size_;
    SpdyFramerVisitor* visitor_ = nullptr;
    SpdyFramerDebugVisitor* debug_visitor_ = nullptr;
    bool enable_compression_ = true;

    SpdyFramerState state_ = SpdyFramerState::FRAMER_RESET;
    SpdyFramerError error_code_ = SpdyFramerError::NO_ERROR;

    // The current frame.
    SpdyFrameType frame_type_ = SpdyFrameType::DATA;
    uint8_t frame_flags_ = 0;
    SpdyStreamId stream_id_ = kNoStream;
    size_t frame_length_ = 0;       // with its header
    size_t remaining_payload_ = 0;  // padding included
    size_t remaining_padding_ = 0;
    size_t fixed_size_ = 0;              // payload bytes that are read before the frame is reported
    std::array<char, 19> frame_buffer_;  // the header and the fixed part
    size_t frame_buffer_length_ = 0;
    std::array<char, 8> settings_scratch_;  // a SETTINGS entry
    size_t settings_scratch_length_ = 0;
    int64_t last_setting_id_ = -1;
    std::string altsvc_buffer_;

    // What lasts longer than a frame.
    SpdyStreamId continuation_stream_id_ = 0;  // whose header block goes on in the next frame
    bool end_stream_pending_ = false;          // that block's first frame also ended the stream
    bool stream_opening_frame_seen_ = false;

    std::unique_ptr<SpdyHeaderCompressor> header_compressor_;
    std::unique_ptr<SpdyHeaderDecompressor> header_decompressor_;
    std::unique_ptr<HpackEncoder> hpack_encoder_;
    std::unique_ptr<HpackDecoder> hpack_decoder_;
};

}  // namespace net
