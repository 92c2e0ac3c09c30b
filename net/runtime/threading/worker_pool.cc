/*
 * Runs tasks on threads that are started when too few are idle, and keeps one such pool for the
 * process. AddTask queues a task and then wakes idle threads or launches one; each thread loops in
 * ThreadMain, taking tasks through WaitForTask until it has idled too long or the pool is
 * terminated. The queue, the idle count and the end flag are shared under one lock, while tasks
 * run outside it. The free functions at the end post to the shared pool.
 */
#include "net/runtime/threading/worker_pool.h"

#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/threading/thread.h"
#include "net/runtime/threading/thread_names.h"
#include "platform/dispatch/process.h"

namespace net {

OnDemandThreadPool::OnDemandThreadPool(std::string name_prefix, Duration idle_time, Launch launch)
    : name_prefix_(std::move(name_prefix)), idle_time_(idle_time), launch_(std::move(launch)), next_start_(kUntilThereIsAThread) {}

void OnDemandThreadPool::AddTask(Closure task, TrackedLocation from) {
    PostedTask posted{std::move(task), from};
    tracer_.OnTaskQueued(posted);
    AutoLock guard(lock_);
    if (is_terminated_) return;
    pending_tasks_.push_back(std::move(posted));
    // Idle threads that have been woken still count until they hold the lock again, and so do
    // their tasks, so the two numbers match. With 2 idle and 2 pending, waking is enough; with 1
    // idle and 2 pending, a thread is started.
    if (idle_threads_ >= pending_tasks_.size()) return has_task_.wakeAll();
    StartThreads(1);
}

/// Under the lock. False when the system refuses one: then those that wait get theirs later.
bool OnDemandThreadPool::StartThreads(size_t count) {
    for (; count > 0; --count) {
        const uint32_t id = NewThreadId();
        // The thread's closure owns the pool, which therefore lives until its last thread ends.
        // This needs a pool that is held by a shared_ptr.
        if (launch_(name_prefix_ + "/" + std::to_string(id), id, [self = shared_from_this()] { self->ThreadMain(); })) continue;
        // A weak reference, so that a retry alone doesn't keep the pool alive.
        next_start_.later(dulm::mainQueue(), [weak = weak_from_this()] {
            const auto self = weak.lock();
            if (!self) return;
            AutoLock guard(self->lock_);
            // Asks for a thread for each waiting task. If one is refused again, StartThreads has
            // already planned the next try, so the retry must not be stopped.
            if (self->StartThreads(self->pending_tasks_.size())) self->next_start_.stop();
        });
        return false;
    }
    return true;
}

void OnDemandThreadPool::ThreadMain() {
    // Emptying `task` before the next wait frees what it holds now, not when another task comes.
    for (PostedTask task; WaitForTask(task); task = {}) tracer_.Run(task);
}

bool OnDemandThreadPool::WaitForTask(PostedTask& task) {
    AutoLock guard(lock_);
    if (pending_tasks_.empty() && !is_terminated_) {
        struct Idle {
            size_t& count;
            explicit Idle(size_t& c) : count(++c) {}
            ~Idle() { --count; }
        } idle(idle_threads_);
        // The wait gives up the lock and has it again on return, so Idle changes the count under
        // the lock both times. After a timeout the queue is still empty, and the thread ends.
        has_task_.wait(lock_, idle_time_.ForPlatform(), [&] { return !pending_tasks_.empty() || is_terminated_; });
    }
    if (pending_tasks_.empty() || is_terminated_) return false;
    task = std::move(pending_tasks_.front());
    pending_tasks_.pop_front();
    return true;
}

void OnDemandThreadPool::Terminate() {
    std::deque<PostedTask> dropped;  // outside the lock: what they hold may post
    AutoLock guard(lock_);
    is_terminated_ = true;
    dropped.swap(pending_tasks_);
    has_task_.wakeAll();
}

// ---- The shared pool ----

namespace {

struct PoolMembership {  // of a thread
    bool is_member = false;
};

bool LaunchMember(const std::string& name, uint32_t id, Closure main) {
    return LaunchThread(name, id, [main = std::move(main)] {
        // Set on the new thread before its main runs, so that IsWorkerPoolThread is true for its
        // first task too.
        dulm::Thread::current().local<PoolMembership>().is_member = true;
        main();
    });
}

struct WorkerPool : dulm::NSObject {
    const std::shared_ptr<OnDemandThreadPool> threads =
        std::make_shared<OnDemandThreadPool>("WorkerPool", std::chrono::minutes(10), LaunchMember);
    ~WorkerPool() override { threads->Terminate(); }
};

class WorkerPoolRunner : public TaskRunner {
public:
    explicit WorkerPoolRunner(bool tasks_are_slow) : tasks_are_slow_(tasks_are_slow) {}
    bool PostDelayedTask(Closure task, Duration, TrackedLocation from) override {
        return PostTaskToWorkerPool(std::move(task), tasks_are_slow_, from);
    }
    bool RunsTasksOnCurrentThread() const override { return IsWorkerPoolThread(); }

private:
    const bool tasks_are_slow_;
};

}  // namespace

bool PostTaskToWorkerPool(Closure task, bool, TrackedLocation from) {
    if (dulm::Process::current().isEnding()) return false;  // the pool may be gone before whoever posts from a destructor
    dulm::shared<WorkerPool>().threads->AddTask(std::move(task), from);
    return true;
}

bool PostTaskToWorkerPoolAndReply(Closure task, Closure reply, bool task_is_slow, TrackedLocation from) {
    return WorkerPoolTaskRunnerFor(task_is_slow)->PostTaskAndReply(std::move(task), std::move(reply), from);
}

bool IsWorkerPoolThread() { return dulm::Thread::current().local<PoolMembership>().is_member; }

std::shared_ptr<TaskRunner> WorkerPoolTaskRunnerFor(bool tasks_are_slow) { return std::make_shared<WorkerPoolRunner>(tasks_are_slow); }

}  // namespace net
