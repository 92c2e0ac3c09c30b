#pragma once
#include "app/screens/settings/feedback_form.h"
#include "feedback/report.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Fills feedback reports with a picture of the screen, the user's address, the logs and what the watch has handed over, and shows the
/// form for them or sends them unasked. Lives on the main thread.
class BXEFeedbackSynchronizer : public NSObject, public JEUFeedbackReportSource {
public:
    static BXEFeedbackSynchronizer& sharedInstance() { return shared<BXEFeedbackSynchronizer>(); }

    /// The watch's files by name. The next report takes them.
    FKFeedbackReport::Attachments wearableDebugDictionary;

    // These open the form over whatever is on the screen. It closes itself.
    void sendFeedback(bool includeLogs = true);
    void sendFeedbackWithScreenshotOnly() { sendFeedback(false); }

    void sendAutomatedFeedbackReport();
    std::shared_ptr<FKFeedbackReport> currentFeedbackReport() override;  // with logs, for a screen that has a form of its own

private:
    std::shared_ptr<FKFeedbackReport> feedbackReportFromWearableDebugDictionary(bool includeLogs);
    static void setLogContents(FKFeedbackReport& report, bool dumpState);
};

}  // namespace dulm
