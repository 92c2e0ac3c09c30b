/*
 * Stateless helpers that format, compare and label fixes, regions and authorization states. The
 * comparisons build on each other: isEqualToLocation adds exact checks to
 * hasEqualCoordinateAndAccuracy, and isApproximatelyEqualToLocation turns to
 * speedWithRespectToLocation when the distance alone doesn't settle it. The header text of
 * brimtaString is put together with accuracyInMillimeters and the web-safe Base64 helper.
 */
#include "assistant/location/location_categories.h"

#include <cmath>

#include "analytics/gateway/event_kinds.h"
#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/system/device.h"
#include "platform/text/regular_expression.h"

namespace dulm {

constexpr const char* geofencePrefix = "TLMGeofenceRegion.";
constexpr double tooCoarseToCompareInMeters = 200;
constexpr double longestStayInSeconds = 3600;
constexpr double walkingSpeedLimit = 2.2222222222222223;  // metres a second: 8 km/h
constexpr const char* firstSystemWithAlwaysRequest = "8.0";

std::string brimtaString(const CLLocation& fix) {
    // Degrees are multiplied by 1e7 and rounded down before printing, as %.f alone would round to
    // the nearest: 151.20732017 becomes 1512073201, not 1512073202.
    const std::string text =
        format("role: CURRENT_LOCATION\nproducer: DEVICE_LOCATION\nradius: %ld\nlatlng <\n  latitude_e7: %.f\n  longitude_e7: %.f\n>",
               accuracyInMillimeters(fix), std::floor(fix.coordinate.latitude * 1e7), std::floor(fix.coordinate.longitude * 1e7));
    return format("a %@", serializeStringToWebSafeBase64String(text));
}

int64_t accuracyInMillimeters(const CLLocation& fix) {
    return fix.horizontalAccuracy > 0 ? Number(fix.horizontalAccuracy * 1000).int64() : -1;
}

std::string serializeStringToWebSafeBase64String(std::string_view text) { return base64FromBytes(text, Base64::webSafe); }

std::string jeu_generateTLMRegionIdentifier() { return geofencePrefix + makeUUID(); }

bool jeu_isTLMRegion(const CLRegion& region) {
    if (region.identifier.starts_with(geofencePrefix)) return true;
    // The pattern checks the 8-4-4-4-12 shape only: \w takes letters, digits and underscores, not
    // just hexadecimal digits.
    return NSRegularExpression(R"(^\w{8}-\w{4}-\w{4}-\w{4}-\w{12}$)").firstMatchInString(region.identifier).has_value();
}

bool isMoreRecentThanLocation(const CLLocation& fix, const std::shared_ptr<CLLocation>& other) {
    return !other || fix.timestamp > other->timestamp;
}

bool hasEqualCoordinateAndAccuracy(const CLLocation& fix, const CLLocation& other, double toleranceInMeters) {
    return fix.distanceFromLocation(other) <= toleranceInMeters && fix.horizontalAccuracy == other.horizontalAccuracy;
}

bool isEqualToLocation(const CLLocation& fix, const CLLocation& other, double toleranceInMeters) {
    const auto rest = [](const CLLocation& one) {
        return std::tie(one.verticalAccuracy, one.altitude, one.speed, one.course, one.timestamp);
    };
    return hasEqualCoordinateAndAccuracy(fix, other, toleranceInMeters) && rest(fix) == rest(other);
}

bool isApproximatelyEqualToLocation(const CLLocation& fix, const CLLocation& other) {
    if (std::max(fix.horizontalAccuracy, other.horizontalAccuracy) >= tooCoarseToCompareInMeters) return false;
    if (std::abs(fix.timestamp - other.timestamp) > longestStayInSeconds) return false;
    // A distance below the better of the two accuracies may be mere measuring error. With 50 m
    // each, 40 m apart passes here even after 1 second; 100 m apart goes on to the speed, where 46
    // seconds pass (2.17 m/s) and 44 don't (2.27 m/s).
    if (fix.distanceFromLocation(other) < std::min(fix.horizontalAccuracy, other.horizontalAccuracy)) return true;
    return speedWithRespectToLocation(fix, other) < walkingSpeedLimit;
}

double speedWithRespectToLocation(const CLLocation& fix, const CLLocation& other) {
    const double secondsApart = std::abs(fix.timestamp - other.timestamp);
    // Keeps from dividing by zero. isApproximatelyEqualToLocation therefore says yes to two fine
    // enough fixes of one time, whatever their distance.
    return secondsApart == 0 ? 0 : fix.distanceFromLocation(other) / secondsApart;
}

int32_t accuracyInWholeMeters(const CLLocation& fix) {
    // Clamped before the cast, since a value beyond 32 bits would not survive it.
    return int32_t(std::clamp<int64_t>(Number(fix.horizontalAccuracy).int64(), INT32_MIN, INT32_MAX));
}

std::string logDescription(const CLLocation& fix) {
    return format("<%@: %p timestamp:%@ accuracy:+/-%.0f>", fix.isa(), &fix, fix.timestamp, fix.horizontalAccuracy);
}

std::string jeu_authorizationStatusAsString(int64_t status) { return *JEUAnalyticsEventKinds::nameForLocationAuthorization(status); }

void jeu_requestAlwaysAuthorization(CLLocationManager& manager) {
    if (UIDevice::current().systemVersionIsAtLeast(firstSystemWithAlwaysRequest)) manager.requestAlwaysAuthorization();
}

}  // namespace dulm
