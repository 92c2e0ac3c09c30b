#pragma once
#include "location_reporting/records/ble_beacon.h"
#include "location_reporting/records/geography.h"
#include "location_reporting/records/motion_activity.h"
#include "location_reporting/records/place_report.h"
#include "location_reporting/records/power_reading.h"

namespace dulm {

/// Any other number is kept as it is.
enum ULRLocationSource : int64_t {
    ULRLocationSourceLocationUpdate = 0,  // also significant changes, triggers and deferred updates
    ULRLocationSourceVisitArrival = 1,
    ULRLocationSourceVisitDeparture = 2,
};

/// What the library collects, caches and uploads: one fix, with what was known around it.
///
///     ULRLocation::create({.location = fix, .source = ULRLocationSourceVisitArrival})
class ULRLocation : public ULRRecord {
public:
    struct Fields {
        std::shared_ptr<CLLocation> location;
        ULRSet<ULRPlaceReport> placeReports = {};
        ULRSet<ULRBLEBeacon> beacons = {};
        ULRSet<ULRMotionActivity> motionActivities = {};
        std::shared_ptr<ULRPowerReading> powerReading = {};
        ULRLocationSource source = ULRLocationSourceLocationUpdate;
        std::optional<Date> sourceTimestamp = {};
    };

    /// Null without a fix, and with a place report whose region doesn't contain it.
    static std::shared_ptr<ULRLocation> create(Fields fields);
    static std::shared_ptr<ULRLocation> decode(NSKeyedUnarchiver& coder);
    Fields fields() const;  // to make one that differs in some

    CLLocationCoordinate2D coordinate() const { return location->coordinate; }
    double altitude() const { return location->altitude; }
    double horizontalAccuracy() const { return location->horizontalAccuracy; }
    double verticalAccuracy() const { return location->verticalAccuracy; }
    double course() const { return location->course; }
    double speed() const { return location->speed; }
    Date timestamp() const { return location->timestamp; }
    double distanceFromLocation(const ULRLocation& other) const { return location->distanceFromLocation(*other.location); }

    bool stale() const { return ULRCLLocationStale(location); }
    bool reportable() const { return ULRCLLocationReportable(location); }
    bool gpsAccurate() const { return ULRCLLocationGPSAccurate(location); }
    bool wifiAccurate() const { return ULRCLLocationWifiAccurate(location); }
    bool validCoordinate() const { return ULRCLLocationValidCoordinate(location); }
    bool validHorizontalAccuracy() const { return ULRCLLocationValidHorizontalAccuracy(location); }
    bool validVerticalAccuracy() const { return ULRCLLocationValidVerticalAccuracy(location); }
    bool validAltitude() const { return ULRCLLocationValidAltitude(location); }
    bool validSpeed() const { return ULRCLLocationValidSpeed(location); }
    bool validCourse() const { return ULRCLLocationValidCourse(location); }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    const std::shared_ptr<CLLocation> location;
    const ULRSet<ULRPlaceReport> placeReports;
    const ULRSet<ULRBLEBeacon> beacons;
    const ULRSet<ULRMotionActivity> motionActivities;
    const std::shared_ptr<ULRPowerReading> powerReading;  // may be null
    const ULRLocationSource source;
    const std::optional<Date> sourceTimestamp;  // when what brought the fix reached the library

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRLocation(Fields fields);
};

// Lists of them

using ULRLocations = std::vector<std::shared_ptr<ULRLocation>>;

void ulrSortByLocationTimestamp(ULRLocations& locations);  // the oldest first
ULRLocations ULRLocationsSortedByTimestamp(ULRLocations locations);
// Those of that very date stay.
void ulrRemoveLocationsOlderThanDate(ULRLocations& locations, Date date);
void ulrRemoveLocationsNewerThanDate(ULRLocations& locations, Date date);

/// Thins a sorted list, from the newest backwards: a location and all that are less than the interval older than it give way to the one
/// that `choose` answers for them.
void ulrSpaceLocationsAtMinimumTimeInterval(ULRLocations& locations, double seconds,
                                            const std::function<std::shared_ptr<ULRLocation>(const ULRLocations& candidates)>& choose);

}  // namespace dulm
