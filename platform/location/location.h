#pragma once
#include "platform/storage/keyed_archive.h"

namespace dulm {

inline constexpr const char* kCLErrorDomain = "kCLErrorDomain";
enum CLError {
    kCLErrorLocationUnknown = 0,  // not yet: the service goes on trying
    kCLErrorDenied = 1,
    kCLErrorRegionMonitoringDenied = 4,
    kCLErrorRegionMonitoringFailure = 5,
    kCLErrorDeferredFailed = 11,
    kCLErrorDeferredNotUpdatingLocation = 12,
    kCLErrorDeferredCanceled = 15,
    kCLErrorRangingUnavailable = 16,
};

struct CLLocationCoordinate2D {
    double latitude = 0, longitude = 0;  // degrees
    friend bool operator==(const CLLocationCoordinate2D&, const CLLocationCoordinate2D&) = default;
};
bool CLLocationCoordinate2DIsValid(CLLocationCoordinate2D coordinate);

/// Along the great circle, on a sphere of the earth's mean radius: the one measure of distance, for everybody.
double metersBetween(CLLocationCoordinate2D a, CLLocationCoordinate2D b);
/// In which direction one sets out, in degrees clockwise from north.
double courseBetween(CLLocationCoordinate2D from, CLLocationCoordinate2D to);
/// Where one arrives that way: `coordinateFrom(home, 250, 90)` lies 250 m to the east.
CLLocationCoordinate2D coordinateFrom(CLLocationCoordinate2D start, double meters, double course = 0);

/// A fix: where the phone was, when, and how well that is known. It never changes, so any thread may use it. Lengths are metres; a
/// negative accuracy, course or speed means that the value isn't known. Whoever reads fixes from archives says so first:
/// `NSKeyedUnarchiver::setClass<CLLocation>({"CLLocation"})`.
class CLLocation : public NSObject, public NSCoding {
public:
    explicit CLLocation(CLLocationCoordinate2D coordinate, double altitude = 0, double horizontalAccuracy = 0, double verticalAccuracy = -1,
                        Date timestamp = Date::now(), double course = -1, double speed = -1);
    explicit CLLocation(NSKeyedUnarchiver& coder);
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    double distanceFromLocation(const CLLocation& other) const { return metersBetween(coordinate, other.coordinate); }
    std::string description() const override;

    const CLLocationCoordinate2D coordinate;
    const double altitude, horizontalAccuracy, verticalAccuracy;
    const Date timestamp;
    const double course, speed;  // degrees clockwise from north; metres a second
};
using CLLocations = std::vector<std::shared_ptr<CLLocation>>;  // the newest last

/// A stay at one place.
struct CLVisit {
    CLLocationCoordinate2D coordinate;
    double horizontalAccuracy = 0;
    Date arrivalDate = Date::distantPast();      // stays so when it isn't known
    Date departureDate = Date::distantFuture();  // stays so while the phone is still there
};

}  // namespace dulm
