/*
 * Lists the work that follows a launch: logs, usage and crash reports, location and configuration
 * updates. A constant table gives each piece its name, thread, delay and function, and
 * allStartupOperations wraps them in operations for its caller to run. The functions take no
 * arguments, so they get what they need from shared instances, constants and the bundle.
 */
#include "app/startup_operations.h"

#include "analytics/conversion/automated_usage_tracker.h"
#include "analytics/conversion/search_ads.h"
#include "analytics/gateway/analytics.h"
#include "app/application_delegate.h"
#include "app/crash_report_controller.h"
#include "assistant/location/location_manager.h"
#include "fetcher/config_fetch.h"
#include "foundation/categories/delayed_block.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform/system/bundle.h"
#include "voice/search/promotion_tracking.h"

namespace dulm {

// The order matters: reportRixpo takes the id of the first pair for the remarketing report as
// well.
constexpr struct {
    const char *id, *label;
} launchConversions[] = {{"3758210643", "tUb5KxPa7nHeYr4WdLz"}, {"482630815", "GhT3nRbk_XeZq8sPwJc"}};

static void logAppLaunchAndLastExitReason() {
    AddAppLaunchExitReasonCallback([](BXEAppLaunchReason launch, BXEAppExitReason exit) {
        // The reasons arrive by callback, so the delegate is looked up only then. If there is
        // none, the exit is reported as one without a memory warning.
        const auto delegate = BXEApplicationDelegate::applicationDelegate();
        const bool hadWarning = delegate && delegate->lastExitHadUrgentMemoryWarning();
        JEUAnalytics::applicationDidStart(launch);
        logError("Application launch reason: %@ #ble", AppLaunchReasonName(launch));
        JEUAnalytics::applicationLastExited(exit, hadWarning);
        logError("Application last exit reason: %@ (memory warning: %@) #ble", AppExitReasonName(exit), hadWarning ? "YES" : "NO");
    });
}

static void truncateLogs() {
    for (const auto& [level, size] : BXEApplicationDelegate::maximumLogSizes())
        BVKLogger::sharedBXELogger()->truncateLogForMinimumLevel(level, size);
}

// Called for its effect alone; the manager that it returns is dropped. The table gives this a
// delay of 0 seconds and makeCurrentSSOReportableToULR, which uses the same manager, one of 10.
static void startLocationManager() { JEULocationManager::sharedLocationManager(); }

static void reportRixpo() {
    for (const auto& conversion : launchConversions) {
        // For each id the automated reporting is switched off before its conversion is reported
        // explicitly.
        ULBAutomatedUsageTracker::disableAutomatedUsageReportingWithConversionID(conversion.id);
        ULBConversionReporter::reportWithConversionID(conversion.id, conversion.label, "0", false);
    }
    ULBRemarketingReporter::reportWithConversionID(launchConversions[0].id, {{"screen_name", "<TLM_iOS_App_Open>"}});
}

static void initializeWQT() { make<JEUWQT>()->update(); }

static void sendCrashReports() { JEUCrashReportController::sharedInstance().sendCrashReportsIfNecessary(); }

/// Newer configuration files count only when they are signed: without the key to check that, none is fetched.
static void configureResourceUpdating() {
    const auto manifest = make<XNResourceSignatureStoreDescriptor>("manifest.plist");
    manifest->certificateFileName = "Dulm.der";
    // This check precedes the updater, so without the certificate in the bundle neither the
    // updater nor the reachability service is asked for.
    if (!NSBundle::mainBundle().pathForResource(manifest->certificateFileName, "")) return;
    make<XNConfigBackgroundUpdater>(manifest, serviceInstance<VRNReachability>(), fetchConfigFile)->start();
}

static void makeCurrentSSOReportableToULR() {
    JEULocationManager::sharedLocationManager().locationReporter->makeCurrentSSOIdentityReportable();
}

// The rows aren't sorted by time: truncateLogs stands second with a delay of 7 seconds,
// sendCrashReports sixth with none. The longest delay is 10 seconds, and a longer one would break
// what the header says of the first ten seconds. A function that must run on the main thread needs
// true here, as nothing else in the table says so.
constexpr struct {
    const char* name;
    bool requiresMainThread;
    Duration delay;
    void (*work)();
} startupOperations[] = {
    {"kLogAppLaunchAndLastExitOperationName", false, 0s, logAppLaunchAndLastExitReason},
    {"kTruncateLogsOperationName", false, 7s, truncateLogs},
    {"kStartLocationManagerOperationName", true, 0s, startLocationManager},
    {"kReportRixpoOperationName", true, 6s, reportRixpo},
    {"kInitializeWQTOperationName", false, 6s, initializeWQT},
    {"kSendCrashReportsOperationName", false, 0s, sendCrashReports},
    {"kConfigureResourceUpdateOperationName", true, 5s, configureResourceUpdating},
    {"kMakeCurrentSSOReportableToULR", true, 10s, makeCurrentSSOReportableToULR},
};

std::vector<JEUBackgroundOperationsManager::Operation> JEUStartupOperations::allStartupOperations() {
    std::vector<JEUBackgroundOperationsManager::Operation> all;
    for (const auto& entry : startupOperations) {
        // The reference is to the operation itself and not to its slot in the vector, so growth of
        // the vector wouldn't invalidate it.
        NSOperation& operation = *all.emplace_back(make<JEUSerialBlockOperation>(entry.work));
        operation.jeu_name = entry.name;
        operation.jeu_requiresMainThread = entry.requiresMainThread;
        operation.jeu_delayTime = seconds(entry.delay);
    }
    return all;
}

}  // namespace dulm
