#pragma once
#include "feedback/screens/choices.h"
#include "feedback/screens/older/preview_controller.h"
#include "feedback/screens/older/text_input_row.h"

namespace dulm {

class FKFeedbackViewController;

/// To the last two it answers true when it takes the form off the screen itself.
class FKFeedbackViewControllerDelegate {
public:
    virtual ~FKFeedbackViewControllerDelegate() = default;
    virtual void viewControllerWillPreviewFeedbackReport(FKFeedbackViewController&, FKFeedbackReport&) {}
    virtual bool viewControllerDidSendFeedbackReport(UIViewController& /*preview*/, FKFeedbackReport&) { return false; }
    virtual bool viewControllerDidCancelFeedbackReport(FKFeedbackViewController&) { return false; }
};

/// The feedback form as a card table, to be pushed among other such screens. It sends only by way of its preview. Main thread.
class FKFeedbackViewController : public FKReportViewController, public FKFeedbackPreviewViewControllerDelegate {
public:
    explicit FKFeedbackViewController(std::shared_ptr<FKFeedbackReport> report = make<FKFeedbackReport>(),
                                      std::shared_ptr<FKFeedbackReportUploader> uploader = make<FKFeedbackReportUploader>())
        : FKReportViewController(std::move(report), std::move(uploader)), choices_(*feedbackReport_) {}

    std::weak_ptr<FKFeedbackViewControllerDelegate> delegate;

    // Before the view loads.
    void setProductSpecificOptions(std::vector<FeedbackOption> options) { choices_.setProductSpecificOptions(std::move(options)); }
    std::vector<std::shared_ptr<FKCustomActionContentViewObject>> customActions;
    void setWrittenText(std::string text) { textInput_->text = std::move(text); }

    const std::string& writtenText() const { return textInput_->text; }
    bool dismissSelf();  // false when it has nowhere to go back to
    bool accessibilityPerformEscape() override;

protected:
    void didMake() override;

private:
    TableViewModel::List makeRows() override;
    bool didTapRow(const Object& row);
    void didTapPreviewButton();
    void previewViewControllerDidSendFeedbackReport(UIViewController& preview, FKFeedbackReport& report) override;

    FeedbackChoices choices_;
    const std::shared_ptr<FKTextInputContentViewObject> textInput_ = make<FKTextInputContentViewObject>();
};

}  // namespace dulm
