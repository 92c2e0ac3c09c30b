#pragma once
#include <set>

#include "location_reporting/records/location.h"

namespace dulm {

/// Place reports that came without a location. Each waits for a collected one of about its time, for five minutes at most. Lives on the
/// manager's thread; accounts are named by user ID.
class ULRPendingPlaceReports {
public:
    void add(const std::string& userID, const ULRSet<ULRPlaceReport>& reports);
    bool has(const std::string& userID);
    void keepOnly(const std::set<std::string>& userIDs);
    /// Each report goes to the first location that fits, in the order given. Those that the locations have left behind are dropped.
    ULRLocations attachTo(ULRLocations locations, const std::string& userID);

private:
    void expire(const std::string& userID);

    std::map<std::string, ULRSet<ULRPlaceReport>> byUser_;
};

}  // namespace dulm
