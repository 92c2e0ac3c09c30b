/*
 * Hands a stream's headers, data and end to a delegate and turns its replies into stream actions.
 * OnClose, OnError and the destructor each report the end only if delegate_ is still set; the
 * first two clear it before they call.
 */
#include "net/quic/client/client_data_stream.h"

namespace net {

QuicClientDataStream::~QuicClientDataStream() {
    if (delegate_) delegate_->OnClose(connection_error());
}

void QuicClientDataStream::OnStreamHeadersComplete(bool fin, size_t frame_length) {
    QuicDataStream::OnStreamHeadersComplete(fin, frame_length);
    if (!delegate_ || HasBodyBegun()) return;
    const std::string headers = decompressed_headers();  // the delegate may do anything
    const bool is_answer = delegate_->OnHeadersAvailable(headers);
    if (read_side_closed()) return;
    // Headers that are not yet the answer are followed by others, unless fin says that nothing
    // more comes.
    if (is_answer || fin)
        MarkHeadersConsumed(decompressed_headers().size());
    else
        AwaitOtherHeaders();
}

size_t QuicClientDataStream::ProcessData(std::string_view data) {
    const bool is_wanted = delegate_ != nullptr;
    if (is_wanted && delegate_->OnDataReceived(data) == OK) return data.size();
    Reset(is_wanted ? QUIC_BAD_APPLICATION_PAYLOAD : QUIC_STREAM_CANCELLED);
    return 0;
}

// Priority 0 applies until the delegate has sent its headers, and also without a delegate.
uint32_t QuicClientDataStream::EffectivePriority() const {
    return delegate_ && delegate_->HasSendHeadersComplete() ? QuicDataStream::EffectivePriority() : 0;
}

int QuicClientDataStream::WriteStreamData(std::string_view data, bool fin, CompletionCallback callback) {
    WriteOrQueueData(data, fin);
    if (!HasBufferedData()) return OK;
    write_callback_ = std::move(callback);
    return ERR_IO_PENDING;
}

void QuicClientDataStream::OnCanWrite() {
    QuicDataStream::OnCanWrite();
    // Emptied before it runs, so the callback can start another write and store a new one.
    if (!HasBufferedData() && write_callback_) std::exchange(write_callback_, nullptr)(OK);
}

void QuicClientDataStream::OnClose() {
    if (QuicClientDataStreamDelegate* const delegate = std::exchange(delegate_, nullptr)) delegate->OnClose(connection_error());
    QuicDataStream::OnClose();
}

void QuicClientDataStream::OnError(int error) {
    if (QuicClientDataStreamDelegate* const delegate = std::exchange(delegate_, nullptr)) delegate->OnError(error);
}

}  // namespace net
