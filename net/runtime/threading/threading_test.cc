/*
 * Tests threads, wait events, worker pools, observer lists, weak pointers and the command line,
 * most of them inside a simulated world. A typical test launches threads or posts tasks, lets them
 * go on with world.run or a message loop, and then checks what they left in local variables.
 * Threads and tasks write to those locals, so they are read only after a run, a Join or the end of
 * a loop. Some tests repeat with a range of seeds for the world.
 */
#include <gtest/gtest.h>

#include <thread>

#include "net/runtime/command_line.h"
#include "net/runtime/threading/thread.h"
#include "net/runtime/threading/thread_safe_observer_list.h"
#include "net/runtime/threading/worker_pool.h"
#include "net/runtime/weak_ptr.h"
#include "platform/dispatch/testing/world.h"

namespace net {

using namespace std::chrono_literals;

// Until its first thread, a program counts references without atomics, and the thread checker isn't shown when that ends: so
// it ends here.
static const bool hasHadThreads = (std::thread([] {}).join(), true);

TEST(SignalEvent, LetsOneThreadGoForEachSignal) {
    for (uint64_t seed = 1; seed <= 50; ++seed) {
        dulm::SimulatedWorld world(seed);
        SignalEvent event(SignalEvent::kAutomatic);
        std::atomic<int> gone = 0;
        for (int i = 0; i < 3; ++i) {
            LaunchThread("waits", NewThreadId(), [&] {
                event.Wait();
                ++gone;
            });
        }
        world.run(1s);
        event.Signal();
        // Two signals in a row have to free two waiting threads. Were they merged into one, gone
        // would be 1 here.
        event.Signal();  // before the first has woken
        world.run(1s);
        EXPECT_EQ(gone, 2) << seed;
        event.Signal();
        world.run(1s);
        EXPECT_EQ(gone, 3) << seed;
    }
}

TEST(SignalEvent, StaysSignalledAsItWasMade) {
    dulm::SimulatedWorld world;
    SignalEvent automatic(SignalEvent::kAutomatic), manual(SignalEvent::kManual);
    EXPECT_FALSE(automatic.TimedWait({}));
    EXPECT_FALSE(automatic.TimedWait(10ms));
    // With nobody waiting, two signals count as one: the first wait uses it up and the second
    // finds nothing.
    automatic.Signal(), automatic.Signal();
    EXPECT_TRUE(automatic.TimedWait({}));
    EXPECT_FALSE(automatic.TimedWait({}));
    manual.Signal();
    // A manual event isn't used up by a wait, so both succeed, even with a timeout that is already
    // over.
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(manual.TimedWait(-1s));
}

TEST(SimpleThread, HasItsNumberInItsName) {
    struct Worker : SimpleThread {
        Worker() : SimpleThread("Worker") {}
        // Runs on the new thread, so the name it looks up is the worker's own.
        void Run() override { seen = GetThreadName(CurrentThreadId()); }
        std::string seen;
    };
    dulm::SimulatedWorld world;
    Worker worker;
    worker.Start();
    // The worker writes `seen` on its own thread; only after Join may it be read here.
    worker.Join();
    EXPECT_EQ(worker.seen, "Worker/" + std::to_string(worker.thread_id()));
    EXPECT_EQ(GetThreadName(worker.thread_id() + 1), "");
}

TEST(Thread, EndsWithItsProcess) {
    struct Worker : Thread {
        Worker() : Thread("Works") {}
        // Run uses `text`, a member of this class, so the thread has to be over before the members
        // go. Stopping in a base destructor would be too late.
        ~Worker() override { Stop(); }
        void Run(MessageLoop& loop) override {
            // Writes to the worker's string as Run is left, so the string must live until the
            // thread has unwound.
            struct Used {
                std::string& text;
                ~Used() { text += "until the end"; }
            } used{*text};
            loop.Run();
        }
        const std::unique_ptr<std::string> text = std::make_unique<std::string>();
    };
    for (uint64_t seed = 1; seed <= 30; ++seed) {
        dulm::SimulatedWorld world(seed);
        auto other = dulm::Process::launch(world.engine, "other", [] {
            Worker worker;
            worker.Start();
            MessageLoop().Run();  // until the process ends
        });
        // Odd seeds give the process a second to settle into its loops; even ones end it after a
        // run of no length. Nothing is checked but that the end comes without a crash or a hang.
        world.run(seed % 2 ? 1s : 0s);
        other.reset();
    }
}

// A pool whose threads are launched through a hook that records names and can refuse. The hook and
// the tasks use the fixture through `this`, so it must stay where it is while the pool is at work.
struct PoolFixture {
    explicit PoolFixture(uint64_t seed = 1) : world(seed) {}
    dulm::SimulatedWorld world;
    std::vector<std::string> threads;  // started
    bool refuses = false;
    std::shared_ptr<OnDemandThreadPool> pool =
        std::make_shared<OnDemandThreadPool>("Pool", 600s, [this](const std::string& name, uint32_t id, Closure main) {
            // Refuses before the name is recorded, so `threads` leaves out refused attempts.
            if (refuses) return false;
            threads.push_back(name);
            return LaunchThread(name, id, std::move(main));
        });
    std::atomic<int> done = 0;
    void Post(int count) {  // each takes a moment, or one thread could do them all
        const auto task = [this] {
            // Nobody signals this semaphore, so the wait just lasts its millisecond.
            dulm::Semaphore().wait(1ms);
            ++done;
        };
        for (int i = 0; i < count; ++i) pool->AddTask(task, TrackedLocation::Here());
    }
};

TEST(WorkerPool, StartsThreadsAsNeeded) {
    PoolFixture f;
    f.Post(3);
    // Threads are launched within AddTask, so the count is known before the world runs. With none
    // idle, the first, second and third task each start one.
    EXPECT_EQ(f.threads.size(), 3u);
    f.world.run(1s);
    f.Post(1);  // by one that is idle
    f.world.run(1s);
    EXPECT_EQ(f.done, 4);
    EXPECT_EQ(f.threads.size(), 3u);
    // One second more than the idle time of 600s, so the next task needs a fourth thread.
    f.world.run(601s);  // all have ended
    f.Post(1);
    f.world.run(1s);
    EXPECT_EQ(f.done, 5);
    EXPECT_EQ(f.threads.size(), 4u);
    f.pool->Terminate();
    f.Post(1);
    f.world.run(1s);
    EXPECT_EQ(f.done, 5);
}

TEST(WorkerPool, KeepsTasksWhileNoThreadCanStart) {
    PoolFixture f;
    f.refuses = true;
    // Both launches are refused, but the tasks stay in the queue until a later retry finds
    // `refuses` false.
    f.Post(2);
    f.world.run(1s);
    EXPECT_EQ(f.done, 0);
    f.refuses = false;
    f.world.run(10s);
    EXPECT_EQ(f.done, 2);
}

TEST(WorkerPool, IsSharedByTheProcess) {
    dulm::SimulatedWorld world;
    MessageLoop loop;
    EXPECT_FALSE(IsWorkerPoolThread());
    const TimeTicks before = TimeTicks::Now();
    WorkerPoolTaskRunnerFor(true)->PostDelayedTask(
        [&, main = loop.task_runner()] {
            EXPECT_TRUE(IsWorkerPoolThread());
            EXPECT_TRUE(GetThreadName(CurrentThreadId()).starts_with("WorkerPool/"));
            // Posted back so that QuitNow is called on the loop's own thread, not on the worker.
            main->PostTask([&] { loop.QuitNow(); });
        },
        5s);  // delays don't count
    loop.Run();
    EXPECT_EQ(TimeTicks::Now(), before);
    bool replied = false;
    // The second Run ends only when the reply quits the loop, so a lost reply would show as a
    // hang.
    PostTaskToWorkerPoolAndReply([] {}, [&] { replied = true, loop.QuitNow(); }, false);
    loop.Run();
    EXPECT_TRUE(replied);
}

// With a copy left on the worker, a task and its reply could die there instead of where they came from.
TEST(WorkerPool, KeepsNoCopyOfATask) {
    long holders = 0;
    dulm::SimulatedWorld world;
    // The count is read while the task runs: 1 means that the running closure is the sole owner, 2
    // that a copy is still about.
    PostTaskToWorkerPool([&, held = std::make_shared<int>()] { holders = held.use_count(); }, false);
    world.run(1s);
    EXPECT_EQ(holders, 1);
}

/// A single instance that is older than all that the stack keeps in the process, and so outlives it.
struct OldestInstance : dulm::NSObject {
    Closure at_its_end;
    ~OldestInstance() override { at_its_end(); }
};

TEST(WorkerPool, RefusesWhatComesAfterItsEnd) {
    dulm::SimulatedWorld world;
    // This first use creates the instance, before the first post creates the pool. Its check
    // therefore runs after the pool has gone, when a post must be refused without reaching for it.
    dulm::shared<OldestInstance>().at_its_end = [] { EXPECT_FALSE(PostTaskToWorkerPool([] {}, false)); };
    EXPECT_TRUE(PostTaskToWorkerPool([] {}, false));
    world.run(1s);
}

TEST(TaskRunner, KnowsItsThreadToTheEndOfTheProcess) {
    dulm::SimulatedWorld world;
    OldestInstance& oldest = dulm::shared<OldestInstance>();
    Thread thread("Network");
    thread.Start();
    // The closure keeps the runner beyond the life of `thread`, which is destroyed before the
    // world. Asked that late, the runner still has to answer.
    oldest.at_its_end = [runner = thread.task_runner()] { EXPECT_FALSE(runner->RunsTasksOnCurrentThread()); };
}

// Records a change first and runs `then` after it, so what it saw is kept even when `then` removes
// it or destroys the list.
struct Observer {
    explicit Observer(Closure c = {}) : then(std::move(c)) {}
    void OnChange(int change) {
        seen.push_back(change);
        if (then) then();
    }
    Closure then;
    std::vector<int> seen;
};
using Seen = std::vector<int>;

TEST(ObserverList, CanChangeWhileItTells) {
    // `late` joins while change 1 is being told. With kAll it still hears 1 in that round; with
    // kExistingOnly it first hears 2.
    for (auto [notify, seen_by_late] :
         {std::pair(ObserverList<Observer>::kAll, Seen{1, 2}), std::pair(ObserverList<Observer>::kExistingOnly, Seen{2})}) {
        ObserverList<Observer> list(notify);
        Observer late, last;
        Observer leaving([&] {
            list.RemoveObserver(&leaving);
            list.AddObserver(&late);
            // Adding twice must leave one entry, or `late` would see each change twice.
            list.AddObserver(&late);
        });
        list.AddObserver(&leaving);
        list.AddObserver(&last);
        for (int change : {1, 2}) list.ForEach([&](Observer& one) { one.OnChange(change); });
        EXPECT_EQ(leaving.seen, Seen{1});
        EXPECT_EQ(last.seen, (Seen{1, 2}));
        EXPECT_EQ(late.seen, seen_by_late);
    }
}

TEST(ObserverList, CanDieWhileItTells) {
    auto list = std::make_unique<ObserverList<Observer>>();
    // The list goes while its own ForEach is running, which then has to stop without touching it:
    // `second` hears nothing.
    Observer first([&] { list.reset(); }), second;
    list->AddObserver(&first);
    list->AddObserver(&second);
    list->ForEach([](Observer& one) { one.OnChange(1); });
    EXPECT_EQ(second.seen, Seen());
}

TEST(ThreadSafeObserverList, TellsEachObserverOnItsThread) {
    for (uint64_t seed = 1; seed <= 30; ++seed) {
        dulm::SimulatedWorld world(seed);
        const auto list = std::make_shared<ThreadSafeObserverList<Observer>>();
        Observer nobody;
        list->AddObserver(&nobody);  // without a message loop

        MessageLoop loop;
        loop.Attach();
        Thread thread("Observes");
        thread.Start();
        uint32_t told_on = 0;
        Observer here, there([&] { told_on = CurrentThreadId(); });
        list->AddObserver(&here);
        // Added from the other thread, since an observer is told on the thread where it was added.
        thread.task_runner()->PostTask([&] { list->AddObserver(&there); });
        world.run(1s);
        list->NotifyObservers(&Observer::OnChange, 1);
        EXPECT_EQ(here.seen, Seen());  // later
        // An observer can be removed only from the thread that added it, so `there` still hears
        // the change.
        list->RemoveObserver(&there);  // not this thread's
        world.run(1s);
        EXPECT_EQ(here.seen, Seen{1}) << seed;
        EXPECT_EQ(there.seen, Seen{1}) << seed;
        EXPECT_EQ(nobody.seen, Seen());
        EXPECT_EQ(GetThreadName(told_on), "Observes");
        // `there` and `told_on` are declared after `thread` and so are destroyed before it.
        // Stopping here keeps the thread from using them later.
        thread.Stop();
    }
}

TEST(ThreadSafeObserverList, DoesNotTellALaterObserverOldNews) {
    dulm::SimulatedWorld world;
    MessageLoop loop;
    loop.Attach();
    const auto list = std::make_shared<ThreadSafeObserverList<Observer>>();
    Observer before, after;
    list->AddObserver(&before);
    list->NotifyObservers(&Observer::OnChange, 1);
    // Change 1 is on its way but not yet delivered: `before` must not hear it any more, and
    // `after`, which joins later, must not get it instead.
    list->RemoveObserver(&before);
    list->AddObserver(&after);
    list->NotifyObservers(&Observer::OnChange, 2);
    world.run(1s);
    EXPECT_EQ(before.seen, Seen());
    EXPECT_EQ(after.seen, Seen{2});
}

TEST(WeakPtr, IsNullOnceItsTargetSaysSo) {
    int target = 0;
    WeakPtrMaker<int> maker(&target);
    const auto before = maker.GetWeakPtr();
    const auto add = before.Bind([&](int count) { target += count; });
    auto copy = add;
    copy(1);
    maker.InvalidateWeakPtrs();
    // Does nothing, as copies of a bound call lose their target together. Otherwise `target` would
    // be 2.
    copy(1);
    EXPECT_EQ(target, 1);
    EXPECT_EQ(before.get(), nullptr);
    // Invalidation affects the pointers handed out so far; the maker gives out good ones again.
    EXPECT_EQ(maker.GetWeakPtr().get(), &target);
}

TEST(CommandLine, IsReadOnce) {
    dulm::SimulatedWorld world;
    EXPECT_FALSE(ProcessCommandLine::IsInitialized());
    // Spaces around the program are cut, a value begins after the first "=", so "a=b" stays whole,
    // and "rest" ends the switches, so "--not" isn't one.
    EXPECT_TRUE(ProcessCommandLine::Init({" program ", "--trace-to-console=a=b", "--quiet", "--name=\xC3\xA9", "rest", "--not"}));
    EXPECT_FALSE(ProcessCommandLine::Init({}));
    const ProcessCommandLine& line = *ProcessCommandLine::Current();
    EXPECT_EQ(line.Program(), "program");
    EXPECT_EQ(line.SwitchValue("trace-to-console"), "a=b");
    EXPECT_TRUE(line.HasSwitchNamed("quiet"));
    EXPECT_EQ(line.SwitchValue("quiet"), "");
    // The value has bytes outside ASCII, so this getter gives an empty one.
    EXPECT_EQ(line.SwitchValueIfAscii("name"), "");
    EXPECT_FALSE(line.HasSwitchNamed("not"));
}

}  // namespace net
