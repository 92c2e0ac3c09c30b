/*
 * Checks, in simulated time, that critical actions take background time from the application
 * object and give it back, whether they finish or run out of it.
 */
#include "net/loader/application_background_tasks.h"

#include <gtest/gtest.h>

#include "net/runtime/threading/lock.h"
#include "net/runtime/threading/sequenced_worker_pool.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;

struct CriticalActions : testing::Test {
    dulm::SimulatedWorld world;
    dulm::UIApplication& application = dulm::UIApplication::sharedApplication();
    CriticalActions() { BackgroundTaskService::Install(std::make_shared<ApplicationBackgroundTasks>()); }
};

TEST_F(CriticalActions, EndOnceWhenTheTimeRunsOutFirst) {
    const ScopedCriticalAction action;  // ending it twice would be a complaint
    application.enterBackground();
    EXPECT_EQ(application.backgroundTasks(), 1u);
    world.run(dulm::UIApplication::backgroundTimeLimit + 1s);
    // The action is still in scope here; its destructor must not end the task again.
    EXPECT_EQ(application.backgroundTasks(), 0u);
}

TEST_F(CriticalActions, SurroundOnlyTheBlockingTasksOfAPool) {
    const auto pool = std::make_shared<SequencedWorkerPool>(5, "Pool");
    const auto go_on = std::make_shared<SignalEvent>(SignalEvent::kManual);
    const auto wait = [go_on] { go_on->Wait(); };
    pool->PostTask(wait);
    pool->PostDelayedTask(wait, 1ms);
    pool->GetTaskRunnerWithShutdownMode(ShutdownMode::Continue)->PostTask(wait);
    // Five workers are enough for all three tasks, so each is now waiting on the event.
    world.run(1s);
    // The delayed task and the one that shutdown may leave running hold no background time.
    EXPECT_EQ(application.backgroundTasks(), 1u);
    go_on->Signal();
    world.run(1s);
    EXPECT_EQ(application.backgroundTasks(), 0u);
}

}  // namespace
}  // namespace net
