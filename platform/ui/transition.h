#pragma once
#include "platform/ui/view.h"

namespace dulm {

/// Lets others move along while a transition runs. Main thread.
class UIViewControllerTransitionCoordinator : public NSObject {
public:
    using Along = std::function<void(UIViewControllerTransitionCoordinator&)>;
    double transitionDuration = 0;
    /// Runs the first with the transition, the second after it. False when it is too late.
    bool animateAlongsideTransition(Along animation, Along completion = {});
    bool isCancelled() const { return cancelled_; }

    // For whoever runs the transition
    void run();
    void end(bool cancelled);

private:
    std::vector<Along> animations_, completions_;
    bool running_ = false, ended_ = false, cancelled_ = false;
};

/// What an animator needs to know about the transition that it is to run, and how it says that it has finished.
class UIViewControllerContextTransitioning : public NSObject {
public:
    std::shared_ptr<UIView> containerView;
    std::shared_ptr<UIViewController> fromViewController, toViewController;
    std::shared_ptr<UIView> fromView, toView;  // already there, and still to be put into the container
    CGRect finalFrame;                         // of what comes
    bool isPresentation = true;
    std::shared_ptr<UIViewControllerTransitionCoordinator> coordinator;

    bool transitionWasCancelled() const { return cancelled_; }
    void cancelInteractiveTransition() { cancelled_ = true; }
    void completeTransition(bool didComplete);  // once
    std::function<void(bool didComplete)> whenComplete;

private:
    bool cancelled_ = false;
};

class UIViewControllerAnimatedTransitioning {
public:
    virtual ~UIViewControllerAnimatedTransitioning() = default;
    virtual double transitionDuration(UIViewControllerContextTransitioning& context) = 0;
    virtual void animateTransition(const std::shared_ptr<UIViewControllerContextTransitioning>& context) = 0;
    virtual void animationEnded(bool /*completed*/) {}
};

/// A controller that comes and goes in its own way says how. Null: slides in from below.
class UIViewControllerTransitioningDelegate {
public:
    using Animator = std::shared_ptr<UIViewControllerAnimatedTransitioning>;
    virtual ~UIViewControllerTransitioningDelegate() = default;
    virtual Animator animationControllerForPresentedController(UIViewController& /*presented*/, UIViewController& /*presenting*/) {
        return nullptr;
    }
    virtual Animator animationControllerForDismissedController(UIViewController& /*dismissed*/) { return nullptr; }
};

}  // namespace dulm
