/*
 * Keeps a task runner for each thread in that thread's local storage, from the making of a handle
 * to its end. `PostTaskAndReply` uses it to send the reply back to the thread that posted.
 */
#include "base/task_runner.h"

#include "platform/dispatch/process.h"

namespace net {

namespace {
struct CurrentRunner {
    std::shared_ptr<ThreadTaskRunner> runner;
};
}  // namespace

static std::shared_ptr<ThreadTaskRunner>& Current() { return dulm::Thread::current().local<CurrentRunner>().runner; }

std::shared_ptr<ThreadTaskRunner> GetCurrentThreadTaskRunner() { return Current(); }

CurrentTaskRunnerHandle::CurrentTaskRunnerHandle(std::shared_ptr<ThreadTaskRunner> runner) {
    Check(!Current(), "one task runner a thread");
    Current() = std::move(runner);
}

CurrentTaskRunnerHandle::~CurrentTaskRunnerHandle() { std::exchange(Current(), nullptr); }

bool TaskRunner::PostTaskAndReply(Closure task, Closure reply, TrackedLocation from) {
    // Looked up now and not in the task, which runs where another runner, or none, may be current.
    const auto origin = GetCurrentThreadTaskRunner();
    Check(origin != nullptr, "the reply has a thread to run on");
    return PostTask(
        [task = std::move(task), reply = std::move(reply), origin, from]() mutable {
            std::exchange(task, nullptr)();  // and what it held is gone before the reply runs
            origin->PostTask(std::move(reply), from);
        },
        from);
}

}  // namespace net
