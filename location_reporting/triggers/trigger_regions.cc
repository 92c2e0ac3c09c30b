#include "location_reporting/triggers/trigger_regions.h"

#include <cmath>

#include "location_reporting/records/ble_beacon.h"
#include "location_reporting/records/geography.h"

namespace dulm {

constexpr const char* encircleRegionName = "Inner";
constexpr const char* beaconRegionName = "VelBeacon";
constexpr double secondsToLeaveTheRing = 20, radiusWithoutSpeedInMeters = 30;
constexpr double cardinalRadiusFactor = 2.5;

namespace {

struct CardinalRegion {
    const char* name;
    int north, east;
};
constexpr CardinalRegion cardinalRegions[] = {{"N", 1, 0}, {"E", 0, 1}, {"S", -1, 0}, {"W", 0, -1}};

std::string triggerRegionIdentifier(const char* name) { return std::string(ULRTriggerRegionPrefix) + name; }

/// The smallest and the largest, in metres.
std::pair<double, double> encircleRadiusLimits(const ULRMotionActivity* activity) {
    if (activity && !activity->unknown && activity->confidence > CMMotionActivityConfidenceLow) {
        if (activity->automotive) return {250, 500};
        if (activity->running || activity->cycling) return {100, 250};
        if (activity->walking || activity->stationary) return {30, 100};
    }
    return {30, 500};
}

double encircleRadius(const std::shared_ptr<CLLocation>& fix, const ULRRingConditions& conditions) {
    double radius = ULRCLLocationValidSpeed(fix) ? fix->speed * secondsToLeaveTheRing : radiusWithoutSpeedInMeters;
    if (!conditions.lastRingIsRecent) radius /= 2;
    const auto [smallest, largest] = encircleRadiusLimits(conditions.activity.get());
    return std::min(std::clamp(radius, smallest, largest), conditions.largestRadius);
}

}  // namespace

bool ULRIsLocationRegionIdentifier(const std::string& identifier) {
    for (auto& cardinal : cardinalRegions)
        if (identifier == triggerRegionIdentifier(cardinal.name)) return true;
    return identifier == triggerRegionIdentifier(encircleRegionName);
}

bool ULRIsBeaconRegionIdentifier(const std::string& identifier) { return identifier == triggerRegionIdentifier(beaconRegionName); }

std::vector<std::shared_ptr<ULRCircularRegion>> ULRRingAround(const std::shared_ptr<CLLocation>& fix, const ULRRingConditions& conditions) {
    std::vector<std::shared_ptr<ULRCircularRegion>> ring;
    const auto add = [&](const char* name, double latitude, double longitude, double radius) {
        const CLLocationCoordinate2D center{latitude, ULRNormalizedLongitude(longitude)};
        if (std::abs(latitude) < 90 && CLLocationCoordinate2DIsValid(center))
            ring.push_back(ULRCircularRegion::create(center, radius, triggerRegionIdentifier(name)));
    };

    const CLLocationCoordinate2D here = fix->coordinate;
    const double inner = encircleRadius(fix, conditions);
    const double outer = std::min(cardinalRadiusFactor * inner, conditions.largestRadius);
    const double northward = ULRLatitudeDegreesFromMeters(inner + outer);
    const double eastward = ULRLongitudeDegreesFromMeters(inner + outer, here.latitude);
    add(encircleRegionName, here.latitude, here.longitude, inner);
    for (auto& cardinal : cardinalRegions)
        add(cardinal.name, here.latitude + cardinal.north * northward, here.longitude + cardinal.east * eastward, outer);
    return ring;
}

std::shared_ptr<ULRBeaconRegion> ULRBeaconTriggerRegion() {
    const auto region =
        ULRBeaconRegion::create(ULRBLEIBeaconUUID::velBeaconStandardIBeaconUUID()->uuid, triggerRegionIdentifier(beaconRegionName));
    region->setNotifyEntryStateOnDisplay(true);
    return region;
}

}  // namespace dulm
