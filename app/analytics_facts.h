#pragma once
#include "accounts/accounts_controller.h"
#include "analytics/gateway/facts.h"
#include "assistant/location/location_manager.h"
#include "foundation/config/service_locator.h"

namespace dulm {

/// What analytics wants to know of accounts and location, which lie above it.
class ApplicationFacts : public JEUAnalyticsFacts {
    std::string authenticationDeviceId() override { return JEUAccount::authenticationDeviceId(); }
    bool hasCurrentAccount() override { return JEUAccount::isSignedIn(); }
    bool isOptedInToVey() override {
        const auto account = JEUAccount::currentAccount();
        return account && account->isOptedInToVey();
    }
    bool isLocationReportingEnabled() override { return JEULocationManager::sharedLocationManager().isLocationReportingEnabled(); }
    bool hasAnyAccount() override {
        const auto controller = serviceInstance<JEUAccountsController>();
        return controller && controller->count() > 0;
    }
    int64_t lastKnownAuthorizationStatus() override { return JEULocationManager::sharedLocationManager().lastKnownAuthorizationStatus(); }
    bool isRegionMonitoringAvailable() override { return CLLocationManager::isMonitoringAvailableForClass(typeid(CLCircularRegion)); }
};

}  // namespace dulm
