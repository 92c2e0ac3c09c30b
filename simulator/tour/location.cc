#include "platform_utils/location/location_manager.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

Seen location() {
    const auto manager = make<VRNLocationManager>();
    const bool isFound = waitUntil([&] { return manager->lastUpdateNotificationSentAt().has_value(); });
    const std::string place = manager->description();
    manager->setEnabled(false);
    if (!isFound) return wentWrong("the phone doesn't know where it is");
    return "with its user's permission the phone finds itself on the track, at " + place;
}

}  // namespace dulm::tour
