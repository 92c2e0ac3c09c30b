#pragma once
#include <string>
#include <string_view>

#include "net/spdy/spdy_framer.h"

// Frames and header blocks as text, for people who look into a connection, and back.
//
//     HEADERS stream=1 fin priority=3
//         :method: GET
//         cookie: a=1; b=2
//     DATA stream=1 padding=2 data=two%20words
//     SETTINGS MAX_CONCURRENT_STREAMS=100 INITIAL_WINDOW_SIZE=65535
//
// A frame is a line, its headers are indented below it. Bytes that would be in the way are written as %20.

namespace net {

/// A line for each field, with `indent` before it.
std::string TextFromHeaderBlock(const SpdyHeaderBlock& block, std::string_view indent = "");
bool ParseHeaderLine(std::string_view line, SpdyHeaderBlock* block);

/// Writes down what a framer reads. CONTINUATION frames become a part of the frame that they continue.
class FrameTextVisitor : public SpdyFramerVisitor {
public:
    explicit FrameTextVisitor(SpdyFramer* framer) : framer_(framer) { framer->set_visitor(this); }

    /// What was read since the last call. A frame is there once it is complete.
    std::string Take();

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
    bool OnGoAwayOpaqueData(std::string_view data) override { return OnOpaqueData(data); }
    bool OnRstStreamOpaqueData(std::string_view data) override { return OnOpaqueData(data); }
    void OnBlockedFrame(SpdyStreamId stream_id) override;
    void OnPushPromiseFrame(SpdyStreamId stream_id, SpdyStreamId promised_stream_id, bool end_headers) override;
    void OnContinuationFrame(SpdyStreamId, bool) override {}
    void OnAltSvcFrame(SpdyStreamId stream_id, std::string_view origin, const std::vector<AltSvcEntry>& alternatives) override;
    void OnPriorityFrame(SpdyStreamId stream_id, SpdyStreamId parent, uint8_t weight, bool exclusive) override;
    bool OnUnknownFrame(SpdyStreamId stream_id, int wire_type) override;

private:
    /// More than any block that a framer decodes; uncompressed ones could be endless.
    static constexpr size_t kMaxHeaderBlock = 1 << 21;

    void Begin(SpdyFrameType type);
    void BeginOnStream(SpdyFrameType type, SpdyStreamId stream_id);
    void AddNumber(std::string_view name, uint64_t value);
    void AddFlag(std::string_view name, bool set);
    bool OnOpaqueData(std::string_view data);
    void EndLine();
    void EndDataFrame();
    void EndData();

    SpdyFramer* framer_;
    std::string text_;
    std::string header_block_;

    // A DATA frame ends with the last of its bytes; only its length tells which that is.
    size_t data_remaining_ = 0;
    std::string data_;
    size_t padding_ = 0;
};

/// Appends the frames that a text describes. False, with the line that can't be read, when there is one.
bool FramesFromText(std::string_view text, SpdyFramer* framer, std::string* bytes, std::string* bad_line);

}  // namespace net
