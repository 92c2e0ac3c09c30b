#pragma once
#include "net/cert/certificate_database.h"
#include "net/http/session/http_proxy_client_socket_pool.h"
#include "net/proxy/proxy_resolution.h"

namespace net {

class HttpNetworkSession;

enum class SocketPoolKind { kNormal, kWebSocket };

/// Owns all socket pools of one kind: two for direct connections, and those that lead through each proxy, which are made when they are
/// first asked for and stay. They lie on each other:
///
///     to the server       transport <-- ssl
///     to a SOCKS proxy    transport <-- SOCKS <-----------.
///     to an HTTP proxy    transport, ssl <-- HTTP proxy <--- ssl through the proxy
///
/// When certificates change, all connections are given up. Lives on the network thread.
class ClientSocketPoolManager : CertificateDatabase::Observer {
public:
    ClientSocketPoolManager(SocketPoolKind kind, HostResolver* host_resolver, const SSLPoolServices& services);
    ~ClientSocketPoolManager() override;

    void FlushPoolsWithError(int error);
    void CloseIdleSocketsInPools();
    void RetireSocketsInPools();

    TransportClientSocketPool* TransportPool() { return transport_pool_.get(); }
    SSLClientSocketPool* SslPool() { return ssl_pool_.get(); }
    SOCKSClientSocketPool* SocksProxyPool(const HostPortPair& proxy);
    HttpProxyClientSocketPool* HttpProxyPool(const HostPortPair& proxy);
    SSLClientSocketPool* SslViaProxyPool(const HostPortPair& proxy);

    ArrayValue PoolsInfoValue() const;

private:
    struct SocksProxyPools;
    struct HttpProxyPools;

    std::unique_ptr<TransportClientSocketPool> MakeTransportPool(int max_sockets) const;
    std::unique_ptr<SSLClientSocketPool> MakeSslPool(int max_sockets, const SSLClientSocketPool::LowerPools& lower_pools) const;
    std::vector<ClientSocketPool*> PoolsFromTheTop();
    void FlushForCertificates() { FlushPoolsWithError(ERR_NETWORK_CHANGED); }
    void OnCertAdded() override { FlushForCertificates(); }
    void OnCACertChanged() override { FlushForCertificates(); }

    const SocketPoolKind kind_;
    HostResolver* const host_resolver_;
    const SSLPoolServices services_;

    // Each stands on those above it.
    const std::unique_ptr<TransportClientSocketPool> transport_pool_;
    const std::unique_ptr<SSLClientSocketPool> ssl_pool_;
    std::map<HostPortPair, std::unique_ptr<SocksProxyPools>> socks_proxies_;
    std::map<HostPortPair, std::unique_ptr<HttpProxyPools>> http_proxies_;
    std::map<HostPortPair, std::unique_ptr<SSLClientSocketPool>> ssl_via_proxy_pools_;
};

/// A connection to a peer with a bad certificate serves only those who take that certificate, too. Empty for whoever takes none.
std::string NameAcceptedBadCerts(int load_flags, const SSLSettings& settings);

enum class SocketGroupKind { kSSL, kNormal, kFTP };

/// A connection that a stream needs.
struct ConnectionOrder {
    SocketGroupKind group = SocketGroupKind::kNormal;
    HostPortPair destination;
    const ProxyResolution& proxies;  // of which the first is taken
    const HttpRequestInfo& request;
    PriorityLevel priority = LOW;
    bool expect_spdy = false;
    const SSLSettings& server_ssl_settings;
    const SSLSettings& proxy_ssl_settings;
    std::function<int(const AddressList&, const BoundNetLog&)> host_resolution_callback;  // or none
    const BoundNetLog& net_log;
};

// Each chooses the pool and tells it what to do. WebSockets go through proxies in tunnels only.
int ConnectHandleForHttpRequest(const ConnectionOrder& order, HttpNetworkSession& session, ClientSocketHandle& handle,
                                CompletionCallback callback);
int ConnectHandleForWebSocketRequest(const ConnectionOrder& order, HttpNetworkSession& session, ClientSocketHandle& handle,
                                     CompletionCallback callback);
void PreconnectForHttpRequest(const ConnectionOrder& order, HttpNetworkSession& session, int socket_count);

}  // namespace net
