/*
 * Turns a modal view into a sheet that slides up from the lower edge and back down. Actions pass
 * through addAction, which holds the newest one back, and reach the card at the latest in
 * showWithCancelButton, so they have to be added before the sheet is shown. Showing then adds the
 * cancel button, places the card below the screen and animates it up. Dismissal runs the same way
 * backwards and tells the delegate at the end.
 */
#include "ui/kit/dialogs/action_sheet.h"

#include "ui/kit/dialogs/dialog_resources.h"

namespace dulm {

void fue_configureAsActionSheet(FUEDialogView& card) {
    // Of the four margins only the lower one is fixed, so the card keeps to the bottom edge when
    // its parent is resized.
    card.autoresizingMask =
        UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleRightMargin | UIViewAutoresizingFlexibleTopMargin;
    card.setActionLayoutStyle(FUEDialogActionLayoutStyleSheet);
    card.fitDialogToContents = false;
    card.actionButtonsContentHorizontalAlignment = UIControlContentHorizontalAlignmentLeft;
    card.shouldWrapButtonsLabels = true;
    card.minimumActionButtonHeight = 56;
}

void FUEActionSheet::didMake() {
    FUEModalView::didMake();
    configureView();
}

void FUEActionSheet::configureView() {
    fue_configureAsActionSheet(*dialogView());
    shouldDismissOnBackgroundTap = true;
    applyContainerShadowToLayer(*dialogView()->layer());
}

// Buttons

void FUEActionSheet::addAction(FUEModalViewAction action) {
    // Without a margin the position of an action doesn't matter, so nothing is held back. Don't
    // set the margin to 0 while an action is held: later ones would overtake it.
    if (actionButtonsVerticalMargin == 0) return FUEModalView::addAction(std::move(action));
    action.showHorizontalDivider = action.style == FUEDialogActionStyleCancel;
    // With actions A, B and C and a margin of 8, A gets 8 on top and is held. B pushes A on to the
    // card, C pushes B, and C waits for the sheet to be shown. If A stays alone, the flag is still
    // false and showing takes the 8 off again.
    if (auto previous = takeLastAddedAction()) {
        FUEModalView::addAction(std::move(*previous));
        hasPassedAnActionOn_ = true;
    } else {
        action.insets.top += actionButtonsVerticalMargin;
    }
    lastAddedAction_ = std::move(action);
}

std::shared_ptr<UIImage> FUEActionSheet::iconForStyle(FUEDialogActionStyle style) const {
    return style == FUEDialogActionStyleCancel ? dialogCancelIconImage() : dialogDeleteIconImage();
}

std::shared_ptr<UIImage> FUEActionSheet::cancelButtonIconImage() const {
    const auto& color = dialogView()->actionButtonIconColor();
    return dialogView()->colorizeActionButtons && color ? BWLIcon::imageWithType(BWLIconClose, color) : dialogCancelIconImage();
}

// The place

CGRect FUEActionSheet::boundsForContainer() const { return bounds().insetBy({UIScreen::mainScreen().statusBarFrame().height, 0, 0, 0}); }

CGRect FUEActionSheet::frameForOnscreenDialog() const {
    const CGRect room = boundsForContainer();
    // The card gets the height it wants, up to the room below the status bar. With bounds 568 high
    // and a status bar of 20, a card that wants 200 starts at 368, and one that wants 600 is cut
    // to 548 and starts at 20.
    const double height = std::min(dialogView()->sizeThatFits(room.size()).height, room.height);
    return {0, bounds().height - height, room.width, height};
}

CGRect FUEActionSheet::frameForOffscreenDialog() const {
    const CGRect room = boundsForContainer();
    // Goes further down by the shadow's radius, or the shadow would still show at the lower edge.
    return {0, bounds().height + dialogView()->layer()->shadowRadius(), room.width, std::min(dialogView()->frame().height, room.height)};
}

void FUEActionSheet::reposition() { dialogView()->setFrame(frameForOnscreenDialog()); }

// Coming and going

void FUEActionSheet::showWithCancelButton(bool withCancelButton, Job cancelAction) {
    // Without this a second call would add another cancel button.
    if (!isNew()) return;
    if (auto last = takeLastAddedAction()) {
        if (!hasPassedAnActionOn_) last->insets.top -= actionButtonsVerticalMargin;  // an only action needs none
        FUEModalView::addAction(std::move(*last));
    }
    // Goes to the base class directly, so the cancel button is neither held back nor given the
    // margin.
    if (withCancelButton)
        FUEModalView::addAction({.title = dialogCancelString(),
                                 .iconImage = cancelButtonIconImage(),
                                 .style = FUEDialogActionStyleCancel,
                                 .automationIdentifier = FUEDialogViewCancelButtonAutomationIdentifier,
                                 .block = std::move(cancelAction)});
    if (!prepareToShow()) return;
    becomeFirstResponder();
    revealDialog();
    UIAccessibilityPostNotification(UIAccessibilityLayoutChangedNotification, dialogView()->accessibilityElementForVoiceOverPresentation());
}

void FUEActionSheet::showPointingAtView(const std::shared_ptr<UIView>&, CGSize, unsigned) { showWithCancelButton(false); }
void FUEActionSheet::showPointingAtView(const std::shared_ptr<UIView>&, const CGRect&, unsigned) { showWithCancelButton(false); }

void FUEActionSheet::revealDialog() {
    // Without animation, or the card would be seen travelling to its starting place.
    performWithoutAnimation([&] { dialogView()->setFrame(frameForOffscreenDialog()); });
    animateWithDuration(
        showAnimationDuration(), [&] { reposition(); }, weakly(this, [this](bool) { dialogView()->flashScrollIndicators(); }));
}

void FUEActionSheet::dismissWithCancelAction(bool cancel) {
    // Lets only the first dismissal through, so the delegate hears of it once.
    if (!beginDismissal()) return;
    const auto slide = [&] { addKeyframe(0, 1, [&] { dialogView()->setFrame(frameForOffscreenDialog()); }); };
    // The delegate is locked now, so it lives until the sheet has gone and is the one told even if
    // another is set meanwhile.
    dismissWithAnimations(slide, [this, cancel, told = delegate.lock()] {
        if (!told) return;
        told->actionSheetDidDisappear(*this);
        told->actionSheetDidDisappear(*this, cancel);
    });
}

}  // namespace dulm
