#include "app/launch.h"

#include "analytics/gateway/launch_exit_reason.h"
#include "app/analytics_facts.h"
#include "app/application.h"
#include "app/application_delegate.h"
#include "foundation/logging/log_component.h"
#include "platform/storage/keychain.h"
#include "platform/storage/user_defaults.h"
#include "platform/storage/wait_until_read.h"
#include "platform/system/bundle.h"
#include "ui/framework/base/pictures.h"
#include "ui/kit/core/registration.h"
#include "ui/kit/dialogs/alert_view.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm {

/// What a phone's system is told of the program when it is installed.
static void declareProgram() {
    // Applications that this one may ask for: those that carry the location library, which wants all of them; then those that open links,
    // or that the analytics count.
    const auto askable = split(
        "dulmappulr quembaappulr quembamapsulr quembavastel-ulr quembazirpoulr quembadriveulr firsttestappulr secondtestappulr "
        "comquembamaps comquembamaps-x-callback mailto quembacalendar quembacircles quembadrive quembamail quembatranslate quembavastel "
        "quembavastel-x-callback quembavastels quembazirpo strovia",
        " ");
    auto& program = NSBundle::mainBundle();
    program.backgroundModes = {"bluetooth-central", "bluetooth-peripheral", "fetch", "location", "remote-notification"};
    program.declarations = {
        {"CFBundleURLTypes", Array{Dictionary{{"CFBundleURLSchemes", Array{"dulmapp", "dulmappulr"}}}}},
        {"NSLocationAlwaysUsageDescription", "Your watch shows cards for where you are, and Location History keeps where you have been."},
        {"LSApplicationQueriesSchemes", Array(askable.begin(), askable.end())},
    };
}

/// What the libraries need to have been told before anybody uses them.
static void prepareLibraries() {
    BXEAppLaunchExitReasonObserver::load();
    JEUAnalyticsFacts::install(make<ApplicationFacts>());
    registerKitClasses();
    showErrorsInAlertViews();
    setupTessalineBundleLoader([] { return BXRSettingsManager::sharedInstance().currentDeviceIsCircular(); });
}

/// While its settings can't be read, the application would take itself for new: without a watch, and a guest's, whose pages replace the
/// user's.
static void waitForSettings() {
    waitUntilRead([] { return NSUserDefaults::standardUserDefaults().isRead(); });
}

void launchApplication(bool inBackground, Dictionary launchOptions) {
    const Date launchDate = Date::now();
    Keychain::keychain();  // outlives all services, of which some hold cookies that are sealed only at the end
    UIApplication::setSharedApplication(make<BXEApplication>());
    declareProgram();
    waitForSettings();
    BVKLogger::setSharedLogger(BVKLogger::BXRLogger());
    BXRLogComponent::loadLogToConsoleChangesFromUserDefaults();
    prepareLibraries();

    const auto delegate = make<BXEApplicationDelegate>(launchDate);
    Process::current().hold(delegate);
    UIApplication::sharedApplication().setDelegate(delegate);
    UIApplication::sharedApplication().finishLaunching(inBackground, std::move(launchOptions));
}

}  // namespace dulm
