#pragma once
#include <deque>
#include <memory>
#include <string>

#include "net/runtime/threading/lock.h"
#include "net/runtime/tracing/posted_task_tracer.h"
#include "platform/base/retry.h"

namespace net {

/// Threads for work that blocks: as many as there are tasks at a time. Tasks start in their order but run side by side. A thread
/// that finds nothing to do for a while ends.
class OnDemandThreadPool : public std::enable_shared_from_this<OnDemandThreadPool> {
public:
    using Launch = std::function<bool(const std::string& name, uint32_t id, Closure main)>;
    OnDemandThreadPool(std::string name_prefix, Duration idle_time, Launch launch);
    /// When the system refuses a thread, the task waits for the next one that is free or can be had.
    void AddTask(Closure task, TrackedLocation from);
    void Terminate();  // what runs goes on, what waits is dropped

private:
    bool StartThreads(size_t count);
    void ThreadMain();
    bool WaitForTask(PostedTask& task);

    const std::string name_prefix_;
    const Duration idle_time_;
    const Launch launch_;
    const PostedTaskTracer tracer_{nullptr, "WorkerThread::ThreadMain::Run"};
    Lock lock_;
    WaitCondition has_task_;
    size_t idle_threads_ = 0;
    std::deque<PostedTask> pending_tasks_;
    bool is_terminated_ = false;
    dulm::Retry next_start_;
};

// The pool that the whole network stack shares. `task_is_slow` is a hint. False while the process ends.
bool PostTaskToWorkerPool(Closure task, bool task_is_slow, TrackedLocation from = TrackedLocation::Here());
bool PostTaskToWorkerPoolAndReply(Closure task, Closure reply, bool task_is_slow, TrackedLocation from = TrackedLocation::Here());
bool IsWorkerPoolThread();
/// Its face as a task runner, which knows no delays.
std::shared_ptr<TaskRunner> WorkerPoolTaskRunnerFor(bool tasks_are_slow);

}  // namespace net
