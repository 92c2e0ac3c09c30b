#pragma once
#include <map>

#include "net/runtime/weak_ptr.h"
#include "net/socket/pool/client_socket_handle.h"
#include "net/socket/pool/connect_job.h"

namespace net {

/// What somebody has asked of a pool.
struct SocketRequest {
    ClientSocketHandle* handle;  // null when connecting ahead of need
    CompletionCallback callback;
    PriorityLevel priority;
    std::shared_ptr<const SocketParams> params;
    BoundNetLog net_log;

    void Begin() const;
    void End(int result) const { net_log.LogEndWithErrorParameter(NetLogEventType::SOCKET_POOL, result); }
    void LogBoundTo(const ConnectJob& job) const;
    void GiveSocket(std::unique_ptr<ByteStreamSocket> socket, int pool_id, const ConnectTiming& timing) const;
};

/// Results that a pool has decided on and not yet told: callers hear from a task of their own, so that they may call the pool.
class PendingSocketCallbacks {
public:
    void InvokeUserCallbackLater(const SocketRequest& request, int result);
    bool Contains(const ClientSocketHandle* handle) const { return pending_.contains(handle); }
    /// The callback never runs, and a socket that is in the handle already goes back to the pool. False when nothing was decided.
    bool Cancel(ClientSocketHandle* handle, ClientSocketPool& pool);

private:
    struct Decision {
        CompletionCallback callback;
        int result;
    };
    void InvokeUserCallback(const ClientSocketHandle* handle);

    std::map<const ClientSocketHandle*, Decision> pending_;
    WeakPtrMaker<PendingSocketCallbacks> weak_{this};
};

}  // namespace net
