/*
 * Runs the location service until a single fix can be handed over, then stops it. A retrieval ends
 * with a good enough fix, the timeout, an error or an abort, and all four go through stopUpdating,
 * which empties the stored completion. So a retrieval calls its completion at most once, and a fix
 * that straggles in later finds nobody to report to.
 */
#include "assistant/location/current_location_service.h"

#include "assistant/location/fused_location_provider.h"
#include "assistant/location/location_categories.h"
#include "foundation/logging/log.h"
#include "platform/system/device.h"

namespace dulm {

void BXRCurrentLocationService::didMake() {
    locationManager_->delegate = std::weak_ptr<CLLocationManagerDelegate>(weak(this));
    locationManager_->desiredAccuracy = kCLLocationAccuracyHundredMeters;
    locationManager_->pausesLocationUpdatesAutomatically = false;
    UIDevice::current().batteryMonitoringEnabled = true;
}

void BXRCurrentLocationService::retrieveLocationWithCompletion(Completion completion) {
    livesOn(mainQueue());
    completion_ = std::move(completion);
    // Forgets the fix of an earlier retrieval, so that the timeout can't hand it out as the answer
    // to this one.
    currentLocation_ = nullptr;
    jeu_requestAlwaysAuthorization(*locationManager_);
    locationManager_->startUpdatingLocation();
    updatingLocation_ = true;
    timeout_.schedule(timeoutInterval, weakly(this, [this] { reportLocationAndStopUpdating(); }));
}

void BXRCurrentLocationService::abort() {
    if (updatingLocation_) stopUpdating();
}

bool BXRCurrentLocationService::isFixGoodEnough(const CLLocation& fix) const {
    // The limit is strict: at 100 m, a fix of 99 m ends the retrieval and one of 100 m doesn't.
    return UIDevice::current().batteryState() != UIDeviceBatteryStateFull && fix.horizontalAccuracy < shortCircuitAccuracy;
}

void BXRCurrentLocationService::locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations& fixes) {
    if (fixes.empty() || (currentLocation_ && isMoreRecentThanLocation(*currentLocation_, fixes.back()))) return;
    currentLocation_ = fixes.back();
    if (isFixGoodEnough(*currentLocation_)) reportLocationAndStopUpdating();
}

void BXRCurrentLocationService::locationManagerDidFailWithError(CLLocationManager&, const NSError& error) {
    logError("Error updating location: %@", error);
    if (const Completion completion = stopUpdating()) completion(nullptr, error);
}

void BXRCurrentLocationService::reportLocationAndStopUpdating() {
    const Completion completion = stopUpdating();
    if (!completion) return;
    // Copied first, since the completion may start another retrieval, which clears
    // currentLocation_.
    const auto fix = currentLocation_;
    if (fix) offerLocationToWatch(fix);
    completion(fix, {});
}

/// Hands the completion out, so that it may start the next retrieval.
BXRCurrentLocationService::Completion BXRCurrentLocationService::stopUpdating() {
    timeout_.cancel();
    updatingLocation_ = false;
    locationManager_->stopUpdatingLocation();
    return std::exchange(completion_, nullptr);
}

}  // namespace dulm
