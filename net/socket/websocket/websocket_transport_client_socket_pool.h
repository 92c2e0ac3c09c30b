#pragma once
#include "net/socket/tcp/transport_client_socket_pool.h"
#include "net/socket/websocket/websocket_endpoint_lock_manager.h"

namespace net {

/// Stands in a transport pool's place for WebSockets. Each request gets a fresh connection from a job of its own, and none is kept.
/// There are no groups and no priorities: beyond the limit for all, requests wait in the order of their arrival. Lives on the network
/// thread.
class WebSocketTransportClientSocketPool : public TransportClientSocketPool {
public:
    WebSocketTransportClientSocketPool(int max_sockets, const TransportServices& services);
    ~WebSocketTransportClientSocketPool() override;

    int RequestSocket(const std::string& group_name, std::shared_ptr<const SocketParams> params, PriorityLevel priority,
                      ClientSocketHandle* handle, CompletionCallback callback, const BoundNetLog& net_log) override;
    void RequestSockets(const std::string&, std::shared_ptr<const SocketParams>, int, const BoundNetLog&) override;  // does nothing
    void CancelRequest(const std::string& group_name, ClientSocketHandle* handle) override;
    void ReleaseSocket(const std::string& group_name, std::unique_ptr<ByteStreamSocket> socket, int id) override;
    void FlushWithError(int error) override;

    bool IsStalled() const override { return !stalled_requests_.empty(); }
    int IdleSocketCountInGroup(const std::string&) const override { return 0; }
    LoadState GetLoadState(const std::string& group_name, const ClientSocketHandle* handle) const override;
    DictValue GetInfoAsValue(const std::string& name, const std::string& type, bool include_nested_pools) const override;

private:
    struct PendingConnect {
        SocketRequest request;
        std::unique_ptr<ConnectJob> job;
    };

    void OnConnectJobComplete(int result, ConnectJob* job) override;
    void HandOutResult(const PendingConnect& connect, int result);
    void ActivateStalledRequests();
    bool IsFull() const { return handed_out_socket_count_ + int(pending_connects_.size()) >= max_sockets(); }

    const TransportServices services_;
    const std::shared_ptr<WebSocketEndpointLockManager> locks_;
    int handed_out_socket_count_ = 0;
    std::list<PendingConnect> pending_connects_;
    std::list<SocketRequest> stalled_requests_;
    PendingSocketCallbacks decided_requests_;
};

}  // namespace net
