#pragma once
#include "net/quic/streams/data_stream.h"
#include "net/quic/streams/headers_stream.h"
#include "net/quic/streams/quic_session.h"

namespace net {

/// A session for HTTP: its streams' headers travel on one of their own. All streams that subclasses make are QuicDataStreams.
class QuicHeadersSession : public QuicSession {
public:
    using QuicSession::QuicSession;
    void Initialize() override;

    /// Gives the number of bytes on the headers' stream.
    size_t WriteHeaders(QuicStreamId id, SpdyHeaderBlock block, bool fin, uint32_t priority,
                        std::shared_ptr<AckNotifierDelegate> delegate = nullptr) {
        return headers_stream_->WriteHeaders(id, std::move(block), fin, priority, std::move(delegate));
    }

    // From the headers' stream. What belongs to a closed stream is dropped.
    virtual void OnStreamHeaders(QuicStreamId id, std::string_view data);
    virtual void OnStreamHeadersPriority(QuicStreamId id, uint32_t priority);
    virtual void OnStreamHeadersComplete(QuicStreamId id, bool fin, size_t frame_length);

    const QuicHeadersStream* headers_stream() const { return headers_stream_.get(); }

private:
    QuicDataStream* FindDataStream(QuicStreamId id) { return static_cast<QuicDataStream*>(GetDynamicStream(id)); }

    std::unique_ptr<QuicHeadersStream> headers_stream_;
};

}  // namespace net
