#include "simulator/tour/stops.h"
#include "watch_link/bluetooth/pairing_manager.h"

namespace dulm::tour {

Seen pairing() {
    if (!waitUntil(BXRPairingManager::isPairedToTessalineDevice)) return wentWrong("no watch was paired");
    return std::string("the phone knows its watch");
}

}  // namespace dulm::tour
