/*
 * Turns a report into a list of rows and acts on what is tapped there. The rows are built once the
 * view loads: the facts, then the screenshot, the application's data and the system log, the last
 * three only if the report has and includes them. The button trait given to some rows here later
 * decides which of them show an arrow, ripple and open a page. The outcome goes to a weakly held
 * delegate.
 */
#include "feedback/screens/preview_controller.h"

#include "feedback/screens/text_page.h"

namespace dulm {

constexpr double previewDividerInset = 16, paddingBelowScreenshot = 20;

void FBKFeedbackPreviewViewController::viewDidLoad() {
    setTitle(userFeedbackLocalizedStringForId(FeedbackText::previewTitle));
    const auto footer = make<FBKDoubleButtonFooterView>();
    footer->setLeftButtonTitle(userFeedbackLocalizedStringForId(FeedbackText::cancelButton), feedbackKitResources.cancelButtonColorGroup,
                               {this, &FBKFeedbackPreviewViewController::didTapCancelButton});
    footer->setRightButtonTitle(userFeedbackLocalizedStringForId(FeedbackText::sendButton), feedbackKitResources.sendButtonColorGroup,
                                {this, &FBKFeedbackPreviewViewController::didTapSendButton});
    show(createTableViewModel(), footer);
    styleController().setCellDividerStyle(BWLCollectionViewCellDividerStyleLine);
    styleController().setCellDividerInsets({.left = previewDividerInset});
}

// The looks are copied into the row as it is made, so a later change to feedbackKitResources does
// not reach rows that exist already.
template <class Row>
std::shared_ptr<Row> FBKFeedbackPreviewViewController::objectWithTitle(const std::string& title, const std::string& subtitle) const {
    auto row = make<Row>(title, subtitle);
    FBKStyleContentObject(*row, feedbackKitResources.preview);
    return row;
}

std::shared_ptr<BWLCollectionViewModel> FBKFeedbackPreviewViewController::createTableViewModel() {
    const auto text = userFeedbackLocalizedStringForId;
    Rows rows;
    for (const ReportFact& fact : factsOfReport(*feedbackReport_)) rows.emplace_back(objectWithTitle(fact.title, fact.text));
    // Having a screenshot is not enough: the report must also be set to include it, or the preview
    // would show more than is sent.
    if (feedbackReport_->screenshot && feedbackReport_->shouldIncludeScreenshot) {
        const auto screenshot = objectWithTitle<FBKScreenshotContentViewObject>(text(FeedbackText::screenshotLabel));
        screenshot->image = feedbackReport_->screenshot;
        // Only the bottom padding is replaced; the other three sides keep what the styling gave
        // them.
        UIEdgeInsets padding = screenshot->padding();
        padding.bottom = paddingBelowScreenshot;
        screenshot->setPadding(padding);
        rows.emplace_back(screenshot);
    }
    // The section break and its heading go in only when there is data to follow, so no heading
    // stands over an empty section.
    if (const Rows data = contentViewObjectsForApplicationSpecificData(); !data.empty()) {
        rows.insert(rows.end(), {sectionBreak, objectWithTitle(text(FeedbackText::applicationDataLabel))});
        rows.insert(rows.end(), data.begin(), data.end());
    }
    if (feedbackReport_->shouldIncludeSystemData()) {
        // The row is kept in a member because a tap on it is later told from a tap on an
        // attachment by comparing pointers.
        systemLogCellObject_ = objectWithTitle(text(FeedbackText::systemLogLabel));
        systemLogCellObject_->setAccessibilityLabel(text(FeedbackText::systemLogLabel));
        // More than a hint for screen readers: opensPage reads this trait, so without it the row
        // would have no arrow and open nothing.
        setAccessibilityTrait(*systemLogCellObject_, UIAccessibilityTraitButton, true);
        rows.insert(rows.end(), {sectionBreak, systemLogCellObject_});
    }
    return make<BWLCollectionViewModel>(rows, weak(this));
}

FBKFeedbackPreviewViewController::Rows FBKFeedbackPreviewViewController::contentViewObjectsForApplicationSpecificData() const {
    Rows rows;
    // Plain values are shown whole as the row's subtitle. They get no button trait and so open no
    // page.
    for (const auto& [key, value] : feedbackReport_->exportProductSpecificData()) rows.emplace_back(objectWithTitle(key, value));
    for (const auto& [key, bytes] : feedbackReport_->exportProductSpecificBinaryData()) {
        // The title must stay the bare key, since collectionViewDidSelectItem uses it to find the
        // attachment's bytes in the report.
        const auto attachment = objectWithTitle<FBKApplicationSpecificDataObject>(key);
        setAccessibilityTrait(*attachment, UIAccessibilityTraitButton, true);
        rows.emplace_back(attachment);
    }
    return rows;
}

bool FBKFeedbackPreviewViewController::opensPage(const NSIndexPath& path) const {
    const auto row = rowAt<FUETextContentViewObject>(path);
    // The cast gives null for an item of another kind, which then counts as not opening.
    return row && (row->accessibilityTraits() & UIAccessibilityTraitButton);
}

BWLCollectionViewCellAccessoryType FBKFeedbackPreviewViewController::collectionViewAccessoryType(UICollectionView&,
                                                                                                 const NSIndexPath& path) {
    return opensPage(path) ? BWLCollectionViewCellAccessoryDisclosureIndicator : BWLCollectionViewCellAccessoryNone;
}

BWLCollectionViewInkTouchStyle FBKFeedbackPreviewViewController::collectionViewInkTouchStyle(UICollectionView&, const NSIndexPath& path) {
    return opensPage(path) ? BWLCollectionViewInkTouchStyleRipple : BWLCollectionViewInkTouchStyleNone;
}

void FBKFeedbackPreviewViewController::collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) {
    FBKReportViewController::collectionViewDidSelectItem(view, path);
    if (!opensPage(path)) return;
    const auto row = rowAt<FUETextContentViewObject>(path);
    // The row is not null here, as opensPage has checked it. If the log is left out,
    // systemLogCellObject_ is null and matches no row, so the page is that of the attachment named
    // by the title.
    const ReportPage page = row == systemLogCellObject_ ? systemLogPage(*feedbackReport_) : attachmentPage(*feedbackReport_, row->title);
    FBKPushViewController(*this, make<FBKBinaryDataViewController>(page));
}

void FBKFeedbackPreviewViewController::didTapSendButton() {
    // The report is handed to the uploader before the delegate hears of it, and this happens even
    // if the delegate has gone.
    feedbackReportUploader_->uploadFeedbackReport(*feedbackReport_);
    if (const auto form = delegate.lock()) form->previewViewControllerDidSendFeedbackReport(*this, *feedbackReport_);
}

void FBKFeedbackPreviewViewController::didTapCancelButton() {
    // Nothing is uploaded on this path; closing the screen is left to the delegate, and without
    // one the tap has no effect.
    if (const auto form = delegate.lock()) form->previewViewControllerDidCancelFeedback(*this);
}

}  // namespace dulm
