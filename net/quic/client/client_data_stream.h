#pragma once
#include "net/base/log/net_log.h"
#include "net/base/net_errors.h"
#include "net/quic/streams/data_stream.h"

namespace net {

/// Whoever sends the request and reads the response. It is told of the end once, by one of the last two, and may be gone afterwards.
class QuicClientDataStreamDelegate {
public:
    virtual ~QuicClientDataStreamDelegate() = default;
    virtual bool OnHeadersAvailable(std::string_view data) = 0;  // all of them; false: the answer's own are still to come
    virtual int OnDataReceived(std::string_view data) = 0;       // OK, or the stream is reset; MarkDataUsed follows
    virtual void OnClose(QuicErrorCode connection_error) = 0;
    virtual void OnError(int error) = 0;
    virtual bool HasSendHeadersComplete() const = 0;
};

/// A stream that this client has opened.
class QuicClientDataStream : public QuicDataStream {
public:
    QuicClientDataStream(QuicStreamId id, QuicHeadersSession* session, BoundNetLog net_log)
        : QuicDataStream(id, session), net_log_(std::move(net_log)) {}
    ~QuicClientDataStream() override;

    void set_delegate(QuicClientDataStreamDelegate* delegate) { delegate_ = delegate; }
    /// OK, or ERR_IO_PENDING while some of it waits, and then the callback tells.
    int WriteStreamData(std::string_view data, bool fin, CompletionCallback callback);
    void OnError(int error);  // the session ends with it
    /// Only now may the server send more: what nobody reads must not pile up.
    void MarkDataUsed(size_t size) {
        if (!read_side_closed()) AddBytesConsumed(size);
    }
    const BoundNetLog& net_log() const { return net_log_; }

    void OnStreamHeadersComplete(bool fin, size_t frame_length) override;
    size_t ProcessData(std::string_view data) override;
    void OnBytesTaken(uint64_t) override {}
    uint32_t EffectivePriority() const override;  // headers first
    void OnCanWrite() override;
    void OnClose() override;

private:
    const BoundNetLog net_log_;
    QuicClientDataStreamDelegate* delegate_ = nullptr;
    CompletionCallback write_callback_;
};

}  // namespace net
