#pragma once
#include "location_reporting/records/location.h"

namespace dulm {

// How the locations that wait for their upload are kept few: what is dropped hands its place reports, beacons and motion to a neighbour
// where they apply there. Lists are in the order of time, the oldest first. Plain functions, for any thread.

inline constexpr size_t mostLocationsToUpload = 60;
inline constexpr double minimumLocationSpacingInterval = 60;  // seconds

/// All of it: nothing older than a day or of the future, one location a minute, and no more than fit into an upload.
void groomLocations(ULRLocations& locations, Date now);

/// The fix of the second, with what is known of both.
std::shared_ptr<ULRLocation> mergeMetadataFromLocation(const ULRLocation& from, const ULRLocation& nearby);
/// The one that stands for them all: the most accurate, unless a visit or one that knows more is nearly as good.
std::shared_ptr<ULRLocation> bestMergedMetadataLocationForCandidates(const ULRLocations& candidates);

// These three do nothing while the list fits into an upload, and stop as soon as it does.

void removeIdenticalFromLocations(ULRLocations& locations);   // at the same point as the one before
void removeStationaryFromLocations(ULRLocations& locations);  // between two at about the same point
void cullByTimeFromLocations(ULRLocations& locations);        // one in half an hour remains

}  // namespace dulm
