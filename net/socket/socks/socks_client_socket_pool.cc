/*
 * Makes sockets that reach their destination through a SOCKS proxy, on top of the transport pool.
 * For each socket the pool's factory creates a job, which first gets a connection to the proxy
 * from the transport pool and then runs the SOCKS 4 or 5 handshake over it. A step that finishes
 * at once returns its result, while one that was pending reports through
 * NotifyDelegateOfCompletion(), so an outcome is told in just one of the two ways.
 */
#include "net/socket/socks/socks_client_socket_pool.h"

#include "net/socket/socks/socks5_client_socket.h"
#include "net/socket/socks/socks_client_socket.h"

namespace net {

namespace {

constexpr Duration kSOCKSHandshakeTimeout = std::chrono::seconds(30);

// Plain pointers that own nothing. The factory and each job hold copies, so what they point to
// must outlive both.
struct SOCKSServices {
    HostResolver* host_resolver;
    TransportClientSocketPool* transport_pool;
    NetLog* net_log;
};

///     connect to the proxy --> the handshake
class SOCKSConnectJob : public ConnectJob {
public:
    SOCKSConnectJob(Order order, std::shared_ptr<const SOCKSSocketParams> params, const SOCKSServices& services)
        : ConnectJob(std::move(order), services.net_log), params_(std::move(params)), services_(services) {}

    // While the proxy's connection is pending, the lower pool knows the state best. IDLE is left
    // for the time before the start and after the finished socket was given away.
    LoadState GetLoadState() const override {
        if (transport_) return transport_->GetLoadState();
        return socks_socket_ ? LoadState::CONNECTING : LoadState::IDLE;
    }

private:
    int ConnectInternal() override {
        transport_ = std::make_unique<ClientSocketHandle>();
        const auto connected = [this](int result) {
            result = DoTransportConnectComplete(result);
            // When the handshake is pending, its own callback will report; telling the delegate
            // here as well would end the job too early.
            if (result != ERR_IO_PENDING) NotifyDelegateOfCompletion(result);
        };
        const int result =
            transport_->Init(group_name(), params_->transport_params, priority(), connected, services_.transport_pool, net_log());
        return result == ERR_IO_PENDING ? result : DoTransportConnectComplete(result);
    }

    int DoTransportConnectComplete(int result) {
        // Taken out at once, so that GetLoadState() stops asking it and a failed handle is
        // destroyed on return.
        auto transport = std::move(transport_);
        // Whatever went wrong below, the caller learns only that the proxy couldn't be reached.
        if (result != OK) return ERR_PROXY_CONNECTION_FAILED;
        // The handshake gets its full 30 seconds, however long the connection took.
        ResetTimer(kSOCKSHandshakeTimeout);
        if (params_->is_socks_v5)
            socks_socket_ = std::make_unique<SOCKS5ClientSocket>(std::move(transport), params_->destination);
        else
            socks_socket_ =
                std::make_unique<SOCKSClientSocket>(std::move(transport), params_->destination, priority(), services_.host_resolver);
        result = socks_socket_->Connect([this](int result) { NotifyDelegateOfCompletion(DoSOCKSConnectComplete(result)); });
        return result == ERR_IO_PENDING ? result : DoSOCKSConnectComplete(result);
    }

    // Takes final results only: both callers keep ERR_IO_PENDING away from it, which would
    // otherwise disconnect a handshake under way.
    int DoSOCKSConnectComplete(int result) {
        if (result == OK)
            SetSocket(std::move(socks_socket_));
        else
            socks_socket_->Disconnect();
        return result;
    }

    const std::shared_ptr<const SOCKSSocketParams> params_;
    const SOCKSServices services_;
    std::unique_ptr<ClientSocketHandle> transport_;  // while it is pending
    std::unique_ptr<ByteStreamSocket> socks_socket_;
};

class SOCKSConnectJobFactory : public ConnectJobFactory {
public:
    explicit SOCKSConnectJobFactory(const SOCKSServices& services) : services_(services) {}

    std::unique_ptr<ConnectJob> NewConnectJob(ConnectJob::Order order, std::shared_ptr<const SocketParams> params) const override {
        // The cast isn't checked at run time, so this pool must be given SOCKSSocketParams and no
        // other kind.
        return std::make_unique<SOCKSConnectJob>(std::move(order), std::static_pointer_cast<const SOCKSSocketParams>(params), services_);
    }
    // Covers both steps: if the transport pool allowed 60 seconds, a job would have 90 in all.
    Duration ConnectionTimeout() const override { return services_.transport_pool->ConnectionTimeout() + kSOCKSHandshakeTimeout; }

private:
    const SOCKSServices services_;
};

}  // namespace

SOCKSClientSocketPool::SOCKSClientSocketPool(int max_sockets, int max_sockets_per_group, HostResolver* host_resolver,
                                             TransportClientSocketPool* transport_pool, NetLog* net_log)
    : ClientSocketPoolBase(max_sockets, max_sockets_per_group,
                           std::make_unique<SOCKSConnectJobFactory>(SOCKSServices{host_resolver, transport_pool, net_log})),
      transport_pool_(transport_pool) {
    if (transport_pool) AddLowerLayeredPool(transport_pool);
}

DictValue SOCKSClientSocketPool::GetInfoAsValue(const std::string& name, const std::string& type, bool include_nested_pools) const {
    // Passes false because the nested pool is added here, under its own name. The transport pool
    // is asked with false too, so the nesting ends after one level.
    DictValue info = ClientSocketPoolBase::GetInfoAsValue(name, type, false);
    if (include_nested_pools && transport_pool_)
        info.Set("nested_pools", ArrayValue{transport_pool_->GetInfoAsValue("transport_socket_pool", "transport_socket_pool", false)});
    return info;
}

}  // namespace net
