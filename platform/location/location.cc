/*
 * Does the geometry of fixes on a sphere, and turns them into archives and back. `courseBetween`
 * and `metersBetween` give the direction and the distance from which `coordinateFrom` finds the
 * destination again. Angles come in and go out in degrees and are multiplied by `oneDegree` for
 * the trigonometry. The encoder and the decoding constructor of `CLLocation` share their keys, so
 * one can't change without the other.
 */
#include "platform/location/location.h"

#include <cmath>
#include <numbers>

#include "platform/base/format.h"

namespace dulm {

constexpr double earthRadiusInMeters = 6371008.8;
constexpr double oneDegree = std::numbers::pi / 180;

// The limits themselves are valid. NaN is not, as it compares false.
bool CLLocationCoordinate2DIsValid(CLLocationCoordinate2D coordinate) {
    return std::abs(coordinate.latitude) <= 90 && std::abs(coordinate.longitude) <= 180;
}

// By haversines: the law of cosines loses half a metre in rounding.
double metersBetween(CLLocationCoordinate2D a, CLLocationCoordinate2D b) {
    const auto haversine = [](double degrees) { return std::pow(std::sin(degrees * oneDegree / 2), 2); };
    // Meridians draw together towards the poles. At latitude 60 this is 0.5 * 0.5 = 0.25, and
    // under the root 0.5: a small step in longitude is half as long as at the equator.
    const double narrowing = std::cos(a.latitude * oneDegree) * std::cos(b.latitude * oneDegree);
    const double h = haversine(b.latitude - a.latitude) + narrowing * haversine(b.longitude - a.longitude);
    // Between opposite points rounding may lift `h` just above 1, where `asin` would give NaN. One
    // degree of latitude comes to about 111195 m.
    return 2 * earthRadiusInMeters * std::asin(std::sqrt(std::min(h, 1.0)));
}

double courseBetween(CLLocationCoordinate2D from, CLLocationCoordinate2D to) {
    const double here = from.latitude * oneDegree, there = to.latitude * oneDegree;
    const double across = (to.longitude - from.longitude) * oneDegree;
    const double east = std::sin(across) * std::cos(there);
    const double north = std::cos(here) * std::sin(there) - std::sin(here) * std::cos(there) * std::cos(across);
    // With east as the first argument, the angle runs clockwise from north, between -180 and 180.
    // Adding 360 and taking the rest brings it to 0 up to 360: west is -90 and becomes 270, east
    // goes from 450 back to 90.
    return std::fmod(std::atan2(east, north) / oneDegree + 360, 360);
}

CLLocationCoordinate2D coordinateFrom(CLLocationCoordinate2D start, double meters, double course) {
    const double here = start.latitude * oneDegree, arc = meters / earthRadiusInMeters;
    const double there = std::asin(std::sin(here) * std::cos(arc) + std::cos(here) * std::sin(arc) * std::cos(course * oneDegree));
    const double east = std::sin(course * oneDegree) * std::sin(arc) * std::cos(here);
    const double across = std::atan2(east, std::cos(arc) - std::sin(here) * std::sin(there));
    // Brings the longitude back between -180 and 180 when the way crosses the date line: 179.5 + 1
    // becomes -179.5.
    return {there / oneDegree, std::remainder(start.longitude + across / oneDegree, 360)};
}

CLLocation::CLLocation(CLLocationCoordinate2D coordinate, double altitude, double horizontalAccuracy, double verticalAccuracy,
                       Date timestamp, double course, double speed)
    : coordinate(coordinate),
      altitude(altitude),
      horizontalAccuracy(horizontalAccuracy),
      verticalAccuracy(verticalAccuracy),
      timestamp(timestamp),
      course(course),
      speed(speed) {}

CLLocation::CLLocation(NSKeyedUnarchiver& coder)
    : coordinate{coder.decodeObject("latitude").real(), coder.decodeObject("longitude").real()},
      altitude(coder.decodeObject("altitude").real()),
      horizontalAccuracy(coder.decodeObject("horizontalAccuracy").real()),
      verticalAccuracy(coder.decodeObject("verticalAccuracy").real()),
      timestamp(coder.decodeObject("timestamp").real()),
      course(coder.decodeObject("course").real()),
      speed(coder.decodeObject("speed").real()) {}

void CLLocation::encodeWithCoder(NSKeyedArchiver& coder) const {
    coder.encodeObject(coordinate.latitude, "latitude");
    coder.encodeObject(coordinate.longitude, "longitude");
    coder.encodeObject(altitude, "altitude");
    coder.encodeObject(horizontalAccuracy, "horizontalAccuracy");
    coder.encodeObject(verticalAccuracy, "verticalAccuracy");
    // Stored as a plain number, from which the decoding constructor makes the date again.
    coder.encodeObject(timestamp.sinceReferenceDate(), "timestamp");
    coder.encodeObject(course, "course");
    coder.encodeObject(speed, "speed");
}

std::string CLLocation::description() const {
    return format("<%+.8f,%+.8f> +/- %.2fm (speed %.2f mps / course %.2f) @ %@", coordinate.latitude, coordinate.longitude,
                  horizontalAccuracy, speed, course, timestamp);
}

}  // namespace dulm
