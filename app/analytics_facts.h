/*
 * Answers the analytics gateway's questions about accounts, location and other applications by
 * asking the managers that know. Nothing is kept here, so an answer holds for the moment of the
 * call. Without an account or an accounts controller the answer is false, not a failure.
 */
#pragma once
#include "accounts/accounts_controller.h"
#include "analytics/gateway/facts.h"
#include "assistant/location/location_manager.h"
#include "foundation/categories/functional.h"
#include "foundation/config/service_locator.h"
#include "ui/framework/links/external_application_launcher.h"

namespace dulm {

/// What analytics wants to know of accounts and location, which lie above it.
class ApplicationFacts : public JEUAnalyticsFacts {
    std::string authenticationDeviceId() override { return JEUAccount::authenticationDeviceId(); }
    bool hasCurrentAccount() override { return JEUAccount::isSignedIn(); }
    bool isOptedInToVey() override {
        const auto account = JEUAccount::currentAccount();
        return account && account->isOptedInToVey();
    }
    // Leaves the decision to the location manager, so no account is looked at here.
    bool isLocationReportingEnabled() override { return JEULocationManager::sharedLocationManager().isLocationReportingEnabled(); }
    bool hasAnyAccount() override {
        const auto controller = serviceInstance<JEUAccountsController>();
        return controller && controller->count() > 0;
    }
    int64_t lastKnownAuthorizationStatus() override { return JEULocationManager::sharedLocationManager().lastKnownAuthorizationStatus(); }
    bool isRegionMonitoringAvailable() override { return CLLocationManager::isMonitoringAvailableForClass(typeid(CLCircularRegion)); }

    using Launcher = JEUExternalApplicationLauncher;
    // Plain OtherApp is the gateway's type, Launcher::OtherApp the launcher's. The braces fill the
    // former by position, so the three values must keep the order of its fields.
    static std::vector<OtherApp> listed(const std::vector<Launcher::OtherApp>& apps) {
        return mapUsingBlock(apps, [](const auto& app) { return OtherApp{app.reportName, app.key, app.customDimension}; });
    }
    std::vector<OtherApp> appsInIntentsKit() override { return listed(Launcher::appsInIntentsKit()); }
    std::vector<OtherApp> appsNotInIntentsKit() override { return listed(Launcher::appsNotInIntentsKit()); }
    bool isAppInstalled(const std::string& key) override { return Launcher::sharedLauncher().isAppInstalled(key); }
};

}  // namespace dulm
