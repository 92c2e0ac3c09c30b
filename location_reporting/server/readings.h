#pragma once
#include "location_reporting/records/location.h"
#include "location_reporting/server/user_location.api.h"

namespace dulm {

// What the library has collected, in the words of the server's API. Each answers an object of the caller's own. For any thread.

/// Null for a location without a valid coordinate and accuracy.
std::shared_ptr<PWXUserlocationApiLocationReading> locationReadingFromLocation(const ULRLocation& location);
std::shared_ptr<PWXUserlocationApiBatteryCondition> batteryConditionFromPowerReading(const ULRPowerReading& reading);
std::shared_ptr<PWXUserlocationApiMetadata> placeReportMetadataFromPlaceReport(const ULRPlaceReport& report);
// Null without beacons, and without activities.
std::shared_ptr<PWXUserlocationApiMetadata> BLEScanMetadataFromLocation(const ULRLocation& location);
std::shared_ptr<PWXUserlocationApiActivityReading> motionActivityReadingFromLocation(const ULRLocation& location);

/// All that the locations hold; the lists that would be empty are left out.
std::shared_ptr<PWXUserlocationApiBatch> batchFromLocations(const ULRLocations& locations);

int64_t millisecondsSince1970(Date date);

}  // namespace dulm
