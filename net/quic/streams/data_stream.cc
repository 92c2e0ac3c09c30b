/*
 * Holds back a stream's body until its headers have been taken. Header bytes collect in
 * decompressed_headers_, OnStreamHeadersComplete marks them as whole, and MarkHeadersConsumed
 * removes what the reader took. Once they are both whole and used up, the reassembler is flushed
 * and ProcessRawData passes body bytes on to ProcessData.
 */
#include "net/quic/streams/data_stream.h"

#include "net/quic/streams/headers_session.h"
#include "net/spdy/buffered_spdy_framer.h"

namespace net {

QuicDataStream::QuicDataStream(QuicStreamId id, QuicHeadersSession* session) : QuicStreamBase(id, session), headers_session_(session) {
    mutable_reassembler().BlockUntilFlush();
}

size_t QuicDataStream::ProcessRawData(std::string_view data) {
    if (FinishedReadingHeaders()) return ProcessData(data);
    LogError("ProcessRawData called before headers have been finished");
    return 0;
}

void QuicDataStream::OnStreamHeaders(std::string_view data) {
    if (HasBodyBegun()) return;
    // Compared by subtraction so that a huge size can't overflow a sum. The check itself keeps the
    // collected headers within the limit, so the difference can't wrap.
    if (data.size() > kMaxSpdyHeaderBlock - decompressed_headers_.size())
        return CloseConnectionWithDetails(QUIC_INVALID_HEADERS_STREAM_DATA, "Headers are too large.");
    decompressed_headers_ += data;
}

void QuicDataStream::OnStreamHeadersComplete(bool fin, size_t) {
    headers_decompressed_ = true;
    // Nothing follows what has come.
    if (fin && !HasFinalReceivedOffset())
        mutable_reassembler().OnStreamFrame({id(), true, flow_controller().highest_received_byte_offset(), {}});
    // With no header bytes left there may be nothing to consume later, so the body is released
    // here instead of in MarkHeadersConsumed.
    if (decompressed_headers_.empty()) mutable_reassembler().FlushBuffered();
}

void QuicDataStream::MarkHeadersConsumed(size_t size) {
    decompressed_headers_.erase(0, size);
    if (FinishedReadingHeaders()) mutable_reassembler().FlushBuffered();
}

void QuicDataStream::AwaitOtherHeaders() {
    decompressed_headers_.clear();
    headers_decompressed_ = false;
}

size_t QuicDataStream::WriteHeaders(SpdyHeaderBlock block, bool fin, std::shared_ptr<AckNotifierDelegate> delegate) {
    const size_t size = headers_session_->WriteHeaders(id(), std::move(block), fin, priority_, std::move(delegate));
    if (fin) SetFinSent();
    return size;
}

void QuicDataStream::OnClose() {
    QuicStreamBase::OnClose();
    if (Visitor* const visitor = std::exchange(visitor_, nullptr)) visitor->OnClose(this);
}

}  // namespace net
