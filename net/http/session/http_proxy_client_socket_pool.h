#pragma once
#include "net/http/http_proxy_client_socket.h"
#include "net/http/session/ssl_client_socket_pool.h"
#include "net/spdy/session/spdy_session_pool.h"

namespace net {

struct HttpProxySocketParams : SocketParams {
    /// How the proxy is reached: plainly, or over TLS.
    using ProxyParams = std::variant<std::shared_ptr<const TransportSocketParams>, std::shared_ptr<const SSLSocketParams>>;
    HttpProxySocketParams(ProxyParams proxy, HostPortPair endpoint);

    const ProxyParams proxy_params;
    const HostPortPair endpoint;  // behind it
    bool tunnel = false;          // else the proxy forwards requests
    std::string user_agent;
    std::string accepted_bad_certs;  // of the proxy, as in SpdySessionKey

    // These outlive the pool.
    HttpAuthCache* auth_cache = nullptr;
    AuthSchemeHandlerFactory* auth_handler_factory = nullptr;
    SpdySessionPool* spdy_session_pool = nullptr;
    ProxyDelegate* proxy_delegate = nullptr;  // or null

    bool IsHttpsProxy() const { return std::holds_alternative<std::shared_ptr<const SSLSocketParams>>(proxy_params); }
    const HostPortPair& ProxyHostPortPair() const;
};

/// Connections through one HTTP proxy: each socket is a TunnelClientSocket over a connection to the proxy. One that the proxy asks a
/// password for, or answers with a redirect, is in the handle beside the error. Lives on the network thread.
class HttpProxyClientSocketPool : public ClientSocketPoolBase {
public:
    using Params = HttpProxySocketParams;

    /// Either pool may be null when no parameters ask for it.
    HttpProxyClientSocketPool(int max_sockets, int max_sockets_per_group, TransportClientSocketPool* transport_pool,
                              SSLClientSocketPool* ssl_pool, NetLog* net_log);

    DictValue GetInfoAsValue(const std::string& name, const std::string& type, bool include_nested_pools) const override;

private:
    TransportClientSocketPool* const transport_pool_;
    SSLClientSocketPool* const ssl_pool_;
};

}  // namespace net
