/*
 * Carries the lookup of one key from the dispatcher's queue to the requests that wait for it.
 * Requests attach and detach while the job is queued or running, and the counts by priority decide
 * its place in the queue. An answer, an eviction, an abort and the last cancellation all end in
 * CompleteRequests, which first takes the job out of the resolver and then runs the callbacks.
 * `handle_` is set while the job is queued and `task_` while it runs; with neither, it has
 * finished.
 */
#include "net/dns/host_resolver_job.h"

#include <algorithm>

#include "net/dns/host_resolver_impl.h"
#include "net/dns/lookup_histograms.h"

namespace net {
namespace {

const HistogramSite kTotalResolveTime = LookupTimes("DNS.TotalTime");
const HistogramSite kTotalSpeculativeResolveTime = LookupTimes("DNS.TotalTime_speculative");

const HistogramSite kJobQueueTime = LookupTimes("DNS.JobQueueTime");
// Indexed by `priority_`, as is the second array below, so the entries must stand in the order of
// PriorityLevel, from IDLE up.
const HistogramSite kJobQueueTimeByPriority[] = {LookupTimes("DNS.JobQueueTime_IDLE"), LookupTimes("DNS.JobQueueTime_LOWEST"),
                                                 LookupTimes("DNS.JobQueueTime_LOW"), LookupTimes("DNS.JobQueueTime_MEDIUM"),
                                                 LookupTimes("DNS.JobQueueTime_HIGHEST")};
const HistogramSite kJobQueueTimeAfterChange = LookupTimes("DNS.JobQueueTimeAfterChange");
const HistogramSite kJobQueueTimeAfterChangeByPriority[] = {
    LookupTimes("DNS.JobQueueTimeAfterChange_IDLE"), LookupTimes("DNS.JobQueueTimeAfterChange_LOWEST"),
    LookupTimes("DNS.JobQueueTimeAfterChange_LOW"), LookupTimes("DNS.JobQueueTimeAfterChange_MEDIUM"),
    LookupTimes("DNS.JobQueueTimeAfterChange_HIGHEST")};

bool RequestStillWaits(const HostResolverRequest& request) { return request.job != nullptr; }

void LogEndAsCancelled(const BoundNetLog& net_log, NetLogEventType type) {
    net_log.LogEvent(NetLogEventType::CANCELLED);
    net_log.LogEnd(type);
}

}  // namespace

void RecordTotalResolveTime(bool is_speculative, Duration time) {
    (is_speculative ? kTotalSpeculativeResolveTime : kTotalResolveTime).AddTime(time);
}

HostResolverJob::HostResolverJob(WeakPtr<HostResolverImpl> resolver, HostResolverKey key, PriorityLevel priority,
                                 const BoundNetLog& request_log)
    : resolver_(std::move(resolver)),
      key_(std::move(key)),
      net_log_(BoundNetLog::Create(request_log.net_log(), NetLogSourceType::HOST_RESOLVER_IMPL_JOB)),
      priority_(priority) {
    request_log.LogEvent(NetLogEventType::HOST_RESOLVER_IMPL_CREATE_JOB);
    net_log_.LogBeginWithParameters(NetLogEventType::HOST_RESOLVER_IMPL_JOB, [&](NetLogDetailLevel) {
        DictValue parameters;
        request_log.source().AddToParameters(parameters);
        parameters.Set("host", key_.hostname);
        return parameters;
    });
}

// A job that has left the resolver has neither task nor handle, so the first two branches are for
// one that dies with it. Requests can still wait in a finished job, too, when a callback destroyed
// the resolver before their turn. They get a log entry but no callback.
HostResolverJob::~HostResolverJob() {
    if (is_running()) {
        task_->Cancel();
        net_log_.LogEndWithErrorParameter(NetLogEventType::HOST_RESOLVER_IMPL_JOB, ERR_ABORTED);
    }
    if (is_queued()) LogEndAsCancelled(net_log_, NetLogEventType::HOST_RESOLVER_IMPL_JOB);
    for (const HostResolverRequest& request : requests_)
        if (RequestStillWaits(request)) LogEndAsCancelled(request.net_log, NetLogEventType::HOST_RESOLVER_IMPL_REQUEST);
}

void HostResolverJob::Schedule() { handle_ = resolver_->dispatcher_.Add(this, priority_); }

HostResolver::RequestHandle HostResolverJob::AddRequest(HostResolverRequest added) {
    // A list keeps its elements in place, so the returned handle stays valid while others are
    // added.
    HostResolverRequest& request = requests_.emplace_back(std::move(added));
    request.job = this;
    ++waiting_by_priority_[request.priority];
    priority_ = std::max(priority_, request.priority);
    request.net_log.LogEventWithParameters(NetLogEventType::HOST_RESOLVER_IMPL_JOB_ATTACH, net_log_.source().MakeParametersCallback());
    LogRequestChange(NetLogEventType::HOST_RESOLVER_IMPL_JOB_REQUEST_ATTACH, request);
    if (!request.is_speculative) {
        had_non_speculative_request_ = true;
        // The job may have got a slot in Schedule, before its first request was attached, so a
        // running task has to be told.
        if (task_) task_->set_had_non_speculative_request();
    }
    UpdatePriority();
    return &request;
}

void HostResolverJob::CancelRequest(HostResolverRequest& request) {
    const CompletionCallback released_last = std::exchange(request.callback, nullptr);  // what it owns may cancel, too
    request.job = nullptr;
    LogEndAsCancelled(request.net_log, NetLogEventType::HOST_RESOLVER_IMPL_REQUEST);
    // The job has finished and CompleteRequests is walking the list; it skips this request because
    // its `job` is now null.
    if (!is_queued() && !is_running()) return;  // from the callback of another of its requests

    --waiting_by_priority_[request.priority];
    while (priority_ > IDLE && waiting_by_priority_[priority_] == 0) priority_ = PriorityLevel(priority_ - 1);
    LogRequestChange(NetLogEventType::HOST_RESOLVER_IMPL_JOB_REQUEST_DETACH, request);
    // With one request at MEDIUM and one at LOW, cancelling the first lowers the job to LOW. If
    // none is left, the loop above stops at IDLE with a count of 0, and the job ends without an
    // answer.
    if (waiting_by_priority_[priority_] > 0)
        UpdatePriority();
    else
        CompleteRequests({});
}

void HostResolverJob::UpdatePriority() {
    // A running job has no place in the queue to change, and an unchanged priority must not
    // restart the time that Start measures.
    if (!is_queued() || handle_.priority == priority_) return;
    priority_change_time_ = TimeTicks::Now();
    handle_ = resolver_->dispatcher_.ChangePriority(handle_, priority_);
}

void HostResolverJob::OnEvicted() {
    // The dispatcher has already dropped the job; with the handle still set, LeaveResolver would
    // cancel it there a second time.
    handle_ = {};
    was_evicted_ = true;
    net_log_.LogEvent(NetLogEventType::HOST_RESOLVER_IMPL_JOB_EVICTED);
    CompleteRequests({ERR_HOST_RESOLVER_QUEUE_TOO_LARGE});
}

void HostResolverJob::Start() {
    handle_ = {};
    net_log_.LogEvent(NetLogEventType::HOST_RESOLVER_IMPL_JOB_STARTED);
    const TimeTicks now = TimeTicks::Now();
    kJobQueueTimeByPriority[priority_].AddTime(now - creation_time_);
    kJobQueueTime.AddTime(now - creation_time_);
    // A job made at 0 ms, moved at 30 ms and started at 50 ms records 50 ms in the queue and 20 ms
    // after the change. Without a change both are equal.
    kJobQueueTimeAfterChangeByPriority[priority_].AddTime(now - priority_change_time_);
    kJobQueueTimeAfterChange.AddTime(now - priority_change_time_);

    const auto complete = [this](int result, const AddressList& addresses) {
        // Cancelled requests stay in the list, so there is a first one even if it no longer waits.
        // Its port is a placeholder: the cache and the loop in CompleteRequests copy the list with
        // each request's own port.
        CompleteRequests({result, AddressList::CopyWithPort(addresses, requests_.front().port)});
    };
    task_ = std::make_shared<SystemLookupTask>(key_, resolver_->options_.lookup, complete, net_log_);
    if (had_non_speculative_request_) task_->set_had_non_speculative_request();
    task_->Start();
}

void HostResolverJob::CompleteRequests(const HostCacheEntry& entry) {
    Check(resolver_.get() != nullptr, "resolver_.get()");
    // The map may hold the last other reference, and LeaveResolver erases it.
    const auto alive = shared_from_this();
    LeaveResolver();
    if (std::none_of(requests_.begin(), requests_.end(), RequestStillWaits))
        return LogEndAsCancelled(net_log_, NetLogEventType::HOST_RESOLVER_IMPL_JOB);

    net_log_.LogEndWithErrorParameter(NetLogEventType::HOST_RESOLVER_IMPL_JOB, entry.error);
    if (entry.error == OK) resolver_->RecordLookupSuccess(key_, entry.addresses);
    // These two errors say nothing about the name, so they are neither cached nor timed.
    const bool was_looked_up = entry.error != ERR_NETWORK_CHANGED && entry.error != ERR_HOST_RESOLVER_QUEUE_TOO_LARGE;
    if (was_looked_up) resolver_->CacheResult(key_, entry);

    for (HostResolverRequest& request : requests_) {
        if (!RequestStillWaits(request)) continue;
        // Cleared before the callback runs, so that the request counts as answered. Callbacks may
        // cancel others in this list, but can't add to it, because the job has left the map.
        request.job = nullptr;
        request.net_log.LogEndWithErrorParameter(NetLogEventType::HOST_RESOLVER_IMPL_REQUEST, entry.error);
        if (was_looked_up) RecordTotalResolveTime(request.is_speculative, TimeTicks::Now() - request.request_time);
        if (entry.error == OK) *request.addresses = AddressList::CopyWithPort(entry.addresses, request.port);
        std::exchange(request.callback, nullptr)(entry.error);
        // Those not yet reached get no answer; the destructor closes their log entries.
        if (!resolver_) return;
    }
}

void HostResolverJob::LeaveResolver() {
    // Leaves the map first, so a new request for this key can't join a job that is ending. Then a
    // queued job gives up its place, or a running one cancels its task and frees its slot.
    resolver_->RemoveJob(*this);
    if (is_queued()) resolver_->dispatcher_.Cancel(std::exchange(handle_, {}));
    if (!is_running()) return;
    std::exchange(task_, nullptr)->Cancel();
    resolver_->dispatcher_.OnJobFinished();
}

void HostResolverJob::LogRequestChange(NetLogEventType type, const HostResolverRequest& request) const {
    net_log_.LogEventWithParameters(type, [&](NetLogDetailLevel) {
        DictValue parameters;
        request.net_log.source().AddToParameters(parameters);
        parameters.Set("priority", PriorityLevelName(priority_));
        return parameters;
    });
}

}  // namespace net
