/*
 * Turns header blocks into HEADERS frames on one shared stream, and the frames that arrive back
 * into calls on the session. Received bytes go through framer_ to FrameVisitor, which passes on
 * what belongs to a HEADERS frame and refuses other kinds by closing the connection. The start of
 * a frame sets the stream id and fin that the pieces of the block after it rely on; an empty piece
 * ends the block and clears them.
 */
#include "net/quic/streams/headers_stream.h"

#include "net/quic/streams/headers_session.h"

namespace net {

class QuicHeadersStream::FrameVisitor : public SpdyFramerVisitor, public SpdyFramerDebugVisitor {
public:
    explicit FrameVisitor(QuicHeadersStream* stream) : stream_(stream) {}

    void OnFramerError(SpdyFramer* framer) override {
        Refuse("SPDY framing error: " + std::string(SpdyFramer::ErrorCodeToString(framer->error_code())));
    }
    void OnDataFrameStart(SpdyStreamId, size_t, bool) override { Refuse("SPDY DATA frame received."); }
    void OnDataPayload(SpdyStreamId, std::string_view data, bool fin) override {
        if (!data.empty() || !fin) Refuse("SPDY DATA frame received.");  // HEADERS may end a stream, too
    }
    void OnDataPadding(SpdyStreamId, size_t) override { Refuse("SPDY frame padding received."); }
    // Once the connection is closed, the rest of the input is no longer handed to the session.
    bool OnHeaderBlockData(SpdyStreamId, std::string_view data) override {
        if (!IsConnected()) return false;
        stream_->OnHeaderBlockData(data);
        return true;
    }
    void OnSynStreamFrame(SpdyStreamId, SpdyStreamId, uint8_t, bool, bool) override { Refuse("SPDY SYN_STREAM frame received."); }
    void OnSynReplyFrame(SpdyStreamId, bool) override { Refuse("SPDY SYN_REPLY frame received."); }
    void OnRstStreamFrame(SpdyStreamId, SpdyRstStreamStatus) override { Refuse("SPDY RST_STREAM frame received."); }
    void OnSettingEntry(SpdySettingsId, uint8_t, uint32_t) override { RefuseSettings(); }
    void OnSettingsAckFrame() override { RefuseSettings(); }
    // A SETTINGS frame without entries has nothing else to report, so its end is refused as well.
    void OnSettingsFrameEnd() override { RefuseSettings(); }
    void OnPingFrame(uint64_t, bool) override { Refuse("SPDY PING frame received."); }
    void OnGoAwayFrame(SpdyStreamId, SpdyGoAwayStatus) override { Refuse("SPDY GOAWAY frame received."); }
    void OnHeadersFrame(SpdyStreamId stream_id, bool has_priority, uint8_t priority, SpdyStreamId, bool, bool fin, bool) override {
        if (IsConnected()) stream_->OnHeadersFrame(stream_id, has_priority, priority, fin);
    }
    void OnWindowUpdateFrame(SpdyStreamId, uint32_t) override { Refuse("SPDY WINDOW_UPDATE frame received."); }
    void OnPushPromiseFrame(SpdyStreamId, SpdyStreamId, bool) override { Refuse("SPDY PUSH_PROMISE frame received."); }
    // Accepted, because it continues a block that a HEADERS frame began.
    void OnContinuationFrame(SpdyStreamId, bool) override {}
    bool OnUnknownFrame(SpdyStreamId, int) override {
        Refuse("Unknown frame type received.");
        return false;
    }

    void OnSendCompressedFrame(SpdyStreamId, SpdyFrameType, size_t, size_t) override {}
    void OnReceiveCompressedFrame(SpdyStreamId, SpdyFrameType, size_t frame_length) override {
        // Added up rather than assigned, so that a block reported as frames of 100 and 40 bytes
        // counts as 140.
        if (IsConnected()) stream_->frame_length_ += frame_length;
    }

private:
    bool IsConnected() const { return stream_->session()->connection().connected(); }
    // The check keeps later callbacks from the same input from closing a connection that is
    // already closed.
    void Refuse(const std::string& why) {
        if (IsConnected()) stream_->CloseConnectionWithDetails(QUIC_INVALID_HEADERS_STREAM_DATA, why);
    }
    void RefuseSettings() { Refuse("SPDY SETTINGS frame received."); }

    QuicHeadersStream* const stream_;
};

QuicHeadersStream::QuicHeadersStream(QuicHeadersSession* session)
    : QuicStreamBase(kHeadersStreamId, session), headers_session_(session), visitor_(std::make_unique<FrameVisitor>(this)) {
    framer_.set_visitor(visitor_.get());
    // The same object also listens as the debug visitor, since that is where the compressed
    // lengths are reported.
    framer_.set_debug_visitor(visitor_.get());
    // Headers are charged to this stream's own window alone, so they can still be sent when bodies
    // have used up the connection's credit.
    LeaveConnectionFlowControl();
}

// Defined here because destroying visitor_ needs the complete FrameVisitor, which the header only
// declares.
QuicHeadersStream::~QuicHeadersStream() = default;

size_t QuicHeadersStream::WriteHeaders(QuicStreamId stream_id, SpdyHeaderBlock block, bool fin, uint32_t priority,
                                       std::shared_ptr<AckNotifierDelegate> delegate) {
    SpdyHeadersRecord record;
    record.stream_id = stream_id;
    record.header_block = std::move(block);
    record.fin = fin;
    // The receiving end tells requests from responses by this flag, see OnHeadersFrame.
    if (session()->connection().perspective() == Perspective::kClient) {
        record.has_priority = true;
        record.priority = uint8_t(priority);
    }
    const SpdySerializedFrame frame = framer_.SerializeHeaders(record);
    if (frame.empty())
        CloseConnection(QUIC_INTERNAL_ERROR);  // the peer would miss a part of the compressed headers
    else
        WriteOrQueueData(frame.bytes(), false, std::move(delegate));
    // This is the size of the whole frame, even if some of it is still queued, and 0 if it
    // couldn't be serialized.
    return frame.size();
}

/// Requests come with a priority, responses without.
void QuicHeadersStream::OnHeadersFrame(QuicStreamId stream_id, bool has_priority, uint8_t priority, bool fin) {
    const bool is_client = session()->connection().perspective() == Perspective::kClient;
    // Equal values are the wrong ones: a client (true) that gets a priority (true), or a server
    // (false) that gets none (false).
    if (has_priority == is_client)
        return CloseConnectionWithDetails(QUIC_INVALID_HEADERS_STREAM_DATA, is_client ? "SPDY SYN_STREAM frame received at the client"
                                                                                      : "SPDY SYN_REPLY frame received at the server");
    stream_id_ = stream_id;
    fin_ = fin;
    // For a stream that the peer is just opening, this call is the one that makes it, so it has
    // its priority before any headers.
    if (has_priority) headers_session_->OnStreamHeadersPriority(stream_id, priority);
}

// The arguments of the final call reset the fields before the session runs, so the next block
// starts from id 0, no fin and length 0.
void QuicHeadersStream::OnHeaderBlockData(std::string_view data) {
    if (!data.empty()) return headers_session_->OnStreamHeaders(stream_id_, data);
    headers_session_->OnStreamHeadersComplete(std::exchange(stream_id_, 0), std::exchange(fin_, false), std::exchange(frame_length_, 0));
}

}  // namespace net
