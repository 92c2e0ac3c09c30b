#pragma once
#include <deque>

#include "platform/dispatch/process.h"
#include "watch_link/data/asset_transport.h"

namespace dulm {

/// Lets packages go to the watch one by one, first come first served: ten seconds apart, and only while the watch is connected and the
/// asset transport isn't busy. Lives on the main thread.
class BXRPkgTransportQueueRegulator : public NSObject, public BXEAssetTransportBusyListener, public BXRConnectionListener {
public:
    static BXRPkgTransportQueueRegulator& sharedInstance() { return shared<BXRPkgTransportQueueRegulator>(); }
    /// The callback is always called later. It answers whether it has sent something; if not, the next one's turn comes at once.
    static void enqueueCallbackForTransportQueueReady(std::function<bool()> callback);

    void onAssetTransferBusyState(bool) override { reevaluateDequeueReadiness(); }
    void onPeerConnected() override { reevaluateDequeueReadiness(); }

private:
    void didMake() override;
    bool isReadyToDispatchCallback() const;
    void reevaluateDequeueReadiness();
    void onReadyToDispatchCallback();

    std::deque<std::function<bool()>> enqueuedCallbacks_;
    /// The timer alone says when the pause is over: by the wall clock it might fire a moment too early, and the queue would stall.
    std::shared_ptr<Timer> holdingPeriodTimer_;
};

}  // namespace dulm
