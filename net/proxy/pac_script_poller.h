#pragma once
#include "net/proxy/proxy_script_decider.h"
#include "net/runtime/weak_ptr.h"

namespace net {

/// When a decision is checked again: after a success twice a day, after a failure soon and then ever more rarely.
struct PacPollSchedule {
    enum Mode { USE_TIMER, AFTER_TRAFFIC };
    Mode mode = USE_TIMER;
    Duration delay = std::chrono::seconds(-1);  // negative: before the first

    static PacPollSchedule GetNextDelay(int initial_error, Duration current_delay);
};

/// Decides again now and then, and tells once when the outcome is another. Lives on the network thread.
class PacScriptPoller {
public:
    using ChangeCallback = std::function<void(int result, const PacDecision& decision)>;  // may destroy the poller

    PacScriptPoller(ProxyConfig config, const PacSearch& search, int error, PacScriptData script, ChangeCallback on_change);
    void OnLazyPoll();  // the network is being used

private:
    void ScheduleNextPoll();
    void DoPoll();
    void OnProxyScriptDeciderCompleted(int result);

    const ProxyConfig config_;
    const PacSearch search_;
    const int last_error_;
    const PacScriptData last_script_;
    const ChangeCallback on_change_;
    PacPollSchedule next_;
    TimeTicks last_poll_time_ = TimeTicks::Now();
    std::unique_ptr<ProxyScriptDecider> decider_;
    OneShotTimer timer_;
    WeakPtrMaker<PacScriptPoller> weak_{this};
};

}  // namespace net
