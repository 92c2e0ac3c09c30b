#pragma once
#include "feedback/screens/footer_view.h"
#include "feedback/screens/rows.h"
#include "feedback/uploader.h"
#include "ui/kit/header/moves_header.h"

namespace dulm {

/// What the form and its preview have in common: a report, and a list above a footer. Main thread.
class FBKReportViewController : public MovesFlexibleHeader<BWLCollectionViewController> {
public:
    FBKReportViewController(std::shared_ptr<FKFeedbackReport> report, std::shared_ptr<FKFeedbackReportUploader> uploader)
        : feedbackReport_(std::move(report)), feedbackReportUploader_(std::move(uploader)) {}

    FBKResources feedbackKitResources;
    void viewDidLayoutSubviews() override { footer_->layoutInCollectionViewController(*this); }

protected:
    static constexpr const char* sectionBreak = "";
    void show(std::shared_ptr<BWLCollectionViewModel> rows, std::shared_ptr<FBKDoubleButtonFooterView> footer);  // when the view loads
    template <class Row>
    std::shared_ptr<Row> rowAt(const NSIndexPath& path) const {
        return std::dynamic_pointer_cast<Row>(model()->itemAtIndexPath(path));
    }

    const std::shared_ptr<FKFeedbackReport> feedbackReport_;
    const std::shared_ptr<FKFeedbackReportUploader> feedbackReportUploader_;
    std::shared_ptr<FBKDoubleButtonFooterView> footer_;
};

/// Under a header like that of the screen it comes from, if that has one.
void FBKPushViewController(UIViewController& from, const std::shared_ptr<UIViewController>& controller);

}  // namespace dulm
