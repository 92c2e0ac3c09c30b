#pragma once
#include "platform/location/location_manager.h"

namespace dulm {

// What the application asks of fixes, regions and the location service beyond what these offer. May be called on any thread.

/// The fix as the value of the request header "X-Position".
std::string brimtaString(const CLLocation& fix);
int64_t accuracyInMillimeters(const CLLocation& fix);  // -1 unless it is above 0
std::string serializeStringToWebSafeBase64String(std::string_view text);

// The assistant's geofences. Those of earlier versions are named by a bare UUID.
std::string jeu_generateTLMRegionIdentifier();
bool jeu_isTLMRegion(const CLRegion& region);

bool isMoreRecentThanLocation(const CLLocation& fix, const std::shared_ptr<CLLocation>& other);  // any fix is, when there is no other
bool hasEqualCoordinateAndAccuracy(const CLLocation& fix, const CLLocation& other, double toleranceInMeters);
bool isEqualToLocation(const CLLocation& fix, const CLLocation& other, double toleranceInMeters);  // and exactly in all else
/// Whether the phone has stayed put between the two. Fixes that are too coarse or too far apart in time can't tell, so: no.
bool isApproximatelyEqualToLocation(const CLLocation& fix, const CLLocation& other);
double speedWithRespectToLocation(const CLLocation& fix, const CLLocation& other);  // metres a second; 0 when both are of one time
inline double distanceFromCoordinates(const CLLocation& fix, CLLocationCoordinate2D to) { return metersBetween(fix.coordinate, to); }
int32_t accuracyInWholeMeters(const CLLocation& fix);
std::string logDescription(const CLLocation& fix);  // doesn't give the place away

std::string jeu_authorizationStatusAsString(int64_t status);
void jeu_requestAlwaysAuthorization(CLLocationManager& manager);  // nothing on a system that has no such request

}  // namespace dulm
