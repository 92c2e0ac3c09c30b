/*
 * Keeps the phone's carrier in one shared slot and passes its changes to an object's notifier on
 * the global queue.
 */
#include "platform/system/telephony.h"

namespace dulm {

namespace {
struct CardSlot : NSObject {
    Property<std::optional<CTCarrier>> carrier{CTCarrier()};
};
}  // namespace

Property<std::optional<CTCarrier>>& currentCarrier() { return shared<CardSlot>().carrier; }

void CTTelephonyNetworkInfo::setSubscriberCellularProviderDidUpdateNotifier(Notifier notifier) {
    // A new notifier replaces the earlier one, and an empty one just ends the watch.
    currentCarrier().unwatch(this);
    if (!notifier) return;
    currentCarrier().watch(this, [this, notifier](auto& old, auto& now) {
        // The job holds its own copy of the new carrier, since the slot may have changed again by
        // the time it runs.
        if (old != now) Process::current().global->async(weakly(this, [notifier, now] { notifier(now); }));
    });
}

}  // namespace dulm
