#pragma once
#include <memory>

#include "net/dns/address_lookup_proc.h"
#include "net/dns/host_cache.h"
#include "net/runtime/task_runner.h"

namespace net {

struct SystemLookupParams {
    std::shared_ptr<AddressLookupProc> proc;  // null: the process's default, or else the system
    size_t max_retry_attempts = SIZE_MAX;
    Duration unresponsive_delay = std::chrono::seconds(6);  // until the first retry
    uint32_t retry_factor = 2;                              // by which that grows
};

/// One lookup, on the worker pool. The system's call can't be interrupted, so an attempt that takes too long is overtaken by another;
/// the first answer holds. Kept in a shared pointer, also by its attempts; lives on the thread that made it.
class SystemLookupTask : public std::enable_shared_from_this<SystemLookupTask> {
public:
    using Callback = std::function<void(int result, const AddressList& addresses)>;
    SystemLookupTask(HostResolverKey key, const SystemLookupParams& params, Callback callback, const BoundNetLog& net_log);

    void Start();   // the callback comes later, once
    void Cancel();  // and never after this
    void set_had_non_speculative_request() { had_non_speculative_request_ = true; }

private:
    enum State { kWaiting, kCompleted, kCancelled };
    struct Attempt {
        uint32_t number;  // from 1
        TimeTicks start_time;
        int result = ERR_UNEXPECTED;
        int os_error = 0;
        AddressList addresses;
    };

    void StartLookupAttempt();
    void RetryIfNotComplete();
    void DoLookup(Attempt attempt);  // on a worker, where only what is const may be touched
    void OnLookupComplete(Attempt attempt);
    void RecordPerformanceHistograms(const Attempt& attempt) const;
    void RecordAttemptHistograms(const Attempt& attempt) const;

    const HostResolverKey key_;
    const SystemLookupParams params_;
    const std::shared_ptr<ThreadTaskRunner> origin_ = GetCurrentThreadTaskRunner();
    const BoundNetLog net_log_;
    Callback callback_;
    State state_ = kWaiting;
    uint32_t attempts_started_ = 0;
    Duration retry_delay_;
    std::optional<TimeTicks> retry_won_at_;
    bool had_non_speculative_request_ = false;
};

}  // namespace net
