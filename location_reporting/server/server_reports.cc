#include "location_reporting/server/server.h"

namespace dulm {

constexpr double stationaryWithinMeters = 10;
constexpr double reportIntervalWhenStationary = 3600, reportIntervalWhenMoving = 600;  // seconds

std::shared_ptr<ULRServer> ULRServer::create(const std::shared_ptr<ULRServerDelegate>& delegate, ULRConnection::Setup setup) {
    ULRRequirements require(typeid(ULRServer));
    require(delegate, "%@ requires a delegate.");
    require(setup.backgroundObserver, "%@ requires a background observer.");
    require(setup.ssoService, "%@ requires an SSOService.");
    require(setup.analyticsManager, "%@ requires an analytics manager.");
    return require.met() ? make<ULRServer>(delegate, ULRConnection::create(delegate, setup), setup) : nullptr;
}

// An account's caches

template <class Cache>
Result<std::shared_ptr<Cache>> ULRServer::openCache(ByAccount<std::shared_ptr<Cache>>& caches, const ULRIdentity& identity, int code,
                                                    const char* failure) {
    std::lock_guard guard(lock_);
    auto& cache = caches[identity.cacheIdentifier()];
    if (!cache) cache = ULRPersistentCache::create<Cache>({identity.cacheIdentifier(), setup_.backgroundObserver, setup_.analyticsManager});
    if (!cache) return report(code, format(failure, isa()));
    return cache;
}

Result<std::shared_ptr<ULRLocationUploadCache>> ULRServer::locationUploadCacheForIdentity(const ULRIdentity& identity) {
    return openCache(locationUploadCaches_, identity, ULRErrorUploadCacheUnavailable, "%@ could not create location cache.");
}

Result<std::shared_ptr<ULRLastReportedLocationCache>> ULRServer::lastReportedLocationCacheForIdentity(const ULRIdentity& identity) {
    return openCache(lastReportedLocationCaches_, identity, ULRErrorLastReportedCacheUnavailable,
                     "%@ could not create last reported location cache.");
}

template <class Cache>
void ULRServer::clearCache(const Result<std::shared_ptr<Cache>>& cache, int code, const char* failure, const char* success) {
    const NSError error = cache ? (*cache)->clearCache().error() : cache.error();
    if (error)
        report(code, format(failure, isa()), error);
    else
        trace(success);
}

/// Opens the caches for it: after a launch the files are there, and nobody may have asked for them.
void ULRServer::clearLocationCacheForIdentity(const ULRIdentity& identity) {
    cancelReportsForIdentity(identity);
    std::lock_guard guard(lock_);
    clearCache(locationUploadCacheForIdentity(identity), ULRErrorUploadCacheNotCleared, "%@ failed to clear location cache.",
               "%@ successfully cleared location cache.");
    clearCache(lastReportedLocationCacheForIdentity(identity), ULRErrorLastReportedCacheNotCleared,
               "%@ failed to clear last reported location cache.", "%@ successfully cleared last reported location cache.");
}

void ULRServer::cancelReportsForIdentity(const ULRIdentity& identity) {
    std::vector<RequestRef> requests;
    {
        std::lock_guard guard(lock_);
        for (auto& upload : std::exchange(uploads_[identity.cacheIdentifier()], {})) requests.push_back(upload->request.lock());
    }
    for (auto& request : requests)
        if (request) request->cancel();
}

void ULRServer::cancelReportsExceptFor(const std::set<std::string>& cacheIdentifiers) {
    std::vector<Identity> others;
    {
        std::lock_guard guard(lock_);
        for (auto& [identifier, uploads] : uploads_)
            if (!uploads.empty() && !cacheIdentifiers.contains(identifier)) others.push_back(uploads.front()->identity);
    }
    for (auto& identity : others) cancelReportsForIdentity(*identity);
}

bool ULRServer::hasCachedLocationsForIdentity(const ULRIdentity& identity) {
    const auto cache = locationUploadCacheForIdentity(identity);
    return cache && !(*cache)->locations().empty();
}

bool ULRServer::hasCachedPlaceReportsForIdentity(const ULRIdentity& identity) {
    std::lock_guard guard(lock_);
    const auto& cache = locationUploadCaches_[identity.cacheIdentifier()];
    if (!cache) return false;
    const ULRLocations locations = cache->locations();
    return std::any_of(locations.begin(), locations.end(), [](auto& one) { return !one->placeReports.empty(); });
}

// Sending

void ULRServer::reportLocations(const ULRLocations& locations, const Identity& identity, bool immediate, ReportCallback callback) {
    if (locations.empty()) {
        const auto call = begin<bool, Settings>(*identity, "%@ background task expiration during location report.",
                                                "%@ background task location report failed for %@.", std::move(callback));
        return call ? call->answer(true, identity->serverSettings, {}) : void();
    }
    // Also without time to send them: nobody else keeps them.
    if (const auto cache = locationUploadCacheForIdentity(*identity)) (*cache)->addLocations(locations);
    reportCachedLocationsForIdentity(identity, immediate, std::move(callback));
}

void ULRServer::reportCachedLocationsForIdentity(const Identity& identity, bool immediate, ReportCallback callback) {
    const auto call = begin<bool, Settings>(*identity, "%@ background task expiration during cached location report.",
                                            "%@ background task disable cached location report for %@.", std::move(callback));
    if (!call) return;
    if (!ULRConnection::networkAvailable()) {
        trace("%@ server unreachable for reporting.");
        return call->answer(true, identity->serverSettings, {});
    }
    const auto upload = beginUpload(identity, immediate, call);
    if (!upload) return;
    trace("%@ reporting %lu locations for %@.", upload->locations.size(), identity->userID());
    const auto answered = [self = strong(this), upload](auto& settings, auto& error) { self->reportAnswered(upload, settings, error); };
    const auto request = connection_->reportLocations(upload->locations, upload->batchID, identity, call, answered);
    std::unique_lock locked(lock_);
    upload->request = request;
    const auto& uploads = uploads_[identity->cacheIdentifier()];
    const bool isWanted = std::find(uploads.begin(), uploads.end(), upload) != uploads.end();
    locked.unlock();
    if (request && !isWanted) request->cancel();
}

/// Null when the call has been answered instead, or will be.
ULRServer::UploadRef ULRServer::beginUpload(const Identity& identity, bool immediate, const ReportCall& call) {
    std::lock_guard guard(lock_);
    const auto cache = locationUploadCacheForIdentity(*identity);
    if (!cache) {
        call->answer(false, identity->serverSettings, cache.error());
        return nullptr;
    }
    ULRLocations batch = ULRLocationsSortedByTimestamp((*cache)->locations());
    const auto isCached = [&](auto& location) { return ULRContainsLocation(batch, location); };
    auto& uploads = uploads_[identity->cacheIdentifier()];
    std::erase_if(uploads, [&](auto& one) {  // what has grown too old, or has been cleared or merged
        return one->state == Upload::Failed && !std::all_of(one->locations.begin(), one->locations.end(), isCached);
    });

    for (auto& upload : uploads) {
        const bool isUnderWay = upload->state == Upload::UnderWay;
        if (upload->state == Upload::Parked || (isUnderWay && !upload->call->giveUpIfExpired())) continue;
        upload->call = call;  // in place of one that nobody listens to any more
        if (isUnderWay) return nullptr;
        upload->state = Upload::UnderWay;
        upload->start = Date::now();
        return upload;
    }
    for (auto& upload : uploads) ULRRemoveLocations(batch, upload->locations);
    if (batch.empty()) trace("%@ no locations to report.");
    if (batch.empty() || !(immediate || shouldReportLocationsNow(batch, *identity))) {
        call->answer(true, identity->serverSettings, {});
        return nullptr;
    }
    return uploads.emplace_back(std::make_shared<Upload>(Upload{.locations = batch, .identity = identity, .call = call}));
}

/// Accepted or on its way; null when there is none of the last day.
std::shared_ptr<ULRLocation> ULRServer::newestReportedLocation(const ULRIdentity& identity) {
    std::lock_guard guard(lock_);
    const auto& cache = lastReportedLocationCaches_[identity.cacheIdentifier()];
    auto newest = cache ? cache->location() : nullptr;
    for (auto& upload : uploads_[identity.cacheIdentifier()])
        if (!newest || newest->timestamp() < upload->locations.back()->timestamp()) newest = upload->locations.back();
    return newest;
}

bool ULRServer::shouldReportLocationsNow(const ULRLocations& batch, const ULRIdentity& identity) {
    const std::string userID = identity.userID();
    const auto isVisit = [](auto& one) {
        return one->source == ULRLocationSourceVisitArrival || one->source == ULRLocationSourceVisitDeparture;
    };
    if (std::any_of(batch.begin(), batch.end(), isVisit)) {
        trace("%@ one or more location reports is a visit, reporting %lu locations for %@ now.", batch.size(), userID);
        return true;
    }
    const auto last = newestReportedLocation(identity);
    if (!last) {
        trace("%@ first known location report, reporting %lu locations for %@ now.", batch.size(), userID);
        return true;
    }
    if (last->timestamp().sinceNow() > 0) ULRLog(ULRLogLevel::Misuse, "%@ compare location is in the future %@.", isa(), last->timestamp());

    const double elapsed = batch.back()->timestamp() - last->timestamp();
    const auto isNear = [&](auto& one) { return one->distanceFromLocation(*last) < stationaryWithinMeters; };
    if (std::all_of(batch.begin(), batch.end(), isNear)) {
        const bool isDue = elapsed >= reportIntervalWhenStationary;
        if (isDue)
            trace("%@ device is stationary but no reports were made for %@ in the last hour, reporting %lu locations now.", userID,
                  batch.size());
        else
            trace("%@ device is stationary, reporting for %@ postponed.", userID);
        return isDue;
    }
    const bool isDue = elapsed >= reportIntervalWhenMoving;
    if (isDue)
        trace("%@ last location report %0.2fs ago, reporting %lu locations for %@ now.", elapsed, batch.size(), userID);
    else
        trace("%@ reporting postponed for %@.", userID);
    return isDue;
}

// The answer

/// Also when it comes after the time has run out: the caller knows of that already, but the caches don't know what the server has.
void ULRServer::reportAnswered(const UploadRef& upload, const Settings& settings, const NSError& error) {
    const ULRIdentity& identity = *upload->identity;
    const std::string source = settings ? settings->source() : "";
    const bool wasOvertaken = source == "concurrentUpdate";
    const bool wasRefused = source == "restricted" || (wasOvertaken && !settings->isReportingEnabled());
    const bool wasAccepted = !error && !wasRefused && (source.empty() || source == "success" || wasOvertaken);
    ReportCall call;
    {
        std::lock_guard guard(lock_);
        call = upload->call;
        auto& uploads = uploads_[identity.cacheIdentifier()];
        const auto found = std::find(uploads.begin(), uploads.end(), upload);
        if (found == uploads.end()) return call->fail(ULRError(ULRErrorCancelled, "The account has been cleared meanwhile."));
        upload->state = error ? Upload::Failed : Upload::Parked;
        if (wasAccepted) {
            uploads.erase(found);
            return successfullyReportedLocations(*upload, settings ? settings : identity.serverSettings);
        }
    }
    if (error) return call->fail(error);

    const std::string userID = identity.userID();
    if (wasRefused) {
        const NSError refusal =
            wasOvertaken
                ? report(ULRErrorReportingDisabled,
                         format("%@ attempting to report locations for %@ while reporting is concurrently disabled on the server.", isa(),
                                userID))
                : report(ULRErrorReportRestricted, format("%@ user %@ is restricted from accessing the user location API.", isa(), userID));
        clearLocationCacheForIdentity(identity);
        const auto clearAgain = [self = strong(this), identity = upload->identity] { self->clearLocationCacheForIdentity(*identity); };
        return call->answerAfter(clearAgain, false, settings, refusal);
    }
    const std::string text = source == "noData" ? format("%@ no data after location report for %@.", isa(), userID)
                                                : format("%@ unexpected source \"%@\" from location report for %@.", isa(), source, userID);
    call->fail(report(ULRErrorReportUnexpected, text));
}

static std::string lineAboutLocation(const ULRLocation& one) {
    return format("%0.1fm accuracy at %@ - %lu beacons, %lu activities, %lu places", one.horizontalAccuracy(),
                  ulrDescription(one.timestamp()), one.beacons.size(), one.motionActivities.size(), one.placeReports.size());
}

/// With the lock held, so that nobody finds them in the cache and sends them again.
void ULRServer::successfullyReportedLocations(const Upload& upload, const Settings& newSettings) {
    const ULRIdentity& identity = *upload.identity;
    if (ULRLogs(ULRLogLevel::Trace)) {
        Array lines;
        for (auto& one : upload.locations) lines.push_back(lineAboutLocation(*one));
        trace("%@ successfully reported %lu locations for %@: %@", lines.size(), identity.userID(), ulrDescription(lines));
    }
    const auto cache = locationUploadCacheForIdentity(identity);
    const auto lastReported = lastReportedLocationCacheForIdentity(identity);
    if (cache) (*cache)->removeLocations(upload.locations);
    if (lastReported) (*lastReported)->setLocation(upload.locations.back());
    tellMonitor(upload);
    upload.call->answer(false, newSettings, cache ? lastReported.error() : cache.error());
}

void ULRServer::tellMonitor(const Upload& upload) {
    const auto delegate = delegate_.lock();
    const auto monitor = delegate ? delegate->monitor() : nullptr;
    if (!monitor) return;
    const auto task = setup_.backgroundObserver->backgroundTaskWithPurpose(format("%@-successfulReport", isa()));
    if (!task.wasGranted()) return;
    ULRThread::mainThread()->performBlock(
        [monitor, task, locations = upload.locations, email = upload.identity->userEmail(), start = upload.start, end = Date::now()] {
            CLLocations fixes;
            for (auto& one : locations) {
                fixes.push_back(one->location);
                if (!one->beacons.empty()) monitor->reportedBeaconLocation(one->location, one->beacons.size(), email, start, end);
            }
            monitor->reportedLocations(fixes, email, start, end);
            task.markFinished();
        });
}

}  // namespace dulm
