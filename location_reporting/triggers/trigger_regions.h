#pragma once
#include "location_reporting/records/motion_activity.h"
#include "location_reporting/records/region.h"

namespace dulm {

// The regions whose crossing is a trigger: their names, and where they lie. For any thread.
//
//            ( N )           The ring: one circle around the phone, and four larger ones that touch it from outside. Whoever
//       ( W ) (·) ( E )      moves on leaves the first, and mostly enters one of the others too.
//            ( S )

inline constexpr const char* ULRTriggerRegionPrefix = "ULRTriggerRegion.";

bool ULRIsLocationRegionIdentifier(const std::string& identifier);  // one of the ring
bool ULRIsBeaconRegionIdentifier(const std::string& identifier);

struct ULRRingConditions {
    bool lastRingIsRecent;
    std::shared_ptr<ULRMotionActivity> activity;  // may be null
    double largestRadius;                         // that the system monitors, in metres
};

/// The faster the phone, the wider the ring. Circles whose centre would lie at a pole or beyond are left out.
std::vector<std::shared_ptr<ULRCircularRegion>> ULRRingAround(const std::shared_ptr<CLLocation>& fix, const ULRRingConditions& conditions);

std::shared_ptr<ULRBeaconRegion> ULRBeaconTriggerRegion();  // wherever one of our own beacons is heard

}  // namespace dulm
