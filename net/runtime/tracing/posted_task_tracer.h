#pragma once
#include "net/runtime/tracing/thread_tally.h"
#include "net/runtime/tracing/trace_event.h"

namespace net {

class TraceLog;

/// A task on its way.
struct PostedTask {
    Closure task;
    TrackedLocation posted_from;
    TimeTicks delayed_run_time;  // null: at once
    bool nestable = true;
    uint64_t sequence_number = 0;
    PostingTally tally;
    uint32_t trace_id = 0;
};

/// What stands around every task of a loop or pool: tells the trace log of it, and counts it, when somebody wants that. Else it costs a few
/// tests.
class PostedTaskTracer {
public:
    /// How a task is called in the trace when it is posted (null: not told), and when it runs.
    PostedTaskTracer(const char* post_name, const char* run_name);

    void OnTaskQueued(PostedTask& task) const {
        if (IsWatched()) [[unlikely]]
            TellQueued(task);
    }
    void Run(const PostedTask& task) const;

private:
    bool IsWatched() const { return counts_tasks_ || toplevel_->IsTraced() || flow_->IsTraced(); }
    void TellQueued(PostedTask& task) const;
    void TellFlow(TraceEvent::Phase phase, const PostedTask& task, std::initializer_list<TraceArgument> arguments = {}) const;

    const char* const post_name_;
    const char* const run_name_;
    const std::shared_ptr<TraceLog> log_;  // null when it was made while the process ended
    const TraceCategory* const toplevel_;
    const TraceCategory* const flow_;
    const bool counts_tasks_;
    mutable std::atomic<uint32_t> last_trace_id_ = 0;
};

}  // namespace net
