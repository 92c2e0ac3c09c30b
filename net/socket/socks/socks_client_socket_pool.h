#pragma once
#include "net/socket/tcp/transport_client_socket_pool.h"

namespace net {

struct SOCKSSocketParams : SocketParams {
    SOCKSSocketParams(std::shared_ptr<const TransportSocketParams> proxy, bool socks_v5, HostPortPair host_port_pair)
        : transport_params(std::move(proxy)), destination{std::move(host_port_pair)}, is_socks_v5(socks_v5) {
        ignore_limits = transport_params && transport_params->ignore_limits;
    }

    std::shared_ptr<const TransportSocketParams> transport_params;  // to the proxy
    HostResolverRequestInfo destination;
    bool is_socks_v5;
};

/// Connections through a SOCKS proxy, each over one from the transport pool. Lives on the network thread.
class SOCKSClientSocketPool : public ClientSocketPoolBase {
public:
    using Params = SOCKSSocketParams;

    SOCKSClientSocketPool(int max_sockets, int max_sockets_per_group, HostResolver* host_resolver,
                          TransportClientSocketPool* transport_pool, NetLog* net_log);

    DictValue GetInfoAsValue(const std::string& name, const std::string& type, bool include_nested_pools) const override;

private:
    TransportClientSocketPool* const transport_pool_;
};

}  // namespace net
