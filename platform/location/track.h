#pragma once
#include "platform/location/location.h"

namespace dulm {

struct TrackPoint {
    CLLocationCoordinate2D coordinate;
    double seconds = 0;                    // since the first point; never fewer than the point before has
    std::optional<double> elevation = {};  // metres
};
using Track = std::vector<TrackPoint>;

/// The points of a GPX file: those of its tracks, else of its routes, else its waypoints. Where times are missing, somebody walks. A file
/// without points, or with one that is no place on earth, is an error.
Result<Track> trackFromGPX(const Data& gpx);

/// The same way and times, with points on the straight lines between distant ones: whoever follows it moves, and doesn't jump.
Track withSteps(const Track& track);

}  // namespace dulm
