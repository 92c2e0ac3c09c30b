#pragma once
#include <memory>
#include <string>
#include <unordered_map>

#include "net/runtime/task_runner.h"

// Who posts tasks, how long they wait and how long they run, counted on each thread. That costs as much as a small task itself, so
// it is done only in a process whose command line has the switch "profiler-timing" or "trace-to-console"; "--profiler-timing=0" counts
// without reading the clock.

namespace net {

class ThreadTally;

/// A place that posts tasks, and how many it has posted on one thread.
struct BirthRecord {
    TrackedLocation location;
    const ThreadTally* thread;
    int64_t count = 0;
};

/// How the tasks of one place fared on one thread.
struct DeathTally {
    void RecordDeath(Duration queue, Duration run);

    int64_t count = 0;
    Duration run_sum, queue_sum, run_maximum, queue_maximum;
    Duration run_sample, queue_sample;  // of one of them, each as likely as any other
};

/// What a posted task carries with it.
struct PostingTally {
    const BirthRecord* birth = nullptr;
    TimeTicks time_posted;  // null when nobody looked
};

/// Measures a run on this thread, without the runs that are measured inside it.
class RunStopwatch {
public:
    RunStopwatch();
    ~RunStopwatch() { Stop(); }
    RunStopwatch(const RunStopwatch&) = delete;
    void Stop();
    TimeTicks StartTime() const { return start_; }
    Duration RunDuration() const { return wall_ - excluded_; }

private:
    friend class ThreadTally;
    ThreadTally* const thread_;
    RunStopwatch* const parent_;
    const TimeTicks start_;
    Duration wall_, excluded_;
    bool is_running_ = true;
};

/// The counts of one thread. Those of nameless threads go on with the next such thread when theirs ends.
class ThreadTally {
public:
    static bool IsActive();          // in this process
    static ThreadTally* Get();       // the calling thread's; null when nothing is counted, and while the process ends
    static TimeTicks CurrentTime();  // null when the clock isn't to be read
    static void InitializeThreadContext(const std::string& name);

    static PostingTally TallyABirthIfActive(const TrackedLocation& location);
    /// Once the stopwatch has stopped. The task was due at that time.
    static void TallyRun(const PostingTally& posting, TimeTicks due, const RunStopwatch& stopwatch);

    explicit ThreadTally(std::string thread_name) : thread_name(std::move(thread_name)) {}
    const std::string thread_name;
    const BirthRecord* FindBirth(std::string_view function_name) const;  // both for this thread only
    const DeathTally* FindDeaths(const BirthRecord* birth) const;

private:
    friend class RunStopwatch;
    struct Place {
        const char* file;
        int line;
        friend bool operator==(const Place&, const Place&) = default;
    };
    struct HashPlace {
        size_t operator()(const Place& place) const { return std::hash<const void*>()(place.file) + size_t(place.line); }
    };
    std::unordered_map<Place, BirthRecord, HashPlace> births_;
    std::unordered_map<const BirthRecord*, DeathTally> deaths_;
    RunStopwatch* current_stopwatch_ = nullptr;  // the innermost
};

/// Measures a region of code as if it were a task: `ScopedRegionProfile profile(TrackedLocation::Here(), true);`
class ScopedRegionProfile {
public:
    ScopedRegionProfile(const TrackedLocation& location, bool is_enabled);
    ~ScopedRegionProfile();

private:
    PostingTally posting_;
    std::unique_ptr<RunStopwatch> stopwatch_;
};

}  // namespace net
