/*
 * Answers an animator's questions about its transition without the system's own context object.
 * Screens and container are fixed at construction, while the state is read afresh each time from
 * the coordinator of the screen that leaves. The animator reports its end through
 * completeTransition, which passes the result to the block that the owner has set.
 */
#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

/// The context of a header animator, which runs beside the system's transition and goes by that one's state. Either screen may be
/// missing. Main thread.
class FUETransitionContext : public NSObject, public UIViewControllerContextTransitioning {
public:
    FUETransitionContext(std::shared_ptr<UIViewController> from, std::shared_ptr<UIViewController> to, std::shared_ptr<UIView> container)
        : from_(std::move(from)), to_(std::move(to)), container_(std::move(container)) {}

    std::function<void(bool completed)> animationCompletionBlock;  // called once
    std::shared_ptr<UIViewControllerTransitionCoordinator> transitionCoordinator() const {
        // Without a screen that leaves there is no coordinator, and isAnimated, isInteractive and
        // transitionWasCancelled then answer false.
        return from_ ? from_->transitionCoordinator() : nullptr;
    }

    std::shared_ptr<UIView> containerView() const override { return container_; }
    std::shared_ptr<UIViewController> viewControllerForKey(UITransitionContextKey key) const override {
        return key == UITransitionContextFromKey ? from_ : to_;
    }
    CGRect initialFrameForViewController(const UIViewController& controller) const override {
        // Screens are told apart by address; one that isn't the leaving screen gets an empty
        // rectangle.
        return &controller == from_.get() ? container_->bounds() : CGRect();
    }
    CGRect finalFrameForViewController(const UIViewController& controller) const override {
        return &controller == to_.get() ? container_->bounds() : CGRect();
    }
    UIModalPresentationStyle presentationStyle() const override { return UIModalPresentationCustom; }
    bool isAnimated() const override { return transitionCoordinator() && transitionCoordinator()->isAnimated(); }
    bool isInteractive() const override { return transitionCoordinator() && transitionCoordinator()->isInteractive(); }
    bool transitionWasCancelled() const override { return transitionCoordinator() && transitionCoordinator()->isCancelled(); }
    void completeTransition(bool didComplete) override {
        // The block is taken out before it runs, so a second call does nothing, even one from
        // inside the block.
        if (const auto completion = std::exchange(animationCompletionBlock, nullptr)) completion(didComplete);
    }

private:
    const std::shared_ptr<UIViewController> from_, to_;
    const std::shared_ptr<UIView> container_;
};

}  // namespace dulm
