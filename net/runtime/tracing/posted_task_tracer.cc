/*
 * Accompanies a task from its posting to its end. Queuing gives it a trace id and counts its
 * birth; running it ends the flow of that id, puts a trace event around the task, measures it and
 * books the run under that birth. When neither the trace log nor the tally wants to know, the task
 * is just run.
 */
#include "net/runtime/tracing/posted_task_tracer.h"

#include "net/runtime/threading/thread_names.h"
#include "net/runtime/tracing/trace_log.h"
#include "platform/base/fail.h"
#include "platform/base/format.h"

namespace net {

// Takes the place of a category when there is no log or no name for posting, so that both pointers
// can be tested without a look for null.
static const TraceCategory kNeverTraced;

static std::shared_ptr<TraceLog> LogOfThisProcess() {
    return dulm::Process::current().isEnding() ? nullptr : dulm::strong(&TraceLog::GetInstance());
}

PostedTaskTracer::PostedTaskTracer(const char* post_name, const char* run_name)
    : post_name_(post_name),
      run_name_(run_name),
      log_(LogOfThisProcess()),
      toplevel_(log_ ? &log_->GetCategoryEnabledFlag("toplevel") : &kNeverTraced),
      flow_(log_ && post_name ? &log_->GetCategoryEnabledFlag("disabled-by-default-toplevel.flow") : &kNeverTraced),
      counts_tasks_(ThreadTally::IsActive()) {}

void PostedTaskTracer::TellFlow(TraceEvent::Phase phase, const PostedTask& task, std::initializer_list<TraceArgument> arguments) const {
    if (!flow_->IsTraced()) return;
    // The upper half is the task's number, the lower half comes from the tracer's address, because
    // each tracer counts for itself. Task 3 of a tracer whose address ends in 0x00001000 gets
    // 0x0000000300001000.
    const uint64_t id = uint64_t(task.trace_id) << 32 | uint32_t(uintptr_t(this));
    log_->AddTraceEvent(phase, *flow_, post_name_, id, CurrentThreadId(), TimeTicks::Now(), arguments,
                        TraceEvent::kHasId | TraceEvent::kMangleId);
}

void PostedTaskTracer::TellQueued(PostedTask& task) const {
    task.trace_id = ++last_trace_id_;
    task.tally = ThreadTally::TallyABirthIfActive(task.posted_from);
    TellFlow(TraceEvent::kFlowBegin, task);
}

static void RunAndDropExceptions(const PostedTask& task) {
    try {
        task.task();
    } catch (const std::exception& exception) {
        dulm::complain(
            dulm::format("An exception left a task posted by %s and was dropped: %s", task.posted_from.function_name, exception.what()));
    }
}

void PostedTaskTracer::Run(const PostedTask& task) const {
    if (!IsWatched()) [[likely]]
        return RunAndDropExceptions(task);
    // A delayed task waits only from the time it was meant to run: due at 100 ms and started at
    // 130 ms, it has queued for 30 ms. One posted while nobody watched may have neither time, and
    // then reports 0.
    const TimeTicks due = task.delayed_run_time.IsNull() ? task.tally.time_posted : task.delayed_run_time;
    RunStopwatch stopwatch;
    const bool is_timed = !due.IsNull() && !stopwatch.StartTime().IsNull();
    const int64_t queue_duration = is_timed ? (stopwatch.StartTime() - due).InMilliseconds() : 0;
    TellFlow(TraceEvent::kFlowEnd, task, {{"queue_duration", queue_duration}});
    const ScopedTrace trace(*toplevel_, run_name_,
                            {{"src_file", task.posted_from.file_name}, {"src_func", task.posted_from.function_name}});
    RunAndDropExceptions(task);
    // The tally reads the run's duration, which is known only once the stopwatch has stopped.
    stopwatch.Stop();
    ThreadTally::TallyRun(task.tally, due, stopwatch);
}

}  // namespace net
