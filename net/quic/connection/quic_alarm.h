#pragma once
#include "net/quic/protocol/quic_time.h"
#include "net/runtime/random.h"
#include "net/runtime/timer.h"

namespace net {

/// Calls back at a deadline, on the network thread. Moving the deadline often is cheap.
class QuicAlarm {
public:
    QuicAlarm(const QuicClock* clock, std::shared_ptr<TaskRunner> runner, Closure on_alarm)
        : clock_(clock), on_alarm_(std::move(on_alarm)) {
        timer_.SetTaskRunner(std::move(runner));
    }

    void Set(QuicTime deadline) {
        deadline_ = deadline;
        timer_.Start(std::max(deadline - clock_->PreciseTime(), QuicTimeDelta()), [this] { Fire(); });
    }
    void Cancel() {
        deadline_ = {};
        timer_.Stop();
    }
    /// Leaves the alarm alone when its deadline is nearly the same. 0 cancels it.
    void Update(QuicTime deadline, QuicTimeDelta granularity) {
        if (deadline.IsNull()) return Cancel();
        const QuicTimeDelta change = std::max(deadline - deadline_, deadline_ - deadline);
        if (!IsSet() || change >= granularity) Set(deadline);
    }
    bool IsSet() const { return !deadline_.IsNull(); }
    QuicTime deadline() const { return deadline_; }

private:
    void Fire() {
        deadline_ = {};
        on_alarm_();  // which may set it again
    }

    const QuicClock* const clock_;
    const Closure on_alarm_;
    QuicTime deadline_;  // 0: not set
    OneShotTimer timer_;
};

/// What connections need of the world around them. One serves all.
class QuicConnectionHelper {
public:
    QuicConnectionHelper(std::shared_ptr<TaskRunner> task_runner, const QuicClock* clock, RandomSource* random_generator)
        : task_runner_(std::move(task_runner)), clock_(clock), random_generator_(random_generator) {}

    const QuicClock* GetClock() const { return clock_; }
    RandomSource* GetRandomGenerator() const { return random_generator_; }
    std::unique_ptr<QuicAlarm> CreateAlarm(Closure on_alarm) const {
        return std::make_unique<QuicAlarm>(clock_, task_runner_, std::move(on_alarm));
    }

private:
    const std::shared_ptr<TaskRunner> task_runner_;
    const QuicClock* const clock_;
    RandomSource* const random_generator_;
};

}  // namespace net
