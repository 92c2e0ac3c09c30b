#pragma once
#include "ui/kit/core/bar_button_item.h"
#include "ui/kit/state_navigation/header/header_view.h"
#include "ui/kit/state_navigation/transitions/state_transition.h"

namespace dulm {

/// The screen that is about to show, or has, is null when the stack is empty.
class FUEUINavigationControllerDelegate {
public:
    using Navigation = FUEUINavigationController;
    virtual ~FUEUINavigationControllerDelegate() = default;
    virtual void navigationControllerPrepareViewController(Navigation&, UIViewController&, bool /*animated*/) {}  // first thing in a push
    virtual void navigationControllerWillPushViewController(Navigation&, UIViewController&, bool /*animated*/) {}
    virtual void navigationControllerDidPushViewController(Navigation&, UIViewController&, bool /*animated*/) {}
    virtual void navigationControllerWillPopViewController(Navigation&, UIViewController&, bool /*animated*/) {}
    virtual void navigationControllerDidPopViewController(Navigation&, UIViewController&, bool /*animated*/) {}
    virtual void navigationControllerWillShowViewController(Navigation&, UIViewController*, bool /*animated*/) {}
    virtual void navigationControllerDidShowViewController(Navigation&, UIViewController*, bool /*animated*/) {}
    virtual void navigationControllerDidPopToRootViewControllerAnimated(Navigation&, bool /*animated*/) {}
};

enum FUEUITransitionDirection { FUEUITransitionDirectionOfFirstStep, FUEUITransitionDirectionPush, FUEUITransitionDirectionPop };

/// A stack of screens, each with a header and perhaps a footer, which a screen shapes as a `FUEUIViewController`. Main thread.
///
/// The stack changes inside the call, and may become empty. Once the view is loaded, each screen on it has a state, and what shows follows
/// from state to state, one transition after the other. Changes inside `transitionWithBlock` make a single transition.
class FUEUINavigationController : public UIViewController, public FUEUINavigationStateTransitionDelegate {
public:
    using Screen = std::shared_ptr<UIViewController>;
    using Screens = std::vector<Screen>;
    using State = std::shared_ptr<FUEUINavigationState>;
    using Wrapper = std::shared_ptr<FUEUIViewControllerWrapper>;
    explicit FUEUINavigationController(Screen rootViewController = nullptr) : firstScreen_(std::move(rootViewController)) {}

    std::weak_ptr<FUEUINavigationControllerDelegate> delegate;

    // ---- The stack

    Screens viewControllers() const;  // from the bottom
    Screen topController() const { return wrappers_.empty() ? nullptr : wrappers_.back()->viewController(); }
    bool isOnStack(const UIViewController& screen) const { return indexOf(screen).has_value(); }
    State topState() const { return states_.empty() ? nullptr : states_.back(); }

    void pushViewController(const Screen& screen, bool animated, FUEUIViewControllerWrapper::WillPopBlock willPopBlock = {});
    // Each gives what it has popped, from the top.
    Screen popViewControllerAnimated(bool animated);
    Screens popViewControllersToIndex(size_t index, bool animated);
    Screens popToViewController(const UIViewController& screen, bool animated);
    Screens popToRootViewControllerAnimated(bool animated);
    Screens popViewControllersWithBlock(const std::function<bool(UIViewController&)>& isToBePopped, bool animated);  // never the root
    void setViewControllers(Screens screens, bool animated);  // those that stay are popped and pushed again

    // These may be nested; the direction of the outermost counts.
    void transitionWithBlock(const Job& block) { transitionWithDirection(FUEUITransitionDirectionOfFirstStep, block); }
    void transitionWithDirection(FUEUITransitionDirection direction, const Job& block);
    void beginCompositeTransition() { ++numberOfNestedTransitions_; }
    void commitCompositeTransition(FUEUITransitionDirection direction);

    // ---- Header, footer and overlays of the top screen. Before the view is loaded there are none, and only hiding the header is kept.

    std::shared_ptr<UIView> headerView() const { return topState() ? topState()->headerView() : nullptr; }
    std::shared_ptr<UIView> footerView() const { return topState() ? topState()->footerView() : nullptr; }
    bool headerViewHidden() const { return topState() && topState()->isHeaderViewHidden(); }
    bool footerViewHidden() const { return topState() && topState()->isFooterViewHidden(); }
    void setHeaderViewHidden(bool hidden, bool animated, UIView::Completion completion = {});  // isn't called when nothing changes
    void setFooterViewHidden(bool hidden, bool animated);
    void setHeaderViewHidden(bool hidden, const UIViewController& forViewController, bool animated);  // also for one further down
    void setFooterViewHidden(bool hidden, const UIViewController& forViewController, bool animated);
    void addOverlayView(const std::shared_ptr<UIView>& view, FUEUIOverlay::LayoutBlock layoutBlock);
    void removeOverlayView(const std::shared_ptr<UIView>& view);
    CGRect viewport() const { return topState() ? topState()->viewport() : CGRect(); }
    CGRect maxViewport() const { return topState() ? topState()->maxViewport() : CGRect(); }

    /// A new default header. Any screen but the root gets a back button, unless it has left items.
    virtual std::shared_ptr<FUEUINavigationHeaderView> headerViewForController(const Screen& screen);
    static std::shared_ptr<FUEUIBarButtonItem> backButtonItemWithAction(const UIAction& action);
    virtual void didTapBackButton() { popViewControllerAnimated(true); }

    // ---- As a container

    void viewDidLoad() override;
    void viewWillLayoutSubviews() override;
    UIStatusBarStyle statusBarStyle() const { return topState() ? topState()->statusBarStyle() : UIStatusBarStyleDefault; }
    UIStatusBarStyle preferredStatusBarStyle() const override { return statusBarStyle(); }
    bool prefersStatusBarHidden() const override { return prefersStatusBarHidden_; }
    void setPrefersStatusBarHidden(bool hidden) { prefersStatusBarHidden_ = hidden; }
    bool wantsFullScreenLayout() const { return edgesForExtendedLayout() == UIRectEdgeAll; }
    void setWantsFullScreenLayout(bool wants) { setEdgesForExtendedLayout(wants ? UIRectEdgeAll : UIRectEdgeNone); }
    void setModalPresentationStyle(UIModalPresentationStyle style) override;

    bool shouldAutorotate() const override;
    unsigned supportedInterfaceOrientations() const override;  // what all screens allow; the top one's, if that is nothing
    void willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) override;
    void willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation to, double duration) override;
    void didRotateFromInterfaceOrientation(UIInterfaceOrientation from) override;
    std::shared_ptr<UIView> rotatingHeaderView() const { return topState() ? topState()->rotatingHeaderView() : nullptr; }
    std::shared_ptr<UIView> rotatingFooterView() const { return topState() ? topState()->rotatingFooterView() : nullptr; }

    // ---- For transitions

    void viewControllerDidAppear(const Screen& screen, bool animated);
    void didPushController(const Screen& screen, bool animated);
    void didPopController(const Screen& screen, bool animated);
    /// Popped screens stay children while a transition, other than the one that is done, still has to show them.
    void removePoppedChildren(const FUEUINavigationStateTransition* done);
    void transitionHasCompleted(FUEUINavigationStateTransition& transition) override;

    std::string description() const override;

protected:
    void didMake() override;
    virtual Wrapper createUIViewControllerWrapper(const Screen& screen) { return make<FUEUIViewControllerWrapper>(screen); }
    virtual State createNavigationState() { return make<FUEUINavigationState>(view()); }
    virtual void updateFooterStateWithInterfaceOrientation(UIInterfaceOrientation, bool /*animated*/) {}

private:
    using Transition = std::shared_ptr<FUEUINavigationStateTransition>;
    std::shared_ptr<FUEUINavigationControllerDelegate> told() const {
        return orStandardAnswers<FUEUINavigationControllerDelegate>(delegate.lock());
    }
    std::optional<size_t> indexOf(const UIViewController& screen) const;
    State stateOf(const UIViewController& screen) const;
    Wrapper willPushController(const Screen& screen, bool animated);
    void followStack(bool animated);
    State stateWithControllerWrapper(const Wrapper& wrapper);
    Transition transitionWithCurrentState(const State& current, const State& nextState, bool isPush);
    void queueTransition(const Transition& transition, bool animated);
    void dequeueTransitions(FUEUITransitionDirection direction);
    void performTransition(const std::vector<Transition>& steps, const Transition& transition, bool animated);
    void beginActiveTransition(bool animated);

    // navigation_controller_container.cc
    void observeStatusBar();
    void updateBackItem(const Screen& screen);
    void updatePreferredContentSize();

    Screen firstScreen_;  // until `didMake`
    std::vector<Wrapper> wrappers_;
    std::vector<State> states_;
    Screens poppedChildren_;
    Transition activeTransition_;  // with those that wait chained to it

    std::vector<Transition> queuedTransitions_;  // the steps of an open composite transition; never performed themselves
    int numberOfNestedTransitions_ = 0;
    bool anyQueuedTransitionsAnimated_ = false;

    CGRect initialRotationViewport_;
    bool shouldHideHeaderViewOnLoad_ = false, prefersStatusBarHidden_ = false;
};

}  // namespace dulm
