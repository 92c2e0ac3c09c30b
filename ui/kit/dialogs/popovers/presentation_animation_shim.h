#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

/// Is told of the beginning and the end of one transition; a subclass adds what surrounds the presented view. Main thread.
class FUEPresentationController : public NSObject {
public:
    FUEPresentationController(std::weak_ptr<UIViewController> presented, std::weak_ptr<UIViewController> presenting)
        : presented_(std::move(presented)), presenting_(std::move(presenting)) {}

    std::shared_ptr<UIViewController> presentedViewController() const { return presented_.lock(); }
    std::shared_ptr<UIViewController> presentingViewController() const { return presenting_.lock(); }
    std::shared_ptr<UIView> containerView() const { return containerView_.lock(); }
    void setContainerView(std::weak_ptr<UIView> view) { containerView_ = std::move(view); }

    virtual std::shared_ptr<UIView> presentedView() const { return presentedViewController()->view(); }
    virtual CGRect frameOfPresentedViewInContainerView() const { return containerView()->bounds(); }
    virtual bool shouldRemovePresentersView() const { return false; }
    // These two are for an animator to call around a layout of its own; the shim lays nothing out.
    virtual void containerViewWillLayoutSubviews() {}
    virtual void containerViewDidLayoutSubviews() {}

    virtual void presentationTransitionWillBegin() {}
    virtual void presentationTransitionDidEnd(bool /*completed*/) {}
    virtual void dismissalTransitionWillBegin() {}
    virtual void dismissalTransitionDidEnd(bool /*completed*/) {}

private:
    const std::weak_ptr<UIViewController> presented_, presenting_;
    std::weak_ptr<UIView> containerView_;
};

class FUEViewControllerAnimatedTransitioning : public UIViewControllerAnimatedTransitioning {
public:
    /// Asked anew for every transition; may be null.
    virtual std::shared_ptr<FUEPresentationController> presentationControllerForPresentingViewController(UIViewController& presenting) = 0;
};

/// Makes a controller come and go by an animator of its own, between the calls to that animator's presentation controller. It holds
/// neither: the controller keeps the shim. Main thread.
class FUEPresentationAnimationShim : public NSObject,
                                     public UIViewControllerAnimatedTransitioning,
                                     public UIViewControllerTransitioningDelegate {
public:
    FUEPresentationAnimationShim(std::weak_ptr<UIViewController> presentedViewController,
                                 std::weak_ptr<FUEViewControllerAnimatedTransitioning> animationController)
        : presented_(std::move(presentedViewController)), animationController_(std::move(animationController)) {}

    std::shared_ptr<UIViewController> sourceViewController() const { return source_.lock(); }  // that was asked to present

    UITransitionAnimator animationControllerForPresentedController(UIViewController&, UIViewController&, UIViewController& source) override;
    UITransitionAnimator animationControllerForDismissedController(UIViewController&) override { return animator(); }
    double transitionDuration(UIViewControllerContextTransitioning& context) override;
    void animateTransition(const UITransitionContext& context) override;
    void animationEnded(bool completed) override;

protected:
    void didMake() override;

private:
    UITransitionAnimator animator() { return animationController_.expired() ? nullptr : strong(this); }

    const std::weak_ptr<UIViewController> presented_;
    const std::weak_ptr<FUEViewControllerAnimatedTransitioning> animationController_;
    std::weak_ptr<UIViewController> source_;
    // Of the transition that runs
    std::shared_ptr<FUEPresentationController> presentationController_;
    std::weak_ptr<UIView> presentingView_;
    bool isPresenting_ = false;
};

}  // namespace dulm
