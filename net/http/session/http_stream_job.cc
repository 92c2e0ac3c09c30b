#include "net/http/session/http_stream_job.h"

#include "net/base/hosts_and_ports.h"
#include "net/base/load_flags.h"
#include "net/http/basic_http_stream.h"
#include "net/http/session/http_stream_request.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/socket/tcp/connection_histograms.h"
#include "net/spdy/session/spdy_http_stream.h"
#include "net/url/request_methods.h"

namespace net {

namespace {

constexpr int kUsualProxies = ProxyServer::SCHEME_DIRECT | ProxyServer::SCHEME_HTTP | ProxyServer::SCHEME_SOCKS4 |
                              ProxyServer::SCHEME_SOCKS5 | ProxyServer::SCHEME_HTTPS;
constexpr int kHttpProxies = ProxyServer::SCHEME_HTTP | ProxyServer::SCHEME_HTTPS;
constexpr Duration kSurelyOpen = std::chrono::milliseconds(500);  // an order that meets the end of its connection can't be sent again
constexpr int kSSLConnectionType = 7, kSpdyConnectionType = 8;

const HistogramSite kAuthHasConnection = HistogramSite::Boolean("Net.ProxyAuthRequested.HasConnection");
const HistogramSite kBrokenLocation = HistogramSite::Linear("Net.AlternateProtocolBrokenLocation", 1, 4, 5);
constexpr int kBrokenSeenByAlternativeJob = 2, kBrokenSeenByMainJob = 3;

/// Perhaps the proxy's fault, so that the next one may do better.
bool MayBeTheProxysFault(int error) {
    switch (error) {
        case ERR_TIMED_OUT:
        case ERR_CONNECTION_CLOSED:
        case ERR_CONNECTION_RESET:
        case ERR_CONNECTION_REFUSED:
        case ERR_CONNECTION_ABORTED:
        case ERR_NAME_NOT_RESOLVED:
        case ERR_INTERNET_DISCONNECTED:
        case ERR_SSL_PROTOCOL_ERROR:
        case ERR_ADDRESS_UNREACHABLE:
        case ERR_TUNNEL_CONNECTION_FAILED:
        case ERR_CONNECTION_TIMED_OUT:
        case ERR_SOCKS_CONNECTION_FAILED:
        case ERR_PROXY_CONNECTION_FAILED:
        case ERR_PROXY_CERTIFICATE_INVALID:
        case ERR_QUIC_PROTOCOL_ERROR:
        case ERR_QUIC_HANDSHAKE_FAILED:
            return true;
        default:
            return false;
    }
}

HttpRequestInfo WithoutBody(HttpRequestInfo info) {
    info.upload_data_stream = nullptr;  // which an orphaned job may outlive
    return info;
}

}  // namespace

using Job = HttpStreamFactoryImpl::Job;

Job::Job(HttpStreamFactoryImpl* factory, HttpNetworkSession* session, const HttpRequestInfo& request_info, PriorityLevel priority,
         const SSLSettings& server_ssl_settings, const SSLSettings& proxy_ssl_settings, AlternativeService alternative_service,
         NetLog* net_log)
    : factory_(factory),
      session_(session),
      request_info_(WithoutBody(request_info)),
      alternative_service_(std::move(alternative_service)),
      net_log_(BoundNetLog::Create(net_log, NetLogSourceType::HTTP_STREAM_JOB)),
      priority_(priority),
      server_ssl_settings_(server_ssl_settings),
      proxy_ssl_settings_(proxy_ssl_settings),
      accepted_bad_certs_(NameAcceptedBadCerts(request_info.load_flags, server_ssl_settings)),
      using_quic_(alternative_service_.protocol == AlternateProtocol::kQUIC) {}

Job::~Job() {
    net_log_.LogEnd(NetLogEventType::HTTP_STREAM_JOB);
    if (next_state_ == State::kWaitingForUser && socket()) socket()->Disconnect();
    if (pac_request_) session_->proxy_service().CancelResolveRequest(pac_request_);
    UnlinkFromOtherJob();
}

void Job::Start(Request* request) {
    request_ = request;
    StartInternal();
}

void Job::Preconnect(int stream_count) {
    preconnect_count_ = session_->http_server_properties().IsSpdyServer(HostPortPairOfURL(request_info_.url)) ? 1 : stream_count;
    StartInternal();
}

void Job::StartInternal() {
    Check(next_state_ == State::kNone, "STATE_NONE == next_state_");
    next_state_ = State::kStart;
    RunLoop(OK);
}

void Job::RestartTunnelWithAuth() {
    stream_ = nullptr;
    next_state_ = State::kRestartTunnelAuth;
    RunLoop(OK);
}

LoadState Job::GetLoadState() const {
    switch (next_state_) {
        case State::kResolveProxyComplete:
            return session_->proxy_service().GetLoadState(pac_request_);
        case State::kInitConnectionComplete:
            return using_quic_ ? LoadState::CONNECTING : connection_->GetLoadState();
        default:
            return LoadState::IDLE;
    }
}

// ---- The race

void Job::BlockOn(Job* alternative_job) {
    blocking_job_ = alternative_job;
    alternative_job->waiting_job_ = this;
}

void Job::ResumeWaitingJob() {
    if (waiting_job_) waiting_job_->Resume();
}

void Job::Resume() {
    UnlinkFromOtherJob();
    if (next_state_ != State::kWaitForJobComplete) return;
    GetCurrentThreadTaskRunner()->PostTask(weak_.GetWeakPtr().Bind([this] { RunLoop(OK); }));
}

void Job::UnlinkFromOtherJob() {
    if (blocking_job_) std::exchange(blocking_job_, nullptr)->waiting_job_ = nullptr;
    if (waiting_job_) std::exchange(waiting_job_, nullptr)->blocking_job_ = nullptr;
}

void Job::Orphan() {
    request_ = nullptr;
    net_log_.LogEvent(NetLogEventType::HTTP_STREAM_JOB_ORPHANED);
    const bool has_begun = !blocking_job_;
    if (has_begun && !factory_->for_websockets_) return;  // what it connects will be of use to others
    if (socket()) socket()->Disconnect();
    factory_->JobFinished(this);
}

void Job::MarkOtherJobComplete(const Job& other) {
    other_status_ = other.status_;
    other_alternative_service_ = other.alternative_service_;
    MaybeMarkAlternativeServiceBroken();
}

void Job::ReportJobSucceeded() const {
    if (using_existing_quic_session_) return RecordAlternateProtocolUsage(AlternateProtocolUsage::kNoRace);
    RecordAlternateProtocolUsage(IsMainJob() ? AlternateProtocolUsage::kLostRace : AlternateProtocolUsage::kWonRace);
}

int Job::FailAsBroken(int error) {
    status_ = Status::kBroken;
    MaybeMarkAlternativeServiceBroken();
    return error;
}

/// An alternative service is at fault only if the usual way worked.
void Job::MaybeMarkAlternativeServiceBroken() {
    const Status usual = IsMainJob() ? status_ : other_status_;
    const Status alternative = IsMainJob() ? other_status_ : status_;
    if (usual != Status::kSucceeded || alternative != Status::kBroken) return;
    kBrokenLocation.Add(IsMainJob() ? kBrokenSeenByMainJob : kBrokenSeenByAlternativeJob);
    session_->http_server_properties().MarkAlternativeBroken(IsMainJob() ? other_alternative_service_ : alternative_service_);
}

// ---- The loop, and what it comes to

CompletionCallback Job::IOCallback() {
    return weak_.GetWeakPtr().Bind([this](int result) { RunLoop(result); });
}

void Job::RunLoop(int result) {
    result = DoLoop(result);
    if (result == ERR_IO_PENDING) return;
    result = NoteOutcome(result);
    GetCurrentThreadTaskRunner()->PostTask(weak_.GetWeakPtr().Bind([this, result] { Report(result); }));
}

int Job::DoLoop(int result) {
    do {
        switch (std::exchange(next_state_, State::kNone)) {
            case State::kStart:
                result = DoStart();
                break;
            case State::kResolveProxy:
                result = DoResolveProxy();
                break;
            case State::kResolveProxyComplete:
                result = DoResolveProxyComplete(result);
                break;
            case State::kWaitForJob:
                next_state_ = State::kWaitForJobComplete;
                return ERR_IO_PENDING;
            case State::kWaitForJobComplete:
                next_state_ = State::kInitConnection;
                break;
            case State::kInitConnection:
                result = DoInitConnection();
                break;
            case State::kInitConnectionComplete:
                result = DoInitConnectionComplete(result);
                break;
            case State::kRestartTunnelAuth:
                result = DoRestartTunnelAuth();
                break;
            case State::kRestartTunnelAuthComplete:
                result = DoRestartTunnelAuthComplete(result);
                break;
            case State::kCreateStream:
                result = DoCreateStream();
                break;
            case State::kCreateStreamComplete:
                result = DoCreateStreamComplete(result);
                break;
            case State::kWaitingForUser:
            case State::kDone:
            case State::kNone:
                return ERR_FAILED;
        }
    } while (result != ERR_IO_PENDING && next_state_ != State::kNone);
    return result;
}

/// Gives the result to report.
int Job::NoteOutcome(int result) {
    next_state_ = State::kNone;
    if (IsPreconnecting()) return result;
    if (result == OK) {
        status_ = Status::kSucceeded;
        MaybeMarkAlternativeServiceBroken();
        next_state_ = State::kDone;
        return OK;
    }
    if (result == ERR_PROXY_AUTH_REQUESTED) {
        kAuthHasConnection.Add(socket() != nullptr);
        if (!socket()) result = ERR_PROXY_AUTH_REQUESTED_WITH_NO_CONNECTION;
    }
    if (result == ERR_HTTPS_PROXY_TUNNEL_RESPONSE && !socket()) result = ERR_TUNNEL_CONNECTION_FAILED;
    if (IsCertificateError(result)) socket()->GetSSLInfo(ssl_info_);
    if (IsCertificateError(result) || result == ERR_PROXY_AUTH_REQUESTED) {
        next_state_ = State::kWaitingForUser;
    } else if (result != ERR_HTTPS_PROXY_TUNNEL_RESPONSE && result != ERR_SSL_CLIENT_AUTH_CERT_NEEDED) {
        if (status_ != Status::kBroken) status_ = Status::kFailed;
        MaybeMarkAlternativeServiceBroken();
        ResumeWaitingJob();
    }
    return result;
}

/// The last thing that a task does here: the job may be gone afterwards.
void Job::Report(int result) {
    if (!request_) {
        if (opened_spdy_session_) OfferNewSpdySession();
        return factory_->JobFinished(this);
    }
    if (result != OK) return ReportProblem(result);
    AppendConnectionAttemptsToRequest();
    if (opened_spdy_session_)
        return request_->DeliverNewSpdySession(*this, std::move(stream_), new_spdy_session_, new_spdy_session_direct_);
    request_->RecordNegotiation(negotiation_);
    request_->DeliverStream(*this, std::move(stream_));
}

void Job::ReportProblem(int result) {
    switch (result) {
        case ERR_HTTPS_PROXY_TUNNEL_RESPONSE:
            return request_->ReportTunnelResponse(*this, *tunnel_socket().ConnectResponseInfo(), tunnel_socket().MakeRedirectStream());
        case ERR_PROXY_AUTH_REQUESTED:
            return request_->ReportProxyChallenge(*this, *tunnel_socket().ConnectResponseInfo(), tunnel_socket().AuthController());
        case ERR_SSL_CLIENT_AUTH_CERT_NEEDED:
            return request_->ReportClientCertificateRequest(*this, connection_->error_state().ssl_error_response_info->client_cert_request);
        default:
            AppendConnectionAttemptsToRequest();
            if (IsCertificateError(result)) return request_->ReportCertificateError(*this, result, ssl_info_);
            return request_->ReportJobFailure(*this, result, connection_ ? connection_->error_state().ssl_failure_state : 0);
    }
}

void Job::OfferNewSpdySession() {
    factory_->OnNewSpdySession(new_spdy_session_, new_spdy_session_direct_, server_ssl_settings_, proxy_resolution_, negotiation_);
}

void Job::AppendConnectionAttemptsToRequest() {
    if (!connection_) return;
    request_->AppendConnectionAttempts(socket() ? socket()->GetConnectionAttempts() : connection_->connection_attempts());
}

// ---- To whom, and by which proxy

int Job::DoStart() {
    server_ = IsMainJob() ? HostPortPairOfURL(request_info_.url) : HostPortPair{alternative_service_.host, alternative_service_.port};
    origin_url_ = factory_->RewriteURLForHostMapping(request_info_.url, server_);

    net_log_.LogBeginWithParameters(NetLogEventType::HTTP_STREAM_JOB, [&](NetLogDetailLevel) {
        DictValue parameters;
        if (request_) request_->net_log().source().AddToParameters(parameters);
        parameters.Set("original_url", request_info_.url.OriginOnly().SpecOrEmpty());
        parameters.Set("url", origin_url_.OriginOnly().SpecOrEmpty());
        parameters.Set("alternative_service", alternative_service_.Text());
        parameters.Set("priority", PriorityLevelName(priority_));
        return parameters;
    });
    if (request_)
        request_->net_log().LogEventWithParameters(NetLogEventType::HTTP_STREAM_REQUEST_STARTED_JOB,
                                                   net_log_.source().MakeParametersCallback());
    if (!PortPermitted(server_.port, request_info_.url.Part(kScheme))) return ERR_UNSAFE_PORT;
    next_state_ = State::kResolveProxy;
    return OK;
}

int Job::DoResolveProxy() {
    next_state_ = State::kResolveProxyComplete;
    if (request_info_.load_flags & LOAD_BYPASS_PROXY) {
        proxy_resolution_.SetDirect();
        return OK;
    }
    QURL url = origin_url_;
    if (IsSpdyAlternative()) {
        const std::string port = std::to_string(alternative_service_.port);
        url = url.WithReplacedParts(URLReplacements().Set(kScheme, "https").Set(kPort, port));
    }
    return session_->proxy_service().ResolveProxy(url, request_info_.load_flags, &proxy_resolution_, IOCallback(), &pac_request_,
                                                  session_->settings().network_delegate, net_log_);
}

int Job::DoResolveProxyComplete(int result) {
    pac_request_ = nullptr;
    if (result != OK) return result;
    ProxyList& proxies = proxy_resolution_.proxy_list;
    proxies.KeepSchemes(kUsualProxies | (session_->settings().quic_enabled_for_proxies ? ProxyServer::SCHEME_QUIC : 0));
    if (proxies.IsEmpty()) return ERR_NO_SUPPORTED_PROXIES;
    if (using_quic_ && !FirstProxy().IsDirect() && FirstProxy().scheme() != ProxyServer::SCHEME_QUIC) return ERR_NO_SUPPORTED_PROXIES;
    next_state_ = blocking_job_ ? State::kWaitForJob : State::kInitConnection;
    return OK;
}

int Job::ReconsiderProxyAfterError(int error) {
    if (error == ERR_SOCKS_CONNECTION_HOST_UNREACHABLE) return ERR_ADDRESS_UNREACHABLE;
    if (!MayBeTheProxysFault(error) || (request_info_.load_flags & LOAD_BYPASS_PROXY)) return error;
    if (FirstProxy().scheme() == ProxyServer::SCHEME_HTTPS && proxy_ssl_settings_.send_client_cert)
        session_->client_cert_cache().Remove(FirstProxy().GetHostPortPair());

    const int result =
        session_->proxy_service().FallBackAfterError(request_info_.url, request_info_.load_flags, error, &proxy_resolution_, IOCallback(),
                                                     &pac_request_, session_->settings().network_delegate, net_log_);
    if (result != OK && result != ERR_IO_PENDING) return error;
    ResetConnection(true);
    next_state_ = State::kResolveProxyComplete;
    return result;
}

// ---- A connection

void Job::InitSslConfig(SSLSettings& settings, bool for_proxy) const {
    if (!for_proxy) {
        settings.renegotiation_allowed_by_default = true;
        settings.renegotiation_allowed_protocols = {kProtocolHTTP11};
    }
    if (FirstProxy().scheme() == ProxyServer::SCHEME_HTTPS && settings.send_client_cert) settings.false_start_enabled = false;
    if (request_info_.load_flags & LOAD_VERIFY_EV_CERT) settings.verify_ev_cert = true;
    if (request_info_.privacy_mode == PrivacyMode::kEnabled) settings.channel_id_enabled = false;
}

bool Job::MayUseExistingSpdySession() const {
    return origin_url_.HasScheme("https") || FirstProxy().scheme() == ProxyServer::SCHEME_HTTPS || IsSpdyAlternative();
}

int Job::DoInitConnection() {
    next_state_ = State::kInitConnectionComplete;
    const ProxyServer& proxy = FirstProxy();
    using_ssl_ = origin_url_.IsSecureScheme() || IsSpdyAlternative();
    negotiation_.using_spdy = false;
    const HttpNetworkSessionSettings& settings = session_->settings();
    const bool is_quic_forced = settings.quic_enabled && proxy.IsDirect() && server_ == settings.origin_to_force_quic_on;
    if (is_quic_forced || proxy.scheme() == ProxyServer::SCHEME_QUIC) using_quic_ = true;

    if (proxy.scheme() & (ProxyServer::SCHEME_HTTPS | ProxyServer::SCHEME_QUIC)) {
        InitSslConfig(proxy_ssl_settings_, true);
        proxy_ssl_settings_.revocation_checking = false;
    }
    if (using_ssl_) InitSslConfig(server_ssl_settings_, false);
    if (using_quic_) return DoInitQuicConnection();

    if (MayUseExistingSpdySession()) {
        const auto session = session_->spdy_session_pool().FindAvailableSession(SpdySessionKeyOf(), net_log_);
        if (const int result = CheckValidityForOrigin(session); result != OK) return result;
        if (session && IsPreconnecting()) return OK;
        if (session) {
            negotiation_.using_spdy = true;
            existing_spdy_session_ = session;
            next_state_ = State::kCreateStream;
            return OK;
        }
    }
    if (request_ && using_ssl_ && !request_->IsWaitingForSpdySession()) request_->WaitForSpdySession(SpdySessionKeyOf());
    ResumeWaitingJob();
    return OrderConnection();
}

int Job::OrderConnection() {
    const ProxyServer& proxy = FirstProxy();
    const HttpServerProperties& properties = session_->http_server_properties();
    properties.RestrictToHttp11IfNeeded(server_, server_ssl_settings_);
    if (proxy.scheme() & kHttpProxies) properties.RestrictToHttp11IfNeeded(proxy.GetHostPortPair(), proxy_ssl_settings_);

    SSLSettings ssl_settings = server_ssl_settings_;
    if (factory_->for_websockets_) ssl_settings.next_protocols.clear();
    ConnectionOrder order{.group = using_ssl_                           ? SocketGroupKind::kSSL
                                   : request_info_.url.HasScheme("ftp") ? SocketGroupKind::kFTP
                                                                        : SocketGroupKind::kNormal,
                          .destination = server_,
                          .proxies = proxy_resolution_,
                          .request = request_info_,
                          .priority = priority_,
                          .expect_spdy = IsSpdyAlternative(),
                          .server_ssl_settings = ssl_settings,
                          .proxy_ssl_settings = proxy_ssl_settings_,
                          .net_log = net_log_};
    if (IsPreconnecting()) {
        PreconnectForHttpRequest(order, *session_, preconnect_count_);
        return OK;
    }
    if (MayUseExistingSpdySession())
        order.host_resolution_callback = [pool = &session_->spdy_session_pool(), key = SpdySessionKeyOf()](const AddressList&,
                                                                                                           const BoundNetLog& net_log) {
            return int(pool->FindAvailableSession(key, net_log) ? ERR_SPDY_SESSION_ALREADY_EXISTS : OK);
        };
    if (!IsIdempotent(request_info_.method)) connection_->SetLongestIdleTime(kSurelyOpen);
    return (factory_->for_websockets_ ? ConnectHandleForWebSocketRequest : ConnectHandleForHttpRequest)(order, *session_, *connection_,
                                                                                                        IOCallback());
}

int Job::DoInitQuicConnection() {
    QuicStreamSource& source = session_->quic_stream_source();
    QuicDestination destination{server_, origin_url_.HostWithoutBrackets(), using_ssl_, request_info_.privacy_mode,
                                CertVerifyFlagsFromSSLSettings(server_ssl_settings_)};
    if (FirstProxy().scheme() == ProxyServer::SCHEME_QUIC) {
        if (!request_info_.url.HasScheme("http")) return ERR_NOT_IMPLEMENTED;
        const HostPortPair& proxy = FirstProxy().GetHostPortPair();
        if (source.QuicSwitchedOffForPort(proxy.port)) return ERR_QUIC_PROTOCOL_ERROR;
        destination = {proxy, proxy.host, true, request_info_.privacy_mode, CertVerifyFlagsFromSSLSettings(proxy_ssl_settings_)};
    }
    quic_request_ = source.CreateRequest();
    const int result = quic_request_->Request(destination, request_info_.method, net_log_, IOCallback());
    if (result == OK)
        using_existing_quic_session_ = true;
    else
        ResumeWaitingJob();
    return result;
}

int Job::DoInitConnectionComplete(int result) {
    if (IsPreconnecting()) return using_quic_ ? result : int(OK);
    if (result == ERR_SPDY_SESSION_ALREADY_EXISTS) return TakeExistingSpdySession();
    if (using_quic_) return DoInitQuicConnectionComplete(result);
    if (result < 0) ResumeWaitingJob();

    const bool ssl_started = ReadNegotiation(result);
    if (TakeTunnelSocket(result)) return result;
    if (IsSpdyAlternative() && !negotiation_.using_spdy) return FailAsBroken(ERR_NPN_NEGOTIATION_FAILED);
    if (result < 0 && !ssl_started) return IsMainJob() ? ReconsiderProxyAfterError(result) : FailAsBroken(result);

    if (HasFreshSocket()) RecordConnectionTypeHistograms(negotiation_.using_spdy ? kSpdyConnectionType : kSSLConnectionType);
    if (using_ssl_ && IsCertificateError(result)) {
        if (IsSpdyAlternative() && origin_url_.HasScheme("http")) {
            spdy_certificate_error_ = std::exchange(result, OK);  // the session knows, and serves nothing that has to be safe
        } else {
            result = HandleCertificateError(result);
            if (result == OK && !socket()->IsConnectedAndIdle()) {
                ReturnToStateInitConnection(true);
                return OK;
            }
        }
    }
    if (result < 0) return result;
    next_state_ = State::kCreateStream;
    return OK;
}

int Job::DoInitQuicConnectionComplete(int result) {
    if (FirstProxy().scheme() == ProxyServer::SCHEME_QUIC) {
        const bool is_switched_off = session_->quic_stream_source().QuicSwitchedOffForPort(FirstProxy().GetHostPortPair().port);
        if (result == ERR_QUIC_PROTOCOL_ERROR || result == ERR_QUIC_HANDSHAKE_FAILED || is_switched_off) {
            using_quic_ = false;
            return ReconsiderProxyAfterError(result < 0 ? result : int(ERR_QUIC_PROTOCOL_ERROR));
        }
    }
    if (result < 0) {
        ResumeWaitingJob();
        return FailAsBroken(result);
    }
    if (using_ssl_) {
        negotiation_.was_negotiated = true;
        negotiation_.protocol = kProtocolQUIC1SPDY3;
    }
    stream_ = quic_request_->ReleaseStream();
    return OK;
}

int Job::TakeExistingSpdySession() {
    existing_spdy_session_ = session_->spdy_session_pool().FindAvailableSession(SpdySessionKeyOf(), net_log_);
    if (existing_spdy_session_) {
        negotiation_.using_spdy = true;
        next_state_ = State::kCreateStream;
    } else {
        ReturnToStateInitConnection(true);
    }
    return OK;
}

/// Whether the connection came as far as TLS with the server: then no proxy is at fault.
bool Job::ReadNegotiation(int result) {
    const bool is_connected = result == OK || IsCertificateError(result);
    if (using_ssl_ && is_connected) {
        if (!socket()->WasProtocolNegotiated()) return true;
        std::string name;
        const NextProtocolStatus status = static_cast<SecureClientSocket&>(*socket()).GetNegotiationResult(name);
        negotiation_.was_negotiated = true;
        negotiation_.protocol = NextProtocolFromName(name);
        negotiation_.using_spdy = IsSpdyEnabledForProcess() && IsSpdyProtocol(negotiation_.protocol);
        net_log_.LogEventWithParameters(NetLogEventType::HTTP_STREAM_REQUEST_PROTO, [&](NetLogDetailLevel) {
            DictValue parameters;
            parameters.Set("next_proto_status", NextProtocolStatusName(status));
            parameters.Set("proto", name);
            return parameters;
        });
        return true;
    }
    if (result == OK && FirstProxy().scheme() == ProxyServer::SCHEME_HTTPS && tunnel_socket().SpdyInUse()) {
        negotiation_.was_negotiated = true;
        negotiation_.protocol = tunnel_socket().ProxyProtocol();
        negotiation_.using_spdy = IsSpdyEnabledForProcess();
    }
    return using_ssl_ && (socket() || connection_->error_state().is_ssl_error);
}

/// When the proxy has a question or an answer of its own. The tunnel that waits is in the handle, or, when there was to be TLS in it,
/// beside.
bool Job::TakeTunnelSocket(int result) {
    if (result != ERR_HTTPS_PROXY_TUNNEL_RESPONSE && result != ERR_PROXY_AUTH_REQUESTED) return false;
    if (auto pending = std::move(connection_->error_state().pending_http_proxy_connection)) connection_ = std::move(pending);
    return true;
}

/// The certificate counts as accepted from here on, though nobody has agreed yet: the job waits until the user has. These settings are good
/// for nothing else.
int Job::HandleCertificateError(int error) {
    socket()->GetSSLInfo(ssl_info_);
    if (ssl_info_.cert) server_ssl_settings_.allowed_bad_certs.push_back({*ssl_info_.cert->cert_handle(), ssl_info_.cert_status});
    const int ignore_all = session_->settings().ignore_certificate_errors ? LOAD_IGNORE_ALL_CERT_ERRORS : 0;
    return IgnoreCertError(error, request_info_.load_flags | ignore_all) ? int(OK) : error;
}

void Job::ResetConnection(bool close_connection) {
    if (close_connection && socket()) socket()->Disconnect();
    if (connection_)
        connection_->Reset();
    else
        connection_ = std::make_unique<ClientSocketHandle>();
    if (request_) request_->LeaveSpdySessionWaitList();
}

void Job::ReturnToStateInitConnection(bool close_connection) {
    ResetConnection(close_connection);
    next_state_ = State::kInitConnection;
}

int Job::DoRestartTunnelAuth() {
    next_state_ = State::kRestartTunnelAuthComplete;
    return tunnel_socket().RestartWithCredentials(IOCallback());
}

int Job::DoRestartTunnelAuthComplete(int result) {
    if (result == ERR_PROXY_AUTH_REQUESTED) return result;
    // These are about the proxy: nobody may take them for the server's.
    if (IsCertificateError(result) || result == ERR_SSL_CLIENT_AUTH_CERT_NEEDED) result = ERR_PROXY_CERTIFICATE_INVALID;
    if (result != OK) return ReconsiderProxyAfterError(result);
    ReturnToStateInitConnection(false);  // the tunnel goes to its pool, and comes back from there
    return OK;
}

// ---- A stream

bool Job::HasFreshSocket() const { return socket() && !connection_->is_reused(); }

int Job::DoCreateStream() {
    next_state_ = State::kCreateStreamComplete;
    if (HasFreshSocket()) {
        if (request_info_.motivation == HttpRequestInfo::Motivation::kPreconnect) socket()->MarkFirstSpeculationKind();
        if (request_info_.motivation == HttpRequestInfo::Motivation::kOmnibox) socket()->MarkSecondSpeculationKind();
    }
    if (negotiation_.using_spdy) return DoCreateSpdyStream();

    const QURL& url = request_info_.url;
    const bool using_proxy = (FirstProxy().scheme() & kHttpProxies) && (url.HasScheme("http") || url.HasScheme("ftp"));
    if (factory_->for_websockets_)
        stream_ = request_->websocket_stream_creator()->CreateBasicStream(std::move(connection_), using_proxy);
    else
        stream_ = std::make_unique<BasicHttpStream>(std::move(connection_), using_proxy);
    return OK;
}

int Job::DoCreateSpdyStream() {
    Check(!stream_, "!stream_.get()");
    if (factory_->for_websockets_) return ERR_NOT_IMPLEMENTED;
    const bool direct = !IsHttpsProxyAndHttpUrl();
    auto session = std::exchange(existing_spdy_session_, {});
    if (!session) {
        session = session_->spdy_session_pool().FindAvailableSession(SpdySessionKeyOf(), net_log_);
        if (const int result = CheckValidityForOrigin(session); result != OK) return result;
    }
    if (!session && socket()) return DoCreateSpdySession(direct);
    if (!session) {  // it was there a moment ago
        ReturnToStateInitConnection(true);
        return OK;
    }
    if (socket()) ResetConnection(true);
    stream_ = std::make_unique<SpdyHttpStream>(session, direct || request_info_.url.HasScheme("https"));
    return OK;
}

int Job::DoCreateSpdySession(bool direct) {
    const auto session = session_->spdy_session_pool().CreateSessionFromSocket(SpdySessionKeyOf(), std::move(connection_), net_log_,
                                                                               spdy_certificate_error_, using_ssl_);
    if (const int result = CheckValidityForOrigin(session); result != OK) return result;
    if (!session) return ERR_CONNECTION_CLOSED;
    if (!session->MeetsHttp2TransportSecurity()) {
        session->CloseSessionOnError(ERR_SPDY_INADEQUATE_TRANSPORT_SECURITY, "");
        return ERR_SPDY_INADEQUATE_TRANSPORT_SECURITY;
    }
    new_spdy_session_ = session;
    new_spdy_session_direct_ = direct;
    opened_spdy_session_ = true;
    session_->http_server_properties().SetSpdyServer(SpdySessionKeyOf().host_port_pair, true);
    stream_ = std::make_unique<SpdyHttpStream>(session, direct || request_info_.url.HasScheme("https"));
    return OK;
}

int Job::DoCreateStreamComplete(int result) {
    if (result == OK) session_->proxy_service().CommitBadProxies(proxy_resolution_, session_->settings().network_delegate);
    return result;
}

int Job::CheckValidityForOrigin(const WeakPtr<SpdySession>& session) const {
    const bool is_valid = !IsSpdyAlternative() || !session || session->CanServeDomain(origin_url_.HostWithoutBrackets());
    return is_valid ? OK : ERR_ALTERNATIVE_CERT_NOT_VALID_FOR_ORIGIN;
}

bool Job::IsHttpsProxyAndHttpUrl() const {
    return FirstProxy().scheme() == ProxyServer::SCHEME_HTTPS && (IsMainJob() ? request_info_.url : origin_url_).HasScheme("http");
}

SpdySessionKey Job::SpdySessionKeyOf() const {
    if (IsHttpsProxyAndHttpUrl())
        return {.host_port_pair = FirstProxy().GetHostPortPair(),
                .proxy = ProxyServer::MakeDirect(),
                .accepted_bad_certs = NameAcceptedBadCerts(request_info_.load_flags, {})};
    return {server_, FirstProxy(), request_info_.privacy_mode, accepted_bad_certs_};
}

}  // namespace net
