#pragma once
#include "feedback/screens/report_summary.h"
#include "feedback/screens/rows.h"
#include "feedback/uploader.h"
#include "ui/kit/table_model/table_view_actions.h"
#include "ui/kit/tables/table_view_controller.h"

namespace dulm {

/// What the older form and its preview have in common: a report, and a card table with actions. Main thread.
class FKReportViewController : public FUETableViewController {
public:
    FKReportViewController(std::shared_ptr<FKFeedbackReport> report, std::shared_ptr<FKFeedbackReportUploader> uploader)
        : feedbackReport_(std::move(report)), feedbackReportUploader_(std::move(uploader)) {}

    FKResources feedbackKitResources;
    void viewDidLoad() override;

protected:
    static constexpr const char* sectionBreak = "";
    virtual TableViewModel::List makeRows() = 0;
    void push(const std::shared_ptr<UIViewController>& controller);

    const std::shared_ptr<FKFeedbackReport> feedbackReport_;
    const std::shared_ptr<FKFeedbackReportUploader> feedbackReportUploader_;
    const std::shared_ptr<TableViewActions> actions_ = make<TableViewActions>();
};

class FKFeedbackPreviewViewControllerDelegate {
public:
    virtual ~FKFeedbackPreviewViewControllerDelegate() = default;
    virtual void previewViewControllerDidSendFeedbackReport(UIViewController& preview, FKFeedbackReport& report) = 0;
};

/// Shows a report as it will be sent; the button that sends it is in the bar.
class FKFeedbackPreviewViewController : public FKReportViewController {
public:
    using FKReportViewController::FKReportViewController;
    std::weak_ptr<FKFeedbackPreviewViewControllerDelegate> delegate;

protected:
    void didMake() override;

private:
    using Row = std::shared_ptr<FUETextContentViewObject>;
    TableViewModel::List makeRows() override;
    std::vector<Row> contentViewObjectsForApplicationSpecificData();
    Row configureTextContentViewObject(Row row) const;
    void letRowOpen(const Row& row, std::function<ReportPage()> page);
    void didTapSendButton();
};

/// Has the picture right below the text.
class FKScreenshotContentView : public FBKScreenshotContentView {
public:
    using FBKScreenshotContentView::FBKScreenshotContentView;

private:
    double gapBelowText(const UIFont&) const override { return 0; }
};

class FKScreenshotContentViewObject : public FUETextContentViewObject {
public:
    using FUETextContentViewObject::FUETextContentViewObject;
    ContentViewClass contentViewClass() const override { return ContentViewClass::of<FKScreenshotContentView>(); }
};

}  // namespace dulm
