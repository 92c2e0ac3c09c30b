#pragma once
#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/navigation/navigation_bar.h"
#include "platform/ui/view_controller.h"

namespace dulm {

class UINavigationControllerDelegate {
public:
    virtual ~UINavigationControllerDelegate() = default;
    virtual void navigationControllerWillShowViewController(UINavigationController&, UIViewController&, bool /*animated*/) {}
    virtual void navigationControllerDidShowViewController(UINavigationController&, UIViewController&, bool /*animated*/) {}
    virtual std::optional<unsigned> navigationControllerSupportedInterfaceOrientations(const UINavigationController&) { return {}; }
    virtual std::optional<UIInterfaceOrientation> navigationControllerPreferredInterfaceOrientationForPresentation(
        const UINavigationController&) {
        return {};
    }
    /// Null: the screens slide sideways.
    virtual UITransitionAnimator navigationControllerAnimationControllerForOperation(UINavigationController&,
                                                                                     UINavigationControllerOperation,
                                                                                     UIViewController& /*from*/, UIViewController& /*to*/) {
        return nullptr;
    }
    virtual UITransitionInteractor navigationControllerInteractionControllerForAnimationController(UINavigationController&,
                                                                                                   const UITransitionAnimator&) {
        return nullptr;
    }
};

/// A stack of screens under a bar, of which the top one shows. Main thread.
///
/// The stack changes inside the call; the screen follows. While the controller is visible, a change has its coordinator and its
/// animator when the call returns, and runs afterwards: will show, the animation, did show, the coordinator's completions. A change
/// during a transition shows when that has ended. While the controller isn't visible nothing is loaded and nobody is told; the
/// top one is shown, with both calls, whenever it appears.
class UINavigationController : public UIViewController {
public:
    using Controller = std::shared_ptr<UIViewController>;
    using Controllers = std::vector<Controller>;
    explicit UINavigationController(Controller rootViewController = nullptr) : givenRoot_(std::move(rootViewController)) {}

    virtual std::shared_ptr<UINavigationControllerDelegate> delegate() const { return delegate_.lock(); }
    virtual void setDelegate(std::weak_ptr<UINavigationControllerDelegate> delegate) { delegate_ = std::move(delegate); }

    const Controllers& viewControllers() const { return stack_; }  // from the root up
    Controller topViewController() const { return stack_.empty() ? nullptr : stack_.back(); }
    Controller visibleViewController() const;  // the top one, or what is presented over it
    virtual void setViewControllers(Controllers controllers, bool animated = false);
    virtual void pushViewController(const Controller& controller, bool animated);
    // They answer what has left. The root never leaves, and a controller that isn't on the stack changes nothing.
    virtual Controller popViewControllerAnimated(bool animated);
    virtual Controllers popToViewController(const Controller& controller, bool animated);
    virtual Controllers popToRootViewControllerAnimated(bool animated);

    const std::shared_ptr<UINavigationBar>& navigationBar() const { return bar_; }
    virtual bool isNavigationBarHidden() const { return barIsHidden_; }
    virtual void setNavigationBarHidden(bool hidden, bool animated = false);
    /// Pops after a finger that comes from the left edge.
    const std::shared_ptr<UIScreenEdgePanGestureRecognizer>& interactivePopGestureRecognizer() const { return edgePan_; }
    /// False in a subclass that brings bars of its own and makes room for them itself.
    virtual bool adjustsScrollViewInsetsOfChildren() const { return true; }
    double bottomOfBars() const;  // in its view

    void loadView() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    void viewWillLayoutSubviews() override;
    unsigned supportedInterfaceOrientations() const override;
    UIInterfaceOrientation preferredInterfaceOrientationForPresentation() const override;
    UIStatusBarStyle preferredStatusBarStyle() const override;
    Controller childViewControllerForStatusBarStyle() const override { return barIsHidden_ ? topViewController() : nullptr; }
    Controller childViewControllerForStatusBarHidden() const override { return topViewController(); }
    bool accessibilityPerformEscape() override { return popViewControllerAnimated(true) != nullptr; }

protected:
    void didMake() override;

private:
    class EdgePanRules;
    bool isStacked(const Controller& controller) const;
    Controllers popTo(size_t count, bool animated);
    void changeStack(Controllers stack, bool animated);
    void adoptStack();
    void releaseUnstacked();
    void showTop(bool animated, Controllers stackBefore);
    void showTopAtOnce();
    void announceTop(bool animated);
    void beginTransition(const Controller& to, bool animated, const Controllers& stackBefore);
    void prepareTransition(bool animated);
    void arrangeAfterTransition(bool completed);
    void concludeTransition(bool completed, bool animated);
    void showItems();
    CGRect frameForChild(const UIViewController& child) const;
    void place(UIViewController& child);
    void handleEdgePan();

    Controller givenRoot_;  // until it is made
    Controllers stack_;
    Controller shown_, coming_;  // whose view is in the content; whose is on its way
    std::optional<bool> laterChangeIsAnimated_;
    bool owesDidShow_ = false;
    std::weak_ptr<UINavigationControllerDelegate> delegate_;
    const std::shared_ptr<UIView> content_ = make<UIView>();
    const std::shared_ptr<UINavigationBar> bar_ = make<UINavigationBar>();
    bool barIsHidden_ = false;
    const std::shared_ptr<UIScreenEdgePanGestureRecognizer> edgePan_ = make<UIScreenEdgePanGestureRecognizer>();
    std::shared_ptr<UIGestureRecognizerDelegate> edgePanRules_;
    std::shared_ptr<UIPercentDrivenInteractiveTransition> ledByFinger_;
};

}  // namespace dulm
