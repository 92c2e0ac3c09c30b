#include "location_reporting/server/connection.h"

#include "foundation/config/hosts.h"
#include "location_reporting/rules/carrier_info.h"
#include "location_reporting/rules/environment.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/server/readings.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/system/network.h"
#include "sso/scopes.h"

namespace dulm {

constexpr double decisionsAreRetriedWithin = 60;  // seconds from one try to the next: the user is watching

namespace {

std::string orIfEmpty(const std::string& text, const std::string& other) { return text.empty() ? other : text; }

/// What the server is told of this phone and this application, as it was at the first call.
struct ConnectionNames : NSObject {
    const std::string settingsChangeSource = orIfEmpty(NSBundle::mainBundle().bundleIdentifier, "unknown");
    const std::string platform = [this] {
        const UIDevice& device = UIDevice::current();
        return format("%@/%@/%@/%@/%@", orIfEmpty(device.machine, orIfEmpty(device.model, "unknown")), orIfEmpty(device.systemName, "iOS"),
                      orIfEmpty(device.systemVersion, "unknown"), settingsChangeSource,
                      orIfEmpty(NSBundle::mainBundle().bundleVersion, "unknown"));
    }();
};

std::optional<std::string> noneIfEmpty(const std::string& text) { return text.empty() ? std::nullopt : std::optional(text); }

}  // namespace

PWXServiceUserlocation::PWXServiceUserlocation(bool staging) {
    setApiVersion("v1");
    setRpcURL(NSURL::fromString(hosts::https(staging ? hosts::apisTrial : hosts::apis, "/rpc?prettyPrint=false")));
}

std::shared_ptr<ULRConnection> ULRConnection::create(const std::shared_ptr<ULRConnectionDelegate>& delegate, Setup setup) {
    ULRRequirements require(typeid(ULRConnection));
    require(delegate, "%@ requires a delegate.");
    require(setup.backgroundObserver, "%@ requires a background observer.");
    require(setup.ssoService, "%@ requires an SSOService");
    require(setup.analyticsManager, "%@ requires an analytics manager.");
    return require.met() ? make<ULRConnection>(delegate, std::move(setup)) : nullptr;
}

bool ULRConnection::networkAvailable() {
    const auto flags = PhoneNetwork::current().flags(hosts::apis);
    if (!flags) ULRLogError(ULRError(ULRErrorReachabilityUnknown, format("%@ reachability flag failure.", Class(typeid(ULRConnection)))));
    return !flags || ((*flags & kSCNetworkReachabilityFlagsReachable) && !(*flags & kSCNetworkReachabilityFlagsInterventionRequired));
}

Scopes ULRConnection::scopes() { return {locationReportingScope()}; }

bool ULRConnection::useStagingServer() {
    std::lock_guard guard(lock_);
    return useStagingServer_;
}

void ULRConnection::setUseStagingServer(bool staging) {
    std::lock_guard guard(lock_);
    if (std::exchange(useStagingServer_, staging) != staging) services_.clear();
}

NSError ULRConnection::report(int code, const char* text, const ULRIdentity& identity, const NSError& underlying, const char* function,
                              int line) const {
    const NSError error = ULRError(code, format(text, isa(), identity.userID()), underlying, function, line);
    return ULRLogAndTrackError(setup_.analyticsManager.get(), error, function, line);
}

template <class... Results>
std::shared_ptr<ULRCall<Results...>> ULRConnection::begin(const ULRIdentity& identity, const char* expired, const char* refused,
                                                          typename ULRCall<Results...>::Callback handler, const char* function,
                                                          int line) const {
    const std::string userID = identity.userID();
    return ULRCall<Results...>::begin(
        {.observer = *setup_.backgroundObserver,
         .analyticsManager = setup_.analyticsManager,
         .purpose = format("%@-%@ (%@)", isa(), function, userID),
         .expired = ULRError(ULRErrorConnectionExpired, format(expired, isa(), userID), {}, function, line),
         .refused = ULRError(ULRErrorConnectionWithoutTime, format(refused, isa(), userID), {}, function, line),
         .callback = std::move(handler)});
}

// One query

void ULRConnection::populateBaseQueryFields(PWXQueryUserlocation& query, const std::shared_ptr<ULRCountry>& legalCountry) {
    query.setNlpVersion(ULRLibraryLevel);
    query.setPlatform(shared<ConnectionNames>().platform);

    const auto simCountry = ULRCountry::simCountry();
    const bool isLegalCountryKnown = legalCountry && !legalCountry->isUnknownCountry();
    if (simCountry) query.setCountryCode(simCountry->countryCode);
    query.setMobileCountryCode(noneIfEmpty(ULRCarrierInfo::mobileCountryCode()));
    query.setMobileNetworkCode(noneIfEmpty(ULRCarrierInfo::mobileNetworkCode()));
    if (isLegalCountryKnown)
        query.setPreviousServerLegalCountryCode(legalCountry->countryCode);
    else if (!query.countryCode() && !query.mobileCountryCode() && !query.mobileNetworkCode())
        query.setCountryCode(ULRCountry::unknownCountry()->countryCode);

    query.setDevicePrettyName(noneIfEmpty(UIDevice::current().name));
}

ULRConnection::RequestRef ULRConnection::executeUserLocationQuery(const Query& query, const Identity& identity, const Work& call,
                                                                  ULRRequest::Handler handler, Way way) {
    populateBaseQueryFields(*query, identity->legalCountry);
    if (const auto delegate = delegate_.lock())
        query->setDeviceRestriction(delegate->connectionDeviceRestrictionForIdentity(*this, *identity));
    const auto request = make<ULRRequest>(std::move(handler));
    if (!setup_.ssoService->isValidIdentity(identity->ssoIdentity)) {
        request->answer(nullptr, report(ULRErrorIdentityInvalid, "%@ requires a valid SSO identity.", *identity));
    } else if (const auto service = authorizedService(*identity, way)) {
        request->send(*service, query);
    } else {
        signIn(identity, call, request, [self = strong(this), query, identity, request, way](auto& authorization) {
            if (const auto service = self->authorizedService(*identity, way, authorization)) return request->send(*service, query);
            request->answer(nullptr, self->report(ULRErrorServiceNotAuthorized, "%@ failed to initialize PWX service.", *identity));
        });
    }
    return request;
}

void ULRConnection::signIn(const Identity& identity, const Work& call, const RequestRef& request,
                           const std::function<void(const std::shared_ptr<SSOAuthorization>&)>& signedIn) {
    ULRLog(ULRLogLevel::Trace, "%@ SSO signin for %@.", isa(), identity->userID());
    const auto isPointless = [identity, call, request] {
        if (call->giveUpIfExpired())
            request->answer(nullptr, ULRError(ULRErrorConnectionExpired, "The time ran out before the user was signed in."));
        return request->isOver();
    };
    const auto answered = [self = strong(this), identity, request, isPointless, signedIn,
                           thread = ULRThread::currentThread()](const Result<SSOIdentity::Ref>& outcome) {
        if (isPointless()) return;
        if (!outcome)
            return request->answer(nullptr,
                                   self->report(ULRErrorSignInFailed, "%@ SSO sign in failed for %@.", *identity, outcome.error()));
        const auto authorization = self->setup_.ssoService->authorizationForIdentity(*outcome, scopes());
        ULRLog(ULRLogLevel::Trace, "%@ SSO signed in %@.", self->isa(), identity->userID());
        thread->performBlock([isPointless, signedIn, authorization] {
            if (!isPointless()) signedIn(authorization);
        });
    };
    ULRThread::mainThread()->performBlock([sso = setup_.ssoService, identity, isPointless, answered] {
        if (!isPointless()) sso->signInIdentity(identity->ssoIdentity, answered);
    });
}

/// The account's own, as long as its credentials are good; else null.
std::shared_ptr<PWXServiceUserlocation> ULRConnection::authorizedService(const ULRIdentity& identity, Way way) {
    std::lock_guard guard(lock_);
    const auto known = services_.find({identity.cacheIdentifier(), way});
    return known != services_.end() && known->second->authorizer()->canAuthorize() ? known->second : nullptr;
}

std::shared_ptr<PWXServiceUserlocation> ULRConnection::authorizedService(const ULRIdentity& identity, Way way,
                                                                         const std::shared_ptr<SSOAuthorization>& authorization) {
    std::lock_guard guard(lock_);
    if (const auto known = authorizedService(identity, way)) return known;  // another call was faster
    if (!authorization->canAuthorize()) return nullptr;
    const auto service = make<PWXServiceUserlocation>(useStagingServer_);
    service->setAuthorizer(authorization);
    if (way == Way::Decisions) {
        service->setRetryEnabled(true);
        service->setMaxRetryInterval(decisionsAreRetriedWithin);
    } else {  // is tried again by whoever reports, when the user still wants that
        service->fetcherService()->setMaxRunningFetchersPerHost(1);
    }
    service->setRunLoopModes(LoopMode::Common);
    return services_[{identity.cacheIdentifier(), way}] = service;
}

// What can be cancelled

void ULRRequest::send(PWXServiceUserlocation& service, const std::shared_ptr<PWXQuery>& query) {
    if (isOver()) return;
    const auto ticket =
        service.executeQuery(query, [self = strong(this)](auto&, const Reply& reply, const NSError& error) { self->answer(reply, error); });
    {
        std::lock_guard guard(lock_);
        if (handler_) return void(ticket_ = ticket);
    }
    if (ticket) ticket->cancelTicket();
}

void ULRRequest::answer(const Reply& reply, const NSError& error) {
    Handler handler;
    {
        std::lock_guard guard(lock_);
        handler = std::exchange(handler_, nullptr);
    }
    if (handler) thread_->performBlock([handler, reply, error] { handler(reply, error); });
}

void ULRRequest::cancel() {
    answer(nullptr, ULRError(ULRErrorCancelled, "Nobody wants this any more."));
    std::unique_lock locked(lock_);
    const auto ticket = ticket_.lock();
    locked.unlock();
    if (ticket) ticket->cancelTicket();
}

bool ULRRequest::isOver() const {
    std::lock_guard guard(lock_);
    return !handler_;
}

// Settings

ULRConnection::Settings ULRConnection::settingsFrom(const std::shared_ptr<PWXUserlocationApiSettings>& reply) const {
    return reply ? ULRWexdalSettings::create(reply) : nullptr;
}

void ULRConnection::answerWithSettings(const SettingsCall& call, const ULRIdentity& identity, int code, const Reply& reply,
                                       const NSError& error) {
    const auto settings = error ? nullptr : settingsFrom(std::dynamic_pointer_cast<PWXUserlocationApiSettings>(reply));
    if (settings) return call->answer(settings, {});
    if (call->giveUpIfExpired()) return;
    if (ULRWasCancelled(error)) return call->fail(error);
    constexpr const char* text = "%@ connection error. Server response may be empty or of unexpected format.";
    call->fail(report(code, text, identity, error));
}

static void logElapsedTime(const char* text, Class connection, Date start) {
    ULRLog(ULRLogLevel::Trace, text, connection, -start.sinceNow());
}

ULRConnection::RequestRef ULRConnection::requestServerSettingsForIdentity(const Identity& identity, SettingsHandler handler) {
    const auto call = begin<Settings>(*identity, "%@ background task expiration during settings request for %@.",
                                      "%@ background task settings request failed for %@.", std::move(handler));
    if (!call) return nullptr;
    const auto query = PWXQueryUserlocation::queryForSettingsGetapisettingsWithDeviceTag(identity->deviceID());
    return executeUserLocationQuery(query, identity, call,
                                    [self = strong(this), identity, call, start = Date::now()](auto& reply, auto& error) {
                                        logElapsedTime("%@ settings read %0.2fs elapsed.", self->isa(), start);
                                        self->answerWithSettings(call, *identity, ULRErrorSettingsReadFailed, reply, error);
                                    });
}

ULRConnection::Query ULRConnection::queryForChange(int32_t deviceID, std::optional<bool> reporting, std::optional<bool> history) {
    const std::string& source = shared<ConnectionNames>().settingsChangeSource;
    const auto query = PWXQueryUserlocation::queryForSettingsSetapisettingsWithDeviceTag(deviceID);
    const auto settings = make<PWXUserlocationApiSettings>();
    settings->setLastModifiedTimestampMs(std::numeric_limits<int64_t>::max());
    if (reporting) {
        settings->setReportingEnabled(*reporting);
        query->setReportingSource(source);
    }
    if (history) {
        settings->setHistoryEnabled(*history);
        query->setHistorySource(source);
    }
    query->setSettings(settings);
    return query;
}

void ULRConnection::switchOff(int32_t deviceID, bool alsoHistory, const std::shared_ptr<BVKFetcherAuthorizationProtocol>& signer,
                              ErrorCallback answered) {
    const auto query = queryForChange(deviceID, false, alsoHistory ? std::optional(false) : std::nullopt);
    populateBaseQueryFields(*query, nullptr);
    const auto service = make<PWXServiceUserlocation>();
    service->setAuthorizer(signer);
    service->executeQuery(query, [answered](auto&, auto&, const NSError& error) { answered(error); });
}

ULRConnection::RequestRef ULRConnection::change(const Identity& identity, std::optional<bool> reporting, std::optional<bool> history,
                                                SettingsHandler handler) {
    const auto call = begin<Settings>(*identity, "%@ background task expiration during settings update for %@.",
                                      "%@ background task settings update failed for %@.", std::move(handler));
    if (!call) return nullptr;
    const auto query = queryForChange(identity->deviceID(), reporting, history);
    return executeUserLocationQuery(query, identity, call,
                                    [self = strong(this), identity, call, start = Date::now()](auto& reply, auto& error) {
                                        logElapsedTime("%@ settings update %0.2fs elapsed.", self->isa(), start);
                                        self->answerWithSettings(call, *identity, ULRErrorSettingsWriteFailed, reply, error);
                                    });
}

// Other devices

void ULRConnection::requestRemoteDeviceInfoForIdentity(const Identity& identity, RemoteDeviceHandler handler) {
    const auto call = begin<Settings, RemoteDevices>(*identity, "%@ background task expiration during remote device read for %@.",
                                                     "%@ background task remote device read failed for %@.", std::move(handler));
    if (!call) return;
    const auto query = PWXQueryUserlocation::queryForUsersettingsGetapiusersettingsWithDeviceTag(identity->deviceID());
    executeUserLocationQuery(query, identity, call, [self = strong(this), identity, call, start = Date::now()](auto& reply, auto& error) {
        logElapsedTime("%@ remote device read %0.2fs elapsed.", self->isa(), start);
        const auto userSettings = std::dynamic_pointer_cast<PWXUserlocationApiUserSettings>(reply);
        self->answerWithDevices(call, *identity, error ? nullptr : userSettings, error);
    });
}

void ULRConnection::enableReportsForRemoteDevice(bool enabled, const ULRRemoteDevice& device, const Identity& identity,
                                                 RemoteDeviceHandler handler) {
    const auto call = begin<Settings, RemoteDevices>(*identity, "%@ background task expiration during remote device write for %@.",
                                                     "%@ background task remote device write failed for %@.", std::move(handler));
    if (!call) return;
    const auto query = PWXQueryUserlocation::queryForUsersettingsSetapiremotedevicesettingsWithDeviceTag(identity->deviceID(), enabled,
                                                                                                         device.deviceInfo->deviceID());
    executeUserLocationQuery(query, identity, call, [self = strong(this), identity, call, start = Date::now()](auto& reply, auto& error) {
        logElapsedTime("%@ remote device write %0.2fs elapsed.", self->isa(), start);
        const auto answer = std::dynamic_pointer_cast<PWXUserlocationSetApiRemoteDeviceSettingsReply>(reply);
        self->answerWithDevices(call, *identity, error || !answer ? nullptr : answer->userSettings(), error);
    });
}

void ULRConnection::answerWithDevices(const RemoteDeviceCall& call, const ULRIdentity& identity,
                                      const std::shared_ptr<PWXUserlocationApiUserSettings>& reply, const NSError& error) {
    if (call->giveUpIfExpired()) return;
    if (!reply) {
        constexpr const char* text = "%@ connection error. Server response may be empty or of unexpected format.";
        return call->fail(report(ULRErrorRemoteDevicesFailed, text, identity, error));
    }
    const Settings settings = settingsFrom(reply->settings());
    if (!settings) report(ULRErrorSettingsReadFailed, "%@ bad settings data returned from remote device read for %@.", identity);
    RemoteDevices devices;
    for (auto& one : reply->remoteDeviceInfos()) {
        const auto device = ULRWexdalRemoteDeviceInfo::create(one);
        if (device->deviceID() != identity.deviceID()) devices.push_back(device);
    }
    call->answer(settings, devices, {});
}

// The upload

ULRConnection::RequestRef ULRConnection::reportLocations(const ULRLocations& locations, const std::string& batchID,
                                                         const Identity& identity, const Work& call, SettingsHandler handler) {
    const auto query = PWXQueryUserlocation::queryForReportsReportapibatchWithDeviceTag(identity->deviceID());
    query->setRequestID(batchID);
    const auto& settings = identity->serverSettings;
    query->setSettingsLastKnownTimestampMs(settings ? settings->lastModifiedTimestampMS() : std::numeric_limits<int64_t>::min());
    for (auto& location : locations) setup_.analyticsManager->trackLocationDetectionToReportLatency(-location->timestamp().sinceNow());
    const auto batch = batchFromLocations(locations);
    if (batch->locationReadings().empty()) {
        const NSError error = report(ULRErrorNothingToReport, "%@ cannot batch report for %@ without location readings.", *identity);
        ULRThread::currentThread()->performBlock([handler, error] { handler(nullptr, error); });
        return nullptr;
    }
    query->setBatch(batch);
    query->setDeviceTimeMs(millisecondsSince1970(Date::now()));

    const auto answered = [self = strong(this), identity, handler, start = Date::now()](const Reply& reply, const NSError& error) {
        if (ULRWasCancelled(error)) return handler(nullptr, error);
        logElapsedTime("%@ location report finished, %0.2fs elapsed.", self->isa(), start);  // also when it has failed
        self->setup_.analyticsManager->trackLocationReportNetworkLatency(-start.sinceNow());
        const auto answer = std::dynamic_pointer_cast<PWXUserlocationReportApiBatchReply>(reply);
        if (error || !answer)
            return handler(nullptr,
                           self->report(ULRErrorReportFailed, "%@ server error while reporting locations for %@.", *identity, error));
        handler(self->settingsFrom(answer->settings()), {});
    };
    return executeUserLocationQuery(query, identity, call, answered, Way::Uploads);
}

}  // namespace dulm
