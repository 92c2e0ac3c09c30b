#pragma once
#include <functional>
#include <memory>
#include <utility>

#include "net/runtime/logging.h"
#include "net/runtime/time.h"

namespace net {

/// Work to be done: what it needs is captured in it. It may die on another thread than the one that made it.
using Closure = std::function<void()>;

/// Where a task was posted, for those who look for its origin. Callers leave it to the default argument.
struct TrackedLocation {
    const char* function_name = "Unknown";
    const char* file_name = "Unknown";
    int line = -1;

    static constexpr TrackedLocation Here(const char* function = __builtin_FUNCTION(), const char* file = __builtin_FILE(),
                                          int line = __builtin_LINE()) {
        return {function, file, line};
    }
};

/// Takes tasks from any thread and runs them somewhere, later. False means that a task will never run: it is released then,
/// before the call returns.
class TaskRunner : public std::enable_shared_from_this<TaskRunner> {
public:
    virtual ~TaskRunner() = default;
    virtual bool PostDelayedTask(Closure task, Duration delay, TrackedLocation from = TrackedLocation::Here()) = 0;
    /// Whether a task posted now would run on the calling thread.
    virtual bool RunsTasksOnCurrentThread() const = 0;

    bool PostTask(Closure task, TrackedLocation from = TrackedLocation::Here()) { return PostDelayedTask(std::move(task), {}, from); }
    /// Then runs the reply where the caller's tasks run; there both are released.
    bool PostTaskAndReply(Closure task, Closure reply, TrackedLocation from = TrackedLocation::Here());
};

/// Runs all tasks on one thread, one after the other, in their order.
class ThreadTaskRunner : public TaskRunner {
public:
    /// Never inside a nested run of the thread's loop.
    virtual bool PostNonNestableDelayedTask(Closure task, Duration delay, TrackedLocation from = TrackedLocation::Here()) = 0;
    /// Releases the object on this thread, once what runs there now is done.
    template <class T>
    bool DeleteSoon(std::shared_ptr<T> object, TrackedLocation from = TrackedLocation::Here()) {
        return PostNonNestableDelayedTask([object = std::move(object)]() mutable { object.reset(); }, {}, from);
    }
};

/// The runner of the calling thread's message loop; null without one.
std::shared_ptr<ThreadTaskRunner> GetCurrentThreadTaskRunner();

/// Makes a runner the calling thread's, for as long as this lives.
class CurrentTaskRunnerHandle {
public:
    explicit CurrentTaskRunnerHandle(std::shared_ptr<ThreadTaskRunner> runner);
    ~CurrentTaskRunnerHandle();
    CurrentTaskRunnerHandle(const CurrentTaskRunnerHandle&) = delete;
};

/// An object that a closure hands over to whoever it calls. Closures can be copied, so only the first run gets it.
template <class T>
class PassedArgument {
public:
    explicit PassedArgument(std::unique_ptr<T> object) : state_(std::make_shared<State>(State{true, std::move(object)})) {}
    std::unique_ptr<T> Take() const {
        Check(std::exchange(state_->is_valid, false), "is_valid_");
        return std::move(state_->object);
    }

private:
    struct State {
        bool is_valid;
        std::unique_ptr<T> object;
    };
    std::shared_ptr<State> state_;
};

}  // namespace net
