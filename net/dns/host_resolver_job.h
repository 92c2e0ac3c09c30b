#pragma once
#include <array>
#include <list>
#include <memory>

#include "net/dns/host_cache.h"
#include "net/dns/prioritized_dispatcher.h"
#include "net/runtime/weak_ptr.h"

// The inside of HostResolverImpl.

namespace net {

class HostResolverImpl;
class HostResolverJob;
class SystemLookupTask;

struct HostResolverRequest : HostResolver::Request {
    BoundNetLog net_log;
    uint16_t port = 0;
    bool is_speculative = false;
    PriorityLevel priority = IDLE;
    CompletionCallback callback;
    AddressList* addresses = nullptr;
    TimeTicks request_time = TimeTicks::Now();
    HostResolverJob* job = nullptr;  // null once it is answered or cancelled
};

void RecordTotalResolveTime(bool is_speculative, Duration time);

/// The lookup of one key, for all who wait for it, at the highest of their priorities.
///
///     queued --Start--> running --answer, network change--> finished
///        '--evicted, or in either state: all cancelled-----------'
///
/// A job that dies unfinished, with its resolver, answers nobody.
class HostResolverJob : public DispatcherJob, public std::enable_shared_from_this<HostResolverJob> {
public:
    HostResolverJob(WeakPtr<HostResolverImpl> resolver, HostResolverKey key, PriorityLevel priority, const BoundNetLog& request_log);
    ~HostResolverJob() override;

    const HostResolverKey& key() const { return key_; }
    bool is_running() const { return task_ != nullptr; }
    bool is_queued() const { return !handle_.IsNull(); }
    bool was_evicted() const { return was_evicted_; }

    void Schedule();
    HostResolver::RequestHandle AddRequest(HostResolverRequest request);

    // These can finish the job: it leaves the resolver, and may be gone when they return, like the resolver itself.
    void CancelRequest(HostResolverRequest& request);
    void OnEvicted();
    void CompleteRequests(const HostCacheEntry& entry);

private:
    void Start() override;
    void UpdatePriority();
    void LeaveResolver();
    void LogRequestChange(NetLogEventType type, const HostResolverRequest& request) const;

    const WeakPtr<HostResolverImpl> resolver_;
    const HostResolverKey key_;
    const BoundNetLog net_log_;
    const TimeTicks creation_time_ = TimeTicks::Now();
    TimeTicks priority_change_time_ = creation_time_;
    PriorityLevel priority_;
    std::array<size_t, kPriorityLevelCount> waiting_by_priority_{};
    std::list<HostResolverRequest> requests_;  // also the cancelled ones
    bool had_non_speculative_request_ = false;
    bool was_evicted_ = false;
    PrioritizedDispatcher::Handle handle_;
    std::shared_ptr<SystemLookupTask> task_;
};

}  // namespace net
