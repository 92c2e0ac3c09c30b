/*
 * Keeps the phone's latest fix for the application and reports it where that is allowed. The
 * foreground manager and the background manager both deliver here; their fixes are stored in
 * cachedLocation_, announced by a notification and handed to reportLocation, which serves the
 * watch and the reporter. The wish to have updates lives in enabled_, while the updates themselves
 * also stop and restart as the application goes to the background and returns. Each start begins
 * with Wi-Fi accuracy and may turn to GPS for a while.
 */
#include "assistant/location/location_manager.h"

#include "accounts/current_account_manager.h"
#include "analytics/gateway/analytics.h"
#include "assistant/location/fused_location_provider.h"
#include "assistant/location/location_categories.h"
#include "foundation/config/flags.h"
#include "foundation/logging/log.h"
#include "platform/dispatch/with_answer.h"
#include "platform/system/notification_center.h"
#include "platform/system/phone_user.h"

namespace dulm {

constexpr Duration timeToWaitBeforeTurningOnGPS = 5s, timeToWaitBeforeTurningOffGPS = 20s;
constexpr double wifiAccuracy = kCLLocationAccuracyHundredMeters, gpsAccuracy = kCLLocationAccuracyNearestTenMeters;
constexpr double goodEnoughWithoutGPSInMeters = 300;

void JEULocationManager::didMake() {
    freshAge_ = BXRFlags::flags().locationIsFreshAge();
    vrnLocationManager_->setStopUpdateDelay(BXRFlags::flags().locationStopUpdateDelay());
    // Half the fresh age: 60 seconds give an interval of 30, so that a fix can be replaced before
    // hasFreshLocation turns it down.
    vrnLocationManager_->setUpdateInterval(freshAge_ / 2);
    vrnLocationManager_->setChangeNotifier(notifier_);
    // A pointer that owns nothing: the notifier holds its listeners, and this holds the notifier.
    notifier_->addListener({std::shared_ptr<void>(), this});
    followAccountAndApplication();
}

void JEULocationManager::followAccountAndApplication() {
    const auto on = [this](const char* name, NSNotificationCenter::Block block) {
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, std::move(block));
    };
    PhoneUser::current().former.watch(this, [this](auto&, auto&) {
        cachedLocation_ = nullptr;  // it was their place
        // With the updates off, as in the background, there is nothing to restart, and the second
        // call below would turn them on.
        if (!vrnLocationManager_->isEnabled()) return;
        vrnLocationManager_->setEnabled(false);  // or the next fix would wait until the phone has moved
        vrnLocationManager_->setEnabled(true);
    });
    on(kJEUCurrentAccountDidChange, [this](auto&) { followReporting(); });
    on(kJEUCurrentAccountPreferenceDidChange, [this](auto&) {  // on whatever thread has changed the account
        mainQueue()->perform(weakly(this, [this] { followReporting(); }));
    });
    // Leaves enabled_ alone, so that the return to the foreground can tell whether to start again.
    on(UIApplicationDidEnterBackgroundNotification, [this](auto&) { vrnLocationManager_->setEnabled(false); });
    on(UIApplicationWillEnterForegroundNotification, [this](auto&) {
        if (enabled_) startUpdates();
    });
}

// The location

bool JEULocationManager::hasFreshLocation() const {
    const auto fix = currentLocation();
    if (!fix) return false;
    const double age = Date::now() - fix->timestamp;
    // A fix dated now or in the future, as after the clock was set back, isn't fresh either.
    return age > 0 && age < freshAge_;
}

std::optional<std::string> JEULocationManager::currentLocationAsGeoPosition() const {
    const auto fix = currentLocation();
    if (!fix) return std::nullopt;
    return format("%f;%f epu=%d", fix->coordinate.latitude, fix->coordinate.longitude, accuracyInWholeMeters(*fix));
}

std::optional<std::string> JEULocationManager::currentLocationAsJsParameter() const {
    const auto fix = currentLocation();
    if (!fix) return std::nullopt;
    return format("%f, %f, %f", fix->coordinate.latitude, fix->coordinate.longitude, fix->horizontalAccuracy);
}

void JEULocationManager::vrnLocationManagerDidUpdateLocation(VRNLocationManager&, const std::shared_ptr<CLLocation>& fix) {
    cachedLocation_ = fix;
    // The fix is kept but not announced: in the background the other manager delivers its own, and
    // handling both would report twice.
    if (backgroundLocationManager && backgroundLocationManager->isApplicationInBackground()) return;
    announceAndReport(kJEULocationManagerLocationDidChangeNotification, fix);
}

void JEULocationManager::backgroundLocationManagerDidUpdateToLocation(VRNBackgroundLocationManager&,
                                                                      const std::shared_ptr<CLLocation>& fix) {
    // A pass without a fix leaves the last one in place.
    if (!fix) return;
    cachedLocation_ = fix;
    announceAndReport(kJEULocationManagerBackgroundLocationDidChangeNotification, fix);
}

void JEULocationManager::announceAndReport(const char* notification, const std::shared_ptr<CLLocation>& fix) {
    NSNotificationCenter::defaultCenter().post(notification, strong(this), {{kJEULocationManagerNewLocation, fix}});
    reportLocation(fix);
}

void JEULocationManager::vrnLocationManagerDidFailWithError(VRNLocationManager&, const NSError& error) {
    if (enabled_ && error.code() == kCLErrorDenied)
        NSNotificationCenter::defaultCenter().post(kJEULocationManagerStateChangeNotification, strong(this));
}

void JEULocationManager::backgroundLocationManagerFailedToStartMonitoring(VRNBackgroundLocationManager&) {
    logError("Failed to start significant location monitoring.");
}

// What the user allows

bool JEULocationManager::isLocationServicesEnabled() const {
    const CLAuthorizationStatus status = lastKnownAuthorizationStatus_;
    return status == kCLAuthorizationStatusAuthorizedAlways || status == kCLAuthorizationStatusAuthorizedWhenInUse;
}

void JEULocationManager::requestLocationAuthorization() {
    // Set before the request, so that the answer finds it even if it comes at once.
    didRequestAlwaysAuthorization_ = true;
    vrnLocationManager_->requestAlwaysAuthorization();
}

void JEULocationManager::vrnLocationManagerDidChangeAuthorizationStatus(VRNLocationManager&, CLAuthorizationStatus status) {
    lastKnownAuthorizationStatus_ = status;
    // Must precede setEnabled, whose refresh takes down the count: with the old one, its answer
    // would be thrown away.
    ++statusChanges_;
    if (status == kCLAuthorizationStatusRestricted || status == kCLAuthorizationStatusDenied) cachedLocation_ = nullptr;
    if (status == kCLAuthorizationStatusAuthorizedAlways) setEnabled(true);
    NSNotificationCenter::defaultCenter().post(kJEULocationManagerAuthorizationDidChangeNotification, strong(this));
    JEUAnalytics::logCoreLocationAuthorizationStatusChangedTo(status);
    JEUAnalytics::logRegionMonitoringAvailability();
    // Clears the mark as it reads it, so that only the first change after a request is logged as
    // its answer.
    if (std::exchange(didRequestAlwaysAuthorization_, false)) JEUAnalytics::logCoreLocationAuthorizationStatusAfterAlwaysRequested(status);
}

/// Asking the system may be slow, so that its answer can be older than a change that it has told meanwhile.
void JEULocationManager::refreshAuthorizationStatus() {
    const auto store = weakly(this, [this, changes = statusChanges_](const Result<CLAuthorizationStatus>& status) {
        // A refresh begun at count 3 is ignored if a change has raised the count to 4 meanwhile.
        if (status && changes == statusChanges_) lastKnownAuthorizationStatus_ = *status;
    });
    Process::current().background->async(withAnswer(CLLocationManager::authorizationStatus, store));
}

// Updates and their accuracy

void JEULocationManager::setEnabled(bool enabled) {
    livesOn(mainQueue());
    // A denial has stopped the updates behind its back.
    if (std::exchange(enabled_, enabled) == enabled && vrnLocationManager_->isEnabled() == enabled) return;
    if (enabled) {
        // In the background only the wish is kept; the observer for the return to the foreground
        // starts the updates then.
        if (UIApplication::sharedApplication().applicationState() != UIApplication::Background) startUpdates();
    } else {
        vrnLocationManager_->setEnabled(false);
    }
    followReporting();
    refreshAuthorizationStatus();
}

void JEULocationManager::startUpdates() {
    vrnLocationManager_->requestAlwaysAuthorization();
    vrnLocationManager_->setEnabled(true);
    monitorLocationAccuracy();
}

void JEULocationManager::setDesiredAccuracy(double meters) {
    desiredAccuracy_ = meters;
    vrnLocationManager_->setDesiredAccuracy(meters, meters / 2);
}

/// The cheap way first; the satellites only for a while, when that gives nothing good.
void JEULocationManager::monitorLocationAccuracy() {
    // The course of a start: 100 m at once; 10 m after 5 seconds, unless there is a fresh fix
    // within 300 m; 100 m again 20 seconds later, whether or not a better fix has come.
    setDesiredAccuracy(wifiAccuracy);
    mainQueue()->after(timeToWaitBeforeTurningOnGPS, weakly(this, [this] { switchToGPSAccuracyIfNecessary(); }));
}

void JEULocationManager::switchToGPSAccuracyIfNecessary() {
    // Whoever turned to GPS has also set the timer for turning back, so a second one isn't needed.
    if (desiredAccuracy_ == gpsAccuracy) return;
    // The freshness test stands first because it fails when there is no fix, which keeps a null
    // pointer from being dereferenced.
    if (hasFreshLocation() && currentLocation()->horizontalAccuracy <= goodEnoughWithoutGPSInMeters) return;
    setDesiredAccuracy(gpsAccuracy);
    JEUAnalytics::logGPSEnabled();
    mainQueue()->after(timeToWaitBeforeTurningOffGPS, weakly(this, [this] { switchToWifiAccuracy(); }));
}

void JEULocationManager::switchToWifiAccuracy() {
    setDesiredAccuracy(wifiAccuracy);
    JEUAnalytics::logGPSDisabled();
}

// Reporting

bool JEULocationManager::currentAccountReportsLocation() {
    const auto account = JEUAccount::currentAccount();
    // Without an account nothing is reported; with one, both its reporting setting and its opt-in
    // are needed.
    return account && account->isLocationReportingEnabled() && account->isOptedInToVey();
}

/// The watch may have asked before its wearer agreed.
void JEULocationManager::followReporting() {
    const bool reports = isLocationReportingEnabled();
    // Starts an update only on the step from not reporting to reporting. The exchange stands first
    // in the condition so that a step back is recorded too, and the next yes counts as new.
    if (!std::exchange(didReport_, reports) && reports) vrnLocationManager_->startUpdatingLocation();
}

void JEULocationManager::optUserIn() {
    requestLocationAuthorization();
    locationReporter->optUserIn();
}

void JEULocationManager::reportLocation(const std::shared_ptr<CLLocation>& fix) {
    // Holds back the reporting only: announceAndReport has already posted the fix within the
    // application.
    if (!mayReportLocation()) return;
    offerLocationToWatch(fix);
    locationReporter->reportLocation(fix);
}

}  // namespace dulm
