/*
 * Reports the phone's position while the application is in the background, in passes that fit into
 * the time the system grants. Resigning active or a location update begins a pass:
 * beginBackgroundLocation takes a background task, retrieveFixAndSleep asks for a fix, and
 * didRetrieveFix reports it and plans the next retrieval. A pass ends when the phone hasn't moved
 * since the last report, when the battery is too low or when the task expires. bestLocation_ and
 * lastReportedLocation_ carry the state between the steps, and sleeping_ keeps a location update
 * from restarting a retrieval under way.
 */
#include "assistant/location/background_location_manager.h"

#include "accounts/current_account_manager.h"
#include "analytics/gateway/analytics.h"
#include "assistant/location/location_categories.h"
#include "platform/base/format.h"
#include "platform/system/notification_center.h"
#include "platform_utils/device/device.h"

namespace dulm {

constexpr double timeToAcquireLocationFix = 10;         // seconds
constexpr double bestAccuracyBeforeShortCircuit = 200;  // metres
constexpr double backgroundDistanceFilterInMeters = 5;
constexpr double sameFixWithinMeters = 1;
constexpr double backgroundReserveInSeconds = 15;
constexpr float lowBatteryLevel = 0.2F;  // a float like the phone's reading, which as a double lies above 0.2

static double secondsBetweenHighAccuracyMovementChecks() { return VRNDevice::currentDevice().iPhoneOSVersion() >= 70000 ? 60 : 180; }

static bool canMonitorSignificantChanges() {
    return CLLocationManager::locationServicesEnabled() && CLLocationManager::significantLocationChangeMonitoringAvailable();
}

static bool isBatteryTooLowForReporting() {
    const UIDevice& device = UIDevice::current();
    // UIKit gives a level below zero when it doesn't know the charge, and that doesn't count as
    // low. Exactly 0.2 does, unless the phone is charging.
    const float level = device.batteryLevel();
    return device.batteryState() != UIDeviceBatteryStateCharging && level >= 0 && level <= lowBatteryLevel;
}

static std::string batteryInWords(const UIDevice& device) {
    const auto percent = int64_t(device.batteryLevel() * 100);
    switch (device.batteryState()) {
        case UIDeviceBatteryStateFull:
            return "Full";
        case UIDeviceBatteryStateCharging:
            return format("Charging (%zd%%)", percent);
        case UIDeviceBatteryStateUnplugged:
            return format("Unplugged (%zd%%)", percent);
        default:
            return "Unknown";
    }
}

std::string VRNBackgroundLocationManager::batteryState() { return format("Battery state: %@", batteryInWords(UIDevice::current())); }

void VRNBackgroundLocationManager::didMake() {
    locationManager_->delegate = std::weak_ptr<CLLocationManagerDelegate>(weak(this));
    locationManager_->distanceFilter = backgroundDistanceFilterInMeters;
    locationManager_->pausesLocationUpdatesAutomatically = false;
    currentLocationService_->shortCircuitAccuracy = bestAccuracyBeforeShortCircuit;
    currentLocationService_->timeoutInterval = timeToAcquireLocationFix;
    // Without monitoring UIKit reports a level of -1 and sends neither of the battery
    // notifications observed below.
    UIDevice::current().batteryMonitoringEnabled = true;
    setInBackground(false);

    auto& center = NSNotificationCenter::defaultCenter();
    for (const char* name : {UIDeviceBatteryStateDidChangeNotification, UIDeviceBatteryLevelDidChangeNotification})
        center.addObserver(this, name, nullptr, [this](auto&) { batteryLevelOrStateDidChange(); });
    center.addObserver(this, UIApplicationDidBecomeActiveNotification, nullptr, [this](auto&) { setInBackground(false); });
    center.addObserver(this, UIApplicationWillResignActiveNotification, nullptr, [this](auto&) { willResignActive(); });
}

VRNBackgroundLocationManager::~VRNBackgroundLocationManager() {
    locationManager_->stopMonitoringSignificantLocationChanges();
    if (backgroundTaskId_ != UIApplication::UIBackgroundTaskInvalid) application_->endBackgroundTask(backgroundTaskId_);
}

void VRNBackgroundLocationManager::applicationDidFinishLaunchingWithOptions(const Dictionary& options) {
    // A launch in the background for a location event doesn't make the application active or
    // resign it, so no notification would set the flag, and the fixes that follow would be
    // ignored.
    if (Value(options)[UIApplicationLaunchOptionsLocationKey].boolean()) setInBackground(true);
}

void VRNBackgroundLocationManager::setEnabled(bool enabled) {
    enabled_ = enabled;
    if (!enabled) {
        cancelSleepIfNecessary();
        locationManager_->stopUpdatingLocation();
        if (canMonitorSignificantChanges()) locationManager_->stopMonitoringSignificantLocationChanges();
        return;
    }
    reportingDisabledDueToBattery_ = false;
    if (canMonitorSignificantChanges()) {
        jeu_requestAlwaysAuthorization(*locationManager_);
        locationManager_->startMonitoringSignificantLocationChanges();
    } else if (const auto delegate = delegate_.lock()) {
        delegate->backgroundLocationManagerFailedToStartMonitoring(*this);
    }
}

std::shared_ptr<CLLocation> VRNBackgroundLocationManager::currentLocation() const {
    const auto last = enabled_ ? locationManager_->location() : nullptr;
    return last && isMoreRecentThanLocation(*last, bestLocation_) ? last : bestLocation_;
}

// What starts and ends a pass

void VRNBackgroundLocationManager::setInBackground(bool inBackground) {
    inBackground_ = inBackground;
    currentLocationService_->setDesiredAccuracy(inBackground ? backgroundLocationAccuracy : foregroundLocationAccuracy);
}

void VRNBackgroundLocationManager::willResignActive() {
    if (isBatteryTooLowForReporting()) return shutDown();
    // Set before the pass begins, so that its first retrieval already uses the background
    // accuracy.
    setInBackground(true);
    beginBackgroundLocation();
    JEUAnalytics::locationTrackingBackgroundTaskStartedWithBatteryState(batteryState(), false);
}

void VRNBackgroundLocationManager::locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations& fixes) {
    if (isBatteryTooLowForReporting()) return shutDown();
    if (!inBackground_ || fixes.empty()) return;
    // The system may have woken the application for this, long after another one has removed the identity.
    if (const auto accounts = serviceInstance<JEUCurrentAccountManager>(); accounts && !sleeping_)
        accounts->checkCurrentAccountValidityIfNecessary();
    updateBestLocation(fixes.back());
    // Comes before the check of sleeping_, so a standstill ends even a pass that is still waiting
    // for its fix.
    if (isStationarySinceLastReportedLocation()) return shutDown();
    if (sleeping_) return;
    beginBackgroundLocation();
    JEUAnalytics::locationTrackingBackgroundTaskStartedWithBatteryState(batteryState(), true);
}

void VRNBackgroundLocationManager::batteryLevelOrStateDidChange() {
    const bool tooLow = isBatteryTooLowForReporting();
    // Acts only when the verdict changes. On an unplugged phone going from 0.21 to 0.2 the pass is
    // shut down and one event recorded; at 0.19 nothing more happens, until charging or a higher
    // level turns the verdict.
    if (std::exchange(reportingDisabledDueToBattery_, tooLow) == tooLow) return;
    if (!tooLow) return JEUAnalytics::locationTrackingBackgroundReenabledForBatteryLevel();
    shutDown();
    JEUAnalytics::locationTrackingBackgroundDisabledForBatteryLevel();
}

// A pass

void VRNBackgroundLocationManager::beginBackgroundLocation() {
    if (!enabled_) return;
    // A task already held is kept. The expiry handler ends it, because the system kills an
    // application that lets its task run out.
    if (backgroundTaskId_ == UIApplication::UIBackgroundTaskInvalid)
        backgroundTaskId_ = application_->beginBackgroundTask("Background location", weakly(this, [this] { stopBackgroundTask(); }));
    retrieveFixAndSleep();
}

void VRNBackgroundLocationManager::retrieveFixAndSleep() {
    // Keeps 15 seconds back for a last report. With 100 left it is due in 85; with 10 left no fix
    // is asked for, and the best one known is reported without delay.
    const double secondsToSpare = application_->backgroundTimeRemaining() - backgroundReserveInSeconds;
    cancelSleepIfNecessary();
    if (secondsToSpare > 0) {
        currentLocationService_->retrieveLocationWithCompletion(weakly(this, [this](auto& fix, auto&) { didRetrieveFix(fix); }));
        sleeping_ = true;
    }
    lastReport_.schedule(std::max(secondsToSpare, 0.0), weakly(this, [this] { reportBestLocation(); }));
}

void VRNBackgroundLocationManager::didRetrieveFix(const std::shared_ptr<CLLocation>& fix) {
    updateBestLocation(fix);
    if (isStationarySinceLastReportedLocation())
        shutDown();
    else
        reportFixAndSleep();
    sleeping_ = false;  // so a significant change needn't wait for the next check
}

void VRNBackgroundLocationManager::reportFixAndSleep() {
    cancelSleepIfNecessary();
    const double interval = secondsBetweenHighAccuracyMovementChecks();
    // A further check needs its interval and the reserve: more than 75 seconds at an interval of
    // 60, more than 195 at one of 180. With less, the last report scheduled by retrieveFixAndSleep
    // is all that is still to come.
    if (application_->backgroundTimeRemaining() > interval + backgroundReserveInSeconds) {
        nextRetrieval_.schedule(interval, weakly(this, [this] { retrieveFixAndSleep(); }));
        sleeping_ = true;
    }
    reportBestLocation();
}

// Undoes both kinds of waiting, for a fix under way and for a retrieval planned for later. A
// significant change between two checks can therefore begin its own retrieval without leaving the
// planned one behind.
void VRNBackgroundLocationManager::cancelSleepIfNecessary() {
    currentLocationService_->abort();
    nextRetrieval_.cancel();
    sleeping_ = false;
}

void VRNBackgroundLocationManager::shutDown() {
    // Unlike stopBackgroundTask alone, this also drops the pending last report.
    lastReport_.cancel();
    stopBackgroundTask();
}

void VRNBackgroundLocationManager::stopBackgroundTask() {
    locationManager_->stopUpdatingLocation();
    cancelSleepIfNecessary();
    if (backgroundTaskId_ == UIApplication::UIBackgroundTaskInvalid) return;
    // The id is made invalid before the call, so a task is ended once however often this runs.
    application_->endBackgroundTask(std::exchange(backgroundTaskId_, UIApplication::UIBackgroundTaskInvalid));
}

// Fixes

void VRNBackgroundLocationManager::updateBestLocation(const std::shared_ptr<CLLocation>& fix) {
    const auto last = locationManager_->location();
    // A smaller accuracy figure is the better one. Against a fix good to 50 metres, the manager's
    // own location at 30 wins if it is also newer; if it is older, the fix is taken.
    const bool lastIsBetter = last && (!fix || last->horizontalAccuracy <= fix->horizontalAccuracy) && isMoreRecentThanLocation(*last, fix);
    bestLocation_ = lastIsBetter ? last : fix;
}

bool VRNBackgroundLocationManager::isStationarySinceLastReportedLocation() const {
    // False until a location has been reported, so the first fix is never taken for a standstill.
    return lastReportedLocation_ && bestLocation_ && isApproximatelyEqualToLocation(*lastReportedLocation_, *bestLocation_);
}

void VRNBackgroundLocationManager::reportBestLocation() {
    const auto fix = bestLocation_;
    // The scheduled last report may find the fix that reportFixAndSleep has already sent. Within a
    // metre it counts as the same and isn't sent again.
    if (fix && lastReportedLocation_ && isEqualToLocation(*lastReportedLocation_, *fix, sameFixWithinMeters)) return;
    if (const auto delegate = delegate_.lock()) delegate->backgroundLocationManagerDidUpdateToLocation(*this, fix);
    lastReportedLocation_ = fix;
    lastReportTime_ = Date::now();
}

}  // namespace dulm
