#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

/// Runs one transition of any kind: a presentation, a dismissal, a push, a pop, a change of children. Its owner says what is
/// special in a plan and keeps the controllers and views alive; the order of things is always this:
///
///     will disappear, will appear → `prepare` → the animator, and who moves along → `completeTransition`
///     → `arrange` → did disappear, did appear → `animationEnded` → `conclude` → the coordinator's completions
///
/// When it is cancelled, both controllers are told the reverse, after `takeBack`. Meanwhile the screen takes no new touches. Main thread.
class TransitionRunner : public NSObject, public UIViewControllerContextTransitioning {
public:
    struct Side {
        std::weak_ptr<UIViewController> controller;
        CGRect initialFrame, finalFrame;
        bool isTold = true;  // not one that stays in sight
    };
    struct Plan {
        std::weak_ptr<UIView> container;
        std::weak_ptr<UIView> stage;  // whose clock a finger may lead: the container, or a view around it
        Side from, to;
        UIModalPresentationStyle style = UIModalPresentationCustom;
        UITransitionAnimator animator;  // null: without animation
        UITransitionInteractor interactor;
        Job prepare, takeBack;
        std::function<void(bool completed)> arrange, conclude;  // the first leaves the views as they are to stay
    };

    explicit TransitionRunner(Plan plan) : plan_(std::move(plan)) {}
    const std::shared_ptr<UIViewControllerTransitionCoordinator>& coordinator() const { return coordinator_; }
    void start();  // only the first call counts
    bool isCompleted() const { return completed_; }
    void abandon();  // its owner is being destroyed: lets go of everything, and tells nobody

    void setFinalFrameOfComing(const CGRect& frame) { plan_.to.finalFrame = frame; }  // once its view is loaded, it may want another

    // For a transition that is driven by percent
    void animateWithClockStopped();
    void setClock(double percent, double speed);
    void endAtBeginning();

    std::shared_ptr<UIView> containerView() const override { return plan_.container.lock(); }
    std::shared_ptr<UIViewController> viewControllerForKey(UITransitionContextKey key) const override;
    CGRect initialFrameForViewController(const UIViewController& controller) const override { return sideOf(controller).initialFrame; }
    CGRect finalFrameForViewController(const UIViewController& controller) const override { return sideOf(controller).finalFrame; }
    UIModalPresentationStyle presentationStyle() const override { return plan_.style; }
    bool isAnimated() const override { return coordinator_->isAnimated(); }
    bool isInteractive() const override { return coordinator_->isInteractive(); }
    bool transitionWasCancelled() const override { return coordinator_->isCancelled(); }
    void finishInteractiveTransition() override { coordinator_->endInteraction(); }
    void cancelInteractiveTransition() override;
    void completeTransition(bool didComplete) override;

protected:
    void didMake() override;

private:
    Side sideOf(const UIViewController& controller) const;
    void beginAppearance(const Side& side, bool appears) const;
    void animate();

    Plan plan_;
    const std::shared_ptr<UIViewControllerTransitionCoordinator> coordinator_ = make<UIViewControllerTransitionCoordinator>();
    std::shared_ptr<NSObject> touchesIgnored_;
    std::optional<double> clockStoppedAt_;
    bool started_ = false, completed_ = false;
};

/// The animator of a transition that is one animation block.
class BlockAnimator : public UIViewControllerAnimatedTransitioning {
public:
    using Step = std::function<void(UIViewControllerContextTransitioning&)>;
    BlockAnimator(double duration, unsigned options, Step before, Step changes)
        : duration_(duration), options_(options), before_(std::move(before)), changes_(std::move(changes)) {}
    double transitionDuration(UIViewControllerContextTransitioning&) override { return duration_; }
    void animateTransition(const UITransitionContext& context) override;

private:
    const double duration_;
    const unsigned options_;
    const Step before_, changes_;
};

}  // namespace dulm
