/*
 * Checks the message loop and what is built on it: threads, replies, timers and descriptor
 * watches. Tasks add letters to a string, so the expected string says what ran and in which order.
 * Where time matters the world is simulated, and an hour's delay can be checked exactly; the
 * descriptor tests need a real world for their pipes and sockets. LoopFixture joins a world, its
 * loop and the string, while tests about a dying loop build these parts themselves so that the
 * loop can go first.
 */
#include "net/runtime/message_loop/message_loop.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include "net/runtime/threading/thread.h"
#include "net/runtime/threading/thread_names.h"
#include "net/runtime/timer.h"
#include "platform/dispatch/testing/world.h"

namespace net {

using namespace std::chrono_literals;

/// A world whose main thread has a message loop, and a list of what happened.
struct LoopFixture {
    explicit LoopFixture(uint64_t seed = 1) : world(seed) {}
    // Stands before the loop because members are built in this order and destroyed in reverse: the
    // loop needs the world's main thread from first to last.
    dulm::SimulatedWorld world;
    MessageLoop loop;
    std::string happened;

    Closure Note(const char* what) {
        return [this, what] { happened += what; };
    }
    // The quit is asked for by a task since it concerns the innermost run, which doesn't exist
    // before Run. What is due still runs, even a task posted after the quit; delayed tasks stay
    // for a later run. Emptying the string leaves the next check with new notes only.
    std::string RunUntilIdle() {
        loop.PostTask([this] { loop.QuitWhenIdle(); });
        loop.Run();
        return std::exchange(happened, "");
    }
};

TEST(MessageLoop, RunsTasksInTheirOrder) {
    LoopFixture f;
    f.loop.PostTask(f.Note("a"));
    f.loop.PostDelayedTask(f.Note("3"), 20ms);
    f.loop.PostDelayedTask(f.Note("1"), 10ms);
    f.loop.PostDelayedTask(f.Note("2"), 10ms);
    f.loop.PostDelayedTask(f.Note("b"), -5ms);  // at once
    f.loop.PostTask([&] {
        f.happened += "c";
        f.loop.PostTask(f.Note("e"));
    });
    f.loop.PostTask(f.Note("d"));
    EXPECT_EQ(f.RunUntilIdle(), "abcde");

    // 1 and 2 come before 3 though they were posted after it, and with equal delays they keep the
    // order of posting.
    f.loop.PostDelayedTask([&] { f.loop.QuitNow(); }, 1h);
    const TimeTicks before = TimeTicks::Now();
    f.loop.Run();
    EXPECT_EQ(f.happened, "123");
    EXPECT_EQ(TimeTicks::Now() - before, Duration(1h));
}

TEST(MessageLoop, GivesOthersOnItsThreadATurn) {
    LoopFixture f;
    for (const char* one : {"a", "b", "c"}) f.loop.PostTask(f.Note(one));
    // 2 is queued only when 1 runs, and b still gets in between: the loop runs one task, then lets
    // the main queue have its turn.
    dulm::mainQueue()->async([&] {
        f.happened += "1";
        dulm::mainQueue()->async(f.Note("2"));
    });
    EXPECT_EQ(f.RunUntilIdle(), "a1b2c");
}

TEST(MessageLoop, DrainsABacklogOfDelayedTasks) {
    LoopFixture f;
    std::string expected;
    for (int i = 0; i < 20; ++i) {
        f.loop.PostDelayedTask([&, i] { f.happened += char('a' + i); }, std::chrono::milliseconds(i + 1));
        expected += char('a' + i);
    }
    // Nobody signals this semaphore, so it blocks the thread for the full second. The quit at 500
    // ms is overdue by then as well, and has to wait for the 20 tasks because they were due
    // earlier.
    f.loop.PostTask([] { dulm::Semaphore().wait(1s); });  // all are due at once after this
    f.loop.PostDelayedTask([&] { f.loop.QuitWhenIdle(); }, 500ms);
    f.loop.Run();
    EXPECT_EQ(f.happened, expected);
}

TEST(MessageLoop, KeepsTimeAfterTheDeviceHasSlept) {
    LoopFixture f;
    f.loop.Attach();
    f.loop.PostDelayedTask(f.Note("late "), 1h);
    f.world.run(1s);
    // Ticks go on during the sleep, timers don't. The first task is due at 60 minutes, but a timer
    // set for it at the start would now fire at about 90. The second is due at 75, and the test
    // ends at 76: with the old timer neither would have run.
    f.world.engine.deviceSleeps(30min);
    f.loop.PostDelayedTask(f.Note("soon "), 45min);  // due after the first one, whose timer has lost half an hour
    f.world.run(46min);
    EXPECT_EQ(f.happened, "late soon ");
}

TEST(MessageLoop, KeepsNonNestableTasksForTheOuterRun) {
    LoopFixture f;
    dulm::mainQueue()->async([&] {  // somebody else's code, which waits for something by running the loop
        // Has to wait for the outer run, while the nested one serves ordinary tasks: it was
        // started by a job of the main queue, not from inside a task of the loop.
        f.loop.task_runner()->PostNonNestableDelayedTask(f.Note("outer "), {});
        f.loop.PostTask(f.Note("nested "));
        f.RunUntilIdle();
        f.happened += "after ";
    });
    f.loop.PostDelayedTask([&] { f.loop.QuitWhenIdle(); }, 1s);
    f.loop.Run();
    EXPECT_EQ(f.happened, "after outer ");  // what the nested run noted was taken by RunUntilIdle
}

TEST(MessageLoop, RunsNothingInsideATask) {
    LoopFixture f;
    f.loop.PostTask([&] {
        f.loop.PostTask(f.Note("later "));
        f.loop.PostDelayedTask(f.Note("delayed "), 1ms);
        dulm::RunLoop::current().run(10ms);  // the platform's loop, turned by foreign code
        // The quit must come through the main queue. As a task of the loop it would wait for the
        // current task to end, which itself waits for this run.
        dulm::mainQueue()->async([&] { f.loop.QuitNow(); });
        f.loop.Run();  // and this one
        f.happened += "done ";
    });
    f.loop.PostDelayedTask([&] { f.loop.QuitWhenIdle(); }, 1s);
    f.loop.Run();
    EXPECT_EQ(f.happened, "done later delayed ");
}

TEST(MessageLoop, SurvivesATaskThatThrows) {
    LoopFixture f;
    dulm::setComplaintListener([](const std::string&) {});
    f.loop.PostTask([] { throw std::runtime_error("no"); });
    f.loop.PostTask(f.Note("next"));
    EXPECT_EQ(f.RunUntilIdle(), "next");
    dulm::setComplaintListener(nullptr);
}

TEST(MessageLoop, IsDrivenByTheApplicationOnceAttached) {
    LoopFixture f;
    f.loop.Attach();
    f.loop.PostTask(f.Note("a"));
    // Not being nestable doesn't hold it back: the attached loop counts as an outermost run,
    // though nobody calls Run.
    f.loop.task_runner()->PostNonNestableDelayedTask(f.Note("b"), 1s);
    f.world.run(2s);
    EXPECT_EQ(f.happened, "ab");
}

/// Does something when it dies.
struct Held {
    // Tasks hold this through a shared_ptr, so that copies of a closure share one object and the
    // call at its death comes once, with the last copy.
    explicit Held(Closure c) : at_death(std::move(c)) {}
    ~Held() { at_death(); }
    Closure at_death;
};

TEST(MessageLoop, ReleasesWhatItHasNotRun) {
    dulm::SimulatedWorld world;
    std::string died;
    std::shared_ptr<ThreadTaskRunner> runner;
    const auto holding = [&](
                             const char* name, Closure more = [] {}) {
        return [held = std::make_shared<Held>([&died, name, more] {
                    died += name;
                    more();
                })] { FAIL(); };
    };
    {
        struct : MessageLoop::DestructionObserver {
            void WillDestroyCurrentLoop() override { *died += "!"; }
            std::string* died;
        } observer;
        observer.died = &died;
        // Declared after its observer, so that it dies first and can still call it.
        MessageLoop loop;
        runner = loop.task_runner();
        runner->PostDelayedTask(holding("3"), 2s);
        runner->PostDelayedTask(holding("2"), 1s);
        runner->PostTask(holding("1", [&] { EXPECT_TRUE(runner->PostTask(holding("4"))); }));
        loop.AddDestructionObserver(&observer);
    }
    // Releasing 1 posts 4, which the dying loop still accepts. The delayed tasks go by due time, 2
    // before 3, then 4 goes, and the observer is told when all of them are gone.
    EXPECT_EQ(died, "1234!");
    EXPECT_FALSE(runner->PostTask(holding("5")));
    EXPECT_EQ(died, "1234!5");
    EXPECT_EQ(MessageLoop::ForCurrentThread(), nullptr);
    EXPECT_EQ(GetCurrentThreadTaskRunner(), nullptr);
}

TEST(MessageLoop, GivesUpTasksThatKeepPosting) {
    dulm::SimulatedWorld world;
    int accepted = 0, posts = 0;
    std::shared_ptr<ThreadTaskRunner> runner;
    // Each task posts the next one when it is released. A refused task dies too and so calls this
    // again; that is why the count reaches 151 whatever the loop accepts, the last call posting
    // nothing.
    const Closure post = [&] {
        if (++posts <= 150) accepted += runner->PostTask([held = std::make_shared<Held>(post)] {});
    };
    {
        MessageLoop loop;
        runner = loop.task_runner();
        post();
    }
    EXPECT_EQ(posts, 151);
    EXPECT_GE(accepted, 100);
    EXPECT_LT(accepted, 150);
}

TEST(Thread, RunsTasksPostedBeforeItsLoopWasThere) {
    for (uint64_t seed = 1; seed <= 50; ++seed) {
        dulm::SimulatedWorld world(seed);
        Thread thread("Worker");
        for (int start = 0; start < 2; ++start) {  // it can start again
            EXPECT_TRUE(thread.Start());
            std::string happened, name;
            // The new thread may not have reached its loop yet. The seeds repeat this race, and no
            // task may get lost in it.
            for (char c : std::string("abc")) thread.task_runner()->PostTask([&, c] { happened += c; });
            thread.task_runner()->PostTask([&] { name = GetThreadName(CurrentThreadId()); });
            EXPECT_FALSE(thread.task_runner()->RunsTasksOnCurrentThread());
            // Returns after the posted tasks have run, so the strings that they write by reference
            // can be read here and destroyed afterwards. A second call has to be harmless.
            thread.Stop();
            thread.Stop();
            EXPECT_EQ(happened, "abc") << seed;
            EXPECT_EQ(name, "Worker");
            EXPECT_FALSE(thread.task_runner()->PostTask([] {}));
        }
    }
}

TEST(Thread, PassesThroughItsStages) {
    struct Staged : Thread {
        explicit Staged(std::string& s) : Thread("Staged"), stages(s) {}
        // Stops here rather than in the base class, where the overrides and the reference would
        // already be gone while the thread might still use them.
        ~Staged() override { Stop(); }
        void Init() override { stages += "init "; }
        void Run(MessageLoop& loop) override {
            stages += loop.IsType(MessageLoop::kLoopIO) ? "io " : "other ";
            Thread::Run(loop);
        }
        void CleanUp() override { stages += "clean"; }
        std::string& stages;
    };
    dulm::SimulatedWorld world;
    std::string stages;
    // The temporary dies at the end of this statement, right after the start, and must pass
    // through all its stages even so.
    Staged(stages).StartWithSettings({MessageLoop::kLoopIO, {}});
    EXPECT_EQ(stages, "init io clean");
}

TEST(TaskRunner, RepliesWhereItWasAsked) {
    for (uint64_t seed = 1; seed <= 20; ++seed) {
        LoopFixture f(seed);
        Thread thread("Worker");
        thread.Start();
        const auto note = [&](const char* what) {
            f.happened += what + std::string(f.loop.task_runner()->RunsTasksOnCurrentThread() ? " here, " : " there, ");
        };
        // A shared_ptr calls its deleter even for a null pointer, so this one notes where the
        // task's captures die: on the asking thread, after the reply, and not on the worker.
        thread.task_runner()->PostTaskAndReply(
            [&, held = std::shared_ptr<void>(nullptr, [&](void*) { note("released"); })] { note("done"); },
            [&] {
                note("replied");
                f.loop.QuitWhenIdle();
            });
        f.loop.Run();
        EXPECT_EQ(f.happened, "done there, replied here, released here, ") << seed;
    }
}

TEST(PassedArgumentDeathTest, IsTakenOnce) {
    // A closure can be called repeatedly, but the unique_ptr inside can be handed out once.
    // EXPECT_DEATH makes the second call in a child process, which may die.
    const PassedArgument<int> argument(std::make_unique<int>(7));
    const Closure closure = [argument] { EXPECT_EQ(*argument.Take(), 7); };
    closure();
    EXPECT_DEATH(closure(), "is_valid_");
    EXPECT_STREQ(TrackedLocation().function_name, "Unknown");
    EXPECT_STREQ(TrackedLocation::Here().function_name, "TestBody");
}

TEST(Timer, PostsOncePerQuietTime) {
    LoopFixture f;
    struct Counting : TaskRunner {
        // Counts the posts of the timer under test; the timer that restarts it isn't given this
        // runner.
        explicit Counting(std::shared_ptr<TaskRunner> r) : runner(std::move(r)) {}
        bool PostDelayedTask(Closure task, Duration delay, TrackedLocation from) override {
            ++posts;
            return runner->PostDelayedTask(std::move(task), delay, from);
        }
        bool RunsTasksOnCurrentThread() const override { return true; }
        std::shared_ptr<TaskRunner> runner;
        int posts = 0;
    };
    const auto counting = std::make_shared<Counting>(f.loop.task_runner());
    OneShotTimer timer;
    timer.SetTaskRunner(counting);
    const TimeTicks began = TimeTicks::Now();
    Duration ran;
    RepeatingTimer restarts;
    int count = 0;
    restarts.Start(10ms, [&] {
        timer.Start(100ms, [&] { ran = TimeTicks::Now() - began; });
        // The 50th restart comes at 500 ms, so the 100 quiet milliseconds end at 600.
        if (++count == 50) restarts.Stop();
    });
    f.loop.PostDelayedTask([&] { f.loop.QuitNow(); }, 10s);
    f.loop.Run();
    EXPECT_EQ(ran, Duration(600ms));
    // One post per start would make 50. It is enough to post again for the rest of the wait
    // whenever the posted task comes too early: at worst for 110, 200, 290, 380, 470, 560 and 600
    // ms, which makes 7.
    EXPECT_LE(counting->posts, 7);
    EXPECT_FALSE(timer.IsRunning());
}

TEST(Timer, CanStopRestartAndDieInItsTask) {
    LoopFixture f;
    auto dying = std::make_unique<OneShotTimer>();
    dying->Start(1ms, [&] {
        f.happened += "d";
        dying.reset();
    });
    OneShotTimer again, sooner, stopped;
    again.Start(1s, [&] {
        f.happened += "a";
        again.Start(1s, f.Note("A"));
    });
    sooner.Start(1h, f.Note("late"));
    // Replaces the start above, so "late" must not appear although the run lasts longer than its
    // hour.
    sooner.Start(10ms, f.Note("s"));
    stopped.Start(5ms, f.Note("never"));
    stopped.Stop();
    RepeatingTimer repeating;
    int left = 3;
    repeating.Start(300ms, [&] {
        f.happened += "r";
        if (--left == 0) repeating.Stop();
    });
    f.loop.PostDelayedTask([&] { f.loop.QuitNow(); }, 2h);
    f.loop.Run();
    EXPECT_EQ(f.happened, "dsrrraA");
}

TEST(Timer, StopsWhenItsLoopIsGone) {
    dulm::SimulatedWorld world;
    OneShotTimer timer;
    {
        MessageLoop loop;
        timer.Start(1s, [] { FAIL(); });
        EXPECT_TRUE(timer.IsRunning());
    }
    // The loop released the posted task without running it, and the timer has to notice that it
    // waits for nothing.
    EXPECT_FALSE(timer.IsRunning());
}

TEST(DescriptorWatch, TellsOfEachEventOnce) {
    dulm::RealWorld world;
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    MessageLoop loop(MessageLoop::kLoopIO);
    struct Reader : DescriptorWatch::Watcher {
        explicit Reader(MessageLoop& l) : loop(l) {}
        void OnReadable(int descriptor) override {
            char c;
            // Takes one byte per call, so two bytes in the pipe need two calls from the persistent
            // watch.
            if (read(descriptor, &c, 1) == 1) text += c;
            if (text.size() == 3) loop.QuitNow();
        }
        void OnWritable(int descriptor) override { EXPECT_EQ(write(descriptor, "x", 1), 1); }
        MessageLoop& loop;
        std::string text;
    } reader(loop);

    DescriptorWatch reading, writing;
    EXPECT_TRUE(loop.WatchDescriptor(ends[0], true, DescriptorWatch::kRead, reading, &reader));
    EXPECT_FALSE(loop.WatchDescriptor(ends[1], true, DescriptorWatch::kRead, reading, &reader));
    EXPECT_TRUE(loop.WatchDescriptor(ends[1], false, DescriptorWatch::kWrite, writing, &reader));  // once
    // Already in the pipe when the run starts, so the x from OnWritable is the third byte and ends
    // the run.
    EXPECT_EQ(write(ends[1], "ab", 2), 2);
    loop.Run();
    EXPECT_EQ(reader.text, "abx");

    reading.StopWatching();
    // Nobody reads this byte any more; the 20 ms give a call that shouldn't come the time to show.
    EXPECT_EQ(write(ends[1], "c", 1), 1);
    loop.PostDelayedTask([&] { loop.QuitNow(); }, 20ms);
    loop.Run();
    EXPECT_EQ(reader.text, "abx");
    for (int end : ends) close(end);

    world.expectComplaint("can't be watched");
    EXPECT_FALSE(loop.WatchDescriptor(ends[0], true, DescriptorWatch::kRead, reading, &reader));
    EXPECT_EQ(errno, EBADF);
}

TEST(DescriptorWatch, TellsWritableBeforeReadable) {
    dulm::RealWorld world;
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    ASSERT_EQ(write(ends[1], "a", 1), 1);
    MessageLoop loop(MessageLoop::kLoopIO);
    struct : DescriptorWatch::Watcher {
        void OnReadable(int) override { told += 'r'; }
        void OnWritable(int) override { told += 'w'; }
        std::string told;
    } watcher;
    {
        // Has its own scope so that the watch ends before the descriptors are closed.
        DescriptorWatch watch;
        EXPECT_TRUE(loop.WatchDescriptor(ends[0], false, DescriptorWatch::kRead | DescriptorWatch::kWrite, watch, &watcher));
        EXPECT_TRUE(world.runUntil([&] { return watcher.told.size() == 2; }));
    }
    // The socket was writable and readable from the start, so the order is the loop's choice. A
    // watch that repeated its first kind would give "ww".
    EXPECT_EQ(watcher.told, "wr");
    for (int end : ends) close(end);
}

}  // namespace net
