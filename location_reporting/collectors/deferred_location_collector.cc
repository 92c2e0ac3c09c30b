/*
 * Runs a collection as a chain of callbacks. startRun() switches the receiver on; batches are then
 * groomed, handed out and used to ask the system to hold the next ones back. When a deferral ends,
 * its callback clears the request so that the next batch can ask again. A batch may also end the
 * run, as may the silence timer, and both do so through finishCollecting(), which reports, tells
 * the delegate and then clears the state. That state is shared through run_ and collectionStart_,
 * so the callbacks return at once unless they arrived on the work thread.
 */
#include "location_reporting/collectors/deferred_location_collector.h"

#include <cmath>

namespace dulm {

constexpr Duration longestSilenceOfUpdates = 30s;
constexpr double deferralTimeoutInSeconds = 900;  // also the longest run
constexpr double deferralTimeoutSlackInSeconds = 10;
// Both are 60 but measure different things: the first is the gap between two batches, the second a
// sum over successive batches that weren't deferred.
constexpr double gapThatMeansDeferredInSeconds = 60, mostUndeferredSeconds = 60;
constexpr double deferredSpacingInSeconds = 120;
constexpr size_t fixesInSpeedWindow = 10;
constexpr double tooFastToDeferInMetersPerSecond = 8;
constexpr double shortestDeferralInMeters = 40, deferralStepInMeters = 20, longestDeferralInMeters = 20'000;

void ULRDeferredLocationCollector::setUp() {
    ULRLocationCollector::setUp();
    locationManager_->setPausesLocationUpdatesAutomatically(true);
}

void ULRDeferredLocationCollector::setDeferredLocationCollectorAllowed(bool allowed) {
    // The exchange makes a repeated call do nothing. Allowing starts no run by itself; that still
    // takes startCollecting().
    if (allowed_.exchange(allowed) == allowed || allowed) return;
    post([this] {
        // Checked again, because the collector may have been allowed once more before this block
        // got its turn, and the run may then go on.
        if (!allowed_) abortRun();
    });
}

// Warming up

void ULRDeferredLocationCollector::startCollecting() {
    if (shouldUseDeferredLocationCollector()) post([this] { startRun(); });
}

void ULRDeferredLocationCollector::startRun() {
    // The permission may have changed since startCollecting() posted this. beginRun() comes last
    // because it records a start date, which would hold off the next run.
    if (!shouldUseDeferredLocationCollector() || !beginRun(false)) return;
    run_.fallbackLocation = locationIfFreshAndValid(locationManager_->location());
    trace("%@ starting GPS warmup.");
    // This has to come before the task is taken, since restartExpirationTimer() finishes whatever
    // warmUpTask_ holds.
    restartExpirationTimer();
    if (warmUpTask_.hold(backgroundTask("expiration", [this] { locationUpdateExpiration(); })))
        return locationManager_->startUpdatingLocationWithPurpose(purpose("collection"));
    locationUpdateExpiration();
    report(ULRError(ULRErrorCollectorWithoutTime, format("%@ could not obtain a background task for location update expiration.", isa())));
}

void ULRDeferredLocationCollector::restartExpirationTimer() {
    warmUpTask_.finish();
    expirationTimer_.start(longestSilenceOfUpdates, weakly(this, [this] { locationUpdateExpiration(); }));
}

void ULRDeferredLocationCollector::locationUpdateExpiration() {
    trace("%@ location updates expired.");
    finishCollecting();
}

// A batch

void ULRDeferredLocationCollector::locationManagerDidUpdateLocations(ULRLocationManager&, const CLLocations& fixes) {
    if (!arrivedOnWorkThread("locationManager:didUpdateLocations:")) return;
    if (!isCollecting() || !canRunGoOn()) return finishCollecting();
    const Date now = Date::now();
    // The old date is taken out as the new one goes in; it is empty for the first batch of a run.
    const auto previous = std::exchange(run_.lastLocationUpdateDate, now);
    // Nothing in a batch says that it was held back, so one of three signs will do: a deferral
    // ended without error, several fixes came at once, or the gap was long. A single fix 75 s
    // after the last batch counts as deferred, one after 5 s doesn't.
    const bool deferred = run_.hasDeferralEnded || fixes.size() > 1 || (previous && now - *previous >= gapThatMeansDeferredInSeconds);
    if (deferred) trace("%@ deferred update wake with %lu locations.", fixes.size());

    // The emptiness check guards back(). A bad newest fix leaves the earlier fallback in place.
    if (const auto newest = fixes.empty() ? nullptr : locationIfFreshAndValid(fixes.back())) run_.fallbackLocation = newest;
    // Grooming reads lastCollectedLocation as its lower bound, so that is moved forward
    // afterwards, and stays put when nothing is left of the batch.
    if (const auto locations = groomedLocations(fixes, now, deferred); !locations.empty()) {
        run_.lastCollectedLocation = locations.back();
        collectedLocations(locations, deferred);
    }
    restartExpirationTimer();

    // The first batch counts from the start of the run. If it comes after 12 s and the next 5 s
    // later, the sum is 12 and then 17; a deferred batch sets it back to 0. Reaching 60 ends the
    // run.
    run_.undeferredSeconds = deferred ? 0 : run_.undeferredSeconds + (now - previous.value_or(*collectionStart_.get()));
    if (run_.undeferredSeconds < mostUndeferredSeconds) return requestDeferredLocationUpdates(fixes, now);
    trace("%@ ending deferred collection after %0.1fs active collection.", run_.undeferredSeconds);
    finishCollecting();
}

// Smaller is better here. The timestamps are swapped between the two pairs so that the later one
// wins a tie: of two fixes at 10 m the newer is taken, but an older one at 5 m beats both. The
// candidates must not be empty, as the result of the search is dereferenced.
static std::shared_ptr<ULRLocation> mostAccurateThenNewest(const ULRLocations& candidates) {
    return *std::min_element(candidates.begin(), candidates.end(), [](auto& a, auto& b) {
        return std::pair(a->horizontalAccuracy(), b->timestamp()) < std::pair(b->horizontalAccuracy(), a->timestamp());
    });
}

ULRLocations ULRDeferredLocationCollector::groomedLocations(const CLLocations& fixes, Date collectionDate, bool deferred) const {
    ULRLocations locations;
    // A fix without an estimate has an accuracy of -1, and would beat every good one.
    for (auto& fix : fixes)
        if (ULRCLLocationValidCoordinate(fix)) locations.push_back(locationFromFix(fix));
    ulrSortByLocationTimestamp(locations);
    ulrRemoveLocationsNewerThanDate(locations, collectionDate);
    // Keeps the spacing across batches too: after a location of 12:00:00, those from before
    // 12:02:00 go.
    if (run_.lastCollectedLocation)
        ulrRemoveLocationsOlderThanDate(locations, run_.lastCollectedLocation->timestamp() + deferredSpacingInSeconds);

    const auto isCoarse = [](auto& location) { return !location->gpsAccurate(); };
    // Coarse locations go when there is at least one accurate one. If all are coarse they stay,
    // since a rough position is better than none.
    if (!std::all_of(locations.begin(), locations.end(), isCoarse)) std::erase_if(locations, isCoarse);
    ulrSpaceLocationsAtMinimumTimeInterval(locations, deferredSpacingInSeconds, mostAccurateThenNewest);
    // Fixes that were held back are old by nature, so staleness counts against them only in a
    // batch that wasn't deferred.
    if (!deferred) std::erase_if(locations, [](auto& location) { return location->stale(); });
    return locations;
}

void ULRDeferredLocationCollector::collectedLocations(const ULRLocations& locations, bool deferred) {
    run_.totalCollectedLocations += locations.size();
    // The period reported to the monitor begins at the previous hand-out, or at the start of the
    // run for the first. The argument of value_or() is evaluated either way, so collectionStart_
    // must still be set here.
    const Date since = std::exchange(run_.lastMonitorUpdateDate, Date::now()).value_or(*collectionStart_.get());
    handOut(locations, deferred ? ULRCollectorState::Collecting : ULRCollectorState::Undeferred, since);
}

// Deferring

void ULRDeferredLocationCollector::requestDeferredLocationUpdates(const CLLocations& fixes, Date date) {
    auto& window = speedAverageLocations_;
    window.insert(window.end(), fixes.begin(), fixes.end());
    // Keeps the newest ten: with 8 held and 5 added, the first 3 of the 13 are erased.
    if (window.size() > fixesInSpeedWindow) window.erase(window.begin(), window.end() - fixesInSpeedWindow);

    // Tested before the return for an outstanding request, so that a pending deferral can't carry
    // the run past its limit.
    if (const double total = date - *collectionStart_.get(); total >= deferralTimeoutInSeconds) {
        trace("%@ ending deferred collection after %0.1fs total.", total);
        return finishCollecting();
    }
    if (run_.deferRequestDate) return;
    const double speed = averageSpeed();
    if (!isWorthDeferring(speed)) {
        trace("%@ average speed %.1fm/s is zero or exceeds deferral threshold.", speed);
        return finishCollecting();
    }

    const double reach = std::min(speed * deferralTimeoutInSeconds, longestDeferralInMeters);
    // Rounds down to a step of 20 m, but not below 40 m. At 1.5 m/s the reach is 1350 m, which
    // gives 67 steps or 1340 m; at 0.03 m/s it is 27 m, which is raised to 40.
    const double meters = std::max(shortestDeferralInMeters, deferralStepInMeters * std::floor(reach / deferralStepInMeters));
    run_.deferRequestDate = date;
    run_.hasDeferralEnded = false;
    locationManager_->allowDeferredLocationUpdatesUntilTraveled(meters, deferralTimeoutInSeconds);
    trace("%@ requested deferred location updates for %.fm or %.01f minutes.", meters, deferralTimeoutInSeconds / 60);
    tellDelegate("requestedDeferral", format("%@ expired delegate deferred location request.", isa()), WithoutTime::Call, [this, meters] {
        if (const auto listener = delegate.lock())
            listener->deferredCollectorDidRequestDeferringUpdatesUntilTraveled(*this, meters, deferralTimeoutInSeconds);
    });
}

// Fixes without a valid speed are left out of both sum and count. Zero can therefore mean standing
// still or that no speed is known.
double ULRDeferredLocationCollector::averageSpeed() const {
    double sum = 0, count = 0;
    for (auto& fix : speedAverageLocations_) {
        if (!ULRCLLocationValidSpeed(fix)) continue;
        sum += fix->speed;
        ++count;
    }
    return count > 0 ? sum / count : 0;
}

bool ULRDeferredLocationCollector::isWorthDeferring(double speed) const {
    // Because zero is ambiguous, it ends the run only once the window is full; with fewer fixes a
    // deferral is still tried.
    if (speed >= tooFastToDeferInMetersPerSecond || (speed == 0 && speedAverageLocations_.size() == fixesInSpeedWindow)) return false;
    const auto activity = motionManager_->currentActivity();
    return !activity || !(activity->automotive || activity->cycling || activity->running || activity->trueStationary());
}

void ULRDeferredLocationCollector::locationManagerDidFinishDeferredUpdatesWithError(ULRLocationManager&, const NSError& error) {
    if (!arrivedOnWorkThread("locationManager:didFinishDeferredUpdatesWithError:")) return;
    if (!isCollecting() || !canRunGoOn()) return finishCollecting();
    const auto is = [&](CLError code) { return error && error.domain() == kCLErrorDomain && error.code() == code; };
    if (is(kCLErrorDeferredNotUpdatingLocation)) return;

    const Date now = Date::now();
    // Emptying the request date is what lets the next batch ask again. Without an outstanding
    // request the duration comes out as 0.
    const double lasted = now - std::exchange(run_.deferRequestDate, std::nullopt).value_or(now);
    run_.hasDeferralEnded = !error;
    restartExpirationTimer();

    if (is(kCLErrorDeferredCanceled)) return trace("%@ deferred location updates were cancelled.");
    // As after a cancellation, the run goes on; the new attempt is made by the next batch, not
    // here.
    if (is(kCLErrorDeferredFailed)) return trace("%@ deferred location update request failed, trying again.");
    if (error) {
        report(ULRError(ULRErrorDeferralFailure, format("%@ deferred location failure from Location Services.", isa()), error));
        return finishCollecting();
    }
    // A deferral of 893 s is put down to the timeout, one of 640 s to the distance. This affects
    // the log alone.
    if (std::abs(lasted - deferralTimeoutInSeconds) <= deferralTimeoutSlackInSeconds)
        trace("%@ deferred location updates ended. Deferral timeout expired.");
    else
        trace("%@ deferred location updates ended. Target distance was traveled in %0.1fs.", lasted);
}

// Ending

void ULRDeferredLocationCollector::finishCollecting() {
    // Copied out now, because the block for the delegate may run after clearCollectionState() has
    // emptied run_.
    const auto last = run_.lastCollectedLocation ? run_.lastCollectedLocation : run_.fallbackLocation;
    stopUpdates();
    // A run that lost its permission or its background time reports no fallback, but the delegate
    // is still told that it finished.
    if (canRunGoOn()) {
        if (run_.totalCollectedLocations > 0) {
            trace("%@ finished collection after %lu locations.", run_.totalCollectedLocations);
        } else if (run_.fallbackLocation) {
            collectedLocations({run_.fallbackLocation}, false);
            trace("%@ finished collection without a reportable location, using fallback.");
        } else {
            trace("%@ finished collection without a reportable location and no fallback.");
        }
    }
    tellDelegate("finishedDeferral", format("%@ expired delegate deferred location finish.", isa()), WithoutTime::Call, [this, last] {
        if (const auto listener = delegate.lock()) listener->deferredCollectorDidFinishDeferringWithLastCollectedLocation(*this, last);
    });
    // Has to come after the fallback is handed out, which needs collectionStart_. The speed window
    // is left alone, so the next run begins with the speeds of this one.
    clearCollectionState();
}

void ULRDeferredLocationCollector::stopUpdates() {
    locationManager_->disallowDeferredLocationUpdates();
    ULRLocationCollector::stopUpdates();
}

void ULRDeferredLocationCollector::clearCollectionState() {
    expirationTimer_.stop();
    warmUpTask_.finish();
    run_ = {};
    collectionStart_ = std::optional<Date>();
}

}  // namespace dulm
