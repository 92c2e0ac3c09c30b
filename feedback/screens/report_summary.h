#pragma once
#include "feedback/report.h"

namespace dulm {

// What the previews of both generations say of a report: no more than will be sent.

struct ReportFact {
    std::string title, text;
};
std::vector<ReportFact> factsOfReport(const FKFeedbackReport& report);  // from the description to the time

struct ReportPage {
    std::string title, text;
};
ReportPage systemLogPage(const FKFeedbackReport& report);
ReportPage attachmentPage(const FKFeedbackReport& report, const std::string& key);  // empty unless the attachment is a text

}  // namespace dulm
