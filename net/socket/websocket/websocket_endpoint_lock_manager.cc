/*
 * Keeps a table in which the mere presence of an endpoint means that it is locked. LockEndpoint
 * adds the entry or puts the waiter in its line. UnlockEndpoint frees nothing by itself: it posts
 * a delayed task, which passes the entry to the first waiter or erases it when nobody waits.
 */
#include "net/socket/websocket/websocket_endpoint_lock_manager.h"

#include "net/runtime/task_runner.h"

namespace net {

constexpr Duration kEndpointUnlockDelay = std::chrono::milliseconds(10);

WebSocketEndpointLockManager::Waiter::~Waiter() {
    // The pointer is set just while this stands in line, and map entries do not move, so it stays
    // good.
    if (queue_) queue_->remove(this);
}

int WebSocketEndpointLockManager::LockEndpoint(const IPAndPort& endpoint, Waiter* waiter) {
    const auto [entry, was_free] = lock_info_map_.try_emplace(endpoint);
    if (was_free) return OK;
    waiter->queue_ = &entry->second.queue;
    waiter->queue_->push_back(waiter);
    return ERR_IO_PENDING;
}

void WebSocketEndpointLockManager::RememberSocket(const ByteStreamSocket* socket, const IPAndPort& endpoint) {
    const auto entry = lock_info_map_.find(endpoint);
    Check(entry != lock_info_map_.end(), "lock_info_it != lock_info_map_.end()");
    entry->second.socket = socket;
    endpoint_of_socket_[socket] = endpoint;
}

void WebSocketEndpointLockManager::UnlockSocket(const ByteStreamSocket* socket) {
    // Taking the entry out first keeps the endpoint alive, since UnlockEndpoint erases from the
    // same map.
    if (const auto entry = endpoint_of_socket_.extract(socket)) UnlockEndpoint(entry.mapped());
}

void WebSocketEndpointLockManager::UnlockEndpoint(const IPAndPort& endpoint) {
    const auto entry = lock_info_map_.find(endpoint);
    if (entry == lock_info_map_.end()) return;
    // Without a remembered socket this looks for null and erases nothing.
    endpoint_of_socket_.erase(std::exchange(entry->second.socket, nullptr));
    if (const auto runner = GetCurrentThreadTaskRunner())  // a socket may outlive its loop
        runner->PostDelayedTask(dulm::weakly(this, [this, endpoint] { DelayedUnlockEndpoint(endpoint); }), kEndpointUnlockDelay);
}

void WebSocketEndpointLockManager::DelayedUnlockEndpoint(const IPAndPort& endpoint) {
    const auto entry = lock_info_map_.find(endpoint);
    if (entry == lock_info_map_.end()) return;
    std::list<Waiter*>& queue = entry->second.queue;
    if (queue.empty()) {
        lock_info_map_.erase(entry);
        return;
    }
    Waiter* next = queue.front();
    // The waiter must be out of line before it is told, as it may be destroyed in the call. The
    // entry stays, so the endpoint is never free in between.
    queue.pop_front();
    next->queue_ = nullptr;
    next->GotEndpointLock();
}

}  // namespace net
