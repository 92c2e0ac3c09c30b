#pragma once
#include "platform/ui/display_link.h"
#include "platform/ui/view.h"

// How one controller's view takes another's place: the parts that an application may bring or ask. All on the main thread.

namespace dulm {

class UIPresentationController;

/// Lets others move along while a transition runs or the screen turns.
class UIViewControllerTransitionCoordinator : public NSObject {
public:
    using Along = std::function<void(UIViewControllerTransitionCoordinator&)>;
    explicit UIViewControllerTransitionCoordinator(double duration = 0) : duration_(duration), animated_(duration > 0) {}

    /// Runs the first with the transition, the second after it. False when it is too late.
    bool animateAlongsideTransition(Along animation, Along completion = {});
    /// When the finger that leads the transition lets go; `isCancelled` then says which way it goes.
    void notifyWhenInteractionEndsUsingBlock(Along block) { whenInteractionEnds_.push_back(std::move(block)); }
    double transitionDuration() const { return duration_; }
    std::shared_ptr<UIView> containerView() const { return container_.lock(); }  // null while the screen turns
    bool isAnimated() const { return animated_; }
    bool isInteractive() const { return interactive_; }  // as long as a finger leads it
    bool isCancelled() const { return cancelled_; }

    // For whoever runs the transition
    void run();
    void end();

private:
    friend class TransitionRunner;
    void endInteraction();
    std::vector<Along> animations_, completions_, whenInteractionEnds_;
    std::weak_ptr<UIView> container_;
    double duration_;
    bool animated_, interactive_ = false, cancelled_ = false, running_ = false, ended_ = false;
};

enum UITransitionContextKey { UITransitionContextFromKey, UITransitionContextToKey };

/// What an animator needs to know about the transition that it is to run, and how it says that it has finished.
class UIViewControllerContextTransitioning {
public:
    virtual ~UIViewControllerContextTransitioning() = default;
    virtual std::shared_ptr<UIView> containerView() const = 0;  // the animator puts the view that comes into it
    virtual std::shared_ptr<UIViewController> viewControllerForKey(UITransitionContextKey key) const = 0;
    std::shared_ptr<UIView> viewForKey(UITransitionContextKey key) const;
    // In the container; empty where the view isn't on the screen then.
    virtual CGRect initialFrameForViewController(const UIViewController& controller) const = 0;
    virtual CGRect finalFrameForViewController(const UIViewController& controller) const = 0;
    CGAffineTransform targetTransform() const { return {}; }  // no transition turns the container
    virtual UIModalPresentationStyle presentationStyle() const = 0;
    virtual bool isAnimated() const = 0;
    virtual bool isInteractive() const = 0;
    virtual bool transitionWasCancelled() const = 0;

    virtual void updateInteractiveTransition(double /*percentComplete*/) {}
    virtual void finishInteractiveTransition() {}
    virtual void cancelInteractiveTransition() {}
    virtual void completeTransition(bool didComplete) = 0;  // only the first call counts
};
using UITransitionContext = std::shared_ptr<UIViewControllerContextTransitioning>;

class UIViewControllerAnimatedTransitioning {
public:
    virtual ~UIViewControllerAnimatedTransitioning() = default;
    virtual double transitionDuration(UIViewControllerContextTransitioning& context) = 0;
    virtual void animateTransition(const UITransitionContext& context) = 0;
    virtual void animationEnded(bool /*completed*/) {}
};
using UITransitionAnimator = std::shared_ptr<UIViewControllerAnimatedTransitioning>;

/// Leads a transition in the animator's stead, as a rule after a finger.
class UIViewControllerInteractiveTransitioning {
public:
    virtual ~UIViewControllerInteractiveTransitioning() = default;
    virtual void startInteractiveTransition(const UITransitionContext& context) = 0;
};
using UITransitionInteractor = std::shared_ptr<UIViewControllerInteractiveTransitioning>;

class TransitionRunner;

/// Lets the animator animate while the clock stands, and sets the clock to wherever it is told. Finished, the rest of the
/// animation runs; cancelled, it runs back. What it is told before the transition has started counts from then on.
class UIPercentDrivenInteractiveTransition : public NSObject, public UIViewControllerInteractiveTransitioning {
public:
    void startInteractiveTransition(const UITransitionContext& context) override;
    virtual void updateInteractiveTransition(double percentComplete);  // 0 to 1
    virtual void finishInteractiveTransition() { letGo(true); }
    virtual void cancelInteractiveTransition() { letGo(false); }
    virtual double duration() const { return duration_; }
    virtual double percentComplete() const { return percent_; }
    virtual double completionSpeed() const { return speed_; }
    virtual UIViewAnimationCurve completionCurve() const { return UIViewAnimationCurveEaseInOut; }  // a wish: the rest runs evenly
    void setCompletionSpeed(double speed) { speed_ = speed; }

private:
    void letGo(bool finishes);
    void runBack(const std::shared_ptr<TransitionRunner>& runner, double speed);
    std::weak_ptr<TransitionRunner> runner_;  // while it leads one
    std::optional<bool> finishesAtStart_;
    double duration_ = 0, percent_ = 0, speed_ = 1;
};

/// A controller that is presented in its own way says how. Null: as its style has it.
class UIViewControllerTransitioningDelegate {
public:
    virtual ~UIViewControllerTransitioningDelegate() = default;
    /// The source is the one that was asked to present; the presenting one is the outermost around it.
    virtual UITransitionAnimator animationControllerForPresentedController(UIViewController& /*presented*/,
                                                                           UIViewController& /*presenting*/, UIViewController& /*source*/) {
        return nullptr;
    }
    virtual UITransitionAnimator animationControllerForDismissedController(UIViewController& /*dismissed*/) { return nullptr; }
    virtual UITransitionInteractor interactionControllerForPresentation(const UITransitionAnimator&) { return nullptr; }
    virtual UITransitionInteractor interactionControllerForDismissal(const UITransitionAnimator&) { return nullptr; }
    virtual std::shared_ptr<UIPresentationController> presentationControllerForPresentedViewController(UIViewController& /*presented*/) {
        return nullptr;
    }
};

}  // namespace dulm
