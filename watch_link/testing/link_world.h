#pragma once
#include "foundation/logging/testing/recorded_log.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/dispatch/testing/world.h"
#include "simulator/watch/watch.h"
#include "watch_link/wearable_service.h"

namespace dulm {

/// A phone and a simulated watch, in one simulated world with air between them. Set up what the two do in `onPhone` and
/// `onWatch`, each called in its own process before the radios start; then `open()`.
struct LinkWorld : SimulatedWorld {
    std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    std::shared_ptr<RecordedLog> log = RecordedLog::install();  // the phone's
    std::function<void(BXRWearableService&)> onPhone;
    std::function<void(watch::Watch&)> onWatch;
    std::function<std::shared_ptr<watch::Watch>()> makeWatch = [] { return make<watch::Watch>("watch"); };
    std::shared_ptr<watch::Watch> watch;
    std::vector<std::shared_ptr<NSObject>> watchParts;  // what else `onWatch` makes; released together with it

    explicit LinkWorld(uint64_t seed = 1) : SimulatedWorld(seed) {
        struct Sky : NSObject {
            std::shared_ptr<MemoryAir> air;
        };
        shared<Sky>().air = air;  // made first, so it outlives all that has a radio
    }
    ~LinkWorld() {
        if (watchProcess_)
            watchProcess_->main->sync([this] {
                watchParts.clear();
                watch = nullptr;
            });
    }

    void open() {
        BluetoothRadio::setCurrent(air->radio("phone-radio"));
        auto& service = BXRWearableService::sharedInstance();
        if (onPhone) onPhone(service);
        service.initializeIfNecessary();
        watchProcess_ = Process::launch(engine, "watch", [this] {
            BluetoothRadio::setCurrent(air->radio("watch-radio"));
            watch = makeWatch();
            if (onWatch) onWatch(*watch);
            watch->start();
        });
    }
    void atWatch(Job job) { watch->queue->async(std::move(job)); }
    bool isConnected() {
        return BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateConnected && watch && watch->isIntroduced();
    }

private:
    std::unique_ptr<Process> watchProcess_;
};

}  // namespace dulm
