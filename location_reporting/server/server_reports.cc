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
    std::lock_guard guard(lock_);
    inProgressLocations_.erase(identity.cacheIdentifier());
    clearCache(locationUploadCacheForIdentity(identity), ULRErrorUploadCacheNotCleared, "%@ failed to clear location cache.",
               "%@ successfully cleared location cache.");
    clearCache(lastReportedLocationCacheForIdentity(identity), ULRErrorLastReportedCacheNotCleared,
               "%@ failed to clear last reported location cache.", "%@ successfully cleared last reported location cache.");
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
    const auto call = begin<bool, Settings>(*identity, "%@ background task expiration during location report.",
                                            "%@ background task location report failed for %@.", std::move(callback));
    const auto cache = locationUploadCacheForIdentity(*identity);
    if (cache && !locations.empty()) (*cache)->addLocations(locations);  // also without time to send them: nobody else keeps them
    if (!call) return;
    if (!cache) return call->answer(false, identity->serverSettings, cache.error());
    if (locations.empty()) return call->answer(true, identity->serverSettings, {});
    reportCachedLocationsForIdentity(identity, immediate, call->handOver());
    call->markFinished();
}

void ULRServer::reportCachedLocationsForIdentity(const Identity& identity, bool immediate, ReportCallback callback) {
    const auto call = begin<bool, Settings>(*identity, "%@ background task expiration during cached location report.",
                                            "%@ background task disable cached location report for %@.", std::move(callback));
    if (!call) return;
    if (!ULRConnection::networkAvailable()) {
        trace("%@ server unreachable for reporting.");
        return call->answer(true, identity->serverSettings, {});
    }
    const auto batch = takeBatch(identity, immediate, call);
    if (!batch) return;
    trace("%@ reporting %lu locations for %@.", batch->size(), identity->userID());
    const auto answered = [self = strong(this), report = Report{*batch, identity, Date::now(), call}](auto& settings, auto& error) {
        self->reportAnswered(report, settings, error);
    };
    const auto acceptedLate = [answered](auto& settings, auto& error) {
        if (!error) answered(settings, error);
    };
    connection_->reportLocations(*batch, identity, answered, acceptedLate);
}

/// What isn't on its way yet, marked as being so from now on. None when the call has been answered instead.
std::optional<ULRLocations> ULRServer::takeBatch(const Identity& identity, bool immediate, const ReportCall& call) {
    std::lock_guard guard(lock_);
    const auto cache = locationUploadCacheForIdentity(*identity);
    if (!cache) {
        call->answer(false, identity->serverSettings, cache.error());
        return std::nullopt;
    }
    ULRLocations batch = ULRLocationsSortedByTimestamp((*cache)->locations());
    ULRLocations& inProgress = inProgressLocations_[identity->cacheIdentifier()];
    ULRRemoveLocations(batch, inProgress);
    if (batch.empty()) trace("%@ no locations to report.");
    if (batch.empty() || !(immediate || shouldReportLocationsNow(batch, *identity))) {
        call->answer(true, identity->serverSettings, {});
        return std::nullopt;
    }
    inProgress.insert(inProgress.end(), batch.begin(), batch.end());
    return batch;
}

/// Accepted or on its way; null when there is none of the last day.
std::shared_ptr<ULRLocation> ULRServer::newestReportedLocation(const ULRIdentity& identity) {
    std::lock_guard guard(lock_);
    const auto& cache = lastReportedLocationCaches_[identity.cacheIdentifier()];
    const auto accepted = cache ? cache->location() : nullptr;
    const ULRLocations& inProgress = inProgressLocations_[identity.cacheIdentifier()];
    if (inProgress.empty() || (accepted && accepted->timestamp() >= inProgress.back()->timestamp())) return accepted;
    return inProgress.back();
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
void ULRServer::reportAnswered(const Report& report, const Settings& settings, const NSError& error) {
    const ULRIdentity& identity = *report.identity;
    if (error) {
        std::lock_guard guard(lock_);
        ULRRemoveLocations(inProgressLocations_[identity.cacheIdentifier()], report.locations);  // a later report sends them again
        return report.call->fail(error);
    }
    const std::string source = settings ? settings->source() : "";
    const bool wasOvertaken = source == "concurrentUpdate";
    if (source.empty() || source == "success" || (wasOvertaken && settings->isReportingEnabled()))
        return successfullyReportedLocations(report, settings ? settings : identity.serverSettings);

    const std::string userID = identity.userID();
    if (source == "restricted" || wasOvertaken) {
        const NSError refusal =
            wasOvertaken
                ? this->report(ULRErrorReportingDisabled,
                               format("%@ attempting to report locations for %@ while reporting is concurrently disabled on the server.",
                                      isa(), userID))
                : this->report(ULRErrorReportRestricted,
                               format("%@ user %@ is restricted from accessing the user location API.", isa(), userID));
        clearLocationCacheForIdentity(identity);
        const auto clearAgain = [self = strong(this), identity = report.identity] { self->clearLocationCacheForIdentity(*identity); };
        return report.call->answerAfter(clearAgain, false, settings, refusal);
    }
    // These stay on their way, so they aren't sent again before the next launch.
    const std::string text = source == "noData" ? format("%@ no data after location report for %@.", isa(), userID)
                                                : format("%@ unexpected source \"%@\" from location report for %@.", isa(), source, userID);
    report.call->fail(this->report(ULRErrorReportUnexpected, text));
}

static std::string lineAboutLocation(const ULRLocation& one) {
    return format("%0.1fm accuracy at %@ - %lu beacons, %lu activities, %lu places", one.horizontalAccuracy(),
                  ulrDescription(one.timestamp()), one.beacons.size(), one.motionActivities.size(), one.placeReports.size());
}

void ULRServer::successfullyReportedLocations(const Report& report, const Settings& newSettings) {
    const ULRIdentity& identity = *report.identity;
    if (ULRLogs(ULRLogLevel::Trace)) {
        Array lines;
        for (auto& one : report.locations) lines.push_back(lineAboutLocation(*one));
        trace("%@ successfully reported %lu locations for %@: %@", lines.size(), identity.userID(), ulrDescription(lines));
    }
    NSError error;
    {
        std::lock_guard guard(lock_);
        ULRRemoveLocations(inProgressLocations_[identity.cacheIdentifier()], report.locations);
        const auto cache = locationUploadCacheForIdentity(identity);
        const auto lastReported = lastReportedLocationCacheForIdentity(identity);
        if (cache) (*cache)->removeLocations(report.locations);
        if (lastReported) (*lastReported)->setLocation(report.locations.back());
        error = cache ? lastReported.error() : cache.error();
    }
    tellMonitor(report);
    report.call->answer(false, newSettings, error);
}

void ULRServer::tellMonitor(const Report& report) {
    const auto delegate = delegate_.lock();
    const auto monitor = delegate ? delegate->monitor() : nullptr;
    if (!monitor) return;
    const auto task = setup_.backgroundObserver->backgroundTaskWithPurpose(format("%@-successfulReport", isa()));
    if (!task.wasGranted()) return;
    ULRThread::mainThread()->performBlock([monitor, task, report, end = Date::now()] {
        const std::string email = report.identity->userEmail();
        CLLocations fixes;
        for (auto& one : report.locations) {
            fixes.push_back(one->location);
            if (!one->beacons.empty()) monitor->reportedBeaconLocation(one->location, one->beacons.size(), email, report.start, end);
        }
        monitor->reportedLocations(fixes, email, report.start, end);
        task.markFinished();
    });
}

}  // namespace dulm
