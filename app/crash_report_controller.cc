/*
 * Configures and starts the crash reporter once per process, and allows uploads when a report is
 * found. The check passes from the reporter's own callback to the main thread, where
 * sendCrashReports asks again before it opens the way.
 */
#include "app/crash_report_controller.h"

#include "analytics/gateway/analytics.h"
#include "analytics/gateway/experiments.h"
#include "feedback/crash/controller.h"
#include "feedback/crash/keys.h"

namespace dulm {

constexpr int secondsBetweenCrashUploads = 30;

void JEUCrashReportController::start() {
    std::lock_guard guard(lock_);
    // Later calls return here, so sendCrashReports can call start without configuring the reporter
    // twice.
    if (std::exchange(crashReporterStarted_, true)) return;
    auto& reporter = QuembaShunwickController::sharedInstance();
    reporter.updateConfiguration({{shunwick_keys::product, "Dulm_iOS"}, {shunwick_keys::productDisplay, "Dulm iOS"}});
    reporter.setUploadInterval(secondsBetweenCrashUploads);
    reporter.start(true);
    // Adds the experiment settings to what is uploaded, leaving out those without a value.
    for (const auto& [key, value] : JEUExperimentManager::sharedInstance().configAsDictionary())
        if (!value.isNull()) reporter.addUploadParameter(value.string(), key);
}

void JEUCrashReportController::sendCrashReportsIfNecessary() {
    QuembaShunwickController::sharedInstance().withShunwickRef(weakly(this, [this](ShunwickRef reporter) {
        if (ShunwickGetCrashReportCount(reporter) > 0) mainQueue()->async(weakly(this, [this] { sendCrashReports(); }));
    }));
}

void JEUCrashReportController::sendCrashReports() {
    start();
    QuembaShunwickController::sharedInstance().hasReportToUpload([](bool hasReport) {
        // Analytics hears of a report only if there is one, but uploading is enabled either way.
        if (hasReport) JEUAnalytics::hasShunwickReportToUpload();
        QuembaShunwickController::sharedInstance().setUploadingEnabled(true);
    });
}

}  // namespace dulm
