/*
 * Asks a proxy for a tunnel with CONNECT and then hands reads and writes to the connection
 * beneath. RunLoop moves state_ from the auth token over the request to the answer's headers. A
 * step that has to wait leaves the loop with ERR_IO_PENDING, and IOCallback enters it again with
 * the result. After a 407 the caller supplies credentials to the auth controller and calls
 * RestartWithCredentials, which drains the refusal's body or reconnects, and then asks again from
 * the token on.
 */
#include "net/http/http_proxy_client_socket.h"

#include <algorithm>
#include <utility>

#include "net/http/redirect_only_http_stream.h"

namespace net {

static constexpr int kProxyDrainBufferSize = 1024;

// Names the proxy to the auth controller. The scheme tells how the proxy is reached and has
// nothing to do with the tunnel's endpoint.
static QURL ProxyURL(const HttpProxyClientSocket::Options& options) {
    return QURL::FromText((options.https_proxy ? "https://" : "http://") + options.proxy_server.Text());
}

// The order of the members matters: the controller is built from options_, as the parameter has
// been moved from by then, and net_log_ needs transport_. Without a tunnel there is no controller,
// because Connect then never enters the states that use it.
HttpProxyClientSocket::HttpProxyClientSocket(std::unique_ptr<ClientSocketHandle> transport, Options options, HttpAuthCache* auth_cache,
                                             AuthSchemeHandlerFactory* auth_handler_factory, ProxyDelegate* proxy_delegate)
    : transport_(std::move(transport)),
      options_(std::move(options)),
      auth_controller_(options_.tunnel ? std::make_shared<AuthChallengeController>(AuthTarget::kProxy, ProxyURL(options_), auth_cache,
                                                                                   auth_handler_factory)
                                       : nullptr),
      proxy_delegate_(proxy_delegate),
      net_log_(transport_->socket()->GetNetLog()) {
    // This describes the request to the auth controller and the parser. The request line and
    // headers to send are built in SendRequest.
    request_.url = QURL::FromText("https://" + options_.endpoint.Text());
    request_.method = "CONNECT";
    if (!options_.user_agent.empty()) request_.extra_headers.PutHeader("User-Agent", options_.user_agent);
}

HttpProxyClientSocket::~HttpProxyClientSocket() { Disconnect(); }

int HttpProxyClientSocket::Connect(CompletionCallback callback) {
    if (!options_.tunnel || options_.spdy_proxy) state_ = State::kConnected;  // nothing to ask the proxy for
    // Also ends a call on a tunnel that already stands. The callback isn't called, as with each
    // result that is returned directly.
    if (state_ == State::kConnected) return OK;
    state_ = State::kGenerateAuthToken;
    return RunLoop(OK, std::move(callback));
}

// PrepareForAuthRestart picks the state from which the loop goes on. If no answer or parser is
// left to go on from, its error is returned and the loop doesn't run.
int HttpProxyClientSocket::RestartWithCredentials(CompletionCallback callback) {
    const int result = PrepareForAuthRestart();
    return result == OK ? RunLoop(OK, std::move(callback)) : result;
}

void HttpProxyClientSocket::Disconnect() {
    if (socket()) socket()->Disconnect();
    // Steps still under way hold callbacks bound to these weak pointers. Cutting them off keeps a
    // late result from running the loop on the state that is cleared here.
    weak_.InvalidateWeakPtrs();
    parser_ = nullptr;
    state_ = State::kNone;
    caller_callback_ = nullptr;
    drain_timer_.Stop();
}

// ---- The way to a tunnel

int HttpProxyClientSocket::RunLoop(int result, CompletionCallback callback) {
    result = RunLoop(result);
    // Kept only while a step is waiting, so the caller hears of a result once: from the return
    // value or through the callback.
    if (result == ERR_IO_PENDING) caller_callback_ = std::move(callback);
    return result;
}

int HttpProxyClientSocket::RunLoop(int result) {
    do {
        // Taking the state leaves kNone behind, so a step that sets no next state ends the loop
        // with its result. If the auth token fails, for example, kGenerateAuthTokenComplete sets
        // nothing and the error goes to the caller.
        switch (std::exchange(state_, State::kNone)) {
            case State::kGenerateAuthToken:
                // The next state is set before the call, since a call that waits leaves the loop,
                // and IOCallback has to find the step that takes the result.
                state_ = State::kGenerateAuthTokenComplete;
                result = auth_controller_->PrepareAuthToken(request_, IOCallback(), net_log_);
                break;
            case State::kGenerateAuthTokenComplete:
                if (result == OK) state_ = State::kSendRequest;
                break;
            case State::kSendRequest:
                result = SendRequest();
                break;
            case State::kSendRequestComplete:
                net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_TUNNEL_SEND_REQUEST, result);
                // On an error the state is either kNone, and the error ends the loop, or
                // kTCPRestart with OK, and the loop goes on.
                if (result < 0)
                    result = ReconnectAfterError(result);
                else
                    state_ = State::kReadHeaders;
                break;
            case State::kReadHeaders:
                net_log_.LogBegin(NetLogEventType::HTTP_TRANSACTION_TUNNEL_READ_HEADERS);
                state_ = State::kReadHeadersComplete;
                result = parser_->ReadHeaders(IOCallback());
                break;
            case State::kReadHeadersComplete:
                result = ReadHeadersComplete(result);
                net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_TUNNEL_READ_HEADERS, result);
                break;
            case State::kDrainBody:
                state_ = State::kDrainBodyComplete;
                result = parser_->ReadBody(drain_buf_, kProxyDrainBufferSize, IOCallback());
                break;
            case State::kDrainBodyComplete:
                // A negative result is an error and adds nothing. Draining ends at the body's end,
                // on an error or beyond the limit, and only a body read to its end gives the
                // connection a chance to be kept. A body of 3000 bytes takes at least three reads
                // of 1024.
                drained_ += std::max(result, 0);
                if (result < 0 || parser_->BodyComplete() || drained_ > kMostBytesToDrainForAuth)
                    Restart(parser_->BodyComplete());
                else
                    state_ = State::kDrainBody;
                // Neither a byte count nor a drain error goes to the caller: the next state is
                // already chosen, and the loop goes on from there.
                result = OK;
                break;
            case State::kTCPRestart:
                state_ = State::kTCPRestartComplete;
                result = socket()->Connect(IOCallback());
                break;
            case State::kTCPRestartComplete:
                // The connection is new, and ReconnectAfterError retries only on a reused one.
                // This keeps a proxy that hangs up each time from being called without end.
                transport_->set_reuse_type(ClientSocketHandle::UNUSED);
                if (result == OK) state_ = State::kGenerateAuthToken;
                break;
            // Only reached when the loop is entered with no step to take, as the condition below
            // stops at both states.
            case State::kNone:
            case State::kConnected:
                return ERR_UNEXPECTED;
        }
    } while (result != ERR_IO_PENDING && state_ != State::kNone && state_ != State::kConnected);
    return result;
}

CompletionCallback HttpProxyClientSocket::IOCallback() {
    return weak_.GetWeakPtr().Bind([this](int result) {
        result = RunLoop(result);
        // The callback is taken out of the member first, so the caller may start again from inside
        // it and have a new one stored. Nothing of this object may be touched after the call.
        if (result != ERR_IO_PENDING) std::exchange(caller_callback_, nullptr)(result);  // which may destroy the socket
    });
}

int HttpProxyClientSocket::SendRequest() {
    net_log_.LogBegin(NetLogEventType::HTTP_TRANSACTION_TUNNEL_SEND_REQUEST);
    state_ = State::kSendRequestComplete;

    HttpRequestHeaders auth_headers;
    if (auth_controller_->HasAuth()) auth_controller_->AddAuthHeader(auth_headers);
    // Comes before the request is built, so that what the delegate puts into the headers is sent
    // with it.
    if (proxy_delegate_) proxy_delegate_->OnBeforeTunnelRequest(options_.proxy_server, auth_headers);
    const TunnelRequest tunnel = BuildProxyTunnelRequest(options_.endpoint, auth_headers, options_.user_agent);
    net_log_.LogEventWithParameters(NetLogEventType::HTTP_TRANSACTION_SEND_TUNNEL_HEADERS,
                                    [&](NetLogDetailLevel level) { return tunnel.headers.MakeLogParameters(tunnel.line, level); });

    // The parser is given pointers to request_ and response_ and may still be at work when this
    // function returns, so both have to be members.
    parser_ = std::make_unique<HttpStreamParser>(transport_.get(), &request_, std::make_shared<ResizableIOBuffer>(), net_log_);
    return parser_->StartRequest(tunnel.line, tunnel.headers, &response_, IOCallback());
}

int HttpProxyClientSocket::ReadHeadersComplete(int result) {
    if (result < 0) return ReconnectAfterError(result);
    const HttpResponseHeaders& headers = *response_.headers;
    // Such an answer is refused before it reaches the log or the delegate.
    if (headers.http_version() < HttpVersion::k1_0) return ERR_TUNNEL_CONNECTION_FAILED;
    net_log_.LogEventWithParameters(NetLogEventType::HTTP_TRANSACTION_READ_TUNNEL_RESPONSE_HEADERS,
                                    [&](NetLogDetailLevel level) { return headers.DescribeForNetLog(level); });
    if (proxy_delegate_) proxy_delegate_->OnTunnelHeadersReceived(options_.endpoint, options_.proxy_server, headers);

    switch (headers.response_code()) {
        case 200:
            // The server speaks second: what is there already comes from the proxy.
            if (parser_->HasBufferedBytes()) return ERR_TUNNEL_CONNECTION_FAILED;
            state_ = State::kConnected;
            parser_ = nullptr;
            return OK;
        case 302:
            // Only a proxy that proved who it is may send the user elsewhere.
            if (options_.https_proxy && ReduceProxyRedirectResponse(response_)) return TakeRedirect();
            break;
        case 407:
            // Cuts the answer down before the caller can see it through ConnectResponseInfo: a
            // "Set-Cookie", for example, is gone afterwards. The parser stays, because
            // PrepareForAuthRestart needs it to drain the body.
            ReduceProxyAuthResponse(response_);
            return ProcessTunnelAuthChallenge(*auth_controller_, response_, net_log_);
    }
    RecordBlockedTunnelResponseCode(response_.headers->response_code(), options_.https_proxy);
    return ERR_TUNNEL_CONNECTION_FAILED;
}

// The timing is taken first, while parser and transport still exist, and MakeRedirectStream passes
// it on later. Afterwards socket() is null, and with no parser left RestartWithCredentials fails.
int HttpProxyClientSocket::TakeRedirect() {
    LoadTimingInfo timing;
    if (transport_->FillLoadTimingInfo(parser_->ConnectionWasReused(), timing)) redirect_timing_ = timing;
    parser_->Close(true);  // its body is of no interest
    parser_ = nullptr;
    transport_ = nullptr;
    return ERR_HTTPS_PROXY_TUNNEL_RESPONSE;
}

// ---- Once more

/// A proxy closes a connection that was idle when it likes, also as the next request comes.
int HttpProxyClientSocket::ReconnectAfterError(int error) {
    const bool is_closed = error == ERR_CONNECTION_CLOSED || error == ERR_CONNECTION_RESET || error == ERR_CONNECTION_ABORTED ||
                           error == ERR_SOCKET_NOT_CONNECTED;
    // On a connection that wasn't used before, the same errors are a true failure and go to the
    // caller.
    if (!is_closed || !transport_->is_reused()) return error;
    Restart(false);
    return OK;
}

int HttpProxyClientSocket::PrepareForAuthRestart() {
    if (!response_.headers || !parser_) return ERR_CONNECTION_RESET;
    // The refusal's body has to be off the connection before the next request, or its rest would
    // be read as the next answer. That takes a body whose end can be known.
    const bool keep_alive = response_.headers->KeepsConnectionAlive() && parser_->EndOfBodyKnowable();
    if (keep_alive && !parser_->BodyComplete()) {
        drain_buf_ = std::make_shared<IOBuffer>(size_t(kProxyDrainBufferSize));
        state_ = State::kDrainBody;
        drained_ = 0;
        // A proxy that sends its page too slowly costs a new connection: Restart picks
        // kTCPRestart, and a callback made on the spot runs the loop from there and answers the
        // caller.
        drain_timer_.Start(kLongestAuthDrain, [this] {
            Restart(false);
            IOCallback()(OK);
        });
    } else {
        Restart(keep_alive);
    }
    return OK;
}

// Picks the same connection or a new one and clears what belonged to the last attempt. The wish to
// keep the connection isn't enough, as the parser can still object, for instance when bytes came
// that nobody asked for.
void HttpProxyClientSocket::Restart(bool keep_alive) {
    drain_timer_.Stop();
    if (keep_alive && parser_->ConnectionReusable()) {
        state_ = State::kGenerateAuthToken;
        // Lets ReconnectAfterError try once more if the proxy closes the connection just as the
        // next request comes.
        parser_->MarkConnectionReused();
    } else {
        state_ = State::kTCPRestart;
        socket()->Disconnect();
    }
    drain_buf_ = nullptr;
    parser_ = nullptr;
    response_ = {};
}

std::unique_ptr<HttpStreamBase> HttpProxyClientSocket::MakeRedirectStream() {
    return std::make_unique<RedirectOnlyHttpStream>(redirect_timing_);
}

// ---- The connection's own

bool HttpProxyClientSocket::IsConnected() const { return state_ == State::kConnected && socket()->IsConnected(); }
bool HttpProxyClientSocket::IsConnectedAndIdle() const { return state_ == State::kConnected && socket()->IsConnectedAndIdle(); }

int HttpProxyClientSocket::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (state_ == State::kConnected) return socket()->Read(std::move(buffer), length, std::move(callback));
    // Whoever reads on after a refusal would show the proxy's page as the server's.
    if (response_.headers) RecordBlockedTunnelResponseCode(response_.headers->response_code(), options_.https_proxy);
    return ERR_TUNNEL_CONNECTION_FAILED;
}

int HttpProxyClientSocket::Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    return socket()->Write(std::move(buffer), length, std::move(callback));
}

int HttpProxyClientSocket::SetReceiveBufferSize(int size) { return socket()->SetReceiveBufferSize(size); }
int HttpProxyClientSocket::SetSendBufferSize(int size) { return socket()->SetSendBufferSize(size); }
int HttpProxyClientSocket::GetPeerAddress(IPAndPort& address) const { return socket()->GetPeerAddress(address); }
int HttpProxyClientSocket::GetLocalAddress(IPAndPort& address) const { return socket()->GetLocalAddress(address); }

// This and the calls below also work after a redirect, when there is no socket: they do nothing,
// or answer false or kProtocolUnknown.
void HttpProxyClientSocket::MarkFirstSpeculationKind() {
    if (socket()) socket()->MarkFirstSpeculationKind();
}
void HttpProxyClientSocket::MarkSecondSpeculationKind() {
    if (socket()) socket()->MarkSecondSpeculationKind();
}
bool HttpProxyClientSocket::HasCarriedData() const { return socket() && socket()->HasCarriedData(); }
bool HttpProxyClientSocket::UsesTCPFastOpen() const { return socket() && socket()->UsesTCPFastOpen(); }
void HttpProxyClientSocket::EnableTCPFastOpenIfSupported() {
    if (socket()) socket()->EnableTCPFastOpenIfSupported();
}
bool HttpProxyClientSocket::WasProtocolNegotiated() const { return socket() && socket()->WasProtocolNegotiated(); }
NextProtocol HttpProxyClientSocket::GetNegotiatedProtocol() const {
    return socket() ? socket()->GetNegotiatedProtocol() : kProtocolUnknown;
}
bool HttpProxyClientSocket::GetSSLInfo(SSLInfo& info) { return socket() && socket()->GetSSLInfo(info); }

}  // namespace net
