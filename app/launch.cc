#include "app/launch.h"

#include "accounts/accounts_module.h"
#include "app/accounts.h"
#include "app/analytics.h"
#include "app/application_module.h"
#include "fetcher/config_fetch.h"
#include "fetcher/start.h"
#include "foundation/config/flags.h"
#include "foundation/logging/log_component.h"
#include "foundation/logging/logger.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform_utils/images/resource_loader.h"
#include "ui/kit/core/registration.h"
#include "watch_link/settings/ble_regression.h"
#include "watch_link/settings/oem_customizations.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr Duration configUpdatesAfterLaunch = 5s;  // there is enough else to do at first

static void followNotifications() {
    const auto observer = make<NSObject>();
    Process::current().hold(observer);
    auto on = [&](const char* name, Job handle) {
        NSNotificationCenter::defaultCenter().addObserver(observer.get(), name, nullptr, [handle](auto&) { mainQueue()->perform(handle); });
    };
    on(UIApplicationDidBecomeActiveNotification, BXEiOS10BLERegression::notifyUserIfRequired);
    on("kTessalineImportOEMCustomizationsNotification", [] { bxr_OEMCustomizationsImportPromise(NSUserDefaults::standardUserDefaults()); });
    on("kTessalineClearOEMCustomizationsNotification", [] { bxr_clearOEMCustomizations(NSUserDefaults::standardUserDefaults()); });
}

/// Newer configuration files count only when they are signed: without the key to check that, none is fetched.
static void startConfigUpdates() {
    const auto manifest = make<XNResourceSignatureStoreDescriptor>("manifest.plist");
    if (!NSBundle::mainBundle().pathForResource(manifest->certificateFileName, "")) return;
    const auto network = make<VRNReachability>(std::string(NSURL::fromString(BXRFlags::flags().quembaSearchDefaultDomain()).host()));
    network->start();
    make<XNConfigBackgroundUpdater>(manifest, network, fetchConfigFile)->start();
}

void launchApplication() {
    BVKLogger::setSharedLogger(BVKLogger::BXRLogger());
    BXRLogComponent::loadLogToConsoleChangesFromUserDefaults();
    BXRServiceLocator::sharedInstance().configureWithModules({make<JEUAccountsModule>(), make<JEUApplicationModule>()});
    prepareAnalytics();
    followNotifications();
    registerKitClasses();
    setupSearchBundleLoader(shared<VRNResourceLoaders>());
    UIApplication::sharedApplication().finishLaunching();
    startFetching();
    startAccounts();
    reportLaunch();
    mainQueue()->after(configUpdatesAfterLaunch, startConfigUpdates);
    BXRWearableService::sharedInstance().initializeIfNecessary();
}

}  // namespace dulm
