/*
 * Switches on and off what the system is to wake the application for, and keeps the heartbeat that
 * steps in when nothing else has fired. The public calls change their flags at once on the
 * caller's thread and post the slower rest, so a posted step looks at the flags again before it
 * acts. Regions, timers and caches are touched in the posted steps. A trigger goes out through
 * fireTrigger, which also pushes the heartbeat back.
 */
#include "location_reporting/triggers/trigger_manager.h"

#include <cmath>

#include "location_reporting/triggers/trigger_regions.h"

namespace dulm {

constexpr double triggerDistanceFilterInMeters = 10;
// In seconds.
constexpr double activeHeartBeat = 120, heartBeatAfterBackgroundTime = 120, shortestIdleHeartBeat = 600, longestIdleHeartBeat = 1200;

void ULRTriggerManager::setUp() {
    beaconTriggerCache_ = makeCache<ULRBeaconTriggerCache>();
    lastSLCLocationCache_ = makeCache<ULRLastSLCLocationCache>();
    triggerRegionCreateLocationCache_ = makeCache<ULRTriggerRegionCreateLocationCache>();

    locationManager_->setDistanceFilter(triggerDistanceFilterInMeters);
    locationManager_->setDesiredAccuracy(kCLLocationAccuracyNearestTenMeters);
    locationManager_->setActivityType(CLActivityTypeFitness);
    // Held weakly, since this object owns the motion manager and would otherwise be kept alive by
    // it.
    motionManager_->delegate = std::weak_ptr<ULRMotionActivityManagerDelegate>(strong(this));
    // Core Location goes on monitoring regions after the program has ended, so those with our
    // prefix are taken over. ringDate_ stays empty for them, which lets a collected location of
    // whatever age replace the ring.
    for (auto& region : locationManager_->monitoredRegions())
        if (region->identifier.starts_with(ULRTriggerRegionPrefix)) triggerRegions_.insert(ULRRegion::regionWithCLRegion(*region));
    updateMonitorState();
}

void ULRTriggerManager::updateMonitorState() {
    post([this, task = backgroundTask("updateMonitor")] {
        // Forced, so that the monitor hears both sets even if they equal what it was last told.
        updateMonitorWithCurrentTriggerRegions(true);
        task.markFinished();
    });
}

// Starting and stopping

Result<> ULRTriggerManager::startTriggers() {
    if (!triggersSupported())
        return ULRError(ULRErrorTriggersUnavailable,
                        format("%@ location triggers require iOS significant location change service.", isa()));
    std::lock_guard guard(lock_);
    // The old value is taken now, not when the step runs. It only silences the "started" lines: a
    // second start goes through the whole arming again.
    post([this, wasStarted = started_.exchange(true)] { arm(wasStarted); });
    return {};
}

void ULRTriggerManager::arm(bool wasStarted) {
    // A stop may have come before this step ran, and then its own disarm clears up.
    if (!started_) return;
    // From here on fixes, crossings and visits count again.
    isDisarmed_ = false;
    locationManager_->requestAlwaysAuthorization();
    locationManager_->startMonitoringSignificantLocationChanges();
    if (!wasStarted) trace("%@ started SLC triggers.");

    armRegions(wasStarted);
    if (visitTriggersAllowed()) {
        updateVisitTriggers();
        if (!wasStarted) trace("%@ started visit triggers.");
    } else {
        removeVisitTriggers();
    }
    resetHeartBeat();
}

/// The regions that are there stay, if they are just those that are wanted.
void ULRTriggerManager::armRegions(bool wasStarted) {
    // setUp takes regions over by their prefix alone, so some may be neither of the ring nor a
    // beacon region. They have to go first, because the removals by kind further down don't find
    // them.
    const auto isStray = [](const std::string& name) { return !ULRIsLocationRegionIdentifier(name) && !ULRIsBeaconRegionIdentifier(name); };
    const bool hadStrays = removeTriggerRegions(triggerRegions(isStray));
    if (!locationRegionTriggersSupported() && !beaconRegionTriggersSupported()) return removeAllTriggerRegions();

    // These keep their values through the removals below. A ring that was there but isn't wanted
    // therefore still differs in the comparison, and the regions are set up afresh instead of
    // being resumed.
    const bool hasRing = !triggerRegions(ULRIsLocationRegionIdentifier).empty();
    const bool hasBeacon = !triggerRegions(ULRIsBeaconRegionIdentifier).empty();
    const bool wantsRing = shouldUseLocationRegionTriggers() && !locationRegionsPaused_;
    const bool wantsBeacon = shouldUseBeaconRegionTriggers();
    if (hasRing && !wantsRing) removeAllLocationTriggerRegions(true);
    if (hasBeacon && !wantsBeacon) {
        removeAllBeaconTriggerRegions(true);
        forgetBeaconTriggers();
    }

    // With a ring there and wanted, and no beacon region there or wanted, nothing is touched and
    // no fix is needed. If there are no regions at all, this fails and they are set up below.
    if (!hadStrays && (hasRing || hasBeacon) && hasRing == wantsRing && hasBeacon == wantsBeacon) {
        if (shouldUseLocationRegionTriggers()) noteEnabled(locationRegionTriggers_, true, "%@ resumed location region triggers.");
        if (wantsBeacon) noteEnabled(beaconRegionTriggers_, true, "%@ resumed beacon region triggers.");
    } else if (CLLocationManager::locationServicesEnabled() &&
               ULRLocationManager::authorizationStatus() == kCLAuthorizationStatusAuthorizedAlways) {
        // Done only with the Always permission. Without it the regions that are left stay, and a
        // change to Always starts the triggers again and leads back here.
        removeAllTriggerRegions();
        updateLocationRegionTriggers();
        updateBeaconTriggerRegions();
    }
    if (!wasStarted && shouldUseLocationRegionTriggers()) trace("%@ started location region triggers.");
}

void ULRTriggerManager::stopTriggers() {
    // The lock joins the two changes. Otherwise a pause could come between them, still find the
    // manager started, and leave it stopped but paused, so that the next start would set no ring.
    std::lock_guard guard(lock_);
    locationRegionsPaused_ = false;
    post([this, wasStarted = started_.exchange(false)] { disarm(wasStarted); });
}

void ULRTriggerManager::disarm(bool wasStarted) {
    // Started again in the meantime: the arming that was posted for it must not be undone.
    if (started_) return;
    if (wasStarted) trace("%@ stopping triggers.");
    isDisarmed_ = true;
    // Both caches serve as starting points for measured distances and intervals, which must not
    // reach back over a stop.
    clearCacheOrReport(*lastSLCLocationCache_);
    clearCacheOrReport(*triggerRegionCreateLocationCache_);
    endLocationRegionUpdateAttempt();
    locationManager_->stopMonitoringSignificantLocationChanges();
    removeAllTriggerRegions();
    removeVisitTriggers();
    heartBeatTimer_.stop();
}

// The ring, as the collectors want it

void ULRTriggerManager::pauseLocationRegionTriggers() {
    std::lock_guard guard(lock_);
    // The pause is set only if the manager is started, and a repeated pause posts nothing.
    if (!started_ || locationRegionsPaused_.exchange(true)) return;
    post([this] {
        // After a quick pause and resume this step finds the flag cleared and leaves the ring
        // alone. The step of the resume then looks for a fresh fix.
        if (!locationRegionsPaused_) return;
        trace("%@ pausing location region triggers.");
        endLocationRegionUpdateAttempt();
        removeAllLocationTriggerRegions(true);
    });
}

void ULRTriggerManager::resumeLocationRegionTriggers() {
    std::lock_guard guard(lock_);
    if (!started_ || !locationRegionsPaused_.exchange(false)) return;
    post([this] {
        if (locationRegionsPaused_) return;
        trace("%@ resuming location region triggers.");
        updateLocationRegionTriggers();
    });
}

void ULRTriggerManager::maybeUpdateLocationRegionTriggersForLocation(const std::shared_ptr<ULRLocation>& location, bool resume) {
    if (!location) return ULRLog(ULRLogLevel::Misuse, "%@ requires a location to try to update location region triggers.", isa());
    std::lock_guard guard(lock_);
    // While paused, a location is taken only if the caller also wants to resume.
    if (!started_ || (locationRegionsPaused_ && !resume)) return;
    if (locationRegionsPaused_.exchange(false)) trace("%@ resuming location region triggers.");
    post([this, location] {
        if (!started_ || locationRegionsPaused_) return;
        // Comes before the check of the age, so the beacon region is looked after even when the
        // location is too old for the ring.
        updateBeaconTriggerRegions();
        // A location of the same time is refused, too: with a ring from 12:00:10, one from
        // 12:00:10 changes nothing and one from 12:00:11 moves it.
        if (ringDate_ && location->timestamp() <= *ringDate_) return;
        // The attempt was after just such a fix. Its pending crossings are forgotten, but their
        // triggers have already been fired.
        endLocationRegionUpdateAttempt();
        trace("%@ adjusting location trigger regions with latest collector location.");
        setLocationTriggerRegionsForLocation(location->location);
    });
}

// The switches

void ULRTriggerManager::setLocationRegionTriggersAllowed(bool allowed) {
    setAllowed(locationRegionTriggers_, allowed, &ULRTriggerManager::updateLocationRegionTriggers);
}

void ULRTriggerManager::setBeaconRegionTriggersAllowed(bool allowed) {
    setAllowed(beaconRegionTriggers_, allowed, &ULRTriggerManager::updateBeaconTriggerRegions);
}

void ULRTriggerManager::setVisitTriggersAllowed(bool allowed) {
    setAllowed(visitTriggers_, allowed, &ULRTriggerManager::updateVisitTriggers);
}

void ULRTriggerManager::setAllowed(Source& source, bool allowed, void (ULRTriggerManager::*update)()) {
    // Setting the same value again posts nothing. While stopped only the flag changes, and the
    // next arming reads it.
    if (source.allowed.exchange(allowed) == allowed) return;
    post([this, update] {
        if (started_) (this->*update)();
    });
}

void ULRTriggerManager::noteEnabled(Source& source, bool enabled, const char* lineIfNew) {
    if (std::exchange(source.enabled, enabled) != enabled) trace(lineIfNew);
}

// Firing

void ULRTriggerManager::resetHeartBeat() {
    // In the background it comes only after the time there has run out, so that it doesn't keep the application from being suspended.
    const double afterSuspension = backgroundObserver_->backgroundTimeRemaining() + heartBeatAfterBackgroundTime;
    // With 180 seconds left in the background, 180 + 120 = 300 is raised to 600. With 600 left it
    // is 720, and a huge remaining time ends at 1200.
    const double interval = backgroundObserver_->isApplicationActive()
                                ? activeHeartBeat
                                : std::clamp(afterSuspension, shortestIdleHeartBeat, longestIdleHeartBeat);
    // Only the line is spared when the due time hardly moves, as from 119.5 to 120 seconds. The
    // timer is started anew each time.
    if (!heartBeatTimer_.isSet() || std::abs(heartBeatDue_.sinceNow() - interval) > 1)
        trace("%@ scheduling trigger heartbeat at %0.0fs", interval);
    heartBeatDue_ = Date::now() + interval;
    heartBeatTimer_.start(durationFromSeconds(interval), weakly(this, [this] { fireHeartBeat(); }));
}

void ULRTriggerManager::fireHeartBeat() {
    trace("%@ heartbeat trigger.");
    analyticsManager_->trackHeartbeatTrigger();
    // The delegate is told before any fix is looked for, so a failed attempt can't cost the
    // trigger.
    fireTrigger();
    // Without the ring no attempt follows, and a heartbeat noted as pending would wait for
    // nothing.
    if (!shouldUseLocationRegionTriggers()) return;
    // Set before the update, which starts an attempt, lets a running one go on, or forgets what is
    // pending if there can be none.
    pending_.heartbeat = true;
    updateLocationRegionTriggers();
}

void ULRTriggerManager::fireTrigger() {
    // Counts the heartbeat from the latest trigger of whatever source, and sets the next one after
    // a heartbeat.
    resetHeartBeat();
    tellDelegate("fireTrigger", format("%@ dropping fired trigger due to background task expiration.", isa()), WithoutTime::Drop, [this] {
        if (const auto listener = delegate.lock()) listener->triggerFromTriggerManager(*this);
    });
}

}  // namespace dulm
