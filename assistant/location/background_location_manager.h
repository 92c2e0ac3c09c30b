#pragma once
#include "assistant/location/current_location_service.h"
#include "platform/system/application.h"

namespace dulm {

class VRNBackgroundLocationManager;

class VRNBackgroundLocationManagerDelegate {
public:
    virtual ~VRNBackgroundLocationManagerDelegate() = default;
    /// The fix is null when a pass has found none.
    virtual void backgroundLocationManagerDidUpdateToLocation(VRNBackgroundLocationManager&, const std::shared_ptr<CLLocation>& fix) = 0;
    virtual void backgroundLocationManagerFailedToStartMonitoring(VRNBackgroundLocationManager&) = 0;
};

/// Keeps fixes coming while the application is behind others, for as long as the phone moves and neither the battery nor the background
/// time runs low. To use one: make it with `JEULocationManager` as delegate, put it into that one's `backgroundLocationManager`, pass it
/// the launch options and enable it. The application doesn't. Lives on the main thread.
///
///     monitoring --the user leaves, or a significant change in the background--> retrieving --has moved: report--> waiting
///         ^                                                                       |    ^--------------60 s-----------'
///         '-------------------stationary, battery low, or time used up------------'
class VRNBackgroundLocationManager : public NSObject, public CLLocationManagerDelegate {
public:
    explicit VRNBackgroundLocationManager(std::weak_ptr<VRNBackgroundLocationManagerDelegate> delegate) : delegate_(std::move(delegate)) {}
    ~VRNBackgroundLocationManager() override;

    double foregroundLocationAccuracy = kCLLocationAccuracyBest;
    double backgroundLocationAccuracy = kCLLocationAccuracyHundredMeters;

    void applicationDidFinishLaunchingWithOptions(const Dictionary& options);
    bool isEnabled() const { return enabled_; }
    void setEnabled(bool enabled);  // acts also when the value is the same

    std::shared_ptr<CLLocation> currentLocation() const;
    Date lastReportTime() const { return lastReportTime_; }
    bool isApplicationInBackground() const { return inBackground_; }
    bool isGettingFix() const { return currentLocationService_->isUpdatingLocation(); }
    bool isSleeping() const { return sleeping_; }
    static std::string batteryState();  // "Battery state: Charging (80%)"

    void locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations& fixes) override;

private:
    void didMake() override;
    void setInBackground(bool inBackground);
    void willResignActive();
    void batteryLevelOrStateDidChange();

    void beginBackgroundLocation();
    void retrieveFixAndSleep();
    void didRetrieveFix(const std::shared_ptr<CLLocation>& fix);
    void reportFixAndSleep();
    void cancelSleepIfNecessary();
    void shutDown();
    void stopBackgroundTask();

    void updateBestLocation(const std::shared_ptr<CLLocation>& fix);
    bool isStationarySinceLastReportedLocation() const;
    void reportBestLocation();

    const std::weak_ptr<VRNBackgroundLocationManagerDelegate> delegate_;
    const std::shared_ptr<UIApplication> application_ = strong(&UIApplication::sharedApplication());
    const std::shared_ptr<CLLocationManager> locationManager_ = make<CLLocationManager>();
    const std::shared_ptr<BXRCurrentLocationService> currentLocationService_ = make<BXRCurrentLocationService>();
    bool enabled_ = false, inBackground_ = false, sleeping_ = false, reportingDisabledDueToBattery_ = false;
    UIApplication::BackgroundTask backgroundTaskId_ = UIApplication::UIBackgroundTaskInvalid;
    PendingCall nextRetrieval_, lastReport_;  // the latter just before the background time ends
    std::shared_ptr<CLLocation> bestLocation_, lastReportedLocation_;
    Date lastReportTime_ = Date::distantPast();
};

}  // namespace dulm
