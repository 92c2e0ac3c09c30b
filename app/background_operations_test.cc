/*
 * Runs the shared manager through a late start in simulated time, with work that differs in delay,
 * thread and length. Each block notes its name, the second at which it ran and whether it was on
 * the main thread; the lock is needed because blocks run on two queues.
 */
#include "app/background_operations.h"

#include <gmock/gmock.h>

#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(BackgroundOperations, WaitForTheStartAndCountTheirDelayFromTheAdding) {
    SimulatedWorld world;
    const auto log = RecordedLog::install();
    auto& manager = JEUBackgroundOperationsManager::sharedManager();
    Lock lock;
    std::vector<std::string> done;
    const Duration begin = world.engine.now();
    const auto add = [&](const char* name, bool onMain, Duration delay, Duration takes = 0s) {
        manager.addOperationWithName(name, onMain, delay, [&, name, takes] {
            const int when = int(seconds(world.engine.now() - begin));
            lock.lock();
            done.push_back(format("%@ at %d%@", name, when, isMainThread() ? " on main" : ""));
            lock.unlock();
            if (takes > 0s) Semaphore().wait(takes);
        });
    };
    add("delayed", false, 5s);
    add("early", false, 1s);
    add("screen", true, 0s);
    add("slow", false, 0s, 2s);
    world.run(2s);
    // At two seconds "early", "screen" and "slow" are collected; "delayed" is due at five and not
    // yet counted.
    EXPECT_THAT(manager.description(), testing::EndsWith("\nOperations remaining: 3\nRunning: NO"));
    manager.start();
    manager.start();
    world.run(10s);

    // "slow" holds the background queue from 2 to 4, so "early" must wait although its delay ended
    // at 1. "screen" and "slow" run side by side, hence no fixed order.
    EXPECT_THAT(done, testing::UnorderedElementsAre("screen at 2 on main", "slow at 2", "early at 4", "delayed at 5"));
    EXPECT_THAT(log->lines(), testing::ElementsAre("E Tried to start background operations twice, ignoring"));
    EXPECT_THAT(manager.description(), testing::EndsWith("\nOperations remaining: 0\nRunning: YES"));
}

}  // namespace
}  // namespace dulm
