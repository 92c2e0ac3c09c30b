/*
 * Supplies the socket pool base with jobs that make transport connections, and logs where requests
 * want to go. The factory turns an order and its parameters into a TransportConnectJob. Both
 * request methods log the destination first and then leave the work to ClientSocketPoolBase.
 */
#include "net/socket/tcp/transport_client_socket_pool.h"

namespace net {

namespace {

class TransportConnectJobFactory : public ConnectJobFactory {
public:
    explicit TransportConnectJobFactory(const TransportServices& services) : services_(services) {}

    // The cast isn't checked at run time: the parameters have to be TransportSocketParams.
    std::unique_ptr<ConnectJob> NewConnectJob(ConnectJob::Order order, std::shared_ptr<const SocketParams> params) const override {
        return std::make_unique<TransportConnectJob>(std::move(order), std::static_pointer_cast<const TransportSocketParams>(params),
                                                     services_);
    }
    Duration ConnectionTimeout() const override { return kTransportConnectTimeout; }

private:
    // Held by value, so the object given to the constructor needn't outlive it.
    const TransportServices services_;
};

}  // namespace

TransportClientSocketPool::TransportClientSocketPool(int max_sockets, int max_sockets_per_group, const TransportServices& services)
    : ClientSocketPoolBase(max_sockets, max_sockets_per_group, std::make_unique<TransportConnectJobFactory>(services)) {
    EnableBackupJobs();
}

int TransportClientSocketPool::RequestSocket(const std::string& group_name, std::shared_ptr<const SocketParams> params,
                                             PriorityLevel priority, ClientSocketHandle* handle, CompletionCallback callback,
                                             const BoundNetLog& net_log) {
    // Must come before the call to the base, for which params is moved away.
    LogDestination(NetLogEventType::TCP_CLIENT_SOCKET_POOL_REQUESTED_SOCKET, *params, net_log);
    return ClientSocketPoolBase::RequestSocket(group_name, std::move(params), priority, handle, std::move(callback), net_log);
}

void TransportClientSocketPool::RequestSockets(const std::string& group_name, std::shared_ptr<const SocketParams> params, int count,
                                               const BoundNetLog& net_log) {
    LogDestination(NetLogEventType::TCP_CLIENT_SOCKET_POOL_REQUESTED_SOCKETS, *params, net_log);
    ClientSocketPoolBase::RequestSockets(group_name, std::move(params), count, net_log);
}

void TransportClientSocketPool::LogDestination(NetLogEventType event, const SocketParams& params, const BoundNetLog& net_log) {
    // Spares making the text when the log isn't capturing.
    if (!net_log.IsCapturing()) return;
    const std::string text = static_cast<const TransportSocketParams&>(params).destination.host_port_pair.Text();
    // Only a pointer to the text is passed, so the text has to live until the log call has
    // returned.
    net_log.LogEventWithParameters(event, NetLog::MakeStringParameterCallback("host_and_port", &text));
}

}  // namespace net
