#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// What the gateway tells about the user and the phone, but can't ask for itself, since it lies below those who know. The application
/// derives one and installs it before the first event; this one describes a phone on which nobody has ever signed in.
class JEUAnalyticsFacts : public NSObject {
public:
    static std::shared_ptr<JEUAnalyticsFacts> current();
    static void install(std::shared_ptr<JEUAnalyticsFacts> facts);

    // Asked on any thread.
    virtual std::string authenticationDeviceId() { return ""; }

    // Asked on the main thread.
    virtual bool hasCurrentAccount() { return false; }
    virtual bool isOptedInToVey() { return false; }
    virtual bool hasAnyAccount() { return false; }
    virtual int64_t lastKnownAuthorizationStatus() { return 0; }
    virtual bool isLocationReportingEnabled() { return false; }
    virtual bool isRegionMonitoringAvailable() { return false; }

    struct OtherApp {
        std::string name;
        std::string key;           // the launcher's; outside the intents kit, a URL scheme
        uint64_t customDimension;  // 0: none
    };
    virtual std::vector<OtherApp> appsInIntentsKit() { return {}; }
    virtual std::vector<OtherApp> appsNotInIntentsKit() { return {}; }
    virtual bool isAppInstalled(const std::string& /*key*/) { return false; }
};

}  // namespace dulm
