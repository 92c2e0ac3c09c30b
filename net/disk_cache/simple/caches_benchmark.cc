// 10,000 small bodies written, closed and read again by each kind of cache, and the same with a plain file for each.
#include <benchmark/benchmark.h>

#include "net/disk_cache/blockfile/block_file_backend.h"
#include "net/disk_cache/simple/simple_backend.h"
#include "net/runtime/files/file_util.h"
#include "net/runtime/metrics/statistics_recorder.h"
#include "net/runtime/testing/sample_files.h"
#include "net/runtime/threading/thread.h"
#include "platform/dispatch/process.h"

namespace net {

constexpr int kEntries = 10000;
constexpr int kAtOnce = 20;  // requests
const std::string kBody(4096, 'x');

namespace {

// Run starts kAtOnce chains, and each takes the next key when its entry is finished. Where the
// cache answers at once, the loop in Next goes on; where it answers later, the callback calls Next
// again. `begun` hands out the keys and `done` counts the results. Neither is guarded, so
// callbacks have to come on the thread that runs `loop`.
struct Walker {  // works through all entries, some of them at a time
    CacheBackend& cache;
    MessageLoop& loop;
    const std::shared_ptr<IOBuffer> body = std::make_shared<StringIOBuffer>(kBody);
    int begun = 0, done = 0;
    int64_t bytes = 0;

    void Run(bool writes) {
        begun = done = 0;
        for (int i = 0; i < kAtOnce; i++) Next(writes);
        // A cache that answers at once does all the work in the first call of Next, and nothing is
        // left to wait for.
        if (done < kEntries) loop.Run();
    }
    void Next(bool writes) {
        while (begun < kEntries && UseNext(writes) != ERR_IO_PENDING) {}  // a cache may answer at once, and must not fill the stack
    }
    void Finish(int result) {
        // An error is negative and lowers the sum, so it shows when the bytes are compared at the
        // end.
        bytes += result;
        if (++done == kEntries) loop.QuitWhenIdle();
    }
    int UseNext(bool writes) {
        // Run resets `begun`, so the reading pass asks for the same keys that the writing pass
        // made.
        const std::string key = "http://www.example.test/pictures/" + std::to_string(begun++);
        const auto on_open = [=, this](CacheEntryResult opened) {
            // The loop in Next ended when the open was pending, so it has to be started again
            // here, unless `finish` will do it later.
            if (Use(std::move(opened.entry), writes) != ERR_IO_PENDING) Next(writes);
        };
        CacheEntryResult opened = writes ? cache.CreateEntry(key, on_open) : cache.OpenEntry(key, on_open);
        return opened.result == ERR_IO_PENDING ? ERR_IO_PENDING : Use(std::move(opened.entry), writes);
    }
    // Shared, since std::function needs a copyable lambda. The callback's copy keeps the entry
    // open until the operation has ended.
    int Use(std::shared_ptr<CacheEntry> entry, bool writes) {
        const int length = int(kBody.size());
        const auto finish = [=, this](int result) {
            Finish(result);
            Next(writes);
        };
        const int result = writes ? entry->WriteData(
                                        1, 0, body, length, [entry, finish](int result) { finish(result); }, false)
                                  : entry->ReadData(1, 0, std::make_shared<IOBuffer>(kBody.size()), length,
                                                    [entry, finish](int result) { finish(result); });
        // Results that come at once are counted here and later ones in `finish`, so neither kind
        // is counted twice.
        if (result != ERR_IO_PENDING) Finish(result);
        return result;
    }
};

}  // namespace

static void KeepsSmallBodies(benchmark::State& state, CacheType type, const FileCacheBackendMaker& make) {
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    StatisticsRecorder::Initialize();  // as the program does
    MessageLoop loop;
    for (auto _ : state) {
        // New for each iteration, so that the writing pass doesn't meet keys that an earlier one
        // left behind.
        const SampleFiles files;
        Thread thread("Cache");
        thread.Start();
        DefaultCacheBackendFactory factory({type, files.Path("cache"), 100 << 20, thread.task_runner()}, make);
        // Declared after the factory and the thread, so it is destroyed before them.
        std::unique_ptr<CacheBackend> cache;
        const auto take = [&](CacheBackendResult made) {
            cache = std::move(made.backend);
            loop.QuitWhenIdle();
        };
        CacheBackendResult made = factory.CreateBackend(nullptr, take);
        if (made.result == ERR_IO_PENDING)
            loop.Run();
        else
            cache = std::move(made.backend);
        Walker walker{*cache, loop};
        walker.Run(true);
        walker.Run(false);
        // 10,000 bodies of 4,096 bytes, written and read, make 81,920,000. Half of that is stored,
        // well within the limit of 100 MiB.
        if (walker.bytes != 2 * kEntries * int64_t(kBody.size())) state.SkipWithError("bytes were lost");
    }
    state.SetItemsProcessed(state.iterations() * kEntries);
}
// Wall time, since the processor time of this thread would leave out what is done on the cache's
// thread.
BENCHMARK_CAPTURE(KeepsSmallBodies, block_files, CacheType::kHttp, BlockFileCacheMaker())->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(KeepsSmallBodies, simple, CacheType::kHttp, SimpleCacheMaker())->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(KeepsSmallBodies, in_memory, CacheType::kMemory, nullptr)->Unit(benchmark::kMillisecond)->UseRealTime();

// One file after another, without a cache or a second thread, as a measure to hold the caches
// against.
static void KeepsSmallBodiesPlainly(benchmark::State& state) {
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    for (auto _ : state) {
        const SampleFiles files;
        CreateDirectoryPath(files.Path("cache"));
        for (int i = 0; i < kEntries; i++) files.Write("cache/" + std::to_string(i), kBody);
        size_t bytes = 0;
        for (int i = 0; i < kEntries; i++) bytes += files.Read("cache/" + std::to_string(i)).size();
        // Only what is read counts here, so 40,960,000 bytes are expected, half of the Walker's
        // sum.
        if (bytes != kEntries * kBody.size()) state.SkipWithError("bytes were lost");
    }
    state.SetItemsProcessed(state.iterations() * kEntries);
}
BENCHMARK(KeepsSmallBodiesPlainly)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace net
