/*
 * Holds place reports by user until a location fits them in time and place. Reports enter through
 * add, has and keepOnly thin them out by age, and attachTo hands them out without checking their
 * age. Looking up a user creates an empty entry; keepOnly is what removes entries.
 */
#include "location_reporting/manager/pending_place_reports.h"

namespace dulm {

// Seconds
constexpr double longestWait = 300, longestTimeFromLocation = 60;

void ULRPendingPlaceReports::add(const std::string& userID, const ULRSet<ULRPlaceReport>& reports) {
    for (auto& report : reports) byUser_[userID].insert(report);
}

/// Also what is dated in the future: nobody knows when that would fit.
void ULRPendingPlaceReports::expire(const std::string& userID) {
    ULRSet<ULRPlaceReport> fresh;
    for (auto& report : byUser_[userID]) {
        const double age = -report->timestamp.sinceNow();
        if (age >= 0 && age <= longestWait) fresh.insert(report);
    }
    byUser_[userID] = fresh;
}

bool ULRPendingPlaceReports::has(const std::string& userID) {
    expire(userID);
    return !byUser_[userID].empty();
}

void ULRPendingPlaceReports::keepOnly(const std::set<std::string>& userIDs) {
    std::erase_if(byUser_, [&](auto& one) { return !userIDs.contains(one.first); });
    for (auto& userID : userIDs) expire(userID);
}

ULRLocations ULRPendingPlaceReports::attachTo(ULRLocations locations, const std::string& userID) {
    auto& pending = byUser_[userID];
    for (auto& location : locations) {
        auto fields = location->fields();
        ULRSet<ULRPlaceReport> remaining;
        for (auto& report : pending) {
            // With a location at 1000 s, a report from 950 s is attached if its region allows, one
            // from 930 s is dropped, and one from 1070 s remains for a later location. One near in
            // time but outside its region remains too.
            const double sinceLocation = report->timestamp - location->timestamp();
            const bool isThere = !report->region || report->region->containsCoordinate(location->coordinate());
            if (std::abs(sinceLocation) <= longestTimeFromLocation && isThere)
                fields.placeReports.insert(report);
            else if (sinceLocation >= -longestTimeFromLocation)
                remaining.insert(report);
        }
        if (fields.placeReports.size() > location->placeReports.size()) location = ULRLocation::create(std::move(fields));
        // Replaced only once the loop over pending is done, so that its iteration stays valid.
        pending = remaining;
    }
    return locations;
}

}  // namespace dulm
