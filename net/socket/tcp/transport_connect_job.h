#pragma once
#include "net/socket/client_socket_factory.h"
#include "net/socket/one_shot_host_resolver.h"
#include "net/socket/pool/connect_job.h"

namespace net {

constexpr Duration kTransportConnectTimeout = std::chrono::seconds(240);
/// How long IPv6 has the field to itself.
constexpr Duration kIPv6FallbackDelay = std::chrono::milliseconds(300);

struct TransportSocketParams : SocketParams {
    explicit TransportSocketParams(HostPortPair host_port_pair, bool disable_resolver_cache = false)
        : destination{.host_port_pair = std::move(host_port_pair), .allow_cached_response = !disable_resolver_cache} {}

    HostResolverRequestInfo destination;
    /// If set, sees the addresses before any is tried; an error from it ends the job.
    std::function<int(const AddressList&, const BoundNetLog&)> host_resolution_callback;
    bool combine_connect_and_write = false;  // wished for, where the system can
};

/// What the jobs of a transport pool work with. All outlive the pool; the log may be null.
struct TransportServices {
    HostResolver* host_resolver;
    ClientSocketFactory* client_socket_factory;
    NetLog* net_log;
};

/// The half that all jobs for TCP share: finds the host's addresses, and measures. Lives on the network thread.
class TransportConnectJobCore : public ConnectJob {
public:
    TransportConnectJobCore(Order order, std::shared_ptr<const TransportSocketParams> params, const TransportServices& services);

    std::unique_ptr<ByteStreamSocket> CreateSocket(const AddressList& addresses) const;

protected:
    /// Connects to one of `addresses`. What is pending ends with NotifyDelegateOfCompletion.
    virtual int DoTransportConnect() = 0;
    /// Once a socket is connected; gives the time that this took.
    Duration RecordDurations(AddressFamily winner, bool after_ipv6) const;
    bool HasAddressOf(AddressFamily family) const;
    const TransportSocketParams& params() const { return *params_; }
    const AddressList& addresses() const { return addresses_; }
    int resolve_result() const { return resolve_result_; }  // ERR_IO_PENDING meanwhile

private:
    int ConnectInternal() override;
    int DoResolveHostComplete(int result);

    const std::shared_ptr<const TransportSocketParams> params_;
    ClientSocketFactory* const client_socket_factory_;
    AddressList addresses_;
    int resolve_result_ = OK;
    OneShotHostResolver resolver_;
};

/// Tries the addresses in their order. When the first is IPv6 and slow, a second socket that begins with IPv4 races it. The first of the
/// two that is done decides, also by failing.
class TransportConnectJob : public TransportConnectJobCore {
public:
    using TransportConnectJobCore::TransportConnectJobCore;
    LoadState GetLoadState() const override;
    void GetAdditionalErrorState(ClientSocketHandle& handle) override;

private:
    int DoTransportConnect() override;
    int DoTransportConnectComplete(int result);
    void DoIPv6FallbackTransportConnect();
    void DoIPv6FallbackTransportConnectComplete(int result);
    void EndRace(int result, std::unique_ptr<ByteStreamSocket>& first);

    std::unique_ptr<ByteStreamSocket> transport_socket_, fallback_socket_;
    OneShotTimer fallback_timer_;
    TimeTicks fallback_connect_start_;
    Duration since_last_connect_;  // of any job
    ConnectionAttempts connection_attempts_;
};

}  // namespace net
