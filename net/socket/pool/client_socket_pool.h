#pragma once
#include <string>

#include "net/base/load_states.h"
#include "net/base/request_priority.h"
#include "net/socket/socket.h"

// Every connection of the HTTP layer comes out of a pool, through a ClientSocketHandle. Pools stand on each other: a SOCKS pool's
// sockets each hold one of a transport pool. All live on the network thread; a pool outlives its handles and the pools above it.

namespace net {

class ClientSocketHandle;

/// What a pool has to know to connect. Each kind of pool has its own, and names it `Params`.
struct SocketParams {
    virtual ~SocketParams() = default;
    bool ignore_limits = false;
};

/// Keeps sockets of a pool below that it may not need.
class HigherLayeredPool {
public:
    virtual ~HigherLayeredPool() = default;
    virtual bool CloseOneIdleConnection() = 0;  // false when it has none
};

class LowerLayeredPool {
public:
    virtual ~LowerLayeredPool() = default;
    /// Whether a request waits only because the pool as a whole is full.
    virtual bool IsStalled() const = 0;
    virtual void AddHigherLayeredPool(HigherLayeredPool* higher_pool) = 0;
    virtual void RemoveHigherLayeredPool(HigherLayeredPool* higher_pool) = 0;
};

/// Sockets of one group can stand in for each other.
class ClientSocketPool : public LowerLayeredPool {
public:
    /// OK and the handle holds a socket; an error, perhaps with a socket that tells more; or ERR_IO_PENDING, and the callback runs from
    /// a task of its own unless the request is cancelled.
    virtual int RequestSocket(const std::string& group_name, std::shared_ptr<const SocketParams> params, PriorityLevel priority,
                              ClientSocketHandle* handle, CompletionCallback callback, const BoundNetLog& net_log) = 0;
    /// Connects ahead of need until the group has so many.
    virtual void RequestSockets(const std::string& group_name, std::shared_ptr<const SocketParams> params, int count,
                                const BoundNetLog& net_log) = 0;
    virtual void CancelRequest(const std::string& group_name, ClientSocketHandle* handle) = 0;
    /// `id` is the handle's pool id.
    virtual void ReleaseSocket(const std::string& group_name, std::unique_ptr<ByteStreamSocket> socket, int id) = 0;

    /// Fails all that wait, and uses no socket again that exists now.
    virtual void FlushWithError(int error) = 0;
    virtual void CloseIdleSockets() = 0;
    virtual void RetireSockets() = 0;  // closes the idle ones, and the others once they are given back

    virtual int IdleSocketCount() const = 0;
    virtual int IdleSocketCountInGroup(const std::string& group_name) const = 0;  // which has to exist
    virtual LoadState GetLoadState(const std::string& group_name, const ClientSocketHandle* handle) const = 0;
    virtual DictValue GetInfoAsValue(const std::string& name, const std::string& type, bool include_nested_pools) const = 0;
    virtual Duration ConnectionTimeout() const = 0;
};

}  // namespace net
