/*
 * Checks how the pool grows, keeps order, is released, meets the end of the process and copes with
 * refused threads. The first four tests repeat a scenario in a simulated world under many seeds,
 * those with timed work running it slightly longer than that work needs; the last two use real
 * threads and wait for a counter.
 */
#include "net/runtime/threading/sequenced_worker_pool.h"

#include <gtest/gtest.h>

#include <set>

#include "net/runtime/threading/lock.h"
#include "net/runtime/threading/thread_names.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/limits.h"

namespace net {
namespace {

using namespace std::chrono_literals;

// Nobody else knows this event, so no signal can cut the wait short.
void Work(Duration duration) { SignalEvent(SignalEvent::kManual).TimedWait(duration); }

TEST(SequencedWorkerPool, GrowsToItsLimit) {
    for (int seed = 0; seed < dulm::seeds(50); ++seed) {
        dulm::SimulatedWorld world(seed);
        const auto pool = std::make_shared<SequencedWorkerPool>(5, "SimpleCache");
        Lock lock;
        std::multiset<std::string> names;
        for (int i = 0; i < 10; ++i) {
            pool->PostTask([&] {
                EXPECT_TRUE(pool->RunsTasksOnCurrentThread());
                Work(1s);
                const std::string name = GetThreadName(CurrentThreadId());
                EXPECT_TRUE(name.ends_with("/" + std::to_string(CurrentThreadId())));
                AutoLock guard(lock);
                names.insert(name.substr(0, name.find('/')));
            });
        }
        // Ten tasks of 1 s on five threads take two rounds, 2 s, and 100 ms are to spare. Each
        // thread has then run two tasks, hence each name twice.
        world.run(2100ms);
        EXPECT_FALSE(pool->RunsTasksOnCurrentThread());
        for (int number = 1; number <= 5; ++number) ASSERT_EQ(names.count("SimpleCacheWorker" + std::to_string(number)), 2u);
    }
}

TEST(SequencedWorkerPool, KeepsEachSequenceInOrderBesideTheOthers) {
    for (int seed = 0; seed < dulm::seeds(100); ++seed) {
        dulm::SimulatedWorld world(seed);
        const auto pool = std::make_shared<SequencedWorkerPool>(4, "");
        std::string logs[3];
        for (int i = 0; i < 12; ++i) {
            const auto token = pool->GetNamedTokenId(std::to_string(i % 3));
            pool->GetTaskRunnerWithShutdownMode(ShutdownMode::Continue, token)->PostTask([&log = logs[i % 3], i] {
                // An overlap within a sequence would show as "(0(1". Each log belongs to one
                // sequence, so it needs no lock.
                log += "(" + std::to_string(i / 3);
                Work(1s);
                log += ")";
            });
        }
        // Side by side, the three sequences of four tasks take 4 s; one after another, the twelve
        // tasks would take 12 s.
        world.run(4100ms);
        for (const std::string& log : logs) ASSERT_EQ(log, "(0)(1)(2)(3)");
    }
}

TEST(SequencedWorkerPool, RunsWhatIsDueEvenAfterItIsReleased) {
    for (int seed = 0; seed < dulm::seeds(50); ++seed) {
        dulm::SimulatedWorld world(seed);
        auto pool = std::make_shared<SequencedWorkerPool>(1, "");
        std::string log;
        uint32_t thread = 0;
        pool->PostDelayedTask([&, pool] { log += "c"; }, 2s);  // the last to hold it
        pool->PostDelayedTask([&] { log += "d"; }, 3s);
        // Lets the only worker begin to wait for c, so that the later posts must wake it for
        // something due sooner.
        world.run(1ms);
        pool->PostDelayedTask([&] { log += "b"; }, 1s);
        pool->PostTask([&] {
            log += "a";
            thread = CurrentThreadId();
        });
        // Only the task c holds the pool now. The pool dies with it on the worker, which still has
        // to run d.
        pool = nullptr;
        world.run(1500ms);
        ASSERT_EQ(log, "ab");
        world.run(2s);
        ASSERT_EQ(log, "abcd");
        ASSERT_EQ(GetThreadName(thread), "");
    }
}

TEST(SequencedWorkerPool, DropsWhatWaitsWhenTheProcessEnds) {
    for (int seed = 0; seed < dulm::seeds(50); ++seed) {
        std::weak_ptr<SequencedWorkerPool> watched;
        {
            dulm::SimulatedWorld world(seed);
            const auto pool = std::make_shared<SequencedWorkerPool>(2, "");
            watched = pool;
            for (int i = 0; i < 4; ++i) pool->PostTask([pool] { Work(1h); });
            // With odd seeds two tasks are running and two waiting when the world ends; with even
            // ones it ends without having been run.
            if (seed % 2) world.run(1s);
        }
        ASSERT_TRUE(watched.expired()) << seed;
    }
}

TEST(SequencedWorkerPool, RunsOnRealThreads) {
    std::atomic<int> ran = 0;
    int in_order = 0;
    dulm::RealWorld world;
    const auto pool = std::make_shared<SequencedWorkerPool>(5, "");
    const auto token = pool->GetNamedTokenId("counting");
    for (int i = 0; i < 1000; ++i) {
        pool->PostTask([&] { ++ran; });
        pool->PostSequencedTask(token, ShutdownMode::Skip, [&, i] {
            // One task out of turn stops this count for good: if 5 came before 4, it would stay at
            // 5. It needs no atomic, since ran is raised after it and read before it.
            if (in_order == i) ++in_order;
            ++ran;
        });
    }
    ASSERT_TRUE(world.runUntil([&] { return ran == 2000; }));
    EXPECT_EQ(in_order, 1000);
}

TEST(SequencedWorkerPool, WaitsUntilTheSystemHasAThreadLeft) {
    std::atomic<int> ran = 0;
    dulm::RealWorld world;
    const auto pool = std::make_shared<SequencedWorkerPool>(5, "");
    {
        const dulm::NoMoreThreads refusal;
        for (int i = 0; i < 3; ++i) pool->PostTask([&] { ++ran; });
        world.run(250ms);
        EXPECT_EQ(ran, 0);
    }
    // Nothing more is posted, so only the pool's own retry can start a thread.
    EXPECT_TRUE(world.runUntil([&] { return ran == 3; }));
}

}  // namespace
}  // namespace net
