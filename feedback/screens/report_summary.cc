/*
 * Draws from a report the titles and texts that a preview displays, as a list of facts or as
 * single pages. Optional parts that are absent or not included leave no fact, whereas a page is
 * returned in any case, if need be with empty text.
 */
#include "feedback/screens/report_summary.h"

#include "feedback/screens/resources.h"
#include "platform/base/text.h"
#include "platform/text/date_formatter.h"

namespace dulm {

std::vector<ReportFact> factsOfReport(const FKFeedbackReport& report) {
    std::vector<ReportFact> facts;
    const auto add = [&](FeedbackText title, const std::string& text) { facts.push_back({userFeedbackLocalizedStringForId(title), text}); };
    // A missing description and an empty one are treated alike: neither gets a row.
    if (!report.userDescription.value_or("").empty()) add(FeedbackText::descriptionLabel, *report.userDescription);
    add(FeedbackText::applicationVersionLabel, report.bundleVersion());
    add(FeedbackText::deviceModelLabel, report.deviceModel());
    add(FeedbackText::osVersionLabel, report.osVersion());
    // The address appears only if it is not empty and the report includes account information.
    if (!report.userEmail.value_or("").empty() && report.shouldIncludeAccountInformation)
        add(FeedbackText::accountLabel, *report.userEmail);

    NSDateFormatter formatter;
    formatter.setDateStyle(NSDateFormatter::ShortStyle);
    formatter.setTimeStyle(NSDateFormatter::LongStyle);
    // A short date is joined with a long time, which also names the time zone.
    add(FeedbackText::timestampLabel, formatter.stringFromDate(report.timestamp));
    return facts;
}

ReportPage systemLogPage(const FKFeedbackReport& report) {
    return {userFeedbackLocalizedStringForId(FeedbackText::systemLogTitle), report.logContents.value_or("")};
}

ReportPage attachmentPage(const FKFeedbackReport& report, const std::string& key) {
    const auto& attachments = report.productSpecificBinaryData();
    // The text is empty both for an unknown key and for bytes that are not valid UTF-8; the title
    // is the key either way.
    return {key, attachments.contains(key) ? textFromUtf8(attachments.at(key).view()).value_or("") : ""};
}

}  // namespace dulm
