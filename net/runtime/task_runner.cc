/*
 * Holds one task runner per thread in thread-local state, set and cleared by
 * CurrentTaskRunnerHandle. PostTaskAndReply reads it to learn where the reply must go, so it has
 * to be called on a thread that has a runner.
 */
#include "net/runtime/task_runner.h"

#include "platform/dispatch/process.h"

namespace net {

namespace {
struct CurrentRunner {
    std::shared_ptr<ThreadTaskRunner> runner;
};
}  // namespace

static std::shared_ptr<ThreadTaskRunner>& RunnerOfThisThread() { return dulm::Thread::current().local<CurrentRunner>().runner; }

std::shared_ptr<ThreadTaskRunner> GetCurrentThreadTaskRunner() { return RunnerOfThisThread(); }

CurrentTaskRunnerHandle::CurrentTaskRunnerHandle(std::shared_ptr<ThreadTaskRunner> runner) {
    Check(!RunnerOfThisThread(), "one task runner a thread");
    RunnerOfThisThread() = std::move(runner);
}

CurrentTaskRunnerHandle::~CurrentTaskRunnerHandle() { std::exchange(RunnerOfThisThread(), nullptr); }

bool TaskRunner::PostTaskAndReply(Closure task, Closure reply, TrackedLocation from) {
    const auto origin = GetCurrentThreadTaskRunner();
    Check(origin != nullptr, "the reply has a thread to run on");
    // What the task holds may belong to the asking thread. So it goes back there with the reply.
    struct Relay {
        const Closure task, reply;
    };
    return PostTask(
        [relay = std::make_shared<const Relay>(Relay{std::move(task), std::move(reply)}), origin, from]() mutable {
            relay->task();
            // The task runs first, then the relay is moved, not copied, into the reply. A
            // reference left here could make this thread the last owner and release the captures
            // on it.
            origin->PostTask([relay = std::move(relay)] { relay->reply(); }, from);
        },
        from);
}

}  // namespace net
