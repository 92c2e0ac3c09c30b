#pragma once
#include "platform/dispatch/queue.h"

namespace dulm {

/// A member of whoever has something to do until it works: what the disk, the network or a service has refused comes up for another try
/// after a pause, which grows from failure to failure. The waiting ends with its owner; its calls take turns.
///
///     void save() {
///         if (write()) return retry_.stop();
///         retry_.later(mainQueue(), weakly(this, [this] { save(); }));
///     }
///     Retry retry_{Retry::disk};
class Retry {
public:
    struct Pauses {
        Duration first, longest;  // each is twice the one before
    };
    static constexpr Pauses disk{1min, 1min};  // until somebody has made room
    static constexpr Pauses service{10s, 30min};

    explicit Retry(Pauses pauses) : pauses_(pauses), next_(pauses.first) {}
    Retry(const Retry&) = delete;
    ~Retry() { stop(); }

    /// A try that waits already stays, with its job: whoever fails again and again in between doesn't put it off.
    void later(const QueueRef& queue, Job job) {
        if (isWaiting()) return;
        timer_ = queue->after(next_, std::move(job));
        next_ = std::min(next_ * 2, pauses_.longest);
    }
    /// It has worked, or nobody wants it any more. The next failure begins with the first pause.
    void stop() {
        if (const auto timer = std::exchange(timer_, nullptr)) timer->invalidate();
        next_ = pauses_.first;
    }
    bool isWaiting() const { return timer_ && timer_->isValid(); }

private:
    const Pauses pauses_;
    Duration next_;
    std::shared_ptr<Timer> timer_;
};

}  // namespace dulm
