#pragma once
#include "location_reporting/runtime/logger.h"
#include "location_reporting/runtime/monitor.h"
#include "location_reporting/server/connection.h"
#include "location_reporting/server/upload_cache.h"
#include "location_reporting/stores/location_caches.h"
#include "platform/base/encoding.h"

namespace dulm {

class ULRServerDelegate : public ULRConnectionDelegate, public virtual ULRMonitorableDelegate {};

/// Brings an account's locations to the server, and changes what the account wants reported. Locations wait in the account's upload cache
/// until the server has accepted them; when they go is decided by how far the phone has moved, and how long ago the last went. Each upload
/// is one try: whoever reports decides when there is to be another, and whether the account still may be reported.
///
/// May be used on any thread that turns its loop. Every callback comes there, once and later, and may be null. Its lock comes before those
/// of the caches.
class ULRServer : public NSObject, public ULRMonitorable {
public:
    using Identity = ULRConnection::Identity;
    using Settings = ULRConnection::Settings;
    using RequestRef = ULRConnection::RequestRef;
    using RemoteDevices = ULRConnection::RemoteDevices;
    using ReportCallback = std::function<void(bool wasPostponed, const Settings&, const NSError&)>;
    using SettingsCallback = ULRConnection::SettingsHandler;
    using RemoteDeviceCallback = ULRConnection::RemoteDeviceHandler;

    /// Null when anything is missing. The delegate is held weakly.
    static std::shared_ptr<ULRServer> create(const std::shared_ptr<ULRServerDelegate>& delegate, ULRConnection::Setup setup);
    void updateMonitorState() override {}
    bool useStagingServer() { return connection_->useStagingServer(); }
    void setUseStagingServer(bool staging) { connection_->setUseStagingServer(staging); }

    // The upload (server_reports.cc)

    void reportLocations(const ULRLocations& locations, const Identity& identity, bool immediate, ReportCallback callback);
    /// What waits already: a batch that has failed before, else all that isn't on its way. Unless it is `immediate`, the report may be
    /// postponed, which is no error.
    void reportCachedLocationsForIdentity(const Identity& identity, bool immediate, ReportCallback callback);
    bool hasCachedLocationsForIdentity(const ULRIdentity& identity);
    void cancelReportsExceptFor(const std::set<std::string>& cacheIdentifiers);
    void cancelReportsForIdentity(const ULRIdentity& identity);
    void clearLocationCacheForIdentity(const ULRIdentity& identity);  // and cancels
    bool hasCachedPlaceReportsForIdentity(const ULRIdentity& identity);

    // Opened when they aren't yet.
    Result<std::shared_ptr<ULRLocationUploadCache>> locationUploadCacheForIdentity(const ULRIdentity& identity);
    Result<std::shared_ptr<ULRLastReportedLocationCache>> lastReportedLocationCacheForIdentity(const ULRIdentity& identity);

    // The account's settings (server_settings.cc). With some errors come the settings as they now are. What is answered
    // can be cancelled; it is null when there was no time to begin.

    RequestRef requestServerSettingsForIdentity(const Identity& identity, SettingsCallback callback);
    RequestRef enableReportingForIdentity(const Identity& identity, SettingsCallback callback);
    RequestRef disableReportingForIdentity(const Identity& identity, SettingsCallback callback);
    RequestRef enableHistoryForIdentity(const Identity& identity, SettingsCallback callback);
    RequestRef disableHistoryForIdentity(const Identity& identity, SettingsCallback callback);
    RequestRef enableHistoryAndReportingForIdentity(const Identity& identity, SettingsCallback callback);

    /// Remembered for a minute; then without settings.
    void requestRemoteDeviceInfoForIdentity(const Identity& identity, RemoteDeviceCallback callback);
    void enableReportsForRemoteDevice(bool enabled, const std::shared_ptr<ULRRemoteDevice>& device, const Identity& identity,
                                      RemoteDeviceCallback callback);

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    ULRServer(std::weak_ptr<ULRServerDelegate> delegate, std::shared_ptr<ULRConnection> connection, ULRConnection::Setup setup)
        : delegate_(std::move(delegate)), connection_(std::move(connection)), setup_(std::move(setup)) {}

    template <class T>
    using ByAccount = std::map<std::string, T>;  // by cache identifier
    using ReportCall = std::shared_ptr<ULRCall<bool, Settings>>;
    struct SettingsOperation;
    struct RemoteDeviceList {
        RemoteDevices devices;
        Date timestamp;
    };

    /// A batch that the server hasn't accepted yet. It goes again as it went, or the server couldn't tell that it has had it before.
    struct Upload {
        const ULRLocations locations;  // the oldest first
        const Identity identity;
        const std::string batchID = makeUUID();
        enum {
            UnderWay,
            Failed,
            Parked
        } state = UnderWay;  // parked: the server made nothing of it, and gets it again after the next launch
        Date start = Date::now();
        ReportCall call = {};
        std::weak_ptr<ULRRequest> request = {};  // its answer owns this
    };
    using UploadRef = std::shared_ptr<Upload>;
    UploadRef beginUpload(const Identity& identity, bool immediate, const ReportCall& call);
    bool shouldReportLocationsNow(const ULRLocations& batch, const ULRIdentity& identity);
    std::shared_ptr<ULRLocation> newestReportedLocation(const ULRIdentity& identity);
    void reportAnswered(const UploadRef& upload, const Settings& settings, const NSError& error);
    void successfullyReportedLocations(const Upload& upload, const Settings& newSettings);
    void tellMonitor(const Upload& upload);

    template <class Cache>
    Result<std::shared_ptr<Cache>> openCache(ByAccount<std::shared_ptr<Cache>>& caches, const ULRIdentity& identity, int code,
                                             const char* failure);
    template <class Cache>
    void clearCache(const Result<std::shared_ptr<Cache>>& cache, int code, const char* failure, const char* success);

    RequestRef run(const SettingsOperation& operation, const Identity& identity, SettingsCallback callback);
    NSError errorIn(const ULRWexdalSettings* answer, const SettingsOperation& operation, const ULRIdentity& identity) const;
    void rememberRemoteDevices(const ULRIdentity& identity, const RemoteDevices& devices);
    std::optional<RemoteDevices> rememberedRemoteDevices(const ULRIdentity& identity);

    template <class... A>
    void trace(const char* text, const A&... arguments) const {
        ULRLog(ULRLogLevel::Trace, text, isa(), arguments...);
    }
    NSError report(int code, const std::string& text, const NSError& underlying = {}, const char* function = __builtin_FUNCTION(),
                   int line = __builtin_LINE()) const {
        return ULRLogAndTrackError(setup_.analyticsManager.get(), ULRError(code, text, underlying, function, line), function, line);
    }
    /// The texts get the class's name and the account's ID. Without one for a refusal the call goes on when it is granted no time.
    template <class... Results>
    std::shared_ptr<ULRCall<Results...>> begin(const ULRIdentity& identity, const char* expired, const char* refused,
                                               typename ULRCall<Results...>::Callback callback, const char* function = __builtin_FUNCTION(),
                                               int line = __builtin_LINE()) const {
        const auto error = [&](int code, const char* text) {
            return text ? ULRError(code, format(text, isa(), identity.userID()), {}, function, line) : NSError();
        };
        return ULRCall<Results...>::begin({.observer = *setup_.backgroundObserver,
                                           .analyticsManager = setup_.analyticsManager,
                                           .purpose = format("%@-%@ (%@)", isa(), function, identity.userID()),
                                           .expired = error(ULRErrorServerExpired, expired),
                                           .refused = error(ULRErrorServerWithoutTime, refused),
                                           .callback = std::move(callback)});
    }

    const std::weak_ptr<ULRServerDelegate> delegate_;
    const std::shared_ptr<ULRConnection> connection_;
    const ULRConnection::Setup setup_;
    Lock lock_;
    ByAccount<std::shared_ptr<ULRLastReportedLocationCache>> lastReportedLocationCaches_;
    ByAccount<std::shared_ptr<ULRLocationUploadCache>> locationUploadCaches_;
    ByAccount<std::vector<UploadRef>> uploads_;
    ByAccount<RemoteDeviceList> remoteDevices_;
};

}  // namespace dulm
