// Real crashes, each in a child process.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <malloc.h>
#include <sys/auxv.h>
#include <sys/ptrace.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <filesystem>
#include <thread>

#include "feedback/crash/controller.h"
#include "feedback/crash/dump/live_task.h"
#include "feedback/crash/exception_handler.h"
#include "feedback/crash/testing/dump_reader.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/testing/folder.h"
#include "simulator/services/crash_service.h"
#include "simulator/services/testing/reach.h"

namespace dulm::quemba_shunwick {
namespace {

// Not zero, so that the dump test can tell a recorded fault address from an empty field.
constexpr uintptr_t unmappedAddress = 0x1230;
const Dictionary leastConfiguration{{"CFBundleName", "a"}, {"CFBundleVersion", "1"}, {"ShunwickURL", "u"}};

// A sanitizer would otherwise report the write before the handler sees it. It stays out of line
// because a test looks for the program counter within this function.
__attribute__((no_sanitize("undefined", "address"), noinline)) void touch(uintptr_t address) {
    *reinterpret_cast<volatile char*>(address) = 1;
}

// The volatile frame and the addition after the call keep this from becoming a loop. With at least
// 256 bytes a call, 8 MB are used up after 32,768 calls at most, long before depth could overflow.
__attribute__((no_sanitize("address"))) int descend(int depth) {
    volatile char frame[256] = {char(depth)};
    return depth < 0 ? 0 : descend(depth + 1) + frame[0];
}

// The calling thread keeps the process running until the job ends it.
void onWorkerThread(const Job& job) {
    Process::current().global->async(job);
    Process::current().run(never);
}

/// The allocator keeps its lock while it prints.
void abortInsideTheAllocator() {
    // The stream's write function aborts, so the signal arrives while the allocator's lock is
    // held, and a handler that allocated memory would hang. Without a buffer, the first output
    // gets there at once. The last abort is reached only if nothing was printed.
    stderr = fopencookie(nullptr, "w", {.write = [](void*, const char*, size_t) -> ssize_t { std::abort(); }});
    setbuf(stderr, nullptr);
    malloc_stats();
    std::abort();
}

void lowerLimit(decltype(RLIMIT_CORE) resource, rlim_t most) {
    rlimit limit{};
    getrlimit(resource, &limit);
    // Only the soft limit falls. The hard one stays, which is what lets LiveTask raise the number
    // of descriptors again during the crash.
    limit.rlim_cur = std::min(limit.rlim_cur, most);
    setrlimit(resource, &limit);
}

void overflowAtTheEnd() {
    struct Last {
        // Destructors of thread-local objects run when the thread's work is over and it is about
        // to end, which is the moment this case needs.
        ~Last() { descend(0); }
    };
    thread_local const Last last;
    std::ignore = &last;
}

void crashWithoutFreeDescriptors() {
    lowerLimit(RLIMIT_NOFILE, 64);
    while (open("/dev/null", O_RDONLY) >= 0) {}
    touch(unmappedAddress);
}

struct Crash : testing::Test {
    TemporaryFolder home;
    const std::string reports = home.path + "/Library/Caches/Shunwick";

    static void startReporter() {
        setenv("SHUNWICK_IGNORE_DEBUGGER", "1", true);
        // Started on this thread, so that the handlers are in place before the body goes on to
        // crash.
        QuembaShunwickController::sharedInstance().start(true);
    }
    /// The child's exit status, or minus the signal that has ended it.
    int statusOfChild(const Job& body) const {
        // The parent only waits and translates: _exit(77) gives 77, a death by SIGTRAP gives
        // -SIGTRAP. The child never returns from this method, or it would run the rest of the
        // tests a second time.
        if (const pid_t child = fork()) {
            int status = 0;
            waitpid(child, &status, 0);
            return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
        }
        // A child that hangs, for instance on a lock in the handler, ends with -SIGALRM and fails
        // its test instead of blocking the run.
        alarm(120);
        lowerLimit(RLIMIT_CORE, 0);
        lowerLimit(RLIMIT_STACK, 8 << 20);  // without a limit, an overflow would take all of the machine's memory
        RealEngine engine(1ms);             // a worker ends soon
        Process process(engine, "child");
        NSFileManager::defaultManager().setHomeFolder(home.path);
        [&]() noexcept { body(); }();  // a compiler may unwind up to here: the process must outlast that
        // Leaves out the static destructors and exit handlers that the child has inherited from
        // the test program.
        _exit(0);
    }
    std::vector<std::string> reportFiles() const {
        std::vector<std::string> paths;
        for (const auto& entry : std::filesystem::directory_iterator(reports)) paths.push_back(entry.path());
        return paths;
    }
    /// What the server gets from the next run.
    std::vector<services::CrashService::Crash> uploaded() const {
        // Runs in the parent, with simulated time and the child's home folder, so it finds what
        // the child has left there. Three hours leave room for more than one upload at the hourly
        // pause, so a surplus report would show up as well.
        services::Services services;
        SimulatedWorld world;
        NSFileManager::defaultManager().setHomeFolder(home.path);
        reach(services);
        auto& controller = QuembaShunwickController::sharedInstance();
        controller.start(false);
        controller.setUploadingEnabled(true);
        world.run(3h);
        return services.get<services::CrashService>()->crashes;
    }
};

TEST_F(Crash, EveryKindLeavesOneReportThatTheNextRunSends) {
    // When a report is written for a signal, the child exits with the same number that the dump
    // gives as the type. The thrown exception is the exception: its dump says 5 as for an abort,
    // but the process ends by SIGABRT.
    struct Case {
        const char* name;
        Job crash;
        int status;
        uint32_t type;
    } const cases[] = {
        {"bad access", [] { onWorkerThread([] { touch(unmappedAddress); }); }, 1, 1},
        {"overflow of the main stack", [] { descend(0); }, 1, 1},
        {"overflow of a worker's stack", [] { onWorkerThread([] { descend(0); }); }, 1, 1},
        {"overflow while a worker ends", [] { onWorkerThread(overflowAtTheEnd); }, 1, 1},
        {"no file descriptor left", crashWithoutFreeDescriptors, 1, 1},
        {"write to the reporter", [] { touch(uintptr_t(ShunwickCreate(leastConfiguration))); }, 1, 1},
        {"bad instruction", [] { raise(SIGILL); }, 2, 2},
        {"arithmetic", [] { raise(SIGFPE); }, 3, 3},
        {"breakpoint", [] { raise(SIGTRAP); }, 6, 6},
        {"abort", abortInsideTheAllocator, 5, 5},
        {"exception", [] { throw NSException("Trouble", "two\nlines"); }, -SIGABRT, 5},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        // Each case starts without the files of the one before, so the counts below are its own.
        std::filesystem::remove_all(home.path + "/Library");
        const int status = statusOfChild([&] {
            // Handlers are inherited through fork. With the default action, the exception's case
            // can end by the signal itself.
            std::signal(SIGABRT, SIG_DFL);
            startReporter();
            one.crash();
        });
        EXPECT_EQ(status, one.status);
        EXPECT_EQ(std::filesystem::status(reports).permissions(), std::filesystem::perms(0750));
        // One report consists of two files, and neither may be open to other users.
        ASSERT_EQ(reportFiles().size(), 2U);
        for (const auto& path : reportFiles()) EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));

        auto crashes = uploaded();
        ASSERT_EQ(crashes.size(), 1U);
        EXPECT_EQ(DumpReader{crashes[0].minidump}.stream(6).u32(8), one.type);
        EXPECT_EQ(crashes[0].fields["platform"], "iPhone7,2");
        // Only the thrown exception has a reason to pass on, and its line break must survive the
        // way to the server.
        EXPECT_EQ(crashes[0].fields["exceptionReason"], one.status < 0 ? "two\nlines" : "");
    }
}

TEST_F(Crash, TheDumpShowsThePlaceAndAllOtherThreads) {
    const int status = statusOfChild([] {
        startReporter();
        std::atomic<bool> isRunning = false;
        std::thread busy([&] {
            volatile char mark[] = "on a busy stack";
            // The store makes isRunning true, as the first letter isn't zero, and the volatile
            // read keeps the text on the stack. The thread never sleeps, so it has to be stopped
            // in the middle of running code.
            for (;;) isRunning = mark[0];
        });
        // Without this wait, the crash could come before the text is on the other stack.
        while (!isRunning) {}
        touch(unmappedAddress);
    });
    ASSERT_EQ(status, 1);
    const DumpReader dump{uploaded().at(0).minidump};
    EXPECT_EQ(dump.stream(6).u64(24), unmappedAddress);

    std::string stacks;
    const auto threads = dump.stream(3);
    for (size_t index = 0; index < threads.u32(0); ++index) {
        EXPECT_NE(threads.item(index, 48).u32(0), dump.stream(0x53680001).u32(4)) << "the handler's own thread";
        stacks += dump.at(threads.item(index, 48), 32).bytes;
    }
    EXPECT_NE(stacks.find("on a busy stack"), std::string::npos);
    // The kernel puts this string next to the environment, beyond the first frame of the main
    // stack. If it is in none of the stacks, LiveTask has cut the region at firstStackEnd. The
    // parent's pointer serves here because the child is a copy.
    const auto* besideTheEnvironment = reinterpret_cast<const char*>(getauxval(AT_EXECFN));
    EXPECT_EQ(stacks.find(besideTheEnvironment), std::string::npos) << "where the user's keys and tokens may stand";

    const uint64_t counter = dump.at(dump.stream(6), 160).u64(ownCpuType == cpuTypeArm64 ? 264 : 248);
    // The subtraction is unsigned, so a counter below the function gives a huge number and one
    // comparison checks both ends.
    EXPECT_LT(counter - reinterpret_cast<uintptr_t>(&touch), 128U);
    // The program must be the first module, wherever the memory map lists it; addMapping moves it
    // there.
    const auto program = dump.stream(4).item(0, 108);
    EXPECT_EQ(utf8FromUtf16(dump.text(program.u32(20))), std::filesystem::read_symlink("/proc/self/exe"));
    EXPECT_LT(counter - program.u64(0), program.u32(8));
    EXPECT_NE(dump.at(program, 76).bytes.substr(4, 16), std::string(16, '\0'));
}

/// The stack of the thread that has crashed.
std::string crashedStack(const DumpReader& dump) {
    const auto threads = dump.stream(3);
    for (size_t index = 0; index < threads.u32(0); ++index)
        if (threads.item(index, 48).u32(0) == dump.stream(6).u32(0)) return dump.at(threads.item(index, 48), 32).bytes;
    return "";
}

TEST_F(Crash, AnEndlessRecursionShowsWhoCalledWhom) {
    const Job overflows[] = {[] { descend(0); }, [] { onWorkerThread([] { descend(0); }); }};
    for (const Job& overflow : overflows) {
        std::filesystem::remove_all(home.path + "/Library");
        ASSERT_EQ(statusOfChild([&] {
                      startReporter();
                      overflow();
                  }),
                  1);
        const DumpReader stack{crashedStack({uploaded().at(0).minidump})};
        int calls = 0;
        // Counts the eight-byte words that point into the first 512 bytes of descend, which are
        // mainly return addresses. A part of 32 KB holds at most 128 frames of 256 bytes, so
        // asking for more than 20 leaves room for larger frames.
        for (size_t at = 0; at + 8 <= stack.bytes.size(); at += 8) calls += stack.u64(at) - reinterpret_cast<uintptr_t>(&descend) < 512;
        EXPECT_GT(calls, 20);
    }
}

TEST_F(Crash, HoweverManyThreadsAreBusyTheReportIsSentWithTheStackThatMatters) {
    const int status = statusOfChild([] {
        startReporter();
        std::atomic<int> busy = 0;
        const auto work = [&](bool isLast) {
            // Makes each stack larger than the 32 KB that a dump takes of one, so that the limits
            // for one stack and for all together both come into play.
            volatile char frames[100'000] = {};
            ++busy;
            while (!isLast || busy < 300) pollUntil(10, [] { return false; });
            // The element is zero and leaves the address as it is; reading it keeps the array in
            // use up to the crash.
            touch(unmappedAddress + frames[0]);
        };
        // More threads than the 256 that LiveTask can hold. The one that crashes is started last,
        // so it would easily be left out if it weren't put in first.
        for (int count = 1; count <= 300; ++count) std::thread(work, count == 300).detach();
        pollUntil(INT_MAX, [] { return false; });
    });
    ASSERT_EQ(status, 1);
    const auto crashes = uploaded();
    ASSERT_EQ(crashes.size(), 1U);
    EXPECT_EQ(crashedStack({crashes[0].minidump}).size(), 32'768U);
}

TEST_F(Crash, WithoutAReportTheEarlierHandlerGetsTheFault) {
    const auto crashWithoutFolder = [&](void (*earlier)(int)) {
        return statusOfChild([&] {
            // Set before the start, so that the reporter finds it as the earlier handler. With the
            // folder gone, no dump can be written and the fault has to be passed on.
            std::signal(SIGSEGV, earlier);
            startReporter();
            std::filesystem::remove_all(reports);
            touch(unmappedAddress);
        });
    };
    EXPECT_EQ(crashWithoutFolder([](int) { _exit(77); }), 77);
    // A positive status: the process exits by itself, where the default action for the fault would
    // have given -SIGSEGV.
    EXPECT_EQ(crashWithoutFolder(SIG_DFL), 5);
}

TEST_F(Crash, AStoppedReporterLeavesCrashesAlone) {
    const int status = statusOfChild([] {
        std::signal(SIGTRAP, SIG_DFL);
        startReporter();
        QuembaShunwickController::sharedInstance().stop();
        raise(SIGTRAP);
    });
    EXPECT_EQ(status, -SIGTRAP);
    // The folder must still be there, since directory_iterator throws for a missing one.
    EXPECT_THAT(reportFiles(), testing::IsEmpty());
}

TEST_F(Crash, AFolderWhosePathIsTooLongForReportsIsNamedInTheLog) {
    SimulatedWorld world;
    const auto log = RecordedLog::install();
    auto configuration = leastConfiguration;
    // The two sides of the limit. The check at the head of the second pass proves that 255 logged
    // nothing, and the one after the loop that 256 logged a single line. Repeated slashes all name
    // the root, so only the length differs.
    for (const size_t length : {255, 256}) {
        EXPECT_THAT(log->lines(), testing::IsEmpty());
        configuration["ShunwickMinidumpLocation"] = std::string(length, '/');
        ShunwickRelease(ShunwickCreate(configuration));
    }
    EXPECT_THAT(log->lines(), testing::ElementsAre(testing::HasSubstr("No crash will be reported")));
}

TEST_F(Crash, UnderADebuggerItStandsAside) {
    const int status = statusOfChild([] {
        if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) _exit(77);
        struct sigaction before {
        }, after{};
        sigaction(SIGSEGV, nullptr, &before);
        // Called directly, because startReporter sets the variable that makes the reporter ignore
        // a debugger. The reporter must be made all the same, only without taking over the signal.
        const bool isMade = ShunwickCreate(leastConfiguration);
        sigaction(SIGSEGV, nullptr, &after);
        _exit(isMade && before.sa_handler == after.sa_handler ? 0 : 1);
    });
    if (status == 77) GTEST_SKIP() << "this machine allows no debugger";
    EXPECT_EQ(status, 0);
}

TEST_F(Crash, AfterADumpOnRequestEverybodyGoesOn) {
    const int status = statusOfChild([&] {
        ProtectedRegion region(4096);
        const auto* handler = region.create<MachExceptionHandler>(region, home.path, MachExceptionHandler::Callbacks{}, false);
        if (!handler->requestMinidump(LiveTask::currentThread())) _exit(1);
        // Only a worker can give the 42, so threads other than the one that asked for the dump
        // must be able to run afterwards.
        onWorkerThread([] { _exit(42); });
    });
    EXPECT_EQ(status, 42);
    std::vector<uint32_t> types;
    for (const auto& entry : std::filesystem::directory_iterator(home.path))
        if (entry.path().extension() == ".dmp") types.push_back(DumpReader::ofFile(entry.path()).stream(6).u32(8));
    // Exactly one dump: the normal end of the child adds none.
    EXPECT_THAT(types, testing::ElementsAre(6));
}

TEST_F(Crash, ASuspendedThreadHearsNoSignalUntilItGoesOn) {
    const int status = statusOfChild([] {
        static std::atomic<bool> hasHeard = false;
        std::signal(SIGUSR1, [](int) { hasHeard = true; });
        std::atomic<ThreadId> other = 0;
        std::thread sleeper([&] {
            pollUntil(INT_MAX, [&] {  // the thread checker hands signals on only where a thread does something
                other = LiveTask::currentThread();
                return false;
            });
        });
        while (!other) {}
        {
            const LiveTask task(LiveTask::gatherFacts());
            // A state is there only after the thread has answered, so from here on it stands in
            // the signal handler.
            if (!pollUntil(60'000, [&] { return task.stateOfThread(other).has_value(); })) _exit(1);
            // Stays pending while the thread is held, because the handler's mask blocks all
            // signals that can be blocked. The end of the scope destroys the task and lets the
            // signal through. The exit codes 1 to 3 tell which step failed.
            tgkill(getpid(), pid_t(other), SIGUSR1);
            if (pollUntil(100, [] { return hasHeard.load(); })) _exit(2);
        }
        _exit(pollUntil(60'000, [] { return hasHeard.load(); }) ? 0 : 3);
    });
    EXPECT_EQ(status, 0);
}

TEST_F(Crash, ACrashInTheMomentOfInstallingIsReported) {
    const auto crashAsSoonAsItIsCaught = [] {
        std::signal(SIGSEGV, SIG_DFL);
        std::atomic<bool> isWatching = false;
        std::thread watcher([&] {
            // The structure starts as zeros, which equals SIG_DFL, so the loop asks at least once.
            // It ends as soon as another handler is in place, perhaps while startReporter is still
            // at work.
            for (struct sigaction present{}; present.sa_handler == SIG_DFL; isWatching = true) sigaction(SIGSEGV, nullptr, &present);
            touch(unmappedAddress);
        });
        while (!isWatching) {}
        startReporter();
        watcher.join();
    };
    // The moment is a race between two threads, hence ten attempts, and each of them must leave
    // with the status of a reported bad access.
    for (int attempt = 0; attempt < 10; ++attempt) ASSERT_EQ(statusOfChild(crashAsSoonAsItIsCaught), 1);
}

}  // namespace
}  // namespace dulm::quemba_shunwick
