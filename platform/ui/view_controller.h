#pragma once
#include "platform/ui/navigation_item.h"
#include "platform/ui/transition.h"
#include "platform/ui/window.h"

namespace dulm {

enum UIModalPresentationStyle {
    UIModalPresentationFullScreen,
    UIModalPresentationPageSheet,
    UIModalPresentationFormSheet,
    UIModalPresentationCurrentContext,
    UIModalPresentationCustom,
    UIModalPresentationOverFullScreen,
    UIModalPresentationOverCurrentContext,
    UIModalPresentationPopover
};

/// Looks after one screen, or a part of one: makes its view when it is first needed, and is told when it comes and goes.
/// Controllers may hold others for parts of their view, and may show another one over everything.
class UIViewController : public UIResponder {
public:
    ~UIViewController() override;

    /// Made on first use: `loadView` and then `viewDidLoad`.
    const std::shared_ptr<UIView>& view();
    void setView(std::shared_ptr<UIView> view);
    bool isViewLoaded() const { return view_ != nullptr; }
    virtual void loadView() { setView(make<UIView>(UIScreen::mainScreen().bounds())); }
    virtual void viewDidLoad() {}

    // The view comes on the screen, or leaves it. With an animation, the second call comes when that has ended.
    virtual void viewWillAppear(bool /*animated*/) {}
    virtual void viewDidAppear(bool animated);  // see appearance_notifications.h
    virtual void viewWillDisappear(bool /*animated*/) {}
    virtual void viewDidDisappear(bool animated);
    virtual void viewWillLayoutSubviews() {}
    virtual void viewDidLayoutSubviews() {}

    // Controllers for parts of the view. Who adds one puts its view into place and then tells it `didMove…`; before taking it
    // out, it tells it `willMove…` to none.
    std::shared_ptr<UIViewController> parentViewController() const { return backTo(parent_); }
    const std::vector<std::shared_ptr<UIViewController>>& childViewControllers() const { return children_; }
    void addChildViewController(const std::shared_ptr<UIViewController>& child);
    void removeFromParentViewController();
    virtual void willMoveToParentViewController(UIViewController* /*parent*/) {}
    virtual void didMoveToParentViewController(UIViewController* /*parent*/) {}

    // Another controller over this one. The completion comes after the transition.
    virtual void presentViewController(const std::shared_ptr<UIViewController>& controller, bool animated, Job completion = {});
    virtual void dismissViewControllerAnimated(bool animated, Job completion = {});
    std::shared_ptr<UIViewController> presentedViewController() const;   // by this one or the controllers around it
    std::shared_ptr<UIViewController> presentingViewController() const;  // of this one or the controllers around it
    UIModalPresentationStyle modalPresentationStyle = UIModalPresentationFullScreen;
    std::weak_ptr<UIViewControllerTransitioningDelegate> transitioningDelegate;
    /// While it comes or goes; null otherwise.
    std::shared_ptr<UIViewControllerTransitionCoordinator> transitionCoordinator() const;

    CGSize preferredContentSize() const { return preferredContentSize_; }
    virtual void setPreferredContentSize(CGSize size);
    virtual void preferredContentSizeDidChangeForChild(UIViewController& /*child*/) {}

    // The phone is turned, or the room changes otherwise
    virtual bool shouldAutorotate() const { return true; }
    virtual unsigned supportedInterfaceOrientations() const;
    virtual UIInterfaceOrientation preferredInterfaceOrientationForPresentation() const { return UIInterfaceOrientationPortrait; }
    virtual void viewWillTransitionToSize(CGSize size, UIViewControllerTransitionCoordinator& coordinator);
    virtual void willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation, double /*duration*/) {}
    virtual void didRotateFromInterfaceOrientation(UIInterfaceOrientation) {}

    virtual bool prefersStatusBarHidden() const { return false; }
    virtual UIStatusBarStyle preferredStatusBarStyle() const { return UIStatusBarStyleDefault; }
    virtual std::shared_ptr<UIViewController> childViewControllerForStatusBar() const { return nullptr; }  // whom to ask instead
    void setNeedsStatusBarAppearanceUpdate() { UIScreen::mainScreen().updateStatusBar(); }

    std::shared_ptr<UIResponder> nextResponder() const override;
    std::string restorationIdentifier;
    std::string title() const { return navigationItem_->title; }
    virtual void setTitle(const std::string& title) { navigationItem_->title = title; }
    const std::shared_ptr<UINavigationItem>& navigationItem() const { return navigationItem_; }

private:
    friend class UIView;
    friend class UIScreen;
    using Appearance = void (UIViewController::*)(bool animated);
    UIViewController& outermost() const;
    void tellAppearance(Appearance call, bool animated);
    bool isInTransition() const;
    void viewMoves(bool comes, bool did);  // into its window or out of it
    void runTransition(bool comes, bool animated, Job completion);

    std::shared_ptr<UIView> view_;
    UIViewController* parent_ = nullptr;  // owns the controller; taken back when it goes
    std::vector<std::shared_ptr<UIViewController>> children_;
    std::shared_ptr<UIViewController> presented_;
    UIViewController* presenting_ = nullptr;  // owns the controller; taken back when it goes
    // Of a presented controller
    std::shared_ptr<UIView> container_, covered_;  // where its view lies; where that of the presenting one lay
    std::shared_ptr<UIViewControllerContextTransitioning> transition_;
    bool inTransition_ = false;
    const std::shared_ptr<UINavigationItem> navigationItem_ = make<UINavigationItem>();
    CGSize preferredContentSize_;
};

}  // namespace dulm
