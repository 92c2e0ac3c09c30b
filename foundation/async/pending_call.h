#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// One call that waits on the main queue, as a member of whoever it is for. A new one replaces it, and it ends with its owner.
class PendingCall {
public:
    PendingCall() = default;
    PendingCall(const PendingCall&) = delete;
    ~PendingCall() { cancel(); }

    void schedule(double delayInSeconds, Job call) {
        cancel();
        timer_ = mainQueue()->after(durationFromSeconds(delayInSeconds), std::move(call));
    }
    void cancel() {
        if (const auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
    }

private:
    std::shared_ptr<Timer> timer_;
};

}  // namespace dulm
