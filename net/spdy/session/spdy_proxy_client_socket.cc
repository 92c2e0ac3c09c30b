/*
 * Opens a tunnel by sending a CONNECT request on one stream of a session with the proxy, then
 * carries the caller's bytes over that stream as if it were a socket. DoLoop steps through auth
 * token, request and reply; it starts in Connect and is resumed through OnIOComplete when a token
 * or a stream event arrives. Once the state is kOpen, Read drains a queue that OnDataReceived
 * fills, and Write hands its buffer to the stream until OnDataSent. The stream is held weakly and
 * may close at any point, so OnClose has to settle whatever the caller still waits for.
 */
#include "net/spdy/session/spdy_proxy_client_socket.h"

#include "net/http/redirect_only_http_stream.h"
#include "net/runtime/task_runner.h"
#include "net/spdy/session/http_messages.h"

namespace net {

// The stream must be alive here: the protocol, the log and the usage flag are read from it while
// the members are set up.
SpdyProxyClientSocket::SpdyProxyClientSocket(WeakPtr<SpdyStream> stream, const std::string& user_agent, const HostPortPair& endpoint,
                                             const HostPortPair& proxy_server, const NetLogSource& source, HttpAuthCache* auth_cache,
                                             AuthSchemeHandlerFactory* auth_handler_factory)
    : stream_(std::move(stream)),
      user_agent_(user_agent),
      endpoint_(endpoint),
      proxy_protocol_(stream_->GetProtocol()),
      auth_(std::make_shared<AuthChallengeController>(AuthTarget::kProxy, QURL::FromText("https://" + proxy_server.Text()), auth_cache,
                                                      auth_handler_factory)),
      net_log_(BoundNetLog::Create(stream_->net_log().net_log(), NetLogSourceType::PROXY_CLIENT_SOCKET)),
      was_ever_used_(stream_->WasEverUsed()) {
    // Both the auth controller and the header block take the target of the tunnel from request_,
    // so it is filled in before Connect can run.
    request_.method = "CONNECT";
    request_.url = QURL::FromText("https://" + endpoint.Text());
    net_log_.LogBeginWithParameters(NetLogEventType::SOCKET_ALIVE, source.MakeParametersCallback());
    net_log_.LogEventWithParameters(NetLogEventType::HTTP2_PROXY_CLIENT_SESSION, stream_->net_log().source().MakeParametersCallback());
    stream_->SetDelegate(this);
}

// Disconnect drops the callbacks before it cancels the stream, so the owner isn't called back
// while it destroys the socket.
SpdyProxyClientSocket::~SpdyProxyClientSocket() {
    Disconnect();
    net_log_.LogEnd(NetLogEventType::SOCKET_ALIVE);
}

// ---- The way to a tunnel

int SpdyProxyClientSocket::Connect(CompletionCallback callback) {
    if (state_ == State::kOpen) return OK;
    if (!stream_) return ERR_CONNECTION_CLOSED;  // before it was asked for anything
    state_ = State::kGenerateAuthToken;
    // Runs as far as it can without waiting. The callback is kept just for ERR_IO_PENDING; any
    // other result is told by the return value alone.
    const int result = DoLoop(OK);
    if (result == ERR_IO_PENDING) read_callback_ = std::move(callback);
    return result;
}

// Sends nothing and doesn't run the callback. Afterwards IsConnected() is false, which tells the
// caller that this socket can't carry the second attempt.
int SpdyProxyClientSocket::RestartWithCredentials(CompletionCallback) {
    state_ = State::kDisconnected;
    return OK;
}

void SpdyProxyClientSocket::Disconnect() {
    read_buffer_queue_.Clear();
    user_buffer_ = nullptr;
    read_callback_ = write_callback_ = nullptr;
    // Drops a write completion that OnDataSent has posted but that hasn't run yet; it holds its
    // own copy of the callback, so clearing write_callback_ isn't enough.
    write_weak_.InvalidateWeakPtrs();
    state_ = State::kDisconnected;
    // Comes last: should the stream answer with OnClose, that finds no callback, no waiting buffer
    // and no connect in progress.
    if (stream_) stream_->Cancel();
}

void SpdyProxyClientSocket::OnIOComplete(int result) {
    result = DoLoop(result);
    if (result != ERR_IO_PENDING) std::exchange(read_callback_, nullptr)(result);  // which may destroy the socket
}

// Each turn takes the state out and leaves kDisconnected in its place. A step that names no
// successor, such as a failed token, thereby ends the loop with the socket unconnected and its
// result returned.
int SpdyProxyClientSocket::DoLoop(int result) {
    do {
        switch (std::exchange(state_, State::kDisconnected)) {
            case State::kGenerateAuthToken:
                // Set before the call, so that a token that comes later through OnIOComplete
                // continues at the right step.
                state_ = State::kGenerateAuthTokenComplete;
                result = auth_->PrepareAuthToken(request_, weak_.GetWeakPtr().Bind([this](int later) { OnIOComplete(later); }), net_log_);
                break;
            case State::kGenerateAuthTokenComplete:
                if (result == OK) state_ = State::kSendRequest;
                break;
            case State::kSendRequest:
                result = DoSendRequest();
                break;
            // Reached from OnRequestHeadersSent, or straight from the loop if SendRequestHeaders
            // returned something other than ERR_IO_PENDING.
            case State::kSendRequestComplete:
                net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_TUNNEL_SEND_REQUEST, result);
                if (result < 0) return result;
                net_log_.LogBegin(NetLogEventType::HTTP_TRANSACTION_TUNNEL_READ_HEADERS);
                state_ = State::kReadReplyComplete;
                // Leaves the loop by hand: the result is OK at this point, and another turn would
                // evaluate a reply that hasn't come.
                return ERR_IO_PENDING;
            case State::kReadReplyComplete:
                result = DoReadReplyComplete(result);
                net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_TUNNEL_READ_HEADERS, result);
                break;
            case State::kDisconnected:
            case State::kOpen:
            case State::kClosed:
                return ERR_UNEXPECTED;
        }
    } while (result != ERR_IO_PENDING && state_ != State::kDisconnected && state_ != State::kOpen);
    return result;
}

int SpdyProxyClientSocket::DoSendRequest() {
    if (!stream_) return ERR_CONNECTION_CLOSED;
    net_log_.LogBegin(NetLogEventType::HTTP_TRANSACTION_TUNNEL_SEND_REQUEST);
    // The state moves on before the request is handed over, so a result of SendRequestHeaders,
    // immediate or later, belongs to the next step.
    state_ = State::kSendRequestComplete;
    HttpRequestHeaders auth_headers;
    if (auth_->HasAuth()) auth_->AddAuthHeader(auth_headers);
    const TunnelRequest tunnel = BuildProxyTunnelRequest(endpoint_, auth_headers, user_agent_);
    request_.extra_headers = tunnel.headers;
    net_log_.LogEventWithParameters(NetLogEventType::HTTP_TRANSACTION_SEND_TUNNEL_HEADERS,
                                    [&](NetLogDetailLevel level) { return tunnel.headers.MakeLogParameters(tunnel.line, level); });
    SpdyHeaderBlock block;
    BuildSpdyHeaderBlockFromRequest(request_, tunnel.headers, stream_->GetProtocolVersion(), true, block);
    // More data is announced because the tunnel's bytes follow on the same stream; ending our side
    // here would leave Write nothing to send on.
    return stream_->SendRequestHeaders(std::move(block), MORE_DATA_TO_SEND);
}

SpdyResponseHeadersStatus SpdyProxyClientSocket::OnResponseHeadersUpdated(const SpdyHeaderBlock& response_headers) {
    if (state_ != State::kReadReplyComplete) return RESPONSE_HEADERS_ARE_COMPLETE;  // of no interest
    // Headers that don't yet make a response leave the state as it is, and the stream can call
    // again with more of them.
    if (!BuildResponseFromSpdyHeaders(response_headers, stream_->GetProtocolVersion(), response_)) return RESPONSE_HEADERS_ARE_INCOMPLETE;
    // May run the connect callback and with it destroy the socket, so no member is touched
    // afterwards.
    OnIOComplete(OK);
    return RESPONSE_HEADERS_ARE_COMPLETE;
}

int SpdyProxyClientSocket::DoReadReplyComplete(int result) {
    if (result < 0) return result;
    if (response_.headers->http_version() < HttpVersion::k1_0) return ERR_TUNNEL_CONNECTION_FAILED;
    net_log_.LogEventWithParameters(NetLogEventType::HTTP_TRANSACTION_READ_TUNNEL_RESPONSE_HEADERS,
                                    [this](NetLogDetailLevel level) { return response_.headers->DescribeForNetLog(level); });
    const int code = response_.headers->response_code();
    switch (code) {
        case 200:
            state_ = State::kOpen;
            return OK;
        case 407:
            // Ends the loop as a 200 does, but the caller gets what ProcessTunnelAuthChallenge
            // makes of the challenge instead of OK.
            state_ = State::kOpen;
            ReduceProxyAuthResponse(response_);
            return ProcessTunnelAuthChallenge(*auth_, response_, net_log_);
        case 302:
            // A redirect that can't be reduced to an acceptable form falls through and fails like
            // a 404 or a 500.
            if (ReduceProxyRedirectResponse(response_)) return TakeRedirect();
            [[fallthrough]];
        default:
            RecordBlockedTunnelResponseCode(code, true);
            return ERR_TUNNEL_CONNECTION_FAILED;
    }
}

// Keeps the timing while the stream is at hand, then stops listening to it. The state stays
// kDisconnected, so the error goes to the caller and no tunnel is reported.
int SpdyProxyClientSocket::TakeRedirect() {
    if (LoadTimingInfo timing; stream_->GetLoadTimingInfo(timing)) redirect_timing_ = timing;
    stream_->DetachDelegate();
    return ERR_HTTPS_PROXY_TUNNEL_RESPONSE;
}

std::unique_ptr<HttpStreamBase> SpdyProxyClientSocket::MakeRedirectStream() {
    return std::make_unique<RedirectOnlyHttpStream>(redirect_timing_);
}

// ---- The tunnel

bool SpdyProxyClientSocket::IsConnectedAndIdle() const {
    // Unread bytes count as activity: a tunnel that still holds some must not be handed to another
    // user as idle.
    return IsConnected() && read_buffer_queue_.IsEmpty() && stream_ && stream_->IsOpen();
}

int SpdyProxyClientSocket::GetPeerAddress(IPAndPort& address) const {
    return IsConnected() && stream_ ? stream_->GetPeerAddress(address) : int(ERR_SOCKET_NOT_CONNECTED);
}

int SpdyProxyClientSocket::GetLocalAddress(IPAndPort& address) const {
    return IsConnected() && stream_ ? stream_->GetLocalAddress(address) : int(ERR_SOCKET_NOT_CONNECTED);
}

int SpdyProxyClientSocket::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (state_ == State::kDisconnected) return ERR_SOCKET_NOT_CONNECTED;
    // Takes what is there rather than wait for a full buffer: with 300 bytes queued and a length
    // of 1000 it returns 300 at once. With an empty queue, 0 means the end, and an open tunnel
    // makes the read wait.
    const size_t copied = read_buffer_queue_.Dequeue(buffer->data(), size_t(length));
    if (copied > 0 || has_proxy_sent_all_ || state_ == State::kClosed) return int(copied);
    user_buffer_ = std::move(buffer);
    user_buffer_length_ = length;
    read_callback_ = std::move(callback);
    return ERR_IO_PENDING;
}

int SpdyProxyClientSocket::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (state_ != State::kOpen || !stream_) return ERR_SOCKET_NOT_CONNECTED;
    net_log_.LogBytesTransferred(NetLogEventType::SOCKET_BYTES_SENT, length, buffer->data());
    // One write at a time: callback and length are single slots that OnDataSent empties. They are
    // set before SendData so that they are there when it reports back.
    write_callback_ = std::move(callback);
    write_buffer_length_ = length;
    stream_->SendData(std::move(buffer), length, MORE_DATA_TO_SEND);
    return ERR_IO_PENDING;
}

/// With what there is, or 0 at the end.
void SpdyProxyClientSocket::CompleteRead() {
    // Emptied before the callback runs, because the callback may start the next Read or destroy
    // the socket.
    const std::shared_ptr<IOBuffer> buffer = std::move(user_buffer_);
    const size_t copied = read_buffer_queue_.Dequeue(buffer->data(), size_t(user_buffer_length_));
    std::exchange(read_callback_, nullptr)(int(copied));
}

void SpdyProxyClientSocket::OnDataReceived(std::unique_ptr<SpdyBuffer> buffer) {
    const std::string_view bytes = buffer ? buffer->GetRemaining() : std::string_view();
    net_log_.LogBytesTransferred(NetLogEventType::SOCKET_BYTES_RECEIVED, int(bytes.size()), bytes.data());
    // A null buffer marks the end of the proxy's data. A waiting read then completes with 0, since
    // it waits only while the queue is empty.
    if (buffer)
        read_buffer_queue_.Enqueue(std::move(buffer));
    else
        has_proxy_sent_all_ = true;
    if (user_buffer_) CompleteRead();
}

void SpdyProxyClientSocket::OnDataSent() {
    // Posted, so that the caller doesn't run inside the stream's own call. Length and callback
    // move into the task now, which frees the slots for another Write.
    GetCurrentThreadTaskRunner()->PostTask(write_weak_.GetWeakPtr().Bind(
        [length = std::exchange(write_buffer_length_, 0), callback = std::exchange(write_callback_, nullptr)] { callback(length); }));
}

void SpdyProxyClientSocket::OnClose(int status) {
    // Asked before stream_ is cleared, as the answer comes partly from the stream.
    was_ever_used_ = HasCarriedData();
    stream_ = {};
    // Relies on the order of the enumerators: the connecting states lie together between these
    // two.
    const bool was_connecting = state_ >= State::kGenerateAuthToken && state_ <= State::kReadReplyComplete;
    state_ = state_ == State::kOpen ? State::kClosed : State::kDisconnected;
    // The read callback may destroy the socket. The write callback is already in a local variable,
    // and the weak pointer tells whether it should still run.
    const WeakPtr<SpdyProxyClientSocket> weak = weak_.GetWeakPtr();
    const CompletionCallback write_callback = std::exchange(write_callback_, nullptr);
    if (was_connecting) {
        // There is no callback yet if the stream closes while Connect is still on the stack.
        if (read_callback_) std::exchange(read_callback_, nullptr)(status);
    } else if (user_buffer_) {
        CompleteRead();
    }
    if (weak && write_callback) write_callback(ERR_CONNECTION_CLOSED);
}

}  // namespace net
