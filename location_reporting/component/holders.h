#pragma once
#include "location_reporting/runtime/background_task.h"
#include "location_reporting/runtime/logger.h"

namespace dulm {

// What a component holds while it is busy. Both end with their owner, on whatever thread that happens, so no destructor has to wait for the
// work thread.

/// A timer on the loop of the thread that starts it. It counts as set until it is stopped, also after it has fired.
class ULRHeldTimer {
public:
    ULRHeldTimer() = default;
    ULRHeldTimer(const ULRHeldTimer&) = delete;
    ~ULRHeldTimer() { stop(); }

    void start(Duration delay, Job job, Duration every = {}) {
        stop();
        timer_ = RunLoop::current().after(delay, std::move(job), every);
    }
    void stop() {
        if (timer_) std::exchange(timer_, nullptr)->invalidate();
    }
    bool isSet() const { return timer_ != nullptr; }

private:
    std::shared_ptr<Timer> timer_;
};

/// A background task, or none.
class ULRHeldTask {
public:
    ULRHeldTask() = default;
    ULRHeldTask(const ULRHeldTask&) = delete;
    ~ULRHeldTask() {
        if (ULRProcessIsRunning()) finish();
    }

    /// False when the system has refused it.
    bool hold(ULRTaskHandle task) {
        finish();
        task_ = std::move(task);
        return isHeld();
    }
    void finish() { std::exchange(task_, {}).markFinished(); }
    bool isHeld() const { return task_.wasGranted(); }
    bool isExpired() const { return task_.isExpired(); }
    bool isRunning() const { return isHeld() && !isExpired(); }

private:
    ULRTaskHandle task_;
};

}  // namespace dulm
