#pragma once
#include "location_reporting/manager/manager_protocol.h"
#include "platform/base/retry.h"
#include "platform/location/location.h"

namespace dulm {

class JEULocationReporterProtocol {
public:
    virtual ~JEULocationReporterProtocol() = default;
    virtual void reportLocation(const std::shared_ptr<CLLocation>& fix) = 0;
    virtual void optUserIn() = 0;
};

/// Tells the location-reporting library for whom it may keep a history: the current account while that is opted in to the assistant,
/// else nobody. Where no library is bound, all of this does nothing. Lives on the main thread.
class JEUUnifiedLocationReporter : public NSObject, public JEULocationReporterProtocol {
public:
    using Identity = SSOIdentity::Ref;

    void reportLocation(const std::shared_ptr<CLLocation>&) override {}  // the library collects its own
    void optUserIn() override;

    void makeCurrentSSOIdentityReportable() { performWithSignedInIdentity(nullptr); }
    /// The same; then the block gets the identity that is reportable now, or null.
    void performWithSignedInIdentity(std::function<void(const Identity&)> block);

    // For the settings screens: the user has consented.
    void setLocationHistoryEnabled(bool enabled, const Identity& identity, ErrorCallback completionHandler);
    void setLocationReportingEnabled(bool enabled, const Identity& identity, ErrorCallback completionHandler);
    void requestReportingStateForSSOIdentity(const Identity& identity, ULRManagerProtocol::StateCompletion completionHandler);

private:
    void didMake() override;
    void currentAccountDidChange();
    void veyOptInStateChange();
    Identity makeReportable(const Identity& identity, const Result<Identity>& signedIn);
    bool setReportable(const std::vector<Identity>& identities, const char* complaint);
    const std::shared_ptr<ULRManagerProtocol>& unifiedReporter();

    std::shared_ptr<ULRManagerProtocol> unifiedReporter_;  // from its first use
    Retry retry_{Retry::disk};
};

}  // namespace dulm
