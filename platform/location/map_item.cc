#include "platform/location/map_item.h"

#include "platform/base/format.h"
#include "platform/system/application.h"

namespace dulm {

void MKMapItem::openInMapsWithLaunchOptions(const LaunchOptions& options) const {
    livesOn(mainQueue());
    std::string link = format("maps:%.6f,%.6f", coordinate.latitude, coordinate.longitude);
    if (options.directionsMode) link += options.directionsMode == Walking ? ";walking" : ";driving";
    if (name) link += "#" + *name;
    UIApplication::sharedApplication().UIApplication::openURL(link);  // the system does it, not the application
}

}  // namespace dulm
