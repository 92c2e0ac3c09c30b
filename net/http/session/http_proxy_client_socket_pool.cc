/*
 * Opens connections to an HTTP or HTTPS proxy and turns them into sockets that reach an endpoint
 * behind it. A connect job first takes a socket from the transport or SSL pool, then either speaks
 * to the proxy over it or opens a stream in a SPDY session. A step that finishes at once calls the
 * next directly; one that must wait resumes through the callback from Then. Ownership of the
 * connection moves along, from transport_ into the tunnel socket or the session, and a usable
 * tunnel socket ends up with the base class.
 */
#include "net/http/session/http_proxy_client_socket_pool.h"

#include "net/base/load_flags.h"
#include "net/spdy/session/spdy_proxy_client_socket.h"

namespace net {

namespace {

/// For the connection to the proxy, and once more for what the two then have to settle.
constexpr Duration kHttpProxyPhaseTimeout = std::chrono::seconds(10);

struct HttpProxyServices {
    TransportClientSocketPool* transport_pool;
    SSLClientSocketPool* ssl_pool;
    NetLog* net_log;

    TransportClientSocketPool* PoolFor(const TransportSocketParams&) const { return transport_pool; }
    SSLClientSocketPool* PoolFor(const SSLSocketParams&) const { return ssl_pool; }
};

///     connect to the proxy --> ask it for the tunnel
///              `--it speaks SPDY--> get a stream --> ask in there
class HttpProxyConnectJob : public ConnectJob {
public:
    HttpProxyConnectJob(Order order, std::shared_ptr<const HttpProxySocketParams> params, const HttpProxyServices& services)
        : ConnectJob(std::move(order), services.net_log), params_(std::move(params)), services_(services) {}

    // The tunnel socket is asked about first because making it moves transport_ away. transport_
    // is also null when a session was found at the start, hence the check before it is used.
    LoadState GetLoadState() const override {
        if (tunnel_socket_) return LoadState::ESTABLISHING_PROXY_TUNNEL;
        return transport_ && !transport_->is_initialized() ? transport_->GetLoadState() : LoadState::IDLE;
    }
    void GetAdditionalErrorState(ClientSocketHandle& handle) override {
        if (!error_response_info_) return;
        handle.error_state().ssl_error_response_info = error_response_info_;
        handle.error_state().is_ssl_error = true;
    }

private:
    // Reports to the proxy delegate only what is known at once. A pending result is reported by
    // Then instead, so an outcome is not told twice.
    int ConnectInternal() override {
        const int result = DoConnectToProxy();
        if (result != ERR_IO_PENDING) TellDelegate(result);
        return result;
    }

    int DoConnectToProxy();
    int DoConnectToProxyComplete(int result);
    int JudgeSSLError(int result);
    int DoHttpProxyConnect();
    int DoHttpProxyConnectComplete(int result);
    int DoSpdyProxyConnect(WeakPtr<SpdySession> session);

    // Wraps a step for a lower layer to call later. If the step is pending again, the next
    // callback takes over and this one stays silent. The job's own delegate is notified last,
    // after which no member is touched. The callback holds a bare this, so it must not run once
    // the job is gone.
    CompletionCallback Then(int (HttpProxyConnectJob::*step)(int)) {
        return [this, step](int result) {
            result = (this->*step)(result);
            if (result == ERR_IO_PENDING) return;
            TellDelegate(result);
            NotifyDelegateOfCompletion(result);
        };
    }
    void TellDelegate(int result) const {
        if (params_->proxy_delegate)
            params_->proxy_delegate->OnTunnelConnectCompleted(params_->endpoint, params_->ProxyHostPortPair(), result);
    }
    HttpProxyClientSocket::Options SocketOptions() const;
    /// Of the sessions with the proxy itself.
    SpdySessionKey ProxySessionKey() const {
        // Lookup and creation both use this key, or a session made by one job would not be found
        // by the next. The proxy is direct because the session ends at the proxy and passes
        // through no other.
        return {.host_port_pair = params_->ProxyHostPortPair(),
                .proxy = ProxyServer::MakeDirect(),
                .accepted_bad_certs = params_->accepted_bad_certs};
    }

    const std::shared_ptr<const HttpProxySocketParams> params_;
    const HttpProxyServices services_;
    std::unique_ptr<ClientSocketHandle> transport_;  // until the tunnel socket has it
    std::shared_ptr<HttpResponseInfo> error_response_info_;
    NextProtocol negotiated_protocol_ = kProtocolUnknown;  // with the proxy
    std::unique_ptr<TunnelClientSocket> tunnel_socket_;
};

int HttpProxyConnectJob::DoConnectToProxy() {
    // With a session already open to the proxy, a tunnel needs just a new stream, so no socket is
    // requested and transport_ stays null.
    if (params_->IsHttpsProxy() && params_->tunnel)
        if (const auto session = params_->spdy_session_pool->FindAvailableSession(ProxySessionKey(), net_log()))
            return DoSpdyProxyConnect(session);
    transport_ = std::make_unique<ClientSocketHandle>();
    const int result = std::visit(
        [this](const auto& params) {
            return transport_->Init(group_name(), params, priority(), Then(&HttpProxyConnectJob::DoConnectToProxyComplete),
                                    services_.PoolFor(*params), net_log());
        },
        params_->proxy_params);
    return result == ERR_IO_PENDING ? result : DoConnectToProxyComplete(result);
}

int HttpProxyConnectJob::DoConnectToProxyComplete(int result) {
    if (result != OK) result = params_->IsHttpsProxy() ? JudgeSSLError(result) : int(ERR_PROXY_CONNECTION_FAILED);
    if (result != OK) return result;
    // Starts the second phase with a full allowance: if reaching the proxy took 8 of its 10
    // seconds, the tunnel still gets 10, not the remaining 2.
    ResetTimer(kHttpProxyPhaseTimeout);
    if (params_->IsHttpsProxy()) negotiated_protocol_ = transport_->socket()->GetNegotiatedProtocol();
    if (!params_->tunnel || !IsSpdyProtocol(negotiated_protocol_)) return DoHttpProxyConnect();

    auto session = params_->spdy_session_pool->FindAvailableSession(ProxySessionKey(), net_log());
    if (session) {  // somebody was faster
        // The spare connection is closed before the handle lets go of it, so that the pool below
        // does not get back a live socket to reuse.
        transport_->socket()->Disconnect();
        transport_->Reset();
    } else {
        session = params_->spdy_session_pool->CreateSessionFromSocket(ProxySessionKey(), std::move(transport_), net_log(), OK, true);
    }
    return DoSpdyProxyConnect(session);
}

/// OK when it is to be ignored.
int HttpProxyConnectJob::JudgeSSLError(int result) {
    // Passed on unchanged, as the mapping at the end would turn it into
    // ERR_PROXY_CONNECTION_FAILED and hide the existing session from the caller.
    if (result == ERR_SPDY_SESSION_ALREADY_EXISTS) return result;
    if (result == ERR_SSL_CLIENT_AUTH_CERT_NEEDED) {
        // Copied, and marked as the proxy's, so that GetAdditionalErrorState can supply it to the
        // handle later and the certificate request is not taken for one from the endpoint.
        error_response_info_ = std::make_shared<HttpResponseInfo>(*transport_->error_state().ssl_error_response_info);
        error_response_info_->client_cert_request->is_proxy = true;
        return result;
    }
    // std::get throws for a plain proxy, so this method may be called only when IsHttpsProxy()
    // holds, as its caller ensures.
    const int load_flags = std::get<std::shared_ptr<const SSLSocketParams>>(params_->proxy_params)->load_flags;
    if (IgnoreCertError(result, load_flags)) return OK;
    if (transport_->socket()) transport_->socket()->Disconnect();
    return IsCertificateError(result) ? ERR_PROXY_CERTIFICATE_INVALID : ERR_PROXY_CONNECTION_FAILED;
}

HttpProxyClientSocket::Options HttpProxyConnectJob::SocketOptions() const {
    return {.user_agent = params_->user_agent,
            .endpoint = params_->endpoint,
            .proxy_server = params_->ProxyHostPortPair(),
            .tunnel = params_->tunnel,
            .https_proxy = params_->IsHttpsProxy(),
            .spdy_proxy = IsSpdyProtocol(negotiated_protocol_),
            .proxy_protocol = negotiated_protocol_};
}

int HttpProxyConnectJob::DoHttpProxyConnect() {
    tunnel_socket_ = std::make_unique<HttpProxyClientSocket>(std::move(transport_), SocketOptions(), params_->auth_cache,
                                                             params_->auth_handler_factory, params_->proxy_delegate);
    const int result = tunnel_socket_->Connect(Then(&HttpProxyConnectJob::DoHttpProxyConnectComplete));
    return result == ERR_IO_PENDING ? result : DoHttpProxyConnectComplete(result);
}

// Ends both routes. The two errors let through still hand over the socket, since the caller needs
// it to answer the password request or read the proxy's reply; on other errors it stays with the
// job.
int HttpProxyConnectJob::DoHttpProxyConnectComplete(int result) {
    if (result == OK || result == ERR_PROXY_AUTH_REQUESTED || result == ERR_HTTPS_PROXY_TUNNEL_RESPONSE)
        SetSocket(std::move(tunnel_socket_));
    // Renamed so that the demand is known to come from the proxy, not from the endpoint.
    return result == ERR_HTTP_1_1_REQUIRED ? int(ERR_PROXY_HTTP_1_1_REQUIRED) : result;
}

int HttpProxyConnectJob::DoSpdyProxyConnect(WeakPtr<SpdySession> session) {
    if (!session) return ERR_CONNECTION_CLOSED;
    WeakPtr<SpdyStream> stream;
    int result = session->CreateStream(SPDY_BIDIRECTIONAL_STREAM, QURL::FromText("https://" + params_->endpoint.Text()), priority(),
                                       net_log(), stream);
    if (result != OK) return result;
    tunnel_socket_ =
        std::make_unique<SpdyProxyClientSocket>(std::move(stream), params_->user_agent, params_->endpoint, params_->ProxyHostPortPair(),
                                                net_log().source(), params_->auth_cache, params_->auth_handler_factory);
    result = tunnel_socket_->Connect(Then(&HttpProxyConnectJob::DoHttpProxyConnectComplete));
    return result == ERR_IO_PENDING ? result : DoHttpProxyConnectComplete(result);
}

class HttpProxyConnectJobFactory : public ConnectJobFactory {
public:
    explicit HttpProxyConnectJobFactory(const HttpProxyServices& services) : services_(services) {}

    std::unique_ptr<ConnectJob> NewConnectJob(ConnectJob::Order order, std::shared_ptr<const SocketParams> params) const override {
        // The cast is unchecked, so the pool must be given HttpProxySocketParams and no other
        // kind.
        return std::make_unique<HttpProxyConnectJob>(std::move(order), std::static_pointer_cast<const HttpProxySocketParams>(params),
                                                     services_);
    }
    Duration ConnectionTimeout() const override { return kHttpProxyPhaseTimeout; }

private:
    const HttpProxyServices services_;
};

}  // namespace

HttpProxySocketParams::HttpProxySocketParams(ProxyParams proxy, HostPortPair endpoint)
    : proxy_params(std::move(proxy)), endpoint(std::move(endpoint)) {
    ignore_limits = std::visit([](const auto& params) { return params->ignore_limits; }, proxy_params);
}

// The reference points into the parameters held by proxy_params, so it is good for as long as this
// object lives.
const HostPortPair& HttpProxySocketParams::ProxyHostPortPair() const {
    if (IsHttpsProxy()) return std::get<std::shared_ptr<const SSLSocketParams>>(proxy_params)->host_and_port;
    return std::get<std::shared_ptr<const TransportSocketParams>>(proxy_params)->destination.host_port_pair;
}

HttpProxyClientSocketPool::HttpProxyClientSocketPool(int max_sockets, int max_sockets_per_group, TransportClientSocketPool* transport_pool,
                                                     SSLClientSocketPool* ssl_pool, NetLog* net_log)
    : ClientSocketPoolBase(max_sockets, max_sockets_per_group,
                           std::make_unique<HttpProxyConnectJobFactory>(HttpProxyServices{transport_pool, ssl_pool, net_log})),
      transport_pool_(transport_pool),
      ssl_pool_(ssl_pool) {
    if (transport_pool) AddLowerLayeredPool(transport_pool);
    if (ssl_pool) AddLowerLayeredPool(ssl_pool);
}

DictValue HttpProxyClientSocketPool::GetInfoAsValue(const std::string& name, const std::string& type, bool include_nested_pools) const {
    // Asked for without nested pools, which are added below. The lower pools are asked with true
    // and so list theirs in turn. With both pools null the list is present but empty.
    DictValue info = ClientSocketPoolBase::GetInfoAsValue(name, type, false);
    if (!include_nested_pools) return info;
    ArrayValue nested;
    if (transport_pool_) nested.emplace_back(transport_pool_->GetInfoAsValue("transport_socket_pool", "transport_socket_pool", true));
    if (ssl_pool_) nested.emplace_back(ssl_pool_->GetInfoAsValue("ssl_socket_pool", "ssl_socket_pool", true));
    info.Set("nested_pools", std::move(nested));
    return info;
}

}  // namespace net
