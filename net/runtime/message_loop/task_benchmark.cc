// A million tasks from one thread to another, and the plainest way to do the same with the standard library.
#include <benchmark/benchmark.h>

#include <condition_variable>
#include <thread>

#include "net/runtime/threading/thread.h"
#include "platform/dispatch/process.h"

namespace net {

constexpr int64_t tasks = 1000000;

static void PostsBetweenThreads(benchmark::State& state) {
    dulm::RealEngine engine;
    dulm::Process process(engine, "benchmark");
    for (auto _ : state) {
        // Needs no atomic: the worker alone writes it, and it is read after Stop, when the worker
        // is done.
        int64_t ran = 0;
        Thread thread("Worker");
        thread.Start();
        const auto runner = thread.task_runner();
        for (int64_t i = 0; i < tasks; ++i) runner->PostTask([&ran] { ++ran; });
        thread.Stop();
        if (ran != tasks) state.SkipWithError("tasks were lost");
    }
    state.SetItemsProcessed(state.iterations() * tasks);
}
// Wall-clock time, since the work is shared by two threads and the CPU time of the calling one
// would leave out the worker's part.
BENCHMARK(PostsBetweenThreads)->Unit(benchmark::kMillisecond)->UseRealTime();

static void HandsOverFunctionsPlainly(benchmark::State& state) {
    for (auto _ : state) {
        int64_t ran = 0;
        std::mutex mutex;
        std::condition_variable more;
        std::deque<std::function<void()>> queue;
        std::thread thread([&] {
            for (std::function<void()> next;;) {
                {
                    std::unique_lock lock(mutex);
                    // The condition covers both a function queued before the wait began and a
                    // wake-up without a cause.
                    more.wait(lock, [&] { return !queue.empty(); });
                    next = std::move(queue.front());
                    queue.pop_front();
                }
                // An empty function is the sign to end. The queue keeps its order, so it arrives
                // after all the tasks.
                if (!next) return;
                // Called outside the block that holds the lock, so that the other thread can go on
                // posting meanwhile.
                next();
            }
        });
        const auto post = [&](std::function<void()> one) {
            {
                std::lock_guard lock(mutex);
                queue.push_back(std::move(one));
            }
            more.notify_one();
        };
        for (int64_t i = 0; i < tasks; ++i) post([&ran] { ++ran; });
        post(nullptr);
        // Must come before the queue, the mutex and the counter go out of scope, as the thread
        // refers to all three.
        thread.join();
        if (ran != tasks) state.SkipWithError("tasks were lost");
    }
    state.SetItemsProcessed(state.iterations() * tasks);
}
BENCHMARK(HandsOverFunctionsPlainly)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace net
