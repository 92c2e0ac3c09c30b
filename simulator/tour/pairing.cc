#include "simulator/tour/stops.h"
#include "watch_link/bluetooth/pairing_manager.h"

namespace dulm::tour {

Seen pairing() {
    if (!BXRPairingManager::isPairedToTessalineDevice()) {
        if (const auto listed = see("watch 0"); !listed) return listed.error();
        if (const auto picked = tap("watch 0"); !picked) return picked.error();
    }
    if (const auto atHome = see("Connected"); !atHome) return atHome.error();
    return std::string("picked the watch from the list, and the home screen says that it is connected");
}

}  // namespace dulm::tour
