/*
 * Holds what the collectors share: whether a run may begin, how fixes become locations, how these
 * reach the delegate and the monitor, and how a run ends early. beginRun() sets collectionStart_,
 * which marks the run as under way until the subclass clears it in clearCollectionState().
 * Failures and authorization changes end a run in one of two ways: finishCollecting(), which is
 * left to the subclass, or abortRun(), which stops the updates and clears the state without
 * reporting.
 */
#include "location_reporting/collectors/location_collector.h"

#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr const char* lastCollectionStartKey = "ULRLastCollectionStart";
constexpr double secondsBetweenCollections = 120;

ULRLocationCollector::ULRLocationCollector(const std::shared_ptr<Delegate>& delegate, const Setup& setup)
    : ULRComponent(delegate, setup), delegate(delegate), powerObserver_(setup.powerObserver) {}

void ULRLocationCollector::setUp() {
    locationManager_->setDistanceFilter(kCLDistanceFilterNone);
    locationManager_->setDesiredAccuracy(kCLLocationAccuracyBest);
    locationManager_->setActivityType(CLActivityTypeFitness);
}

// Beginning

void ULRLocationCollector::setLastCollectionStartDate(Date date) {
    NSUserDefaults::standardUserDefaults().setObject(date, lastCollectionStartKey);
    NSUserDefaults::standardUserDefaults().synchronize();
}

// Both refusals leave the state untouched. The flag skips the waiting time but not the check for a
// run under way.
bool ULRLocationCollector::beginRun(bool ignoringLastCollectionStart) {
    if (isCollecting()) {
        trace("%@ skipping collection start, already collecting.");
        return false;
    }
    const auto lastStart = NSUserDefaults::standardUserDefaults().dateForKey(lastCollectionStartKey);
    // The date is that of the last start, not of the last end: after a start at 12:00:00, an
    // attempt at 12:01:30 is refused even if that run was over in seconds.
    if (!ignoringLastCollectionStart && !isTimeAgain(lastStart, secondsBetweenCollections)) {
        trace("%@ skipping collection start, too soon.");
        return false;
    }
    const Date now = Date::now();
    collectionStart_ = std::optional(now);
    setLastCollectionStartDate(now);
    // The run counts as begun before the user has answered; a refusal comes back through the
    // callbacks below and ends it.
    locationManager_->requestAlwaysAuthorization();
    return true;
}

// Locations

std::shared_ptr<ULRLocation> ULRLocationCollector::locationFromFix(const std::shared_ptr<CLLocation>& fix) const {
    return ULRLocation::create({.location = fix, .powerReading = powerObserver_->powerReading(), .sourceTimestamp = Date::now()});
}

std::shared_ptr<ULRLocation> ULRLocationCollector::locationIfFreshAndValid(const std::shared_ptr<CLLocation>& fix) const {
    return !ULRCLLocationStale(fix) && ULRCLLocationValidCoordinate(fix) ? locationFromFix(fix) : nullptr;
}

void ULRLocationCollector::handOut(const ULRLocations& locations, ULRCollectorState state, Date since) {
    const auto dropped = format("%@ dropping %lu collected locations due to background task expiration.", isa(), locations.size());
    // The block has its own copy of the list, and looks the delegate up when it runs, so a
    // delegate that is gone by then is skipped.
    tellDelegate("collectedLocations", dropped, WithoutTime::Drop, [this, locations] {
        if (const auto listener = delegate.lock()) listener->locationCollectorCollectedLocations(*this, locations);
    });

    // The rest serves the monitor alone, so the plain fixes aren't gathered without one.
    if (!monitor()) return;
    CLLocations fixes;
    for (auto& location : locations) fixes.push_back(location->location);
    const Date end = Date::now();
    trace("%@ collected %lu locations\n\tcollector state: %ld\n\tcollection start: %@\n\tcollection end: %@", fixes.size(), int(state),
          ulrDescription(since), ulrDescription(end));
    tellMonitor("collectionMonitor", WithoutTime::Drop, [=](auto& monitor) { monitor.collectedLocations(fixes, state, since, end); });
}

// Ending early

Result<> ULRLocationCollector::abortCollecting() {
    // abortRun() touches the state of the run, so it is taken to the work thread, and the caller
    // waits until it is done.
    return workThread_->performSynchronousErrorBlock([this] {
        abortRun();
        return Result<>();
    });
}

void ULRLocationCollector::abortRun() {
    // Makes a second abort, or one while idle, harmless: updates aren't stopped twice.
    if (!isCollecting()) return;
    trace("%@ aborting location collection.");
    stopUpdates();
    clearCollectionState();
}

void ULRLocationCollector::locationManagerDidFailWithError(ULRLocationManager&, const NSError& error) {
    if (!arrivedOnWorkThread("locationManager:didFailWithError:")) return;
    // Comes before the error is looked at, since a run that can't go on has to end whatever the
    // failure was.
    if (isCollecting() && !canRunGoOn()) return finishCollecting();
    switch (ULRLocationFailureOf(error)) {
        case ULRLocationFailure::NotKnownYet:
            return;
        case ULRLocationFailure::PromptNotAllowed:
            return abortRun();
        case ULRLocationFailure::Denied:
            return finishCollecting();
        case ULRLocationFailure::Other:
            // Reported without ending the run, so later fixes are still taken.
            report(ULRError(ULRErrorCollectorLocationFailure, format("%@ failure from Location Services.", isa()), error));
    }
}

void ULRLocationCollector::locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus status) {
    if (!arrivedOnWorkThread("locationManager:didChangeAuthorizationStatus:")) return;
    // Any status other than "always" ends a run, including one that allows use in the foreground.
    if (isCollecting() && (!canRunGoOn() || status != kCLAuthorizationStatusAuthorizedAlways)) finishCollecting();
}

void ULRLocationCollector::deniedLocationServicesPromptFromLocationManager(ULRLocationManager&) {
    if (arrivedOnWorkThread("deniedLocationServicesPromptFromLocationManager:", "ULRLocationManagerDelegate")) abortRun();
}

}  // namespace dulm
