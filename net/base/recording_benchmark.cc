// What it costs the stack to tell what it does: an event that nobody observes, and a sample for a histogram.
#include <benchmark/benchmark.h>

#include "net/base/log/net_log.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/metrics/statistics_recorder.h"
#include "platform/dispatch/process.h"

namespace net {

static void AddsAnUnobservedEvent(benchmark::State& state) {
    NetLog log;
    BoundNetLog bound = BoundNetLog::Create(&log, NetLogSourceType::SOCKET);
    for (auto _ : state) {
        benchmark::DoNotOptimize(bound);
        bound.LogBytesTransferred(NetLogEventType::SOCKET_BYTES_SENT, 5, "bytes");
    }
}
BENCHMARK(AddsAnUnobservedEvent);

static void AddsASample(benchmark::State& state) {
    static const HistogramSite site = HistogramSite::Counts("Benchmark");
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    StatisticsRecorder::Initialize();
    int64_t sample = 0;
    for (auto _ : state) site.Add(++sample % 100000);
}
BENCHMARK(AddsASample);

}  // namespace net
