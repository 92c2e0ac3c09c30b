#pragma once
#include "platform/base/property.h"
#include "platform/location/region.h"

namespace dulm {

class CLLocationManager;
class LocationService;

enum CLAuthorizationStatus : int32_t {
    kCLAuthorizationStatusNotDetermined = 0,
    kCLAuthorizationStatusRestricted = 1,
    kCLAuthorizationStatusDenied = 2,
    kCLAuthorizationStatusAuthorizedAlways = 3,
    kCLAuthorizationStatusAuthorizedWhenInUse = 4,  // not enough for regions, visits and significant changes
};

enum CLActivityType {
    CLActivityTypeOther = 1,
    CLActivityTypeAutomotiveNavigation = 2,
    CLActivityTypeFitness = 3,
    CLActivityTypeOtherNavigation = 4
};

// In metres.
inline constexpr double kCLLocationAccuracyBest = -1;
inline constexpr double kCLLocationAccuracyNearestTenMeters = 10;
inline constexpr double kCLLocationAccuracyHundredMeters = 100;
inline constexpr double kCLLocationAccuracyKilometer = 1000;
inline constexpr double kCLLocationAccuracyThreeKilometers = 3000;
inline constexpr double kCLDistanceFilterNone = -1;

/// All calls arrive later, on the thread that made the manager, while that thread turns its loop. What was on its way when somebody said
/// stop still arrives.
class CLLocationManagerDelegate {
public:
    virtual ~CLLocationManagerDelegate() = default;
    virtual void locationManagerDidUpdateLocations(CLLocationManager&, const CLLocations&) {}  // significant changes too
    virtual void locationManagerDidFailWithError(CLLocationManager&, const NSError&) {}
    /// Also once, soon after the manager is made.
    virtual void locationManagerDidChangeAuthorizationStatus(CLLocationManager&, CLAuthorizationStatus) {}
    virtual void locationManagerDidFinishDeferredUpdatesWithError(CLLocationManager&, const NSError&) {}
    virtual void locationManagerDidVisit(CLLocationManager&, const CLVisit&) {}
    // Entries and exits go to every manager, whoever began the monitoring.
    virtual void locationManagerDidEnterRegion(CLLocationManager&, const std::shared_ptr<CLRegion>&) {}
    virtual void locationManagerDidExitRegion(CLLocationManager&, const std::shared_ptr<CLRegion>&) {}
    virtual void locationManagerMonitoringDidFailForRegion(CLLocationManager&, const std::shared_ptr<CLRegion>&, const NSError&) {}
    virtual void locationManagerDidRangeBeacons(CLLocationManager&, const std::vector<CLBeacon>&, const std::shared_ptr<CLBeaconRegion>&) {}
    virtual void locationManagerRangingBeaconsDidFailForRegion(CLLocationManager&, const std::shared_ptr<CLBeaconRegion>&, const NSError&) {
    }
};

/// The application's door to the location service; there may be many, each with its own wishes. Whatever starts something may make the
/// phone ask its user for permission; stopping never does. May be used on any thread. (The other side, for tests and the simulator:
/// location_service.h.)
class CLLocationManager : public NSObject {
public:
    static CLAuthorizationStatus authorizationStatus();
    static bool locationServicesEnabled();  // for the whole phone
    static bool significantLocationChangeMonitoringAvailable();
    static bool deferredLocationUpdatesAvailable();
    static bool isRangingAvailable();
    static bool isVisitMonitoringAvailable();
    static bool isMonitoringAvailableForClass(Class regionClass);
    static bool isAlwaysAuthorizationRequestAvailable();

    CLLocationManager();
    ~CLLocationManager() override;

    Property<std::weak_ptr<CLLocationManagerDelegate>> delegate;
    std::atomic<double> distanceFilter = kCLDistanceFilterNone;
    // Wishes that the service only notes.
    std::atomic<double> desiredAccuracy = kCLLocationAccuracyBest;
    std::atomic<CLActivityType> activityType = CLActivityTypeOther;
    std::atomic<bool> pausesLocationUpdatesAutomatically = true, allowsBackgroundLocationUpdates = false;

    virtual void requestWhenInUseAuthorization();
    virtual void requestAlwaysAuthorization();

    std::shared_ptr<CLLocation> location() const;  // the phone's last fix, which may be old; null without one or without permission
    virtual void startUpdatingLocation();          // a fresh fix follows, or an error
    virtual void stopUpdatingLocation();
    /// Holds updates back until the phone has gone that far or that many seconds have passed.
    virtual void allowDeferredLocationUpdatesUntilTraveled(double meters, double timeout);
    virtual void disallowDeferredLocationUpdates();
    virtual void startMonitoringSignificantLocationChanges();  // the present fix, then one every 500 m
    virtual void stopMonitoringSignificantLocationChanges();
    virtual void startMonitoringVisits();
    virtual void stopMonitoringVisits();
    virtual void startUpdatingHeading();  // this phone has no compass: it asks for permission, and no heading follows

    /// Regions are the application's, not one manager's, and outlast the program. One with a known identifier replaces the other. Being
    /// inside already is no entry.
    virtual void startMonitoringForRegion(const std::shared_ptr<CLRegion>& region);
    virtual void stopMonitoringForRegion(const std::shared_ptr<CLRegion>& region);
    std::vector<std::shared_ptr<CLRegion>> monitoredRegions() const;
    double maximumRegionMonitoringDistance() const;  // the largest radius

    virtual void startRangingBeaconsInRegion(const std::shared_ptr<CLBeaconRegion>& region);  // told once a second, also when there is none
    virtual void stopRangingBeaconsInRegion(const std::shared_ptr<CLBeaconRegion>& region);

    /// For a library that keeps every manager of the process in check: from now on these are called in place of starting and stopping
    /// updates, and go on to the next two where they agree.
    struct Interception {
        std::function<void(CLLocationManager&)> start, stop;
    };
    static void interceptUpdates(Interception interception);
    void systemStartUpdatingLocation();
    void systemStopUpdatingLocation();

    /// What the manager has been asked to do, whether or not it may.
    struct Activities {
        bool updates = false, significantChanges = false, visits = false, deferring = false, ranging = false;
    };
    Activities activities() const;

protected:
    void didMake() override;

private:
    friend class LocationService;
    struct Deferral {
        double metersLeft;
        std::shared_ptr<Timer> timeout;
        CLLocations held = {};
    };
    // All with the service's lock held.
    void tell(std::function<void(CLLocationManagerDelegate&, CLLocationManager&)> call);
    void tellError(const NSError& error);
    void tellFixes(const CLLocations& fixes);
    void tellDeferralEnded(const NSError& error);
    void tellHowThingsStand();
    void takeFixes(const CLLocations& fixes);
    bool wantsAsUpdate(const std::shared_ptr<CLLocation>& fix);
    bool wantsAsSignificantChange(const std::shared_ptr<CLLocation>& fix);
    void finishDeferral(const NSError& error);
    void range();

    const std::shared_ptr<LocationService> service_;  // its lock guards what follows
    const QueueRef loop_;                             // of the thread that made it
    bool updating_ = false, monitorsSignificantChanges_ = false, monitorsVisits_ = false;
    std::shared_ptr<CLLocation> lastUpdate_, lastSignificantChange_;
    std::optional<Deferral> deferral_;
    std::map<std::string, std::shared_ptr<CLBeaconRegion>> ranged_;
    std::shared_ptr<Timer> ranging_;
};

}  // namespace dulm
