/*
 * Declares a framer that gives a session its frames with complete, parsed headers, and the
 * interface through which the session hears them. Bytes enter through ProcessInput; the inner
 * SpdyFramer calls back into the private overrides, which either forward the event or collect a
 * header block first, and then call the session's visitor. Call set_visitor before feeding input.
 * One block is collected at a time, so a single buffer and one set of frame fields are enough.
 */
#pragma once
#include <map>
#include <memory>
#include <string>

#include "net/spdy/spdy_framer.h"

namespace net {

// The limit is inclusive: a block of exactly 32768 bytes is still accepted.
constexpr size_t kMaxSpdyHeaderBlock = 32768;  // of one message, uncompressed

/// What a session hears: each frame once, with its whole header block.
class BufferedSpdyFramerVisitor {
public:
    virtual void OnFramerError(SpdyFramerError error) = 0;
    /// Only this stream is in trouble, unless OnFramerError follows.
    virtual void OnStreamError(SpdyStreamId stream_id, const std::string& description) = 0;
    // `headers` is a reference to a temporary block that is gone after the call; copy what has to
    // be kept. The same holds for the other callbacks with headers.
    virtual void OnSynStreamFrame(SpdyStreamId stream_id, SpdyStreamId associated_to_stream_id, uint8_t priority, bool fin,
                                  bool unidirectional, const SpdyHeaderBlock& headers) = 0;
    virtual void OnSynReplyFrame(SpdyStreamId stream_id, bool fin, const SpdyHeaderBlock& headers) = 0;
    // `priority`, `parent_stream_id` and `exclusive` say something only if `has_priority` is set;
    // a frame without them reports zeros.
    virtual void OnHeadersFrame(SpdyStreamId stream_id, bool has_priority, uint8_t priority, SpdyStreamId parent_stream_id, bool exclusive,
                                bool fin, const SpdyHeaderBlock& headers) = 0;
    virtual void OnDataFrameStart(SpdyStreamId stream_id, size_t length, bool fin) = 0;
    // The end of a stream is told by an extra call with empty data and `fin` set. It also follows
    // a header frame that carries the fin flag, so a stream can end without OnDataFrameStart.
    virtual void OnDataPayload(SpdyStreamId stream_id, std::string_view data, bool fin) = 0;
    virtual void OnDataPadding(SpdyStreamId stream_id, size_t length) = 0;
    virtual void OnSettingsFrameStart(bool clear_persisted) = 0;
    virtual void OnSettingEntry(SpdySettingsId id, uint8_t flags, uint32_t value) = 0;
    // An acknowledgement comes alone, without the start and end calls that enclose settings.
    virtual void OnSettingsAckFrame() = 0;
    virtual void OnSettingsFrameEnd() = 0;
    virtual void OnPingFrame(uint64_t id, bool is_ack) = 0;
    virtual void OnRstStreamFrame(SpdyStreamId stream_id, SpdyRstStreamStatus status) = 0;
    virtual void OnGoAwayFrame(SpdyStreamId last_accepted_stream_id, SpdyGoAwayStatus status) = 0;
    virtual void OnWindowUpdateFrame(SpdyStreamId stream_id, uint32_t delta) = 0;
    virtual void OnPushPromiseFrame(SpdyStreamId stream_id, SpdyStreamId promised_stream_id, const SpdyHeaderBlock& headers) = 0;
    virtual bool OnUnknownFrame(SpdyStreamId stream_id, int wire_type) = 0;
    virtual ~BufferedSpdyFramerVisitor() = default;
};

// Member order matters to callers that use braces: {0, 9} means no flags and the value 9.
struct SpdySettingFlagsAndValue {
    uint8_t flags = 0;  // SpdySettingsFlags
    uint32_t value = 0;
};
using SpdySettingsMap = std::map<SpdySettingsId, SpdySettingFlagsAndValue>;

/// A framer that collects header blocks before it reports their frames, and makes the frames that sessions send most.
class BufferedSpdyFramer : private SpdyFramerVisitor {
public:
    BufferedSpdyFramer(SpdyMajorVersion version, bool enable_compression);

    void set_visitor(BufferedSpdyFramerVisitor* visitor);
    void set_debug_visitor(SpdyFramerDebugVisitor* visitor) { framer_.set_debug_visitor(visitor); }
    // The visitor's methods run inside this call, on the caller's stack.
    size_t ProcessInput(std::string_view bytes) { return framer_.ProcessInput(bytes); }
    SpdyMajorVersion protocol_version() const { return framer_.protocol_version(); }
    // For frames the Create methods do not cover. Do not set another visitor on it: header blocks
    // would no longer be collected here.
    SpdyFramer& framer() { return framer_; }
    /// DATA frames and those that open a header block.
    int frames_received() const { return frames_received_; }

    SpdySerializedFrame CreateRstStream(SpdyStreamId stream_id, SpdyRstStreamStatus status);
    SpdySerializedFrame CreateSettings(const SpdySettingsMap& settings);
    SpdySerializedFrame CreatePingFrame(uint64_t id, bool is_ack);
    SpdySerializedFrame CreateWindowUpdate(SpdyStreamId stream_id, uint32_t delta);
    SpdySerializedFrame CreateDataFrame(SpdyStreamId stream_id, std::string_view data, uint8_t flags);

private:
    // `type` and `stream_id` have no default because every header frame supplies them; the rest
    // may be left out by frames that lack them.
    struct BufferedFrameFields {
        SpdyFrameType type;
        SpdyStreamId stream_id;
        SpdyStreamId associated_to_stream_id = 0;
        SpdyStreamId promised_stream_id = 0;
        bool has_priority = false;
        uint8_t priority = 0;
        SpdyStreamId parent_stream_id = 0;
        bool exclusive = false;
        bool fin = false;
        bool unidirectional = false;
    };

    // Private, like the base class, so outsiders cannot report frames past the framer; it gets in
    // through the base pointer passed in set_visitor.
    void OnFramerError(SpdyFramer* framer) override;
    void OnDataFrameStart(SpdyStreamId stream_id, size_t length, bool fin) override;
    void OnDataPayload(SpdyStreamId stream_id, std::string_view data, bool fin) override;
    void OnDataPadding(SpdyStreamId stream_id, size_t length) override;
    bool OnHeaderBlockData(SpdyStreamId stream_id, std::string_view data) override;
    void OnSynStreamFrame(SpdyStreamId stream_id, SpdyStreamId associated_to_stream_id, uint8_t priority, bool fin,
                          bool unidirectional) override;
    void OnSynReplyFrame(SpdyStreamId stream_id, bool fin) override;
    void OnRstStreamFrame(SpdyStreamId stream_id, SpdyRstStreamStatus status) override;
    void OnSettingsFrameStart(bool clear_persisted) override;
    void OnSettingEntry(SpdySettingsId id, uint8_t flags, uint32_t value) override;
    void OnSettingsAckFrame() override;
    void OnSettingsFrameEnd() override;
    void OnPingFrame(uint64_t id, bool is_ack) override;
    void OnGoAwayFrame(SpdyStreamId last_accepted_stream_id, SpdyGoAwayStatus status) override;
    void OnHeadersFrame(SpdyStreamId stream_id, bool has_priority, uint8_t priority, SpdyStreamId parent_stream_id, bool exclusive,
                        bool fin, bool end_headers) override;
    void OnWindowUpdateFrame(SpdyStreamId stream_id, uint32_t delta) override;
    void OnPushPromiseFrame(SpdyStreamId stream_id, SpdyStreamId promised_stream_id, bool end_headers) override;
    void OnContinuationFrame(SpdyStreamId, bool) override {}  // its block goes on in the same buffer
    bool OnUnknownFrame(SpdyStreamId stream_id, int wire_type) override;

    // The pair around a block: the first opens it and stores the fields, the second reports them
    // once OnHeaderBlockData has parsed the headers.
    void BeginHeaderBlock(const BufferedFrameFields& fields);
    void DispatchFrame(const BufferedFrameFields& fields, const SpdyHeaderBlock& headers);

    SpdyFramer framer_;
    // Not owned, and used without a null test, so it has to outlive the last ProcessInput.
    BufferedSpdyFramerVisitor* visitor_ = nullptr;
    // Never longer than kMaxSpdyHeaderBlock. Its content stays after a block ends and is cleared
    // when the next one begins.
    std::string header_buffer_;
    bool header_buffer_valid_ = false;  // a block is being collected
    // DATA frames set this too, so it names the last stream that opened a counted frame and does
    // not prove that a block is open. That is what header_buffer_valid_ is for.
    SpdyStreamId header_stream_id_ = kNoStream;
    BufferedFrameFields frame_fields_{};  // of the frame whose block is collected
    int frames_received_ = 0;
};

}  // namespace net
