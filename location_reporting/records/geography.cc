/*
 * Judges fixes by age, validity and accuracy, and converts metres and degrees. The predicates
 * build on one another: a reportable fix needs a valid coordinate, which needs a valid horizontal
 * accuracy, and there null is caught. A null fix therefore fails all of them except staleness,
 * which it passes.
 */
#include "location_reporting/records/geography.h"

#include <cmath>
#include <numbers>

namespace dulm {

constexpr double gpsAccuracyInMeters = 20, wifiAccuracyInMeters = 80;
constexpr double metersAroundTheEarth = 40'000'000;

// A fix exactly 60 seconds old isn't stale yet, nor is one dated in the future.
bool ULRCLLocationStale(const std::shared_ptr<CLLocation>& fix) { return !fix || fix->timestamp.sinceNow() < -ULRStaleAfterSeconds; }

bool ULRCLLocationReportable(const std::shared_ptr<CLLocation>& fix) {
    return ULRCLLocationValidCoordinate(fix) && std::isfinite(fix->timestamp.sinceReferenceDate());
}

bool ULRCLLocationValidCoordinate(const std::shared_ptr<CLLocation>& fix) {
    return ULRCLLocationValidHorizontalAccuracy(fix) && CLLocationCoordinate2DIsValid(fix->coordinate);
}

bool ULRCLLocationValidHorizontalAccuracy(const std::shared_ptr<CLLocation>& fix) { return fix && fix->horizontalAccuracy >= 0; }
bool ULRCLLocationValidVerticalAccuracy(const std::shared_ptr<CLLocation>& fix) { return fix && fix->verticalAccuracy >= 0; }
bool ULRCLLocationValidAltitude(const std::shared_ptr<CLLocation>& fix) { return ULRCLLocationValidVerticalAccuracy(fix); }
bool ULRCLLocationValidSpeed(const std::shared_ptr<CLLocation>& fix) { return fix && fix->speed >= 0; }
bool ULRCLLocationValidCourse(const std::shared_ptr<CLLocation>& fix) { return fix && fix->course >= 0 && fix->course <= 360; }
bool ULRCLLocationGPSAccurate(const std::shared_ptr<CLLocation>& fix) { return fix && fix->horizontalAccuracy <= gpsAccuracyInMeters; }
bool ULRCLLocationWifiAccurate(const std::shared_ptr<CLLocation>& fix) { return fix && fix->horizontalAccuracy <= wifiAccuracyInMeters; }

double ULRNormalizedLongitude(double degrees) {
    // `fmod` keeps the sign and stays within one turn, so a single correction is enough: 190
    // becomes -170, and 540 becomes 180. Both 180 and -180 stay as they are.
    const double turned = std::fmod(degrees, 360);
    if (turned > 180) return turned - 360;
    if (turned < -180) return turned + 360;
    return turned;
}

double ULRLatitudeDegreesFromMeters(double meters) { return meters * 360 / metersAroundTheEarth; }

double ULRLongitudeDegreesFromMeters(double meters, double latitude) {
    // Degrees of longitude shrink towards the poles: 1000 metres are 0.009 degrees at the equator,
    // but 0.018 at latitude 60, where the cosine is 0.5.
    return ULRLatitudeDegreesFromMeters(meters) / std::cos(std::abs(latitude) * std::numbers::pi / 180);
}

static int32_t degreesAsE7(double degrees) {
    // Adding 0.5 before the fraction is cut off rounds positive values to the nearest unit, but
    // turns -1.6 into -1. The clamp works on 64 bits, before the narrowing.
    return int32_t(std::clamp<int64_t>(Number(degrees * 1e7 + 0.5).int64(), INT32_MIN, INT32_MAX));
}

int32_t ULRLatitudeE7FromCoordinate(CLLocationCoordinate2D coordinate) { return degreesAsE7(coordinate.latitude); }
int32_t ULRLongitudeE7FromCoordinate(CLLocationCoordinate2D coordinate) { return degreesAsE7(coordinate.longitude); }

}  // namespace dulm
