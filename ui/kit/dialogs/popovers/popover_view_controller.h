#pragma once
#include "platform/ui/gesture_recognizer.h"
#include "ui/kit/dialogs/popovers/popover_view.h"
#include "ui/kit/dialogs/popovers/presentation_animation_shim.h"

namespace dulm {

class FUEPopoverViewController;

class FUEPopoverViewControllerDelegate {
public:
    virtual ~FUEPopoverViewControllerDelegate() = default;
    /// The user has tapped beside it or asked for the way out. It is the delegate who dismisses it.
    virtual void popoverViewControllerDidCancel(FUEPopoverViewController& popover) = 0;
};

/// Shows another controller in a bubble or as a menu, in the size that it prefers, else in that of its view. It is presented like any
/// controller, once it knows where to point. Main thread.
class FUEPopoverViewController : public UIViewController,
                                 public FUEViewControllerAnimatedTransitioning,
                                 public UIGestureRecognizerDelegate {
public:
    explicit FUEPopoverViewController(std::shared_ptr<UIViewController> contentViewController)
        : content_(std::move(contentViewController)) {}
    const std::shared_ptr<UIViewController>& contentViewController() const { return content_; }
    std::weak_ptr<FUEPopoverViewControllerDelegate> delegate;

    std::shared_ptr<UIView> sourceView;  // null: the middle of the screen
    CGRect sourceRect;                   // in it; all 0: the whole view
    unsigned permittedArrowDirections = 0;
    FUEPopoverAnchorCorner menuAnchor = FUEPopoverAnchorCornerNone;  // with one it is a menu, without an arrow
    FUEPopoverView& popoverView() { return static_cast<FUEPopoverView&>(*view()); }

    void loadView() override;
    void viewDidAppear(bool animated) override;
    void viewWillLayoutSubviews() override { updateContentSize(); }
    void viewWillTransitionToSize(CGSize size, UIViewControllerTransitionCoordinator& coordinator) override;
    bool prefersStatusBarHidden() const override { return UIScreen::mainScreen().isStatusBarHidden(); }
    UIStatusBarStyle preferredStatusBarStyle() const override { return UIScreen::mainScreen().statusBarStyle(); }
    bool accessibilityPerformEscape() override;

    std::shared_ptr<FUEPresentationController> presentationControllerForPresentingViewController(UIViewController&) override {
        return nullptr;
    }
    double transitionDuration(UIViewControllerContextTransitioning&) override;
    void animateTransition(const UITransitionContext& context) override;
    bool gestureRecognizerShouldRecognizeSimultaneouslyWith(UIGestureRecognizer&, UIGestureRecognizer&) override { return true; }

protected:
    void didMake() override;

private:
    void installPopoverInView(UIView& container);
    void updateContentSize();
    void positionPopover();
    void handleTap();
    void cancel();

    const std::shared_ptr<UIViewController> content_;
    const std::shared_ptr<UITapGestureRecognizer> tap_ = make<UITapGestureRecognizer>();  // on the container
    std::shared_ptr<FUEPresentationAnimationShim> transitionAnimationShim_;
};

}  // namespace dulm
