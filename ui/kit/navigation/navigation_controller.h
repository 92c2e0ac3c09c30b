#pragma once
#include <deque>

#include "ui/kit/navigation/child_controller.h"
#include "ui/kit/navigation/header/header_view.h"
#include "ui/kit/navigation/navigation_customization.h"
#include "ui/kit/navigation/transitions/transition_controller.h"

namespace dulm {

/// A stack of screens, each under a header of its own in the kit's looks; the system's bar never shows. A screen fills the header
/// through its navigation item, and shapes it as a `FUENavigationCustomization`. Main thread.
///
///     presentViewController(make<FUENavigationController>(screen, FUENavigationStyle::defaultStyle()), true);
///
/// The root's view is loaded when the controller is made. What is asked for while a change is on its way (also one without
/// animation, if the controller is visible) waits its turn: the stack doesn't change inside that call, and a pop answers nothing. A
/// swipe that is taken back drops what waits.
class FUENavigationController : public UINavigationController, public FUENavigationControllerDelegate {
public:
    explicit FUENavigationController(Controller rootViewController = nullptr, FUENavigationStyleRef navigationStyle = nullptr);
    static std::shared_ptr<FUENavigationController> around(const UIViewController& screen);  // null in any other

    // The operation context is for whoever chooses the animator.
    void pushViewController(const Controller& controller, bool animated) override { pushViewController(controller, animated, {}); }
    void pushViewController(const Controller& controller, bool animated, Value operationContext);
    Controller popViewControllerAnimated(bool animated) override { return popViewControllerAnimated(animated, {}); }
    Controller popViewControllerAnimated(bool animated, Value operationContext);
    Controllers popToViewController(const Controller& controller, bool animated) override;
    Controllers popToRootViewControllerAnimated(bool animated) override;
    void setViewControllers(Controllers controllers, bool animated = false) override;  // every screen gets a new header
    bool shouldQueueTransition() const { return change_ || processingTransitionQueue_; }

    /// For screens without their own; null stands for the default one.
    const FUENavigationStyleRef& navigationStyle() const { return navigationStyle_; }
    void setNavigationStyle(FUENavigationStyleRef style);
    const std::shared_ptr<FUETransitionController>& transitionController() const { return transitionController_; }
    void setTransitionController(std::shared_ptr<FUETransitionController> controller) { transitionController_ = std::move(controller); }
    bool shouldSpecialCaseFUEHeaderViewController = false;  // true: a screen that brings a flexible header gets no second one

    // The top screen has other answers now.
    void setNeedsNavigationStyleUpdate();  // its style becomes this controller's, too
    void setNeedsPrimaryScrollViewUpdate();
    void setNeedsSecondaryScrollViewsUpdate();
    void setNeedsBannerViewUpdate();
    void setShouldAdjustHeaderForScrollViewChanges(bool should);
    bool isNavigationBarHidden() const override;  // its header
    void setNavigationBarHidden(bool hidden, bool animated = true) override;

    std::shared_ptr<UIView> headerViewForViewController(const UIViewController& screen) const;  // null when it isn't stacked
    std::shared_ptr<FUENavigationHeaderView> kitHeaderViewForViewController(const UIViewController& screen) const;  // nor a flexible one
    // For transitions
    std::shared_ptr<UIView> outgoingHeaderViewForViewController(const UIViewController& screen) const;  // the old one, if it has two
    void reparentHeaderForViewControllerIfNeeded(const UIViewController& screen);

    /// It is its own delegate for good, and asks the one that it is given first.
    void setDelegate(std::weak_ptr<UINavigationControllerDelegate> delegate) override;
    void navigationControllerWillShowViewController(UINavigationController&, UIViewController& screen, bool animated) override;
    void navigationControllerDidShowViewController(UINavigationController&, UIViewController& screen, bool animated) override;
    std::optional<unsigned> navigationControllerSupportedInterfaceOrientations(const UINavigationController&) override;
    std::optional<UIInterfaceOrientation> navigationControllerPreferredInterfaceOrientationForPresentation(
        const UINavigationController&) override;
    UITransitionAnimator navigationControllerAnimationControllerForOperation(UINavigationController&, UINavigationControllerOperation,
                                                                             UIViewController& from, UIViewController& to) override;
    UITransitionAnimator navigationControllerAnimationControllerForOperationContext(UINavigationController&,
                                                                                    UINavigationControllerOperation, const Value&,
                                                                                    UIViewController& from, UIViewController& to) override;
    UITransitionAnimator navigationControllerHeaderAnimationControllerForOperation(UINavigationController&, UINavigationControllerOperation,
                                                                                   const Value&, UIViewController* from,
                                                                                   UIViewController* to) override;
    UITransitionInteractor navigationControllerInteractionControllerForAnimationController(UINavigationController&,
                                                                                           const UITransitionAnimator& animator) override;

    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    bool adjustsScrollViewInsetsOfChildren() const override { return false; }
    Controller childViewControllerForStatusBarStyle() const override { return nullptr; }
    Controller childViewControllerForStatusBarHidden() const override { return nullptr; }
    UIStatusBarStyle preferredStatusBarStyle() const override;
    UIStatusBarAnimation preferredStatusBarUpdateAnimation() const override;
    bool prefersStatusBarHidden() const override;
    bool accessibilityPerformEscape() override;

protected:
    void didMake() override;

private:
    using Child = std::shared_ptr<FUENavigationChildController>;
    using Children = std::vector<Child>;
    /// A push, pop or replacement, from the call until its transition has ended.
    struct Change {
        Controller from, to;
        UINavigationControllerOperation operation;
        bool animated;
        Value operationContext;
        Children childrenBefore;
        UITransitionAnimator contentAnimator, headerAnimator;
        UITransitionContext headerContext;
        bool willShowCalled = false;
    };

    bool wrapsThinly(UIViewController* screen) const;
    Child wrap(const Controller& screen, size_t depth) const;
    Child childControllerForViewController(const UIViewController& screen) const;
    Child currentChildController() const { return childControllers_.empty() ? nullptr : childControllers_.back(); }
    std::shared_ptr<FUENavigationControllerDelegate> externalKitDelegate() const;

    Controllers popDownTo(size_t count, bool animated, Value operationContext);
    void beginChange(Controller to, UINavigationControllerOperation operation, bool animated, Value operationContext);
    void runHeaderTransition();
    void animateHeaders();
    void completeChange(bool finished);
    void closeDroppedChildren(bool finished);
    void scheduleNextTransition();

    Controller rootToPush_;  // until it is made
    FUENavigationStyleRef navigationStyle_;
    std::shared_ptr<FUETransitionController> transitionController_ = make<FUETransitionController>();
    std::weak_ptr<UINavigationControllerDelegate> externalDelegate_;
    Children childControllers_;  // one for each screen on the stack
    std::optional<Change> change_;
    std::deque<Job> transitionQueue_;
    bool processingTransitionQueue_ = false;
};

}  // namespace dulm
