#pragma once
#include "ui/kit/navigation/navigation_style.h"
#include "ui/kit/navigation/transitions/transitioning.h"

namespace dulm {

enum FUETransitionComponents : unsigned { FUETransitionComponentView = 2, FUETransitionComponentHeader = 4 };

/// The base of the animators of a `FUENavigationController`, which can also lead itself after a finger. It puts the views of both
/// screens, their headers or both into plain wrappers; a subclass only says how those start and how they end. Main thread.
///
///     will begin → `prepareTransition` → copies are made → `prepareTransitioningViews` → copies prepare → will add → will remove
///     animated: `performTransition` → copies move → copies perform
///     `transitionDidComplete` → copies stay or go → did remove → did add → copies complete → did end
class FUETransition : public UIPercentDrivenInteractiveTransition, public UIViewControllerAnimatedTransitioning {
public:
    FUETransition(unsigned components, UINavigationControllerOperation operation)
        : navigationOperation(operation), components_(components) {}

    UINavigationControllerOperation navigationOperation;
    bool useWrapperViews = true;
    bool shouldReparentTransitioningViewsOnCompletion = false;
    bool usePercentDrivenInteractiveTransition = true;       // false: a subclass leads it after the preparation, and completes it
    UITransitionInteractor associatedInteractiveTransition;  // what leads it, if that is another object

    unsigned supportedTransitionComponents() const { return components_; }
    bool isViewTransition() const { return components_ & FUETransitionComponentView; }
    bool isHeaderTransition() const { return components_ & FUETransitionComponentHeader; }
    bool isPush() const { return navigationOperation == UINavigationControllerOperationPush; }
    bool isPop() const { return navigationOperation == UINavigationControllerOperationPop; }
    bool isPresenting() const { return !isPush() && !isPop() && destination_.controller && destination_.controller->isBeingPresented(); }
    bool isDismissing() const { return !isPush() && !isPop() && source_.controller && source_.controller->isBeingDismissed(); }
    virtual FUETransitionGestures interactivePushTransitionGestures() { return {}; }
    virtual FUETransitionGestures interactivePopTransitionGestures() { return {}; }  // for the screen that it brings

    /// What is missing, or isn't among the components, is null.
    struct Side {
        std::shared_ptr<UIViewController> controller;
        FUENavigationStyleRef style;
        std::shared_ptr<UIView> view, headerView;
        std::shared_ptr<UIView> wrapperView, wrapperHeaderView;
    };
    // While it runs:
    const Side& source() const { return source_; }
    const Side& destination() const { return destination_; }
    const UITransitionContext& context() const { return context_; }
    std::shared_ptr<FUENavigationController> navigationController() const { return navigationController_.lock(); }
    const std::shared_ptr<UIView>& containerView() const { return containerView_; }
    const std::vector<FUETransitioningViewState>& transitioningViewStates() const { return states_; }
    const FUETransitioningViewState* transitioningViewStateForKey(const std::string& key) const;

    double transitionDuration(UIViewControllerContextTransitioning&) override { return standardDuration; }
    void animateTransition(const UITransitionContext& context) override;
    void animationEnded(bool completed) override;

    void startInteractiveTransition(const UITransitionContext& context) override;
    void updateInteractiveTransition(double percentComplete) override;
    void finishInteractiveTransition() override;
    void cancelInteractiveTransition() override;
    double duration() const override;
    double percentComplete() const override;
    double completionSpeed() const override;

protected:
    /// Call it first. From back to front it leaves the source's view, the destination's, the source's header, the destination's.
    virtual void prepareTransition();
    virtual void performTransition() {}
    virtual void transitionDidComplete(bool completed);  // call it: it unwraps, and removes the side that has lost

    virtual bool shouldFilterTransitioningViewKey(const std::string& /*key*/) { return false; }  // true: that view doesn't travel
    virtual void prepareTransitioningViews() {}
    virtual void performTransitioningViewsTransition();
    virtual void transitioningViewPerformTransition(UIView& copy, const FUETransitioningViewState& state, CGPoint containerCenter,
                                                    const CGRect& containerBounds);

    CGRect destinationViewFinalFrame() const;
    CGRect destinationHeaderFrontFinalBounds() const;

private:
    static constexpr double standardDuration = 0.3;
    using Participants = std::vector<std::shared_ptr<FUETransitioning>>;
    using ViewNotice = void (FUETransitioning::*)(FUETransition&, UIView&, const std::string&);
    static Participants participantsOf(const Side& side);  // the screen, then its header

    void setConveniencePropertiesFromContext(const UITransitionContext& context);
    void clearConvenienceProperties();
    void internalPrepareTransition();
    void notifyParticipants(void (FUETransitioning::*notice)(FUETransition&, UIViewController*));
    void layoutDestinationHeaderView();
    void wrapTransitionViews();
    void unwrapTransitionViews();
    std::shared_ptr<UIView> wrapperViewWithView(const std::shared_ptr<UIView>& view, unsigned autoresizingMask);
    void unwrapView(const std::shared_ptr<UIView>& view, std::shared_ptr<UIView>& wrapper);

    // transitioning_views.cc
    void loadTransitioningViewStates();
    void addTransitioningViewState(const std::string& key, FUETransitioning& lender, FUETransitioning& taker);
    void reparentOutgoingTransitioningViews();
    void reparentOrRemoveIncomingTransitioningViews(bool completed);
    bool shouldReparentTransitioningViewsWithState(const FUETransitioningViewState& state);
    void notifySide(const Side& side, ViewNotice notice);
    void notifyTransitioningViewsPrepareTransition();
    void notifyTransitioningViewsPerformTransition();
    void notifyTransitioningViewsTransitionDidComplete(bool completed);

    const unsigned components_;
    UITransitionContext context_;
    std::weak_ptr<FUENavigationController> navigationController_;
    std::shared_ptr<UIView> containerView_;
    Side source_, destination_;
    std::vector<FUETransitioningViewState> states_;
};

}  // namespace dulm
