/*
 * Measures what log calls cost: debug calls, on one thread and on eight, and error calls with a
 * shared logger set up for a file or for a console of empty writers. The last benchmark formats
 * and writes a similar line by hand, as a baseline for the written ones. Setup stays outside the
 * timed loops.
 */
#include <benchmark/benchmark.h>

#include "foundation/logging/log_output.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

void droppedLine(benchmark::State& state) {
    RealWorld world;
    for (auto _ : state) logDebug("%@ has %d", "somebody", 5);
}
BENCHMARK(droppedLine);

void tenThousandDroppedLinesOnEachOfEightThreads(benchmark::State& state) {
    RealWorld world;
    for (auto _ : state) {
        auto group = make<Group>();
        // One iteration is 8 times 10,000, or 80,000 calls, plus the cost of starting and joining
        // the group.
        for (int thread = 0; thread < 8; ++thread)
            group->async(world.phone.global, [] {
                for (int i = 0; i < 10000; ++i) logDebug("%@ has %d", "somebody", 5);
            });
        group->wait();
    }
}
// The work happens on other threads, so the wall clock counts; the processor time of the waiting
// thread would miss it.
BENCHMARK(tenThousandDroppedLinesOnEachOfEightThreads)->UseRealTime()->Unit(benchmark::kMicrosecond);

void writtenLine(benchmark::State& state) {  // to "dulm.log"
    RealWorld world;
    BVKLogger::setSharedLogger(make<BVKLogger>(make<BXRLogFileWriter>(LogLevel::Error, "dulm.log"), make<BXRLogFormatter>()));
    for (auto _ : state) logError("%@ has %d", "somebody", 5);
}
BENCHMARK(writtenLine);

void writtenLineToConsole(benchmark::State& state) {  // but for what the console itself costs
    struct Nobody : NSObject, BVKLogWriter {
        // Keeps the compiler from dropping the line as unused, though nobody writes it.
        void logMessage(const std::string& line, LogLevel) override { benchmark::DoNotOptimize(line.data()); }
    };
    RealWorld world;
    BVKLogger::setSharedLogger(make<BVKLogger>(make<BXRConsoleWriter>(make<Nobody>(), make<Nobody>()), make<BXRLogFormatter>()));
    for (auto _ : state) logError("%@ has %d", "somebody", 5);
}
BENCHMARK(writtenLineToConsole);

void formattedAndWritten(benchmark::State& state) {  // what a written line can't do without
    RealWorld world;
    auto file = *NSFileHandle::open(pathAppending(NSFileManager::defaultManager().temporaryFolder(), "a"), NSFileHandle::Open::Appending);
    // The date is a constant, so the cost of making one isn't part of this baseline.
    for (auto _ : state)
        (void)file->write(
            format("%@ %@[%-5d] %c %@%@", "2015-06-03 12:00:00.000", "dulm", 1234, 'E', "", format("%@ has %d", "somebody", 5)));
}
BENCHMARK(formattedAndWritten);

}  // namespace
}  // namespace dulm
