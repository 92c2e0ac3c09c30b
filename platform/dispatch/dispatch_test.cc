/*
 * Checks what queues, run loops, threads, locks, timers and process ends promise. The typed tests
 * run the same body in a simulated and a real world; the plain ones cover what only one engine can
 * show, such as seeds and virtual time, or descriptors and thread counts. A body usually builds
 * its world first, posts jobs that note their effects in captured locals, and drives the main
 * queue with `run` or `runUntil` until those effects are in. Since jobs capture by reference, the
 * order in which locals and world are declared matters: what a late job or destructor touches must
 * still exist then.
 */
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <filesystem>

#include "platform/dispatch/testing/world.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/testing/limits.h"

namespace dulm {
namespace {

// The fixture holds nothing. The world is a local of the test body, so a test can end it in an
// inner scope and then look at what the end left behind.
template <class W>
struct Dispatch : testing::Test {};
using Worlds = testing::Types<SimulatedWorld, RealWorld>;
TYPED_TEST_SUITE(Dispatch, Worlds);

// The first job posts the one that writes 2 before it writes 1 itself, so a post that ran its job
// on the spot would give 2, 1.
TYPED_TEST(Dispatch, SerialQueueKeepsOrderAndNeverRunsInsideThePost) {
    TypeParam world;
    auto queue = Queue::serial("q");
    std::vector<int> seen;
    bool done = false;
    queue->async([&] {
        queue->async([&] { seen.push_back(2); });
        seen.push_back(1);
        EXPECT_TRUE(queue->isCurrent());
        EXPECT_EQ(Queue::current(), queue);
        EXPECT_FALSE(isMainThread());
        // This goes through the same queue, behind the job that writes 2, so once `done` is set on
        // the main queue both numbers are in.
        queue->async([&] { mainQueue()->async([&] { done = true; }); });
    });
    EXPECT_TRUE(world.runUntil([&] { return done; }));
    EXPECT_EQ(seen, (std::vector<int>{1, 2}));
}

TYPED_TEST(Dispatch, SyncRunsOnTheCallingThreadInTurn) {
    TypeParam world;
    auto queue = Queue::serial("q");
    int count = 0;
    for (int i = 0; i < 200; ++i) {
        queue->async([&] { ++count; });
        // The thread stays the main thread while the current queue changes, so the two checks
        // differ on purpose. `count` needs no lock: the increment posted before has had its turn,
        // so round 0 reads 1 and round 199 reads 200.
        queue->sync([&] {
            EXPECT_TRUE(isMainThread());
            EXPECT_TRUE(queue->isCurrent());
            EXPECT_FALSE(mainQueue()->isCurrent());
            EXPECT_EQ(count, i + 1);
        });
    }
}

TYPED_TEST(Dispatch, SyncFromManyThreads) {
    TypeParam world;
    auto queue = Queue::serial("q");
    // Both are plain integers. `count` changes only in jobs of the serial queue and `ended` only
    // on the main queue, so an increment is lost if either lets two jobs overlap: 4 threads times
    // 100 must give 400.
    int count = 0, ended = 0;
    for (int t = 0; t < 4; ++t)
        world.phone.global->async([&] {
            for (int i = 0; i < 100; ++i) queue->sync([&] { ++count; });
            mainQueue()->async([&] { ++ended; });
        });
    EXPECT_TRUE(world.runUntil([&] { return ended == 4; }));
    EXPECT_EQ(count, 400);
}

TYPED_TEST(Dispatch, SyncOntoTheMainQueueRunsThereAndBringsExceptionsBack) {
    TypeParam world;
    bool caught = false, done = false;
    world.phone.global->async([&] {
        mainQueue()->sync([&] { EXPECT_TRUE(isMainThread()); });
        // The throw happens on the main thread and the catch stands on the pooled one, so the
        // exception has to travel back through `sync` to whoever called it.
        try {
            mainQueue()->sync([] { throw NSException("Name", "reason"); });
        } catch (const NSException& exception) { caught = exception.reason() == "reason"; }
        mainQueue()->async([&] { done = true; });
    });
    EXPECT_TRUE(world.runUntil([&] { return done; }));
    EXPECT_TRUE(caught);
}

TYPED_TEST(Dispatch, QueueWithATargetTakesTurnsWithItAndSeesItsValues) {
    TypeParam world;
    static const char key = 0;
    auto outer = Queue::serial("outer");
    auto inner = Queue::serial("inner", outer);
    outer->setSpecific(&key, std::make_shared<int>(7));
    std::string seen;
    outer->async([&] { seen += "a"; });
    // A job of the inner queue also counts as running on the outer one: it finds the value set
    // there under the key, and the outer queue says it is current.
    inner->async([&] { seen += *static_cast<int*>(Queue::specific(&key).get()) == 7 && outer->isCurrent() ? "b" : "?"; });
    outer->async([&] { seen += "c"; });
    inner->sync([&] { seen += "d"; });
    // No `runUntil` is needed: the `sync` on the inner queue returns only after its own turn, and
    // the turns shared with the outer queue put a, b and c before it.
    EXPECT_EQ(seen, "abcd");
    // Back on the main queue, which does not target the outer one, the key has no value.
    EXPECT_EQ(Queue::specific(&key), nullptr);

    auto overConcurrent = Queue::serial("still serial", world.phone.global);
    seen.clear();
    overConcurrent->async([&] {
        // Nobody can signal this semaphore, so the wait is a pause of 1 ms. If the concurrent
        // target let the two jobs overlap, the second would overtake here and give "21".
        Semaphore().wait(1ms);
        seen += "1";
    });
    overConcurrent->sync([&] { seen += "2"; });
    EXPECT_EQ(seen, "12");
}

TYPED_TEST(Dispatch, AnExceptionEndsItsJobOnly) {
    TypeParam world;
    world.expectComplaint("torn");
    auto queue = Queue::serial("q");
    bool went = false;
    queue->async([] { throw std::runtime_error("torn"); });
    // This job has its turn behind the one that throws, so it shows that the exception did not
    // stop the queue.
    queue->sync([&] { went = true; });
    EXPECT_TRUE(went);

    int fired = 0;
    // The count goes up before the throw, so reaching 3 means that a repeating timer goes on after
    // its job has thrown twice.
    const auto timer = mainQueue()->after(
        1ms, [&] { throw std::runtime_error("torn " + std::to_string(++fired)); }, 1ms);
    EXPECT_TRUE(world.runUntil([&] { return fired >= 3; }));
}

TYPED_TEST(Dispatch, WhoeverWaitsForWorkHearsOfItsEndWhateverItMeets) {
    TypeParam world;
    world.expectComplaint("torn");
    // The work runs in the background but this object, which only the work's closure owns, must be
    // destroyed on the main thread. So the closure has to travel back with the answer.
    struct Held : NSObject {
        ~Held() override { EXPECT_TRUE(isMainThread()); }
    };
    // The three ways work can end are a value, a returned error and a thrown exception. The last
    // reaches the receiver as an error whose description is the exception's text.
    const std::pair<std::function<Result<std::string>()>, const char*> cases[] = {
        {[] { return std::string("read"); }, "read"},
        {[] {
             return NSError("disk", 5, {{NSError::localizedDescriptionKey, "refused"}});
         },
         "refused"},
        {[]() -> std::string { throw std::runtime_error("torn"); }, "torn"}};
    for (const auto& [work, expected] : cases) {
        std::string heard;
        const auto take = [&](const Result<std::string>& result) {
            EXPECT_TRUE(mainQueue()->isCurrent());
            heard = result ? *result : result.error().localizedDescription();
        };
        world.phone.background->async(withAnswer([work = work, held = make<Held>()] { return work(); }, take));
        EXPECT_TRUE(world.runUntil([&] { return !heard.empty(); }));
        EXPECT_EQ(heard, expected);
    }
}

TYPED_TEST(Dispatch, OnlySoManyBlockingJobsRunSideBySideAndTheRestFollow) {
    TypeParam world;
    std::atomic<int> begun = 0, ended = 0;
    Semaphore gate;
    for (int i = 0; i < 500; ++i)
        world.phone.global->async([&] {
            ++begun;
            gate.wait();
            ++ended;
        });
    EXPECT_TRUE(world.runUntil([&] { return begun >= Queue::mostSideBySide; }));
    // The limit has been reached by now and the gate is still shut. The extra 20 ms give a job
    // beyond the limit time to begin, which the next check would notice.
    world.run(20ms);
    EXPECT_EQ(begun, Queue::mostSideBySide);
    // One signal for each job, including those that have not begun: these find theirs waiting when
    // they reach the gate.
    for (int i = 0; i < 500; ++i) gate.signal();
    EXPECT_TRUE(world.runUntil([&] { return ended == 500; }));
    // The gate and the counters are destroyed before the world, which was declared first. Ending
    // the process here makes sure that its jobs are over while these still exist.
    world.phone.end();
}

TYPED_TEST(Dispatch, TimersFireInOrderAndStop) {
    TypeParam world;
    std::string seen;
    // The timer handed back is dropped at once and 'a' is still expected, so letting go of a timer
    // does not stop it; `invalidate` does.
    mainQueue()->after(2ms, [&] { seen += 'a'; });
    auto stopped = mainQueue()->after(3ms, [&] { seen += 'x'; });
    mainQueue()->after(4ms, [&] { seen += 'b'; });
    auto every = mainQueue()->after(
        6ms, [&] { seen += 'r'; }, 2ms);
    stopped->invalidate();
    // Due times are a at 2 ms, b at 4 ms and r at 6, 8 and 10 ms, which makes five letters. The 10
    // ms after `invalidate` would show a further r.
    EXPECT_TRUE(world.runUntil([&] { return seen.size() >= 5; }));
    every->invalidate();
    world.run(10ms);
    EXPECT_EQ(seen, "abrrr");
}

TYPED_TEST(Dispatch, DefaultModeWaitsWhileTheUserDrags) {
    TypeParam world;
    std::string seen;
    RunLoop& loop = RunLoop::current();
    loop.after(1ms, [&] { seen += 'd'; });
    loop.after(
        2ms, [&] { seen += 'c'; }, {}, LoopMode::Common);
    // The default-mode timer is due first, at 1 ms, but is held back while the loop runs in
    // tracking mode. The common one at 2 ms ends this run, and 'd' follows in the next, hence
    // "cd".
    loop.run(
        60s, [&] { return !seen.empty(); }, LoopMode::Tracking);
    EXPECT_EQ(seen, "c");
    loop.run(60s, [&] { return seen.size() == 2; });
    EXPECT_EQ(seen, "cd");
}

TYPED_TEST(Dispatch, DelayedCallsCanBeTakenBackByTheirTarget) {
    TypeParam world;
    auto target = make<Group>();
    static const char one = 0, other = 0;
    std::string seen;
    // Two calls under the same key: a single cancel must take back both and leave the one under
    // the other key.
    for (int i = 0; i < 2; ++i) RunLoop::current().performAfterDelay(target, &one, 1ms, [&] { seen += '1'; });
    RunLoop::current().performAfterDelay(target, &other, 1ms, [&] { seen += '2'; });
    RunLoop::current().cancelPerformRequests(target.get(), &one);
    EXPECT_TRUE(world.runUntil([&] { return !seen.empty(); }));
    world.run(10ms);
    EXPECT_EQ(seen, "2");
    // Only the test still owns the target, so both the cancelled calls and the one that ran have
    // let go of it.
    EXPECT_EQ(target.use_count(), 1);
}

TYPED_TEST(Dispatch, AThreadOfItsOwnRunsWhatIsPutOnItsLoop) {
    TypeParam world;
    struct Counter {
        int n = 0;
    };
    int there = 0;
    Semaphore ended;
    auto thread = Thread::launch("Worker", [&] {
        RunLoop::current().run();
        ended.signal();
    });
    // `local` keeps one Counter for the thread, so three separate jobs on the loop count on to 3.
    for (int i = 0; i < 3; ++i) thread->loop().perform([&] { there = ++Thread::current().local<Counter>().n; });
    thread->loop().perform([&] {
        EXPECT_FALSE(isMainThread());
        EXPECT_EQ(Queue::current(), Process::current().global);
        EXPECT_EQ(&Thread::current(), thread.get());
        thread->loop().stop();
    });
    // The main thread blocks here without running its loop, so the worker's jobs must get by
    // without it. The signal comes only after `stop` has made the endless `run` return.
    EXPECT_TRUE(ended.wait(60s));
    EXPECT_EQ(there, 3);
}

TYPED_TEST(Dispatch, SemaphoreGroupAndConditionWaitAndTimeOut) {
    TypeParam world;
    Semaphore nobody;
    const Duration before = world.engine.now();
    EXPECT_FALSE(nobody.wait(20ms));
    EXPECT_GE(world.engine.now() - before, 20ms);

    auto group = make<Group>();
    Lock lock;
    Condition changed;
    int done = 0;
    for (int i = 0; i < 3; ++i)
        group->async(world.phone.global, [&] {
            Semaphore().wait(2ms);
            std::lock_guard guard(lock);
            ++done;
            changed.wakeAll();
        });
    {
        std::lock_guard guard(lock);
        // The wait gives the lock up while it sleeps; otherwise the jobs could not get in to
        // count. The wait after it has a condition that cannot come true and must end by its
        // deadline.
        EXPECT_TRUE(changed.wait(lock, 60s, [&] { return done == 3; }));
        EXPECT_FALSE(changed.wait(lock, 1ms, [&] { return done == 4; }));
    }
    EXPECT_TRUE(group->wait(60s));
    bool notified = false;
    group->notify(mainQueue(), [&] { notified = true; });
    // The group is already empty, yet the notice is posted to the queue and not run inside the
    // call.
    EXPECT_FALSE(notified);
    EXPECT_TRUE(world.runUntil([&] { return notified; }));
}

TYPED_TEST(Dispatch, LockMayBeHeldAcrossAWait) {
    TypeParam world;
    Lock lock;
    int inside = 0, most = 0, ended = 0;
    for (int t = 0; t < 3; ++t)
        world.phone.global->async([&] {
            for (int i = 0; i < 20; ++i) {
                std::lock_guard guard(lock);
                // The lock stays held through the pause below. If waiting let it go, another
                // thread would come in and `most` would reach 2.
                most = std::max(most, ++inside);
                Semaphore().wait(1ms);
                --inside;
            }
            mainQueue()->async([&] { ++ended; });
        });
    EXPECT_TRUE(world.runUntil([&] { return ended == 3; }));
    EXPECT_EQ(most, 1);
}

TYPED_TEST(Dispatch, EndFreesBlockedThreadsAndSingles) {
    // Static because the local classes below write to it from their destructors and cannot reach
    // the function's ordinary locals. It also outlives the world.
    static std::string log;
    log.clear();
    struct First : NSObject {
        ~First() override { log += "1"; }
    };
    struct Second : NSObject {
        // Asking for First here makes it the older single. Singles go newest first, so Second
        // writes "2" before First writes "1", and Second's destructor can still use First.
        Second() { shared<First>(); }
        ~Second() override {
            log += "2";
            shared<First>();
        }
    };
    {
        TypeParam world;
        shared<Second>();
        auto queue = Queue::serial("q");
        bool blocked = false;
        queue->async([&] {
            struct Leaves {
                ~Leaves() { log += "left "; }
            } leaves;
            mainQueue()->async([&] { blocked = true; });
            // Nobody signals, so only the end of the world gets this thread out, by unwinding its
            // stack. That runs the destructor of `leaves`, and "left " comes before the singles
            // are released.
            Semaphore().wait();
        });
        queue->async([] { log += "never"; });
        mainQueue()->after(1h, [held = make<Group>()] {});
        EXPECT_TRUE(world.runUntil([&] { return blocked; }));
    }
    EXPECT_EQ(log, "left 21");
}

TYPED_TEST(Dispatch, AnOrderlyEndTellsFirstAndRunsWhatIsQueued) {
    TypeParam world;
    const auto other = Process::launch(world.engine, "other", [] {});
    for (Process* process : {other.get(), &world.phone}) {
        std::string log;
        // The test's own thread stands in the phone, so the queue is told which process it belongs
        // to.
        const auto queue = make<Queue>(Queue::Serial, "q", *process);
        process->whenEnding([&] {
            log += "told ";
            // The job is posted while the process is already ending, waits, and then posts to the
            // main queue. `end` must see this whole chain through, yet drop the timer that is an
            // hour away.
            queue->async([&] {
                Semaphore().wait(5ms);
                mainQueue()->async([&] { log += "saved"; });
            });
        });
        process->main->after(1h, [&] { log += "never"; });
        process->end();
        EXPECT_EQ(log, "told saved");
    }
}

TYPED_TEST(Dispatch, ADestructorMayWaitAtTheEnd) {
    static std::string log;
    log.clear();
    struct Saver : NSObject {
        QueueRef queue = Queue::serial("q");
        ~Saver() override {
            Semaphore done;
            queue->async([] { log += "1"; });
            queue->sync([] { log += "2"; });
            queue->async([&] { done.signal(); });
            // While the process ends, a wait whose signal is still coming succeeds, whereas the
            // next one, which nobody can signal, returns false instead of blocking for ever.
            log += done.wait() ? "3" : "?";
            log += Semaphore().wait() ? "?" : "4";
        }
    };
    // One of these is destroyed while a blocked stack unwinds, the other with a job that never
    // ran. Both waits must return, or the world could not end.
    struct Waits {
        ~Waits() { Semaphore().wait(); }
    };
    {
        TypeParam world;
        shared<Saver>();
        std::atomic<bool> blocked = false;
        const auto queue = Queue::serial("blocked");
        queue->async([&] {
            const Waits onTheStack;
            blocked = true;
            Semaphore().wait();
        });
        queue->async([inAJob = std::make_shared<Waits>()] {});
        EXPECT_TRUE(world.runUntil([&] { return blocked.load(); }));
    }
    EXPECT_EQ(log, "1234");
}

TYPED_TEST(Dispatch, AKilledProcessDoesNothingMoreAndTheOthersGoOn) {
    // Declared before the world so that it outlives the other process, whose timer writes to it.
    std::atomic<bool> otherWentOn = false;
    TypeParam world;
    const auto other = Process::launch(world.engine, "other", [&] { mainQueue()->after(5ms, [&] { otherWentOn = true; }); });
    world.phone.whenEnding([] { ADD_FAILURE(); });
    // The job posted behind this one, the timer at 1 ms and the `whenEnding` callback must all
    // stay silent. The other process's timer at 5 ms must still fire.
    mainQueue()->async([&] { world.phone.kill(); });
    mainQueue()->async([] { ADD_FAILURE(); });
    mainQueue()->after(1ms, [] { ADD_FAILURE(); });
    world.run(2ms);
    EXPECT_TRUE(world.runUntil([&] { return otherWentOn.load(); }));
}

TYPED_TEST(Dispatch, JobsThatNeverGotTheirTurnAreReleasedAtTheEnd) {
    struct Owner : NSObject {
        QueueRef queue = Queue::serial("q");
    };
    std::weak_ptr<Owner> blocked, waitedFor;
    std::weak_ptr<Thread> looping;
    {
        TypeParam world;
        auto owner = make<Owner>(), other = make<Owner>();
        auto thread = Thread::launch("t", [] { RunLoop::current().run(); });
        blocked = owner;
        waitedFor = other;
        looping = thread;
        // These jobs occupy the queues for good, so what is posted behind them never gets a turn.
        for (const QueueRef& queue : {owner->queue, other->queue}) queue->async([] { Semaphore().wait(); });
        thread->loop().perform([] { Semaphore().wait(); });
        world.phone.global->async([other] { other->queue->sync([] {}); });
        world.run(10ms);
        // Each of these closes a ring: the owner holds the queue, the queue holds the job and the
        // job holds the owner. The memory is freed only if the end drops jobs that never ran.
        owner->queue->async([owner] {});
        other->queue->async([other] {});
        thread->loop().perform([thread] {});
    }
    EXPECT_TRUE(blocked.expired());
    EXPECT_TRUE(waitedFor.expired());
    EXPECT_TRUE(looping.expired());
}

TYPED_TEST(Dispatch, WhatIsHeldAtTheVeryEndIsReleasedInsideTheProcessToo) {
    struct Last : NSObject {
        ~Last() override { Process::current(); }
    };
    struct HoldsAnother : NSObject {
        // Releasing one held object adds another, so the process must go on releasing until none
        // is left, and still be the current one for the last.
        ~HoldsAnother() override { Process::current().hold(make<Last>()); }
    };
    TypeParam world;
    world.phone.hold(make<HoldsAnother>());
}

TYPED_TEST(Dispatch, ASingleThatCouldNotBeMadeIsTriedAgain) {
    TypeParam world;
    static int tries;
    tries = 0;
    struct Second : NSObject {
        Second() {
            // The first attempt throws with `tries` at 1. The second call must construct anew, not
            // remember the failure.
            if (++tries == 1) throw NSException("Busy", "try again");
        }
    };
    EXPECT_THROW(shared<Second>(), NSException);
    EXPECT_NO_THROW(shared<Second>());
}

TYPED_TEST(Dispatch, TwoProcessesInOneWorld) {
    struct Counter : NSObject {
        int n = 0;
    };
    TypeParam world;
    int there = 0;
    bool done = false;
    auto watch = Process::launch(world.engine, "watch", [&] { ++shared<Counter>().n; });
    auto phoneMain = mainQueue();
    watch->main->async([&] {
        there = ++shared<Counter>().n;
        EXPECT_TRUE(isMainThread());
        // The queue was fetched beforehand because `mainQueue()` in here would be that of the
        // watch.
        phoneMain->async([&] { done = true; });
    });
    EXPECT_TRUE(world.runUntil([&] { return done; }));
    // The launch job makes it 1 and the job on the watch's main queue 2. The phone has its own
    // Counter, which is still at 0.
    EXPECT_EQ(there, 2);
    EXPECT_EQ(shared<Counter>().n, 0);
}

TEST(Simulation, TenThousandTimersOverADay) {
    SimulatedWorld world;
    auto queue = Queue::serial("q");
    int fired = 0;
    // The timers lie 8.64 s apart and the last is due at exactly 24 h. With the extra second the
    // clock moves on by 86401 s.
    for (int i = 0; i < 10000; ++i) queue->after(Duration(24h) * (i + 1) / 10000, [&] { ++fired; });
    const Date before = Date::now();
    world.run(24h + 1s);
    EXPECT_EQ(fired, 10000);
    EXPECT_NEAR(Date::now() - before, 86401, 0.001);
}

/// Two jobs race to be first; the seed decides, and decides the same way again.
static std::string race(uint64_t seed) {
    SimulatedWorld world(seed);
    std::string order;
    Lock lock;
    for (char name : {'a', 'b', 'c', 'd'})
        world.phone.global->async([&order, &lock, name] {
            // Taking the lock anew for each letter gives the other jobs a chance to come between,
            // so the twelve letters can mix in many ways.
            for (int i = 0; i < 3; ++i) {
                std::lock_guard guard(lock);
                order += name;
            }
        });
    world.run(1s);
    return order;
}

TEST(Simulation, ASeedReplaysItsRace) {
    std::set<std::string> orders;
    for (uint64_t seed = 1; seed <= 50; ++seed) {
        orders.insert(race(seed));
        EXPECT_EQ(race(seed), race(seed));
    }
    EXPECT_GT(orders.size(), 20u);
}

TEST(Simulation, TheSeedChoosesAmongTimersThatAreDueTogether) {
    std::set<std::string> orders;
    for (int seed = 0; seed < 100; ++seed) {
        SimulatedWorld world(seed);
        std::string order;
        mainQueue()->after(1s, [&] { order += 't'; });
        for (char packet : {'1', '2'}) mainQueue()->afterInOrder(1s, [&order, packet] { order += packet; });
        for (char atOnce : {'a', 'b'}) mainQueue()->after(0s, [&order, atOnce] { order += atOnce; });
        world.run(1s);
        orders.insert(order);
    }
    // 'a' and 'b' are due at once and keep their order, as do the packets 1 and 2. Only 't' is
    // free among those due at 1 s, which leaves three places: before, between and after the
    // packets.
    EXPECT_EQ(orders, (std::set<std::string>{"abt12", "ab1t2", "ab12t"}));
}

TEST(Simulation, AWorldFailsItsTestAtAComplaintThatWasNotExpectedOrNeverCame) {
    const auto readFailedResult = [] {
        SimulatedWorld world;
        // Allowing a different complaint must not cover the one that comes, which names
        // TornDomain.
        world.allowComplaint("another");
        mainQueue()->async([] { std::ignore = *Result<int>(NSError("TornDomain", 1)); });
        world.run(1s);
    };
    EXPECT_NONFATAL_FAILURE_ON_ALL_THREADS(readFailedResult(), "TornDomain");
    // The temporary world is destroyed within the checked statement, and that is when the missing
    // complaint is reported.
    EXPECT_NONFATAL_FAILURE(SimulatedWorld().expectComplaint("silence"), "silence");
}

TEST(SimulationDeathTest, AJobThatPostsItselfForEverEndsTheProgramWithTheSeed) {
    // This style runs the test afresh in a new process instead of going on in a fork of one that
    // may have threads.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto spin = [] {
        SimulatedWorld world(17);
        world.engine.mostJobsAtOneInstant = 1000;
        // The job posts itself again without delay, so virtual time never moves and `run(1s)`
        // could not finish. The lowered limit of 1000 jobs at one instant ends it soon.
        const Job again = [&] { mainQueue()->async(again); };
        again();
        world.run(1s);
    };
    EXPECT_DEATH(spin(), "for ever.*main.*seed was 17");
}

TEST(Simulation, SleepStopsTimersButNotTheWallClock) {
    SimulatedWorld world;
    bool fired = false;
    mainQueue()->after(10s, [&] { fired = true; });
    const Date before = Date::now();
    world.run(1s);
    world.engine.deviceSleeps(1h);
    world.run(1s);
    EXPECT_FALSE(fired);
    // The wall clock counts 1 s, 3600 s of sleep and 1 s, so 3602 s. The timer has seen only 2 of
    // its 10 s.
    EXPECT_NEAR(Date::now() - before, 3602, 0.001);
}

TEST(Simulation, ADelayedCallTakenBackByAnotherThreadDoesNotRunAfterwards) {
    for (uint64_t seed = 1; seed <= 50; ++seed) {
        SimulatedWorld world(seed);
        auto target = make<Group>();
        std::atomic<bool> takenBack = false;
        RunLoop& loop = RunLoop::current();
        loop.performAfterDelay(target, nullptr, 1ms, [&] { EXPECT_FALSE(takenBack) << seed; });
        loop.run(2ms, {}, LoopMode::Tracking);  // due, and still waiting
        // The seed decides whether the call or the cancel goes first. The call may still run
        // before it is taken back, but not once `cancelPerformRequests` has returned.
        world.phone.global->async([&] {
            loop.cancelPerformRequests(target.get());
            takenBack = true;
        });
        world.run(1s);
    }
}

TEST(Simulation, AThreadThatADestructorLaunchesAtTheEndDoesNotOutliveItsProcess) {
    struct Late : NSObject {
        ~Late() override {
            Thread::launch("late", [] { ADD_FAILURE() << "runs in a process that has gone"; });
        }
    };
    SimulatedWorld world;
    auto other = Process::launch(world.engine, "other", [] { shared<Late>(); });
    world.run(1s);
    // Letting go of the process destroys its single, whose destructor launches a thread. The
    // following second would give that thread time to run its body, which must not happen.
    other = nullptr;
    world.run(1s);
}

TEST(Simulation, WhoSyncsStaysUntilTheJobIsOverEvenAtTheEnd) {
    for (uint64_t seed = 1; seed <= 100; ++seed) {
        SimulatedWorld world(seed);
        bool waiting = false, torn = false;
        Lock lock;
        // Each round takes and frees the lock, a point where the simulation may switch threads.
        // `pass(seed)` thus moves the moment at which the server is ended, from before the job to
        // its middle or after it.
        auto pass = [&](uint64_t times) {
            for (uint64_t i = 0; i < times; ++i) std::lock_guard guard(lock);  // others may go first here
        };
        auto server = Process::launch(world.engine, "server", [] {});
        server->global->async([&] {
            struct Frame {
                bool& waiting;
                ~Frame() { waiting = false; }
            } frame{waiting};
            waiting = true;
            // The job reads `waiting`, which turns false as soon as the caller's frame is unwound.
            // If the end freed the caller while the job still ran on the server's main thread,
            // `torn` would be true.
            mainQueue()->sync([&] {
                pass(10);
                torn = !waiting;
            });
        });
        pass(seed);
        server.reset();
        EXPECT_FALSE(torn) << seed;
    }
}

TEST(SimulationDeathTest, WaitingBothWaysEndsTheProgram) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    // Nothing hangs in this run: the sync onto the queue is over before the queue syncs onto main.
    // Having waited in both directions is enough to end the program.
    EXPECT_DEATH(
        {
            SimulatedWorld world;
            auto queue = Queue::serial("bluetooth");
            queue->sync([] {});
            queue->async([] { mainQueue()->sync([] {}); });
            world.run(1s);
        },
        "has waited for");
}

TEST(RealEngine, OneDescriptorIsWatchedBothWaysAndAPlainFileIsReadyAtOnce) {
    RealWorld world;
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    // The system refuses to poll a plain file, so the engine calls its watch through an alarm that
    // is due at once.
    const int file = fileno(tmpfile());
    int reads = 0, writes = 0, plain = 0;
    auto readable = mainQueue()->whenReadable(ends[0], [&] {
        char byte;
        reads += int(read(ends[0], &byte, 1));
    });
    auto writable = mainQueue()->whenWritable(ends[0], [&] { ++writes; });
    auto always = mainQueue()->whenReadable(file, [&] { ++plain; });
    EXPECT_TRUE(world.runUntil([&] { return writes > 2 && plain > 2; }));
    // Writing was possible all along but no byte has come, so the two watches on one descriptor
    // must be told apart.
    EXPECT_EQ(reads, 0);
    writable->invalidate();
    always->invalidate();
    // The watch for writing has gone, and its removal must not have taken the descriptor away from
    // the watch for reading.
    ASSERT_EQ(write(ends[1], "a", 1), 1);
    EXPECT_TRUE(world.runUntil([&] { return reads == 1; }));
    readable->invalidate();
    for (int end : ends) close(end);
}

TEST(RealEngine, ADescriptorThatIsClosedIsRefusedAndAnExceptionEndsNoWatch) {
    RealWorld world;
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    int told = 0;
    world.expectComplaint("torn");
    const auto writable = mainQueue()->whenWritable(ends[1], [&] { throw std::runtime_error("torn " + std::to_string(++told)); });
    EXPECT_TRUE(world.runUntil([&] { return told >= 3; }));
    EXPECT_EQ(writable->error(), 0);
    writable->invalidate();
    for (int end : ends) close(end);

    world.expectComplaint("can't be watched");
    // The number no longer stands for an open descriptor, so the watch reports EBADF and its job
    // is never called.
    EXPECT_EQ(mainQueue()->whenReadable(ends[0], [] { ADD_FAILURE(); })->error(), EBADF);
    world.run(5ms);
}

TEST(RealEngine, ThreadsWithNothingToDoRetire) {
    // The directory has one entry for each thread of the program.
    const auto threads = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); };
    RealEngine engine(10ms);
    Process process(engine, "phone");
    // The second round shows that the engine makes threads again after the first lot has retired.
    for (int round = 0; round < 2; ++round) {
        const auto before = threads();
        Semaphore gate;
        const auto group = make<Group>();
        for (int i = 0; i < 20; ++i) group->async(process.global, [&] { gate.wait(); });
        EXPECT_GT(threads(), before + 10);
        for (int i = 0; i < 20; ++i) gate.signal();
        group->wait();
        // Retiring takes its own time after the 10 ms of idleness, so this looks again every 5 ms
        // and gives up after 60 s.
        for (const Duration deadline = engine.now() + 60s; threads() > before + 1 && engine.now() < deadline;) process.run(5ms);
        EXPECT_LE(threads(), before + 1);  // a checker may have started one of its own
    }
}

TEST(RealEngine, WhatIsQueuedWhileTheSystemGivesNoThreadsRunsOnceItDoes) {
    RealWorld world;
    const auto serial = Queue::serial("serial");
    std::atomic<int> done = 0;
    {
        const NoMoreThreads refusal;
        for (auto& queue : {serial, world.phone.global, serial}) queue->async([&] { ++done; });
        world.run(150ms);
        EXPECT_EQ(done, 0);
    }
    // Nothing more is posted once threads can be had again, so the engine has to try again by
    // itself. The three jobs are two on the serial queue and one on the global one.
    EXPECT_TRUE(world.runUntil([&] { return done == 3; }));
}

TEST(RealEngine, NoTimerFiresIntoAProcessThatHasEnded) {
    static std::atomic<int> held;
    struct Slow {
        Engine& engine;
        explicit Slow(Engine& e) : engine(e) { ++held; }
        ~Slow() {
            // Destroying a capture keeps its thread busy for 20 ms. That is long enough for the
            // timer at 15 ms to fall due while the process is still releasing the one at 10 ms.
            for (const Duration until = engine.now() + 20ms; engine.now() < until;) {}
            --held;
        }
    };
    RealEngine engine;
    {
        Process process(engine, "phone");
        for (Duration due : {10ms, 15ms}) Queue::serial("q")->after(due, [slow = std::make_shared<Slow>(engine)] {});
    }
    // Once the process is gone no capture may be left, whether its timer fired or was taken back.
    EXPECT_EQ(held, 0);
}

TEST(RealEngine, DescriptorsCallBackUntilInvalidated) {
    RealWorld world;
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    std::string got;
    auto watch = mainQueue()->whenReadable(ends[0], [&] {
        char byte;
        // One byte is read per call, so the callback must come three times for a single write of
        // "abc".
        ASSERT_EQ(read(ends[0], &byte, 1), 1);
        got += byte;
    });
    ASSERT_EQ(write(ends[1], "abc", 3), 3);
    EXPECT_TRUE(world.runUntil([&] { return got == "abc"; }));
    watch->invalidate();
    ASSERT_EQ(write(ends[1], "d", 1), 1);
    world.run(10ms);
    EXPECT_EQ(got, "abc");
    close(ends[0]);
    close(ends[1]);
}

}  // namespace
}  // namespace dulm
