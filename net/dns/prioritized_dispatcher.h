#pragma once
#include <cstddef>
#include <list>
#include <vector>

namespace net {

class DispatcherJob {
public:
    virtual ~DispatcherJob() = default;
    /// It holds a slot from now until `OnJobFinished`, which must not come inside this call.
    virtual void Start() = 0;
};

struct DispatcherLimits {
    DispatcherLimits(size_t priority_count, size_t total) : reserved_slots(priority_count), total_jobs(total) {}

    std::vector<size_t> reserved_slots;  // for jobs of that priority or a higher one; together no more than the total
    size_t total_jobs;

    friend bool operator==(const DispatcherLimits&, const DispatcherLimits&) = default;
};

/// The resolver's limits. 0 lookups: the usual number, or what an experiment says.
DispatcherLimits GetDispatcherLimits(size_t max_concurrent_lookups);

/// Lets only so many jobs run at a time; of the others, the oldest of the highest priority goes next. Any operation that makes room
/// starts jobs before it returns. It owns no job, and lives on one thread.
class PrioritizedDispatcher {
public:
    /// The place of a job that waits; null for one that has started.
    struct Handle {
        int priority = -1;
        std::list<DispatcherJob*>::iterator position{};
        bool IsNull() const { return priority < 0; }
    };

    explicit PrioritizedDispatcher(const DispatcherLimits& limits);

    Handle Add(DispatcherJob* job, int priority);
    void Cancel(const Handle& handle);
    /// It goes to the end of the line of its new priority, unless that lets it start.
    Handle ChangePriority(const Handle& handle, int priority);
    DispatcherJob* EvictOldestLowest();  // null when none waits
    void OnJobFinished();

    DispatcherLimits GetLimits() const;
    void SetLimits(const DispatcherLimits& limits);
    void SetLimitsToZero() { SetLimits({queues_.size(), 0}); }

    size_t num_queued_jobs() const;

private:
    bool HasSlotFor(size_t priority) const { return running_jobs_ < max_running_jobs_[priority]; }
    void StartJob(DispatcherJob* job);
    bool MaybeDispatchNextJob();

    // Both by priority.
    std::vector<std::list<DispatcherJob*>> queues_;
    std::vector<size_t> max_running_jobs_;
    size_t running_jobs_ = 0;
};

}  // namespace net
