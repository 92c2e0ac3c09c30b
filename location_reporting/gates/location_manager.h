#pragma once
#include "location_reporting/gates/surrogate.h"
#include "location_reporting/runtime/background_observer.h"
#include "platform/location/location_manager.h"

namespace dulm {

class ULRLocationManager;

CLAuthorizationStatus ULRAuthorizationStatusFromSystemStatus(int32_t status);  // what isn't known counts as denied

/// The system's messages arrive on the thread that made the manager; the answers to a refused call later, on the thread that made the call.
class ULRLocationManagerDelegate {
public:
    virtual ~ULRLocationManagerDelegate() = default;
    /// A call was refused, because the user mustn't be asked yet. Where the call has a failure message, that follows.
    virtual void deniedLocationServicesPromptFromLocationManager(ULRLocationManager& manager) = 0;

    virtual void locationManagerDidUpdateLocations(ULRLocationManager&, const CLLocations&) {}
    virtual void locationManagerDidFailWithError(ULRLocationManager&, const NSError&) {}
    virtual void locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus) {}
    virtual void locationManagerDidFinishDeferredUpdatesWithError(ULRLocationManager&, const NSError&) {}
    virtual void locationManagerDidVisit(ULRLocationManager&, const CLVisit&) {}
    virtual void locationManagerDidEnterRegion(ULRLocationManager&, const std::shared_ptr<CLRegion>&) {}
    virtual void locationManagerDidExitRegion(ULRLocationManager&, const std::shared_ptr<CLRegion>&) {}
    virtual void locationManagerMonitoringDidFailForRegion(ULRLocationManager&, const std::shared_ptr<CLRegion>&, const NSError&) {}
    virtual void locationManagerDidRangeBeacons(ULRLocationManager&, const std::vector<CLBeacon>&, const std::shared_ptr<CLBeaconRegion>&) {
    }
    virtual void locationManagerRangingBeaconsDidFailForRegion(ULRLocationManager&, const std::shared_ptr<CLBeaconRegion>&,
                                                               const NSError&) {}
};

/// The location library's only door to the location service. Updates and ranging start only for a declared purpose; nothing that could make
/// the phone ask for permission gets through before the host application allows that; and the background observer hears of all that runs.
/// May be used on any thread. (What the phone is able to do is asked of `CLLocationManager` itself.)
class ULRLocationManager : public ULRSurrogate<ULRLocationManagerDelegate>,
                           public ULRBackgroundObserverWork,
                           public CLLocationManagerDelegate {
public:
    static CLAuthorizationStatus authorizationStatus();
    static bool isLocationServicesPromptComplete() { return authorizationStatus() != kCLAuthorizationStatusNotDetermined; }
    static bool isLocationServicesPromptAllowed();
    static void setLocationServicesPromptAllowed(bool allowed);

    static std::shared_ptr<ULRLocationManager> create(std::shared_ptr<ULRBackgroundObserver> observer);

    // What may be refused
    void startUpdatingLocationWithPurpose(const std::string& purpose);
    void startRangingBeaconsInRegion(const std::shared_ptr<CLBeaconRegion>& region, const std::string& purpose);
    void startMonitoringSignificantLocationChanges();
    void startUpdatingHeading();
    void startMonitoringForRegion(const std::shared_ptr<CLRegion>& region);
    void startMonitoringVisits();
    void requestWhenInUseAuthorization();
    void requestAlwaysAuthorization();

    // What never is
    void stopUpdatingLocation();
    void stopRangingBeaconsInRegion(const std::shared_ptr<CLBeaconRegion>& region);  // one purpose covers all regions, and ends here
    void allowDeferredLocationUpdatesUntilTraveled(double meters, double timeout);
    void disallowDeferredLocationUpdates();
    void stopMonitoringSignificantLocationChanges() { target_->stopMonitoringSignificantLocationChanges(); }
    void stopMonitoringForRegion(const std::shared_ptr<CLRegion>& region) { target_->stopMonitoringForRegion(region); }
    void stopMonitoringVisits() { target_->stopMonitoringVisits(); }

    std::shared_ptr<CLLocation> location() const { return target_->location(); }
    std::vector<std::shared_ptr<CLRegion>> monitoredRegions() const { return target_->monitoredRegions(); }
    double maximumRegionMonitoringDistance() const { return target_->maximumRegionMonitoringDistance(); }
    void setDistanceFilter(double meters) { target_->distanceFilter = meters; }
    void setDesiredAccuracy(double meters) { target_->desiredAccuracy = meters; }
    void setActivityType(CLActivityType type) { target_->activityType = type; }
    void setPausesLocationUpdatesAutomatically(bool pauses) { target_->pausesLocationUpdatesAutomatically = pauses; }

    std::string uniqueIdentifier() override;  // "(ULRLocationManager-3) purpose of the updates,purpose of the ranging"
    uint64_t startMachAbsoluteTime() override;

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    using Message = std::function<void(ULRLocationManagerDelegate&)>;
    explicit ULRLocationManager(std::shared_ptr<ULRBackgroundObserver> observer) : backgroundObserver_(std::move(observer)) {}
    void didMake() override;

    bool canProceedWithLocationServicesAccess();
    void scheduleUpdateFailure();
    void schedule(Message message);
    void declarePurpose(std::string& which, const std::string& purpose);
    void deliverAsImmediateWork(const Message& message);

    void locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations&) override;
    void locationManagerDidFailWithError(CLLocationManager&, const NSError&) override;
    void locationManagerDidChangeAuthorizationStatus(CLLocationManager&, CLAuthorizationStatus) override;
    void locationManagerDidFinishDeferredUpdatesWithError(CLLocationManager&, const NSError&) override;
    void locationManagerDidVisit(CLLocationManager&, const CLVisit&) override;
    void locationManagerDidEnterRegion(CLLocationManager&, const std::shared_ptr<CLRegion>&) override;
    void locationManagerDidExitRegion(CLLocationManager&, const std::shared_ptr<CLRegion>&) override;
    void locationManagerMonitoringDidFailForRegion(CLLocationManager&, const std::shared_ptr<CLRegion>&, const NSError&) override;
    void locationManagerDidRangeBeacons(CLLocationManager&, const std::vector<CLBeacon>&, const std::shared_ptr<CLBeaconRegion>&) override;
    void locationManagerRangingBeaconsDidFailForRegion(CLLocationManager&, const std::shared_ptr<CLBeaconRegion>&, const NSError&) override;

    const std::shared_ptr<ULRBackgroundObserver> backgroundObserver_;
    const std::shared_ptr<CLLocationManager> target_ = make<CLLocationManager>();
    Lock lock_;                                     // before the observer's
    std::string locationPurpose_, rangingPurpose_;  // empty while that doesn't run
    uint64_t workPeriodNumber_ = 0, workPeriodStart_ = 0;
};

}  // namespace dulm
