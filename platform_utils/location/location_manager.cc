/*
 * Runs the location service in windows instead of all the time. Starting opens a window and sets a
 * timer that stops it; stopping sets a timer for the next start, as long as the manager is enabled
 * and not blocked by a denial. Changed settings restart the timer or the window they concern. What
 * the system reports goes on to the notifier, with updates held back to a chosen pace and errors
 * able to end a window or the whole cycle.
 */
#include "platform_utils/location/location_manager.h"

#include <cmath>

#include "platform/base/format.h"

namespace dulm {

constexpr double shortestTimingInSeconds = 0.1;
constexpr double firstDistanceFilterInMeters = 20;
constexpr double smallestChangeInMeters = 0.1F;
constexpr uint64_t mostErrorsInARow = 5;
// Names under which the two timers are cancelled, so each can be replaced without touching the
// other.
constexpr const char *startSelector = "startUpdatingLocation", *stopSelector = "stopUpdatingLocation";

void VRNLocationManager::didMake() {
    setChangeNotifier(make<VRNLocationManagerNotificationCenterNotifier>());
    const auto makeSystemManager = [this] {
        locationManager_ = make<CLLocationManager>();
        locationManager_->delegate = std::weak_ptr<CLLocationManagerDelegate>(weak(this));
    };
    // Core Location calls its delegate on the thread that made the manager, so that must be the
    // main one. Already there, a sync to its queue would wait for itself.
    if (isMainThread())
        makeSystemManager();
    else
        mainQueue()->sync(makeSystemManager);
    setDesiredAccuracy(kCLLocationAccuracyBest, firstDistanceFilterInMeters);
    // setDesiredAccuracy starts the service only if a value changed, so the start is asked for
    // here in any case.
    startUpdatingLocation();
}

VRNLocationManager::~VRNLocationManager() {
    if (changeNotifier_) changeNotifier_->setOwningLocationManager({});
    // Not through stopUpdatingLocation, which takes a strong reference to this object and may set
    // a new timer; neither is possible in a destructor.
    if (locationManager_) locationManager_->systemStopUpdatingLocation();
}

void VRNLocationManager::setChangeNotifier(std::shared_ptr<VRNLocationManagerNotifier> notifier) {
    changeNotifier_ = std::move(notifier);
    if (changeNotifier_) changeNotifier_->setOwningLocationManager(weak(this));
}

VRNLocationManager::State VRNLocationManager::state() const {
    if (!locationServicesEnabled()) return ServicesOff;
    return enabled_ ? Enabled : Disabled;
}

std::shared_ptr<CLLocation> VRNLocationManager::currentLocation() const {
    // Null unless enabled, even if the system manager still has an earlier location.
    return state() == Enabled ? locationManager_->location() : nullptr;
}

std::string VRNLocationManager::description() const {
    const auto fix = currentLocation();
    if (!fix) return "[null location]";
    return format("[%3.4f,%3.4f : (+/- %.1fm) %.0fs ago]", fix->coordinate.latitude, fix->coordinate.longitude, fix->horizontalAccuracy,
                  clock->elapsedTimeSince(fix->timestamp));
}

// Windows

void VRNLocationManager::setEnabled(bool enabled) {
    // Must come before the stop, which reads it: switching off sends no notice of a stop and sets
    // no timer for a next start.
    enabled_ = enabled;
    if (enabled) return startUpdatingLocation();
    locationErrors_ = 0;
    stopUpdatingLocation();
}

void VRNLocationManager::startUpdatingLocation() {
    // A start timer that goes off after switching off ends here, and with it the cycle.
    if (state() != Enabled) return;
    armStopTimer();
    delayedInvoker->cancelSelectorOnTarget(this, startSelector);
    locationServiceStartedAt_ = clock->now();
    locationManager_->startUpdatingLocation();
}

void VRNLocationManager::stopUpdatingLocation() {
    // The notifier may let go of the last reference to this object while it is being told.
    const auto alive = strong(this);
    // The copy keeps the notifier alive even if it gets replaced during the call.
    if (const auto notifier = changeNotifier_; notifier && enabled_) notifier->vrnLocationManagerDidStopUpdating(*this);
    delayedInvoker->cancelSelectorOnTarget(this, stopSelector);
    // Empty means that no window is open; the setters below choose their timer by it.
    locationServiceStartedAt_.reset();
    locationManager_->stopUpdatingLocation();
    if (enabled_ && !stopUpdatingDueToErrors_) armStartTimer();
}

void VRNLocationManager::armStartTimer() {
    const auto alive = strong(this);
    delayedInvoker->cancelSelectorOnTarget(this, startSelector);
    delayedInvoker->performSelectorOnTarget(alive, startSelector, {}, updateInterval_, [this] { startUpdatingLocation(); });
}

void VRNLocationManager::armStopTimer() {
    const auto alive = strong(this);
    delayedInvoker->cancelSelectorOnTarget(this, stopSelector);
    delayedInvoker->performSelectorOnTarget(alive, stopSelector, {}, stopUpdateDelay_, [this] { stopUpdatingLocation(); });
}

double VRNLocationManager::intervalSinceStartUpdating() const {
    return locationServiceStartedAt_ ? clock->elapsedTimeSince(*locationServiceStartedAt_) : 0;
}

// Settings

void VRNLocationManager::setUpdateInterval(double seconds) {
    // fmax also turns a NaN into the shortest timing, as it does 0.02.
    updateInterval_ = std::fmax(seconds, shortestTimingInSeconds);
    // Between windows the wait begins again with the new length. In an open window the value is
    // used once it closes.
    if (enabled_ && !locationServiceStartedAt_) armStartTimer();
}

void VRNLocationManager::setStopUpdateDelay(double seconds) {
    stopUpdateDelay_ = std::fmax(seconds, shortestTimingInSeconds);
    // An open window gets the full new delay from now on, not from its start.
    if (enabled_ && locationServiceStartedAt_) armStopTimer();
}

static bool changeMeters(std::atomic<double>& setting, double wanted) {
    // With a setting of 20, a wish for 20.05 changes nothing and 20.5 is taken.
    const bool differs = wanted != VRNLocationManager::unchanged && std::abs(wanted - setting) > smallestChangeInMeters;
    if (differs) setting = wanted;
    return differs;
}

void VRNLocationManager::setDesiredAccuracy(double accuracy, double distanceFilter) {
    if (!locationServicesEnabled()) return;
    const bool isNewAccuracy = changeMeters(locationManager_->desiredAccuracy, accuracy);
    const bool isNewFilter = changeMeters(locationManager_->distanceFilter, distanceFilter);
    // While disabled, the new values are stored and wait for the next start.
    if (!enabled_ || (!isNewAccuracy && !isNewFilter)) return;
    const auto alive = strong(this);
    // The stop sets a start timer, which the start right after it cancels.
    stopUpdatingLocation();
    startUpdatingLocation();
}

// What the system tells

void VRNLocationManager::locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations& locations) {
    locationErrors_ = 0;
    // -1 stands for no update sent yet, so the first always goes through. A clock that was set
    // back gives a negative pause and doesn't hold updates back either.
    const double pause = lastUpdateNotificationSentAt_ ? clock->elapsedTimeSince(*lastUpdateNotificationSentAt_) : -1;
    // With an interval of 30, an update after 12 seconds is dropped and leaves the time of the
    // last one as it was. An interval of 0 sends everything.
    if (updateNotificationInterval_ > 0 && pause >= 0 && pause <= updateNotificationInterval_) return;
    lastUpdateNotificationSentAt_ = clock->now();
    // The system puts the newest location last. An empty list is passed on as null.
    const auto newest = locations.empty() ? nullptr : locations.back();
    if (const auto notifier = changeNotifier_) notifier->vrnLocationManagerDidUpdateToLocation(*this, newest, nullptr);
}

void VRNLocationManager::locationManagerDidFailWithError(CLLocationManager&, const NSError& error) {
    // With enabled_ off, a window still open is closed by its timer without a notice or a next
    // start.
    if (error.code() == kCLErrorDenied && enabled_) {
        stopUpdatingDueToErrors_ = true;
        enabled_ = false;
    }
    // The sixth unknown location in a row closes the window, though the next is still planned. The
    // count stays, so one more such error closes that one too, until an update or switching off
    // clears it.
    if (error.code() == kCLErrorLocationUnknown && ++locationErrors_ > mostErrorsInARow) stopUpdatingLocation();
    if (const auto notifier = changeNotifier_) notifier->vrnLocationManagerDidFailWithError(*this, error);
}

void VRNLocationManager::locationManagerDidChangeAuthorizationStatus(CLLocationManager&, CLAuthorizationStatus status) {
    // Lifts the block but doesn't switch on: that takes setEnabled(true). Were the flag still set,
    // that call would open one window and plan no other.
    if (status == kCLAuthorizationStatusAuthorizedAlways || status == kCLAuthorizationStatusAuthorizedWhenInUse)
        stopUpdatingDueToErrors_ = false;
    if (const auto notifier = changeNotifier_) notifier->vrnLocationManagerDidChangeAuthorizationStatus(*this, status);
}

}  // namespace dulm
