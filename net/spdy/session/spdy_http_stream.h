#pragma once
#include "net/http/http_stream.h"
#include "net/runtime/timer.h"
#include "net/spdy/session/spdy_session.h"

namespace net {

/// A request over a session: hands the transaction what its SpdyStream hears, and joins small frames to larger reads. Lives on the network
/// thread.
class SpdyHttpStream : public HttpStreamBase, SpdyStreamDelegate {
public:
    /// `direct`: to the server itself, not to a proxy that forwards it.
    SpdyHttpStream(WeakPtr<SpdySession> session, bool direct);
    ~SpdyHttpStream() override;

    int InitializeStream(const HttpRequestInfo* request, PriorityLevel priority, const BoundNetLog& net_log,
                         CompletionCallback callback) override;
    int SendRequest(const HttpRequestHeaders& headers, HttpResponseInfo* response, CompletionCallback callback) override;
    int ReadResponseHeaders(CompletionCallback callback) override;
    int ReadResponseBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    void Close(bool not_reusable) override;

    bool IsResponseBodyComplete() const override { return is_closed_ || is_response_complete_; }
    bool CanFindEndOfResponse() const override { return true; }
    bool IsConnectionReused() const override { return is_reused_; }
    void SetConnectionReused() override {}
    bool IsConnectionReusable() const override { return false; }  // the session sees to that
    bool IsSpdyHttpStream() const override { return true; }

    RequestFate FateOfRequest() const override;
    int64_t GetTotalReceivedBytes() const override;
    UploadProgress GetUploadProgress() const override;
    bool GetLoadTimingInfo(LoadTimingInfo& timing) const override;
    void GetSSLInfo(SSLInfo& info) override;
    void GetSSLCertRequestInfo(SSLCertRequestInfo&) override {}
    void Drain(std::unique_ptr<HttpStreamBase>, ResponseBodyDrainers&) override { Close(false); }  // others don't wait for the rest
    void SetPriority(PriorityLevel) override {}
    std::unique_ptr<HttpStreamBase> RenewStreamForAuth() override { return nullptr; }

private:
    void OnRequestHeadersSent() override;
    SpdyResponseHeadersStatus OnResponseHeadersUpdated(const SpdyHeaderBlock& response_headers) override;
    void OnDataReceived(std::unique_ptr<SpdyBuffer> buffer) override;
    void OnDataSent() override;
    void OnClose(int status) override;

    void TakeStream(WeakPtr<SpdyStream> stream);
    bool HasUploadData() const;
    void ReadAndSendRequestBodyData();
    void OnRequestBodyReadCompleted(int result);
    int TakeBody(IOBuffer& buffer, int length);
    void DoRequestCallback(int result);
    void ScheduleBufferedReadCallback();
    bool DoBufferedReadCallback();

    const WeakPtr<SpdySession> session_;
    const bool direct_;
    const bool is_reused_;
    const bool was_idle_before_;  // the connection, when the session began
    WeakPtr<SpdyStream> stream_;  // until it is closed

    // What remains of it then.
    bool is_closed_ = false;
    int closed_status_ = ERR_FAILED;
    int64_t closed_received_bytes_ = 0;
    std::optional<LoadTimingInfo> closed_load_timing_;

    const HttpRequestInfo* request_ = nullptr;
    bool is_request_sent_ = false;                     // or waits for its turn
    HttpResponseInfo* response_ = nullptr;             // the caller's, or the next
    std::unique_ptr<HttpResponseInfo> push_response_;  // of a push that was answered before anybody asked
    SpdyResponseHeadersStatus response_headers_status_ = RESPONSE_HEADERS_ARE_INCOMPLETE;
    SpdyReadQueue response_body_queue_;
    int64_t missing_body_size_ = 0;      // of what the server has announced; a cache changes the headers that it gets
    bool is_response_complete_ = false;  // though the server doesn't read the rest of the request

    CompletionCallback callback_;  // of whatever the caller waits for
    std::shared_ptr<IOBuffer> user_buffer_;
    int user_buffer_length_ = 0;
    bool is_buffered_read_pending_ = false;
    bool has_more_come_ = false;  // since then

    std::shared_ptr<IOBuffer> request_body_buffer_;
    int request_body_error_ = OK;
    OneShotTimer upload_patience_;  // since the response has ended

    WeakPtrMaker<SpdyHttpStream> weak_{this};
};

}  // namespace net
