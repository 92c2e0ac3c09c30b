#include "simulator/tour/stops.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm::tour {

Seen pairing() {
    if (!waitUntil(BXRPairingManager::isPairedToTessalineDevice)) return wentWrong("no watch was paired");
    if (!waitUntil([] { return BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateConnected; }))
        return wentWrong("the watch didn't connect");
    return std::string("the phone knows its watch");
}

}  // namespace dulm::tour
