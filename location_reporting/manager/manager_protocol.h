#pragma once
#include "sso/identity.h"
#include "sso/oauth2/errors.h"

namespace dulm {

class ULRRemoteDevice;

/// What the server has an account's settings to be, whoever has changed them. Posted on the main thread, with the manager as the sender.
inline constexpr const char* ULRManagerServerSettingsDidChangeNotification = "ULRManagerServerSettingsDidChangeNotification";
inline constexpr const char *ULRManagerUserIDKey = "userID", *ULRManagerReportingKey = "reporting", *ULRManagerHistoryKey = "history";

/// What the application needs of the location library's manager, and finds in the service locator. Completions arrive on the thread that
/// asked.
class ULRManagerProtocol {
public:
    using Identity = SSOIdentity::Ref;
    using StateCompletion = std::function<void(int64_t reportingState, int64_t historyState, const NSError& error)>;  // 0: unknown
    using RemoteDevices = std::vector<std::shared_ptr<ULRRemoteDevice>>;  // the account's other ones
    using RemoteDevicesCompletion = std::function<void(const RemoteDevices&, const NSError&)>;
    virtual ~ULRManagerProtocol() = default;

    virtual Result<> setReportableSSOIdentities(const std::vector<Identity>& identities) = 0;  // exactly these
    virtual void onboardingFlowEnableHistoryAndReportingForSSOIdentity(const Identity&, bool userConsented, ErrorCallback completion) = 0;
    virtual void enableLocationHistoryForSSOIdentity(const Identity&, bool userConsented, ErrorCallback completion) = 0;
    virtual void disableLocationHistoryForSSOIdentity(const Identity&, ErrorCallback completion) = 0;
    virtual void enableLocationReportingForSSOIdentity(const Identity&, bool userConsented, ErrorCallback completion) = 0;
    virtual void disableLocationReportingForSSOIdentity(const Identity&, ErrorCallback completion) = 0;
    virtual Result<int32_t> currentDeviceIDForSSOIdentity(const Identity& identity) = 0;
    virtual void requestReportingStateForSSOIdentity(const Identity&, StateCompletion completion) = 0;
    virtual void requestRemoteDeviceInfoForSSOIdentity(const Identity&, RemoteDevicesCompletion completion) = 0;
};

}  // namespace dulm
