#pragma once
#include "net/http/http_stream.h"
#include "net/quic/client/client_session.h"
#include "net/spdy/spdy_buffer.h"

namespace net {

/// A request over a QUIC session. The body is sent piece by piece, while the response may already arrive. Lives on the network thread.
class QuicHttpStream : public HttpStreamBase, QuicClientSessionObserver, QuicClientDataStreamDelegate {
public:
    explicit QuicHttpStream(WeakPtr<QuicHttpClientSession> session);
    ~QuicHttpStream() override;

    int InitializeStream(const HttpRequestInfo* request, PriorityLevel priority, const BoundNetLog& net_log,
                         CompletionCallback callback) override;
    int SendRequest(const HttpRequestHeaders& headers, HttpResponseInfo* response, CompletionCallback callback) override;
    int ReadResponseHeaders(CompletionCallback callback) override;
    int ReadResponseBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    void Close(bool not_reusable) override;

    bool IsResponseBodyComplete() const override { return is_request_sent_ && !stream_; }
    bool CanFindEndOfResponse() const override { return true; }
    bool IsConnectionReused() const override { return stream_ && stream_->id() > kCryptoStreamId; }
    void SetConnectionReused() override {}
    bool IsConnectionReusable() const override { return false; }  // the session sees to that
    bool IsSpdyHttpStream() const override { return false; }

    RequestFate FateOfRequest() const override { return are_headers_sent_ ? RequestFate::kUnknown : RequestFate::kUntouched; }
    int64_t GetTotalReceivedBytes() const override { return stream_ ? int64_t(stream_->stream_bytes_read()) : closed_received_bytes_; }
    UploadProgress GetUploadProgress() const override;
    bool GetLoadTimingInfo(LoadTimingInfo&) const override { return true; }
    void GetSSLInfo(SSLInfo& info) override;
    void GetSSLCertRequestInfo(SSLCertRequestInfo&) override;
    void Drain(std::unique_ptr<HttpStreamBase>, ResponseBodyDrainers&) override { Close(false); }  // others don't wait for the rest
    void SetPriority(PriorityLevel priority) override { priority_ = priority; }
    std::unique_ptr<HttpStreamBase> RenewStreamForAuth() override { return nullptr; }

private:
    // From the session.
    void OnCryptoHandshakeConfirmed() override { was_handshake_confirmed_ = true; }
    void OnSessionClosed(int) override { session_ = {}; }  // after its streams

    // From the stream.
    bool OnHeadersAvailable(std::string_view data) override;
    int OnDataReceived(std::string_view data) override;
    void OnClose(QuicErrorCode connection_error) override;
    void OnError(int error) override;
    bool HasSendHeadersComplete() const override { return are_headers_sent_; }

    void TakeStream();
    /// Nobody can tell more than that before the server has proved who it is.
    int ErrorOf(int error) const { return was_handshake_confirmed_ ? error : int(ERR_QUIC_HANDSHAKE_FAILED); }
    bool HasUpload() const { return request_body_ != nullptr; }
    int WriteHeaders(SpdyHeaderBlock block);
    int SendBody();
    int WriteBodyPiece(int size);
    void OnBodyProgress(int result);
    bool ProcessResponseHeaders(std::string_view data);
    int TakeBody(IOBuffer& buffer, int length);
    void GiveUp(int error);
    void ForgetStream(int status);

    WeakPtr<QuicHttpClientSession> session_;
    bool was_handshake_confirmed_;
    QuicSessionStreamRequest stream_request_;
    QuicClientDataStream* stream_ = nullptr;  // the session's, until it is closed
    int64_t closed_received_bytes_ = 0;
    int response_status_ = OK;  // what reads give once the stream is closed
    bool has_given_up_ = false;

    const HttpRequestInfo* request_ = nullptr;
    UploadDataStream* request_body_ = nullptr;
    Time request_time_;
    PriorityLevel priority_ = IDLE;
    BoundNetLog net_log_;
    bool are_headers_sent_ = false, is_request_sent_ = false;
    std::shared_ptr<IOBuffer> request_body_buffer_;

    HttpResponseInfo* response_ = nullptr;
    bool are_response_headers_received_ = false;
    SpdyReadQueue response_body_;  // that nobody has read yet

    // Sending and reading go on side by side.
    CompletionCallback send_callback_;  // also while it waits for a stream
    CompletionCallback read_callback_;
    std::shared_ptr<IOBuffer> user_buffer_;
    int user_buffer_length_ = 0;
    WeakPtrMaker<QuicHttpStream> weak_{this};
};

}  // namespace net
