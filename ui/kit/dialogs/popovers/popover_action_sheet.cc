/*
 * Shows an action sheet's card in a popover beside a view, or in the middle when there is no view.
 * The show methods store where to point and meet in openViewBasedPopover, which finishes the
 * buttons, enters the modal window and reveals the popover. Placing it reads only the stored
 * values, so it can be repeated when a covering view has gone or the window has changed its size.
 */
#include "ui/kit/dialogs/popovers/popover_action_sheet.h"

#include "ui/kit/core/kit_functions.h"

namespace dulm {

constexpr Duration popoverRestAfterTurning = 100ms;  // for the screen below to lay itself out

void FUEPopoverActionSheet::configureView() {
    FUEDialogView& card = *dialogView();
    card.setActionLayoutStyle(FUEDialogActionLayoutStyleSheet);
    card.actionButtonsContentHorizontalAlignment = UIControlContentHorizontalAlignmentLeft;
    card.shouldWrapButtonsLabels = true;
    popoverView_ = make<FUEPopoverMenuView>(CGRect(), dialogView());
    popoverView_->delegate = weak(this);
    addSubview(popoverView_);
    shouldDismissOnBackgroundTap = true;
}

// Coming

void FUEPopoverActionSheet::showPointingAtView(const std::shared_ptr<UIView>& view, CGSize offset, unsigned directions) {
    offset_ = offset;
    openViewBasedPopover(view, directions);
}

void FUEPopoverActionSheet::showPointingAtView(const std::shared_ptr<UIView>& view, const CGRect& rect, unsigned directions) {
    viewInnerRect_ = rect;
    openViewBasedPopover(view, directions);
}

void FUEPopoverActionSheet::showAnchoredAtView(const std::shared_ptr<UIView>& view, CGSize offset, FUEPopoverAnchorCorner corner) {
    // Set before showing, which places the popover at once. Directions of 0 allow no arrow.
    popoverView_->anchorCorner = corner;
    showPointingAtView(view, offset, 0);
}

void FUEPopoverActionSheet::openViewBasedPopover(const std::shared_ptr<UIView>& view, unsigned directions) {
    // The last button is taken back to get a margin below and lose its divider, then added through
    // the base class, past any override. This comes before prepareToShow, so the card enters the
    // window complete.
    if (auto last = takeLastAddedAction()) {
        last->insets.bottom = actionButtonsVerticalMargin;
        last->showHorizontalDivider = false;
        FUEModalView::addAction(std::move(*last));
    }
    if (!prepareToShow()) return;
    pointingAtView_ = view;
    allowedDirections_ = directions;
    revealDialog();
}

void FUEPopoverActionSheet::placePopover() {
    dialogView()->sizeToFit();
    popoverView_->sizeToFit();
    if (!pointingAtView_)
        return popoverView_->showAtPoint(
            placeOfContents(popoverView_->bounds().size(), bounds(), UIViewContentModeCenter).integral().origin(), 0);
    // An inner rectangle wins over the offset. Both count in the view's own coordinates: bounds of
    // 100 × 40 with an offset of (0, 10) give a target from y 10 to 50, which is then converted to
    // this view's.
    const CGRect target = viewInnerRect_.value_or(pointingAtView_->bounds().movedBy(offset_.width, offset_.height));
    popoverView_->pointAtRect(pointingAtView_->convertRectToView(target, this), allowedDirections_);
}

void FUEPopoverActionSheet::revealDialog() {
    // Placed without animation, so that the popover appears where it belongs instead of sliding
    // there.
    performWithoutAnimation([&] { placePopover(); });
    popoverView_->animateInWithDuration(showAnimationDuration());
}

void FUEPopoverActionSheet::popoverViewDidAppear(FUEPopoverView&) {
    // The animation may end after a dismissal has begun; a leaving card must not draw the screen
    // reader to itself.
    if (!isShown()) return;
    dialogView()->flashScrollIndicators();
    UIAccessibilityPostNotification(UIAccessibilityLayoutChangedNotification, dialogView()->accessibilityElementForVoiceOverPresentation());
}

// Turning

void FUEPopoverActionSheet::willRotateToInterfaceOrientation(UIInterfaceOrientation to, double duration) {
    if (shouldDismissOnRotate) return dismissWithCancelAction(true);
    FUEActionSheet::willRotateToInterfaceOrientation(to, duration);
    // The window calls reposition() when its bounds change, in the middle of the turn; the flag
    // keeps that from showing the popover too early.
    isTurning_ = true;
    popoverView_->setHidden(true);
}

void FUEPopoverActionSheet::didRotateFromInterfaceOrientation(UIInterfaceOrientation from) {
    FUEActionSheet::didRotateFromInterfaceOrientation(from);
    mainQueue()->after(popoverRestAfterTurning, weakly(this, [this] {
                           // Cleared first, or reposition() would return at once.
                           isTurning_ = false;
                           reposition();
                       }));
}

void FUEPopoverActionSheet::reposition() {
    if (isTurning_ || !isShown()) return;
    popoverView_->setHidden(false);
    if (FUEAlternativeDialogAnimationsEnabled())
        placePopover();
    else
        revealDialog();
}

// Going

void FUEPopoverActionSheet::dismissWithCancelAction(bool cancel) {
    // Of several dismissals only the first passes, so the delegate hears of one.
    if (!beginDismissal()) return;
    popoverView_->prepareToAnimateOut();
    // If another modal view remains, animateOut is skipped but the completion still runs, so
    // didAnimateOut must also work straight after prepareToAnimateOut.
    dismissWithAnimations([&] { popoverView_->animateOut(); },
                          [this, cancel] {
                              popoverView_->didAnimateOut();
                              if (const auto told = delegate.lock()) told->popoverActionSheetDidDisappear(*this, cancel);
                          });
}

}  // namespace dulm
