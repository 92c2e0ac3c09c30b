/*
 * Shares a limited number of connections among groups of requests. A request first tries an idle
 * socket, then a job under way that nobody has claimed, then a new job if MakeRoom finds a place;
 * otherwise it waits in its group. Jobs that end and sockets that come back free places, which
 * OnAvailableSocketSlot offers to the same group and CheckForStalledSocketGroups to the others.
 * The numbers in counts_ must change in step with the groups, for the pool's limit rests on them.
 * Several steps can erase a group, so a Group reference must not be used after RemoveGroupIfEmpty.
 */
#include "net/socket/pool/client_socket_pool_base.h"

#include <algorithm>

namespace net {

namespace {

// Sockets can outstay these limits, because sweeps are 10 seconds apart: an unused one added 1
// second after the timer started is 9 seconds old at the first sweep and goes at the second, aged
// 19.
constexpr Duration kUnusedIdleSocketTimeout = std::chrono::seconds(10);
constexpr Duration kUsedIdleSocketTimeout = std::chrono::seconds(300);
constexpr Duration kIdleSocketCleanupInterval = std::chrono::seconds(10);
constexpr Duration kBackupJobDelay = std::chrono::milliseconds(250);

template <class Pool>
bool IsAmongPools(const std::vector<Pool*>& pools, const Pool* pool) {
    return std::find(pools.begin(), pools.end(), pool) != pools.end();
}

}  // namespace

ClientSocketPoolBase::ClientSocketPoolBase(int max_sockets, int max_sockets_per_group, std::unique_ptr<ConnectJobFactory> factory)
    : max_sockets_(max_sockets), max_sockets_per_group_(max_sockets_per_group), factory_(std::move(factory)) {
    NetworkChangeNotifier::WatchIPAddressChanges(this);
}

ClientSocketPoolBase::~ClientSocketPoolBase() {
    // Jobs and idle sockets may hold sockets of lower pools, so they go before the links to those
    // pools are cut.
    ClientSocketPoolBase::FlushWithError(ERR_ABORTED);
    Check(higher_pools_.empty(), "higher_pools_.empty()");
    NetworkChangeNotifier::UnwatchIPAddressChanges(this);
    for (LowerLayeredPool* lower_pool : lower_pools_) lower_pool->RemoveHigherLayeredPool(this);
}

// Requests

int ClientSocketPoolBase::RequestSocket(const std::string& group_name, std::shared_ptr<const SocketParams> params, PriorityLevel priority,
                                        ClientSocketHandle* handle, CompletionCallback callback, const BoundNetLog& net_log) {
    SocketRequest request{handle, std::move(callback), priority, std::move(params), net_log};
    request.Begin();
    Group& group = GetOrCreateGroup(group_name);
    const int result = RequestSocketInternal(group, request);
    if (result != ERR_IO_PENDING) {
        request.End(result);
        // A pool only fills the handle; the handle marks itself initialized once this call has
        // returned.
        Check(!handle->is_initialized(), "!request->handle()->is_initialized()");
        RemoveGroupIfEmpty(group);
        return result;
    }
    // Queued only after the first try has failed to settle it, so that a request answered at once
    // never enters the queue.
    group.InsertRequest(std::move(request));
    // Closing a connection above may release a socket into this pool, so it waits for a task of
    // its own. The task captures no group, since that may be gone by then.
    if (group.IsStalledOnPoolLimit())
        GetCurrentThreadTaskRunner()->PostTask(weak_.GetWeakPtr().Bind([this] { CloseConnectionsInHigherPoolsWhileStalled(); }));
    return ERR_IO_PENDING;
}

void ClientSocketPoolBase::RequestSockets(const std::string& group_name, std::shared_ptr<const SocketParams> params, int count,
                                          const BoundNetLog& net_log) {
    // Asked for 10 with a group limit of 6, it aims at 6.
    count = std::min(count, max_sockets_per_group_);
    net_log.LogBeginWithParameters(NetLogEventType::SOCKET_POOL_CONNECTING_N_SOCKETS,
                                   NetLog::MakeIntParameterCallback("num_sockets", count));
    // A null handle marks a request that connects ahead of need: nobody waits for its socket, and
    // the code below tests for that.
    const SocketRequest request{nullptr, nullptr, LOWEST, std::move(params), net_log};
    Group& group = GetOrCreateGroup(group_name);
    int result = OK;
    // When the pool is full and nothing is idle, MakeRoom answers ERR_IO_PENDING without adding
    // anything to the group, so the slot count stands still and only the number of tries ends the
    // loop.
    for (int tries = 0; result == OK && tries < count && group.SlotsInUse() < count; ++tries) {
        result = RequestSocketInternal(group, request);
        if (result == ERR_IO_PENDING) result = OK;
    }
    RemoveGroupIfEmpty(group);
    net_log.LogEndWithErrorParameter(NetLogEventType::SOCKET_POOL_CONNECTING_N_SOCKETS, result);
}

/// Never removes the group.
int ClientSocketPoolBase::RequestSocketInternal(Group& group, const SocketRequest& request) {
    if (request.handle && AssignIdleSocket(group, request)) return OK;
    // A job started ahead of need will serve this request, so no new one is started and no limit
    // is looked at. With two such jobs the first request lowers the count to 1, the second to 0,
    // and a third has to make room for its own.
    if (request.handle && group.unassigned_job_count > 0) {
        --group.unassigned_job_count;
        return ERR_IO_PENDING;
    }
    if (const int result = MakeRoom(group, request); result != OK) return result;
    return StartJob(group, request);
}

/// The newest that has been used, for that connection is warm; else the oldest.
bool ClientSocketPoolBase::AssignIdleSocket(Group& group, const SocketRequest& request) {
    auto& idle_sockets = group.idle_sockets;
    // Dead sockets go first, so that the choice below falls on a usable one.
    DidRemoveIdleSockets(idle_sockets.remove_if([](const IdleSocket& idle) { return !idle.IsUsable(); }));
    if (idle_sockets.empty()) return false;
    auto chosen = idle_sockets.begin();
    // The list runs from oldest to newest, so the last match is the newest used socket. Of unused
    // A, used B, used C and unused D it takes C; with A and D alone it stays at A.
    for (auto idle = idle_sockets.begin(); idle != idle_sockets.end(); ++idle)
        if (idle->socket->HasCarriedData()) chosen = idle;
    auto socket = std::move(chosen->socket);
    const Duration idle_time = TimeTicks::Now() - chosen->since;
    idle_sockets.erase(chosen);
    DidRemoveIdleSockets(1);
    // The socket is already out of the list and the count, and closes as this returns. The others
    // in the list are not tried; the caller goes on to a job.
    if (idle_time > request.handle->longest_idle_time()) return false;  // a new one takes its slot

    request.handle->set_idle_time(idle_time);
    request.handle->set_reuse_type(socket->HasCarriedData() ? ClientSocketHandle::REUSED_IDLE : ClientSocketHandle::UNUSED_IDLE);
    if (socket->HasCarriedData()) {
        socket->ClearConnectionAttempts();  // its first user has seen them
        request.net_log.LogEventWithParameters(NetLogEventType::SOCKET_POOL_REUSED_AN_EXISTING_SOCKET,
                                               NetLog::MakeIntParameterCallback("idle_ms", int32_t(idle_time.InMilliseconds())));
    }
    HandOutSocket(group, std::move(socket), {}, request);
    return true;
}

/// OK when one more socket may be made.
int ClientSocketPoolBase::MakeRoom(Group& group, const SocketRequest& request) {
    if (request.params->ignore_limits) return OK;
    // The group's own limit comes first: closing a socket of another group would not help a group
    // that is full itself.
    if (!group.HasFreeSlot()) {
        request.net_log.LogEvent(NetLogEventType::SOCKET_POOL_STALLED_MAX_SOCKETS_PER_GROUP);
        return ERR_IO_PENDING;
    }
    if (!ReachedMaxSocketsLimit()) return OK;
    // Idle sockets count towards the limit but can be given up. With a limit of 4, three handed
    // out and one idle in another group, that one is closed and its place used; with four handed
    // out the request waits.
    if (counts_.idle == 0) {
        request.net_log.LogEvent(NetLogEventType::SOCKET_POOL_STALLED_MAX_SOCKETS);
        return ERR_IO_PENDING;
    }
    // Only who connects ahead of need gets here while its own group has idle sockets.
    return CloseOneIdleSocket(&group) ? OK : ERR_PRECONNECT_MAX_SOCKET_LIMIT;
}

void ClientSocketPoolBase::CancelRequest(const std::string& group_name, ClientSocketHandle* handle) {
    // A finished request has left its group and only its callback is outstanding. The group may be
    // gone too, so this has to come before ExistingGroup, which insists on finding it.
    if (pending_callbacks_.Cancel(handle, *this)) return;
    Group& group = ExistingGroup(group_name);
    const auto request = group.TakeRequestOf(handle);
    if (!request) return;
    request->net_log.LogEvent(NetLogEventType::CANCELLED);
    request->End(OK);
    // A job that nobody waits for goes on, since somebody may soon; unless its place is needed.
    const bool drops_job = group.jobs.size() > group.pending_requests.size() && ReachedMaxSocketsLimit();
    // Jobs are not tied to requests, so any of them may go; this takes the one at the front. The
    // place it frees is offered to other groups below, after this group may have been erased.
    if (drops_job) RemoveConnectJob(group, group.jobs.front().get());
    RemoveGroupIfEmpty(group);
    if (drops_job) CheckForStalledSocketGroups();
}

void ClientSocketPoolBase::ReleaseSocket(const std::string& group_name, std::unique_ptr<ByteStreamSocket> socket, int id) {
    Group& group = ExistingGroup(group_name);
    Check(counts_.handed_out-- > 0, "handed_out_socket_count_ > 0");
    Check(group.active_socket_count-- > 0, "group->active_socket_count() > 0");
    // The id is the generation in which the socket was handed out. One given out at generation 3
    // and returned after a flush has made it 4 is closed, even if it still works.
    if (id == pool_generation_number_ && socket->IsConnectedAndIdle()) {
        AddIdleSocket(group, std::move(socket));
        // The socket's own group gets the first chance at it, before other stalled groups may have
        // it closed for its place.
        OnAvailableSocketSlot(group);
    } else {
        socket.reset();
        RemoveGroupIfEmpty(group);
    }
    CheckForStalledSocketGroups();
}

void ClientSocketPoolBase::FlushWithError(int error) {
    // Raised first, so that sockets still handed out are closed when they come back.
    ++pool_generation_number_;
    for (auto& [name, group] : group_map_)
        while (!group.jobs.empty()) RemoveConnectJob(group, group.jobs.front().get());
    // Requests are failed only after jobs and idle sockets are gone. Groups are not erased inside
    // either loop, which would break the walk over the map; the empty ones go at the end.
    CleanupIdleSockets(true);
    for (auto& [name, group] : group_map_)
        while (!group.pending_requests.empty()) Finish(group.TakeFirstRequest(), error);
    RemoveEmptyGroups();
}

void ClientSocketPoolBase::RetireSockets() {
    ++pool_generation_number_;
    CleanupIdleSockets(true);
}

// Callers take the request out of its group beforehand. From here until the callback runs,
// pending_callbacks_ alone knows of it, which is why CancelRequest and GetLoadState ask there
// first.
void ClientSocketPoolBase::Finish(const SocketRequest& request, int result) {
    request.End(result);
    pending_callbacks_.InvokeUserCallbackLater(request, result);
}

// Jobs

int ClientSocketPoolBase::StartJob(Group& group, const SocketRequest& request) {
    auto job = NewJob(group, request);
    const int result = job->Connect();
    if (result == ERR_IO_PENDING) {
        // Has to be tested before AddJob, for the group is no longer empty afterwards. A group
        // that already has something in it gets no backup timer here.
        if (backup_jobs_enabled_ && group.IsEmpty()) StartBackupJobTimer(group);
        if (!request.handle) ++group.unassigned_job_count;
        AddJob(group, std::move(job));
    } else if (request.handle) {
        HandOutResult(group, *job, result, request);
    } else {
        // Nobody waits for this socket, so a good one becomes idle at once; an error is just
        // returned, which ends the loop in RequestSockets.
        request.LogBoundTo(*job);
        if (result == OK) AddIdleSocket(group, job->PassSocket());
    }
    return result;
}

std::unique_ptr<ConnectJob> ClientSocketPoolBase::NewJob(const Group& group, const SocketRequest& request) {
    return factory_->NewConnectJob({group.name, factory_->ConnectionTimeout(), request.priority, this}, request.params);
}

void ClientSocketPoolBase::AddJob(Group& group, std::unique_ptr<ConnectJob> job) {
    // AddJob and RemoveConnectJob are the places where the connecting count changes, so jobs must
    // enter and leave a group through them.
    ++counts_.connecting;
    group.jobs.push_back(std::move(job));
}

void ClientSocketPoolBase::RemoveConnectJob(Group& group, const ConnectJob* job) {
    Check(counts_.connecting-- > 0, "connecting_socket_count_ > 0");
    group.RemoveJob(job);
}

void ClientSocketPoolBase::OnConnectJobComplete(int result, ConnectJob* job) {
    Group& group = ExistingGroup(job->group_name());
    bool did_hand_out = false;
    if (!group.pending_requests.empty()) {
        // The job serves whoever is first in the queue now, not necessarily the request it was
        // started for.
        const SocketRequest request = group.TakeFirstRequest();
        did_hand_out = HandOutResult(group, *job, result, request);
        Finish(request, result);
    } else if (result == OK) {
        AddIdleSocket(group, job->PassSocket());
    }
    // Only now, since the job may be destroyed here and its socket had to be taken out before.
    RemoveConnectJob(group, job);
    // The place went from connecting to handed out, so none became free. Without a socket the
    // job's place is open again, or there is a new idle socket, and those who wait get their
    // chance.
    if (did_hand_out) return;
    OnAvailableSocketSlot(group);
    CheckForStalledSocketGroups();
}

/// Whether there was a socket.
bool ClientSocketPoolBase::HandOutResult(Group& group, ConnectJob& job, int result, const SocketRequest& request) {
    request.LogBoundTo(job);
    // An error may still come with a socket. It is then handed out and counted like a good one,
    // and the handle has to release it.
    if (result != OK) job.GetAdditionalErrorState(*request.handle);
    auto socket = job.PassSocket();
    if (!socket) return false;
    HandOutSocket(group, std::move(socket), job.connect_timing(), request);
    return true;
}

void ClientSocketPoolBase::HandOutSocket(Group& group, std::unique_ptr<ByteStreamSocket> socket, const ConnectTiming& timing,
                                         const SocketRequest& request) {
    // The generation becomes the handle's pool id, which ReleaseSocket later compares.
    request.GiveSocket(std::move(socket), pool_generation_number_, timing);
    ++counts_.handed_out;
    ++group.active_socket_count;
}

void ClientSocketPoolBase::StartBackupJobTimer(Group& group) {
    // Holding the group by reference works because map entries don't move, and the timer is part
    // of the group itself.
    if (!group.backup_job_timer.IsRunning()) group.backup_job_timer.Start(kBackupJobDelay, [this, &group] { OnBackupJobTimer(group); });
}

void ClientSocketPoolBase::OnBackupJobTimer(Group& group) {
    if (group.jobs.empty()) return;
    // A second job would only wait for the same host lookup, so the timer is set for another 250
    // milliseconds instead.
    const bool would_wait_too = group.jobs.front()->GetLoadState() == LoadState::RESOLVING_HOST;
    if (ReachedMaxSocketsLimit() || !group.HasFreeSlot() || would_wait_too) return StartBackupJobTimer(group);
    if (group.pending_requests.empty()) return;

    // The request stays in the queue, and whichever job finishes first serves it. The other goes
    // on, and its socket becomes idle if nobody waits by then.
    AddJob(group, NewJob(group, group.pending_requests.front()));
    ConnectJob* job = group.jobs.back().get();
    job->net_log().LogEvent(NetLogEventType::BACKUP_CONNECT_JOB_CREATED);
    // The job is added before it connects, because OnConnectJobComplete looks to remove it from
    // the group. That call may erase the group, so nothing may follow it.
    if (const int result = job->Connect(); result != ERR_IO_PENDING) OnConnectJobComplete(result, job);
}

// Waking those who wait

void ClientSocketPoolBase::OnAvailableSocketSlot(Group& group) {
    if (!group.pending_requests.empty()) ProcessPendingRequest(group);
    RemoveGroupIfEmpty(group);
}

void ClientSocketPoolBase::ProcessPendingRequest(Group& group) {
    if (group.idle_sockets.empty() && !group.IsStalledOnPoolLimit()) return;
    // The request stays at the front while it is tried and leaves only with a final result. While
    // it is pending, OnConnectJobComplete will find it in the queue.
    const int result = RequestSocketInternal(group, group.pending_requests.front());
    if (result != ERR_IO_PENDING) Finish(group.TakeFirstRequest(), result);
}

/// Goes on until the free places are taken: a request that fails at once leaves its place free, and nothing else would wake the next.
void ClientSocketPoolBase::CheckForStalledSocketGroups() {
    while (Group* group = FindTopStalledGroup()) {
        // With the pool full, an idle socket has to make way; when there is none, no stalled group
        // can be helped and the search ends.
        if (ReachedMaxSocketsLimit() && !CloseOneIdleSocket()) return;
        OnAvailableSocketSlot(*group);
    }
    // An idle socket here may hold one of the lower pool, so closing it can let a request down
    // there go on.
    if (counts_.idle > 0 && IsLowerPoolStalled()) CloseOneIdleSocket();
}

SocketGroup* ClientSocketPoolBase::FindTopStalledGroup() {
    Group* top = nullptr;
    // The strict comparison keeps the first group by name among equals: of "a" and "b" with the
    // same top priority, "a" is served.
    for (auto& [name, group] : group_map_)
        if (group.IsStalledOnPoolLimit() && (!top || group.TopPendingPriority() > top->TopPendingPriority())) top = &group;
    return top;
}

bool ClientSocketPoolBase::IsStalled() const {
    if (IsLowerPoolStalled()) return true;
    // Idle sockets are left out, unlike in ReachedMaxSocketsLimit, because MakeRoom can close
    // them: with a limit of 6, five in use and one idle is full but not stalled.
    if (counts_.handed_out + counts_.connecting < max_sockets_) return false;
    return std::any_of(group_map_.begin(), group_map_.end(), [](const auto& entry) { return entry.second.IsStalledOnPoolLimit(); });
}

bool ClientSocketPoolBase::IsLowerPoolStalled() const {
    return std::any_of(lower_pools_.begin(), lower_pools_.end(), [](const LowerLayeredPool* pool) { return pool->IsStalled(); });
}

// Idle sockets

void ClientSocketPoolBase::AddIdleSocket(Group& group, std::unique_ptr<ByteStreamSocket> socket) {
    // Adding at the back keeps the list ordered by age, which AssignIdleSocket and
    // CloseOneIdleSocket rely on.
    group.idle_sockets.push_back({std::move(socket), TimeTicks::Now()});
    if (++counts_.idle == 1) cleanup_timer_.Start(kIdleSocketCleanupInterval, [this] { CleanupIdleSockets(false); });
}

// Whoever takes sockets out of an idle list must report it here, or the limit is reached too early
// and the timer never stops.
void ClientSocketPoolBase::DidRemoveIdleSockets(size_t count) {
    counts_.idle -= int(count);
    if (counts_.idle == 0) cleanup_timer_.Stop();
}

void ClientSocketPoolBase::CleanupIdleSockets(bool force) {
    if (counts_.idle == 0) return;
    const TimeTicks now = TimeTicks::Now();
    const auto has_to_go = [&](const IdleSocket& idle) {
        const Duration timeout = idle.socket->HasCarriedData() ? kUsedIdleSocketTimeout : kUnusedIdleSocketTimeout;
        return force || now - idle.since >= timeout || !idle.IsUsable();
    };
    for (auto& [name, group] : group_map_) DidRemoveIdleSockets(group.idle_sockets.remove_if(has_to_go));
    RemoveEmptyGroups();
}

bool ClientSocketPoolBase::CloseOneIdleSocket(const Group* except_in) {
    if (counts_.idle == 0) return false;
    // Takes the oldest socket of the first group by name that has one, not the oldest of the pool:
    // if "a" has one idle for 5 seconds and "b" one for 60, that of "a" goes.
    for (auto& [name, group] : group_map_) {
        if (&group == except_in || group.idle_sockets.empty()) continue;
        group.idle_sockets.pop_front();
        DidRemoveIdleSockets(1);
        // May erase the entry the loop stands on, so the method has to return right after.
        RemoveGroupIfEmpty(group);
        return true;
    }
    return false;
}

// Layers

void ClientSocketPoolBase::AddLowerLayeredPool(LowerLayeredPool* lower_pool) {
    Check(!IsAmongPools(lower_pools_, lower_pool), "!ContainsKey(lower_pools_, lower_pool)");
    lower_pools_.push_back(lower_pool);
    // Links both ways: this pool can ask whether the lower one is stalled, and the lower one can
    // ask it to close idle sockets. The destructor undoes the link.
    lower_pool->AddHigherLayeredPool(this);
}

void ClientSocketPoolBase::AddHigherLayeredPool(HigherLayeredPool* higher_pool) {
    Check(higher_pool != nullptr, "higher_pool");
    Check(!IsAmongPools(higher_pools_, higher_pool), "!ContainsKey(higher_pools_, higher_pool)");
    higher_pools_.push_back(higher_pool);
}

void ClientSocketPoolBase::RemoveHigherLayeredPool(HigherLayeredPool* higher_pool) {
    Check(higher_pool != nullptr, "higher_pool");
    Check(std::erase(higher_pools_, higher_pool) == 1, "ContainsKey(higher_pools_, higher_pool)");
}

bool ClientSocketPoolBase::CloseOneIdleConnectionInHigherLayeredPool() {
    for (HigherLayeredPool* pool : std::vector(higher_pools_))  // one may leave the list when it is asked
        if (IsAmongPools(higher_pools_, pool) && pool->CloseOneIdleConnection()) return true;
    return false;
}

void ClientSocketPoolBase::CloseConnectionsInHigherPoolsWhileStalled() {
    // Asked anew after each closed connection, so no more are closed than needed, and none if the
    // stall ended before the task ran.
    while (IsStalled())
        if (!CloseOneIdleConnectionInHigherLayeredPool()) return;
}

// Groups

SocketGroup& ClientSocketPoolBase::GetOrCreateGroup(const std::string& name) {
    // Builds a group only if the name is new; the first argument is the key, the second the
    // group's own copy of it.
    return group_map_.try_emplace(name, name, max_sockets_per_group_).first->second;
}

SocketGroup& ClientSocketPoolBase::ExistingGroup(const std::string& name) {
    const auto found = group_map_.find(name);
    Check(found != group_map_.end(), "ContainsKey(group_map_, group_name)");
    return found->second;
}

void ClientSocketPoolBase::RemoveGroupIfEmpty(Group& group) {
    // Erases by iterator rather than by key, since the name belongs to the group being destroyed.
    if (group.IsEmpty()) group_map_.erase(group_map_.find(group.name));
}

void ClientSocketPoolBase::RemoveEmptyGroups() {
    std::erase_if(group_map_, [](const auto& entry) { return entry.second.IsEmpty(); });
}

int ClientSocketPoolBase::IdleSocketCountInGroup(const std::string& group_name) const {
    const auto found = group_map_.find(group_name);
    Check(found != group_map_.end(), "i != group_map_.end()");
    return int(found->second.idle_sockets.size());
}

LoadState ClientSocketPoolBase::GetLoadState(const std::string& group_name, const ClientSocketHandle* handle) const {
    // The result is known but the callback hasn't run, so the handle still counts as connecting,
    // though its group may already be gone.
    if (pending_callbacks_.Contains(handle)) return LoadState::CONNECTING;
    const auto found = group_map_.find(group_name);
    return found == group_map_.end() ? LoadState::IDLE : found->second.GetLoadState(handle);
}

DictValue ClientSocketPoolBase::GetInfoAsValue(const std::string& name, const std::string& type, bool) const {
    DictValue info;
    info.Set("name", name);
    info.Set("type", type);
    info.Set("handed_out_socket_count", counts_.handed_out);
    info.Set("connecting_socket_count", counts_.connecting);
    info.Set("idle_socket_count", counts_.idle);
    info.Set("max_socket_count", max_sockets_);
    info.Set("max_sockets_per_group", max_sockets_per_group_);
    info.Set("pool_generation_number", pool_generation_number_);
    DictValue groups;
    for (const auto& [group_name, group] : group_map_) groups.Set(group_name, group.ToValue());
    // The "groups" entry is left out when there are none.
    if (!groups.empty()) info.Set("groups", std::move(groups));
    return info;
}

}  // namespace net
