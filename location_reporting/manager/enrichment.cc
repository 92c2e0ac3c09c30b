/*
 * Attaches beacon sightings and motion activities to locations by time. Both functions work on
 * their own copy of the list and put a new ULRLocation in the place of one that gains something,
 * so other holders of the old record see no change.
 */
#include "location_reporting/manager/enrichment.h"

namespace dulm {

// Seconds
constexpr double motionIsKnownFor = 86'400, motionAfterLastLocation = 15;

ULRLocations locationsAddingBeacons(ULRLocations locations, const ULRSet<ULRBLEBeacon>& sightings) {
    std::vector<std::shared_ptr<ULRBLEBeacon>> oneOfEach;
    for (auto& sighting : sightings)
        if (std::none_of(oneOfEach.begin(), oneOfEach.end(), [&](auto& other) { return equal(other->uuid, sighting->uuid); }))
            oneOfEach.push_back(sighting);
    for (auto& location : locations) {
        auto fields = location->fields();
        // Emptied so that old and new sightings don't mix. Where nothing matches, the location
        // isn't replaced and keeps its old ones.
        fields.beacons = {};
        for (auto& sighting : oneOfEach)
            if (sighting->isRelevantForLocation(location->timestamp())) fields.beacons.insert(sighting);
        if (!fields.beacons.empty()) location = ULRLocation::create(std::move(fields));
    }
    return locations;
}

ULRLocations locationsAddingMotionActivity(ULRLocations locations, ULRMotionCollector& motionCollector) {
    if (!motionCollector.shouldUseMotionCollector() || locations.empty()) return locations;
    const ULRLocations sorted = ULRLocationsSortedByTimestamp(locations);
    // For locations at 100,000 and 100,060 this asks for 13,600 to 100,075. A failed query counts
    // as no activities.
    auto activities =
        motionCollector
            .activitiesFromDate(sorted.front()->timestamp() - motionIsKnownFor, sorted.back()->timestamp() + motionAfterLastLocation)
            .value_or(ULRMotionActivities());
    // Added even after a failed query, so the current activity alone can be enough to go on.
    if (const auto current = motionCollector.currentActivity()) activities.push_back(current);
    if (activities.empty()) return locations;
    locations = sorted;
    for (auto& location : locations) {
        auto fields = location->fields();
        fields.motionActivities = ULRRelevantMotionActivities(activities, location->timestamp());
        if (!fields.motionActivities.empty()) location = ULRLocation::create(std::move(fields));
    }
    return locations;
}

}  // namespace dulm
