#pragma once
#include <list>
#include <optional>

#include "net/socket/pool/socket_request.h"

namespace net {

struct IdleSocket {
    std::unique_ptr<ByteStreamSocket> socket;
    TimeTicks since;

    /// Bytes on a socket that has been used are left over from then; on a fresh one they may be the server's greeting.
    bool IsUsable() const { return socket->HasCarriedData() ? socket->IsConnectedAndIdle() : socket->IsConnected(); }
};

/// All that a pool has for one destination. Each socket takes one of the group's slots, whether it is being connected, idle or handed
/// out. A job belongs to no request: its socket goes to whoever is first in line when it is done.
struct SocketGroup {
    SocketGroup(std::string name, int max_sockets) : name(std::move(name)), max_sockets(max_sockets) {}

    const std::string name;
    const int max_sockets;
    std::list<IdleSocket> idle_sockets;           // the oldest first
    std::list<std::unique_ptr<ConnectJob>> jobs;  // the oldest first
    std::list<SocketRequest> pending_requests;    // in the order in which they are served
    int active_socket_count = 0;                  // handed out
    size_t unassigned_job_count = 0;              // started ahead of need, and no request counts on them yet
    OneShotTimer backup_job_timer;

    int SlotsInUse() const { return active_socket_count + int(jobs.size() + idle_sockets.size()); }
    bool HasFreeSlot() const { return SlotsInUse() < max_sockets; }
    bool IsStalledOnPoolLimit() const { return HasFreeSlot() && pending_requests.size() > jobs.size(); }
    bool IsEmpty() const { return SlotsInUse() == 0 && pending_requests.empty(); }
    PriorityLevel TopPendingPriority() const { return pending_requests.front().priority; }

    void InsertRequest(SocketRequest request);
    SocketRequest TakeFirstRequest();
    std::optional<SocketRequest> TakeRequestOf(const ClientSocketHandle* handle);
    void RemoveJob(const ConnectJob* job);
    LoadState GetLoadState(const ClientSocketHandle* handle) const;
    DictValue ToValue() const;
};

}  // namespace net
