// A phone and a watch as two programs with a real socket between them, and the phone's files on a real disk if TMPDIR lies on one.
#include <benchmark/benchmark.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>

#include "foundation/logging/testing/recorded_log.h"
#include "platform/bluetooth/socket_radio.h"
#include "platform/dispatch/testing/world.h"
#include "simulator/watch/data_store.h"
#include "watch_link/data/data_transport.h"
#include "watch_link/rpc/rpc_service.h"
#include "watch_link/wearable_service.h"

namespace dulm {
namespace {

/// Asked for "/write/1000", it writes a thousand items, when all has arrived that was sent before, and for "/attach/1000" as many with a
/// small asset each. In a process of its own, so that its work doesn't count.
void startWatch(const std::string& air) {
    if (fork() != 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    RealEngine engine;
    Process process(engine, "watch");
    BluetoothRadio::setCurrent(make<SocketRadio>(air, "watch"));
    const auto watch = make<watch::Watch>("watch");
    const auto store = make<watch::DataStore>(watch);
    store->onCall = [&, round = 0](const std::string& action, const Data&) mutable {
        const bool attaches = action.starts_with("/attach/");
        if (!attaches && !action.starts_with("/write/")) return;
        ++round;
        const int count = std::stoi(action.substr(action.rfind('/') + 1));
        for (int i = 0; i < count; ++i) {
            const Data bytes(std::string(200, char(round)) + std::to_string(i));
            store->write("items/" + std::to_string(i), bytes,
                         attaches ? std::map<std::string, Data>{{"0", bytes}} : std::map<std::string, Data>());
        }
    };
    watch->start();
    process.run(24h);
}

/// A phone that is connected to the watch.
struct SocketWorld : NSObject, BXRDataItemListener {
    static const std::string& air() {
        static const std::string folder = [] {
            const std::string made = makeTemporaryFolder();
            startWatch(made);
            return made;
        }();
        return folder;
    }

    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override {
        arrived += record->dataItem()->relativePath().starts_with("items/");
    }
    void open(RealWorld& world) {
        RecordedLog::install();
        BluetoothRadio::setCurrent(make<SocketRadio>(air(), "phone"));
        link.initializeIfNecessary();
        link.dataService()->addDataItemListener(strong(this));
        world.runUntil([&] { return link.connectionState() == BXRConnectionStateConnected; });
        world.run(1s);  // until all is said that belongs to the beginning
    }
    void call(const std::string& action, const Data& bytes) {
        link.rpcService()->sendMessageWithAppKey(*appKeyProtoForHomeApp(), BXRRpcService::otherNode, action, bytes);
    }
    void awaitItems(RealWorld& world, int count, const std::string& how = "/write/") {
        arrived = 0;
        call(how + std::to_string(count), Data());
        world.phone.run(60s, [&] { return arrived == count; });
    }

    BXRWearableService& link = BXRWearableService::sharedInstance();
    int arrived = 0;
};

void sendMegabyte(benchmark::State& state) {
    SocketWorld::air();  // before there are threads
    RealWorld world;
    const auto phone = make<SocketWorld>();
    phone->open(world);
    for (auto _ : state) {
        for (int i = 0; i < 10; ++i) phone->call("/take", Data(std::string(100'000, char(i))));
        phone->awaitItems(world, 1);
    }
}
BENCHMARK(sendMegabyte)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

void receiveThousandItems(benchmark::State& state) {
    SocketWorld::air();
    RealWorld world;
    const auto phone = make<SocketWorld>();
    phone->open(world);
    for (auto _ : state) {
        phone->awaitItems(world, 1000);
        phone->link.dataTransport()->rememberPeers();
    }
}
BENCHMARK(receiveThousandItems)->Unit(benchmark::kMillisecond)->UseRealTime();

void receiveThousandItemsWithAssets(benchmark::State& state) {
    SocketWorld::air();
    RealWorld world;
    const auto phone = make<SocketWorld>();
    phone->open(world);
    for (auto _ : state) phone->awaitItems(world, 1000, "/attach/");
}
BENCHMARK(receiveThousandItemsWithAssets)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
}  // namespace dulm
