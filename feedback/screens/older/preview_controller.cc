/*
 * Gives the older report screens their common base and builds the preview on it. The base turns a
 * subclass's makeRows into the table's model and pushes further screens. The preview reads the
 * shared report when its view loads, so the form has to write the user's choices into it
 * beforehand. Rows with more to show open a page through actions_, and Send passes the report to
 * the uploader and then tells the form.
 */
#include "feedback/screens/older/preview_controller.h"

#include "feedback/screens/text_page.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/second_tap.h"
#include "ui/kit/state_navigation/navigation_controller.h"

namespace dulm {

void FKReportViewController::viewDidLoad() {
    // makeRows is virtual and needs the finished subclass, so it is called here and not in a
    // constructor.
    setModel(make<FUETableViewModel>(makeRows()));
    FUETableViewController::viewDidLoad();
    // Set after the base class's viewDidLoad, so that a delegate assigned there could not replace
    // it and cut actions_ off from taps.
    tableView()->setDelegate(actions_->forwardingTo(weak(this)));
}

void FKReportViewController::push(const std::shared_ptr<UIViewController>& controller) {
    // The kit's own navigation controller comes first, the platform's second. With neither,
    // nothing is pushed.
    if (const auto kits = fue_navigationController(*this)) return kits->pushViewController(controller, true);
    if (const auto platforms = navigationController()) platforms->pushViewController(controller, true);
}

void FKFeedbackPreviewViewController::didMake() {
    FKReportViewController::didMake();
    setTitle(userFeedbackLocalizedStringForId(FeedbackText::previewTitle));
    const auto send = make<UIBarButtonItem>(userFeedbackLocalizedStringForId(FeedbackText::sendButton), UIBarButtonItemStylePlain,
                                            UIAction(this, &FKFeedbackPreviewViewController::didTapSendButton));
    send->setIsAccessibilityElement(true);
    navigationItem()->setRightBarButtonItem(send);
}

FKFeedbackPreviewViewController::Row FKFeedbackPreviewViewController::configureTextContentViewObject(Row row) const {
    row->textColor = feedbackKitResources.mediumTextColor;
    row->textFont = feedbackKitResources.previewTextFont;
    row->detailTextColor = feedbackKitResources.lightTextColor;
    row->detailTextFont = feedbackKitResources.previewDetailTextFont;
    row->numberOfTextLines = row->numberOfDetailTextLines = 0;
    return row;
}

TableViewModel::List FKFeedbackPreviewViewController::makeRows() {
    const auto text = userFeedbackLocalizedStringForId;
    TableViewModel::List rows;
    const auto add = [&](const Row& row) { rows.emplace_back(configureTextContentViewObject(row)); };
    for (const ReportFact& fact : factsOfReport(*feedbackReport_)) add(make<FUETextContentViewObject>(fact.title, fact.text));
    // Both tests count: there may be an image that the user has unchecked, or a wish to include
    // one where there is none.
    if (feedbackReport_->screenshot && feedbackReport_->shouldIncludeScreenshot)
        add(make<FKScreenshotContentViewObject>(text(FeedbackText::screenshotLabel), "", feedbackReport_->screenshot));
    // Without application data, its break and its label are left out too.
    if (const auto data = contentViewObjectsForApplicationSpecificData(); !data.empty()) {
        rows.emplace_back(sectionBreak);
        add(make<FUETextContentViewObject>(text(FeedbackText::applicationDataLabel)));
        // These rows are already styled. Passing them through add would turn their light text
        // colour back to the medium one.
        rows.insert(rows.end(), data.begin(), data.end());
    }
    if (feedbackReport_->shouldIncludeSystemData()) {
        const auto log = make<FUETextContentViewObject>(text(FeedbackText::systemLogLabel), "", nullptr, UIAccessibilityTraitButton);
        // The handler shares ownership of the report and builds the page at the tap, not while the
        // rows are made.
        letRowOpen(log, [report = feedbackReport_] { return systemLogPage(*report); });
        rows.emplace_back(sectionBreak);
        add(log);
    }
    return rows;
}

std::vector<FKFeedbackPreviewViewController::Row> FKFeedbackPreviewViewController::contentViewObjectsForApplicationSpecificData() {
    std::vector<Row> rows;
    for (const auto& [key, value] : feedbackReport_->exportProductSpecificData())
        rows.push_back(make<FUETextContentViewObject>(key, value));
    for (const auto& attachment : feedbackReport_->exportProductSpecificBinaryData()) {
        rows.push_back(make<FUETextContentViewObject>(attachment.first));
        // The action is tied to the row object and not to its position, so the sort below cannot
        // mix up the pages. The key is copied because the loop variable is gone by the time of the
        // tap.
        letRowOpen(rows.back(), [report = feedbackReport_, key = attachment.first] { return attachmentPage(*report, key); });
    }
    // The common styling sets the medium colour, so the light one has to be assigned after it.
    for (const Row& row : rows) configureTextContentViewObject(row)->textColor = feedbackKitResources.lightTextColor;
    // Values were added before attachments, and a stable sort keeps that order for equal titles:
    // values b and a with an attachment a give value a, attachment a, value b.
    std::stable_sort(rows.begin(), rows.end(), [](const Row& a, const Row& b) { return a->title < b->title; });
    return rows;
}

void FKFeedbackPreviewViewController::letRowOpen(const Row& row, std::function<ReportPage()> page) {
    // The controller holds actions_, so a strong hold on the controller here would be a cycle.
    // Each tap calls page again and pushes a new screen.
    actions_->attachNavigationAction(row, weaklyOr(this, true, [this, page = std::move(page)](const auto&, const auto&) {
                                         const auto controller = make<FKBinaryDataViewController>(page());
                                         controller->statusBarStyle = statusBarStyle;
                                         push(controller);
                                         return true;
                                     }));
}

void FKFeedbackPreviewViewController::didTapSendButton() {
    // This comes before the upload because every run of this method uploads the report once more.
    ignoreSecondTap();
    feedbackReportUploader_->uploadFeedbackReport(*feedbackReport_);
    // The form decides how both screens leave. If it is already gone, the report has still been
    // handed over, but nothing here closes the preview.
    if (const auto form = delegate.lock()) form->previewViewControllerDidSendFeedbackReport(*this, *feedbackReport_);
}

}  // namespace dulm
