#pragma once
#include "app/screens/settings/feedback_form.h"
#include "feedback/screens/form_controller.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Fills feedback reports with a picture of the screen, the user's address, the logs and what the watch has handed over, and shows the
/// form for them or sends them unasked. Lives on the main thread.
class BXEFeedbackSynchronizer : public NSObject, public JEUFeedbackReportSource {
public:
    static BXEFeedbackSynchronizer& sharedInstance() { return shared<BXEFeedbackSynchronizer>(); }

    /// Opens the form over whatever is on the screen; it closes itself. Null without a screen. The watch's files are given by name.
    std::shared_ptr<FBKFeedbackViewController> sendFeedback(const FKFeedbackReport::Attachments& wearableFiles, bool includeLogs);

    void sendAutomatedFeedbackReport();
    std::shared_ptr<FKFeedbackReport> currentFeedbackReport() override;  // with logs, for a screen that has a form of its own

private:
    void didMake() override;
    static std::shared_ptr<FKFeedbackReport> newReport();
    static void setLogContents(FKFeedbackReport& report);
};

}  // namespace dulm
