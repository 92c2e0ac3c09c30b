/*
 * Counts posted tasks by the place that posts them. A birth is recorded in the tally of the
 * posting thread, and its address travels with the task; the thread that runs the task measures it
 * with a stopwatch and records the death in its own tally, under that address. Each thread finds
 * its tally through a thread-local context, while the tallies themselves belong to one object
 * shared by the process, whose mutex guards only the handing out and taking back.
 */
#include "net/runtime/tracing/thread_tally.h"

#include <deque>
#include <mutex>

#include "net/runtime/command_line.h"
#include "net/runtime/random.h"
#include "platform/dispatch/run_loop.h"

namespace net {

namespace {

/// All counts of a process.
struct TaskTracking : dulm::NSObject {
    TaskTracking() {
        const auto* command_line = ProcessCommandLine::Current();
        const bool has_timing_switch = command_line && command_line->HasSwitchNamed("profiler-timing");
        // With "--profiler-timing=0" tasks are counted but not timed; with "trace-to-console"
        // alone they are counted and timed.
        reads_clock = !has_timing_switch || command_line->SwitchValue("profiler-timing") != "0";
        is_active = has_timing_switch || (command_line && command_line->HasSwitchNamed("trace-to-console"));
    }
    ThreadTally* Add(std::string thread_name) {
        std::lock_guard guard(mutex);
        return &all.emplace_back(std::move(thread_name));
    }
    ThreadTally* TakeForNamelessThread() {
        std::lock_guard guard(mutex);
        // A new number is used up only when no ended thread has left a tally behind. Otherwise the
        // thread continues an old one, with its name and counts. The deque keeps the addresses
        // valid as it grows.
        if (retired.empty()) return &all.emplace_back("WorkerThread-" + std::to_string(++worker_threads));
        ThreadTally* const tally = retired.back();
        retired.pop_back();
        return tally;
    }

    bool is_active, reads_clock;
    std::mutex mutex;  // a leaf
    std::deque<ThreadTally> all;
    std::vector<ThreadTally*> retired;  // of nameless threads that have ended
    int worker_threads = 0;
};

/// What each thread keeps.
struct ThreadContext {
    std::shared_ptr<TaskTracking> tracking;  // so that it lasts as long as its threads
    ThreadTally* tally = nullptr;
    bool is_nameless = false;
    ~ThreadContext() {
        // Tallies of named threads aren't handed on, so their counts stay with that name.
        if (!is_nameless) return;
        std::lock_guard guard(tracking->mutex);
        tracking->retired.push_back(tally);
    }
};

}  // namespace

static ThreadContext& Context() { return dulm::Thread::current().local<ThreadContext>(); }

/// Null when nothing is counted.
static TaskTracking* Tracking() {
    ThreadContext& context = Context();
    // A thread that has found the tracking once keeps it and skips the tests below. A refusal
    // isn't remembered, so a thread that asks before there is a command line can still succeed
    // later.
    if (context.tracking) return context.tracking.get();
    if (dulm::Process::current().isEnding() || !ProcessCommandLine::Current()) return nullptr;
    auto& tracking = dulm::shared<TaskTracking>();
    if (!tracking.is_active) return nullptr;
    context.tracking = dulm::strong(&tracking);
    return &tracking;
}

bool ThreadTally::IsActive() { return Tracking(); }

TimeTicks ThreadTally::CurrentTime() {
    const TaskTracking* tracking = Tracking();
    // Without tracking the clock is still read, as the trace log needs times even when nothing is
    // counted.
    return !tracking || tracking->reads_clock ? TimeTicks::Now() : TimeTicks();
}

void ThreadTally::InitializeThreadContext(const std::string& name) {
    TaskTracking* const tracking = Tracking();
    // Has to come before the thread's first `Get`, which would already have given it a nameless
    // tally that this doesn't replace.
    if (tracking && !Context().tally) Context().tally = tracking->Add(name);
}

ThreadTally* ThreadTally::Get() {
    TaskTracking* const tracking = Tracking();
    ThreadContext& context = Context();
    if (tracking && !context.tally) {
        context.tally = tracking->TakeForNamelessThread();
        context.is_nameless = true;
    }
    return context.tally;
}

PostingTally ThreadTally::TallyABirthIfActive(const TrackedLocation& location) {
    ThreadTally* const thread = Get();
    if (!thread) return {nullptr, CurrentTime()};
    // Rehashing an unordered_map leaves its elements where they are, so the record's address can
    // go with the task and serve as a key in `deaths_`.
    BirthRecord& birth = thread->births_.try_emplace({location.file_name, location.line}, BirthRecord{location, thread}).first->second;
    ++birth.count;
    return {&birth, CurrentTime()};
}

void ThreadTally::TallyRun(const PostingTally& posting, TimeTicks due, const RunStopwatch& stopwatch) {
    // There is no birth if the task was posted while nothing was counted.
    if (!posting.birth || !stopwatch.thread_) return;
    const Duration queue = stopwatch.StartTime().IsNull() || due.IsNull() ? Duration() : stopwatch.StartTime() - due;
    stopwatch.thread_->deaths_[posting.birth].RecordDeath(queue, stopwatch.RunDuration());
}

const BirthRecord* ThreadTally::FindBirth(std::string_view function_name) const {
    for (const auto& [place, birth] : births_)
        if (birth.location.function_name == function_name) return &birth;
    return nullptr;
}

const DeathTally* ThreadTally::FindDeaths(const BirthRecord* birth) const {
    const auto found = deaths_.find(birth);
    return found == deaths_.end() ? nullptr : &found->second;
}

void DeathTally::RecordDeath(Duration queue, Duration run) {
    ++count;
    queue_sum += queue;
    run_sum += run;
    queue_maximum = std::max(queue_maximum, queue);
    run_maximum = std::max(run_maximum, run);
    // The first sample is certain to be taken, as anything modulo 1 is 0. The third replaces the
    // earlier one with a chance of 1 in 3, which leaves each of the three equally likely to be
    // kept.
    if (Random64Bits() % uint64_t(count) != 0) return;
    queue_sample = queue;
    run_sample = run;
}

// ---- Stopwatch ----

RunStopwatch::RunStopwatch()
    : thread_(ThreadTally::Get()), parent_(thread_ ? thread_->current_stopwatch_ : nullptr), start_(ThreadTally::CurrentTime()) {
    if (thread_) thread_->current_stopwatch_ = this;
}

void RunStopwatch::Stop() {
    // The destructor stops once more; without this test the parent would be charged twice.
    if (!std::exchange(is_running_, false)) return;
    if (!start_.IsNull()) wall_ = ThreadTally::CurrentTime() - start_;
    if (thread_) thread_->current_stopwatch_ = parent_;
    // The parent is charged the whole time, nested runs included. If a run of 10 ms holds one of 6
    // ms, which holds one of 2 ms, their own durations are 4, 4 and 2 ms.
    if (parent_) parent_->excluded_ += wall_;
}

ScopedRegionProfile::ScopedRegionProfile(const TrackedLocation& location, bool is_enabled) {
    if (!is_enabled) return;
    posting_ = ThreadTally::TallyABirthIfActive(location);
    if (posting_.birth) stopwatch_ = std::make_unique<RunStopwatch>();
}

ScopedRegionProfile::~ScopedRegionProfile() {
    if (!stopwatch_) return;
    stopwatch_->Stop();
    // A region never waits in a queue, so its start also serves as the time it was due.
    ThreadTally::TallyRun(posting_, stopwatch_->StartTime(), *stopwatch_);
}

}  // namespace net
