/*
 * Keeps what one client wants to hear of, and passes on to its delegate what the shared
 * `LocationService` finds. A start of updates or significant changes sets a flag, asks for the
 * permission and has `tellHowThingsStand` give a first answer. `takeFixes` sifts fixes by these
 * flags and tells them, or holds them while a deferral runs. Starts and stops change the flags
 * under the service's `lock_`, which is taken again by nested calls (`range` stops regions while
 * holding it), so it has to be recursive. The delegate is reached through `tell` alone, later, on
 * the manager's loop.
 */
#include "platform/location/location_manager.h"

#include "platform/location/location_service.h"

namespace dulm {

constexpr double significantChangeInMeters = 500;
constexpr Duration rangingInterval = 1s;

static NSError locationError(CLError code) { return NSError(kCLErrorDomain, code); }
static LocationService::Capabilities locationCapabilities() { return LocationService::current().capabilities; }

CLAuthorizationStatus CLLocationManager::authorizationStatus() { return LocationService::current().authorization(); }
bool CLLocationManager::locationServicesEnabled() { return LocationService::current().isEnabled(); }
bool CLLocationManager::significantLocationChangeMonitoringAvailable() { return locationCapabilities().significantChanges; }
bool CLLocationManager::deferredLocationUpdatesAvailable() { return locationCapabilities().deferredUpdates; }
bool CLLocationManager::isRangingAvailable() { return locationCapabilities().beacons; }
bool CLLocationManager::isAlwaysAuthorizationRequestAvailable() { return locationCapabilities().alwaysAuthorization; }
bool CLLocationManager::isVisitMonitoringAvailable() { return locationCapabilities().visits; }

// A class that is neither kind of region gives false.
bool CLLocationManager::isMonitoringAvailableForClass(Class regionClass) {
    if (regionClass.isKindOf(typeid(CLBeaconRegion))) return locationCapabilities().beacons;
    return regionClass.isKindOf(typeid(CLCircularRegion)) && locationCapabilities().circularRegions;
}

// Holds on to the service and the loop that are current now, so the thread on which a manager is
// made decides where its delegate is called.
CLLocationManager::CLLocationManager() : service_(strong(&LocationService::current())), loop_(RunLoop::current().queue()) {}

void CLLocationManager::didMake() {
    std::lock_guard guard(service_->lock_);
    service_->add(*this);
}

// The timers were handed to the loop, so they are called off here rather than left to fire for a
// manager that is gone.
CLLocationManager::~CLLocationManager() {
    if (ranging_) ranging_->invalidate();
    if (deferral_) deferral_->timeout->invalidate();
}

// Read under one lock, so that the five answers belong to the same moment.
CLLocationManager::Activities CLLocationManager::activities() const {
    std::lock_guard guard(service_->lock_);
    return {updating_, monitorsSignificantChanges_, monitorsVisits_, deferral_.has_value(), !ranged_.empty()};
}

// Telling

void CLLocationManager::tell(std::function<void(CLLocationManagerDelegate&, CLLocationManager&)> call) {
    // Queued instead of called in place, because callers may hold the service's lock and be
    // halfway through a change. The delegate is looked up when the call runs: one that was set in
    // the meantime is told, and one that has gone is not.
    loop_->async(weakly(this, [this, call = std::move(call)] {
        if (const auto listener = delegate.get().lock()) call(*listener, *this);
    }));
}

void CLLocationManager::tellError(const NSError& error) {
    tell([error](auto& listener, auto& self) { listener.locationManagerDidFailWithError(self, error); });
}

void CLLocationManager::tellFixes(const CLLocations& fixes) {
    // `takeFixes` and `finishDeferral` may well come with an empty list; the delegate isn't
    // bothered with it.
    if (!fixes.empty()) tell([fixes](auto& listener, auto& self) { listener.locationManagerDidUpdateLocations(self, fixes); });
}

void CLLocationManager::tellDeferralEnded(const NSError& error) {
    tell([error](auto& listener, auto& self) { listener.locationManagerDidFinishDeferredUpdatesWithError(self, error); });
}

/// After a start, and after a change of the permission.
void CLLocationManager::tellHowThingsStand() {
    // Visits and ranging alone get no first answer.
    if (!updating_ && !monitorsSignificantChanges_) return;
    if (service_->isRefused()) return tellError(locationError(kCLErrorDenied));
    if (!service_->isAllowed()) return;  // the user hasn't answered yet
    // The fix goes through `takeFixes`, so filters and a running deferral apply to it as well.
    // That there is none yet is told only to those who asked for updates; for significant changes
    // alone it stays quiet.
    if (const auto fix = service_->measureAgain())
        takeFixes({fix});
    else if (updating_)
        tellError(locationError(kCLErrorLocationUnknown));
}

// Permission

void CLLocationManager::requestWhenInUseAuthorization() { service_->askFor(kCLAuthorizationStatusAuthorizedWhenInUse); }
void CLLocationManager::requestAlwaysAuthorization() { service_->askFor(kCLAuthorizationStatusAuthorizedAlways); }
void CLLocationManager::startUpdatingHeading() { service_->askFor(kCLAuthorizationStatusAuthorizedAlways); }

// Fixes

std::shared_ptr<CLLocation> CLLocationManager::location() const {
    // The last fix the service has, without measuring anew. Without permission it is null, even if
    // there is a fix.
    std::lock_guard guard(service_->lock_);
    return service_->isAllowed() ? service_->fix_ : nullptr;
}

// Belongs to the service, so it affects all managers that use it, not a single one.
void CLLocationManager::interceptUpdates(Interception interception) { LocationService::current().interception_ = std::move(interception); }

void CLLocationManager::startUpdatingLocation() {
    // The interceptor takes the place of the start. To go on with it, it has to call
    // `systemStartUpdatingLocation`, as this method would lead to the interceptor again.
    if (const auto intercepted = service_->interception_.get().start) return intercepted(*this);
    systemStartUpdatingLocation();
}

void CLLocationManager::stopUpdatingLocation() {
    if (const auto intercepted = service_->interception_.get().stop) return intercepted(*this);
    systemStopUpdatingLocation();
}

void CLLocationManager::systemStartUpdatingLocation() {
    std::lock_guard guard(service_->lock_);
    // A second start changes nothing: the last update is still remembered and no first answer is
    // given again.
    if (std::exchange(updating_, true)) return;
    // With nothing to compare with, the first fix passes whatever the distance filter is.
    lastUpdate_ = nullptr;
    service_->askFor(kCLAuthorizationStatusAuthorizedAlways);
    tellHowThingsStand();
}

void CLLocationManager::systemStopUpdatingLocation() {
    std::lock_guard guard(service_->lock_);
    updating_ = false;
    // Fixes held back so far are still delivered, before the error. Without a deferral this does
    // nothing.
    finishDeferral(locationError(kCLErrorDeferredCanceled));
}

void CLLocationManager::startMonitoringSignificantLocationChanges() {
    std::lock_guard guard(service_->lock_);
    if (std::exchange(monitorsSignificantChanges_, true)) return;
    lastSignificantChange_ = nullptr;
    service_->askFor(kCLAuthorizationStatusAuthorizedAlways);
    tellHowThingsStand();
}

void CLLocationManager::stopMonitoringSignificantLocationChanges() {
    std::lock_guard guard(service_->lock_);
    monitorsSignificantChanges_ = false;
}

// Compares with the last fix that passed, not the last one measured, so small steps add up: at 100
// m, fixes after 0, 60 and 120 m along a straight line let the first and the third through. A fix
// that passes becomes the new `last`.
static bool hasMovedOn(std::shared_ptr<CLLocation>& last, const std::shared_ptr<CLLocation>& fix, double atLeastMeters) {
    if (last && last->distanceFromLocation(*fix) < atLeastMeters) return false;
    last = fix;
    return true;
}

bool CLLocationManager::wantsAsUpdate(const std::shared_ptr<CLLocation>& fix) {
    if (!updating_ || !service_->isAllowed()) return false;
    // Kept because `hasMovedOn` overwrites `lastUpdate_`, and the way travelled is measured from
    // the old one.
    const auto before = lastUpdate_;
    if (!hasMovedOn(lastUpdate_, fix, distanceFilter)) return false;
    // Only fixes that pass the filter count, with the whole way since the one before. The first
    // has none before it and takes nothing off.
    if (deferral_ && before) deferral_->metersLeft -= before->distanceFromLocation(*fix);
    return true;
}

bool CLLocationManager::wantsAsSignificantChange(const std::shared_ptr<CLLocation>& fix) {
    // Stricter than for updates: here the permission has to be the one for always.
    if (!monitorsSignificantChanges_ || !service_->isAlwaysAllowed() || !service_->capabilities.get().significantChanges) return false;
    return hasMovedOn(lastSignificantChange_, fix, significantChangeInMeters);
}

void CLLocationManager::takeFixes(const CLLocations& fixes) {
    CLLocations wanted;
    for (auto& fix : fixes) {
        // Both questions are asked before the `||`, since each remembers the fix it accepts.
        // Inside it, an accepted update would keep `lastSignificantChange_` from moving on. A fix
        // wanted for both reasons is still told once.
        const bool isUpdate = wantsAsUpdate(fix);
        const bool isSignificant = wantsAsSignificantChange(fix);
        if (isUpdate || isSignificant) wanted.push_back(fix);
    }
    if (!deferral_) return tellFixes(wanted);
    deferral_->held.insert(deferral_->held.end(), wanted.begin(), wanted.end());
    // The distance is covered, so the deferral ends without an error and hands over what it held,
    // this batch included.
    if (deferral_->metersLeft <= 0) finishDeferral({});
}

// Deferring

void CLLocationManager::allowDeferredLocationUpdatesUntilTraveled(double meters, double timeout) {
    std::lock_guard guard(service_->lock_);
    // A deferral that can't begin is reported as one that has ended; one already running is left
    // alone by both refusals.
    if (!service_->capabilities.get().deferredUpdates) return tellDeferralEnded(locationError(kCLErrorDeferredFailed));
    if (!updating_) return tellDeferralEnded(locationError(kCLErrorDeferredNotUpdatingLocation));
    // There is one deferral at a time. The old one delivers its fixes and ends as cancelled before
    // the new one begins.
    finishDeferral(locationError(kCLErrorDeferredCanceled));
    const auto expire = [this] {
        // The timer fires from the loop, where nobody holds the lock yet.
        std::lock_guard inner(service_->lock_);
        finishDeferral({});
    };
    deferral_ = Deferral{meters, loop_->after(durationFromSeconds(timeout), weakly(this, expire))};
}

void CLLocationManager::disallowDeferredLocationUpdates() {
    std::lock_guard guard(service_->lock_);
    finishDeferral(locationError(kCLErrorDeferredCanceled));
}

void CLLocationManager::finishDeferral(const NSError& error) {
    // Emptied first, so that whichever comes second of timeout, distance and cancelling finds
    // nothing, and the end is told once. The fixes are queued before the end, so the delegate has
    // them all when it hears of it.
    const auto deferral = std::exchange(deferral_, std::nullopt);
    if (!deferral) return;
    deferral->timeout->invalidate();
    tellFixes(deferral->held);
    tellDeferralEnded(error);
}

// Visits and regions

void CLLocationManager::startMonitoringVisits() {
    std::lock_guard guard(service_->lock_);
    monitorsVisits_ = true;
    service_->askFor(kCLAuthorizationStatusAuthorizedAlways);
}

void CLLocationManager::stopMonitoringVisits() {
    std::lock_guard guard(service_->lock_);
    monitorsVisits_ = false;
}

void CLLocationManager::startMonitoringForRegion(const std::shared_ptr<CLRegion>& region) {
    std::lock_guard guard(service_->lock_);
    service_->askFor(kCLAuthorizationStatusAuthorizedAlways);
    // The manager keeps no list of its own: the service holds the regions and forgets them by
    // identifier. A refusal comes back as a value and reaches the delegate later, not the caller.
    const std::optional<CLError> refusal = service_->monitor(*region);
    if (!refusal) return;
    tell([region, error = locationError(*refusal)](auto& listener, auto& self) {
        listener.locationManagerMonitoringDidFailForRegion(self, region, error);
    });
}

void CLLocationManager::stopMonitoringForRegion(const std::shared_ptr<CLRegion>& region) { service_->forget(region->identifier); }
std::vector<std::shared_ptr<CLRegion>> CLLocationManager::monitoredRegions() const { return service_->regions(); }
double CLLocationManager::maximumRegionMonitoringDistance() const { return service_->capabilities.get().largestRadius; }

// Ranging

void CLLocationManager::startRangingBeaconsInRegion(const std::shared_ptr<CLBeaconRegion>& region) {
    std::lock_guard guard(service_->lock_);
    service_->askFor(kCLAuthorizationStatusAuthorizedAlways);
    // A region with the same identifier replaces the earlier one.
    ranged_[region->identifier] = region;
    // One timer serves all regions. The first report comes after an interval, not at once.
    if (!ranging_) ranging_ = loop_->after(rangingInterval, weakly(this, [this] { range(); }), rangingInterval);
}

void CLLocationManager::stopRangingBeaconsInRegion(const std::shared_ptr<CLBeaconRegion>& region) {
    std::lock_guard guard(service_->lock_);
    ranged_.erase(region->identifier);
    // The last region takes the timer with it; the next start makes a new one.
    if (ranged_.empty() && ranging_) std::exchange(ranging_, nullptr)->invalidate();
}

void CLLocationManager::range() {
    std::lock_guard guard(service_->lock_);
    // As long as the user hasn't answered, neither branch below applies: nothing is told and the
    // regions stay.
    const bool cannot = service_->isRefused() || !service_->capabilities.get().beacons;
    // Goes through a copy, because stopping a region erases it from `ranged_` and would pull the
    // entry from under the loop.
    for (const auto& entry : decltype(ranged_)(ranged_)) {
        const auto region = entry.second;
        if (cannot) {
            // Dropped as it fails, so the failure is told once for a region and not at every
            // interval.
            CLLocationManager::stopRangingBeaconsInRegion(region);
            tell([region](auto& listener, auto& self) {
                listener.locationManagerRangingBeaconsDidFailForRegion(self, region, locationError(kCLErrorRangingUnavailable));
            });
        } else if (service_->isAllowed()) {
            // What is heard is asked for now, under the lock, and not when the delegate gets its
            // turn.
            tell([region, heard = service_->beaconsIn(*region)](auto& listener, auto& self) {
                listener.locationManagerDidRangeBeacons(self, heard, region);
            });
        }
    }
}

}  // namespace dulm
