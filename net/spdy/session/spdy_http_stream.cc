/*
 * Carries one HTTP request and its answer over one stream of a shared session. InitializeStream
 * claims a pushed stream or opens a new one, SendRequest sends the headers, and
 * OnRequestHeadersSent and OnDataSent then keep the body moving piece by piece. The answer arrives
 * through the stream's callbacks; a caller who has to wait leaves a function in callback_, a
 * single slot shared by headers and body. Body data gathers in response_body_queue_ until TakeBody
 * hands it out. OnClose saves what may be asked for later, since stream_ is empty from then on.
 */
#include "net/spdy/session/spdy_http_stream.h"

#include "net/base/upload_data_stream.h"
#include "net/runtime/task_runner.h"
#include "net/spdy/session/http_messages.h"

namespace net {

// One read of the body fits into the payload of one data frame.
static constexpr int kRequestBodyBufferSize = int(SpdySession::kMaxDataFramePayload);
static constexpr Duration kUploadPatience = std::chrono::seconds(10);  // with a server that has answered, for each piece
static constexpr Duration kBufferTime = std::chrono::milliseconds(1);  // for which small frames wait for others

// The session may go away before this object does, so what is asked about it later is copied now;
// FateOfRequest falls back on was_idle_before_.
SpdyHttpStream::SpdyHttpStream(WeakPtr<SpdySession> session, bool direct)
    : session_(std::move(session)),
      direct_(direct),
      is_reused_(session_ && session_->IsReused()),
      was_idle_before_(session_ && session_->WasIdleBefore()) {}

SpdyHttpStream::~SpdyHttpStream() {
    // The stream may outlive this object and must not call back into it.
    if (stream_) stream_->DetachDelegate();
}

// ---- The request

bool SpdyHttpStream::HasUploadData() const {
    const UploadDataStream* body = request_->upload_data_stream;
    // A chunked body does not know its size in advance, so it counts even when the total is 0.
    return body && (body->TotalSize() > 0 || body->IsChunked());
}

int SpdyHttpStream::InitializeStream(const HttpRequestInfo* request, PriorityLevel priority, const BoundNetLog& net_log,
                                     CompletionCallback) {
    if (!session_) return ERR_SPDY_SERVER_REFUSED_STREAM;  // another connection will take it
    // Just the pointer is kept, so the request has to outlive its use here. It is set before a
    // stream is taken because OnResponseHeadersUpdated reads it, and for a push that can happen
    // before SendRequest.
    request_ = request;
    if (request->method == "GET") {
        WeakPtr<SpdyStream> pushed;
        const int result = session_->ClaimPushedStream(request->url, pushed, net_log);
        if (pushed) TakeStream(pushed);
        // OK without a pushed stream means that there was none to claim, and a new one is opened
        // below.
        if (pushed || result != OK) return result;
    }
    WeakPtr<SpdyStream> stream;
    const int result = session_->CreateStream(SPDY_REQUEST_RESPONSE_STREAM, request->url, priority, net_log, stream);
    if (result == OK) TakeStream(stream);
    return result;
}

void SpdyHttpStream::TakeStream(WeakPtr<SpdyStream> stream) {
    // Set before the delegate, since the callbacks use stream_.
    stream_ = std::move(stream);
    stream_->SetDelegate(this);
}

int SpdyHttpStream::SendRequest(const HttpRequestHeaders& headers, HttpResponseInfo* response, CompletionCallback callback) {
    const Time now = Time::Now();
    if (push_response_) {  // perhaps all of it is here
        push_response_->request_time = now;
        *response = *push_response_;
        push_response_ = nullptr;
    }
    // For a push response_ pointed into push_response_, which is gone now, so it has to move to
    // the caller's object before anything else uses it.
    response_ = response;
    // A push may have ended already; stream_ is empty then and must not be touched below.
    if (is_closed_) return closed_status_;
    stream_->set_request_time(now);
    IPAndPort address;
    if (const int result = stream_->GetPeerAddress(address); result != OK) return result;
    response_->socket_address = HostPortPair::FromIPAndPort(address);

    if (stream_->type() != SPDY_PUSH_STREAM) {
        SpdyHeaderBlock block;
        BuildSpdyHeaderBlockFromRequest(*request_, headers, stream_->GetProtocolVersion(), direct_, block);
        // Logged before the block is moved away into the stream.
        stream_->net_log().LogEventWithParameters(NetLogEventType::HTTP_TRANSACTION_HTTP2_SEND_REQUEST_HEADERS,
                                                  [&](NetLogDetailLevel level) { return SpdyHeadersLogParameters(block, level); });
        stream_->SendRequestHeaders(std::move(block), HasUploadData() ? MORE_DATA_TO_SEND : NO_MORE_DATA_TO_SEND);
        is_request_sent_ = true;
    }
    if (response_headers_status_ == RESPONSE_HEADERS_ARE_COMPLETE) return OK;  // of a push
    callback_ = std::move(callback);
    return ERR_IO_PENDING;
}

void SpdyHttpStream::OnRequestHeadersSent() {
    // The callback may destroy this object, so the weak pointer is checked before any member is
    // used again.
    const WeakPtr<SpdyHttpStream> weak = weak_.GetWeakPtr();
    if (callback_) DoRequestCallback(OK);
    if (!weak || !HasUploadData()) return;
    request_body_buffer_ = std::make_shared<IOBuffer>(size_t(kRequestBodyBufferSize));
    ReadAndSendRequestBodyData();
}

void SpdyHttpStream::OnDataSent() {
    // The server has ended its answer but still takes the body: a piece that got through starts
    // the wait afresh.
    if (upload_patience_.IsRunning()) upload_patience_.Reset();
    ReadAndSendRequestBodyData();
}

void SpdyHttpStream::ReadAndSendRequestBodyData() {
    UploadDataStream* const body = HasUploadData() ? request_->upload_data_stream : nullptr;
    if (!body || body->IsAtEnd()) return;
    // A read that finishes at once and one that finishes later go the same way. The weak binding
    // drops a late result if this object is gone.
    const int result = body->ReadBody(request_body_buffer_, kRequestBodyBufferSize,
                                      weak_.GetWeakPtr().Bind([this](int later) { OnRequestBodyReadCompleted(later); }));
    if (result != ERR_IO_PENDING) OnRequestBodyReadCompleted(result);
}

void SpdyHttpStream::OnRequestBodyReadCompleted(int result) {
    // The stream may have closed while the read was pending.
    if (!stream_) return;
    if (result < 0) {  // such as a file that is gone
        // Stored before Cancel, because OnClose reports this error in place of the stream's own
        // status.
        request_body_error_ = result;
        return stream_->Cancel();  // OnClose tells
    }
    stream_->SendData(request_body_buffer_, result, request_->upload_data_stream->IsAtEnd() ? NO_MORE_DATA_TO_SEND : MORE_DATA_TO_SEND);
}

UploadProgress SpdyHttpStream::GetUploadProgress() const {
    if (!request_ || !HasUploadData()) return {};
    return {request_->upload_data_stream->Position(), request_->upload_data_stream->TotalSize()};
}

// ---- The response

int SpdyHttpStream::ReadResponseHeaders(CompletionCallback callback) {
    if (is_closed_) return closed_status_;
    if (response_headers_status_ == RESPONSE_HEADERS_ARE_COMPLETE) return OK;
    // One slot serves all waiting, so a second wait may not start before the first has been
    // answered.
    Check(!callback_, "!callback_");
    callback_ = std::move(callback);
    return ERR_IO_PENDING;
}

SpdyResponseHeadersStatus SpdyHttpStream::OnResponseHeadersUpdated(const SpdyHeaderBlock& response_headers) {
    if (!response_) {
        push_response_ = std::make_unique<HttpResponseInfo>();
        response_ = push_response_.get();
    }
    if (!BuildResponseFromSpdyHeaders(response_headers, stream_->GetProtocolVersion(), *response_)) return RESPONSE_HEADERS_ARE_INCOMPLETE;
    response_headers_status_ = RESPONSE_HEADERS_ARE_COMPLETE;
    // Counts down in OnDataReceived. If 10 bytes are promised and 7 come, 3 remain and TakeBody
    // reports a mismatch; zero or less passes.
    missing_body_size_ = response_->headers->BodyLength(request_->method);
    response_->request_time = stream_->request_time();
    response_->response_time = stream_->response_time();
    const NextProtocol negotiated = session_->GetNegotiatedProtocol();
    response_->protocol_negotiated = negotiated != kProtocolUnknown;
    response_->negotiated_protocol = NextProtocolName(negotiated);
    response_->connection_kind = ConnectionKindFromProtocol(session_->protocol());
    response_->vary_data.ComputeDigest(*request_, *response_->headers);
    // Comes last, since the callback may destroy this object; no member is used after it.
    if (callback_) DoRequestCallback(OK);
    return RESPONSE_HEADERS_ARE_COMPLETE;
}

int SpdyHttpStream::ReadResponseBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (!response_body_queue_.IsEmpty() || IsResponseBodyComplete()) return TakeBody(*buffer, length);
    Check(!callback_ && !user_buffer_, "!callback_ && !user_buffer_");
    callback_ = std::move(callback);
    user_buffer_ = std::move(buffer);
    user_buffer_length_ = length;
    return ERR_IO_PENDING;
}

/// What has come; then how it has ended, where an end before the promised length is none.
int SpdyHttpStream::TakeBody(IOBuffer& buffer, int length) {
    if (!response_body_queue_.IsEmpty()) return int(response_body_queue_.Dequeue(buffer.data(), size_t(length)));
    // Once is_response_complete_ is set the answer counts as whole, and a later failure of the
    // stream no longer matters to the reader.
    if (!is_response_complete_ && closed_status_ != OK) return closed_status_;
    return missing_body_size_ > 0 ? ERR_CONTENT_LENGTH_MISMATCH : OK;
}

void SpdyHttpStream::OnDataReceived(std::unique_ptr<SpdyBuffer> buffer) {
    if (!buffer) {  // OnClose follows when the request is sent, too, if the server still reads it
        // If no piece of the upload gets through for the whole wait, the answer is declared
        // complete and a waiting reader gets the rest. OnClose stops the timer.
        upload_patience_.Start(kUploadPatience, [this] {
            is_response_complete_ = true;
            DoBufferedReadCallback();
        });
        return;
    }
    // Measured before the buffer is moved into the queue.
    missing_body_size_ -= int64_t(buffer->GetRemainingSize());
    response_body_queue_.Enqueue(std::move(buffer));
    if (user_buffer_) ScheduleBufferedReadCallback();
}

void SpdyHttpStream::ScheduleBufferedReadCallback() {
    // The first frame posts the task; another one before it runs just sets has_more_come_. Say a
    // reader wants 100 bytes and two frames of 30 come within the first millisecond: the task
    // finds 60, fewer than 100, but more has come, so it waits again. If the next millisecond
    // brings nothing, the reader gets the 60.
    has_more_come_ = is_buffered_read_pending_;
    if (std::exchange(is_buffered_read_pending_, true)) return;
    GetCurrentThreadTaskRunner()->PostDelayedTask(weak_.GetWeakPtr().Bind([this] { DoBufferedReadCallback(); }), kBufferTime);
}

/// Whether the caller got what he waits for.
bool SpdyHttpStream::DoBufferedReadCallback() {
    // Cleared first, or ScheduleBufferedReadCallback below would take a task for pending and post
    // none, leaving the reader waiting.
    is_buffered_read_pending_ = false;
    // The reader may have been served before the posted task runs. After a failure OnClose answers
    // him itself.
    if (!user_buffer_ || (is_closed_ && closed_status_ != OK)) return false;
    if (has_more_come_ && !IsResponseBodyComplete() && response_body_queue_.GetTotalSize() < size_t(user_buffer_length_)) {
        ScheduleBufferedReadCallback();
        return false;
    }
    // Taken out first, because the callback may start the next read, which requires user_buffer_
    // to be empty.
    const std::shared_ptr<IOBuffer> buffer = std::move(user_buffer_);
    DoRequestCallback(TakeBody(*buffer, user_buffer_length_));
    return true;
}

// Empties the slot before the call, so the callback may itself wait for something new.
void SpdyHttpStream::DoRequestCallback(int result) { std::exchange(callback_, nullptr)(result); }

// ---- The end

void SpdyHttpStream::Close(bool) {
    // Cleared before Cancel, so that OnClose finds nobody to tell.
    callback_ = nullptr;
    if (stream_) stream_->Cancel();
}

void SpdyHttpStream::OnClose(int status) {
    is_closed_ = true;
    upload_patience_.Stop();
    const bool has_no_answer = stream_->type() == SPDY_PUSH_STREAM && response_headers_status_ == RESPONSE_HEADERS_ARE_INCOMPLETE;
    if (has_no_answer && status == ERR_SPDY_PROTOCOL_ERROR) status = ERR_SPDY_SERVER_REFUSED_STREAM;  // a request of its own may have one
    closed_status_ = request_body_error_ != OK ? request_body_error_ : status;
    // Bytes and timing are copied while the stream is still there, for the getters below.
    closed_received_bytes_ = stream_->raw_received_bytes();
    if (LoadTimingInfo timing; stream_->GetLoadTimingInfo(timing)) closed_load_timing_ = timing;
    stream_ = {};
    // After a good end a waiting reader gets the remaining data. His callback may have destroyed
    // this object, hence the immediate return.
    if (closed_status_ == OK && DoBufferedReadCallback()) return;
    user_buffer_ = nullptr;
    if (callback_) DoRequestCallback(closed_status_);
}

RequestFate SpdyHttpStream::FateOfRequest() const {
    // A request that was sent may have been acted on, unless the server refused the stream. A
    // claimed push sends nothing, so it does not count as sent.
    if (is_request_sent_ && closed_status_ != ERR_SPDY_SERVER_REFUSED_STREAM) return RequestFate::kUnknown;
    const bool has_waited = session_ ? session_->HasOnlyKeptWaiting() : was_idle_before_;
    return has_waited ? RequestFate::kWaited : RequestFate::kUntouched;
}

int64_t SpdyHttpStream::GetTotalReceivedBytes() const { return stream_ ? stream_->raw_received_bytes() : closed_received_bytes_; }

bool SpdyHttpStream::GetLoadTimingInfo(LoadTimingInfo& timing) const {
    if (stream_) return stream_->GetLoadTimingInfo(timing);
    if (closed_load_timing_) timing = *closed_load_timing_;
    return closed_load_timing_.has_value();
}

void SpdyHttpStream::GetSSLInfo(SSLInfo& info) {
    if (session_) session_->GetSSLInfo(info);
}

}  // namespace net
