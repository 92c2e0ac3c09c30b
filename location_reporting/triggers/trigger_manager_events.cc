/*
 * Turns what the system reports into triggers for the delegate and reports for the monitor. A
 * crossing fires at once, is noted in pending_ and has an attempt look for a fix; the fix that
 * ends the attempt then tells the monitor where it happened. A fix that nothing waits for is a
 * significant change and fires by itself, as does a visit. After a stop, late fixes, crossings and
 * visits are dropped. Failures can end an attempt, and a permission that is granted arms
 * everything again.
 */
#include "location_reporting/triggers/trigger_manager.h"
#include "location_reporting/triggers/trigger_regions.h"

namespace dulm {

namespace {

/// None when no region of that kind was crossed.
template <class Kind>
std::optional<ULRRegionCrossings> crossingsOfKind(const ULRSet<ULRRegion>& inForce, const ULRSet<ULRRegion>& entered,
                                                  const ULRSet<ULRRegion>& exited) {
    ULRRegionCrossings crossings;
    // Sorted by class and not by identifier, so a crossed region with an unknown name is still
    // reported with its kind.
    for (auto& region : inForce)
        if (dynamic_cast<Kind*>(region.get())) crossings.triggerRegions.push_back(region);
    for (auto& region : entered)
        if (dynamic_cast<Kind*>(region.get())) crossings.enteredRegions.push_back(region->region());
    for (auto& region : exited)
        if (dynamic_cast<Kind*>(region.get())) crossings.exitedRegions.push_back(region->region());
    // Regions in force don't count by themselves. If only a circle was left while a beacon region
    // was monitored, asking for beacons gives none.
    if (crossings.enteredRegions.empty() && crossings.exitedRegions.empty()) return std::nullopt;
    return crossings;
}

std::string identifiersOfCrossed(const std::vector<std::shared_ptr<CLRegion>>& regions) {
    std::vector<std::string> identifiers;
    for (auto& region : regions) identifiers.push_back(region->identifier);
    return ulrEntabbedDescription(identifiers);
}

}  // namespace

/// The task's handler can be dropped, so the system's messages look too.
void ULRTriggerManager::failAttemptIfExpired() {
    // This also empties pending_. It must therefore run before a handler reads that: a fix that
    // comes after the expiry is then taken for a significant change.
    if (attemptTask_.isExpired()) locationRegionUpdateAttemptFailed();
}

// A fix

void ULRTriggerManager::locationManagerDidUpdateLocations(ULRLocationManager&, const CLLocations& fixes) {
    if (!arrivedOnWorkThread("locationManager:didUpdateLocations:") || isDisarmed_) return;
    failAttemptIfExpired();
    // Core Location puts the newest fix last. An empty list gives null, which the next check has
    // to turn away.
    const Fix fix = fixes.empty() ? nullptr : fixes.back();
    if (!ULRCLLocationValidCoordinate(fix)) return;

    // Both are read before the ring moves. Placing it overwrites the cached centre with this very
    // fix, which would make the distance zero, and ending the attempt empties pending_.
    const auto lastCenter = triggerRegionCreateLocationCache_->location();
    const Pending pending = pending_;
    setLocationTriggerRegionsForLocation(fix);
    updateBeaconTriggerRegions();
    if (attemptTimer_.isSet()) {
        // A stale fix may move the ring, but it doesn't end the attempt. What is pending goes on
        // waiting for a fresh one until the time is up.
        if (ULRCLLocationStale(fix)) return;
        endLocationRegionUpdateAttempt();
    }

    const bool hasCrossed = !pending.entered.empty() || !pending.exited.empty();
    // With both pending, the fix can't be put down to one of them, so the monitor hears nothing.
    // The delegate has had its triggers already.
    if (hasCrossed && pending.heartbeat) return trace("%@ unknown location update (%0.2f).", fix->horizontalAccuracy);
    if (hasCrossed) return reportRegionTrigger(fix, pending, lastCenter);
    if (pending.heartbeat) {
        trace("%@ triggered by heartbeat at location (%0.2f).", fix->horizontalAccuracy);
        // Only the monitor is told here, because the heartbeat fired its trigger when it was due.
        tellMonitor("slcTrigger", WithoutTime::Call, [fix](auto& monitor) { monitor.triggeredByTimeAtLocation(fix); });
    } else {
        triggeredBySignificantChange(fix);
    }
    // A significant change has just emptied the beacon cache, so a beacon region that was taken
    // away for repetition can come back now.
    updateBeaconTriggerRegions();
}

void ULRTriggerManager::triggeredBySignificantChange(const Fix& fix) {
    analyticsManager_->trackSignificantLocationChangeTrigger();
    const Date now = Date::now();
    // The time of arrival is kept beside the time of the fix, so that the interval below is
    // measured between arrivals. If the last location has none, the time of its fix serves.
    const auto location = ULRLocation::create({.location = fix, .sourceTimestamp = now});
    // Read before the new location replaces it. After a stop there is none, and the first change
    // is not measured.
    if (const auto last = lastSLCLocationCache_->location()) {
        analyticsManager_->trackSignificantLocationChangeTimeInterval(now - last->sourceTimestamp.value_or(last->timestamp()));
        analyticsManager_->trackSignificantLocationChangeDistance(location->distanceFromLocation(*last));
    }
    lastSLCLocationCache_->setLocation(location);
    fireTrigger();
    // A real change of place starts the count of repeated beacon crossings afresh.
    forgetBeaconTriggers();
    trace("%@ triggered by significant location change (%0.2f).", fix->horizontalAccuracy);
    tellMonitor("monitorSLCTrigger", WithoutTime::Call, [fix](auto& monitor) { monitor.triggeredAtLocation(fix); });
}

void ULRTriggerManager::reportRegionTrigger(const Fix& fix, const Pending& pending, const std::shared_ptr<ULRLocation>& lastCenter) {
    // The delegate isn't triggered here, since crossed() did that. If both kinds were crossed
    // during one attempt, the monitor gets two reports with the same fix.
    if (const auto circles = crossingsOfKind<ULRCircularRegion>(pending.inForce, pending.entered, pending.exited)) {
        trace("%@ triggered by location trigger regions\n\tentered regions: %@\n\texited regions: %@",
              identifiersOfCrossed(circles->enteredRegions), identifiersOfCrossed(circles->exitedRegions));
        tellMonitor("locationRegionTrigger", WithoutTime::Call,
                    [=](auto& monitor) { monitor.triggeredByLocationRegionAtLocation(fix, *circles); });
    }
    if (const auto beacons = crossingsOfKind<ULRBeaconRegion>(pending.inForce, pending.entered, pending.exited)) {
        trace("%@ triggered by beacon trigger regions\n\tentered regions: %@\n\texited regions: %@",
              identifiersOfCrossed(beacons->enteredRegions), identifiersOfCrossed(beacons->exitedRegions));
        tellMonitor("beaconRegionTrigger", WithoutTime::Call,
                    [=](auto& monitor) { monitor.triggeredByBeaconRegionAtLocation(fix, *beacons); });
    }
    // The centre is that of the ring before this fix, as the caller read it.
    if (lastCenter) analyticsManager_->trackLocationRegionTriggerCreateToTriggerDistance(lastCenter->location->distanceFromLocation(*fix));
}

// A crossing

void ULRTriggerManager::locationManagerDidEnterRegion(ULRLocationManager&, const std::shared_ptr<CLRegion>& region) {
    if (arrivedOnWorkThread("locationManager:didEnterRegion:")) crossed(*region, Crossing::Entry);
}

void ULRTriggerManager::locationManagerDidExitRegion(ULRLocationManager&, const std::shared_ptr<CLRegion>& region) {
    if (arrivedOnWorkThread("locationManager:didExitRegion:")) crossed(*region, Crossing::Exit);
}

void ULRTriggerManager::crossed(const CLRegion& systemRegion, Crossing crossing) {
    const auto region = ULRRegion::regionWithCLRegion(systemRegion);
    // A region of the last launch passes before the first start, because isDisarmed_ is set only
    // by a stop.
    if (!region || isDisarmed_) return;
    const bool isEntry = crossing == Crossing::Entry;
    const char* const verb = isEntry ? "entered" : "exited";

    if (ULRIsBeaconRegionIdentifier(region->identifier())) {
        trace("%@ beacon trigger region %@: %@.", verb, region->identifier());
        if (isEntry)
            analyticsManager_->trackBLEBeaconRegionEnterTrigger(*region);
        else
            analyticsManager_->trackBLEBeaconRegionExitTrigger(*region);
        // Noted before the question below, so that this crossing counts. With three recent entries
        // of the same region it is the fourth: it fires nothing, and the update takes the beacon
        // region away.
        beaconTriggerCache_->addTriggeredBeaconRegion(region, Date::now());
        if (areBeaconTriggersRepeating()) {
            trace("%@ beacon regions are repeating, skipping trigger.");
            return updateBeaconTriggerRegions();
        }
    } else if (ULRIsLocationRegionIdentifier(region->identifier())) {
        trace("%@ location trigger region %@: %@.", verb, region->identifier());
        if (isEntry)
            analyticsManager_->trackLocationRegionEnterTrigger(*region);
        else
            analyticsManager_->trackLocationRegionExitTrigger(*region);
        // Crossing a circle means that the device has moved, so earlier beacon crossings no longer
        // count as repetition.
        forgetBeaconTriggers();
    } else {
        // An unknown region only gets a different line, and fires like the others.
        trace("%@ unknown region %@: %@.", verb, region->identifier());
    }

    (isEntry ? pending_.entered : pending_.exited).insert(region);
    // Kept now, because the attempt's fix will replace the ring before the report is made. Several
    // crossings during one attempt add up.
    for (auto& one : triggerRegions_) pending_.inForce.insert(one);
    // Fires without waiting for a fix. The attempt comes last, as it needs the crossing in
    // pending_, and it forgets it again if it can't run.
    fireTrigger();
    updateBeaconTriggerRegions();
    updateLocationRegionTriggers();
}

// A visit

void ULRTriggerManager::locationManagerDidVisit(ULRLocationManager&, const CLVisit& visit) {
    if (!arrivedOnWorkThread("locationManager:didVisit:") || isDisarmed_) return;
    const bool isDeparture = ULRIsKnownVisitDate(visit.departureDate);
    // The system reports a visit on arrival with the departure still open, and again after it. An
    // arrival at 9:00 with no known departure counts as 9:00; once the departure at 10:30 is
    // known, that counts.
    const Date date = isDeparture ? visit.departureDate : visit.arrivalDate;
    if (!ULRIsKnownVisitDate(date)) return trace("%@ visit trigger missing usable trigger date, skip.");
    if (isDeparture)
        analyticsManager_->trackVisitDepartureReportLatency(Date::now() - date);
    else
        analyticsManager_->trackVisitArrivalReportLatency(Date::now() - date);
    // Visits can be reported late. One dated 10:00 must not pull back a ring whose fix is from
    // 10:05. The delay has been tracked by then, even for a visit that is skipped.
    if (ringDate_ && *ringDate_ >= date) return trace("%@ visit trigger older than current location region triggers, skip.");

    analyticsManager_->trackVisitTrigger(visit);
    const Fix fix = ULRFixOfVisit(visit, date);
    if (!ULRCLLocationValidCoordinate(fix)) return;
    // The visit brings a fix of its own, so the attempt is no longer needed, and its pending
    // crossings are not reported.
    if (attemptTimer_.isSet()) endLocationRegionUpdateAttempt();
    setLocationTriggerRegionsForLocation(fix);
    fireTrigger();
    // In this order: the update sees the emptied cache and can put back a beacon region that was
    // removed for repetition.
    forgetBeaconTriggers();
    updateBeaconTriggerRegions();
    trace("%@ triggered by visit %@ (%0.2f).", isDeparture ? "departure" : "arrival", visit.horizontalAccuracy);
    tellMonitor("visitTrigger", WithoutTime::Call, [fix](auto& monitor) { monitor.triggeredByVisitAtLocation(fix); });
}

// Failures

void ULRTriggerManager::locationManagerDidFailWithError(ULRLocationManager&, const NSError& error) {
    if (!arrivedOnWorkThread("locationManager:didFailWithError:")) return;
    failAttemptIfExpired();
    takeFailure(error, "%@ failure from Location Services.");
}

void ULRTriggerManager::locationManagerMonitoringDidFailForRegion(ULRLocationManager&, const std::shared_ptr<CLRegion>& region,
                                                                  const NSError& error) {
    if (!arrivedOnWorkThread("locationManager:monitoringDidFailForRegion:withError:")) return;
    // Goes over a copy, since erasing from the set would disturb the loop. The failed region is
    // only forgotten here, so a later update finds it absent and can ask for it again. Without a
    // region nothing is erased, but the failure still counts.
    for (auto& ours : Regions(triggerRegions_))
        if (region && ours->identifier() == region->identifier) triggerRegions_.erase(ours);
    updateMonitorWithCurrentTriggerRegions(false);
    takeFailure(error, "%@ region monitoring failure.");
}

void ULRTriggerManager::takeFailure(const NSError& error, const char* text) {
    const ULRLocationFailure failure = ULRLocationFailureOf(error);
    // A denial ends a running attempt and is not reported. Another failure is reported but lets
    // the attempt go on, as a fix may still come.
    if (failure == ULRLocationFailure::Denied && attemptTimer_.isSet()) locationRegionUpdateAttemptFailed();
    if (failure == ULRLocationFailure::Other) report(ULRError(ULRErrorTriggerLocationFailure, format(text, isa()), error));
}

// Permissions

void ULRTriggerManager::locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus status) {
    if (!arrivedOnWorkThread("locationManager:didChangeAuthorizationStatus:")) return;
    failAttemptIfExpired();
    // Only Always leads to a new start, because armRegions sets up no regions with less.
    if (status == kCLAuthorizationStatusAuthorizedAlways) restartIfStarted("%@ authorization change, starting triggers.");
}

void ULRTriggerManager::allowedMotionActivityPromptFromMotionActivityManager(ULRMotionActivityManager&) {
    restartIfStarted("%@ motion prompt allowed, starting triggers.");
}

void ULRTriggerManager::restartIfStarted(const char* line) {
    // Held over the check and the start, so that a stop can't come in between and be undone.
    // startTriggers takes the same lock again, so it must be one that its owner can take twice.
    std::lock_guard guard(lock_);
    if (!started_) return;
    trace(line);
    if (const auto restarted = startTriggers(); !restarted) report(restarted.error());
}

}  // namespace dulm
