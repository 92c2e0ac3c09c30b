/*
 * Thins a list of locations in place until it fits into an upload. groomLocations leads through
 * the steps: it limits the age, sorts, leaves one location a minute, and then calls three removers
 * that go from the least loss to the greatest and stop once 60 remain. The removers need the order
 * of time and mark indexes in LocationsToRemove, which erases them together at the end. Before a
 * location goes, its metadata may be merged into a neighbour; merging makes a new location and
 * leaves the shared ones unchanged.
 */
#include "location_reporting/server/thinning.h"

namespace dulm {

constexpr double oldestLocationInSeconds = 86'400, placeReportWindowInSeconds = 60, denseTimeInSeconds = 1800;
constexpr double identicalDistanceInMeters = 0.5, stationaryDistanceInMeters = 10;

static bool isVisit(const ULRLocation& location) {
    return location.source == ULRLocationSourceVisitArrival || location.source == ULRLocationSourceVisitDeparture;
}

// Merging

std::shared_ptr<ULRLocation> mergeMetadataFromLocation(const ULRLocation& from, const ULRLocation& nearby) {
    auto fields = nearby.fields();
    // Position, time and source stay those of nearby. A report with a region comes along if the
    // region contains nearby; one without a region comes along whatever its time.
    for (auto& report : from.placeReports)
        if (!report->region || report->region->containsCoordinate(nearby.coordinate())) fields.placeReports.insert(report);
    for (auto& beacon : from.beacons) fields.beacons.insert(beacon);
    for (auto& activity : from.motionActivities) fields.motionActivities.insert(activity);
    fields.motionActivities =
        ULRRelevantMotionActivities({fields.motionActivities.begin(), fields.motionActivities.end()}, nearby.timestamp());
    return ULRLocation::create(std::move(fields));
}

// The location keeps its own reports unchecked. Those of the others need a region around it or,
// without a region, a time at most 60 seconds away: 60 applies, 61 doesn't.
static ULRSet<ULRPlaceReport> placeReportsThatApplyTo(const ULRLocation& location, const ULRLocations& candidates) {
    ULRSet<ULRPlaceReport> reports = location.placeReports;
    for (auto& other : candidates) {
        for (auto& report : other->placeReports) {
            const bool applies = report->region ? report->region->containsCoordinate(location.coordinate())
                                                : std::abs(report->timestamp - location.timestamp()) <= placeReportWindowInSeconds;
            if (applies) reports.insert(report);
        }
    }
    return reports;
}

// Gives null for an empty list and a single candidate unchanged. Otherwise the chosen one takes
// the place reports that apply to it, but keeps just its own beacons and motion.
std::shared_ptr<ULRLocation> bestMergedMetadataLocationForCandidates(const ULRLocations& candidates) {
    if (candidates.empty()) return nullptr;
    if (candidates.size() == 1) return candidates[0];
    std::vector<ULRSet<ULRPlaceReport>> reports;
    size_t mostReports = 0, mostBeacons = 0;
    double bestAccuracy = std::numeric_limits<double>::infinity();
    for (auto& one : candidates) {
        reports.push_back(placeReportsThatApplyTo(*one, candidates));
        mostReports = std::max(mostReports, reports.back().size());
        mostBeacons = std::max(mostBeacons, one->beacons.size());
        bestAccuracy = std::min(bestAccuracy, one->horizontalAccuracy());
    }

    enum Merit : unsigned { Accurate = 1, Places = 2, Beacons = 4, Motion = 8, Visit = 16 };
    // Places and Beacons compare with the highest count, so when nobody has a report, everybody
    // passes Places. Motion and Visit have to be there in fact.
    const auto has = [&](size_t i, unsigned merits) {
        const ULRLocation& one = *candidates[i];
        return (!(merits & Accurate) || one.horizontalAccuracy() == bestAccuracy) &&
               (!(merits & Places) || reports[i].size() == mostReports) && (!(merits & Beacons) || one.beacons.size() == mostBeacons) &&
               (!(merits & Motion) || !one.motionActivities.empty()) && (!(merits & Visit) || isVisit(one));
    };
    constexpr unsigned wishes[] = {Accurate | Places | Beacons | Visit | Motion,
                                   Visit | Places | Beacons | Motion,
                                   Accurate | Places | Beacons | Motion,
                                   Places | Visit,
                                   Accurate | Places,
                                   Accurate | Visit,
                                   Visit,
                                   Accurate,
                                   Motion};
    for (const unsigned merits : wishes) {
        // The wishes go from the strictest down, and within one wish the first candidate wins,
        // which is the oldest in a sorted list.
        for (size_t i = 0; i < candidates.size(); ++i) {
            if (!has(i, merits)) continue;
            auto fields = candidates[i]->fields();
            fields.placeReports = reports[i];
            return ULRLocation::create(std::move(fields));
        }
    }
    return nullptr;
}

// Thinning

namespace {

/// Marks locations until enough would remain, and removes them together.
class LocationsToRemove {
public:
    // The marks belong to the indexes of this moment. Until the destructor runs, elements may be
    // replaced, but none added or removed.
    explicit LocationsToRemove(ULRLocations& locations) : locations_(locations), marked_(locations.size()) {}
    ~LocationsToRemove() {
        size_t i = 0;
        std::erase_if(locations_, [&](auto&) { return marked_[i++]; });
    }
    void mark(size_t i) {
        marked_[i] = true;
        ++count_;  // also for one that was marked before
    }
    // count_ can exceed the number of marks, as cullByTimeFromLocations may mark one anchor
    // repeatedly. The minimum keeps the unsigned difference from wrapping round.
    bool areEnough() const { return locations_.size() - std::min(count_, locations_.size()) <= mostLocationsToUpload; }

private:
    ULRLocations& locations_;
    std::vector<bool> marked_;
    size_t count_ = 0;
};

}  // namespace

void removeIdenticalFromLocations(ULRLocations& locations) {
    LocationsToRemove removed(locations);
    size_t anchor = 0;
    // The last two are left alone. Written as i + 2, the condition also holds up for lists shorter
    // than two, where size() - 2 would wrap round.
    for (size_t i = 1; i + 2 < locations.size() && !removed.areEnough(); ++i) {
        if (locations[anchor]->distanceFromLocation(*locations[i]) > identicalDistanceInMeters) {
            anchor = i;
            continue;
        }
        removed.mark(i);
        // A visit takes over the anchor's slot with its own position, time and source, so it
        // survives its mark. The order of time holds, since everything between the two slots is
        // marked.
        if (isVisit(*locations[i]))
            locations[anchor] = mergeMetadataFromLocation(*locations[anchor], *locations[i]);
        else if (!locations[i]->placeReports.empty())
            locations[anchor] = mergeMetadataFromLocation(*locations[i], *locations[anchor]);
    }
}

void removeStationaryFromLocations(ULRLocations& locations) {
    LocationsToRemove removed(locations);
    size_t previous = 0;
    for (size_t middle = 1; middle + 2 < locations.size() && !removed.areEnough(); ++middle) {
        const size_t next = middle + 1;
        const ULRLocation& one = *locations[middle];
        const double toPrevious = locations[previous]->distanceFromLocation(one), toNext = one.distanceFromLocation(*locations[next]);
        const double around = locations[previous]->distanceFromLocation(*locations[next]);
        // All three distances count: with 8 metres to either side but 16 between the neighbours,
        // the phone was moving, and the middle one stays.
        if (std::max({toPrevious, toNext, around}) > stationaryDistanceInMeters) {
            previous = middle;
            continue;
        }
        if (isVisit(one)) continue;
        removed.mark(middle);
        if (one.placeReports.empty()) continue;
        // The nearer neighbour inherits, but a visit goes first, and the previous one before the
        // next. With 6 metres back and 3 ahead, the next inherits unless the previous is a visit.
        const bool nextIsBetter = !isVisit(*locations[previous]) && (toPrevious > toNext || isVisit(*locations[next]));
        auto& heir = locations[nextIsBetter ? next : previous];
        heir = mergeMetadataFromLocation(one, *heir);
    }
}

void cullByTimeFromLocations(ULRLocations& locations) {
    LocationsToRemove removed(locations);
    size_t anchor = 0;
    // At 0, 1000, 1700 and 1900 seconds the middle two are marked and 1900 becomes the anchor. For
    // a visit the anchor is marked instead. The last location is left alone.
    for (size_t i = 1; i + 1 < locations.size() && !removed.areEnough(); ++i) {
        if (locations[i]->timestamp() - locations[anchor]->timestamp() < denseTimeInSeconds)
            removed.mark(isVisit(*locations[i]) ? anchor : i);
        else
            anchor = i;
    }
}

void groomLocations(ULRLocations& locations, Date now) {
    ulrRemoveLocationsOlderThanDate(locations, now - oldestLocationInSeconds);
    ulrSortByLocationTimestamp(locations);
    ulrRemoveLocationsNewerThanDate(locations, now);
    ulrSpaceLocationsAtMinimumTimeInterval(locations, minimumLocationSpacingInterval, [](const ULRLocations& candidates) {
        const auto best = bestMergedMetadataLocationForCandidates(candidates);
        return best ? best : candidates[0];
    });
    removeIdenticalFromLocations(locations);
    removeStationaryFromLocations(locations);
    cullByTimeFromLocations(locations);
    // Whatever is still too many goes from the old end: of 75, the first 15.
    if (locations.size() > mostLocationsToUpload) locations.erase(locations.begin(), locations.end() - mostLocationsToUpload);
}

}  // namespace dulm
