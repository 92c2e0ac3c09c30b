#pragma once
#include <memory>

#include "net/runtime/task_runner.h"

namespace net {

/// Runs a task after a delay, unless it is stopped or started again before. Starting it again often is cheap: as long as the
/// time only moves back, nothing is posted. Lives on the thread where its tasks run.
class Timer {
public:
    ~Timer();
    Timer(const Timer&) = delete;

    void Start(Duration delay, Closure task, TrackedLocation from = TrackedLocation::Here());
    void Stop();
    void Reset();  // the whole delay again, with the same task
    bool IsRunning() const { return is_running_; }
    Duration GetCurrentDelay() const { return delay_; }
    void SetTaskRunner(std::shared_ptr<TaskRunner> runner) { runner_ = std::move(runner); }  // else the calling thread's

protected:
    Timer(bool retain_user_task, bool is_repeating) : retain_user_task_(retain_user_task), is_repeating_(is_repeating) {}

private:
    struct Posted;
    void PostNewScheduledTask(Duration delay);
    void RunScheduledTask();
    void AbandonScheduledTask();

    const bool retain_user_task_, is_repeating_;
    std::shared_ptr<TaskRunner> runner_;
    TrackedLocation posted_from_;
    Duration delay_;
    Closure user_task_;
    Posted* posted_ = nullptr;                         // the task under way for this timer
    TimeTicks scheduled_run_time_, desired_run_time_;  // when that one comes; when it should have come, perhaps later
    bool is_running_ = false;
};

class OneShotTimer : public Timer {
public:
    OneShotTimer() : Timer(false, false) {}
};

class RepeatingTimer : public Timer {
public:
    RepeatingTimer() : Timer(true, true) {}
};

}  // namespace net
