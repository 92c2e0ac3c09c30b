/*
 * Tests tracing from the filter text up to whole traces, with pauses and timers running in
 * simulated time, which is why exact durations can be expected. Tests that need a process build a
 * TracingWorld first: it empties the kept lines, listens to the developers' log and sets the
 * command line, whose switches decide what is traced or counted. Where a test uses the log, it
 * asks for it only after that. The tests of settings, events and the ring buffer work on the
 * objects directly.
 */
#include <gtest/gtest.h>

#include "net/runtime/command_line.h"
#include "net/runtime/synthetic_delay.h"
#include "net/runtime/threading/sequenced_worker_pool.h"
#include "net/runtime/threading/thread.h"
#include "net/runtime/threading/thread_names.h"
#include "net/runtime/tracing/trace_log.h"
#include "net/runtime/tracing/traced_value.h"
#include "platform/dispatch/testing/world.h"

namespace net {

using namespace std::chrono_literals;

static std::vector<std::string>& Lines() {
    static std::vector<std::string> lines;
    return lines;
}

// Nobody can signal the temporary event, so the wait ends only when its time is up.
static void Pause(Duration duration) { SignalEvent(SignalEvent::kManual).TimedWait(duration); }

/// A process whose developers' lines are kept.
struct TracingWorld : dulm::SimulatedWorld {
    explicit TracingWorld(std::vector<std::string> switches = {}) {
        Lines().clear();
        SetLogListener([](const std::string& text) { Lines().push_back(text); });
        switches.insert(switches.begin(), "program");
        ProcessCommandLine::Init(switches);
    }
    ~TracingWorld() { SetLogListener(nullptr); }

    static size_t LinesWith(std::string_view part) {
        return size_t(std::count_if(Lines().begin(), Lines().end(), [&](const std::string& line) { return line.find(part) != line.npos; }));
    }
};

TEST(Tracing, ShowsTasksOnTheConsole) {
    TracingWorld world({"--trace-to-console=toplevel,disabled-by-default-toplevel.flow"});
    Thread thread("Worker");
    thread.Start();
    thread.task_runner()->PostDelayedTask([] { Pause(20ms); }, 1s);
    world.run(2s);
    thread.Stop();

    EXPECT_EQ(world.LinesWith("Start trace-to-console with CategoryFilter 'toplevel,disabled-by-default-toplevel.flow,-ipc,-task'."), 1u);
    EXPECT_GE(world.LinesWith("MessageLoop::PostTask[disabled-by-default-toplevel.flow]"), 2u);
    EXPECT_GE(world.LinesWith("MessageLoop::RunTask[toplevel], {src_file:\""), 2u);
    // The pause alone makes the task 20 ms long; simulated time adds nothing to it.
    EXPECT_EQ(world.LinesWith(" (20.000 ms)\x1b[0;m"), 1u);
    EXPECT_GE(world.LinesWith("Worker: \x1b[0;3"), 2u);
}

// ThreadTally::Get answers for the thread that calls it, so a task has to ask. The task uses this
// function's locals by reference, which holds because Wait returns only after the signal. Tasks
// posted earlier have run by then, too.
static const ThreadTally* TallyOf(Thread& thread) {
    const ThreadTally* tally = nullptr;
    SignalEvent done(SignalEvent::kManual);
    thread.task_runner()->PostTask([&] {
        tally = ThreadTally::Get();
        done.Signal();
    });
    done.Wait();
    return tally;
}

TEST(Tracing, CountsTasksByWhereTheyWerePosted) {
    TracingWorld world({"--profiler-timing"});
    SetCurrentThreadName("Main");
    Thread thread("Worker");
    thread.Start();
    // The three are posted at one simulated moment and run one after another, so they wait 0, 10
    // and 20 ms: the longest wait is 20 ms, and they run for 3 x 10 ms in all.
    for (int i = 0; i < 3; ++i) thread.task_runner()->PostTask([] { Pause(10ms); });
    const ThreadTally* const worker = TallyOf(thread);
    thread.Stop();

    // googletest makes the test's body a method called TestBody. The task that TallyOf posts is
    // born in another function and so leaves the count at three.
    const BirthRecord* const birth = ThreadTally::Get()->FindBirth("TestBody");
    ASSERT_TRUE(birth && worker);
    EXPECT_EQ(birth->count, 3);
    EXPECT_EQ(birth->thread->thread_name, "Main");
    EXPECT_EQ(worker->thread_name, "Worker");
    const DeathTally* const deaths = worker->FindDeaths(birth);
    ASSERT_TRUE(deaths);
    EXPECT_EQ(deaths->count, 3);
    EXPECT_EQ(deaths->run_sum, Duration(30ms));
    EXPECT_EQ(deaths->queue_maximum, Duration(20ms));
}

TEST(Tracing, CountsNothingUnlessAsked) {
    TracingWorld world;
    EXPECT_EQ(ThreadTally::Get(), nullptr);
    EXPECT_EQ(ThreadTally::TallyABirthIfActive(TrackedLocation::Here()).birth, nullptr);
}

// Between its start and stop the outer watch sees 12 ms, of which the 7 ms of the inner one are
// taken off.
TEST(Tracing, ChargesNestedRunsToThemselves) {
    TracingWorld world({"--profiler-timing"});
    RunStopwatch outer;
    Pause(5ms);
    {
        RunStopwatch inner;
        Pause(7ms);
        inner.Stop();
        EXPECT_EQ(inner.RunDuration(), Duration(7ms));
    }
    outer.Stop();
    EXPECT_EQ(outer.RunDuration(), Duration(5ms));
}

TEST(TraceSettings, ChoosesCategories) {
    const struct {
        const char* filter;
        const char* group;
        bool is_enabled;
    } cases[] = {
        {"-ipc,-task", "toplevel", true},
        {"-ipc,-task", "ipc", false},
        {"-ipc,-task", "ipc,toplevel", true},
        {"-ipc,-task", "ipc,task", false},
        {"-ipc,-task", "disabled-by-default-toplevel.flow", false},
        {"disabled-by-default-memory-infra", "disabled-by-default-memory-infra", true},
        {"disabled-by-default-memory-infra", "toplevel", true},
        {"disabled-by-default-memory-infra", "disabled-by-default-toplevel.flow", false},
        {"*", "disabled-by-default-x", false},
        {"net", "net,disabled-by-default-x", true},
        {"net", "toplevel", false},
        {"net,-net", "net", true},  // what is left out counts only while nothing is chosen
        {"", "", false},
    };
    // FromFilterAndMode drops the default exclusions, so each filter stands for itself.
    // "ipc,toplevel" is on under "-ipc,-task" because one category of the group is left,
    // "ipc,task" is off because none is, and an empty group has none to begin with.
    for (const auto& c : cases)
        EXPECT_EQ(TraceSettings::FromFilterAndMode(c.filter, TraceRecordMode::kToConsole).IsCategoryGroupEnabled(c.group), c.is_enabled)
            << c.filter << " | " << c.group;
    EXPECT_FALSE(TraceSettings().IsCategoryGroupEnabled("net.Debug"));

    TraceSettings settings;
    // Only the first delay has a name, a semicolon and something behind it; the other three are
    // dropped. The blank before enable-sampling is trimmed, and the unknown word changes nothing.
    settings.InitFromStrings("DELAY(a;0.016;oneshot),DELAY(x),DELAY(;1),DELAY(x;)", "record-continuously, enable-sampling,enable-foo");
    EXPECT_EQ(settings.synthetic_delays(), std::vector<std::string>{"a;0.016;oneshot"});
    EXPECT_EQ(settings.record_mode(), TraceRecordMode::kContinuously);
    EXPECT_TRUE(settings.enables_sampling());
}

TEST(TraceEvent, WritesItsArgumentsAsJSON) {
    const TraceCategory category{"net"};
    const auto text = [&](TraceArgument::Content value) {
        TraceEvent event;
        // Three arguments go in, but the expected texts end after the second: an event shows no
        // more than two.
        const TraceArgument arguments[] = {{"a", std::move(value)}, {"b", true}, {"c", false}};
        event.Fill(1, {}, TraceEvent::kBegin, category, "Name", 0, arguments, 0);
        std::string line;
        event.AppendConsoleText(line);
        return line;
    };
    DictValue values;
    values.SetAtPath("k.type", "scalar");
    EXPECT_EQ(text(1.0), "Name[net], {a:1.0, b:true}");
    EXPECT_EQ(text(-0.5), "Name[net], {a:-0.5, b:true}");
    // JSON has neither NaN nor pointers, so both are written as texts in quotes.
    EXPECT_EQ(text(std::nan("")), "Name[net], {a:\"NaN\", b:true}");
    EXPECT_EQ(text((const void*)(255)), "Name[net], {a:\"0xff\", b:true}");
    EXPECT_EQ(text("say \"no\""), "Name[net], {a:\"say \\\"no\\\"\", b:true}");
    EXPECT_EQ(text(std::make_shared<TracedValue>(values)), "Name[net], {a:{\"k\":{\"type\":\"scalar\"}}, b:true}");
}

TEST(TraceEvent, KeepsCopiesOfWhatDoesntLast) {
    const TraceCategory category{"net"};
    TraceEvent event;
    {
        std::string name = "ab", key = "k", value = "xyz";
        const TraceArgument arguments[] = {{key.c_str(), value.c_str()}};
        event.Fill(1, {}, TraceEvent::kBegin, category, name.c_str(), 0, arguments, TraceEvent::kCopyStrings);
        // Overwrites the strings the event was filled from, and the brace then destroys them; an
        // event that had kept only the pointers would be found out below.
        name = key = value = "-";
    }
    const TraceEvent copy = event;
    event = TraceEvent();
    std::string line;
    copy.AppendConsoleText(line);
    EXPECT_EQ(line, "ab[net], {k:\"xyz\"}");
}

// With two places, the third request has to use one anew. The start value 9 is no valid index
// here, so it shows whether GetChunk set one.
TEST(TraceBuffer, UsesTheOldestChunkOfTheRingAnew) {
    const TraceCategory category{"net"};
    TraceBufferRingBuffer ring(2);
    size_t first = 9, second = 9, third = 9;
    auto chunk = ring.GetChunk(first);
    TraceEventHandle handle;
    chunk->NextEvent(handle, first, 1).Fill(1, {}, TraceEvent::kBegin, category, "Old", 0, {}, 0);
    EXPECT_FALSE(ring.EventByHandle(handle));  // while somebody writes there
    ring.ReturnChunk(first, std::move(chunk));
    EXPECT_TRUE(ring.EventByHandle(handle));
    // This chunk stays lent out until the end. That is why the clones below hold just one chunk,
    // and why the next request can only get the first place.
    auto other = ring.GetChunk(second);
    EXPECT_EQ(second, 1u);
    const auto clones = ring.CloneForIteration();
    const auto clone = clones->NextChunk();
    ASSERT_TRUE(clone);
    EXPECT_STREQ(clone->EventAt(0)->name(), "Old");
    EXPECT_FALSE(clones->NextChunk());
    auto recycled = ring.GetChunk(third);
    EXPECT_EQ(third, first);
    ring.ReturnChunk(third, std::move(recycled));
    // The place is the same but its use is a new one, so the old event's handle must not find what
    // lies there now.
    EXPECT_FALSE(ring.EventByHandle(handle));
}

TEST(TraceLog, EndsByItselfWhenTheFirstEventsFillIt) {
    struct Observer : EnabledStateObserver {
        void OnTraceLogEnabled() override { ++enabled; }
        void OnTraceLogDisabled() override { ++disabled; }
        int enabled = 0, disabled = 0;
    } observer;
    // Without a message loop the events go into the chunk that threads share, with one into a
    // chunk of the thread's own; both ways have to fill the buffer and end the trace.
    for (const bool with_loop : {false, true}) {
        TracingWorld world;
        observer = {};
        TraceLog& log = TraceLog::GetInstance();
        log.AddEnabledObserver(&observer);
        log.Enable(TraceSettings(), TraceLog::kRecording);
        const TraceCategory& category = log.GetCategoryEnabledFlag("net");
        const auto loop = with_loop ? std::make_unique<MessageLoop>() : nullptr;
        int events = 0;
        // The end of the trace clears the category's flag. The limit lies above the 4000 x 64 =
        // 256000 events expected, so the loop ends even if the trace does not.
        while (category.IsTraced() && events < 300000) {
            ScopedTrace trace(category, "Event");
            ++events;
        }
        EXPECT_EQ(log.mode(), TraceLog::kDisabled);
        EXPECT_NEAR(events, 4000 * 64, 64);
        EXPECT_EQ(observer.enabled, 1);
        EXPECT_EQ(observer.disabled, 1);
        log.RemoveEnabledObserver(&observer);
    }
}

TEST(TraceLog, BeginsANewTraceWhileScopesOfTheOldOneAreOpen) {
    TracingWorld world;
    MessageLoop loop;
    TraceLog& log = TraceLog::GetInstance();
    log.Enable(TraceSettings(), TraceLog::kRecording);
    const TraceCategory& category = log.GetCategoryEnabledFlag("net");
    // Closes only at the end of the test, when its handle still refers to the first trace but the
    // second is recording; that must not disturb the new events.
    ScopedTrace outlives_it(category, "Old");
    while (log.mode() == TraceLog::kRecording) ScopedTrace(category, "Event");
    log.Enable(TraceSettings(), TraceLog::kRecording);
    const auto fresh = log.AddTraceEvent(TraceEvent::kComplete, category, "New", 0, CurrentThreadId(), TimeTicks::Now());
    EXPECT_NE(fresh.chunk_sequence, 0u);
    EXPECT_EQ(log.mode(), TraceLog::kRecording);
}

TEST(TraceLog, EndsWhileItsSamplingThreadWrites) {
    TracingWorld world;
    TraceLog& log = TraceLog::GetInstance();
    const SamplingState state{"net", "Busy"};
    log.sampling_state(1) = &state;
    TraceSettings settings;
    settings.InitFromStrings("", "enable-sampling");
    for (int round = 0; round < 2; ++round) {
        log.Enable(settings, TraceLog::kRecording);
        const TraceCategory& category = log.GetCategoryEnabledFlag("net");
        // 3998 x 64 = 255872 events leave two of the 4000 chunks free, so the trace is still on
        // afterwards. The sampling thread's own events then fill the rest within the 200 ms.
        for (int event = 0; event < 3998 * 64; ++event) ScopedTrace(category, "Event");
        EXPECT_EQ(log.mode(), TraceLog::kRecording);
        world.run(200ms);
        EXPECT_EQ(log.mode(), TraceLog::kDisabled);
    }
}

TEST(TraceLog, SharesOneCategoryAfterAHundred) {
    TracingWorld world;
    TraceLog& log = TraceLog::GetInstance();
    const TraceCategory* last = nullptr;
    // Each name is a temporary that is gone after the call, yet group0 is still found by its text
    // below, after twenty more groups than there is room for.
    for (int i = 0; i < 120; ++i) last = &log.GetCategoryEnabledFlag("group" + std::to_string(i));
    EXPECT_EQ(last->name, "tracing categories exhausted; must increase MAX_CATEGORY_GROUPS");
    EXPECT_EQ(log.GetCategoryEnabledFlag("group0").name, "group0");
}

TEST(TraceLog, SetsSyntheticDelays) {
    TracingWorld world;
    TraceLog::GetInstance().Enable(TraceSettings::FromFilterAndMode("DELAY(slow;0.016;oneshot)", TraceRecordMode::kUntilFull),
                                   TraceLog::kRecording);
    EXPECT_EQ(SyntheticDelayLookup("slow").settings().target_duration, Duration(16ms));
    EXPECT_EQ(SyntheticDelayLookup("slow").settings().mode, SyntheticDelay::kOneShot);
}

TEST(MemoryDumps, AreAskedForFourTimesASecondWhileMemoryIsTraced) {
    struct Delegate : MemoryDumpManager::DumpDelegate {
        void HandleDumpRequest(uint64_t, MemoryDumpManager::DumpType type, MemoryDumpManager::DumpCallback) override {
            types.push_back(int(type));
        }
        bool IsCoordinator() const override { return true; }
        std::vector<int> types;
    } delegate;
    TracingWorld world;
    MessageLoop loop;
    loop.Attach();
    auto& manager = MemoryDumpManager::GetInstance();
    manager.SetDelegate(&delegate);
    TraceLog& log = TraceLog::GetInstance();
    log.AddEnabledObserver(&manager);
    // No trace is on yet, so this request must not reach the delegate.
    manager.RequestGlobalDump(MemoryDumpManager::DumpType::kPeriodic);
    EXPECT_TRUE(delegate.types.empty());
    log.Enable(TraceSettings::FromFilterAndMode("disabled-by-default-memory-infra", TraceRecordMode::kUntilFull), TraceLog::kRecording);
    world.run(2300ms);
    // 2300 ms hold nine periods of 250 ms, the last ending at 2250. The first and the ninth
    // request are of type 3, with seven of type 2 between them.
    EXPECT_EQ(delegate.types, (std::vector<int>{3, 2, 2, 2, 2, 2, 2, 2, 3}));

    ProcessDump dump;
    // The delegate only notes the types and writes no dump, so the providers are asked here
    // directly. The name looked up below ends with a slash and an entry's name, as
    // TraceEventMemoryOverhead::WriteInto puts them together.
    for (const auto& known : manager.EnabledProviders()) EXPECT_TRUE(known.provider->WriteMemoryDump(dump));
    const AllocatorDump* const of_log = dump.Find("tracing/main_trace_log/TraceLog");
    ASSERT_TRUE(of_log);
    EXPECT_TRUE(of_log->attributes().FindAtPath("size.value"));
}

}  // namespace net
