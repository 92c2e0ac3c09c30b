/*
 * Declares the pool that hands out plain TCP connections on top of the shared pool logic. Requests
 * arrive with the general SocketParams type, and `Params` names the concrete type that callers
 * have to put behind that pointer.
 */
#pragma once
#include "net/socket/pool/client_socket_pool_base.h"
#include "net/socket/tcp/transport_connect_job.h"

namespace net {

/// The lowest pool: TCP connections to hosts by name. Lives on the network thread.
class TransportClientSocketPool : public ClientSocketPoolBase {
public:
    using Params = TransportSocketParams;

    TransportClientSocketPool(int max_sockets, int max_sockets_per_group, const TransportServices& services);

    int RequestSocket(const std::string& group_name, std::shared_ptr<const SocketParams> params, PriorityLevel priority,
                      ClientSocketHandle* handle, CompletionCallback callback, const BoundNetLog& net_log) override;
    void RequestSockets(const std::string& group_name, std::shared_ptr<const SocketParams> params, int count,
                        const BoundNetLog& net_log) override;

protected:
    // Static, as all it works with comes in through the arguments.
    static void LogDestination(NetLogEventType event, const SocketParams& params, const BoundNetLog& net_log);
};

}  // namespace net
