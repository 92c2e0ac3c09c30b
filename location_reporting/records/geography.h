#pragma once
#include "platform/location/location.h"

namespace dulm {

// How the location library judges a fix and measures the earth. Caches, triggers and the upload all rest on these thresholds. For any
// thread.

inline constexpr double ULRStaleAfterSeconds = 60;

// No fix is stale, and nothing else.
bool ULRCLLocationStale(const std::shared_ptr<CLLocation>& fix);
bool ULRCLLocationReportable(const std::shared_ptr<CLLocation>& fix);
bool ULRCLLocationValidCoordinate(const std::shared_ptr<CLLocation>& fix);
bool ULRCLLocationValidHorizontalAccuracy(const std::shared_ptr<CLLocation>& fix);
bool ULRCLLocationValidVerticalAccuracy(const std::shared_ptr<CLLocation>& fix);
bool ULRCLLocationValidAltitude(const std::shared_ptr<CLLocation>& fix);
bool ULRCLLocationValidSpeed(const std::shared_ptr<CLLocation>& fix);
bool ULRCLLocationValidCourse(const std::shared_ptr<CLLocation>& fix);
// A fix without an estimate of its accuracy passes both: ask for a valid coordinate first.
bool ULRCLLocationGPSAccurate(const std::shared_ptr<CLLocation>& fix);
bool ULRCLLocationWifiAccurate(const std::shared_ptr<CLLocation>& fix);

double ULRNormalizedLongitude(double degrees);  // from -180 to 180; no number for what is infinite
double ULRLatitudeDegreesFromMeters(double meters);
double ULRLongitudeDegreesFromMeters(double meters, double latitude);

/// In ten-millionths of a degree, as the server has always got them: a negative one is up to one unit too near to zero.
int32_t ULRLatitudeE7FromCoordinate(CLLocationCoordinate2D coordinate);
int32_t ULRLongitudeE7FromCoordinate(CLLocationCoordinate2D coordinate);

}  // namespace dulm
