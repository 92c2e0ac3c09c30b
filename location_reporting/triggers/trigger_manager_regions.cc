/*
 * Keeps the regions and visits that the system is to watch. The ring needs a fix at its centre, so
 * updateLocationRegionTriggers only starts an attempt, and the ring is placed when a location
 * arrives. The timer marks an attempt as running, and each way out goes through
 * endLocationRegionUpdateAttempt. The beacon region needs no fix and is set or removed directly.
 * triggerRegions_ mirrors what the system was asked to monitor, and the monitor hears of changes
 * after a whole step.
 */
#include "location_reporting/triggers/trigger_manager.h"
#include "location_reporting/triggers/trigger_regions.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/device.h"

namespace dulm {

// Kept in the user defaults, so that a recent ring is known after a new launch, when ringDate_ is
// empty.
constexpr const char* lastRingDateKey = "ULRTriggerManagerLastRegionUpdateDate";
constexpr double ringIsRecentForSeconds = 300;
constexpr Duration longestRegionUpdateAttempt = 45s;
constexpr double beaconRepetitionWindowInSeconds = 180;
constexpr int beaconTriggersThatRepeat = 4;

namespace {

/// What is said once in a process.
struct OlderSystemNotices : NSObject {
    std::atomic<bool> ofBeacons = false, ofVisits = false;
};

std::vector<std::shared_ptr<CLRegion>> systemRegionsOf(const ULRSet<ULRRegion>& regions) {
    std::vector<std::shared_ptr<CLRegion>> system;
    for (auto& region : regions) system.push_back(region->region());
    return system;
}

}  // namespace

// The ring

bool ULRTriggerManager::isLocationRefused() {
    const CLAuthorizationStatus status = ULRLocationManager::authorizationStatus();
    // An undecided permission may still become Always and isn't a refusal. Permission only while
    // in use is one, because regions have to wake the application in the background.
    const bool mayBeAlways = status == kCLAuthorizationStatusAuthorizedAlways || status == kCLAuthorizationStatusNotDetermined;
    return !CLLocationManager::locationServicesEnabled() || !mayBeAlways;
}

bool ULRTriggerManager::isWaitingForPrompt() {
    // Only a prompt that is unanswered and may not be shown yet holds things up. One that may be
    // shown does not.
    return !ULRLocationManager::isLocationServicesPromptComplete() && !ULRLocationManager::isLocationServicesPromptAllowed();
}

void ULRTriggerManager::setLocationTriggerRegionsForLocation(const Fix& fix) {
    // Returns without a change, so a ring that is already there stays.
    if (!shouldUseLocationRegionTriggers() || isLocationRefused() || isWaitingForPrompt() || locationRegionsPaused_) return;
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // The age is that of the last ring's fix. Without a stored date it is enormous, so the ring
    // isn't recent; a negative age, after the clock was set back, isn't either. 299 seconds is
    // recent, 300 is not.
    const double lastRingAge = Date::now() - defaults.dateForKey(lastRingDateKey).value_or(Date::distantPast());
    const auto ring = ULRRingAround(fix, {.lastRingIsRecent = lastRingAge >= 0 && lastRingAge < ringIsRecentForSeconds,
                                          .activity = shouldUseMotionTriggerAdjustment() ? motionManager_->currentActivity() : nullptr,
                                          .largestRadius = locationManager_->maximumRegionMonitoringDistance()});
    // The monitor isn't told of the moment without a ring, but gets the finished one below. This
    // also clears ringDate_, which is why the new date is set afterwards.
    removeAllLocationTriggerRegions(false);
    for (auto& region : ring) addTriggerRegion(region);

    ringDate_ = fix->timestamp;
    triggerRegionCreateLocationCache_->setLocation(ULRLocation::create({.location = fix}));
    defaults.setObject(fix->timestamp, lastRingDateKey);
    defaults.synchronize();
    trace("%@ updated location trigger regions.");
    updateMonitorWithCurrentTriggerRegions(false);
}

// The attempt to get a fix for it

void ULRTriggerManager::updateLocationRegionTriggers() {
    const bool isUsed = shouldUseLocationRegionTriggers();
    if (isUsed) noteEnabled(locationRegionTriggers_, true, "%@ enabling location region triggers.");
    if (!isUsed || locationRegionsPaused_) {
        // Ends a running attempt and forgets what is pending, also when the triggers are only
        // paused.
        locationRegionUpdateAttemptFailed();
        removeAllLocationTriggerRegions(true);
        if (!isUsed) noteEnabled(locationRegionTriggers_, false, "%@ disabling location region triggers.");
        return;
    }
    // An old ring is left in place here; only the attempt is given up.
    if (isLocationRefused()) return locationRegionUpdateAttemptFailed();
    // A running attempt keeps its deadline. A crossing 30 seconds into it joins what is pending
    // and has the remaining 15 seconds to get a fix.
    if (attemptTimer_.isSet()) return;
    if (isWaitingForPrompt()) {
        pending_ = {};  // no attempt's end would forget it, and it would claim the next significant change as its fix
        return;
    }

    trace("%@ starting location trigger region update attempt.");
    // Started before the task is asked for, so that whichever way the attempt fails, the same
    // ending stops it.
    attemptTimer_.start(longestRegionUpdateAttempt, weakly(this, [this] { locationRegionUpdateAttemptFailed(true); }));
    const char* const what = "updateLocationRegionTriggers";
    // If the background task can't be held, the attempt ends before any updates are started.
    if (!attemptTask_.hold(backgroundTask(what, [this] { locationRegionUpdateAttemptFailed(); })))
        return locationRegionUpdateAttemptFailed();
    locationManager_->startUpdatingLocationWithPurpose(purpose(what));
}

void ULRTriggerManager::locationRegionUpdateAttemptFailed(bool timedOut) {
    trace(timedOut ? "%@ location trigger region update timeout." : "%@ location trigger region update failed.");
    // The time-out differs only in its line. No trigger is lost, since crossings and heartbeats
    // fire before their attempt; only the report to the monitor is.
    endLocationRegionUpdateAttempt();
}

void ULRTriggerManager::endLocationRegionUpdateAttempt() {
    if (attemptTimer_.isSet()) trace("%@ ended location trigger region update.");
    // Stops the continuous updates alone. The monitoring of significant changes is a separate
    // service and goes on.
    locationManager_->stopUpdatingLocation();
    attemptTimer_.stop();
    attemptTask_.finish();
    // Whoever still needs this must copy it first. If it stayed, the next significant change would
    // be reported as a crossing or a heartbeat.
    pending_ = {};
}

// Beacons

bool ULRTriggerManager::shouldUseBeaconRegionTriggers() const {
    if (UIDevice::current().systemVersionIsAtLeast("8.0")) return beaconRegionTriggersSupported() && beaconRegionTriggersAllowed();
    // The exchange lets only the first caller in the process write the line, even if several ask
    // at once.
    if (!shared<OlderSystemNotices>().ofBeacons.exchange(true)) trace("%@ avoiding beacon region triggers on older iOS.");
    return false;
}

void ULRTriggerManager::updateBeaconTriggerRegions() {
    if (!shouldUseBeaconRegionTriggers()) {
        removeAllBeaconTriggerRegions(true);
        forgetBeaconTriggers();
        return noteEnabled(beaconRegionTriggers_, false, "%@ disabling beacon region triggers.");
    }
    if (areBeaconTriggersRepeating()) {
        if (beaconRegionTriggers_.enabled) trace("%@ disabling beacon triggers due to repetition.");
        // The cache is kept, and so is the enabled mark. The region comes back at the first update
        // after the crossings have grown old or were forgotten; no timer is set for that.
        return removeAllBeaconTriggerRegions(true);
    }
    // Added only if it is absent, so that the many calls of this method don't start the monitoring
    // again.
    if (const auto region = ULRBeaconTriggerRegion(); !triggerRegions_.contains(region)) {
        addTriggerRegion(region);
        updateMonitorWithCurrentTriggerRegions(false);
    }
    noteEnabled(beaconRegionTriggers_, true, "%@ enabling beacon region triggers.");
}

bool ULRTriggerManager::areBeaconTriggersRepeating() {
    std::map<std::string, int> recent;
    for (auto& entry : beaconTriggerCache_->beaconTriggerEntries()) {
        if (Date::now() - entry->triggerTimestamp > beaconRepetitionWindowInSeconds) continue;
        // Counted for each identifier, entries and exits alike. Three crossings within 180 seconds
        // and one from 200 seconds ago make 3, which is no repetition; a fourth recent one makes
        // it true.
        if (++recent[entry->beaconRegion->identifier()] == beaconTriggersThatRepeat) return true;
    }
    return false;
}

// Visits

void ULRTriggerManager::updateVisitTriggers() {
    if (visitTriggersAllowed() && !visitTriggersSupported() && !shared<OlderSystemNotices>().ofVisits.exchange(true))
        trace("%@ avoiding visit triggers on older iOS.");
    if (!shouldUseVisitTriggers()) return removeVisitTriggers();
    noteEnabled(visitTriggers_, true, "%@ enabling visit triggers.");
    locationManager_->startMonitoringVisits();
}

void ULRTriggerManager::removeVisitTriggers() {
    // Also called when visits were never started: then the line is left out, and stopping has no
    // effect.
    noteEnabled(visitTriggers_, false, "%@ disabling visit triggers.");
    locationManager_->stopMonitoringVisits();
}

// The regions that are monitored

ULRTriggerManager::Regions ULRTriggerManager::triggerRegions(bool (*hasIdentifier)(const std::string&)) const {
    // A set of its own, so that the caller can erase from triggerRegions_ while going through it.
    Regions found;
    for (auto& region : triggerRegions_)
        if (hasIdentifier(region->identifier())) found.insert(region);
    return found;
}

void ULRTriggerManager::addTriggerRegion(const std::shared_ptr<ULRRegion>& region) {
    locationManager_->startMonitoringForRegion(region->region());
    triggerRegions_.insert(region);
}

bool ULRTriggerManager::removeTriggerRegions(const Regions& regions) {
    for (auto& region : regions) {
        // The system and the set are changed together. The regions passed in must not be
        // triggerRegions_ itself, since erasing would disturb the loop.
        locationManager_->stopMonitoringForRegion(region->region());
        triggerRegions_.erase(region);
    }
    return !regions.empty();
}

void ULRTriggerManager::removeAllTriggerRegions() {
    if (triggerRegions_.empty()) return;
    // Only the two known kinds are removed, so strays must have been taken out before. Both go
    // silently, and the monitor is told once at the end.
    removeAllLocationTriggerRegions(false);
    removeAllBeaconTriggerRegions(false);
    updateMonitorWithCurrentTriggerRegions(false);
}

void ULRTriggerManager::removeAllLocationTriggerRegions(bool notifyingMonitor) {
    const bool hadAny = removeTriggerRegions(triggerRegions(ULRIsLocationRegionIdentifier));
    // Without a date, the next collected location may set a ring, however old it is.
    ringDate_.reset();
    if (!notifyingMonitor) return;
    if (hadAny) trace("%@ location trigger regions removed.");
    updateMonitorWithCurrentTriggerRegions(false);
}

void ULRTriggerManager::removeAllBeaconTriggerRegions(bool notifyingMonitor) {
    const bool hadAny = removeTriggerRegions(triggerRegions(ULRIsBeaconRegionIdentifier));
    if (!notifyingMonitor) return;
    if (hadAny) trace("%@ beacon trigger regions removed.");
    updateMonitorWithCurrentTriggerRegions(false);
}

void ULRTriggerManager::updateMonitorWithCurrentTriggerRegions(bool forced) {
    // Nothing is remembered as told while there is no monitor, so one that comes later doesn't
    // miss a change.
    if (!monitor()) return;
    // Before the first report the remembered set is missing rather than empty, so even an empty
    // ring is reported once. After that only a difference or a forced update is.
    if (const Regions ring = triggerRegions(ULRIsLocationRegionIdentifier); forced || ring != lastMonitorLocationRegions_) {
        lastMonitorLocationRegions_ = ring;
        trace("%@ monitor updated with %lu location trigger regions.", ring.size());
        // The set goes along as a copy, so the monitor gets it as it was now, even if the regions
        // change before the call.
        tellMonitor("updateMonitorWithLocationRegions", WithoutTime::Call,
                    [ring](auto& monitor) { monitor.updatedLocationTriggerRegions(systemRegionsOf(ring)); });
    }
    if (const Regions beacons = triggerRegions(ULRIsBeaconRegionIdentifier); forced || beacons != lastMonitorBeaconRegions_) {
        lastMonitorBeaconRegions_ = beacons;
        trace("%@ monitor updated with %lu beacon trigger regions.", beacons.size());
        tellMonitor("updateMonitorWithBeaconRegions", WithoutTime::Call,
                    [beacons](auto& monitor) { monitor.updatedBeaconTriggerRegions(systemRegionsOf(beacons)); });
    }
}

}  // namespace dulm
