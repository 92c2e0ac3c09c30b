/*
 * Gives each request a connect job of its own and holds the sum of sockets handed out and jobs
 * pending against one limit. Requests beyond it wait in a list. A job that finishes at once
 * answers through RequestSocket's return value, a later one through OnConnectJobComplete and a
 * callback that is queued rather than called. Releasing a socket, finishing a job and cancelling a
 * request may each free a place, so they end by starting stalled requests.
 */
#include "net/socket/websocket/websocket_transport_client_socket_pool.h"

#include <algorithm>

#include "net/socket/websocket/websocket_transport_connect_job.h"

namespace net {

// The pool shares ownership of the lock manager because its jobs hold a plain reference to it.
WebSocketTransportClientSocketPool::WebSocketTransportClientSocketPool(int max_sockets, const TransportServices& services)
    : TransportClientSocketPool(max_sockets, max_sockets, services),
      services_(services),
      locks_(dulm::strong(&WebSocketEndpointLockManager::Instance())) {}

WebSocketTransportClientSocketPool::~WebSocketTransportClientSocketPool() {
    // Destroys the pending jobs while the lock manager and the services they refer to still exist.
    WebSocketTransportClientSocketPool::FlushWithError(ERR_ABORTED);
}

int WebSocketTransportClientSocketPool::RequestSocket(const std::string& group_name, std::shared_ptr<const SocketParams> params,
                                                      PriorityLevel priority, ClientSocketHandle* handle, CompletionCallback callback,
                                                      const BoundNetLog& net_log) {
    LogDestination(NetLogEventType::TCP_CLIENT_SOCKET_POOL_REQUESTED_SOCKET, *params, net_log);
    SocketRequest request{handle, std::move(callback), priority, params, net_log};
    request.Begin();
    // A request that ignores the limits can push the sum above the maximum, which is why IsFull
    // compares with >=.
    if (IsFull() && !params->ignore_limits) {
        net_log.LogEvent(NetLogEventType::SOCKET_POOL_STALLED_MAX_SOCKETS);
        stalled_requests_.push_back(std::move(request));
        return ERR_IO_PENDING;
    }

    // The parameters are cast without a check, so callers must pass this pool's own type.
    PendingConnect connect{std::move(request)};
    connect.job = std::make_unique<WebSocketTransportConnectJob>(ConnectJob::Order{group_name, ConnectionTimeout(), priority, this},
                                                                 std::static_pointer_cast<const Params>(params), services_, *locks_);
    // The job joins the list only if it is pending; otherwise it dies with this call, after its
    // socket has been handed over.
    const int result = connect.job->Connect();
    connect.request.LogBoundTo(*connect.job);
    if (result == ERR_IO_PENDING)
        pending_connects_.push_back(std::move(connect));
    else
        HandOutResult(connect, result);
    return result;
}

void WebSocketTransportClientSocketPool::RequestSockets(const std::string&, std::shared_ptr<const SocketParams>, int, const BoundNetLog&) {
    LogError(
        "Not implemented reached in virtual void net::WebSocketTransportClientSocketPool::RequestSockets(const std::string &, "
        "const void *, int, const net::BoundNetLog &)");
}

// The job must be in the list. It is erased before stalled requests are looked at, so that its
// place counts as free. With a limit of 2, one socket out and one job pending, success gives 2 + 0
// and the pool stays full, while failure gives 1 + 0 and lets one request in.
void WebSocketTransportClientSocketPool::OnConnectJobComplete(int result, ConnectJob* job) {
    const auto connect = std::find_if(pending_connects_.begin(), pending_connects_.end(), [&](auto& one) { return one.job.get() == job; });
    HandOutResult(*connect, result);
    decided_requests_.InvokeUserCallbackLater(connect->request, result);
    pending_connects_.erase(connect);
    ActivateStalledRequests();
}

void WebSocketTransportClientSocketPool::HandOutResult(const PendingConnect& connect, int result) {
    // Counts by the socket, not by the result, since each one handed out is counted down again in
    // ReleaseSocket.
    if (auto socket = connect.job->PassSocket()) {
        connect.request.GiveSocket(std::move(socket), 0, connect.job->connect_timing());
        ++handed_out_socket_count_;
    }
    connect.request.End(result);
}

// A request that fails at once takes up no place, so the loop goes on to the next. Its caller was
// told ERR_IO_PENDING long ago and must hear the result by callback.
void WebSocketTransportClientSocketPool::ActivateStalledRequests() {
    while (IsStalled() && !IsFull()) {
        const SocketRequest request = std::move(stalled_requests_.front());
        stalled_requests_.pop_front();
        const int result = RequestSocket("ignored", request.params, request.priority, request.handle, request.callback, request.net_log);
        if (result != ERR_IO_PENDING) decided_requests_.InvokeUserCallbackLater(request, result);
    }
}

void WebSocketTransportClientSocketPool::CancelRequest(const std::string&, ClientSocketHandle* handle) {
    // A decided request has left both lists, so there is nothing more to remove.
    if (decided_requests_.Cancel(handle, *this)) return;
    stalled_requests_.remove_if([handle](const SocketRequest& request) { return request.handle == handle; });
    // Destroys the job too, which gives back its endpoint lock or its place in line.
    pending_connects_.remove_if([handle](const PendingConnect& connect) { return connect.request.handle == handle; });
    ActivateStalledRequests();
}

void WebSocketTransportClientSocketPool::ReleaseSocket(const std::string&, std::unique_ptr<ByteStreamSocket> socket, int) {
    // The lock is looked up by the socket's address, so this has to come before the socket is
    // destroyed.
    locks_->UnlockSocket(socket.get());
    socket.reset();
    // Tests the count before lowering it: 1 passes and becomes 0, while 0 fails.
    Check(handed_out_socket_count_-- > 0, "handed_out_socket_count_ > 0");
    ActivateStalledRequests();
}

// A lock that a job gives up passes on only from a later task, so no other job finishes meanwhile.
void WebSocketTransportClientSocketPool::FlushWithError(int error) {
    // The list is emptied first, and the old one lives until the loop ends. Sockets already handed
    // out stay counted until they are released.
    for (const PendingConnect& connect : std::exchange(pending_connects_, {}))
        decided_requests_.InvokeUserCallbackLater(connect.request, error);
    for (const SocketRequest& request : std::exchange(stalled_requests_, {})) decided_requests_.InvokeUserCallbackLater(request, error);
}

LoadState WebSocketTransportClientSocketPool::GetLoadState(const std::string&, const ClientSocketHandle* handle) const {
    if (decided_requests_.Contains(handle)) return LoadState::CONNECTING;
    for (const SocketRequest& request : stalled_requests_)
        if (request.handle == handle) return LoadState::WAITING_FOR_AVAILABLE_SOCKET;
    const auto connect =
        std::find_if(pending_connects_.begin(), pending_connects_.end(), [&](auto& one) { return one.request.handle == handle; });
    // A handle that is in none of the three places is a caller's error.
    Check(connect != pending_connects_.end(), "it != pending_connects_.end()");
    return connect->job->GetLoadState();
}

DictValue WebSocketTransportClientSocketPool::GetInfoAsValue(const std::string& name, const std::string& type, bool) const {
    DictValue info = TransportClientSocketPool::GetInfoAsValue(name, type, false);
    info.Set("handed_out_socket_count", handed_out_socket_count_);
    info.Set("connecting_socket_count", int32_t(pending_connects_.size()));
    return info;
}

}  // namespace net
