#pragma once
#include "net/socket/tcp/transport_connect_job.h"
#include "net/socket/websocket/websocket_endpoint_lock_manager.h"

namespace net {

class WebSocketTransportConnectSubJob;

/// Tries a host's IPv6 addresses and, a little later or when those have failed, its IPv4 addresses beside them; each under the lock of
/// its endpoint, which goes on with the socket. Fails when both families have. Lives on the network thread.
class WebSocketTransportConnectJob : public TransportConnectJobCore {
public:
    WebSocketTransportConnectJob(Order order, std::shared_ptr<const TransportSocketParams> params, const TransportServices& services,
                                 WebSocketEndpointLockManager& locks);
    ~WebSocketTransportConnectJob() override;
    LoadState GetLoadState() const override;

private:
    using SubJob = WebSocketTransportConnectSubJob;

    int DoTransportConnect() override;
    std::unique_ptr<SubJob> NewSubJob(AddressFamily family);
    // These give what has become of the whole job.
    int StartSubJob(AddressFamily family);
    int OnSubJobResult(AddressFamily family, int result);
    void NotifyUnlessPending(int result);
    std::unique_ptr<SubJob>& SubJobOf(AddressFamily family) { return family == FAMILY_IPV4 ? ipv4_job_ : ipv6_job_; }

    WebSocketEndpointLockManager& locks_;
    std::unique_ptr<SubJob> ipv4_job_, ipv6_job_;  // until they have failed
    OneShotTimer fallback_timer_;
};

}  // namespace net
