#pragma once
#include "assistant/location/background_location_manager.h"
#include "assistant/location/unified_location_reporter.h"
#include "platform_utils/location/location_manager.h"

namespace dulm {

// Notifications, with the manager as sender. The first two carry the fix as `kJEULocationManagerNewLocation`.
inline constexpr const char* kJEULocationManagerLocationDidChangeNotification = "kJEULocationManagerLocationDidChangeNotification";
inline constexpr const char* kJEULocationManagerBackgroundLocationDidChangeNotification =
    "kJEULocationManagerBackgroundLocationDidChangeNotification";
inline constexpr const char* kJEULocationManagerNewLocation = "kJEULocationManagerNewLocation";
inline constexpr const char* kJEULocationManagerAuthorizationDidChangeNotification =
    "kJEULocationManagerAuthorizationDidChangeNotification";
inline constexpr const char* kJEULocationManagerStateChangeNotification = "kJEULocationManagerStateChangeNotification";  // access denied

/// Where the phone is and what its user allows, for the whole application: `JEULocationManager::sharedLocationManager().currentLocation()`.
/// While it is enabled and the application is in front, it looks for 5 seconds in every 120. Fixes go on to the watch only for an account
/// that reports its location, and only while location is allowed always.
///
/// Lives on the main thread, where it has to be made; the location and the status may then be asked on any.
class JEULocationManager : public NSObject, public VRNLocationManagerListener, public VRNBackgroundLocationManagerDelegate {
public:
    static JEULocationManager& sharedLocationManager() { return shared<JEULocationManager>(); }
    ~JEULocationManager() override { notifier_->removeListener(this); }

    std::shared_ptr<CLLocation> currentLocation() const { return cachedLocation_; }  // may be old; null without a fix or permission
    bool hasFreshLocation() const;
    std::optional<std::string> currentLocationAsGeoPosition() const;  // "47.370000;8.540000 epu=65"
    std::optional<std::string> currentLocationAsJsParameter() const;  // "47.370000, 8.540000, 65.000000"

    CLAuthorizationStatus lastKnownAuthorizationStatus() const { return lastKnownAuthorizationStatus_; }
    bool isLocationServicesEnabled() const;  // always, or while in use
    bool isAlwaysOn() const { return lastKnownAuthorizationStatus_ == kCLAuthorizationStatusAuthorizedAlways; }
    bool hasLocationPromptBeenShown() const { return lastKnownAuthorizationStatus_ != kCLAuthorizationStatusNotDetermined; }
    void requestLocationAuthorization();

    bool isEnabled() const { return enabled_; }
    void setEnabled(bool enabled);  // it enables itself when the user allows location always; in the background it only remembers that
    double desiredAccuracy() const { return desiredAccuracy_; }
    void setDesiredAccuracy(double meters);

    bool isLocationReportingEnabled() const { return enabled_ && userReportsLocation(); }
    bool mayReportLocation() const { return isLocationReportingEnabled() && isAlwaysOn(); }  // also to the watch
    static bool currentAccountReportsLocation();                                             // as far as its user is concerned
    void optUserIn();
    void reportLocation(const std::shared_ptr<CLLocation>& fix);

    const std::shared_ptr<JEUUnifiedLocationReporter> locationReporter = make<JEUUnifiedLocationReporter>();
    std::shared_ptr<VRNBackgroundLocationManager> backgroundLocationManager;  // none, unless somebody puts one here
    std::function<bool()> userReportsLocation = currentAccountReportsLocation;

    void vrnLocationManagerDidUpdateLocation(VRNLocationManager&, const std::shared_ptr<CLLocation>& fix) override;
    void vrnLocationManagerDidFailWithError(VRNLocationManager&, const NSError& error) override;
    void vrnLocationManagerDidChangeAuthorizationStatus(VRNLocationManager&, CLAuthorizationStatus status) override;
    void backgroundLocationManagerDidUpdateToLocation(VRNBackgroundLocationManager&, const std::shared_ptr<CLLocation>& fix) override;
    void backgroundLocationManagerFailedToStartMonitoring(VRNBackgroundLocationManager&) override;

private:
    void didMake() override;
    void followAccountAndApplication();
    void startUpdates();
    void refreshAuthorizationStatus();
    void monitorLocationAccuracy();
    void switchToGPSAccuracyIfNecessary();
    void switchToWifiAccuracy();
    void followReporting();
    void announceAndReport(const char* notification, const std::shared_ptr<CLLocation>& fix);

    const std::shared_ptr<VRNLocationManager> vrnLocationManager_ = make<VRNLocationManager>(false);
    const std::shared_ptr<VRNLocationManagerListenerNotifier> notifier_ = make<VRNLocationManagerListenerNotifier>();
    std::atomic<CLAuthorizationStatus> lastKnownAuthorizationStatus_ = CLLocationManager::authorizationStatus();
    uint64_t statusChanges_ = 0;
    Property<std::shared_ptr<CLLocation>> cachedLocation_;
    bool enabled_ = false, didReport_ = false, didRequestAlwaysAuthorization_ = false;
    double freshAge_ = 0, desiredAccuracy_ = 0;
};

}  // namespace dulm
