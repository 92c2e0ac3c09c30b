#pragma once
#include "feedback/screens/older/form_controller.h"
#include "ui/framework/base/view_controller.h"

namespace dulm {

/// Who fills a report with what the application knows; it binds one in the service locator.
class JEUFeedbackReportSource {
public:
    virtual ~JEUFeedbackReportSource() = default;
    virtual std::shared_ptr<FKFeedbackReport> currentFeedbackReport() = 0;
};

/// The feedback form among the settings. Whenever it comes it has a report of its own, with what is so at that moment. Whoever leaves it
/// before sending finds what they have written when they come back. Main thread.
class JEUSettingsFeedbackController : public JEUViewController, public FKFeedbackViewControllerDelegate, public FUENavigationDependency {
public:
    explicit JEUSettingsFeedbackController(const Dictionary& entry);
    void viewDidLoad() override;
    void viewWillAppear(bool animated) override;
    void viewWillDisappear(bool animated) override;
    std::shared_ptr<UIScrollView> navigationPrimaryScrollView() override;
    bool viewControllerDidSendFeedbackReport(UIViewController& preview, FKFeedbackReport& report) override;
    bool viewControllerDidCancelFeedbackReport(FKFeedbackViewController& form) override;

private:
    void didMake() override;
    void showNewForm();
    std::shared_ptr<FKFeedbackViewController> form_;
    bool isOver_ = false;  // sent or left
};

}  // namespace dulm
