#pragma once
#include "accounts/untold_decisions.h"
#include "location_reporting/manager/manager_protocol.h"
#include "platform/base/retry.h"
#include "platform/location/location.h"
#include "platform/system/notification_center.h"

namespace dulm {

class JEULocationReporterProtocol {
public:
    virtual ~JEULocationReporterProtocol() = default;
    virtual void reportLocation(const std::shared_ptr<CLLocation>& fix) = 0;
    virtual void optUserIn() = 0;
};

/// Carries out what users have decided about the reporting and the history of their locations. The location-reporting library may keep a
/// history for the current account while that agrees to both and is opted in to the assistant, else for nobody. And it tells the service of
/// each decision. Where no library is bound, all of this does nothing.
///
/// Lives on the main thread, as long as the program.
class JEUUnifiedLocationReporter : public NSObject, public JEULocationReporterProtocol, public JEUDecisionMessenger {
public:
    using Identity = SSOIdentity::Ref;

    void reportLocation(const std::shared_ptr<CLLocation>&) override {}  // the library collects its own
    void optUserIn() override;                                           // the current one
    void makeCurrentSSOIdentityReportable();                             // if it may be

    void requestReportingStateForSSOIdentity(const Identity& identity, ULRManagerProtocol::StateCompletion completionHandler);

private:
    void didMake() override;
    void makeReportable(const Identity& identity, const Result<Identity>& signedIn);
    void setReportable(const Identity& identity);
    bool canTell(const JEUAccount& account, JEUDecision decision) override;
    void tell(const JEUAccount::Ref& account, const std::vector<JEUDecision>& decisions, ErrorCallback completion) override;
    void serverSettingsDidChange(const NSNotification& notification);
    const std::shared_ptr<ULRManagerProtocol>& unifiedReporter();

    std::shared_ptr<ULRManagerProtocol> unifiedReporter_;  // from its first use
    Identity reportable_;                                  // as the library knows it
    Retry diskRetry_{Retry::disk}, serviceRetry_{Retry::service};
};

}  // namespace dulm
