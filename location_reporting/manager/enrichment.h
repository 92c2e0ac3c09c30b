#pragma once
#include "location_reporting/gates/motion_collector.h"
#include "location_reporting/records/location.h"

namespace dulm {

// What else is known of the time of a location. One that gains something loses what it had of that kind. For any thread.

/// One sighting of each beacon.
ULRLocations locationsAddingBeacons(ULRLocations locations, const ULRSet<ULRBLEBeacon>& sightings);
/// Sorts them, the oldest first, when there is any motion. May wait for a second.
ULRLocations locationsAddingMotionActivity(ULRLocations locations, ULRMotionCollector& motionCollector);

}  // namespace dulm
