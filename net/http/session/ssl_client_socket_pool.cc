/*
 * Makes TLS connections for a socket pool: first a connection from a lower pool, then the
 * handshake over it. SSLConnectJob asks the lower pool that fits its parameters and goes on in
 * steps, which either finish at once or return ERR_IO_PENDING and come back through Then. What a
 * failed job has learned, such as a proxy's answer or the request for a client certificate, goes
 * to the handle through GetAdditionalErrorState. The factory gives each job the lower pools and
 * the services, and the pool layers itself on those same pools.
 */
#include "net/http/session/ssl_client_socket_pool.h"

#include "net/base/hosts_and_ports.h"
#include "net/http/http_response_info.h"
#include "net/http/session/http_proxy_client_socket_pool.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/ssl/ssl_connection_status.h"

namespace net {

namespace {

/// Whatever the connection below has taken.
constexpr Duration kSSLHandshakeTimeout = std::chrono::seconds(30);

HistogramSite LatencySite(const char* name) {
    return HistogramSite::Times(name, std::chrono::milliseconds(1), std::chrono::minutes(1), 100);
}

const HistogramSite kConnectionError = HistogramSite::Sparse("Net.SSL_Connection_Error");
const HistogramSite kVersion = HistogramSite::Linear("Net.SSLVersion", 1, 8, 9);
const HistogramSite kCipherSuite = HistogramSite::Sparse("Net.SSL_CipherSuite");
const HistogramSite kSpdyLatency = LatencySite("Net.SpdyConnectionLatency_2");
const HistogramSite kLatency = LatencySite("Net.SSL_Connection_Latency_2");
const HistogramSite kResumeLatency = LatencySite("Net.SSL_Connection_Latency_Resume_Handshake");
const HistogramSite kFullLatency = LatencySite("Net.SSL_Connection_Latency_Full_Handshake");
const HistogramSite kFirstPartyLatency = LatencySite("Net.SSL_Connection_Latency_Quemba2");
const HistogramSite kFirstPartyResumeLatency = LatencySite("Net.SSL_Connection_Latency_Quemba_Resume_Handshake");
const HistogramSite kFirstPartyFullLatency = LatencySite("Net.SSL_Connection_Latency_Quemba_Full_Handshake");

void RecordByHandshake(SSLInfo::HandshakeType type, Duration latency, const HistogramSite& resume, const HistogramSite& full) {
    if (type == SSLInfo::HANDSHAKE_RESUME) resume.AddTime(latency);
    if (type == SSLInfo::HANDSHAKE_FULL) full.AddTime(latency);
}

///     the connection below --> the handshake
class SSLConnectJob : public ConnectJob {
public:
    SSLConnectJob(Order order, std::shared_ptr<const SSLSocketParams> params, const SSLClientSocketPool::LowerPools& lower_pools,
                  const SSLPoolServices& services)
        : ConnectJob(std::move(order), services.net_log), params_(std::move(params)), lower_pools_(lower_pools), services_(services) {}

    // Looks from the last stage back. Once ssl_socket_ is there, transport_ has been moved into it
    // and is null.
    LoadState GetLoadState() const override {
        if (ssl_socket_) return LoadState::SSL_HANDSHAKE;
        if (!transport_) return LoadState::IDLE;
        return transport_->is_initialized() ? LoadState::ESTABLISHING_PROXY_TUNNEL : transport_->GetLoadState();
    }
    void GetAdditionalErrorState(ClientSocketHandle& handle) override;

private:
    int ConnectInternal() override;
    int DoLowerConnectComplete(int result);
    int DoSSLConnect();
    int DoSSLConnectComplete(int result);
    void RecordLatency() const;
    // For steps that end later. A step that ends at once returns its result up to
    // ConnectInternal's caller instead, without telling the delegate. Nothing touches the job
    // after the notification.
    CompletionCallback Then(int (SSLConnectJob::*step)(int)) {
        return [this, step](int result) {
            result = (this->*step)(result);
            if (result != ERR_IO_PENDING) NotifyDelegateOfCompletion(result);
        };
    }

    const std::shared_ptr<const SSLSocketParams> params_;
    const SSLClientSocketPool::LowerPools lower_pools_;
    // Refers to the factory's copy, so the factory has to outlive its jobs.
    const SSLPoolServices& services_;
    std::unique_ptr<ClientSocketHandle> transport_;  // until the handshake
    std::unique_ptr<SecureClientSocket> ssl_socket_;
    HttpResponseInfo error_response_info_;
    ConnectionAttempts connection_attempts_;
    IPAndPort server_address_;  // none through a proxy
};

int SSLConnectJob::ConnectInternal() {
    transport_ = std::make_unique<ClientSocketHandle>();
    // The kind of parameters in the variant decides which lower pool is asked. A result at once
    // takes the same next step that the callback would take.
    const int result = std::visit(
        [this](const auto& params) {
            return transport_->Init(group_name(), params, priority(), Then(&SSLConnectJob::DoLowerConnectComplete),
                                    lower_pools_.PoolFor(*params), net_log());
        },
        params_->lower_params);
    return result == ERR_IO_PENDING ? result : DoLowerConnectComplete(result);
}

int SSLConnectJob::DoLowerConnectComplete(int result) {
    // Only a direct connection has the server at its other end; through a proxy the address would
    // be the proxy's.
    if (std::holds_alternative<std::shared_ptr<const TransportSocketParams>>(params_->lower_params)) {
        connection_attempts_ = transport_->connection_attempts();
        if (result == OK) transport_->socket()->GetPeerAddress(server_address_);
    }
    if (result == ERR_SSL_CLIENT_AUTH_CERT_NEEDED) {  // it is the proxy that wants to know who we are
        if (const auto& info = transport_->error_state().ssl_error_response_info) error_response_info_ = *info;
    } else if (result == ERR_PROXY_AUTH_REQUESTED || result == ERR_HTTPS_PROXY_TUNNEL_RESPONSE) {
        // With these two errors the handle still holds the tunnel's socket, on which the cast
        // relies. The answer is copied, as the connection may be handed on later.
        error_response_info_ = *static_cast<TunnelClientSocket*>(transport_->socket())->ConnectResponseInfo();
    }
    return result < 0 ? result : DoSSLConnect();
}

int SSLConnectJob::DoSSLConnect() {
    ResetTimer(kSSLHandshakeTimeout);
    // Neither looking up the name nor waiting for a socket counts as connecting.
    const ConnectTiming& below = transport_->connect_timing();
    // A reused connection was made for an earlier request, and its times have nothing to do with
    // this job.
    if (!transport_->is_reused() && !below.connect_start.IsNull()) {
        connect_timing_.connect_start = below.connect_start;
        connect_timing_.dns_start = below.dns_start;
        connect_timing_.dns_end = below.dns_end;
    }
    connect_timing_.ssl_start = TimeTicks::Now();

    // A copy, because other jobs share the services. The prefix gives privacy mode a part of the
    // session cache to itself, so that no TLS session is resumed across the two modes.
    SSLClientSocketContext context = services_.context;
    if (params_->privacy_mode == PrivacyMode::kEnabled) context.ssl_session_cache_shard.insert(0, "pm/");
    ssl_socket_ = services_.client_socket_factory->CreateSSLClientSocket(std::move(transport_), params_->host_and_port,
                                                                         params_->ssl_settings, context);
    const int result = ssl_socket_->Connect(Then(&SSLConnectJob::DoSSLConnectComplete));
    return result == ERR_IO_PENDING ? result : DoSSLConnectComplete(result);
}

int SSLConnectJob::DoSSLConnectComplete(int result) {
    connect_timing_.ssl_end = TimeTicks::Now();
    // Through a proxy the address is empty and nothing is noted. A certificate error counts as a
    // failed attempt, too.
    if (result != OK && !server_address_.address.empty()) connection_attempts_.push_back({std::exchange(server_address_, {}), result});
    // Comes before the result is looked at: unless SPDY was agreed on, such a job ends with this
    // error even if the handshake itself failed. It then counts in no histogram and gives out no
    // socket.
    if (params_->want_spdy_over_npn && !IsSpdyProtocol(ssl_socket_->GetNegotiatedProtocol())) return ERR_NPN_NEGOTIATION_FAILED;

    // Has to come before SetSocket, since RecordLatency asks ssl_socket_, which is null once
    // moved.
    if (IgnoreCertError(result, params_->load_flags)) RecordLatency();
    kConnectionError.Add(std::abs(result));
    // The socket is handed over despite a certificate error, so that whoever asked for it can
    // still decide to go on.
    if (result == OK || IsCertificateError(result)) {
        SetSocket(std::move(ssl_socket_));
    } else if (result == ERR_SSL_CLIENT_AUTH_CERT_NEEDED) {
        // Here ssl_socket_ stays with the job, and GetAdditionalErrorState asks it for the failure
        // state.
        error_response_info_.client_cert_request = std::make_shared<SSLCertRequestInfo>();
        ssl_socket_->GetSSLCertRequestInfo(*error_response_info_.client_cert_request);
    }
    return result;
}

void SSLConnectJob::RecordLatency() const {
    const Duration latency = connect_timing_.ssl_end - connect_timing_.ssl_start;
    if (params_->want_spdy_over_npn) kSpdyLatency.AddTime(latency);
    kLatency.AddTime(latency);
    SSLInfo info;
    ssl_socket_->GetSSLInfo(info);
    // The shift binds before the mask, so this takes bits 20 to 22: 0x300000 gives 3.
    kVersion.Add(info.connection_status >> 20 & 7);
    kCipherSuite.Add(CipherSuiteOfConnectionStatus(info.connection_status));
    RecordByHandshake(info.handshake_type, latency, kResumeLatency, kFullLatency);

    // First-party hosts count twice, above and in histograms of their own.
    if (!IsFirstPartyServiceHost(params_->host_and_port.host, services_.first_party_domain)) return;
    kFirstPartyLatency.AddTime(latency);
    RecordByHandshake(info.handshake_type, latency, kFirstPartyResumeLatency, kFirstPartyFullLatency);
}

void SSLConnectJob::GetAdditionalErrorState(ClientSocketHandle& handle) {
    ClientSocketHandle::ErrorState& state = handle.error_state();
    // Headers mean that a proxy has answered. Its connection goes along, so that the answer can
    // still be dealt with there, and transport_ is null afterwards.
    if (error_response_info_.headers) state.pending_http_proxy_connection = std::move(transport_);
    state.ssl_error_response_info = std::make_shared<HttpResponseInfo>(error_response_info_);
    // The start is set only when the handshake begins, so an error of the connection below isn't
    // taken for one of TLS.
    if (!connect_timing_.ssl_start.IsNull()) state.is_ssl_error = true;
    if (ssl_socket_) state.ssl_failure_state = ssl_socket_->GetSSLFailureState();
    handle.set_connection_attempts(connection_attempts_);
}

class SSLConnectJobFactory : public ConnectJobFactory {
public:
    SSLConnectJobFactory(const SSLClientSocketPool::LowerPools& lower_pools, const SSLPoolServices& services)
        : lower_pools_(lower_pools), services_(services) {
        if (lower_pools.transport) timeout_ = std::max(timeout_, lower_pools.transport->ConnectionTimeout());
        if (lower_pools.socks) timeout_ = std::max(timeout_, lower_pools.socks->ConnectionTimeout());
        if (lower_pools.http_proxy) timeout_ = std::max(timeout_, lower_pools.http_proxy->ConnectionTimeout());
        // Connecting and the handshake come one after the other, so their times add up.
        // DoSSLConnect later sets the timer anew for the second part.
        timeout_ = timeout_ + kSSLHandshakeTimeout;
    }

    std::unique_ptr<ConnectJob> NewConnectJob(ConnectJob::Order order, std::shared_ptr<const SocketParams> params) const override {
        // The cast is unchecked: this pool must be given nothing but SSLSocketParams.
        return std::make_unique<SSLConnectJob>(std::move(order), std::static_pointer_cast<const SSLSocketParams>(params), lower_pools_,
                                               services_);
    }
    Duration ConnectionTimeout() const override { return timeout_; }

private:
    const SSLClientSocketPool::LowerPools lower_pools_;
    const SSLPoolServices services_;
    Duration timeout_;
};

}  // namespace

SSLSocketParams::SSLSocketParams(LowerParams lower, HostPortPair server, SSLSettings settings)
    : lower_params(std::move(lower)), host_and_port(std::move(server)), ssl_settings(std::move(settings)) {
    // Reads the member, because `lower` has been moved from by now. The pointer inside must not be
    // null.
    ignore_limits = std::visit([](const auto& params) { return params->ignore_limits; }, lower_params);
}

SSLClientSocketPool::SSLClientSocketPool(int max_sockets, int max_sockets_per_group, const LowerPools& lower_pools,
                                         const SSLPoolServices& services)
    : ClientSocketPoolBase(max_sockets, max_sockets_per_group, std::make_unique<SSLConnectJobFactory>(lower_pools, services)),
      lower_pools_(lower_pools),
      ssl_settings_service_(services.ssl_settings_service) {
    // The destructor has to take this back, or the service would call a pool that is gone.
    if (ssl_settings_service_) ssl_settings_service_->AddObserver(this);
    if (lower_pools.transport) AddLowerLayeredPool(lower_pools.transport);
    if (lower_pools.socks) AddLowerLayeredPool(lower_pools.socks);
    if (lower_pools.http_proxy) AddLowerLayeredPool(lower_pools.http_proxy);
}

SSLClientSocketPool::~SSLClientSocketPool() {
    if (ssl_settings_service_) ssl_settings_service_->RemoveObserver(this);
}

DictValue SSLClientSocketPool::GetInfoAsValue(const std::string& name, const std::string& type, bool include_nested_pools) const {
    // The base is told to leave nested pools out, since they are added below.
    DictValue info = ClientSocketPoolBase::GetInfoAsValue(name, type, false);
    if (!include_nested_pools) return info;
    ArrayValue nested;
    const auto add = [&nested](const ClientSocketPool* pool, const char* kind, bool include_nested) {
        if (pool) nested.emplace_back(pool->GetInfoAsValue(kind, kind, include_nested));
    };
    add(lower_pools_.transport, "transport_socket_pool", false);
    add(lower_pools_.socks, "socks_pool", true);
    add(lower_pools_.http_proxy, "http_proxy_pool", true);
    info.Set("nested_pools", std::move(nested));
    return info;
}

}  // namespace net
