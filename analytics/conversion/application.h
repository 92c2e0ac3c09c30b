#pragma once
#include "analytics/conversion/automated_usage_tracker.h"
#include "analytics/conversion/retry.h"

namespace dulm {

/// What the conversion library keeps for the whole run. Its first use takes up the pings that earlier launches have left.
class ULBApplication : public NSObject {
public:
    static ULBApplication& sharedApplication() { return shared<ULBApplication>(); }

    ULBPingerStore pingerStore;
    const std::shared_ptr<ULBAutomatedUsageTracker> automatedUsageTracker = make<ULBAutomatedUsageTracker>();
    const std::shared_ptr<ULBPingRetryScheduler> retryScheduler = make<ULBPingRetryScheduler>();

private:
    void didMake() override {
        for (const auto& pinger : pingerStore.allPingers()) retryScheduler->retryQueue.addPinger(pinger);
        mainQueue()->async(weakly(this, [this] { retryScheduler->startScheduling(); }));
    }
};

}  // namespace dulm
