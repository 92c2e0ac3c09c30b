#pragma once
#include "net/dns/network_change_notifier.h"
#include "net/socket/pool/socket_group.h"

namespace net {

/// A pool, but for how its sockets are connected: a kind of pool derives from it and brings a factory for jobs. It keeps to a limit for
/// each group and one for all, serves requests by priority, keeps returned sockets for a while, and is flushed when the device's
/// addresses change. Lives on the network thread.
///
/// It never calls upwards from inside an operation: callbacks, and the plea to higher pools to close a socket, come from posted tasks.
class ClientSocketPoolBase : public ClientSocketPool, public HigherLayeredPool, protected ConnectJob::Delegate, private IPAddressObserver {
public:
    ClientSocketPoolBase(int max_sockets, int max_sockets_per_group, std::unique_ptr<ConnectJobFactory> factory);
    ~ClientSocketPoolBase() override;

    int RequestSocket(const std::string& group_name, std::shared_ptr<const SocketParams> params, PriorityLevel priority,
                      ClientSocketHandle* handle, CompletionCallback callback, const BoundNetLog& net_log) override;
    void RequestSockets(const std::string& group_name, std::shared_ptr<const SocketParams> params, int count,
                        const BoundNetLog& net_log) override;
    void CancelRequest(const std::string& group_name, ClientSocketHandle* handle) override;
    void ReleaseSocket(const std::string& group_name, std::unique_ptr<ByteStreamSocket> socket, int id) override;
    void FlushWithError(int error) override;
    void RetireSockets() override;
    void CloseIdleSockets() override { CleanupIdleSockets(true); }

    int IdleSocketCount() const override { return counts_.idle; }
    int IdleSocketCountInGroup(const std::string& group_name) const override;
    LoadState GetLoadState(const std::string& group_name, const ClientSocketHandle* handle) const override;
    DictValue GetInfoAsValue(const std::string& name, const std::string& type, bool include_nested_pools) const override;
    Duration ConnectionTimeout() const override { return factory_->ConnectionTimeout(); }

    bool IsStalled() const override;
    void AddHigherLayeredPool(HigherLayeredPool* higher_pool) override;
    void RemoveHigherLayeredPool(HigherLayeredPool* higher_pool) override;
    bool CloseOneIdleConnection() override { return CloseOneIdleSocket() || CloseOneIdleConnectionInHigherLayeredPool(); }

protected:
    void AddLowerLayeredPool(LowerLayeredPool* lower_pool);
    /// A second job for a new group whose first is slow: a lost first packet is otherwise sent again only after seconds.
    void EnableBackupJobs() { backup_jobs_enabled_ = true; }
    int max_sockets() const { return max_sockets_; }

private:
    using Group = SocketGroup;

    int RequestSocketInternal(Group& group, const SocketRequest& request);
    bool AssignIdleSocket(Group& group, const SocketRequest& request);
    int MakeRoom(Group& group, const SocketRequest& request);
    int StartJob(Group& group, const SocketRequest& request);
    std::unique_ptr<ConnectJob> NewJob(const Group& group, const SocketRequest& request);
    void AddJob(Group& group, std::unique_ptr<ConnectJob> job);
    void RemoveConnectJob(Group& group, const ConnectJob* job);
    void OnConnectJobComplete(int result, ConnectJob* job) override;
    bool HandOutResult(Group& group, ConnectJob& job, int result, const SocketRequest& request);
    void HandOutSocket(Group& group, std::unique_ptr<ByteStreamSocket> socket, const ConnectTiming& timing, const SocketRequest& request);
    void Finish(const SocketRequest& request, int result);
    void StartBackupJobTimer(Group& group);
    void OnBackupJobTimer(Group& group);

    void OnAvailableSocketSlot(Group& group);  // which may be gone afterwards
    void ProcessPendingRequest(Group& group);
    void CheckForStalledSocketGroups();
    Group* FindTopStalledGroup();
    bool IsLowerPoolStalled() const;
    bool ReachedMaxSocketsLimit() const { return counts_.idle + counts_.connecting + counts_.handed_out >= max_sockets_; }

    void AddIdleSocket(Group& group, std::unique_ptr<ByteStreamSocket> socket);
    void DidRemoveIdleSockets(size_t count);
    void CleanupIdleSockets(bool force);
    bool CloseOneIdleSocket(const Group* except_in = nullptr);
    bool CloseOneIdleConnectionInHigherLayeredPool();
    void CloseConnectionsInHigherPoolsWhileStalled();

    Group& GetOrCreateGroup(const std::string& name);
    Group& ExistingGroup(const std::string& name);
    void RemoveGroupIfEmpty(Group& group);
    void RemoveEmptyGroups();
    void OnIPAddressChanged() override { FlushWithError(ERR_NETWORK_CHANGED); }

    const int max_sockets_, max_sockets_per_group_;
    const std::unique_ptr<ConnectJobFactory> factory_;
    bool backup_jobs_enabled_ = false;
    std::map<std::string, Group> group_map_;  // the order of names breaks all ties
    struct {
        int idle = 0, connecting = 0, handed_out = 0;
    } counts_;                        // over all groups
    int pool_generation_number_ = 0;  // counts flushes
    RepeatingTimer cleanup_timer_;    // runs while there are idle sockets
    PendingSocketCallbacks pending_callbacks_;
    std::vector<HigherLayeredPool*> higher_pools_;
    std::vector<LowerLayeredPool*> lower_pools_;
    WeakPtrMaker<ClientSocketPoolBase> weak_{this};
};

}  // namespace net
