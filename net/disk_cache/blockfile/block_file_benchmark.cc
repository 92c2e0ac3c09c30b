// 10,000 small bodies written, closed and read again, and the same with a plain file for each.
#include <benchmark/benchmark.h>

#include "net/disk_cache/blockfile/block_file_backend.h"
#include "net/runtime/files/file_util.h"
#include "net/runtime/testing/sample_files.h"
#include "net/runtime/threading/thread.h"
#include "platform/dispatch/process.h"

namespace net {

constexpr int kEntries = 10000;
constexpr int kAtOnce = 20;  // requests
const std::string kBody(4096, 'x');

namespace {

struct Walker {  // works through all entries, some of them at a time
    CacheBackend& cache;
    MessageLoop& loop;
    const std::shared_ptr<IOBuffer> body = std::make_shared<StringIOBuffer>(kBody);
    int begun = 0, done = 0;
    int64_t bytes = 0;

    // Starts 20 chains of requests, each of which begins another entry when one finishes. Counting
    // from 0 again gives the reading pass the same keys as the writing pass, while bytes adds up
    // over both.
    void Run(bool writes) {
        begun = done = 0;
        for (int i = 0; i < kAtOnce; i++) Next(writes);
        loop.Run();
    }
    void Next(bool writes) {
        if (begun == kEntries) return;
        const std::string key = "http://www.example.test/pictures/" + std::to_string(begun++);
        const auto use = [=, this](CacheEntryResult opened) {
            // Shared, because the completion callbacks hold it by copy. That keeps the entry open
            // until its operation has finished.
            const std::shared_ptr<CacheEntry> entry = std::move(opened.entry);
            const auto finish = [=, this](int result) {
                bytes += result;
                // All entries have begun while the last requests are still running, so only done
                // can tell the end.
                if (++done == kEntries) loop.QuitWhenIdle();
                Next(writes);
            };
            if (writes)
                entry->WriteData(
                    1, 0, body, int(kBody.size()), [entry, finish](int result) { finish(result); }, false);
            else
                entry->ReadData(1, 0, std::make_shared<IOBuffer>(kBody.size()), int(kBody.size()),
                                [entry, finish](int result) { finish(result); });
        };
        writes ? cache.CreateEntry(key, use) : cache.OpenEntry(key, use);
    }
};

}  // namespace

static void KeepsSmallBodies(benchmark::State& state) {
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    MessageLoop loop;
    for (auto _ : state) {
        const SampleFiles files;
        // Locals go in reverse order: the cache first, whose destructor waits for this thread, and
        // the files last. That work counts towards the measured iteration.
        Thread thread("Cache");
        thread.Start();
        BlockFileBackend cache({CacheType::kHttp, files.Path("cache"), 100 << 20, thread.task_runner()});
        cache.Init([&](int) { loop.QuitWhenIdle(); });
        loop.Run();
        Walker walker{cache, loop};
        walker.Run(true);
        walker.Run(false);
        // Written once and read once, 10,000 bodies of 4,096 bytes make 81,920,000. A failed
        // operation adds a negative result and so misses the sum.
        if (walker.bytes != 2 * kEntries * int64_t(kBody.size())) state.SkipWithError("bytes were lost");
    }
    state.SetItemsProcessed(state.iterations() * kEntries);
}
// Wall-clock time, because the cache works on a thread of its own, whose processor time the
// calling thread doesn't show.
BENCHMARK(KeepsSmallBodies)->Unit(benchmark::kMillisecond)->UseRealTime();

static void KeepsSmallBodiesPlainly(benchmark::State& state) {
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    for (auto _ : state) {
        const SampleFiles files;
        CreateDirectoryPath(files.Path("cache"));
        for (int i = 0; i < kEntries; i++) files.Write("cache/" + std::to_string(i), kBody);
        size_t bytes = 0;
        for (int i = 0; i < kEntries; i++) bytes += files.Read("cache/" + std::to_string(i)).size();
        // Only the reading is counted here, 40,960,000 bytes, so there is no factor of 2.
        if (bytes != kEntries * kBody.size()) state.SkipWithError("bytes were lost");
    }
    state.SetItemsProcessed(state.iterations() * kEntries);
}
BENCHMARK(KeepsSmallBodiesPlainly)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace net
