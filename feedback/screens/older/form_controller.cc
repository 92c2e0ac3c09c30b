/*
 * Shows the form as a table and takes it off either of two kinds of navigation controller. didMake
 * sets up the title, the Preview button and the tap handlers, and the base class asks for makeRows
 * when the view loads. Taps come back to didTapRow, which changes choices_ or fires an action. The
 * report is written at Preview, and once the preview has sent it the form leaves, unless the
 * delegate has seen to that.
 */
#include "feedback/screens/older/form_controller.h"

#include "platform/ui/navigation/navigation_controller.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

void FKFeedbackViewController::didMake() {
    FKReportViewController::didMake();
    setRespondsToKeyboardEvents(true);
    setTitle(userFeedbackLocalizedStringForId(FeedbackText::formTitle));
    navigationItem()->setRightBarButtonItem(make<UIBarButtonItem>(userFeedbackLocalizedStringForId(FeedbackText::previewButton),
                                                                  UIBarButtonItemStylePlain,
                                                                  UIAction(this, &FKFeedbackViewController::didTapPreviewButton)));
    // One handler serves both row types, and didTapRow tells them apart. It holds the form weakly
    // because actions_ belongs to the form.
    const auto tap = weaklyOr(this, true, [this](const Object& row, const NSIndexPath&) { return didTapRow(row); });
    actions_->attachToClass(typeid(FUECheckboxContentViewObject), {.tap = tap});
    actions_->attachToClass(typeid(FKCustomActionContentViewObject), {.tap = tap});
}

// Runs once the view loads, so actions and options set after that do not appear.
TableViewModel::List FKFeedbackViewController::makeRows() {
    textInput_->placeholder = userFeedbackLocalizedStringForId(FeedbackText::descriptionPlaceholder);
    textInput_->textColor = feedbackKitResources.lightTextColor;
    textInput_->textFont = feedbackKitResources.userDescriptionFont;
    textInput_->textColorWhileEditing = feedbackKitResources.mediumTextColor;

    TableViewModel::List rows{textInput_, sectionBreak};
    for (const auto& checkbox : choices_.makeRows(*feedbackReport_, FUECheckboxPositionTrailing)) rows.emplace_back(checkbox);
    if (!customActions.empty()) rows.emplace_back(sectionBreak);
    rows.insert(rows.end(), customActions.begin(), customActions.end());
    return rows;
}

bool FKFeedbackViewController::didTapRow(const Object& row) {
    if (const auto checkbox = std::dynamic_pointer_cast<FUECheckboxContentViewObject>(row)) choices_.flip(*checkbox, false);
    if (const auto action = std::dynamic_pointer_cast<FKCustomActionContentViewObject>(row)) action->sendActionSoon();
    return true;
}

void FKFeedbackViewController::didTapPreviewButton() {
    view()->endEditing(true);
    // The report must be up to date before the host sees it and before the preview builds its rows
    // from it.
    choices_.writeInto(*feedbackReport_, textInput_->text);
    if (const auto host = delegate.lock()) host->viewControllerWillPreviewFeedbackReport(*this, *feedbackReport_);
    const auto preview = make<FKFeedbackPreviewViewController>(feedbackReport_, feedbackReportUploader_);
    preview->delegate = weak(this);
    preview->feedbackKitResources = feedbackKitResources;
    preview->statusBarStyle = statusBarStyle;
    push(preview);
}

void FKFeedbackViewController::previewViewControllerDidSendFeedbackReport(UIViewController& preview, FKFeedbackReport& report) {
    // With no host, or one that answers false, the form removes itself and the preview along with
    // it.
    if (const auto host = delegate.lock(); !host || !host->viewControllerDidSendFeedbackReport(preview, report)) dismissSelf();
}

bool FKFeedbackViewController::accessibilityPerformEscape() {
    const auto host = delegate.lock();
    return (host && host->viewControllerDidCancelFeedbackReport(*this)) || dismissSelf();
}

bool FKFeedbackViewController::dismissSelf() {
    // Popping can release the last other owner, so this keeps the form alive to the end of the
    // method.
    const auto self = strong(this);
    if (const auto kits = fue_navigationController(*this)) {
        kits->transitionWithBlock([&] {
            // Two steps clear the stack: home, form, preview first becomes home, form, and the
            // next line then removes the form.
            kits->popToViewController(*this, true);
            if (kits->topController() == self) kits->popViewControllerAnimated(true);  // not when it is on its way out already
        });
        return true;
    }
    const auto navigation = navigationController();
    if (!navigation) return false;
    const auto stack = navigation->viewControllers();
    const auto place = std::find(stack.begin(), stack.end(), self);
    // At the root there is no controller before it to go back to, and end() means that the form is
    // not in this stack itself. In both cases nothing is popped.
    if (place == stack.begin() || place == stack.end()) return false;
    navigation->popToViewController(*(place - 1), true);
    return true;
}

}  // namespace dulm
