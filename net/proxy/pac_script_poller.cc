#include "net/proxy/pac_script_poller.h"

namespace net {

PacPollSchedule PacPollSchedule::GetNextDelay(int initial_error, Duration current_delay) {
    using namespace std::chrono_literals;
    if (initial_error == OK) return {AFTER_TRAFFIC, 12h};
    if (current_delay < Duration()) return {USE_TIMER, 8s};
    if (current_delay.InSeconds() == 8) return {AFTER_TRAFFIC, 32s};
    if (current_delay.InSeconds() == 32) return {AFTER_TRAFFIC, 120s};
    return {AFTER_TRAFFIC, 4h};
}

PacScriptPoller::PacScriptPoller(ProxyConfig config, const PacSearch& search, int error, PacScriptData script, ChangeCallback on_change)
    : config_(std::move(config)), search_(search), last_error_(error), last_script_(std::move(script)), on_change_(std::move(on_change)) {
    ScheduleNextPoll();
}

void PacScriptPoller::OnLazyPoll() {
    if (next_.mode == PacPollSchedule::AFTER_TRAFFIC && !decider_ && TimeTicks::Now() - last_poll_time_ >= next_.delay) DoPoll();
}

void PacScriptPoller::ScheduleNextPoll() {
    next_ = PacPollSchedule::GetNextDelay(last_error_, next_.delay);
    if (next_.mode == PacPollSchedule::USE_TIMER) timer_.Start(next_.delay, [this] { DoPoll(); });
}

void PacScriptPoller::DoPoll() {
    last_poll_time_ = TimeTicks::Now();
    decider_ = std::make_unique<ProxyScriptDecider>(search_, nullptr);
    const int result = decider_->Start(config_, {}, [this](int later) { OnProxyScriptDeciderCompleted(later); });
    if (result != ERR_IO_PENDING) OnProxyScriptDeciderCompleted(result);
}

void PacScriptPoller::OnProxyScriptDeciderCompleted(int result) {
    if (result == last_error_ && (result != OK || decider_->decision().script_data == last_script_)) {
        decider_.reset();
        return ScheduleNextPoll();
    }
    // Later, since this may be inside a request that the change would reset.
    GetCurrentThreadTaskRunner()->PostTask(
        weak_.GetWeakPtr().Bind([on_change = on_change_, result, decision = decider_->decision()] { on_change(result, decision); }));
}

}  // namespace net
