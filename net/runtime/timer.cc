#include "net/runtime/timer.h"

#include <utility>

namespace net {

/// What the posted closure holds. Either side may go first.
struct Timer::Posted {
    Timer* timer;
    explicit Posted(Timer* t) : timer(t) {}
    Posted(const Posted&) = delete;

    void Run() {
        if (Timer* one = std::exchange(timer, nullptr)) {
            one->posted_ = nullptr;
            one->RunScheduledTask();
        }
    }
    ~Posted() {  // without having run: its loop is gone
        if (!timer) return;
        timer->posted_ = nullptr;
        timer->Stop();
    }
};

Timer::~Timer() { AbandonScheduledTask(); }

void Timer::Start(Duration delay, Closure task, TrackedLocation from) {
    posted_from_ = from;
    delay_ = delay;
    user_task_ = std::move(task);
    Reset();
}

void Timer::Stop() {
    is_running_ = false;
    if (!retain_user_task_) std::exchange(user_task_, nullptr);  // what it holds may look at the timer
}

void Timer::Reset() {
    if (posted_) {
        desired_run_time_ = delay_ > Duration() ? TimeTicks::Now() + delay_ : TimeTicks();
        if (desired_run_time_ >= scheduled_run_time_) {  // the task comes too early, and posts itself again
            is_running_ = true;
            return;
        }
        AbandonScheduledTask();
    }
    PostNewScheduledTask(delay_);
}

void Timer::AbandonScheduledTask() {
    if (posted_) std::exchange(posted_, nullptr)->timer = nullptr;
}

void Timer::PostNewScheduledTask(Duration delay) {
    is_running_ = true;
    scheduled_run_time_ = desired_run_time_ = delay > Duration() ? TimeTicks::Now() + delay : TimeTicks();
    auto posted = std::make_shared<Posted>(this);
    posted_ = posted.get();
    const std::shared_ptr<TaskRunner> runner = runner_ ? runner_ : GetCurrentThreadTaskRunner();
    Check(runner != nullptr, "a timer runs on a thread with a message loop");
    runner->PostDelayedTask([posted = std::move(posted)] { posted->Run(); }, delay, posted_from_);
}

void Timer::RunScheduledTask() {
    if (!is_running_) return;
    if (desired_run_time_ > scheduled_run_time_) {
        const TimeTicks now = TimeTicks::Now();
        if (desired_run_time_ > now) return PostNewScheduledTask(desired_run_time_ - now);
    }
    const Closure task = user_task_;  // which may stop, start or destroy the timer
    if (is_repeating_)
        PostNewScheduledTask(delay_);
    else
        Stop();
    task();
}

}  // namespace net
