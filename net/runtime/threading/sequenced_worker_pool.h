#pragma once
#include <memory>
#include <string>

#include "net/runtime/task_runner.h"

namespace net {

/// What a task means for an application that is about to be suspended.
enum class ShutdownMode {
    Continue,
    Skip,
    Block,  // it is kept running in the background until the task is done
};

/// Runs tasks on a few threads, which it starts as they are needed and names "<prefix>Worker<number>/<thread>". Tasks start in the order
/// in which they are due; those of one sequence never run at the same time. Kept in a shared pointer; for any thread.
///
/// When it is released, wherever, its threads finish what was posted and end. What still waits when the process ends is dropped.
class SequencedWorkerPool : public TaskRunner {
public:
    using SequenceToken = int32_t;
    static constexpr SequenceToken kNoSequence = 0;

    SequencedWorkerPool(size_t max_threads, std::string thread_name_prefix);
    ~SequencedWorkerPool() override;

    SequenceToken GetNamedTokenId(const std::string& name);  // the same for the same name
    /// With a delay the mode is always `Skip`: nothing is kept running for what is yet to come.
    bool PostSequencedTask(SequenceToken token, ShutdownMode mode, Closure task, Duration delay = {},
                           TrackedLocation from = TrackedLocation::Here());
    /// Posts with that mode, and into that sequence.
    std::shared_ptr<TaskRunner> GetTaskRunnerWithShutdownMode(ShutdownMode mode, SequenceToken token = kNoSequence);

    bool PostDelayedTask(Closure task, Duration delay, TrackedLocation from = TrackedLocation::Here()) override;  // as `Block`
    bool RunsTasksOnCurrentThread() const override;

private:
    class Workshop;
    const std::shared_ptr<Workshop> workshop_;
};

}  // namespace net
