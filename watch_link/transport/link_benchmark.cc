#include <benchmark/benchmark.h>

#include "messages/link/rpc_request.proto.h"
#include "watch_link/testing/link_world.h"
#include "watch_link/transport/queue_writer.h"

namespace dulm {
namespace {

/// Ten megabytes from the phone's queue to the watch's inbox, through both ends in memory. The processor's time counts: a
/// real radio would take a hundred seconds for it.
void carryTenMegabytes(benchmark::State& state) {
    LinkWorld world;
    size_t arrived = 0;
    world.air->latency = 1ms;
    world.onWatch = [&](auto& watch) { watch.onMessage = [&](auto& message) { arrived += message->rpcRequest()->data_p().size(); }; };
    world.open();
    world.run(5s);
    for (auto _ : state) {
        arrived = 0;
        for (int i = 0; i < 100; ++i) {
            auto message = make<BFZMessage>();
            message->rpcRequest()->setData_p(Data(std::string(100000, char(i))));
            BXRWearableService::sharedInstance().queueWriter()->writeMessage(message, 4, BXRMessageTypeRpc);
        }
        while (arrived < 10000000) world.run(100ms);
    }
    const auto perMegabyte = benchmark::Counter::Flags(benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    state.counters["seconds a megabyte, both ends and the air"] = benchmark::Counter(10.0 * double(state.iterations()), perMegabyte);
}
BENCHMARK(carryTenMegabytes)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
}  // namespace dulm
