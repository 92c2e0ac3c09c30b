#pragma once
#include "foundation/logging/testing/recorded_log.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/dispatch/testing/world.h"
#include "watch_link/transport/wearable_service.h"
#include "watch_simulator/watch.h"

namespace dulm {

/// A phone and a simulated watch, in one simulated world with air between them. Set up what the two do in `onPhone` and
/// `onWatch`, each called in its own process before the radios start; then `open()`.
struct LinkWorld : SimulatedWorld {
    std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    std::shared_ptr<RecordedLog> log = RecordedLog::install();  // the phone's
    std::function<void(BXRWearableService&)> onPhone;
    std::function<void(watch::Watch&)> onWatch;
    std::shared_ptr<watch::Watch> watch;

    explicit LinkWorld(uint64_t seed = 1) : SimulatedWorld(seed) {}
    ~LinkWorld() {
        if (watchProcess_) watchProcess_->main->sync([this] { watch = nullptr; });
    }

    void open() {
        BluetoothRadio::setCurrent(air->radio("phone-radio"));
        auto& service = BXRWearableService::sharedInstance();
        if (onPhone) onPhone(service);
        service.initializeIfNecessary();
        watchProcess_ = Process::launch(engine, "watch", [this] {
            BluetoothRadio::setCurrent(air->radio("watch-radio"));
            watch = make<watch::Watch>("watch");
            if (onWatch) onWatch(*watch);
            watch->start();
        });
    }
    bool isConnected() {
        return BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateConnected && watch && watch->isIntroduced();
    }

private:
    std::unique_ptr<Process> watchProcess_;
};

}  // namespace dulm
