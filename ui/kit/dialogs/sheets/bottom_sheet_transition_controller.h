#pragma once
#include "platform/ui/view_controller.h"

namespace dulm {

class FUEBottomSheetController;

/// The black behind a sheet. Sheets that lie on each other share one; it leaves the screen with the last of them. Main thread.
class FUEDimmingBackgroundView : public UIView {
public:
    FUEDimmingBackgroundView();
    uint64_t referenceCount() const { return referenceCount_; }
    void addReference() { ++referenceCount_; }
    void removeReference();

private:
    uint64_t referenceCount_ = 0;
};

/// Slides a bottom sheet in and out, and looks after the dimming behind it. Main thread.
class FUEBottomSheetTransitionController : public NSObject, public UIViewControllerAnimatedTransitioning {
public:
    explicit FUEBottomSheetTransitionController(std::weak_ptr<FUEBottomSheetController> sheet) : sheet_(std::move(sheet)) {}

    const std::shared_ptr<FUEDimmingBackgroundView>& dimmingView() const { return dimmingView_; }
    void setDimmingView(std::shared_ptr<FUEDimmingBackgroundView> view);
    void dimAtOnce(UIView& containerView);  // for a presentation without animation; after any other it does nothing

    double transitionDuration(UIViewControllerContextTransitioning& context) override;
    void animateTransition(const UITransitionContext& context) override;

private:
    bool isPresenting(const UIViewControllerContextTransitioning& context) const;
    bool shouldChangeDimmingAlpha() const { return dimmingView_ && dimmingView_->referenceCount() == 1; }
    void installDimmingViewForView(UIView& containerView);
    CGAffineTransform offScreenTransformForPresentedView() const;
    void performPresentationAnimation(const UITransitionContext& context);
    void performDismissalAnimation(const UITransitionContext& context);

    const std::weak_ptr<FUEBottomSheetController> sheet_;
    std::shared_ptr<FUEDimmingBackgroundView> dimmingView_;
    std::weak_ptr<UIView> lenderOfDimmingView_;  // the container of the sheet below
    bool isInstalled_ = false;
};

}  // namespace dulm
