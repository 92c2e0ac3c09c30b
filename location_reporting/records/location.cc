/*
 * Builds, archives and compares collected locations, and sorts and thins lists of them. Every way
 * to a location, decoding included, leads through `create`, which guarantees a fix and place
 * reports that fit it; the other methods then use the fix without asking. Equality and hash share
 * one list of the fix's measures. The thinning at the end needs its list sorted by time, the
 * oldest first.
 */
#include "location_reporting/records/location.h"

#include <numeric>

#include "location_reporting/runtime/logger.h"

namespace dulm {

constexpr std::pair<ULRLocationSource, const char*> locationSourceLabels[] = {
    {ULRLocationSourceLocationUpdate, "Location Update"},
    {ULRLocationSourceVisitArrival, "CLVisit Arrival"},
    {ULRLocationSourceVisitDeparture, "CLVisit Departure"},
};

// Serves both `isEqual` and `hash`, so a measure added here reaches both at once.
static std::array<double, 7> measuresOfFix(const CLLocation& fix) {
    return {fix.coordinate.latitude,
            fix.coordinate.longitude,
            fix.altitude,
            fix.horizontalAccuracy,
            fix.verticalAccuracy,
            fix.course,
            fix.speed};
}

std::shared_ptr<ULRLocation> ULRLocation::create(Fields fields) {
    ULRRequirements require(typeid(ULRLocation));
    require(fields.location, "%@ requires a location.");
    // Has to return before the place reports are looked at, since their check reads the coordinate
    // of the fix.
    if (!require.met()) return nullptr;
    // A report without a region fits any fix.
    const auto applies = [&](auto& report) { return !report->region || report->region->containsCoordinate(fields.location->coordinate); };
    // One report that doesn't fit rejects the whole location; it isn't dropped quietly. Whoever
    // moves the fix of an existing location must therefore sort out its reports first. An empty
    // set passes.
    require(std::all_of(fields.placeReports.begin(), fields.placeReports.end(), applies),
            "%@ can only contain place reports whose regions include the location.");
    return require.met() ? make<ULRLocation>(std::move(fields)) : nullptr;
}

ULRLocation::ULRLocation(Fields fields)
    : location(std::move(fields.location)),
      placeReports(std::move(fields.placeReports)),
      beacons(std::move(fields.beacons)),
      motionActivities(std::move(fields.motionActivities)),
      powerReading(std::move(fields.powerReading)),
      source(fields.source),
      sourceTimestamp(fields.sourceTimestamp) {}

ULRLocation::Fields ULRLocation::fields() const {
    // The values are matched by position, so their order must follow the declaration of `Fields`.
    return {location, placeReports, beacons, motionActivities, powerReading, source, sourceTimestamp};
}

// The keys must match those in `encodeWithCoder`; the beacons go by "bleBeacons". An archive
// without a fix, or with a report that doesn't fit it, gives null. The source is cast without a
// check, so an unlisted number survives the round trip.
std::shared_ptr<ULRLocation> ULRLocation::decode(NSKeyedUnarchiver& coder) {
    return create({.location = coder.decodeObject<CLLocation>("location"),
                   .placeReports = ULRSet<ULRPlaceReport>::fromArray(coder.decodeObject("placeReports")),
                   .beacons = ULRSet<ULRBLEBeacon>::fromArray(coder.decodeObject("bleBeacons")),
                   .motionActivities = ULRSet<ULRMotionActivity>::fromArray(coder.decodeObject("motionActivities")),
                   .powerReading = coder.decodeObject<ULRPowerReading>("powerReading"),
                   .source = ULRLocationSource(coder.decodeObject("source").int64()),
                   .sourceTimestamp = ULRDecodeOptional<Date>(coder, "sourceTimestamp")});
}

void ULRLocation::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(location, "location");
    coder.encodeObject(placeReports.array(), "placeReports");
    coder.encodeObject(beacons.array(), "bleBeacons");
    coder.encodeObject(motionActivities.array(), "motionActivities");
    coder.encodeObject(powerReading, "powerReading");
    coder.encodeObject(int64_t(source), "source");
    coder.encodeObject(sourceTimestamp, "sourceTimestamp");
}

bool ULRLocation::isEqual(const NSObject& other) const {
    if (this == &other) return true;  // also when a measure is no number
    auto* that = dynamic_cast<const ULRLocation*>(&other);
    // The fix is compared by its seven measures and its time, not as an object. A measure that is
    // no number makes two separate locations unequal, even if all else agrees.
    return that && measuresOfFix(*location) == measuresOfFix(*that->location) && timestamp() == that->timestamp() &&
           placeReports == that->placeReports && beacons == that->beacons && motionActivities == that->motionActivities &&
           equal(powerReading, that->powerReading) && source == that->source && sourceTimestamp == that->sourceTimestamp;
}

size_t ULRLocation::hash() const {
    const auto measures = measuresOfFix(*location);
    // Adding up the measures loses their order, and the fraction is dropped, so different fixes
    // may share a hash. That is allowed: equal ones still get equal hashes, and `isEqual` tells
    // the others apart.
    return ULRWholePart(std::accumulate(measures.begin(), measures.end(), 0.0)) + ULRHashOf(timestamp(), powerReading, sourceTimestamp) +
           placeReports.hash() + beacons.hash() + motionActivities.hash() + size_t(source);
}

std::string ULRLocation::description() const {
    return format(
        "<%@:%p\n\tlocation=%@\n\tplaceReports=%@\n\tbleBeacons=%@\n\tmotionActivities=%@\n\tpowerReading=%@\n\tsource=%@"
        "\n\tsourceTimestamp=%@\n>",
        isa(), this, ulrEntabbedDescription(location), ulrEntabbedDescription(placeReports), ulrEntabbedDescription(beacons),
        ulrEntabbedDescription(motionActivities), ulrEntabbedDescription(powerReading), ULRTextFor(locationSourceLabels, source),
        ulrDescription(sourceTimestamp));
}

// Lists

void ulrSortByLocationTimestamp(ULRLocations& locations) {
    // The stable sort leaves locations with the same timestamp in the order in which they came.
    std::stable_sort(locations.begin(), locations.end(), [](auto& a, auto& b) { return a->timestamp() < b->timestamp(); });
}

ULRLocations ULRLocationsSortedByTimestamp(ULRLocations locations) {
    ulrSortByLocationTimestamp(locations);
    return locations;
}

void ulrRemoveLocationsOlderThanDate(ULRLocations& locations, Date date) {
    std::erase_if(locations, [&](auto& one) { return one->timestamp() < date; });
}

void ulrRemoveLocationsNewerThanDate(ULRLocations& locations, Date date) {
    std::erase_if(locations, [&](auto& one) { return one->timestamp() > date; });
}

void ulrSpaceLocationsAtMinimumTimeInterval(ULRLocations& locations, double seconds,
                                            const std::function<std::shared_ptr<ULRLocation>(const ULRLocations&)>& choose) {
    ULRLocations newestFirst;
    // Each round cuts one group off the end, from `start` up to `end`. With times 0, 50, 70 and
    // 100 and an interval of 60, the first group is 50, 70 and 100, the second just 0. A group
    // holds at least one location, so the loop ends.
    for (auto end = locations.end(); end != locations.begin();) {
        auto start = end - 1;
        // The distance is measured from the newest of the group, not from neighbour to neighbour;
        // otherwise a long run at 50-second steps would shrink to a single location. One exactly
        // 60 seconds older starts the next group.
        const Date anchor = (*start)->timestamp();
        while (start != locations.begin() && anchor - start[-1]->timestamp() < std::abs(seconds)) --start;
        // A location on its own is kept without asking `choose`. Larger groups are handed over
        // with the oldest first.
        const auto chosen = end - start == 1 ? *start : choose(ULRLocations(start, end));
        // Thrown before the list is touched, so the caller's locations are still complete.
        if (!chosen) throw NSException(NSException::invalidArgument, "No location was chosen among the candidates.");
        newestFirst.push_back(chosen);
        end = start;
    }
    // The choices were gathered from the newest back, so they are turned round here. The list
    // can't be changed earlier, because `start` and `end` point into it.
    locations.assign(newestFirst.rbegin(), newestFirst.rend());
}

}  // namespace dulm
