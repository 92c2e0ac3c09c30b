#pragma once
#include "api_client/jsonrpc/service.h"
#include "location_reporting/records/identity.h"
#include "location_reporting/records/location.h"
#include "location_reporting/runtime/call.h"
#include "location_reporting/server/remote_device.h"
#include "sso/service.h"

namespace dulm {

class ULRConnection;
class PWXServiceUserlocation;

/// Who sends analytics what an upload measures, in seconds. Called on the thread that uploads.
class ULRUploadTracker : public virtual ULRErrorTracker {
public:
    virtual void trackLocationDetectionToReportLatency(double sinceTheFix) = 0;
    virtual void trackLocationReportNetworkLatency(double sinceTheRequest) = 0;
};

/// Something that the server has been asked. Its handler is called once, later, on the thread that asked: with the reply, with the error,
/// or with the news that it has been cancelled. May be used on any thread.
class ULRRequest : public NSObject {
public:
    using Reply = std::shared_ptr<PWXObject>;
    using Handler = std::function<void(const Reply&, const NSError&)>;
    explicit ULRRequest(Handler handler) : handler_(std::move(handler)) {}

    void cancel();  // nothing is sent for it any more, neither for the first time nor once again
    bool isOver() const;

private:
    friend class ULRConnection;
    void send(PWXServiceUserlocation& service, const std::shared_ptr<PWXQuery>& query);
    void answer(const Reply& reply, const NSError& error);

    const std::shared_ptr<ULRThread> thread_ = ULRThread::currentThread();
    mutable Lock lock_;  // a leaf
    Handler handler_;    // null when it is over
    std::weak_ptr<PWXServiceTicket> ticket_;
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
/// tracked. What is answered can be cancelled; it is null when there was no time to begin.
class ULRConnection : public NSObject {
public:
    using Identity = std::shared_ptr<ULRIdentity>;
    using Settings = std::shared_ptr<ULRWexdalSettings>;
    using RemoteDevices = std::vector<std::shared_ptr<ULRWexdalRemoteDeviceInfo>>;
    using RequestRef = std::shared_ptr<ULRRequest>;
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
    /// Switches the reporting of this phone off, and if so the account's history, for an account that has left: nothing of it is kept here.
    static void switchOff(int32_t deviceID, bool alsoHistory, const std::shared_ptr<BVKFetcherAuthorizationProtocol>& signer,
                          ErrorCallback answered);

    bool useStagingServer();
    void setUseStagingServer(bool staging);  // where the makers of the service try things out

    RequestRef requestServerSettingsForIdentity(const Identity& identity, SettingsHandler handler);
    RequestRef enableReportsForIdentity(const Identity& identity, SettingsHandler handler) {
        return change(identity, true, {}, std::move(handler));
    }
    RequestRef disableReportsForIdentity(const Identity& identity, SettingsHandler handler) {
        return change(identity, false, {}, std::move(handler));
    }
    RequestRef enableHistoryForIdentity(const Identity& identity, SettingsHandler handler) {
        return change(identity, {}, true, std::move(handler));
    }
    RequestRef disableHistoryForIdentity(const Identity& identity, SettingsHandler handler) {
        return change(identity, {}, false, std::move(handler));
    }
    RequestRef enableHistoryAndReportingForIdentity(const Identity& identity, SettingsHandler handler) {
        return change(identity, true, true, std::move(handler));
    }

    /// All of the account's but this one.
    void requestRemoteDeviceInfoForIdentity(const Identity& identity, RemoteDeviceHandler handler);
    void enableReportsForRemoteDevice(bool enabled, const ULRRemoteDevice& device, const Identity& identity, RemoteDeviceHandler handler);

    /// One try, on behalf of a call whose time it takes. By the ID the server knows a batch again that it has already had. The settings are
    /// null when it sends none.
    RequestRef reportLocations(const ULRLocations& locations, const std::string& batchID, const Identity& identity,
                               const std::shared_ptr<ULRTimedWork>& call, SettingsHandler handler);

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRConnection(std::weak_ptr<ULRConnectionDelegate> delegate, Setup setup) : delegate_(std::move(delegate)), setup_(std::move(setup)) {}

    using Query = std::shared_ptr<PWXQueryUserlocation>;
    using Reply = ULRRequest::Reply;
    using Work = std::shared_ptr<ULRTimedWork>;
    using SettingsCall = std::shared_ptr<ULRCall<Settings>>;
    using RemoteDeviceCall = std::shared_ptr<ULRCall<Settings, RemoteDevices>>;

    /// What is collected goes its own way, or what the user decides would have to wait for it.
    enum class Way { Decisions, Uploads };

    RequestRef change(const Identity& identity, std::optional<bool> reporting, std::optional<bool> history, SettingsHandler handler);
    static Query queryForChange(int32_t deviceID, std::optional<bool> reporting, std::optional<bool> history);
    static void populateBaseQueryFields(PWXQueryUserlocation& query, const std::shared_ptr<ULRCountry>& legalCountry);
    RequestRef executeUserLocationQuery(const Query& query, const Identity& identity, const Work& call, ULRRequest::Handler handler,
                                        Way way = Way::Decisions);
    void signIn(const Identity& identity, const Work& call, const RequestRef& request,
                const std::function<void(const std::shared_ptr<SSOAuthorization>&)>& signedIn);
    std::shared_ptr<PWXServiceUserlocation> authorizedService(const ULRIdentity& identity, Way way);
    std::shared_ptr<PWXServiceUserlocation> authorizedService(const ULRIdentity& identity, Way way,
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
                                               typename ULRCall<Results...>::Callback handler, const char* function = __builtin_FUNCTION(),
                                               int line = __builtin_LINE()) const;

    const std::weak_ptr<ULRConnectionDelegate> delegate_;
    const Setup setup_;
    Lock lock_;                                                                                // only the sign-in library's come after it
    std::map<std::pair<std::string, Way>, std::shared_ptr<PWXServiceUserlocation>> services_;  // by cache identifier
    bool useStagingServer_ = false;
};

}  // namespace dulm
