#include "location_reporting/server/server.h"

namespace dulm {

constexpr double remoteDevicesAreKnownForSeconds = 60;

/// What differs between the questions about an account's settings and the changes to them. A text gets the class's name, the account's ID
/// and, where it has room for it, the new settings or the source that the server named.
struct ULRServer::SettingsOperation {
    RequestRef (ULRConnection::*ask)(const Identity&, SettingsCallback);
    /// Whether the settings are as wanted, also when somebody else has changed them at the same time. Null for a mere question.
    bool (*isDone)(const ULRWexdalSettings&);
    bool switchesOff;  // which a restricted account may
    enum { Never, WhenRefused, WhenItFails, Always } clearsCaches;
    const char *expired, *refused, *begins, *done, *concurrent, *restricted, *noData, *unexpected, *overtaken;
};

ULRServer::RequestRef ULRServer::requestServerSettingsForIdentity(const Identity& identity, SettingsCallback callback) {
    static constexpr SettingsOperation operation{
        .ask = &ULRConnection::requestServerSettingsForIdentity,
        .clearsCaches = SettingsOperation::WhenRefused,
        .expired = "%@ background task expiration during settings request.",
        .refused = "%@ background task settings request failed for %@.",
        .begins = "%@ settings read for %@.",
        .done = "%@ settings read finished for %@: %@",
        .unexpected = "%@ unexpected source \"%@\" from settings request for %@.",
    };
    return run(operation, identity, std::move(callback));
}

ULRServer::RequestRef ULRServer::enableReportingForIdentity(const Identity& identity, SettingsCallback callback) {
    static constexpr SettingsOperation operation{
        .ask = &ULRConnection::enableReportsForIdentity,
        .isDone = [](auto& settings) { return settings.isReportingEnabled(); },
        .clearsCaches = SettingsOperation::WhenItFails,
        .expired = "%@ background task expiration during enable reporting.",
        .refused = "%@ background task enable reporting failed for %@.",
        .begins = "%@ enable reporting for %@.",
        .done = "%@ finished enabling reporting for %@, new settings: %@",
        .concurrent = "%@ reporting enabled concurrently for %@, new settings: %@",
        .noData = "%@ no data after enabling reporting for %@.",
        .unexpected = "%@ unexpected source \"%@\" enabling reporting for %@.",
        .overtaken = "%@ concurrent update while enabling reporting for %@.",
    };
    return run(operation, identity, std::move(callback));
}

ULRServer::RequestRef ULRServer::disableReportingForIdentity(const Identity& identity, SettingsCallback callback) {
    static constexpr SettingsOperation operation{
        .ask = &ULRConnection::disableReportsForIdentity,
        .isDone = [](auto& settings) { return !settings.isReportingEnabled(); },
        .switchesOff = true,
        .clearsCaches = SettingsOperation::Always,
        .expired = "%@ background task expiration during disable reporting.",
        .refused = "%@ background task disable reporting failed for %@.",
        .begins = "%@ disable reporting for %@.",
        .done = "%@ finished disabling reporting for %@, new settings: %@",
        .concurrent = "%@ reporting disabled concurrently for %@, new settings: %@",
        .restricted = "%@ disable reporting for %@, found restricted user with settings: %@",
        .noData = "%@ no data after disabling reporting for %@.",
        .unexpected = "%@ received unexpected source \"%@\" disabling reporting for %@.",
        .overtaken = "%@ concurrent update while disabling reporting for %@.",
    };
    return run(operation, identity, std::move(callback));
}

ULRServer::RequestRef ULRServer::enableHistoryForIdentity(const Identity& identity, SettingsCallback callback) {
    static constexpr SettingsOperation operation{
        .ask = &ULRConnection::enableHistoryForIdentity,
        .isDone = [](auto& settings) { return settings.isHistoryEnabled(); },
        .expired = "%@ background task expiration during enable history.",
        .refused = "%@ background task enable history failed for %@.",
        .begins = "%@ enable history for %@.",
        .done = "%@ finished enabling history for %@, new settings: %@",
        .concurrent = "%@ history enabled concurrently for %@, new settings: %@",
        .noData = "%@ no data after enabling history for %@.",
        .unexpected = "%@ received unexpected source \"%@\" enabling history for %@.",
        .overtaken = "%@ concurrent update while enabling history for %@.",
    };
    return run(operation, identity, std::move(callback));
}

ULRServer::RequestRef ULRServer::disableHistoryForIdentity(const Identity& identity, SettingsCallback callback) {
    static constexpr SettingsOperation operation{
        .ask = &ULRConnection::disableHistoryForIdentity,
        .isDone = [](auto& settings) { return !settings.isHistoryEnabled(); },
        .switchesOff = true,
        .expired = "%@ background task expiration during disable history.",
        .refused = "%@ background task disable history failed for %@.",
        .begins = "%@ disable history for %@.",
        .done = "%@ finished disabling history for %@, new settings: %@",
        .concurrent = "%@ history disabled concurrently for %@, new settings: %@",
        .restricted = "%@ disable history for %@, found restricted user with settings: %@",
        .noData = "%@ no data after disabling history for %@.",
        .unexpected = "%@ received unexpected source \"%@\" disabling history for %@.",
        .overtaken = "%@ concurrent update while disabling history for %@.",
    };
    return run(operation, identity, std::move(callback));
}

/// Goes on also when the system grants no time.
ULRServer::RequestRef ULRServer::enableHistoryAndReportingForIdentity(const Identity& identity, SettingsCallback callback) {
    static constexpr SettingsOperation operation{
        .ask = &ULRConnection::enableHistoryAndReportingForIdentity,
        .isDone = [](auto& settings) { return settings.isHistoryEnabled() && settings.isReportingEnabled(); },
        .clearsCaches = SettingsOperation::WhenItFails,
        .expired = "%@ background task expiration during enable history and reporting.",
        .begins = "%@ enable history and reporting for %@.",
        .done = "%@ finished enabling history and reporting for %@, new settings: %@",
        .concurrent = "%@ history and reporting enabled concurrently for %@, new settings: %@",
        .noData = "%@ no data after enabling history and reporting for %@.",
        .unexpected = "%@ received unexpected source \"%@\" enabling history and reporting for %@.",
        .overtaken = "%@ concurrent update while enabling history and reporting for %@.",
    };
    return run(operation, identity, std::move(callback));
}

/// None when the server did as it was asked, which is logged.
NSError ULRServer::errorIn(const ULRWexdalSettings* answer, const SettingsOperation& operation, const ULRIdentity& identity) const {
    const std::string source = answer ? answer->source() : "", userID = identity.userID();
    const bool isQuestion = !operation.isDone, isPlain = source.empty() || source == "success";
    const bool isDone = isQuestion || !answer || operation.isDone(*answer);  // else the answer is from before the change
    const auto done = [&](const char* line) {
        trace(line, userID, answer ? answer->description() : "");
        return NSError();
    };
    const auto refused = [&](int code, const char* text) { return report(code, format(text, isa(), userID)); };

    if ((isPlain && isDone) || (isQuestion && (source == "noData" || source == "concurrentUpdate"))) return done(operation.done);
    if (source == "noData") return refused(ULRErrorSettingsUnexpected, operation.noData);
    if (source == "restricted" && operation.switchesOff) return done(operation.restricted);
    if (source == "restricted")
        return refused(ULRErrorSettingsRestricted, "%@ user %@ is restricted from accessing the user location API.");
    if (isPlain || source == "concurrentUpdate")
        return isDone ? done(operation.concurrent) : refused(ULRErrorSettingsOvertaken, operation.overtaken);
    return report(ULRErrorSettingsUnexpected, format(operation.unexpected, isa(), source, userID));
}

ULRServer::RequestRef ULRServer::run(const SettingsOperation& operation, const Identity& identity, SettingsCallback callback) {
    const auto call = begin<Settings>(*identity, operation.expired, operation.refused, std::move(callback));
    if (!call) return nullptr;
    trace(operation.begins, identity->userID());
    const auto answered = [self = strong(this), &operation, identity, call](const Settings& settings, const NSError& failure) {
        if (ULRWasCancelled(failure)) return call->fail(failure);
        const NSError error = failure ? failure : self->errorIn(settings.get(), operation, *identity);
        const bool clears = operation.clearsCaches == SettingsOperation::Always ||
                            (operation.clearsCaches == SettingsOperation::WhenItFails && error) ||
                            (operation.clearsCaches == SettingsOperation::WhenRefused && error && !failure);
        const Job clear = clears ? [self, identity] { self->clearLocationCacheForIdentity(*identity); } : Job();
        if (clear) clear();
        const bool areSettingsOf = !error || error.code() != ULRErrorSettingsUnexpected;
        call->answerAfter(clear, areSettingsOf ? settings : nullptr, error);
    };
    return ((*connection_).*operation.ask)(identity, answered);
}

// The account's other devices

std::optional<ULRServer::RemoteDevices> ULRServer::rememberedRemoteDevices(const ULRIdentity& identity) {
    std::lock_guard guard(lock_);
    const auto known = remoteDevices_.find(identity.cacheIdentifier());
    if (known == remoteDevices_.end()) return std::nullopt;
    const double age = -known->second.timestamp.sinceNow();
    if (age > 0 && age <= remoteDevicesAreKnownForSeconds) return known->second.devices;
    remoteDevices_.erase(known);
    return std::nullopt;
}

void ULRServer::rememberRemoteDevices(const ULRIdentity& identity, const RemoteDevices& devices) {
    std::lock_guard guard(lock_);
    remoteDevices_.insert_or_assign(identity.cacheIdentifier(), RemoteDeviceList{devices, Date::now()});
}

void ULRServer::requestRemoteDeviceInfoForIdentity(const Identity& identity, RemoteDeviceCallback callback) {
    const auto call = begin<Settings, RemoteDevices>(*identity, "%@ background task expiration during remote settings request.",
                                                     "%@ background task remote settings request failed for %@.", std::move(callback));
    if (!call) return;
    if (const auto known = rememberedRemoteDevices(*identity)) return call->answer(nullptr, *known, {});
    trace("%@ remote device read for %@.", identity->userID());
    const auto answered = [self = strong(this), identity, call](auto& settings, auto& devices, auto& error) {
        if (error) return call->fail(error);
        self->trace("%@ remote device read finished, %lu devices for %@.", devices.size(), identity->userID());
        self->rememberRemoteDevices(*identity, devices);
        call->answer(settings, devices, {});
    };
    connection_->requestRemoteDeviceInfoForIdentity(identity, answered);
}

void ULRServer::enableReportsForRemoteDevice(bool enabled, const std::shared_ptr<ULRRemoteDevice>& device, const Identity& identity,
                                             RemoteDeviceCallback callback) {
    const auto call = begin<Settings, RemoteDevices>(*identity, "%@ background task expiration during remote device state change request.",
                                                     "%@ background task remote device state change failed for %@.", std::move(callback));
    if (!call) return;
    trace("%@ remote device write \"%@\" LR: %@ for %@.", device->prettyName(), enabled ? "On" : "Off", identity->userID());
    const auto answered = [self = strong(this), identity, call](auto& settings, auto& devices, auto& error) {
        if (error) return call->fail(error);
        self->rememberRemoteDevices(*identity, devices);
        call->answer(settings, devices, {});
    };
    connection_->enableReportsForRemoteDevice(enabled, *device, identity, answered);
}

}  // namespace dulm
