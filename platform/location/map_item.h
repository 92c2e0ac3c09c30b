#pragma once
#include "platform/location/location.h"

namespace dulm {

/// A place to show in the phone's own maps application. That shows as a "maps:" link among the application's `openedURLs`. On the main
/// thread.
struct MKMapItem {
    enum DirectionsMode { Driving, Walking };
    struct LaunchOptions {
        std::optional<DirectionsMode> directionsMode;  // none: only the place
    };

    CLLocationCoordinate2D coordinate;
    std::optional<std::string> name;

    void openInMapsWithLaunchOptions(const LaunchOptions& options) const;
};

}  // namespace dulm
