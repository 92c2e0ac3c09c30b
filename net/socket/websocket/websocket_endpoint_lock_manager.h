#pragma once
#include <list>
#include <map>

#include "net/socket/socket.h"
#include "platform/dispatch/process.h"

namespace net {

/// Lets one WebSocket connection at a time have an address and port; the others wait in line. An endpoint is free only a moment after it
/// was given up, so that nobody can flood a server with attempts. One for the process, on the network thread.
class WebSocketEndpointLockManager : public dulm::NSObject {
public:
    static WebSocketEndpointLockManager& Instance() { return dulm::shared<WebSocketEndpointLockManager>(); }

    /// Leaves the line when it dies.
    class Waiter {
    public:
        Waiter() = default;
        Waiter(const Waiter&) = delete;
        virtual ~Waiter();
        virtual void GotEndpointLock() = 0;

    private:
        friend class WebSocketEndpointLockManager;
        std::list<Waiter*>* queue_ = nullptr;
    };

    int LockEndpoint(const IPAndPort& endpoint, Waiter* waiter);  // OK or ERR_IO_PENDING
    void UnlockEndpoint(const IPAndPort& endpoint);               // harmless when it is free
    /// From now on the lock can be given up by the socket, too.
    void RememberSocket(const ByteStreamSocket* socket, const IPAndPort& endpoint);
    void UnlockSocket(const ByteStreamSocket* socket);  // harmless when it has none

private:
    struct LockInfo {
        std::list<Waiter*> queue;
        const ByteStreamSocket* socket = nullptr;
    };
    void DelayedUnlockEndpoint(const IPAndPort& endpoint);

    std::map<IPAndPort, LockInfo> lock_info_map_;  // of those that are locked
    std::map<const ByteStreamSocket*, IPAndPort> endpoint_of_socket_;
};

}  // namespace net
