/*
 * Ties analytics to the application's launch in two steps. prepareAnalytics() starts watching for
 * the launch's reason and installs the facts before it opens the container. reportLaunch() then
 * logs what can be told at once, leaves the launch and exit reasons to a callback, and puts the
 * conversion pings on the main queue for later.
 */
#include "app/analytics.h"

#include "accounts/accounts_controller.h"
#include "analytics/conversion/automated_usage_tracker.h"
#include "analytics/conversion/search_ads.h"
#include "analytics/gateway/analytics.h"
#include "foundation/config/reachability.h"
#include "foundation/config/service_locator.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/log.h"
#include "platform/location/location_manager.h"
#include "platform/system/application.h"

namespace dulm {

constexpr Duration conversionPingsAfterLaunch = 6s;
// An id and its label belong together. The first pair's id also serves the remarketing ping, so
// the order matters.
constexpr struct {
    const char *id, *label;
} launchConversions[] = {{"3758210643", "tUb5KxPa7nHeYr4WdLz"}, {"482630815", "GhT3nRbk_XeZq8sPwJc"}};

// Keeps nothing itself: each question goes to the accounts or the system when it is asked, so the
// answers follow a change of account.
class ApplicationFacts : public JEUAnalyticsFacts {
    std::string authenticationDeviceId() override { return JEUAccount::authenticationDeviceId(); }
    bool hasCurrentAccount() override { return JEUAccount::isSignedIn(); }
    bool isOptedInToVey() override {
        const auto account = JEUAccount::currentAccount();
        return account && account->isOptedInToVey();
    }
    bool isLocationReportingEnabled() override {
        const auto account = JEUAccount::currentAccount();
        // Reporting counts only together with the opt-in: an account that reports its location but
        // has not opted in gives false, as does a guest.
        return account && account->isOptedInToVey() && account->isLocationReportingEnabled();
    }
    bool hasAnyAccount() override {
        const auto controller = serviceInstance<JEUAccountsController>();
        // A controller that is not bound counts as no accounts.
        return controller && controller->count() > 0;
    }
    int64_t lastKnownAuthorizationStatus() override { return CLLocationManager::authorizationStatus(); }
    bool isRegionMonitoringAvailable() override { return CLLocationManager::isMonitoringAvailableForClass(typeid(CLCircularRegion)); }
};

static void logLaunchAndExitReasons(BXEAppLaunchReason launch, BXEAppExitReason exit) {
    JEUAnalytics::applicationDidStart(launch);
    logError("Application launch reason: %@ #ble", AppLaunchReasonName(launch));
    JEUAnalytics::applicationLastExited(exit, false);  // nobody notes memory warnings yet
    // The "NO" here and the `false` passed above say the same thing and have to change together.
    logError("Application last exit reason: %@ (memory warning: %@) #ble", AppExitReasonName(exit), "NO");
}

static void sendConversionPings() {
    for (const auto& conversion : launchConversions) {
        // Automated reporting for an id is turned off before its conversion is reported by hand.
        ULBAutomatedUsageTracker::disableAutomatedUsageReportingWithConversionID(conversion.id);
        ULBConversionReporter::reportWithConversionID(conversion.id, conversion.label, "0", false);
    }
    ULBRemarketingReporter::reportWithConversionID(launchConversions[0].id, {{"screen_name", "<TLM_iOS_App_Open>"}});
}

void prepareAnalytics() {
    BXEAppLaunchExitReasonObserver::load();
    JEUAnalyticsFacts::install(make<ApplicationFacts>());
    JEUAnalytics::sharedAnalytics().openContainer();
}

void reportLaunch() {
    const auto& preferences = BXRUserPreferences::defaultUserPreferences();
    if (preferences.isFirstLaunchSinceUpgrade()) JEUAnalytics::appUpgradedFrom(preferences.previousVersion());
    if (preferences.isFirstLaunch()) JEUAnalytics::appFirstLaunched();
    if (const auto reachability = serviceInstance<VRNReachability>()) JEUAnalytics::logReachability(*reachability);
    // An application that is still inactive, as is usual during a launch, counts as in the
    // foreground.
    JEUAnalytics::appLaunchedInForeground(UIApplication::sharedApplication().applicationState() != UIApplication::Background);
    JEUAnalytics::logCoreLocationAuthorizationStatus();
    JEUAnalytics::logRegionMonitoringAvailability();
    // The reasons arrive through the callback, so they need not be known by now.
    AddAppLaunchExitReasonCallback(logLaunchAndExitReasons);
    mainQueue()->after(conversionPingsAfterLaunch, sendConversionPings);
}

}  // namespace dulm
