#pragma once
#include "platform/location/location_manager.h"
#include "platform_utils/location/location_notifiers.h"
#include "platform_utils/time/clock.h"

namespace dulm {

/// Keeps roughly up with where the phone is, without draining its battery: while it is enabled, the location service runs for a short
/// window and then rests. All that happens goes to its notifier. Lives on the main thread. Its timers hold it: disable it to let it go.
///
///     disabled --setEnabled--> window open --stopUpdateDelay, or six times no fix--> resting
///                                   ^---------------------updateInterval----------------'
///
/// Once the user has denied access it is disabled, and enabling it gives one window only, until the user allows it again.
class VRNLocationManager : public NSObject, public CLLocationManagerDelegate {
public:
    enum State : int32_t { Enabled = 0, Disabled = 1, ServicesOff = 2 };
    static constexpr double unchanged = -10000;

    explicit VRNLocationManager(bool enabled = true) : enabled_(enabled) {}
    ~VRNLocationManager() override;

    bool isEnabled() const { return enabled_; }
    void setEnabled(bool enabled);
    State state() const;
    bool locationServicesEnabled() const { return CLLocationManager::locationServicesEnabled(); }
    void requestWhenInUseAuthorization() { locationManager_->requestWhenInUseAuthorization(); }
    void requestAlwaysAuthorization() { locationManager_->requestAlwaysAuthorization(); }

    std::shared_ptr<CLLocation> currentLocation() const;  // null unless the state is Enabled
    std::string description() const override;

    void startUpdatingLocation();  // opens a window
    void stopUpdatingLocation();
    std::optional<Date> locationServiceStartedAt() const { return locationServiceStartedAt_; }  // none while no window is open
    double intervalSinceStartUpdating() const;
    std::optional<Date> lastUpdateNotificationSentAt() const { return lastUpdateNotificationSentAt_; }

    // Seconds, 0.1 at least. A rest or a window that is under way begins again with the new length.
    double updateInterval() const { return updateInterval_; }
    void setUpdateInterval(double seconds);
    double stopUpdateDelay() const { return stopUpdateDelay_; }
    void setStopUpdateDelay(double seconds);
    /// Updates that follow the last one within so many seconds are dropped; with 0, none is.
    double updateNotificationInterval() const { return updateNotificationInterval_; }
    void setUpdateNotificationInterval(double seconds) { updateNotificationInterval_ = seconds; }
    /// Metres, or `unchanged`. A change opens a new window.
    void setDesiredAccuracy(double accuracy, double distanceFilter);

    const std::shared_ptr<VRNLocationManagerNotifier>& changeNotifier() const { return changeNotifier_; }  // at first, notifications
    void setChangeNotifier(std::shared_ptr<VRNLocationManagerNotifier> notifier);
    const std::shared_ptr<CLLocationManager>& locationManager() const { return locationManager_; }
    std::shared_ptr<VRNClockProtocol> clock = strong(&VRNClock::systemClock());
    std::shared_ptr<VRNDelayedInvokerProtocol> delayedInvoker = make<VRNDelayedInvoker>();

    void locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations& locations) override;
    void locationManagerDidFailWithError(CLLocationManager&, const NSError& error) override;
    void locationManagerDidChangeAuthorizationStatus(CLLocationManager&, CLAuthorizationStatus status) override;

protected:
    void didMake() override;

private:
    void armStartTimer();
    void armStopTimer();

    bool enabled_;
    bool stopUpdatingDueToErrors_ = false;
    uint64_t locationErrors_ = 0;  // in a row
    double stopUpdateDelay_ = 20, updateInterval_ = 600, updateNotificationInterval_ = 0;
    std::optional<Date> lastUpdateNotificationSentAt_, locationServiceStartedAt_;
    std::shared_ptr<VRNLocationManagerNotifier> changeNotifier_;
    std::shared_ptr<CLLocationManager> locationManager_;
};

}  // namespace dulm
