#pragma once
#include "net/quic/streams/quic_stream_base.h"
#include "net/spdy/spdy_framer.h"

namespace net {

class QuicHeadersSession;

/// Carries the headers of all requests and responses, as HTTP/2 HEADERS frames that name the streams to which they belong. Any other frame
/// ends the connection.
class QuicHeadersStream : public QuicStreamBase {
public:
    explicit QuicHeadersStream(QuicHeadersSession* session);
    ~QuicHeadersStream() override;

    /// Gives the number of bytes on this stream.
    size_t WriteHeaders(QuicStreamId stream_id, SpdyHeaderBlock block, bool fin, uint32_t priority,
                        std::shared_ptr<AckNotifierDelegate> delegate);

    size_t ProcessRawData(std::string_view data) override { return framer_.ProcessInput(data); }
    uint32_t EffectivePriority() const override { return 0; }

private:
    class FrameVisitor;
    void OnHeadersFrame(QuicStreamId stream_id, bool has_priority, uint8_t priority, bool fin);
    void OnHeaderBlockData(std::string_view data);

    QuicHeadersSession* const headers_session_;
    // Of the block that is being received.
    QuicStreamId stream_id_ = 0;
    bool fin_ = false;
    size_t frame_length_ = 0;  // compressed

    SpdyFramer framer_{HTTP2};
    const std::unique_ptr<FrameVisitor> visitor_;
};

}  // namespace net
