/*
 * Carries one HTTP request and its answer over a stream of a QUIC session that other requests
 * share. The caller asks for a stream with InitializeStream, sends with SendRequest, then reads;
 * what can't be done at once returns ERR_IO_PENDING and ends in a callback, one kept for sending
 * and one for reading. The stream pushes headers and body in, and body that nobody has asked for
 * yet waits in response_body_. However the stream ends, stream_ becomes null and response_status_
 * tells later reads why. Callbacks may destroy the object.
 */
#include "net/quic/client/quic_http_stream.h"

#include "net/base/hosts_and_ports.h"
#include "net/base/upload_data_stream.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/spdy/session/http_messages.h"

namespace net {

constexpr int kBodyPieceSize = 10 * 1452;                // ten packets
constexpr SpdyMajorVersion kHeaderBlockVersion = HTTP2;  // in all versions of QUIC

static const HistogramSite kSecureResourceSecureSession = HistogramSite::Boolean("Net.QuicSession.SecureResourceSecureSession");
static const HistogramSite kCookieSentToAccounts = HistogramSite::Boolean("Net.QuicSession.CookieSentToAccountsOverChannelId");

// The session must still be alive here. It is asked through the member, which is declared and so
// set first, as the parameter has been moved from.
QuicHttpStream::QuicHttpStream(WeakPtr<QuicHttpClientSession> session)
    : session_(std::move(session)), was_handshake_confirmed_(session_->IsCryptoHandshakeConfirmed()) {
    session_->AddObserver(this);
}

QuicHttpStream::~QuicHttpStream() {
    // Detaches the stream and cancels a request for one, so that neither calls back into a dead
    // object.
    Close(false);
    if (session_) session_->RemoveObserver(this);
}

// ---- The request

int QuicHttpStream::InitializeStream(const HttpRequestInfo* request, PriorityLevel priority, const BoundNetLog& net_log,
                                     CompletionCallback callback) {
    if (!session_) return ERR_SPDY_SERVER_REFUSED_STREAM;  // another connection will take it
    net_log.LogEventWithParameters(NetLogEventType::HTTP_STREAM_REQUEST_BOUND_TO_QUIC_SESSION,
                                   session_->net_log().source().MakeParametersCallback());
    if (request->url.HasScheme("https") || request->url.HasScheme("wss")) {
        SSLInfo info;
        const bool is_secure = session_->GetSSLInfo(info) && info.is_valid();
        kSecureResourceSecureSession.Add(is_secure);
        if (!is_secure) return ERR_REQUEST_FOR_SECURE_RESOURCE_OVER_INSECURE_QUIC;
    }
    net_log_ = net_log;
    request_ = request;
    request_time_ = Time::Now();
    priority_ = priority;
    // A stream granted at once leaves the callback unused, and only then may it be null. When the
    // stream comes later, the delegate is set and send_callback_ emptied first, since the callback
    // may go straight on to SendRequest, which can fill it again.
    const int result = stream_request_.StartRequest(session_, &stream_, weak_.GetWeakPtr().Bind([this](int later) {
        if (later == OK) TakeStream();
        std::exchange(send_callback_, nullptr)(later == OK ? int(OK) : ErrorOf(later));
    }));
    if (result == ERR_IO_PENDING) send_callback_ = std::move(callback);
    if (result == OK) TakeStream();
    return result == OK || result == ERR_IO_PENDING ? result : ErrorOf(result);
}

void QuicHttpStream::TakeStream() { stream_->set_delegate(this); }

int QuicHttpStream::SendRequest(const HttpRequestHeaders& headers, HttpResponseInfo* response, CompletionCallback callback) {
    Check(!response_ && response && callback, "!response_ && response && callback");
    if (session_ && session_->IsAccountsServer(HostPortPairOfURL(request_->url)) && headers.HasHeader("Cookie")) {
        SSLInfo info;
        session_->GetSSLInfo(info);
        kCookieSentToAccounts.Add(info.channel_id_sent);
    }
    // The stream can be lost before anything of the request has gone out. The refusal then lets it
    // be sent elsewhere, unless this end gave up itself, as when headers came before the request.
    if (!stream_) return has_given_up_ ? response_status_ : int(ERR_SPDY_SERVER_REFUSED_STREAM);
    stream_->set_priority(SpdyPriorityFromPriorityLevel(priority_));
    request_body_ = request_->upload_data_stream;
    response_ = response;
    SpdyHeaderBlock block;
    BuildSpdyHeaderBlockFromRequest(*request_, headers, kHeaderBlockVersion, true, block);
    int result = WriteHeaders(std::move(block));
    if (result == OK && HasUpload()) {
        request_body_buffer_ = std::make_shared<IOBuffer>(size_t(kBodyPieceSize));
        result = SendBody();
    }
    if (!HasUpload()) is_request_sent_ = result == OK;
    // Kept only now, so a stream that closes during the writes above finds no callback and the
    // returned value alone tells the caller.
    if (result == ERR_IO_PENDING) send_callback_ = std::move(callback);
    return result;
}

int QuicHttpStream::WriteHeaders(SpdyHeaderBlock block) {
    const auto describe = [&](NetLogDetailLevel level) {
        DictValue values = SpdyHeadersLogParameters(block, level);
        values.Set("quic_priority", int32_t(priority_));
        values.Set("quic_stream_id", int32_t(stream_->id()));
        return values;
    };
    // Both log calls read the block by reference and so must come before it is moved away.
    net_log_.LogEventWithParameters(NetLogEventType::HTTP_TRANSACTION_QUIC_SEND_REQUEST_HEADERS, describe);
    stream_->net_log().LogEventWithParameters(NetLogEventType::QUIC_HTTP_STREAM_SEND_REQUEST_HEADERS, describe);
    stream_->WriteHeaders(std::move(block), !HasUpload());
    are_headers_sent_ = true;
    return stream_ ? int(OK) : response_status_;
}

/// Until something has to wait.
int QuicHttpStream::SendBody() {
    // Each round reads at most 14520 bytes and writes them, going on only while both succeed at
    // once. Whatever has to wait returns ERR_IO_PENDING and comes back through OnBodyProgress. A
    // body already at its end counts as a read of 0 bytes, which sends the bare fin.
    for (;;) {
        int result = request_body_->IsAtEnd()
                         ? 0
                         : request_body_->ReadBody(request_body_buffer_, kBodyPieceSize, weak_.GetWeakPtr().Bind([this](int later) {
                               OnBodyProgress(later < 0 ? later : WriteBodyPiece(later));
                           }));
        if (result >= 0) result = WriteBodyPiece(result);
        if (result != OK || is_request_sent_) return result;
    }
}

int QuicHttpStream::WriteBodyPiece(int size) {
    // The stream may have gone while the body was being read. ForgetStream or Close has emptied
    // send_callback_ by then, so this error reaches nobody.
    if (!stream_) return ERR_UNEXPECTED;
    // Asked after the read, so the last piece carries the fin itself: 20000 bytes read in full
    // pieces go out as 14520 without it and 5480 with it.
    const bool fin = request_body_->IsAtEnd();
    is_request_sent_ = fin || size == 0;
    if (size == 0 && !fin) return OK;
    return stream_->WriteStreamData({request_body_buffer_->data(), size_t(size)}, fin,
                                    weak_.GetWeakPtr().Bind([this](int later) { OnBodyProgress(later); }));
}

/// A piece has been read and written, at last.
void QuicHttpStream::OnBodyProgress(int result) {
    if (result == OK && !is_request_sent_) result = SendBody();
    if (result == ERR_IO_PENDING) return;
    if (result < 0 && stream_) GiveUp(result);
    if (send_callback_) std::exchange(send_callback_, nullptr)(result);
}

UploadProgress QuicHttpStream::GetUploadProgress() const {
    if (!HasUpload()) return {};
    return {request_body_->Position(), request_body_->TotalSize()};
}

// ---- The response

bool QuicHttpStream::OnHeadersAvailable(std::string_view data) {
    if (!ProcessResponseHeaders(data)) {
        GiveUp(ERR_QUIC_PROTOCOL_ERROR);
        return true;
    }
    if (!are_response_headers_received_) return false;
    // A read_callback_ without user_buffer_ waits for headers, one with it for body. If nobody
    // waits for headers, an upload still under way gets its OK now, so that its caller can turn to
    // reading; the remaining pieces go on without it.
    CompletionCallback& waiting = read_callback_ && !user_buffer_ ? read_callback_ : send_callback_;  // the server may answer early
    if (waiting) std::exchange(waiting, nullptr)(OK);
    return true;
}

bool QuicHttpStream::ProcessResponseHeaders(std::string_view data) {
    SpdyHeaderBlock block;
    // Fails on headers that come before SendRequest, when there is no response to fill, and on a
    // block with bytes left over.
    if (!response_ || SpdyFramer(kHeaderBlockVersion).ParseHeaderBlockInBuffer(data, &block) != data.size()) return false;
    stream_->net_log().LogEventWithParameters(NetLogEventType::QUIC_HTTP_STREAM_READ_RESPONSE_HEADERS,
                                              [&](NetLogDetailLevel level) { return SpdyHeadersLogParameters(block, level); });
    if (!BuildResponseFromSpdyHeaders(block, kHeaderBlockVersion, *response_)) return false;
    const int code = response_->headers->response_code();
    // After a 103, say, the flag below stays unset: ReadResponseHeaders keeps waiting and
    // OnHeadersAvailable returns false.
    if (code >= 100 && code < 200) return true;  // the answer is still to come
    response_->socket_address = HostPortPair::FromIPAndPort(session_->connection().peer_address());
    response_->connection_kind = ConnectionKind::kQUIC1SPDY3;
    response_->vary_data.ComputeDigest(*request_, *response_->headers);
    response_->protocol_negotiated = true;
    response_->negotiated_protocol = NextProtocolName(kProtocolQUIC1SPDY3);
    response_->response_time = Time::Now();
    response_->request_time = request_time_;
    are_response_headers_received_ = true;
    return true;
}

int QuicHttpStream::ReadResponseHeaders(CompletionCallback callback) {
    Check(callback != nullptr, "!callback.is_null()");
    if (are_response_headers_received_) return OK;
    if (!stream_) return response_status_;
    Check(!read_callback_, "callback_.is_null()");
    read_callback_ = std::move(callback);
    return ERR_IO_PENDING;
}

int QuicHttpStream::OnDataReceived(std::string_view data) {
    if (!data.empty()) response_body_.Enqueue(std::make_unique<SpdyBuffer>(data));
    // New data goes through the queue, so a reader with room for 1000 bytes takes 1000 of 1452 and
    // leaves 452 for the next read. The buffer is cleared before the callback, which may read
    // again.
    if (const auto buffer = std::exchange(user_buffer_, nullptr)) {
        const int size = TakeBody(*buffer, user_buffer_length_);
        if (read_callback_) std::exchange(read_callback_, nullptr)(size);
    }
    return OK;
}

int QuicHttpStream::TakeBody(IOBuffer& buffer, int length) {
    const size_t size = response_body_.Dequeue(buffer.data(), size_t(length));
    // Only what the reader has taken counts as used, so a slow reader holds the server back.
    if (stream_) stream_->MarkDataUsed(size);
    return int(size);
}

int QuicHttpStream::ReadResponseBody(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    Check(buffer && length > 0 && callback, "buf && buf_len && !callback.is_null()");
    // The queue comes before the status, so bytes that arrived ahead of a failure are still read.
    // After a clean close the status is OK, a read of 0 bytes.
    if (!response_body_.IsEmpty()) return TakeBody(*buffer, length);
    if (!stream_) return response_status_;
    Check(!read_callback_ && !user_buffer_, "callback_.is_null() && !user_buffer_");
    read_callback_ = std::move(callback);
    user_buffer_ = std::move(buffer);
    user_buffer_length_ = length;
    return ERR_IO_PENDING;
}

void QuicHttpStream::GetSSLInfo(SSLInfo& info) {
    if (session_) session_->GetSSLInfo(info);
}

void QuicHttpStream::GetSSLCertRequestInfo(SSLCertRequestInfo&) {
    LogError("Not implemented reached in virtual void net::QuicHttpStream::GetSSLCertRequestInfo(net::SSLCertRequestInfo *)");
}

// ---- The end

/// Whoever waits for the stream learns why it is gone.
void QuicHttpStream::ForgetStream(int status) {
    closed_received_bytes_ = int64_t(stream_->stream_bytes_read());
    stream_ = nullptr;
    response_status_ = status;
    user_buffer_ = nullptr;
    // The state above is settled because either callback may call back in. The first may even
    // delete this object, so the second is looked at only through the weak pointer.
    const WeakPtr<QuicHttpStream> weak = weak_.GetWeakPtr();
    if (send_callback_) std::exchange(send_callback_, nullptr)(status);
    if (weak && read_callback_) std::exchange(read_callback_, nullptr)(status);
}

void QuicHttpStream::OnClose(QuicErrorCode connection_error) {
    // Once headers have come, the fin must have been read too, or the body is cut short. If it
    // was, response_status_ is still OK here, as it changes only when the stream goes.
    const bool is_cut_off = are_response_headers_received_ && !stream_->is_fin_read();
    if (connection_error != QUIC_NO_ERROR || is_cut_off) return ForgetStream(ErrorOf(ERR_QUIC_PROTOCOL_ERROR));
    ForgetStream(are_response_headers_received_ ? response_status_ : int(ERR_ABORTED));
}

void QuicHttpStream::OnError(int error) { ForgetStream(ErrorOf(error)); }

/// For faults that only this end knows of.
void QuicHttpStream::GiveUp(int error) {
    has_given_up_ = true;
    QuicClientDataStream* const stream = stream_;
    // Detached before the reset, so the stream can't report its end through OnClose as well.
    stream->set_delegate(nullptr);
    stream->Reset(QUIC_STREAM_CANCELLED);
    ForgetStream(error);
}

void QuicHttpStream::Close(bool) {
    send_callback_ = read_callback_ = nullptr;
    user_buffer_ = nullptr;
    stream_request_.CancelRequest();
    if (!stream_) return;
    QuicClientDataStream* const stream = std::exchange(stream_, nullptr);
    closed_received_bytes_ = int64_t(stream->stream_bytes_read());
    stream->set_delegate(nullptr);
    stream->Reset(QUIC_STREAM_CANCELLED);
    response_status_ = ErrorOf(ERR_CONNECTION_CLOSED);
}

}  // namespace net
