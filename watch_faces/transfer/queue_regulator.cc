/*
 * Keeps callbacks in a queue and runs the front one when the link is up, the transport has room
 * and no pause is on. A new entry, a change of the link or transport, and the end of a pause each
 * lead to the same check, which puts the run itself on the main queue.
 */
#include "watch_faces/transfer/queue_regulator.h"

#include "watch_link/wearable_service.h"

namespace dulm {

constexpr Duration holdingPeriod = 10s;

void BXRPkgTransportQueueRegulator::didMake() {
    auto& link = BXRWearableService::sharedInstance();
    link.attachToEveryLink(this, [this, &link] {
        link.assetTransport()->addBusyStateListener(strong(this));
        link.addConnectionListenerForMainQueue(strong(this));
    });
}

void BXRPkgTransportQueueRegulator::enqueueCallbackForTransportQueueReady(std::function<bool()> callback) {
    auto& regulator = sharedInstance();
    regulator.enqueuedCallbacks_.push_back(std::move(callback));
    regulator.reevaluateDequeueReadiness();
}

bool BXRPkgTransportQueueRegulator::isReadyToDispatchCallback() const {
    const auto& link = BXRWearableService::sharedInstance();
    return !enqueuedCallbacks_.empty() && !holdingPeriodTimer_ && link.connectionState() == BXRConnectionStateConnected &&
           !link.assetTransport()->tooManyAssetBytesBeingTransferred();
}

void BXRPkgTransportQueueRegulator::reevaluateDequeueReadiness() {
    if (isReadyToDispatchCallback()) mainQueue()->async(weakly(this, [this] { onReadyToDispatchCallback(); }));
}

void BXRPkgTransportQueueRegulator::onReadyToDispatchCallback() {
    // Several events may have scheduled a run before the first one took place, which may have
    // emptied the queue or begun a pause.
    if (!isReadyToDispatchCallback()) return;
    const auto callback = std::move(enqueuedCallbacks_.front());
    enqueuedCallbacks_.pop_front();
    if (!callback()) return reevaluateDequeueReadiness();
    const auto endHoldingPeriod = [this] {
        // A timer that is still set counts as a pause, so the check below would fail and the queue
        // stand still.
        holdingPeriodTimer_ = nullptr;
        reevaluateDequeueReadiness();
    };
    holdingPeriodTimer_ = mainQueue()->after(holdingPeriod, weakly(this, endHoldingPeriod));
}

}  // namespace dulm
