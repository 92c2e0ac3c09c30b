/*
 * Checks the threads by what their callers see: the order of blocks, the codes that come back, and
 * who is refused or released when waits meet. All but the last case play in a `ReportingWorld`;
 * those that depend on how threads interleave repeat it with a range of seeds.
 */
#include <gmock/gmock.h>

#include "location_reporting/runtime/work_thread.h"
#include "location_reporting/testing/reporting_world.h"

namespace dulm {
using namespace testing;

namespace {

// Nobody else can signal this semaphore, so the wait ends only when the time is up.
void pauseThisThread(Duration duration) { Semaphore().wait(duration); }

Result<> nothingWrong() { return {}; }

}  // namespace

TEST(WorkThread, RunsBlocksLaterInOrderAndSurvivesThoseThatRaise) {
    ReportingWorld world;
    const auto thread = ULRWorkThread::create("work", world.observer);
    std::string order;
    thread->performBlock([&] {
        EXPECT_EQ(ULRThread::currentThread(), thread);
        // Posted from inside a running block, so it waits its turn, while the synchronous call
        // below runs on the spot. That gives a, b, c, and the c shows that the exception didn't
        // end the loop.
        thread->performBlock([&] { order += "c"; });
        EXPECT_TRUE(thread->performSynchronousBlock([&] { order += "a"; }));
        order += "b";
        throw NSException("Bad", "luck");
    });
    world.run(1s);
    EXPECT_EQ(order, "abc");
    EXPECT_EQ(world.logged("ULRWorkThread caught: Bad: luck"), 1u);
    EXPECT_EQ(thread->performSynchronousErrorBlock([]() -> Result<> { throw NSException("Bad", "luck"); }).error().code(), 700);
    EXPECT_EQ(thread->performSynchronousErrorBlock([] { return NSError("own", 7); }).error().code(), 7);
    EXPECT_EQ(ULRWorkThread::create("next", world.observer)->uniqueIdentifier(), "(ULRWorkThread-2) next");
}

TEST(WorkThread, RefusesExactlyOneCallOfACircle) {
    for (int seed = 0; seed < seeds(50); ++seed) {
        ReportingWorld world(seed);
        std::vector<std::shared_ptr<ULRWorkThread>> threads;
        for (const char* name : {"a", "b", "c"}) threads.push_back(ULRWorkThread::create(name, world.observer));
        std::array<int64_t, 3> codes{-1, -1, -1};
        for (size_t i = 0; i < 3; ++i) {
            threads[i]->performBlock([&, i] {
                // Lets all three blocks begin before one of them calls. If a waits for b and b for
                // c, then c's call to a is refused with 702; c's block returns, c serves b, then b
                // serves a. The last to call may differ with the seed, so the order of codes is
                // left open.
                pauseThisThread(1s);
                codes[i] = threads[(i + 1) % 3]->performSynchronousErrorBlock(nothingWrong).error().code();
            });
        }
        world.run(2s);
        ASSERT_THAT(codes, UnorderedElementsAre(0, 0, 702));
    }
}

TEST(WorkThread, MayCallBackRightAfterItWasWaitedFor) {
    for (int seed = 0; seed < seeds(50); ++seed) {
        ReportingWorld world(seed);
        const auto thread = ULRWorkThread::create("work", world.observer);
        bool duringTheWait = true, afterIt = false;
        ASSERT_TRUE(thread->performSynchronousBlock([&] {
            duringTheWait = ULRThread::mainThread()->performSynchronousBlock([] {});
            // May run before the main thread has woken. It is accepted because the work thread
            // itself removes the note of the wait as soon as the awaited block has run.
            thread->performBlock([&] { afterIt = ULRThread::mainThread()->performSynchronousBlock([] {}); });
        }));
        world.run(1s);
        ASSERT_FALSE(duringTheWait);
        ASSERT_TRUE(afterIt);
    }
}

TEST(WorkThread, StoppingReleasesWhoeverWaitsForIt) {
    for (int seed = 0; seed < seeds(50); ++seed) {
        ReportingWorld world(seed);
        const auto thread = ULRWorkThread::create("work", world.observer);
        NSError overtaken;
        thread->performBlock([] {
            pauseThisThread(2s);
            EXPECT_FALSE(ULRThread::mainThread()->performSynchronousBlock([] {}));  // which waits in `stop`
        });
        // Passes the first check for a stopped thread and then queues behind the pause. The stop
        // drops it unrun, hence "running" and not "performing" in its message.
        world.phone.global->async([&] { overtaken = thread->performSynchronousErrorBlock(nothingWrong).error(); });
        world.run(1s);
        thread->stop();
        thread->stop();
        thread->performBlock([] { ADD_FAILURE(); });
        world.run(1s);
        ASSERT_EQ(overtaken.localizedDescription(), "ULRWorkThread <work> running synchronous block after stop.");
        ASSERT_EQ(thread->performSynchronousErrorBlock(nothingWrong).error().code(), 701);
        world.phone.end();  // would complain of a job left on the dead loop
    }
}

TEST(Thread, ACallToOneThatEndsWithoutTurningItsLoopIsAnswered) {
    ReportingWorld world;
    std::shared_ptr<ULRThread> pooled;
    world.phone.global->async([&] {
        pooled = ULRThread::currentThread();
        pauseThisThread(2s);
    });
    world.run(1s);
    // The job lies in a loop that is never turned. When the thread ends the job is dropped, and
    // dropping it wakes this caller with false.
    EXPECT_FALSE(pooled->performSynchronousBlock([] { ADD_FAILURE(); }));
    EXPECT_TRUE(pooled->isFinished());
    EXPECT_FALSE(pooled->performSynchronousBlock([] { ADD_FAILURE(); }));
}

TEST(WorkThread, ServesCallersOnRealThreads) {
    RealWorld world;
    const auto host = std::make_shared<ReportingWorld::Host>();
    const auto thread = ULRWorkThread::create("work", ULRBackgroundObserver::create(host));
    const auto callers = make<Group>();
    // Needs no lock: the work thread alone increments it, one block at a time, and it is read
    // after that thread has ended.
    int calls = 0;
    for (int caller = 1; caller <= 200; ++caller) {
        callers->async(world.phone.global, [&, caller] {
            const auto count = [&] {
                ++calls;
                return NSError("caller", caller);
            };
            EXPECT_EQ(thread->performSynchronousErrorBlock(count).error().code(), caller);
        });
    }
    callers->wait();
    thread->stop();
    EXPECT_EQ(calls, 200);
}

}  // namespace dulm
