/*
 * Runs the form from first display to dismissal. Its settings are read when viewDidLoad builds the
 * rows and the footer. Text and check marks stay in textInput_ and choices_ until
 * feedbackReportToSend copies them into the report, which the preview and the uploader share.
 * Sending from the form or from the preview ends in didSendFeedbackReport, and cancelling goes
 * through cancelSendFeedback; both let the delegates step in before dismissSelf.
 */
#include "feedback/screens/form_controller.h"

#include "platform/text/strings_table.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/dialogs/alert_view.h"

namespace dulm {

constexpr UIEdgeInsets descriptionPadding{.top = 20, .left = feedbackTextIndent, .bottom = 0, .right = 16};

// The parameter has been moved into the base class by the time choices_ is made, so choices_ reads
// feedbackReport_ instead.
FBKFeedbackViewController::FBKFeedbackViewController(std::shared_ptr<FKFeedbackReport> report,
                                                     std::shared_ptr<FKFeedbackReportUploader> uploader)
    : FBKReportViewController(std::move(report), std::move(uploader)), choices_(*feedbackReport_) {
    setRespondsToKeyboardEvents(true);
}

// What it shows

void FBKFeedbackViewController::viewDidLoad() {
    setTitle(userFeedbackLocalizedStringForId(FeedbackText::formTitle));
    show(createTableViewModel(), newFooter());
}

std::shared_ptr<BWLCollectionViewModel> FBKFeedbackViewController::createTableViewModel() {
    // The form owns the text row, so a strong pointer back would keep both alive for good.
    textInput_->textFieldDelegate = weak(this);
    textInput_->placeholder = userFeedbackLocalizedStringForId(FeedbackText::descriptionPlaceholder);
    textInput_->textFieldFont = feedbackKitResources.userDescriptionFont;
    textInput_->colorGroup = feedbackKitResources.userDescriptionColorGroup;
    textInput_->setPadding(descriptionPadding);

    BWLCollectionViewModel::SectionedArray rows{textInput_, sectionBreak};
    for (const auto& checkbox : choices_.makeRows(*feedbackReport_, FUECheckboxPositionLeading)) {
        FBKStyleContentObject(*checkbox, feedbackKitResources.option, FUECheckboxContentView::checkboxSpriteSheetForChecked(true));
        rows.emplace_back(checkbox);
    }
    // Without custom actions there is no second break, which would open a section with nothing in
    // it.
    if (!customActions.empty()) rows.emplace_back(sectionBreak);
    for (const auto& action : customActions) {
        FBKStyleContentObject(*action, feedbackKitResources.option, action->image);
        rows.emplace_back(action);
    }
    return make<BWLCollectionViewModel>(rows, weak(this));
}

// Makes a fresh bar for each place that needs one: the bottom of the screen and the top of the
// keyboard. Both call the same handlers, but each has buttons of its own, so a change of text has
// to update both.
std::shared_ptr<FBKDoubleButtonFooterView> FBKFeedbackViewController::newFooter() {
    auto footer = make<FBKDoubleButtonFooterView>();
    footer->setLeftButtonTitle(userFeedbackLocalizedStringForId(FeedbackText::previewButton), feedbackKitResources.previewButtonColorGroup,
                               {this, &FBKFeedbackViewController::didTapPreviewButton});
    // Without a title the right button stays hidden, and the report can then be sent by way of the
    // preview.
    if (shouldShowSendButton)
        footer->setRightButtonTitle(userFeedbackLocalizedStringForId(FeedbackText::sendButton), feedbackKitResources.sendButtonColorGroup,
                                    {this, &FBKFeedbackViewController::didTapSendButton});
    updateButtons(*footer);
    return footer;
}

void FBKFeedbackViewController::updateButtons(FBKDoubleButtonFooterView& footer) const {
    // The buttons are off in one case: text is required and there is none yet.
    for (const auto& button : {footer.leftButton, footer.rightButton})
        button->setEnabled(!requireFeedbackText || !textInput_->text.empty());
}

/// Its own, or that of the header that it is wrapped in.
std::optional<size_t> FBKFeedbackViewController::indexInNavigationStack() const {
    // The position counts from the root: in a stack of home, form and preview the form is at 1.
    // Without a navigation controller the loop does not start and the answer is nullopt.
    const auto navigation = navigationController();
    for (size_t index = 0; navigation && index < navigation->viewControllers().size(); ++index) {
        const auto& stacked = navigation->viewControllers()[index];
        if (stacked.get() == this || stacked == parentViewController()) return index;
    }
    return std::nullopt;
}

void FBKFeedbackViewController::viewWillAppear(bool animated) {
    FBKReportViewController::viewWillAppear(animated);
    // The close button is for a form at the root, which has no back button. An empty index also
    // differs from 0 and returns here. A left item that is already there is kept, be it the host's
    // or the one from an earlier appearance.
    if (indexInNavigationStack() != 0 || navigationItem()->leftBarButtonItem()) return;
    const UIAction cancel(this, [this] { userDidRequestCancelSendFeedback(); });
    navigationItem()->setLeftBarButtonItem(BWLIcon::templateBarButtonItemWithType(BWLIconClose, cancel));
}

std::optional<BWLCollectionViewCellDividerStyle> FBKFeedbackViewController::collectionViewCellDividerStyleForSection(UICollectionView&,
                                                                                                                     size_t section) {
    // Section 0 holds the text field alone, because createTableViewModel puts a break right after
    // it.
    return section == 0 ? BWLCollectionViewCellDividerStyleNone : BWLCollectionViewCellDividerStyleLine;
}

BWLCollectionViewCellAccessoryType FBKFeedbackViewController::collectionViewAccessoryType(UICollectionView&, const NSIndexPath& path) {
    return rowAt<FBKCustomActionContentViewObject>(path) ? BWLCollectionViewCellAccessoryDisclosureIndicator
                                                         : BWLCollectionViewCellAccessoryNone;
}

// Filling it in

void FBKFeedbackViewController::collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) {
    FBKReportViewController::collectionViewDidSelectItem(view, path);
    // rowAt gives null for a row of another type, so at most one of these two lines acts, and a
    // tap on the text field does neither.
    if (const auto action = rowAt<FBKCustomActionContentViewObject>(path)) action->sendActionSoon();
    if (const auto checkbox = rowAt<FUECheckboxContentViewObject>(path)) choices_.flip(*checkbox, true);
}

void FBKFeedbackViewController::scrollViewWillBeginDragging(UIScrollView&) {
    // Asking the surrounding view ends editing in whatever field inside it has the keyboard, not
    // just in the form's own.
    if (const auto around = view()->superview()) around->endEditing(true);
}

/// The keyboard covers the screen's own footer, so a second one rides on it.
void FBKFeedbackViewController::textViewDidBeginEditing(UITextView& textView) {
    const auto footer = newFooter();
    // The bar needs a size before it is handed over: the form's width and the fixed height, such
    // as 320 by 52.5.
    footer->setFrame({{}, footer->sizeThatFits(view()->bounds().size())});
    textView.setInputAccessoryView(footer);
}

void FBKFeedbackViewController::textViewDidChange(UITextView& textView) {
    updateButtons(*footer_);
    // The cast gives null when no bar of this kind rides on the keyboard, and then the screen's
    // own footer is the only one to update.
    if (const auto riding = std::dynamic_pointer_cast<FBKDoubleButtonFooterView>(textView.inputAccessoryView())) updateButtons(*riding);
}

// Leaving it

const std::shared_ptr<FKFeedbackReport>& FBKFeedbackViewController::feedbackReportToSend() {
    // Each call writes the current text and choices over the earlier ones, so a user who comes
    // back from the preview and changes something sends the new state. What is returned is the
    // shared report, not a copy.
    choices_.writeInto(*feedbackReport_, textInput_->text);
    return feedbackReport_;
}

void FBKFeedbackViewController::didTapPreviewButton() {
    view()->endEditing(true);
    const auto report = feedbackReportToSend();
    if (const auto host = delegate.lock()) {
        // The host hears of the choices before the preview is made, so that changes it makes to
        // the report are in place by then.
        host->userSelectedOptionsFromViewController(*this, *report);
        host->viewControllerWillPreviewFeedbackReport(*this, *report);
    }
    const auto preview = make<FBKFeedbackPreviewViewController>(report, feedbackReportUploader_);
    preview->delegate = weak(this);
    preview->feedbackKitResources = feedbackKitResources;
    FBKPushViewController(*this, preview);
}

void FBKFeedbackViewController::didTapSendButton() {
    view()->endEditing(true);  // or the footer on the keyboard could send it again while the form slides away
    const auto report = feedbackReportToSend();
    // This has to come before the upload, as it is the host's last chance to change what is sent.
    if (const auto host = delegate.lock()) host->userSelectedOptionsFromViewController(*this, *report);
    feedbackReportUploader_->uploadFeedbackReport(*report);
    // No result of the upload is looked at: the form leaves once the report has been handed over,
    // not once it has arrived.
    didSendFeedbackReport(*this);
}

void FBKFeedbackViewController::didSendFeedbackReport(UIViewController& formOrPreview) {
    if (const auto host = delegate.lock(); host && host->viewControllerDidSendFeedbackReport(formOrPreview, *feedbackReport_)) return;
    // The service is asked only if the host did not answer true. With no service the form goes;
    // with one, it goes only on a yes.
    if (const auto service = serviceDelegate.lock(); !service || service->viewControllerShouldDismissFeedbackFlow(formOrPreview))
        dismissSelf();
}

/// What has been written would be lost, so a wrong key only asks.
bool FBKFeedbackViewController::userDidRequestCancelSendFeedback() {
    // With no text there is nothing to ask about; changed check marks alone do not bring up the
    // question.
    if (textInput_->text.empty()) return cancelSendFeedback();
    // The dialog can outlast the form, so its action holds the form weakly.
    const auto question = FUEAlertView::confirmationDialogWithAction(weakly(this, [this] { cancelSendFeedback(); }),
                                                                     localizedStringForKey("FEEDBACK_DISCARD", "Discard"));
    question->setTitle(localizedStringForKey("FEEDBACK_DISCARD_QUESTION", "Discard what you have written?"));
    question->show();
    // True means that the request has been taken care of, although the form stays until the user
    // confirms.
    return true;
}

bool FBKFeedbackViewController::cancelSendFeedback() {
    if (const auto host = delegate.lock(); host && host->viewControllerDidCancelFeedbackReport(*this)) return true;
    // A refusal by the service also counts as handled, so the caller gets true while the form
    // remains on screen.
    if (const auto service = serviceDelegate.lock(); service && !service->viewControllerShouldDismissFeedbackFlow(*this)) return true;
    return dismissSelf();
}

bool FBKFeedbackViewController::dismissSelf() {
    const auto index = indexInNavigationStack();
    if (!index) return false;
    const auto navigation = navigationController();
    if (*index > 0) {
        // Going to the controller below the form also removes a preview above it: home, form,
        // preview becomes home.
        navigation->popToViewController(navigation->viewControllers()[*index - 1], true);
        return true;
    }
    // At the root there is nothing to pop, so the whole navigation controller is dismissed. If
    // nobody presented it, nothing happens and the answer is false.
    const auto presenter = navigation->presentingViewController();
    if (presenter) presenter->dismissViewControllerAnimated(true);
    return presenter != nullptr;
}

}  // namespace dulm
