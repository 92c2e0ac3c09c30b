/*
 * Reserves id 3 for the stream that carries headers, and passes each part of a received header
 * block to the data stream it names.
 */
#include "net/quic/streams/headers_session.h"

namespace net {

void QuicHeadersSession::Initialize() {
    QuicSession::Initialize();
    // Both ends count id 3 as used: a client's own streams then start at 5, and a server that sees
    // 5 first doesn't note 3 as passed over.
    if (connection().perspective() == Perspective::kClient)
        GetNextStreamId();  // 3
    else
        set_largest_peer_created_stream_id(kHeadersStreamId);
    headers_stream_ = std::make_unique<QuicHeadersStream>(this);
    AddStaticStream(headers_stream_.get());
}

void QuicHeadersSession::OnStreamHeaders(QuicStreamId id, std::string_view data) {
    if (QuicDataStream* const stream = FindDataStream(id)) stream->OnStreamHeaders(data);
}

void QuicHeadersSession::OnStreamHeadersPriority(QuicStreamId id, uint32_t priority) {
    if (QuicDataStream* const stream = FindDataStream(id)) stream->set_priority(priority);
}

void QuicHeadersSession::OnStreamHeadersComplete(QuicStreamId id, bool fin, size_t frame_length) {
    if (QuicDataStream* const stream = FindDataStream(id)) stream->OnStreamHeadersComplete(fin, frame_length);
}

}  // namespace net
