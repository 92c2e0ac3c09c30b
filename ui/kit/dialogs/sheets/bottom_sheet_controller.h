#pragma once
#include "ui/kit/dialogs/sheets/bottom_sheet_transition_controller.h"
#include "ui/kit/dialogs/sheets/locking_dialog_container_view.h"

namespace dulm {

class FUEBottomSheetControllerDelegate {
public:
    virtual ~FUEBottomSheetControllerDelegate() = default;
    /// The user has dragged it away, tapped beside it or asked for the way out. It is the delegate who dismisses it.
    virtual void bottomSheetControllerDidCancel(FUEBottomSheetController& sheet) = 0;
};

/// Shows another controller as a sheet that rises from the bottom of the screen; it is presented like any controller. It can be dragged
/// by the content's scroll view: the one that the content names (`FUENavigationDependency`), or its view. Main thread.
class FUEBottomSheetController : public UIViewController,
                                 public UIViewControllerTransitioningDelegate,
                                 public FUELockingDialogContainerViewDelegate {
public:
    explicit FUEBottomSheetController(std::shared_ptr<UIViewController> contentViewController)
        : content_(std::move(contentViewController)) {}

    std::weak_ptr<FUEBottomSheetControllerDelegate> delegate;
    const std::shared_ptr<UIViewController>& contentViewController() const { return content_; }
    const std::shared_ptr<UIView>& contentView() const { return content_->view(); }
    bool usePreferredHeight() const { return usePreferredHeight_; }
    void setUsePreferredHeight(bool use);  // it opens as tall as the content prefers, instead of half the screen

    /// A sheet that is to lie on this one takes it before it is presented, so that the screen gets no darker.
    const std::shared_ptr<FUEDimmingBackgroundView>& dimmingView() const { return transition_->dimmingView(); }
    void setDimmingView(std::shared_ptr<FUEDimmingBackgroundView> view) { transition_->setDimmingView(std::move(view)); }

    void loadView() override;
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewDidAppear(bool animated) override;
    void viewDidDisappear(bool animated) override;
    void willAnimateRotationToInterfaceOrientation(UIInterfaceOrientation, double) override;
    void preferredContentSizeDidChangeForChild(UIViewController& child) override;
    bool prefersStatusBarHidden() const override { return UIScreen::mainScreen().isStatusBarHidden(); }
    UIStatusBarStyle preferredStatusBarStyle() const override { return UIScreen::mainScreen().statusBarStyle(); }
    bool accessibilityPerformEscape() override;

    UITransitionAnimator animationControllerForPresentedController(UIViewController&, UIViewController&, UIViewController&) override {
        return transition_;
    }
    UITransitionAnimator animationControllerForDismissedController(UIViewController&) override { return transition_; }
    void lockingDialogContainerViewDidHide(FUELockingDialogContainerView&) override { cancel(); }

protected:
    void didMake() override;

private:
    std::shared_ptr<UIScrollView> scrollViewOfContent() const;
    void handleTap(UITapGestureRecognizer& tap);
    void cancel();

    const std::shared_ptr<UIViewController> content_;
    std::shared_ptr<FUELockingDialogContainerView> container_;
    std::shared_ptr<FUEBottomSheetTransitionController> transition_;
    bool usePreferredHeight_ = false;
};

}  // namespace dulm
