#pragma once
#include "platform/ui/navigation_item.h"
#include "platform/ui/transition.h"
#include "platform/ui/window.h"

namespace dulm {

class UINavigationController;
class UIPopoverPresentationController;

/// Looks after one screen, or a part of one: makes its view when it is first needed, and is told when it comes and goes.
/// Controllers may hold others for parts of their view, and may show another one over everything.
class UIViewController : public UIResponder, public UIAccessibility {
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
    virtual void viewDidAppear(bool animated);  // see screen_notifications.h
    virtual void viewWillDisappear(bool /*animated*/) {}
    virtual void viewDidDisappear(bool animated);
    virtual void viewWillLayoutSubviews() {}
    virtual void viewDidLayoutSubviews() {}

    /// A container that moves its children's views in its own way tells them with these; what their views do meanwhile tells
    /// them nothing. A second beginning turns the first round.
    void beginAppearanceTransition(bool appearing, bool animated);
    void endAppearanceTransition();
    virtual bool shouldAutomaticallyForwardAppearanceMethods() const { return true; }
    // Why it comes or goes; for the four calls above.
    bool isBeingPresented() const;
    bool isBeingDismissed() const;
    bool isMovingToParentViewController() const { return movingToParent_; }
    bool isMovingFromParentViewController() const { return movingFromParent_; }

    // Controllers for parts of the view. Who adds one puts its view into place and then tells it `didMove…`; before taking it
    // out, it tells it `willMove…` to none.
    std::shared_ptr<UIViewController> parentViewController() const { return backTo(parent_); }
    const std::vector<std::shared_ptr<UIViewController>>& childViewControllers() const { return children_; }
    void addChildViewController(const std::shared_ptr<UIViewController>& child);
    void removeFromParentViewController();
    virtual void willMoveToParentViewController(UIViewController* parent);  // who overrides these two calls them, too
    virtual void didMoveToParentViewController(UIViewController* parent);
    /// From one child to another: the view of the second joins that of the first, which is taken out at the end.
    void transitionFromViewController(const std::shared_ptr<UIViewController>& from, const std::shared_ptr<UIViewController>& to,
                                      double duration, unsigned options, const UIView::Changes& animations,
                                      UIView::Completion completion = {});

    // In a navigation controller
    std::shared_ptr<UINavigationController> navigationController() const;       // the nearest around it
    virtual unsigned edgesForExtendedLayout() const { return extendedEdges_; }  // with the top one, its view lies under a translucent bar
    virtual void setEdgesForExtendedLayout(unsigned edges) { extendedEdges_ = edges; }
    bool extendedLayoutIncludesOpaqueBars = false, wantsFullScreenLayout = false;
    /// Whether its foremost scroll view gets an inset for what the bars cover.
    bool automaticallyAdjustsScrollViewInsets() const;
    bool wantsScrollViewInsetsAdjusted() const { return adjustsInsets_; }  // its own setting, for a container that makes room itself
    void setAutomaticallyAdjustsScrollViewInsets(bool adjusts) { adjustsInsets_ = adjusts; }
    double topLayoutGuideLength() const;  // how much of its view the bars cover

    // Another controller over this one. The completion comes after the transition; what is asked for during one waits its turn.
    virtual void presentViewController(const std::shared_ptr<UIViewController>& controller, bool animated, Job completion = {});
    virtual void dismissViewControllerAnimated(bool animated, Job completion = {});
    std::shared_ptr<UIViewController> presentedViewController() const;   // by this one or the controllers around it
    std::shared_ptr<UIViewController> presentingViewController() const;  // of this one or the controllers around it
    UIModalPresentationStyle modalPresentationStyle() const { return presentationStyle_; }
    virtual void setModalPresentationStyle(UIModalPresentationStyle style) { presentationStyle_ = style; }
    /// Whether it decides on the status bar even where what it covers stays in place. A full screen always does.
    bool modalPresentationCapturesStatusBarAppearance = false;
    std::weak_ptr<UIViewControllerTransitioningDelegate> transitioningDelegate;
    std::shared_ptr<UIPresentationController> presentationController() const { return presenting_ ? presentation_ : nullptr; }
    /// Takes the anchor beforehand; it counts where the controller is shown as a popover, which is never on a narrow screen.
    const std::shared_ptr<UIPopoverPresentationController>& popoverPresentationController();
    /// While it or a controller around it comes, goes or changes its children; null otherwise.
    std::shared_ptr<UIViewControllerTransitionCoordinator> transitionCoordinator() const;

    UITraitCollection traitCollection() const;  // of the screen, or of the panel that it is shown in
    CGSize preferredContentSize() const { return preferredContentSize_; }
    virtual void setPreferredContentSize(CGSize size);
    virtual void preferredContentSizeDidChangeForChild(UIViewController& /*child*/) {}

    // The phone is turned, or the room changes otherwise
    UIInterfaceOrientation interfaceOrientation() const { return UIScreen::mainScreen().orientation(); }
    virtual bool shouldAutorotate() const { return true; }
    virtual unsigned supportedInterfaceOrientations() const;
    virtual UIInterfaceOrientation preferredInterfaceOrientationForPresentation() const { return UIInterfaceOrientationPortrait; }
    virtual void viewWillTransitionToSize(CGSize size, UIViewControllerTransitionCoordinator& coordinator);
    virtual bool shouldAutomaticallyForwardRotationMethods() const { return true; }  // the next three, to its children
    virtual void willRotateToInterfaceOrientation(UIInterfaceOrientation, double /*duration*/) {}
    virtual void willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation, double /*duration*/) {}
    virtual void didRotateFromInterfaceOrientation(UIInterfaceOrientation) {}

    virtual bool prefersStatusBarHidden() const { return false; }
    virtual UIStatusBarStyle preferredStatusBarStyle() const { return UIStatusBarStyleDefault; }
    virtual UIStatusBarAnimation preferredStatusBarUpdateAnimation() const { return UIStatusBarAnimationFade; }  // a wish
    virtual std::shared_ptr<UIViewController> childViewControllerForStatusBarStyle() const { return nullptr; }   // whom to ask instead
    virtual std::shared_ptr<UIViewController> childViewControllerForStatusBarHidden() const { return nullptr; }
    void setNeedsStatusBarAppearanceUpdate() { UIScreen::mainScreen().updateStatusBar(); }

    // A controller with a name keeps its state from one launch to the next; its restoration class makes it anew (restoration.h).
    std::string restorationIdentifier, restorationClass;
    virtual void encodeRestorableStateWithCoder(NSKeyedArchiver& /*coder*/) {}
    virtual void decodeRestorableStateWithCoder(NSKeyedUnarchiver& /*coder*/) {}

    std::shared_ptr<UIResponder> nextResponder() const override;
    std::string title() const { return navigationItem_->title; }
    virtual void setTitle(const std::string& title) { navigationItem_->title = title; }
    const std::shared_ptr<UINavigationItem>& navigationItem() const { return navigationItem_; }
    bool isEditing() const { return editing_; }
    virtual void setEditing(bool editing, bool /*animated*/ = false) { editing_ = editing; }

protected:
    virtual std::shared_ptr<UIPresentationController> makePresentationController();  // as its style says

private:
    friend class UINavigationController;
    friend class UIPresentationController;
    friend class UIView;
    friend class UIWindow;
    //     Gone → Coming → There → Going → Gone, and from Coming to Going and back
    enum Appearance { Gone, Coming, There, Going };
    void willChangeAppearance(bool appears, bool animated);
    void didChangeAppearance(bool appears, bool animated);
    std::vector<std::shared_ptr<UIViewController>> childrenInSight() const;
    bool isInTransition() const;
    void viewMoves(bool comes, bool did);  // into its window or out of it
    UIViewController& outermost() const;
    void dismiss(const std::shared_ptr<UIViewController>& leaving, bool animated, Job completion);
    UIViewController* movingAmongPresented() const;
    UIViewController* inTheWayOfPresenting(UIViewController& controller);
    bool isHeldUp() const;
    void waitFor(UIPresentationController& moving, Job job);
    void tearDownPresented();
    void leavePresenter();

    std::shared_ptr<UIView> view_;
    Appearance appearance_ = Gone;
    std::optional<bool> appearanceIsAnimated_;  // while a transition tells it
    bool transitionBringsIt_ = false;
    UIViewController* parent_ = nullptr;  // owns the controller; taken back when it goes
    std::vector<std::shared_ptr<UIViewController>> children_;
    std::shared_ptr<TransitionRunner> childTransition_;
    bool movingToParent_ = false, movingFromParent_ = false;

    std::shared_ptr<UIViewController> presented_;
    UIViewController* presenting_ = nullptr;                  // owns the controller; taken back when it goes
    std::shared_ptr<UIPresentationController> presentation_;  // the latest in which it was presented
    std::weak_ptr<UIPresentationController> heldUpBy_;        // while it waits to present, or to be presented
    std::shared_ptr<UIPopoverPresentationController> popover_;
    UIModalPresentationStyle presentationStyle_ = UIModalPresentationFullScreen;
    CGSize preferredContentSize_;

    const std::shared_ptr<UINavigationItem> navigationItem_ = make<UINavigationItem>();
    unsigned extendedEdges_ = UIRectEdgeAll;
    bool adjustsInsets_ = true, editing_ = false;
};

}  // namespace dulm
