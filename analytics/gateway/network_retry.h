#pragma once
#include "platform/base/retry.h"

namespace dulm {

/// A `Retry` for a screen that has asked a server in vain: somebody is looking, so the next tries come soon, and one comes at once when the
/// phone is on line again. While the application is behind, they wait for its return. Main thread.
///
///     void ask() {
///         server.ask([this](auto& answer) {
///             if (!answer) return retry_.later(weakly(this, [this] { ask(); }));
///             retry_.stop();
///             …
class JEUNetworkRetry {
public:
    /// For a screen that has nothing else to show, and asks for one thing only. Twenty pictures would keep a weak server down.
    static constexpr Retry::Pauses ofNoUseWithout{5s, 20s};
    explicit JEUNetworkRetry(Retry::Pauses pauses = {5s, 30min});
    void later(Job job);
    void stop();  // it has worked, or nobody wants it any more

private:
    void tryAgain();
    void beginAnew();

    Retry retry_;
    Job job_;
    const std::shared_ptr<NSObject> ears_ = make<NSObject>();
};

}  // namespace dulm
