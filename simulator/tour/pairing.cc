/*
 * Pairs the phone with the first watch in the list, unless it is paired already, and checks that
 * the home screen shows the connection. On the way it allows fitness data to be shared and waits
 * until the watch's settings say so. A second stop walks through the menu to pairing and back
 * without choosing a new watch.
 */
#include "simulator/tour/stops.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/data/data_service.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/wearable_service.h"

namespace dulm::tour {

static bool watchMayShareFitness() {
    const auto items = BXRWearableService::sharedInstance().dataService();
    const auto setting = items->dataItemWithAppKey(*appKeyProtoForHomeApp(), addressOfPhonesItem("/fitness/settings"), false);
    // The setting says what is disabled, hence the negation. Without the item the answer is no, so
    // a wait goes on until it exists.
    return setting && !valueInBundle(*setting->dataBundle(), "fitness_disabled_during_setup")->valueBoolean();
}

Seen pairing() {
    if (!BXRPairingManager::isPairedToTessalineDevice()) {
        if (const auto listed = see("watch 0"); !listed) return listed.error();
        // Allowed before the watch is picked, as the choice is part of the same screen.
        if (const auto allowed = tap("Share steps and pulse with Quemba Fit"); !allowed) return allowed.error();
        if (const auto picked = tap("watch 0"); !picked) return picked.error();
        if (!waitUntil(watchMayShareFitness)) return wentWrong("the watch wasn't told that it may share steps and pulse");
    }
    if (const auto atHome = see("Connected"); !atHome) return atHome.error();
    return std::string("picked the watch from the list, and the home screen says that it is connected");
}

Seen homeScreen() {
    // Each pair is a tap and what must then be seen, which is also the next thing to tap.
    for (const auto& [tapped, thenShown] :
         {std::pair("More", "Pair a watch again"), {"Pair a watch again", "Keep my watch"}, {"Keep my watch", "Connected"}}) {
        if (const auto done = tap(tapped); !done) return done.error();
        if (const auto shown = see(thenShown); !shown) return shown.error();
    }
    return std::string("its menu leads to pairing again, and back without a new watch");
}

}  // namespace dulm::tour
