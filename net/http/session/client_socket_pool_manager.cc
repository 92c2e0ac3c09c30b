/*
 * Builds the layered socket pools of one kind and finds the way for each ConnectionOrder through
 * them. WithPoolFor is the path that all orders take: it settles the endpoint, names the group,
 * lets ParamsBuilder nest the parameters from the server down to the transport, and picks the pool
 * that matches the outermost layer. The public functions differ only in the kind of pools and in
 * what they ask of the chosen one. Upper pools are given bare pointers to the lower ones, so lower
 * pools must be made first and destroyed last.
 */
#include "net/http/session/client_socket_pool_manager.h"

#include "net/base/load_flags.h"
#include "net/http/session/http_network_session.h"
#include "net/socket/websocket/websocket_transport_client_socket_pool.h"
#include "platform/base/encoding.h"
#include "platform/system/security.h"

namespace net {

namespace {

constexpr int kMaxSocketsPerPool = 256;
constexpr int kMaxSocketsPerProxyServer = 32;
// The limit for WebSockets reaches the SSL and proxy pools only; their transport pool is made
// without a limit for each group.
constexpr int MaxSocketsPerGroup(SocketPoolKind kind) { return kind == SocketPoolKind::kWebSocket ? 30 : 6; }

}  // namespace

// ---- The pools

struct ClientSocketPoolManager::SocksProxyPools {
    // Members are destroyed from the last to the first, so the SOCKS pool goes before the
    // transport pool whose address it was given.
    std::unique_ptr<TransportClientSocketPool> transport;
    std::unique_ptr<SOCKSClientSocketPool> socks;
};

struct ClientSocketPoolManager::HttpProxyPools {
    // One transport pool leads to proxies that are spoken to in the clear, the other lies under
    // TLS to the proxy. The order of these members is that of the layers, lowest first, so that
    // destruction begins at the top.
    std::unique_ptr<TransportClientSocketPool> plain_transport, ssl_transport;
    std::unique_ptr<SSLClientSocketPool> ssl;
    std::unique_ptr<HttpProxyClientSocketPool> http_proxy;
};

// Members are initialized in the order of their declaration in the class, not of this list. The
// Make functions read kind_, host_resolver_ and services_, and the SSL pool needs transport_pool_,
// so those must stay declared before.
ClientSocketPoolManager::ClientSocketPoolManager(SocketPoolKind kind, HostResolver* host_resolver, const SSLPoolServices& services)
    : kind_(kind),
      host_resolver_(host_resolver),
      services_(services),
      transport_pool_(MakeTransportPool(kMaxSocketsPerPool)),
      ssl_pool_(MakeSslPool(kMaxSocketsPerPool, {.transport = transport_pool_.get()})) {}

ClientSocketPoolManager::~ClientSocketPoolManager() = default;

std::unique_ptr<TransportClientSocketPool> ClientSocketPoolManager::MakeTransportPool(int max_sockets) const {
    const TransportServices services{host_resolver_, services_.client_socket_factory, services_.net_log};
    if (kind_ == SocketPoolKind::kWebSocket) return std::make_unique<WebSocketTransportClientSocketPool>(max_sockets, services);
    return std::make_unique<TransportClientSocketPool>(max_sockets, MaxSocketsPerGroup(kind_), services);
}

std::unique_ptr<SSLClientSocketPool> ClientSocketPoolManager::MakeSslPool(int max_sockets,
                                                                          const SSLClientSocketPool::LowerPools& lower_pools) const {
    return std::make_unique<SSLClientSocketPool>(max_sockets, MaxSocketsPerGroup(kind_), lower_pools, services_);
}

SOCKSClientSocketPool* ClientSocketPoolManager::SocksProxyPool(const HostPortPair& proxy) {
    // A proxy that is new gets an empty pointer here, which the block below fills. The key has no
    // scheme: SOCKS4 and SOCKS5 at one address share these pools, and only the prefix from
    // GroupName keeps their connections apart.
    auto& pools = socks_proxies_[proxy];
    if (!pools) {
        pools = std::make_unique<SocksProxyPools>();
        pools->transport = MakeTransportPool(kMaxSocketsPerProxyServer);
        pools->socks = std::make_unique<SOCKSClientSocketPool>(kMaxSocketsPerProxyServer, MaxSocketsPerGroup(kind_), host_resolver_,
                                                               pools->transport.get(), services_.net_log);
    }
    return pools->socks.get();
}

HttpProxyClientSocketPool* ClientSocketPoolManager::HttpProxyPool(const HostPortPair& proxy) {
    auto& pools = http_proxies_[proxy];
    if (!pools) {
        pools = std::make_unique<HttpProxyPools>();
        pools->plain_transport = MakeTransportPool(kMaxSocketsPerProxyServer);
        pools->ssl_transport = MakeTransportPool(kMaxSocketsPerProxyServer);
        // Both transport pools exist by now; this one must get ssl_transport, while the HTTP proxy
        // pool below gets plain_transport and reaches the other through SSL.
        pools->ssl = MakeSslPool(kMaxSocketsPerProxyServer, {.transport = pools->ssl_transport.get()});
        pools->http_proxy = std::make_unique<HttpProxyClientSocketPool>(kMaxSocketsPerProxyServer, MaxSocketsPerGroup(kind_),
                                                                        pools->plain_transport.get(), pools->ssl.get(), services_.net_log);
    }
    return pools->http_proxy.get();
}

SSLClientSocketPool* ClientSocketPoolManager::SslViaProxyPool(const HostPortPair& proxy) {
    auto& pool = ssl_via_proxy_pools_[proxy];
    // The key does not tell which scheme the proxy has, so both lower pools are made and handed
    // over. The first call for a proxy thus leaves an entry in all three maps, whichever branch
    // its connections take.
    if (!pool) pool = MakeSslPool(kMaxSocketsPerProxyServer, {.socks = SocksProxyPool(proxy), .http_proxy = HttpProxyPool(proxy)});
    return pool.get();
}

// Lists each pool before those that it stands on. If an upper pool gives a connection back while
// it is being flushed, the turn of the lower pool is still to come. A new layer must be put in at
// its height, not just at the end.
std::vector<ClientSocketPool*> ClientSocketPoolManager::PoolsFromTheTop() {
    std::vector<ClientSocketPool*> pools;
    for (const auto& [proxy, pool] : ssl_via_proxy_pools_) pools.push_back(pool.get());
    for (const auto& [proxy, of] : http_proxies_)
        pools.insert(pools.end(), {of->http_proxy.get(), of->ssl.get(), of->ssl_transport.get(), of->plain_transport.get()});
    for (const auto& [proxy, of] : socks_proxies_) pools.insert(pools.end(), {of->socks.get(), of->transport.get()});
    pools.insert(pools.end(), {ssl_pool_.get(), transport_pool_.get()});
    return pools;
}

void ClientSocketPoolManager::FlushPoolsWithError(int error) {
    for (ClientSocketPool* pool : PoolsFromTheTop()) pool->FlushWithError(error);
}

void ClientSocketPoolManager::CloseIdleSocketsInPools() {
    for (ClientSocketPool* pool : PoolsFromTheTop()) pool->CloseIdleSockets();
}

void ClientSocketPoolManager::RetireSocketsInPools() {
    for (ClientSocketPool* pool : PoolsFromTheTop()) pool->RetireSockets();
}

// The transport and SSL pools under a proxy get no entry of their own; only the topmost pool of
// each proxy entry is asked.
ArrayValue ClientSocketPoolManager::PoolsInfoValue() const {
    ArrayValue list{transport_pool_->GetInfoAsValue("transport_socket_pool", "transport_socket_pool", false),
                    ssl_pool_->GetInfoAsValue("ssl_socket_pool", "ssl_socket_pool", false)};
    for (const auto& [proxy, pools] : http_proxies_)
        list.emplace_back(pools->http_proxy->GetInfoAsValue(proxy.Text(), "http_proxy_socket_pool", true));
    for (const auto& [proxy, pools] : socks_proxies_)
        list.emplace_back(pools->socks->GetInfoAsValue(proxy.Text(), "socks_socket_pool", true));
    for (const auto& [proxy, pool] : ssl_via_proxy_pools_)
        list.emplace_back(pool->GetInfoAsValue(proxy.Text(), "ssl_socket_pool_for_proxies", false));
    return list;
}

// ---- The way to the right one

std::string NameAcceptedBadCerts(int load_flags, const SSLSettings& settings) {
    // Who takes any certificate needs no list, so this flag wins and the settings are not looked
    // at.
    if (load_flags & LOAD_IGNORE_ALL_CERT_ERRORS) return "anycert/";
    if (settings.allowed_bad_certs.empty()) return "";
    // The digest keeps the name at one length however many certificates there are. They are joined
    // in the order of the list, so the same ones in another order give another name.
    std::string certs;
    for (const auto& one : settings.allowed_bad_certs) certs += one.der;
    return "cert:" + dulm::base64FromBytes(dulm::sha256(certs)) + "/";
}

namespace {

// Tells which certificates matter for the group. For an SSL order they are those of the server.
// For others TLS can occur only on the way to an HTTPS proxy, where the flag counts but no list of
// single certificates does; without such a proxy the name stays empty.
std::string AcceptedBadCerts(const ConnectionOrder& order) {
    if (order.group == SocketGroupKind::kSSL) return NameAcceptedBadCerts(order.request.load_flags, order.server_ssl_settings);
    const bool uses_tls = order.proxies.proxy_list.First().scheme() == ProxyServer::SCHEME_HTTPS;
    return uses_tls ? NameAcceptedBadCerts(order.request.load_flags, {}) : "";
}

/// Connections of one group can stand in for each other.
std::string GroupName(const ConnectionOrder& order, const HostPortPair& endpoint) {
    // Each part is put in front of the earlier ones, so the last one added is read first. If Text
    // gives b:443, an SSL order held to TLS 1.2 (0x0303) where more is supported becomes
    // ssl(max:3.3)/b:443. Taking any certificate makes it anycert/ssl(max:3.3)/b:443, and a SOCKS5
    // proxy with privacy mode makes it pm/socks5/anycert/ssl(max:3.3)/b:443. Whatever makes two
    // connections unfit to replace each other has to show up here.
    std::string name = endpoint.Text();
    if (order.group == SocketGroupKind::kFTP) name.insert(0, "ftp/");
    if (order.group == SocketGroupKind::kSSL) {
        const SSLSettings& ssl = order.server_ssl_settings;
        std::string prefix = "ssl/";
        if (ssl.max_version != MaxSupportedTLSVersion()) {
            Check(ssl.max_version >= kTLS10 && ssl.max_version <= kTLS12, "ssl.max_version");
            prefix = "ssl(max:3." + std::to_string(ssl.max_version & 0xFF) + ")/";
        }
        name.insert(0, prefix);
    }
    name.insert(0, AcceptedBadCerts(order));
    const ProxyServer& proxy = order.proxies.proxy_list.First();
    if (proxy.scheme() == ProxyServer::SCHEME_SOCKS5) name.insert(0, "socks5/");
    if (proxy.scheme() == ProxyServer::SCHEME_SOCKS4) name.insert(0, "socks4/");
    if (order.request.privacy_mode == PrivacyMode::kEnabled) name.insert(0, "pm/");
    return name;
}

/// Turns an order into the parameters of the pools on its way.
class ParamsBuilder {
public:
    // Keeps references to the order and the session, so a builder must not outlive the call it was
    // made for. The flags are a copy, because the session's setting may add one while the request
    // stays as it is.
    ParamsBuilder(const ConnectionOrder& order, HttpNetworkSession& session, bool force_tunnel)
        : order_(order), session_(session), force_tunnel_(force_tunnel), load_flags_(order.request.load_flags) {
        if (session.settings().ignore_certificate_errors) load_flags_ |= LOAD_IGNORE_ALL_CERT_ERRORS;
    }

    std::shared_ptr<const TransportSocketParams> Transport(const HostPortPair& endpoint, bool combine_connect_and_write) const {
        // Any one of the three flags is enough: a request that distrusts the cache has its host
        // looked up anew as well.
        const bool bypass_cache = load_flags_ & (LOAD_VALIDATE_CACHE | LOAD_BYPASS_CACHE | LOAD_DISABLE_CACHE);
        const auto params = std::make_shared<TransportSocketParams>(endpoint, bypass_cache);
        params->ignore_limits = load_flags_ & LOAD_IGNORE_LIMITS;
        params->host_resolution_callback = order_.host_resolution_callback;
        params->combine_connect_and_write = combine_connect_and_write;
        return params;
    }
    std::shared_ptr<const SSLSocketParams> Ssl(SSLSocketParams::LowerParams lower, const HostPortPair& server, const SSLSettings& settings,
                                               PrivacyMode privacy_mode) const {
        const auto params = std::make_shared<SSLSocketParams>(std::move(lower), server, settings);
        params->privacy_mode = privacy_mode;
        params->load_flags = load_flags_;
        params->want_spdy_over_npn = order_.expect_spdy;
        return params;
    }
    std::shared_ptr<const SOCKSSocketParams> Socks(const HostPortPair& endpoint) const {
        // The transport leads to the proxy, while the endpoint is what the proxy is asked to
        // reach.
        return std::make_shared<SOCKSSocketParams>(Transport(Proxy().GetHostPortPair(), false),
                                                   Proxy().scheme() == ProxyServer::SCHEME_SOCKS5, endpoint);
    }
    std::shared_ptr<const HttpProxySocketParams> HttpProxy(const HostPortPair& endpoint) const {
        const HostPortPair& proxy = Proxy().GetHostPortPair();
        HttpProxySocketParams::ProxyParams to_proxy;
        // This leg has the proxy's own SSL settings, and privacy mode is off for it whatever the
        // request says; that mode concerns the server and is passed in WithPoolFor.
        if (Proxy().scheme() == ProxyServer::SCHEME_HTTPS)
            to_proxy = Ssl(Transport(proxy, FastOpenForSsl()), proxy, order_.proxy_ssl_settings, PrivacyMode::kDisabled);
        else
            to_proxy = Transport(proxy, false);
        const auto params = std::make_shared<HttpProxySocketParams>(std::move(to_proxy), endpoint);
        order_.request.extra_headers.FindHeaderValue("User-Agent", params->user_agent);
        params->accepted_bad_certs = NameAcceptedBadCerts(order_.request.load_flags, {});
        // TLS to the server has to pass the proxy unread, which takes a tunnel. WebSockets force
        // one even without TLS. Other requests are handed to the proxy itself.
        params->tunnel = order_.group == SocketGroupKind::kSSL || force_tunnel_;
        // These are addresses of things that the session owns, so the parameters must not be used
        // after the session is gone.
        params->auth_cache = &session_.http_auth_cache();
        params->auth_handler_factory = session_.settings().auth_handler_factory;
        params->spdy_session_pool = &session_.spdy_session_pool();
        params->proxy_delegate = session_.settings().proxy_delegate;
        return params;
    }
    // What lies below TLS to the server. With an HTTPS proxy this nests twice: TLS to the server,
    // in a tunnel, in TLS to the proxy, on a transport to the proxy.
    SSLSocketParams::LowerParams BelowSsl(const HostPortPair& endpoint) const {
        if (Proxy().IsDirect()) return Transport(endpoint, FastOpenForSsl());
        if (IsSocks()) return Socks(endpoint);
        return HttpProxy(endpoint);
    }
    // Schemes are single bits, so one mask asks for both versions.
    bool IsSocks() const { return Proxy().scheme() & (ProxyServer::SCHEME_SOCKS4 | ProxyServer::SCHEME_SOCKS5); }
    const ProxyServer& Proxy() const { return order_.proxies.proxy_list.First(); }

private:
    // TCP Fast Open may deliver the first bytes twice. A TLS handshake can bear that, but a plain
    // request could be carried out twice, so the transports without TLS pass false.
    bool FastOpenForSsl() const { return session_.settings().tcp_fast_open_for_ssl; }

    const ConnectionOrder& order_;
    HttpNetworkSession& session_;
    const bool force_tunnel_;
    int load_flags_;
};

/// Calls `use(pool, group_name, params)`.
template <class Use>
auto WithPoolFor(const ConnectionOrder& order, HttpNetworkSession& session, SocketPoolKind kind, Use use) {
    HostPortPair endpoint = order.destination;
    const bool is_ssl = order.group == SocketGroupKind::kSSL;
    const uint16_t fixed_port = is_ssl ? session.settings().fixed_https_port : session.settings().fixed_http_port;
    // Zero means that no port is fixed. The change comes before the name and the parameters are
    // made, so both agree: with fixed_https_port 8443, b:443 becomes b:8443 in each. The port of
    // the proxy is left alone.
    if (fixed_port != 0) endpoint.port = fixed_port;

    const std::string group_name = GroupName(order, endpoint);
    const ParamsBuilder build(order, session, kind == SocketPoolKind::kWebSocket);
    const HostPortPair& proxy = build.Proxy().GetHostPortPair();
    ClientSocketPoolManager& pools = session.pool_manager(kind);
    // Direct orders are told apart before a proxy's pools are asked for, as asking makes them. All
    // branches return what `use` returns, so it must give the same type for every kind of pool.
    if (is_ssl)
        return use(build.Proxy().IsDirect() ? pools.SslPool() : pools.SslViaProxyPool(proxy), group_name,
                   build.Ssl(build.BelowSsl(endpoint), endpoint, order.server_ssl_settings, order.request.privacy_mode));
    if (build.Proxy().IsDirect()) return use(pools.TransportPool(), group_name, build.Transport(endpoint, false));
    if (build.IsSocks()) return use(pools.SocksProxyPool(proxy), group_name, build.Socks(endpoint));
    return use(pools.HttpProxyPool(proxy), group_name, build.HttpProxy(endpoint));
}

int ConnectHandle(const ConnectionOrder& order, HttpNetworkSession& session, SocketPoolKind kind, ClientSocketHandle& handle,
                  CompletionCallback callback) {
    // Exactly one branch of WithPoolFor calls this, and once, so the callback may be moved away.
    // Pool and parameters are `auto` because their types change together from branch to branch.
    return WithPoolFor(order, session, kind, [&](auto* pool, const std::string& group_name, const auto& params) {
        return handle.Init(group_name, params, order.priority, std::move(callback), pool, order.net_log);
    });
}

}  // namespace

int ConnectHandleForHttpRequest(const ConnectionOrder& order, HttpNetworkSession& session, ClientSocketHandle& handle,
                                CompletionCallback callback) {
    return ConnectHandle(order, session, SocketPoolKind::kNormal, handle, std::move(callback));
}

int ConnectHandleForWebSocketRequest(const ConnectionOrder& order, HttpNetworkSession& session, ClientSocketHandle& handle,
                                     CompletionCallback callback) {
    return ConnectHandle(order, session, SocketPoolKind::kWebSocket, handle, std::move(callback));
}

// Goes through WithPoolFor like a real request, so the spare sockets lie in the very group where
// that request will look. No handle takes them; they stay with the pool.
void PreconnectForHttpRequest(const ConnectionOrder& order, HttpNetworkSession& session, int socket_count) {
    WithPoolFor(order, session, SocketPoolKind::kNormal, [&](auto* pool, const std::string& group_name, const auto& params) {
        pool->RequestSockets(group_name, params, socket_count, order.net_log);
    });
}

}  // namespace net
