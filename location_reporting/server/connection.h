#pragma once
#include "api_client/jsonrpc/service.h"
#include "location_reporting/records/identity.h"
#include "location_reporting/records/location.h"
#include "location_reporting/runtime/call.h"
#include "location_reporting/server/remote_device.h"
#include "sso/service.h"

namespace dulm {

class ULRConnection;

/// Who sends analytics what an upload measures, in seconds. Called on the thread that uploads.
class ULRUploadTracker : public virtual ULRErrorTracker {
public:
    virtual void trackLocationDetectionToReportLatency(double sinceTheFix) = 0;
    virtual void trackLocationReportNetworkLatency(double sinceTheRequest) = 0;
};

class ULRConnectionDelegate {
public:
    virtual ~ULRConnectionDelegate() = default;
    /// What the server is to be told of the restriction that governs the account on this phone; none when there is none.
    virtual std::optional<std::string> connectionDeviceRestrictionForIdentity(ULRConnection& connection, const ULRIdentity& identity) = 0;
};

/// Runs PWXQueryUserlocation.
class PWXServiceUserlocation : public PWXService {
public:
    explicit PWXServiceUserlocation(bool staging = false);
};

/// The location library's only door to the server: an account's settings, its other devices, and the upload. Signs each call for its
/// account. May be used on any thread that turns its loop; every handler is called there, once and later. Errors have been logged and
/// tracked.
class ULRConnection : public NSObject {
public:
    using Identity = std::shared_ptr<ULRIdentity>;
    using Settings = std::shared_ptr<ULRWexdalSettings>;
    using RemoteDevices = std::vector<std::shared_ptr<ULRWexdalRemoteDeviceInfo>>;
    using SettingsHandler = std::function<void(const Settings&, const NSError&)>;
    using RemoteDeviceHandler = std::function<void(const Settings&, const RemoteDevices&, const NSError&)>;

    struct Setup {
        std::shared_ptr<ULRBackgroundObserver> backgroundObserver;
        std::shared_ptr<SSOService> ssoService;
        std::shared_ptr<ULRUploadTracker> analyticsManager;
    };
    /// Null when anything is missing. The delegate is held weakly.
    static std::shared_ptr<ULRConnection> create(const std::shared_ptr<ULRConnectionDelegate>& delegate, Setup setup);
    static bool networkAvailable();  // also when nobody can tell
    static Scopes scopes();

    bool useStagingServer();
    void setUseStagingServer(bool staging);  // where the makers of the service try things out

    void requestServerSettingsForIdentity(const Identity& identity, SettingsHandler handler);
    void enableReportsForIdentity(const Identity& identity, SettingsHandler handler) { change(identity, true, {}, std::move(handler)); }
    void disableReportsForIdentity(const Identity& identity, SettingsHandler handler) { change(identity, false, {}, std::move(handler)); }
    void enableHistoryForIdentity(const Identity& identity, SettingsHandler handler) { change(identity, {}, true, std::move(handler)); }
    void disableHistoryForIdentity(const Identity& identity, SettingsHandler handler) { change(identity, {}, false, std::move(handler)); }
    void enableHistoryAndReportingForIdentity(const Identity& identity, SettingsHandler handler) {
        change(identity, true, true, std::move(handler));
    }

    /// All of the account's but this one.
    void requestRemoteDeviceInfoForIdentity(const Identity& identity, RemoteDeviceHandler handler);
    void enableReportsForRemoteDevice(bool enabled, const ULRRemoteDevice& device, const Identity& identity, RemoteDeviceHandler handler);

    /// The settings are null when the server sends none. `late` gets what the server says after the handler was told that time ran out.
    void reportLocations(const ULRLocations& locations, const Identity& identity, SettingsHandler handler, SettingsHandler late = {});

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRConnection(std::weak_ptr<ULRConnectionDelegate> delegate, Setup setup) : delegate_(std::move(delegate)), setup_(std::move(setup)) {}

    using Query = std::shared_ptr<PWXQueryUserlocation>;
    using Reply = std::shared_ptr<PWXObject>;
    using QueryCall = std::shared_ptr<ULRCall<Reply>>;
    using SettingsCall = std::shared_ptr<ULRCall<Settings>>;
    using RemoteDeviceCall = std::shared_ptr<ULRCall<Settings, RemoteDevices>>;

    void change(const Identity& identity, std::optional<bool> reporting, std::optional<bool> history, SettingsHandler handler);
    void populateBaseQueryFields(PWXQueryUserlocation& query, const ULRIdentity& identity);
    void executeUserLocationQuery(const Query& query, const Identity& identity,
                                  const std::function<void(const Reply&, const NSError&)>& handler);
    void signIn(const Query& query, const Identity& identity, const QueryCall& call);
    std::shared_ptr<PWXServiceUserlocation> authorizedService(const ULRIdentity& identity);
    std::shared_ptr<PWXServiceUserlocation> authorizedService(const ULRIdentity& identity,
                                                              const std::shared_ptr<SSOAuthorization>& authorization);

    Settings settingsFrom(const std::shared_ptr<PWXUserlocationApiSettings>& reply) const;
    void answerWithSettings(const SettingsCall& call, const ULRIdentity& identity, int code, const Reply& reply, const NSError& error);
    void answerWithDevices(const RemoteDeviceCall& call, const ULRIdentity& identity,
                           const std::shared_ptr<PWXUserlocationApiUserSettings>& reply, const NSError& error);

    /// The class's name and the account's ID go into the text.
    NSError report(int code, const char* text, const ULRIdentity& identity, const NSError& underlying = {},
                   const char* function = __builtin_FUNCTION(), int line = __builtin_LINE()) const;
    template <class... Results>
    std::shared_ptr<ULRCall<Results...>> begin(const ULRIdentity& identity, const char* expired, const char* refused,
                                               typename ULRCall<Results...>::Callback handler,
                                               typename ULRCall<Results...>::Callback late = {},
                                               const char* function = __builtin_FUNCTION(), int line = __builtin_LINE()) const;

    const std::weak_ptr<ULRConnectionDelegate> delegate_;
    const Setup setup_;
    Lock lock_;  // only the sign-in library's come after it
    std::map<std::string, std::shared_ptr<PWXServiceUserlocation>> servicesByCacheIdentifier_;
    bool useStagingServer_ = false;
};

}  // namespace dulm
