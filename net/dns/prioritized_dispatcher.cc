/*
 * Turns reserved slots into one running limit per priority and starts or queues jobs by it. A job
 * that finds no slot in Add waits in its priority's list, until a finished job or new limits let
 * MaybeDispatchNextJob take it out. The limits never fall from one priority to the next higher
 * one, and the search for the next job relies on that.
 */
#include "net/dns/prioritized_dispatcher.h"

#include <numeric>

#include "net/base/request_priority.h"
#include "net/runtime/logging.h"
#include "net/runtime/metrics/field_trial.h"
#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"

namespace net {

constexpr size_t kUsualConcurrentLookups = 6;

static DispatcherJob* TakeOldestJob(std::list<DispatcherJob*>& queue) {
    DispatcherJob* job = queue.front();
    queue.pop_front();
    return job;
}

DispatcherLimits GetDispatcherLimits(size_t max_concurrent_lookups) {
    // A number given by the caller reserves nothing, so every priority may use all the slots.
    if (max_concurrent_lookups != 0) return {kPriorityLevelCount, max_concurrent_lookups};
    const DispatcherLimits usual(kPriorityLevelCount, kUsualConcurrentLookups);

    // "0:0:0:1:2:6": the reserved slots from the lowest priority up, then the total.
    std::vector<size_t> numbers;
    for (const std::string& piece : SplitTextIntoPieces(FieldTrialFindGroupName("HostResolverDispatch"), ":")) {
        uint32_t number = 0;
        if (!ParseUInt32(piece, number)) return usual;
        numbers.push_back(number);
    }
    if (numbers.size() != kPriorityLevelCount + 1) return usual;
    DispatcherLimits limits(kPriorityLevelCount, numbers.back());
    limits.reserved_slots.assign(numbers.begin(), numbers.end() - 1);

    // Summed in 64 bits, so that large 32-bit numbers can't wrap around and pass for a small sum.
    const uint64_t reserved = std::accumulate(limits.reserved_slots.begin(), limits.reserved_slots.end(), uint64_t(0));
    // With everything reserved above it, the lowest priority would get a limit of 0 and its jobs
    // would never run.
    const bool starves_the_lowest = reserved == limits.total_jobs && limits.reserved_slots[IDLE] == 0;
    return reserved > limits.total_jobs || starves_the_lowest ? usual : limits;
}

PrioritizedDispatcher::PrioritizedDispatcher(const DispatcherLimits& limits) : queues_(limits.reserved_slots.size()) { SetLimits(limits); }

PrioritizedDispatcher::Handle PrioritizedDispatcher::Add(DispatcherJob* job, int priority) {
    // A list keeps this position valid while other jobs come and go.
    if (!HasSlotFor(priority)) return {priority, queues_[priority].insert(queues_[priority].end(), job)};
    StartJob(job);
    return {};
}

// Only for a job that still waits: a null handle has no queue, and the position dies once the job
// is started or evicted.
void PrioritizedDispatcher::Cancel(const Handle& handle) { queues_[handle.priority].erase(handle.position); }

PrioritizedDispatcher::Handle PrioritizedDispatcher::ChangePriority(const Handle& handle, int priority) {
    if (priority == handle.priority) return handle;
    // Read before Cancel, which destroys the list node that the handle points to.
    DispatcherJob* job = *handle.position;
    Cancel(handle);
    return Add(job, priority);
}

DispatcherJob* PrioritizedDispatcher::EvictOldestLowest() {
    for (auto& queue : queues_)
        if (!queue.empty()) return TakeOldestJob(queue);
    return nullptr;
}

void PrioritizedDispatcher::OnJobFinished() {
    Check(running_jobs_ > 0, "running_jobs_ > 0");
    --running_jobs_;
    // One freed slot can let in one job at most, so a single try is enough.
    MaybeDispatchNextJob();
}

DispatcherLimits PrioritizedDispatcher::GetLimits() const {
    DispatcherLimits limits(queues_.size(), max_running_jobs_.back());
    // The differences undo the sums of SetLimits: 3, 3, 3, 4, 6 gives 3, 0, 0, 1, 2, where the
    // leading 3 is the spare slots.
    std::adjacent_difference(max_running_jobs_.begin(), max_running_jobs_.end(), limits.reserved_slots.begin());
    limits.reserved_slots.front() = 0;  // what the lowest may use, all may
    return limits;
}

void PrioritizedDispatcher::SetLimits(const DispatcherLimits& limits) {
    CheckEqual(limits.reserved_slots.size(), queues_.size(), "the number of priorities stays");
    max_running_jobs_.resize(queues_.size());
    // For 0:0:0:1:2 of 6 the sums are 0, 0, 0, 1, 3. The 3 spare slots are then added to each,
    // giving 3, 3, 3, 4, 6: the lowest stops at 3 running jobs, the highest at 6.
    std::partial_sum(limits.reserved_slots.begin(), limits.reserved_slots.end(), max_running_jobs_.begin());
    Check(max_running_jobs_.back() <= limits.total_jobs, "no more slots are reserved than there are");
    const size_t spare = limits.total_jobs - max_running_jobs_.back();
    for (size_t& maximum : max_running_jobs_) maximum += spare;
    // Higher limits may make room for several jobs. Lower ones stop nobody: no job starts until
    // enough have finished.
    while (MaybeDispatchNextJob()) {}
}

size_t PrioritizedDispatcher::num_queued_jobs() const {
    size_t count = 0;
    for (const auto& queue : queues_) count += queue.size();
    return count;
}

void PrioritizedDispatcher::StartJob(DispatcherJob* job) {
    // Counted before the call, so that a job added from inside Start finds the slot taken.
    ++running_jobs_;
    job->Start();
}

bool PrioritizedDispatcher::MaybeDispatchNextJob() {
    // Ends at the first priority without a slot, since lower ones have no higher limit.
    for (size_t priority = queues_.size(); priority-- > 0 && HasSlotFor(priority);) {
        if (queues_[priority].empty()) continue;
        StartJob(TakeOldestJob(queues_[priority]));
        return true;
    }
    return false;
}

}  // namespace net
