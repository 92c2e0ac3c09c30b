#pragma once
#include <variant>

#include "net/http/http_request_info.h"
#include "net/socket/pool/client_socket_pool_base.h"
#include "net/socket/socks/socks_client_socket_pool.h"
#include "net/ssl/ssl_client_socket.h"
#include "net/ssl/ssl_settings_service.h"

namespace net {

class HttpProxyClientSocketPool;
struct HttpProxySocketParams;

struct SSLSocketParams : SocketParams {
    /// What carries the TLS: a connection to the server itself, one through a SOCKS proxy, or a tunnel through an HTTP proxy.
    using LowerParams = std::variant<std::shared_ptr<const TransportSocketParams>, std::shared_ptr<const SOCKSSocketParams>,
                                     std::shared_ptr<const HttpProxySocketParams>>;
    SSLSocketParams(LowerParams lower, HostPortPair server, SSLSettings settings);

    const LowerParams lower_params;
    const HostPortPair host_and_port;
    const SSLSettings ssl_settings;
    PrivacyMode privacy_mode = PrivacyMode::kDisabled;
    int load_flags = 0;
    bool want_spdy_over_npn = false;  // nothing else is of use
};

/// What a pool of TLS connections works with. All that is pointed to outlives it.
struct SSLPoolServices {
    SSLClientSocketContext context;
    ClientSocketFactory* client_socket_factory;
    std::shared_ptr<SSLSettingsService> ssl_settings_service;  // or null
    std::string first_party_domain;                            // measured apart; may be empty
    NetLog* net_log;
};

/// TLS connections, each over one from a pool below. Some failures leave more in the handle than a code: a certificate in error comes with
/// the connection, a wish for a client certificate with its terms, and the challenge of an HTTP proxy with the tunnel that waits for a
/// password. Lives on the network thread.
class SSLClientSocketPool : public ClientSocketPoolBase, SSLSettingsService::Observer {
public:
    using Params = SSLSocketParams;

    /// At least one of them is there.
    struct LowerPools {
        TransportClientSocketPool* transport = nullptr;
        SOCKSClientSocketPool* socks = nullptr;
        HttpProxyClientSocketPool* http_proxy = nullptr;

        TransportClientSocketPool* PoolFor(const TransportSocketParams&) const { return transport; }
        SOCKSClientSocketPool* PoolFor(const SOCKSSocketParams&) const { return socks; }
        HttpProxyClientSocketPool* PoolFor(const HttpProxySocketParams&) const { return http_proxy; }
    };

    SSLClientSocketPool(int max_sockets, int max_sockets_per_group, const LowerPools& lower_pools, const SSLPoolServices& services);
    ~SSLClientSocketPool() override;

    DictValue GetInfoAsValue(const std::string& name, const std::string& type, bool include_nested_pools) const override;

private:
    void OnSSLConfigChanged() override { FlushWithError(ERR_NETWORK_CHANGED); }

    const LowerPools lower_pools_;
    const std::shared_ptr<SSLSettingsService> ssl_settings_service_;
};

}  // namespace net
