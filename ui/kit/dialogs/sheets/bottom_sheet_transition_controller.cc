/*
 * Slides a bottom sheet in from below and out again over a black view. animateTransition takes the
 * rise when the sheet is the controller being shown, else the fall. Stacked sheets hand one
 * dimming view on through setDimmingView: its reference count tells whether this sheet is its sole
 * user and may fade it, and the remembered lender is where it goes back. The sheet is held weakly
 * and has to be alive while a slide is set up.
 */
#include "ui/kit/dialogs/sheets/bottom_sheet_transition_controller.h"

#include "ui/kit/core/animation_curve.h"
#include "ui/kit/dialogs/sheets/bottom_sheet_controller.h"

namespace dulm {

constexpr double sheetRiseSeconds = 0.225F, sheetFallSeconds = 0.2F, sheetDimmingAlpha = 0.5;

FUEDimmingBackgroundView::FUEDimmingBackgroundView() {
    setBackgroundColor(UIColor::blackColor());
    setAlpha(0);
    autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
}

void FUEDimmingBackgroundView::removeReference() {
    // The count is unsigned: without the test for 0, one call too many would wrap it round to a
    // huge number.
    if (referenceCount_ > 0 && --referenceCount_ == 0) removeFromSuperview();
}

// The dimming

static void putBehindAll(const std::shared_ptr<UIView>& dimming, UIView& container) {
    dimming->setFrame(container.bounds());
    container.insertSubview(dimming, 0);
}

void FUEBottomSheetTransitionController::setDimmingView(std::shared_ptr<FUEDimmingBackgroundView> view) {
    if (view == dimmingView_) return;
    if (const auto old = std::exchange(dimmingView_, std::move(view))) {
        // The view goes back to its lender before the count drops: with users left it then lies
        // behind the sheet below, and with none removeReference takes it away.
        if (const auto lender = std::exchange(lenderOfDimmingView_, {}).lock()) putBehindAll(old, *lender);
        old->removeReference();
    }
    if (dimmingView_) dimmingView_->addReference();
    isInstalled_ = false;
}

void FUEBottomSheetTransitionController::installDimmingViewForView(UIView& container) {
    if (!dimmingView_) setDimmingView(make<FUEDimmingBackgroundView>());
    // Read before putBehindAll moves the view; one just made has no superview and so no lender.
    lenderOfDimmingView_ = dimmingView_->superview();
    putBehindAll(dimmingView_, container);
    // A sole user starts at 0 and fades in. With a count of 2 the black is already up for the
    // sheet below, so it stays at 0.5.
    dimmingView_->setAlpha(shouldChangeDimmingAlpha() ? 0 : sheetDimmingAlpha);
    isInstalled_ = true;
}

void FUEBottomSheetTransitionController::dimAtOnce(UIView& container) {
    // A second installation would record this very container as the lender.
    if (isInstalled_) return;
    installDimmingViewForView(container);
    dimmingView_->setAlpha(sheetDimmingAlpha);
}

// The slide

bool FUEBottomSheetTransitionController::isPresenting(const UIViewControllerContextTransitioning& context) const {
    return context.viewControllerForKey(UITransitionContextToKey) == sheet_.lock();
}

double FUEBottomSheetTransitionController::transitionDuration(UIViewControllerContextTransitioning& context) {
    return isPresenting(context) ? sheetRiseSeconds : sheetFallSeconds;
}

void FUEBottomSheetTransitionController::animateTransition(const UITransitionContext& context) {
    if (isPresenting(*context))
        performPresentationAnimation(context);
    else
        performDismissalAnimation(context);
}

CGAffineTransform FUEBottomSheetTransitionController::offScreenTransformForPresentedView() const {
    const auto sheet = sheet_.lock();
    return CGAffineTransform::translation(0, sheet->contentView()->bounds().height).then(sheet->view()->transform());
}

void FUEBottomSheetTransitionController::performPresentationAnimation(const UITransitionContext& context) {
    const auto view = sheet_.lock()->view();
    const CGAffineTransform savedTransform = view->transform();
    installDimmingViewForView(*context->containerView());
    context->containerView()->addSubview(view);
    // The way down is measured from the content view's height, so layout has to come before the
    // transform.
    view->layoutIfNeeded();
    view->setTransform(offScreenTransformForPresentedView());
    const auto rise = [&] {
        dimmingView_->setAlpha(sheetDimmingAlpha);
        view->setTransform(savedTransform);
    };
    bwl_animateWithDuration(sheetRiseSeconds, BWLAnimationCurveTypeBirreloEaseOut, rise,
                            [context](bool) { context->completeTransition(!context->transitionWasCancelled()); });
}

void FUEBottomSheetTransitionController::performDismissalAnimation(const UITransitionContext& context) {
    const auto view = sheet_.lock()->view();
    // The transform is saved before the fall changes it. The context is kept until
    // completeTransition, the view isn't.
    const auto finish = [context, slid = std::weak_ptr(view), savedTransform = view->transform()](bool) {
        if (const auto view = slid.lock()) view->setTransform(savedTransform);  // for its next presentation
        context->completeTransition(!context->transitionWasCancelled());
    };
    const auto fall = [&] {
        bwl_addKeyframeWithRelativeStartTime(0, 1, BWLAnimationCurveTypeBirreloEaseIn, [&] {
            view->setTransform(offScreenTransformForPresentedView());
            if (shouldChangeDimmingAlpha()) dimmingView_->setAlpha(0);
        });
        bwl_addKeyframeWithRelativeStartTime(0.5, 0.5, BWLAnimationCurveTypeLinear, [&] { view->setAlpha(0); });
    };
    UIView::animateKeyframesWithDuration(sheetFallSeconds, 0, 0, fall, finish);
}

}  // namespace dulm
