/*
 * Has the watch send a bug report, which opens the feedback form on the phone, then fills the form
 * in and sends it. Success is judged at both ends: the feedback service must have the text with
 * its attachments, and the watch must say that its report was taken.
 */
#include "platform/ui/testing/user.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

constexpr const char* complaint = "My watch is late.";

// The newest report, or an empty value while there is none, so that a caller can go on comparing
// until one comes.
static Value sentBugReport() {
    const Value heard = reportOf("feedback");
    const auto* reports = heard["reports"].getIf<Array>();
    return reports && !reports->empty() ? reports->back() : Value();
}

Seen bugReport() {
    askWatch("bugreport", "send");
    if (const auto form = see("Write your feedback"); !form) return form.error();
    if (const auto writing = tap("Write your feedback"); !writing) return writing.error();
    User().type(complaint);
    if (const auto asked = tap("Preview"); !asked) return asked.error();
    if (const auto preview = see("Cancel"); !preview) return preview.error();
    if (const auto sent = tap("Send"); !sent) return sent.error();

    if (!waitUntil([] { return sentBugReport()["description"] == complaint; })) return wentWrong("the feedback didn't reach the service");
    const Value report = sentBugReport();
    const auto* files = report["files"].getIf<Dictionary>();
    // Exactly two files are expected from the watch, and the log and the screenshot must not be
    // zero.
    if (!files || files->size() != 2 || report["log"].int64() == 0 || report["screenshot"].int64() == 0)
        return wentWrong("the feedback lacks the watch's files, the log or the screenshot");
    if (!waitUntil([] { return askWatch("bugreport")["taken"].int64() > 0; })) return wentWrong("the watch still has its bug report");
    if (const auto atHome = see("Connected"); !atHome) return atHome.error();
    return format("the watch's report opened the form, and arrived with its two files, the log and a screenshot, from %@", report["email"]);
}

}  // namespace dulm::tour
