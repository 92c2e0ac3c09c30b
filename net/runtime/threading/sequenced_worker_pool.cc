/*
 * Runs posted tasks on up to a set number of threads, started one at a time as tasks need them. A
 * task goes into a map ordered by due time; a worker picks the first whose sequence isn't running,
 * waits until it is due and runs it without the lock. Just before running it, the worker looks for
 * hands for what remains, so the pool grows from task to task. Workers share ownership of this
 * state, not of the pool object, whose release only tells them to end once nothing is pending.
 */
#include "net/runtime/threading/sequenced_worker_pool.h"

#include <algorithm>
#include <map>
#include <set>

#include "net/runtime/critical_action.h"
#include "net/runtime/threading/thread.h"
#include "net/runtime/threading/thread_names.h"
#include "platform/dispatch/process.h"

namespace net {

/// All of the pool that its threads need, and hold. Tasks run and die outside the lock, so that they may post.
class SequencedWorkerPool::Workshop : public std::enable_shared_from_this<Workshop> {
public:
    Workshop(size_t max_threads, std::string prefix) : max_threads_(max_threads), prefix_(std::move(prefix)) {}

    bool Post(SequenceToken token, PostedTask task, Duration delay) {
        tracer_.OnTaskQueued(task);
        std::unique_lock guard(lock_);
        // Asked under the lock: a worker that goes as the process ends clears the pending tasks
        // under it too, so no task can slip in after that and stay.
        if (dulm::Process::current().isEnding()) return false;
        pending_.emplace(TimeTicks::Now() + delay, PoolTask{token, std::move(task)});
        FindHands(guard);
        return true;
    }

    SequenceToken TokenNamed(const std::string& name) {
        AutoLock guard(lock_);
        // The first name gets 1, the second 2, so none gets kNoSequence. For a known name, emplace
        // leaves the old token in place.
        return named_tokens_.emplace(name, SequenceToken(named_tokens_.size() + 1)).first->second;
    }

    bool HasThread(uint32_t id) {
        AutoLock guard(lock_);
        return threads_.contains(id);
    }

    void Abandon() {
        AutoLock guard(lock_);
        is_abandoned_ = true;
        WakeWorkers();
    }

private:
    struct PoolTask {
        SequenceToken token;
        PostedTask posted;
    };
    using Pending = std::multimap<TimeTicks, PoolTask>;  // by the time when they are due, then in the order of posting

    /// A thread's hold on the workshop. It dies when the thread ends or, in a process that ends, perhaps never starts.
    struct Worker {
        explicit Worker(std::shared_ptr<Workshop> w) : workshop(std::move(w)) {}
        ~Worker() {
            if (is_refused) return;
            // Declared before the guard, so the tasks die once the lock is free: the pool's
            // destructor takes the same lock.
            Pending dropped;  // they may hold the pool
            AutoLock guard(workshop->lock_);
            dropped.swap(workshop->pending_);
        }
        const std::shared_ptr<Workshop> workshop;
        bool is_refused = false;  // by the system, and another may come
    };

    Pending::iterator FirstFreeTask() {
        // While sequence 1 is running, its next task, though due now, is passed over for one of
        // sequence 2 due in 5 s, and the worker waits for that one.
        return std::find_if(pending_.begin(), pending_.end(),
                            [&](const auto& task) { return !running_sequences_.contains(task.second.token); });
    }

    void WakeWorkers() {
        ++changes_;
        has_work_.wakeAll();
    }

    /// For what waits: wakes the idle workers or, without any, starts one more. Lets go of the lock.
    void FindHands(std::unique_lock<Lock>& guard) {
        const bool has_free_task = FirstFreeTask() != pending_.end();
        // Only one thread is on its way at a time. It isn't in threads_ until its loop begins, so
        // without the flag the limit could be passed and a number given twice. A task that isn't
        // due yet counts too: somebody has to wait for it.
        const bool starts_thread = has_free_task && waiting_threads_ == 0 && !is_starting_thread_ && threads_.size() < max_threads_;
        if (has_free_task) WakeWorkers();
        if (starts_thread) is_starting_thread_ = true;
        const size_t number = threads_.size() + 1;
        guard.unlock();
        if (starts_thread) StartWorker(number);
    }

    void StartWorker(size_t number) {
        const uint32_t id = NewThreadId();
        const std::string name = prefix_ + "Worker" + std::to_string(number) + "/" + std::to_string(id);
        const auto worker = std::make_shared<Worker>(shared_from_this());
        if (LaunchThread(name, id, [worker, id] { worker->workshop->ThreadLoop(id); })) return;
        // Set before the worker dies at the end of this method; otherwise its destructor would
        // drop all the pending tasks.
        worker->is_refused = true;
        AutoLock guard(lock_);
        is_starting_thread_ = false;
        // Perhaps nobody posts again, so the retry looks for hands by itself. Its weak reference
        // doesn't keep the workshop alive.
        next_start_.later(dulm::mainQueue(), [weak = weak_from_this()] {
            const auto workshop = weak.lock();
            if (!workshop) return;
            std::unique_lock lock(workshop->lock_);
            workshop->FindHands(lock);
        });
    }

    void ThreadLoop(uint32_t id) {
        std::unique_lock guard(lock_);
        is_starting_thread_ = false;
        next_start_.stop();
        threads_.insert(id);
        while (!(is_abandoned_ && pending_.empty()) && !dulm::Process::current().isEnding()) {
            const auto next = FirstFreeTask();
            const Duration until_due = next == pending_.end() ? Duration::Max() : next->first - TimeTicks::Now();
            if (until_due > Duration())
                WaitForChange(until_due);
            else
                Run(std::move(pending_.extract(next).mapped()), guard);
        }
        WakeWorkers();  // to end, too
    }

    void WaitForChange(Duration at_most) {
        ++waiting_threads_;
        // Each waiter compares with the count that it saw under the lock, so all of them notice
        // one change. A flag would have to be reset by one while others still need it.
        has_work_.wait(lock_, at_most.ForPlatform(), [this, seen = changes_] { return changes_ != seen; });
        --waiting_threads_;
    }

    void Run(PoolTask task, std::unique_lock<Lock>& guard) {
        // Marked before FindHands, which then doesn't offer the next task of this sequence to
        // others. Tasks without a sequence aren't marked and may run side by side.
        if (task.token != kNoSequence) running_sequences_.insert(task.token);
        FindHands(guard);
        tracer_.Run(task.posted);
        // The closure dies while the lock is free, as it may be the last to hold the pool, and
        // while its sequence still counts as running.
        task.posted.task = nullptr;
        guard.lock();
        // Nobody is woken for the sequence that is free now: this worker goes round its loop and
        // looks for the next task itself.
        running_sequences_.erase(task.token);
    }

    const size_t max_threads_;
    const std::string prefix_;
    const PostedTaskTracer tracer_{"SequencedWorkerPool::PostTask", "SequencedWorkerPool::ThreadLoop"};
    Lock lock_;  // guards what follows
    WaitCondition has_work_;
    uint64_t changes_ = 0;  // that waiting workers should look at
    Pending pending_;
    std::set<SequenceToken> running_sequences_;
    std::map<std::string, SequenceToken> named_tokens_;
    std::set<uint32_t> threads_;
    size_t waiting_threads_ = 0;
    bool is_starting_thread_ = false, is_abandoned_ = false;
    dulm::Retry next_start_{kUntilThereIsAThread};
};

namespace {

class PoolModeTaskRunner : public TaskRunner {
public:
    PoolModeTaskRunner(std::shared_ptr<SequencedWorkerPool> pool, ShutdownMode mode, SequencedWorkerPool::SequenceToken token)
        : pool_(std::move(pool)), mode_(mode), token_(token) {}
    bool PostDelayedTask(Closure task, Duration delay, TrackedLocation from) override {
        return pool_->PostSequencedTask(token_, mode_, std::move(task), delay, from);
    }
    bool RunsTasksOnCurrentThread() const override { return pool_->RunsTasksOnCurrentThread(); }

private:
    const std::shared_ptr<SequencedWorkerPool> pool_;
    const ShutdownMode mode_;
    const SequencedWorkerPool::SequenceToken token_;
};

}  // namespace

SequencedWorkerPool::SequencedWorkerPool(size_t max_threads, std::string thread_name_prefix)
    : workshop_(std::make_shared<Workshop>(max_threads, std::move(thread_name_prefix))) {}

// Doesn't wait for the threads, so the last reference may go in one of the pool's own tasks.
SequencedWorkerPool::~SequencedWorkerPool() { workshop_->Abandon(); }

SequencedWorkerPool::SequenceToken SequencedWorkerPool::GetNamedTokenId(const std::string& name) { return workshop_->TokenNamed(name); }

bool SequencedWorkerPool::PostSequencedTask(SequenceToken token, ShutdownMode mode, Closure task, Duration delay, TrackedLocation from) {
    if (dulm::Process::current().isEnding()) return false;
    if (mode == ShutdownMode::Block && delay == Duration()) task = MakeCriticalClosure(std::move(task));
    return workshop_->Post(token, {std::move(task), from}, delay);
}

std::shared_ptr<TaskRunner> SequencedWorkerPool::GetTaskRunnerWithShutdownMode(ShutdownMode mode, SequenceToken token) {
    return std::make_shared<PoolModeTaskRunner>(std::static_pointer_cast<SequencedWorkerPool>(shared_from_this()), mode, token);
}

bool SequencedWorkerPool::PostDelayedTask(Closure task, Duration delay, TrackedLocation from) {
    return PostSequencedTask(kNoSequence, ShutdownMode::Block, std::move(task), delay, from);
}

bool SequencedWorkerPool::RunsTasksOnCurrentThread() const { return workshop_->HasThread(CurrentThreadId()); }

}  // namespace net
