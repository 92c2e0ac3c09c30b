#pragma once
#include <functional>
#include <memory>
#include <optional>

#include "platform/ui/animation.h"

namespace dulm {

/// Waits for some animations: calls back once all that it was handed to have ended or been removed.
class CAAnimationWait {
public:
    using Completion = std::function<void(bool finished)>;
    explicit CAAnimationWait(std::shared_ptr<CAAnimationWait> outer) : outer_(std::move(outer)) {
        if (outer_) outer_->enter();
    }
    Completion completion;
    void enter() { ++running_; }
    void leave(bool finished);

private:
    const std::shared_ptr<CAAnimationWait> outer_;  // waits for these too
    int running_ = 1;                               // the transaction itself
    bool finished_ = true;
};

/// How changes to layers are animated, from `begin` to `commit`. Transactions may lie in each other; what the inner one
/// leaves open is as the outer one says. Main thread.
class CATransaction {
public:
    static constexpr double standardDuration = 0.25;

    static void begin();
    static void commit();

    static void setDisableActions(bool disable);  // changes happen at once
    static void setAnimationDuration(double duration);
    static void setAnimationTimingFunction(std::optional<CAMediaTimingFunction> function);
    /// Called when all animations added inside have ended or been removed; by `commit` when there are none.
    static void setCompletionBlock(std::function<void()> completion);

    static bool disableActions();
    static double animationDuration();
    static std::optional<CAMediaTimingFunction> animationTimingFunction();

    // For layers and views:
    static void setCompletion(CAAnimationWait::Completion completion);
    static std::shared_ptr<CAAnimationWait> wait();  // none outside every transaction
};

}  // namespace dulm
