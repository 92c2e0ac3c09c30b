/*
 * Keeps the bookkeeping of one group: the line of waiting requests, the connect jobs and what both
 * say about load state. Requests and jobs are matched by number and not by identity, so the first
 * requests in line, as many as there are jobs, count as being connected.
 */
#include "net/socket/pool/socket_group.h"

#include <algorithm>

namespace net {

// Searches from the back for the last request that stays ahead and inserts behind it, or at the
// front if there is none. With HIGHEST, LOW, LOW waiting, a new LOW goes last, but one that
// ignores limits goes right behind HIGHEST.
void SocketGroup::InsertRequest(SocketRequest request) {
    const auto stays_ahead = [&](const SocketRequest& other) {
        return other.priority > request.priority || (other.priority == request.priority && !request.params->ignore_limits);
    };
    const auto last_ahead = std::find_if(pending_requests.rbegin(), pending_requests.rend(), stays_ahead);
    pending_requests.insert(last_ahead.base(), std::move(request));
}

// The line must not be empty.
SocketRequest SocketGroup::TakeFirstRequest() {
    SocketRequest request = std::move(pending_requests.front());
    pending_requests.pop_front();
    return request;
}

std::optional<SocketRequest> SocketGroup::TakeRequestOf(const ClientSocketHandle* handle) {
    const auto found = std::find_if(pending_requests.begin(), pending_requests.end(), [&](auto& one) { return one.handle == handle; });
    if (found == pending_requests.end()) return std::nullopt;
    SocketRequest request = std::move(*found);
    pending_requests.erase(found);
    return request;
}

void SocketGroup::RemoveJob(const ConnectJob* job) {
    jobs.remove_if([job](const auto& one) { return one.get() == job; });
    // With three jobs, all unassigned, removing one leaves a count of two; it may never exceed the
    // jobs that exist.
    unassigned_job_count = std::min(unassigned_job_count, jobs.size());
    if (jobs.empty()) backup_job_timer.Stop();
}

LoadState SocketGroup::GetLoadState(const ClientSocketHandle* handle) const {
    size_t place = 0;
    for (const SocketRequest& request : pending_requests) {
        // Also keeps front() from being called when there are no jobs.
        if (place++ == jobs.size()) break;
        if (request.handle == handle) return jobs.front()->GetLoadState();
    }
    return IsStalledOnPoolLimit() ? LoadState::WAITING_FOR_STALLED_SOCKET_POOL : LoadState::WAITING_FOR_AVAILABLE_SOCKET;
}

DictValue SocketGroup::ToValue() const {
    ArrayValue idle_sources, job_sources;
    for (const IdleSocket& idle : idle_sockets) idle_sources.emplace_back(int32_t(idle.socket->GetNetLog().source().id));
    for (const auto& job : jobs) job_sources.emplace_back(int32_t(job->net_log().source().id));

    DictValue value;
    value.Set("pending_request_count", int32_t(pending_requests.size()));
    if (!pending_requests.empty()) value.Set("top_pending_priority", PriorityLevelName(TopPendingPriority()));
    value.Set("active_socket_count", active_socket_count);
    value.Set("idle_sockets", std::move(idle_sources));
    value.Set("connect_jobs", std::move(job_sources));
    value.Set("is_stalled", IsStalledOnPoolLimit());
    value.Set("backup_job_timer_is_running", backup_job_timer.IsRunning());
    return value;
}

}  // namespace net
