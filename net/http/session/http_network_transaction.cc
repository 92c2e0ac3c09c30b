#include "net/http/session/http_network_transaction.h"

#include "net/base/hosts_and_ports.h"
#include "net/base/load_flags.h"
#include "net/base/upload_data_stream.h"
#include "net/http/auth/auth_challenge_controller.h"
#include "net/http/http_text.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

namespace {

constexpr int kAuthDrainBufferSize = 1024;
const HistogramSite kMainFrameResponse = HistogramSite::Linear("Net.HttpResponseCode_Nxx_MainFrame", 1, 10, 11);

/// What is known of a response before it comes, from the one before it.
HttpResponseInfo NextOnSameConnection(const HttpResponseInfo& last) {
    HttpResponseInfo next;
    next.network_used = last.network_used;
    next.over_spdy = last.over_spdy;
    next.protocol_negotiated = last.protocol_negotiated;
    next.negotiated_protocol = last.negotiated_protocol;
    next.through_proxy = last.through_proxy;
    next.proxy_address = last.proxy_address;
    return next;
}

}  // namespace

HttpNetworkTransaction::HttpNetworkTransaction(PriorityLevel priority, HttpNetworkSession* session)
    : session_(session), priority_(priority), server_ssl_settings_(session->settings().ssl_config_service->GetSSLSettings()) {
    server_ssl_settings_.next_protocols = session->GetNextProtocols();
    proxy_ssl_settings_ = server_ssl_settings_;
}

HttpNetworkTransaction::~HttpNetworkTransaction() {
    if (stream_) {
        const bool may_serve_again = next_state_ == State::kNone && stream_->CanFindEndOfResponse() &&
                                     (!response_.headers || response_.headers->KeepsConnectionAlive());
        const bool is_complete = may_serve_again && stream_->IsResponseBodyComplete();
        HttpStreamBase& stream = *stream_;
        if (may_serve_again && !is_complete && !stream.IsSpdyHttpStream())
            stream.Drain(std::move(stream_), session_->response_drainers());
        else
            stream.Close(!is_complete);
    }
    if (request_ && request_->upload_data_stream) request_->upload_data_stream->Reset();
}

// ---- For the caller

int HttpNetworkTransaction::Start(const HttpRequestInfo* request, CompletionCallback callback, const BoundNetLog& net_log) {
    session_->ForgetFormerUser();
    net_log_ = net_log;
    request_ = request;
    if (request->load_flags & LOAD_DISABLE_CERT_REVOCATION_CHECKING)
        server_ssl_settings_.revocation_checking = proxy_ssl_settings_.revocation_checking = false;
    if (request->load_flags & LOAD_PREFETCH) response_.prefetched_unused = true;
    if (request->privacy_mode == PrivacyMode::kEnabled) server_ssl_settings_.channel_id_enabled = false;
    next_state_ = State::kNotifyBeforeStream;
    return RunStateLoop(OK, std::move(callback));
}

int HttpNetworkTransaction::RetryIgnoringError(CompletionCallback callback) {
    next_state_ = State::kCreateStream;
    return RunStateLoop(OK, std::move(callback));
}

int HttpNetworkTransaction::RetryWithClientCert(X509CertificateRef certificate, CompletionCallback callback) {
    session_->client_cert_cache().Add(response_.client_cert_request->host_and_port, certificate);
    UseClientCert(std::move(certificate));
    return RunStateLoop(OK, std::move(callback));
}

int HttpNetworkTransaction::RetryWithCredentials(const AuthCredentials& credentials, CompletionCallback callback) {
    if (!pending_auth_target_) return ERR_UNEXPECTED;
    const AuthTarget target = *std::exchange(pending_auth_target_, std::nullopt);
    AuthController(target)->SupplyCredentials(credentials);
    if (target == AuthTarget::kProxy && establishing_tunnel_) {
        AuthController(target) = nullptr;  // it belongs to the tunnel
        ResetForRestart();
        caller_callback_ = std::move(callback);
        stream_request_->RetryTunnelWithCredentials();
        return ERR_IO_PENDING;
    }
    PrepareAuthRetry(target);
    return RunStateLoop(OK, std::move(callback));
}

bool HttpNetworkTransaction::ReadyForAuthRetry() { return pending_auth_target_ && AuthController(*pending_auth_target_)->HasAuth(); }

int HttpNetworkTransaction::Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    if (headers_valid_ && response_.headers && stream_request_) {
        // It is the proxy's page, which nobody may take for the server's.
        LogRecord(kLogWarning) << "Blocked proxy response with status " << response_.headers->response_code() << " to CONNECT request for "
                               << FormatUrlHostAndPort(request_->url) << ".";
        return ERR_TUNNEL_CONNECTION_FAILED;
    }
    next_state_ = State::kReadBody;
    read_buf_ = std::move(buffer);
    read_buf_len_ = length;
    return RunStateLoop(OK, std::move(callback));
}

bool HttpNetworkTransaction::SentRequestHeaders(HttpRequestHeaders& headers) const {
    headers = request_headers_;
    return true;
}

int64_t HttpNetworkTransaction::ReceivedByteCount() const {
    return total_received_bytes_ + (stream_ ? stream_->GetTotalReceivedBytes() : 0);
}

LoadState HttpNetworkTransaction::CurrentLoadState() const {
    switch (next_state_) {
        case State::kCreateStream:
            return LoadState::WAITING_FOR_DELEGATE;
        case State::kCreateStreamComplete:
            return stream_request_->CurrentLoadState();
        case State::kProxyAuthTokenComplete:
        case State::kServerAuthTokenComplete:
        case State::kSendRequestComplete:
            return LoadState::SENDING_REQUEST;
        case State::kReadHeadersComplete:
            return LoadState::WAITING_FOR_RESPONSE;
        case State::kReadBodyComplete:
            return LoadState::READING_RESPONSE;
        default:
            return LoadState::IDLE;
    }
}

bool HttpNetworkTransaction::LoadTiming(LoadTimingInfo& timing) const {
    if (!stream_ || !stream_->GetLoadTimingInfo(timing)) return false;
    timing.proxy_resolve_start = proxy_resolution_.resolve_start;
    timing.proxy_resolve_end = proxy_resolution_.resolve_end;
    timing.send_start = send_start_;
    timing.send_end = send_end_;
    return true;
}

void HttpNetworkTransaction::SetPriority(PriorityLevel priority) {
    priority_ = priority;
    if (stream_request_) stream_request_->ChangePriority(priority);
    if (stream_) stream_->SetPriority(priority);
}

// ---- What became of the wish for a stream

void HttpNetworkTransaction::StreamReady(const SSLSettings& used_ssl_settings, const ProxyResolution& used_proxy,
                                         std::unique_ptr<HttpStreamBase> stream) {
    ReplaceStream(std::move(stream));
    server_ssl_settings_ = used_ssl_settings;
    proxy_resolution_ = used_proxy;
    response_.protocol_negotiated = stream_request_->ProtocolWasNegotiated();
    response_.negotiated_protocol = NextProtocolName(stream_request_->NegotiatedProtocol());
    response_.over_spdy = stream_request_->UsesSpdy();
    const ProxyList& proxies = proxy_resolution_.proxy_list;
    response_.through_proxy = !proxies.IsEmpty() && !proxies.First().IsDirect();
    if (response_.through_proxy) response_.proxy_address = proxies.First().GetHostPortPair();
    OnStepComplete(OK);
}

void HttpNetworkTransaction::StreamFailed(int error, const SSLSettings& used_ssl_settings, int ssl_failure_state) {
    server_ssl_settings_ = used_ssl_settings;
    ssl_failure_state_ = ssl_failure_state;
    OnStepComplete(error);
}

void HttpNetworkTransaction::CertificateError(int error, const SSLSettings& used_ssl_settings, const SSLInfo& ssl_info) {
    response_.ssl_info = ssl_info;
    server_ssl_settings_ = used_ssl_settings;
    OnStepComplete(error);
}

void HttpNetworkTransaction::ProxyAuthNeeded(const HttpResponseInfo& proxy_response, const SSLSettings& used_ssl_settings,
                                             const ProxyResolution& used_proxy, std::shared_ptr<AuthChallengeController> controller) {
    establishing_tunnel_ = true;
    response_.headers = proxy_response.headers;
    response_.auth_challenge = proxy_response.auth_challenge;
    headers_valid_ = true;
    server_ssl_settings_ = used_ssl_settings;
    proxy_resolution_ = used_proxy;
    AuthController(AuthTarget::kProxy) = std::move(controller);
    pending_auth_target_ = AuthTarget::kProxy;
    NotifyCaller(OK);
}

void HttpNetworkTransaction::ClientCertNeeded(const SSLSettings& used_ssl_settings, std::shared_ptr<SSLCertRequestInfo> info) {
    server_ssl_settings_ = used_ssl_settings;
    response_.client_cert_request = std::move(info);
    OnStepComplete(ERR_SSL_CLIENT_AUTH_CERT_NEEDED);
}

void HttpNetworkTransaction::ProxyTunnelResponse(const HttpResponseInfo& response, const SSLSettings& used_ssl_settings,
                                                 const ProxyResolution& used_proxy, std::unique_ptr<HttpStreamBase> stream) {
    connection_attempts_ = stream_request_->ConnectionAttemptList();
    headers_valid_ = true;
    response_ = response;
    server_ssl_settings_ = used_ssl_settings;
    proxy_resolution_ = used_proxy;
    ReplaceStream(std::move(stream));
    stream_request_ = nullptr;
    OnStepComplete(ERR_HTTPS_PROXY_TUNNEL_RESPONSE);
}

void HttpNetworkTransaction::ReplaceStream(std::unique_ptr<HttpStreamBase> stream) {
    if (stream_) total_received_bytes_ += stream_->GetTotalReceivedBytes();
    stream_ = std::move(stream);
}

// ---- The loop

int HttpNetworkTransaction::RunStateLoop(int result, CompletionCallback callback) {
    result = RunStateLoop(result);
    if (result == ERR_IO_PENDING) caller_callback_ = std::move(callback);
    return result;
}

int HttpNetworkTransaction::RunStateLoop(int result) {
    do {
        result = RunState(std::exchange(next_state_, State::kNone), result);
    } while (result != ERR_IO_PENDING && next_state_ != State::kNone);
    return result;
}

CompletionCallback HttpNetworkTransaction::StepCallback() {
    return weak_.GetWeakPtr().Bind([this](int result) { OnStepComplete(result); });
}

void HttpNetworkTransaction::OnStepComplete(int result) {
    result = RunStateLoop(result);
    if (result != ERR_IO_PENDING) NotifyCaller(result);
}

void HttpNetworkTransaction::NotifyCaller(int result) {
    const CompletionCallback callback = std::exchange(caller_callback_, nullptr);
    callback(result);  // which may begin the next operation, or destroy this
}

int HttpNetworkTransaction::RunState(State state, int result) {
    switch (state) {
        case State::kNotifyBeforeStream:
            return DoNotifyBeforeStream();
        case State::kCreateStream:
            return DoCreateStream();
        case State::kCreateStreamComplete:
            return DoCreateStreamComplete(result);
        case State::kInitStream:
            next_state_ = State::kInitStreamComplete;
            return stream_->InitializeStream(request_, priority_, net_log_, StepCallback());
        case State::kInitStreamComplete:
            return DoInitStreamComplete(result);
        case State::kProxyAuthToken:
            return DoProxyAuthToken();
        case State::kProxyAuthTokenComplete:
            return GoOn(State::kServerAuthToken, result);
        case State::kServerAuthToken:
            return DoServerAuthToken();
        case State::kServerAuthTokenComplete:
            return GoOn(State::kInitRequestBody, result);
        case State::kInitRequestBody:
            next_state_ = State::kInitRequestBodyComplete;
            return request_->upload_data_stream ? request_->upload_data_stream->Initialize(StepCallback()) : int(OK);
        case State::kInitRequestBodyComplete:
            return GoOn(State::kBuildRequest, result);
        case State::kBuildRequest:
            return DoBuildRequest();
        case State::kSendRequest:
            return DoSendRequest();
        case State::kSendRequestComplete:
            net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_SEND_REQUEST, result);
            return DoSendRequestComplete(result);
        case State::kReadHeaders:
            net_log_.LogBegin(NetLogEventType::HTTP_TRANSACTION_READ_HEADERS);
            next_state_ = State::kReadHeadersComplete;
            return stream_->ReadResponseHeaders(StepCallback());
        case State::kReadHeadersComplete:
            net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_READ_HEADERS, result);
            return DoReadHeadersComplete(result);
        case State::kReadBody:
            net_log_.LogBegin(NetLogEventType::HTTP_TRANSACTION_READ_BODY);
            next_state_ = State::kReadBodyComplete;
            return stream_->ReadResponseBody(read_buf_, read_buf_len_, StepCallback());
        case State::kReadBodyComplete:
            net_log_.LogEndWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_READ_BODY, result);
            return DoReadBodyComplete(result);
        case State::kDrainBodyForAuth:
            return DoDrainBodyForAuth();
        case State::kDrainBodyForAuthComplete:
            net_log_.LogEnd(NetLogEventType::HTTP_TRANSACTION_DRAIN_BODY_FOR_AUTH_RESTART);
            return DoDrainComplete(result);
        case State::kNone:
            break;
    }
    return ERR_FAILED;
}

int HttpNetworkTransaction::GoOn(State next, int result) {
    if (result == OK) next_state_ = next;
    return result;
}

// ---- A stream

int HttpNetworkTransaction::DoNotifyBeforeStream() {
    next_state_ = State::kCreateStream;
    bool defer = false;
    if (before_stream_hook_) before_stream_hook_(defer);
    return defer ? ERR_IO_PENDING : OK;
}

int HttpNetworkTransaction::DoCreateStream() {
    response_.network_used = true;
    next_state_ = State::kCreateStreamComplete;
    HttpStreamFactoryImpl& factory = IsWebSocketHandshake() ? session_->websocket_stream_factory() : session_->http_stream_factory();
    stream_request_ = factory.StartStreamRequest(*request_, priority_, server_ssl_settings_, proxy_ssl_settings_, this,
                                                 websocket_stream_maker_, net_log_);
    return ERR_IO_PENDING;
}

int HttpNetworkTransaction::DoCreateStreamComplete(int result) {
    if (result == ERR_HTTPS_PROXY_TUNNEL_RESPONSE) return OK;  // the caller reads what the proxy has to say
    const ConnectionAttempts& attempts = stream_request_->ConnectionAttemptList();
    connection_attempts_.insert(connection_attempts_.end(), attempts.begin(), attempts.end());
    if (request_->url.IsSecureScheme()) RecordFallbackMetrics(result);
    if (result == ERR_HTTP_1_1_REQUIRED || result == ERR_PROXY_HTTP_1_1_REQUIRED) return HandleIoError(result);

    if (result == OK) next_state_ = State::kInitStream;
    if (result == ERR_SSL_CLIENT_AUTH_CERT_NEEDED) result = HandleClientCertRequest(result);
    // The session went away in which there was to be a tunnel, or the network over which we were connecting.
    if (result == ERR_SPDY_SERVER_REFUSED_STREAM || result == ERR_SPDY_PING_FAILED || result == ERR_NETWORK_CHANGED)
        result = HandleIoError(result);
    result = HandleTlsHandshakeError(result);
    stream_request_ = nullptr;
    return result;
}

int HttpNetworkTransaction::DoInitStreamComplete(int result) {
    if (result == OK) return GoOn(State::kProxyAuthToken, OK);
    result = HandleIoError(result);
    ReplaceStream(nullptr);
    return result;
}

// ---- The request

bool HttpNetworkTransaction::UsesPlainProxy() const {
    constexpr int kForwardingProxies = ProxyServer::SCHEME_HTTP | ProxyServer::SCHEME_HTTPS | ProxyServer::SCHEME_QUIC;
    const ProxyList& proxies = proxy_resolution_.proxy_list;
    return !proxies.IsEmpty() && (proxies.First().scheme() & kForwardingProxies) && !request_->url.HasScheme("https") &&
           !request_->url.IsWebSocketScheme();
}

QURL HttpNetworkTransaction::AuthUrl(AuthTarget target) const {
    if (target == AuthTarget::kProxy) {
        const ProxyServer& proxy = proxy_resolution_.proxy_list.First();
        if (!proxy.IsValid() || proxy.IsDirect()) return QURL();
        const char* scheme = proxy.scheme() == ProxyServer::SCHEME_HTTPS ? "https://" : "http://";
        return QURL::FromText(scheme + proxy.GetHostPortPair().Text());
    }
    if (!IsWebSocketHandshake()) return request_->url;
    return request_->url.WithReplacedParts(URLReplacements().Set(kScheme, request_->url.IsSecureScheme() ? "https" : "http"));
}

AuthChallengeController& HttpNetworkTransaction::EnsureAuthController(AuthTarget target) {
    auto& controller = AuthController(target);
    if (!controller) {
        controller = std::make_shared<AuthChallengeController>(target, AuthUrl(target), &session_->http_auth_cache(),
                                                               session_->settings().auth_handler_factory);
        if (target == AuthTarget::kServer && (request_->load_flags & LOAD_DO_NOT_USE_EMBEDDED_IDENTITY)) controller->DisableUrlIdentity();
    }
    return *controller;
}

int HttpNetworkTransaction::DoProxyAuthToken() {
    next_state_ = State::kProxyAuthTokenComplete;
    if (!UsesPlainProxy()) return OK;
    return EnsureAuthController(AuthTarget::kProxy).PrepareAuthToken(*request_, StepCallback(), net_log_);
}

int HttpNetworkTransaction::DoServerAuthToken() {
    next_state_ = State::kServerAuthTokenComplete;
    AuthChallengeController& controller = EnsureAuthController(AuthTarget::kServer);
    if (request_->load_flags & LOAD_DO_NOT_SEND_AUTH_DATA) return OK;
    return controller.PrepareAuthToken(*request_, StepCallback(), net_log_);
}

int HttpNetworkTransaction::DoBuildRequest() {
    next_state_ = State::kSendRequest;
    headers_valid_ = false;
    if (request_headers_.empty()) BuildRequestHeaders();
    return OK;
}

void HttpNetworkTransaction::BuildRequestHeaders() {
    const bool to_plain_proxy = UsesPlainProxy();
    request_headers_.PutHeader("Host", FormatUrlHostAndOptionalPort(request_->url));
    request_headers_.PutHeader(to_plain_proxy ? "Proxy-Connection" : "Connection", "keep-alive");

    const std::string& method = request_->method;
    if (const UploadDataStream* body = request_->upload_data_stream) {
        if (body->IsChunked())
            request_headers_.PutHeader("Transfer-Encoding", "chunked");
        else
            request_headers_.PutHeader("Content-Length", std::to_string(body->TotalSize()));
    } else if (method == "POST" || method == "PUT" || method == "HEAD") {
        request_headers_.PutHeader("Content-Length", "0");  // some servers wait for a body otherwise
    }

    if (request_->load_flags & LOAD_BYPASS_CACHE) {
        request_headers_.PutHeader("Pragma", "no-cache");
        request_headers_.PutHeader("Cache-Control", "no-cache");
    } else if (request_->load_flags & LOAD_VALIDATE_CACHE) {
        request_headers_.PutHeader("Cache-Control", "max-age=0");
    }

    const auto sign_in = [this](AuthTarget target) {
        const auto& controller = AuthController(target);
        if (controller && controller->HasAuth()) controller->AddAuthHeader(request_headers_);
    };
    if (to_plain_proxy) sign_in(AuthTarget::kProxy);
    if (!(request_->load_flags & LOAD_DO_NOT_SEND_AUTH_DATA)) sign_in(AuthTarget::kServer);

    request_headers_.AbsorbFrom(request_->extra_headers);
    if (to_plain_proxy && proxy_headers_hook_) proxy_headers_hook_(proxy_resolution_, request_headers_);
    response_.sent_http_auth = request_headers_.HasHeader("Authorization") || request_headers_.HasHeader("Proxy-Authorization");
}

int HttpNetworkTransaction::DoSendRequest() {
    net_log_.LogBegin(NetLogEventType::HTTP_TRANSACTION_SEND_REQUEST);
    send_start_ = TimeTicks::Now();
    next_state_ = State::kSendRequestComplete;
    return stream_->SendRequest(request_headers_, &response_, StepCallback());
}

int HttpNetworkTransaction::DoSendRequestComplete(int result) {
    send_end_ = TimeTicks::Now();
    if (result < 0) return HandleIoError(result);
    next_state_ = State::kReadHeaders;
    return OK;
}

// ---- The response

int HttpNetworkTransaction::DoReadHeadersComplete(int result) {
    if (IsCertificateError(result)) {  // the server has shown another one half way
        LogRecord(kLogError) << "Got a server certificate with error " << result << " during SSL renegotiation";
        return HandleIoError(ERR_CERT_ERROR_IN_SSL_RENEGOTIATION);
    }
    if (result == ERR_SSL_CLIENT_AUTH_CERT_NEEDED) {
        response_.client_cert_request = std::make_shared<SSLCertRequestInfo>();
        stream_->GetSSLCertRequestInfo(*response_.client_cert_request);
        return HandleClientCertRequest(result);
    }
    const bool ended_within_headers = result == ERR_CONNECTION_CLOSED && response_.headers;
    if (result < 0 && !ended_within_headers) return HandleIoError(result);

    const HttpResponseHeaders& headers = *response_.headers;
    const int code = headers.response_code();
    // The server has closed the connection just when this request came. Where requests share one, that is said in other ways.
    if (code == 408 && stream_->IsConnectionReused() && response_.connection_kind == ConnectionKind::kHTTP1) {
        net_log_.LogEventWithErrorParameter(NetLogEventType::HTTP_TRANSACTION_RESTART_AFTER_ERROR, code);
        ResetConnectionForResend();
        return OK;
    }
    if (request_->load_flags & LOAD_MAIN_FRAME) kMainFrameResponse.Add(code / 100);
    net_log_.LogEventWithParameters(NetLogEventType::HTTP_TRANSACTION_READ_RESPONSE_HEADERS,
                                    [&](NetLogDetailLevel level) { return headers.DescribeForNetLog(level); });
    if (headers.parsed_version() < HttpVersion::k1_0 && request_->method == "PUT") return ERR_METHOD_NOT_SUPPORTED;
    if (code >= 100 && code < 200 && !IsWebSocketHandshake()) {
        response_.headers = std::make_shared<HttpResponseHeaders>("");
        next_state_ = State::kReadHeaders;
        return OK;
    }

    uncaused_resends_ = 0;
    ProcessAlternateProtocols();
    if (result = HandleAuthChallenge(); result != OK) return result;
    if (request_->url.IsSecureScheme()) stream_->GetSSLInfo(response_.ssl_info);
    headers_valid_ = true;
    return OK;
}

void HttpNetworkTransaction::ProcessAlternateProtocols() {
    constexpr std::string_view kHeader = "Alternate-Protocol";
    if (!response_.headers->HasHeaderNamed(kHeader)) return;
    std::vector<std::string> values;
    size_t iterator = 0;
    for (std::string value; response_.headers->NextHeaderValue(iterator, kHeader, value);)
        if (!value.empty()) values.push_back(value);
    session_->http_stream_factory().ProcessAlternateProtocolHeader(
        session_->settings().http_server_properties, values, HostPortPairOfURL(request_->url), session_->enabled_alternate_protocols());
}

int HttpNetworkTransaction::DoReadBodyComplete(int result) {
    if (result <= 0) {
        const bool keep_alive = stream_->IsResponseBodyComplete() && stream_->CanFindEndOfResponse() && response_.headers &&
                                response_.headers->KeepsConnectionAlive();
        stream_->Close(!keep_alive);  // it still answers questions
    }
    read_buf_ = nullptr;
    read_buf_len_ = 0;
    return result;
}

// ---- Signing in

int HttpNetworkTransaction::HandleAuthChallenge() {
    const int code = response_.headers->response_code();
    if (code != 401 && code != 407) return OK;
    const AuthTarget target = code == 407 ? AuthTarget::kProxy : AuthTarget::kServer;
    const auto& controller = AuthController(target);
    if (!controller || (target == AuthTarget::kProxy && proxy_resolution_.proxy_list.First().IsDirect())) return ERR_UNEXPECTED_PROXY_AUTH;

    const int result = controller->HandleChallenge(*response_.headers, request_->load_flags & LOAD_DO_NOT_SEND_AUTH_DATA, false, net_log_);
    if (controller->HasHandler()) pending_auth_target_ = target;
    if (auto info = controller->ChallengeInfo()) response_.auth_challenge = std::move(info);
    return result;
}

void HttpNetworkTransaction::PrepareAuthRetry(AuthTarget target) {
    // Who refuses a body often closes the connection a little later, instead of reading it: an order must not meet that.
    const bool may_close = request_->upload_data_stream && !AuthController(target)->SignsInTheConnection() && !stream_->IsSpdyHttpStream();
    const bool may_serve_again = response_.headers->KeepsConnectionAlive() && stream_->CanFindEndOfResponse() && !may_close;
    if (!may_serve_again || stream_->IsResponseBodyComplete()) return AfterDrainForAuth(may_serve_again);
    drained_ = 0;
    drain_timer_.Start(kLongestAuthDrain, [this] { OnStepComplete(ERR_TIMED_OUT); });
    next_state_ = State::kDrainBodyForAuth;
}

int HttpNetworkTransaction::DoDrainBodyForAuth() {
    net_log_.LogBegin(NetLogEventType::HTTP_TRANSACTION_DRAIN_BODY_FOR_AUTH_RESTART);
    next_state_ = State::kDrainBodyForAuthComplete;
    if (!read_buf_) read_buf_ = std::make_shared<IOBuffer>(size_t(kAuthDrainBufferSize));
    return stream_->ReadResponseBody(read_buf_, kAuthDrainBufferSize, StepCallback());
}

int HttpNetworkTransaction::DoDrainComplete(int result) {
    if (result > 0) drained_ += result;
    if (result < 0 || drained_ > kMostBytesToDrainForAuth)
        AfterDrainForAuth(false);
    else if (stream_->IsResponseBodyComplete())
        AfterDrainForAuth(true);
    else
        next_state_ = State::kDrainBodyForAuth;
    return OK;
}

void HttpNetworkTransaction::AfterDrainForAuth(bool keep_alive) {
    drain_timer_.Stop();
    std::unique_ptr<HttpStreamBase> renewed;
    if (keep_alive && stream_->IsConnectionReusable()) {
        stream_->SetConnectionReused();
        total_received_bytes_ += stream_->GetTotalReceivedBytes();
        renewed = stream_->RenewStreamForAuth();
    } else {
        total_received_bytes_ += stream_->GetTotalReceivedBytes();
    }
    if (!renewed) stream_->Close(true);
    next_state_ = renewed ? State::kInitStream : State::kCreateStream;
    stream_ = std::move(renewed);
    HttpResponseInfo next = stream_ ? NextOnSameConnection(response_) : HttpResponseInfo();
    ClearAttemptState();
    response_ = std::move(next);
}

void HttpNetworkTransaction::ClearAttemptState() {
    send_start_ = send_end_ = {};
    pending_auth_target_ = std::nullopt;
    read_buf_ = nullptr;
    read_buf_len_ = 0;
    headers_valid_ = false;
    request_headers_.RemoveAll();
    response_ = {};
    establishing_tunnel_ = false;
}

void HttpNetworkTransaction::ResetForRestart() {
    ClearAttemptState();
    ReplaceStream(nullptr);
}

}  // namespace net
