/*
 * Holds the other threads of its own process by a signal and collects their registers, the memory
 * map and the memory for a dump. gatherFacts uses strings and streams, so it belongs before a
 * crash; the constructor gets along with the arena, static storage and system calls. Each thread
 * writes its state into a static slot and waits in the signal handler until the destructor begins
 * a new round. The slots serve one task at a time.
 */
#include "feedback/crash/dump/live_task.h"

#include <dirent.h>
#include <elf.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <charconv>
#include <climits>
#include <csignal>
#include <fstream>

#include "platform/base/text.h"
#include "platform/system/device.h"

namespace dulm::quemba_shunwick {

constexpr size_t mostSuspendedThreads = 256;
constexpr int answerMilliseconds = 2'000;
constexpr int otherDumpMilliseconds = 20'000;
// A whole stack has 8 MB here, and a dump of more than two is never sent.
constexpr uint64_t liveStackBytes = 32 * 1024, allLiveStackBytes = 48 * liveStackBytes;

// Facts

static std::string firstLineOfFile(const char* path) {
    std::string line;
    std::getline(std::ifstream(path), line);
    return line;
}

// The text after the name begins with a blank, so index 0 is empty and the field that Linux
// numbers n stands at n - 2: 22 becomes 20, 28 becomes 26.
enum class StatusField { StartTime = 20, FirstStack = 26 };  // counted from the end of the program's name

/// 0 when it isn't told.
static uint64_t fieldOfStatus(StatusField field) {
    const std::string status = firstLineOfFile("/proc/self/stat");
    // The name stands in parentheses and may itself contain blanks and parentheses, so only the
    // last one is a sure mark.
    const auto fields = split(status.substr(status.rfind(')') + 1), " ");
    return size_t(field) < fields.size() ? std::strtoull(fields[size_t(field)].c_str(), nullptr, 10) : 0;
}

static uint32_t processStartTime() {
    const uint64_t ticksAfterBoot = fieldOfStatus(StatusField::StartTime);
    timespec sinceBoot{};
    if (ticksAfterBoot == 0 || clock_gettime(CLOCK_BOOTTIME, &sinceBoot) != 0) return 0;
    // At time 1,000,000, with 5,000 seconds since boot and a start after 20,000 ticks of 1/100
    // second, this gives 995,200.
    return uint32_t(time(nullptr) - sinceBoot.tv_sec + int64_t(ticksAfterBoot) / sysconf(_SC_CLK_TCK));
}

TaskFacts LiveTask::gatherFacts() {
    utsname kernel{};
    uname(&kernel);
    // The kernel tells kilohertz: 2400000 becomes 2400.
    const auto megahertzIn = [](const char* path) { return uint32_t(integerFromText(firstLineOfFile(path)) / 1000); };
    return {.cpuType = ownCpuType,
            .startTime = processStartTime(),
            .processId = uint32_t(getpid()),
            .processors = uint32_t(sysconf(_SC_NPROCESSORS_ONLN)),
            .mostMegahertz = megahertzIn("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq"),
            .megahertz = megahertzIn("/sys/devices/system/cpu/cpu0/cpufreq/scaling_cur_freq"),
            .system = SystemVersion::from(UIDevice::current().systemVersion, kernel.release),
            .mostStackBytes = liveStackBytes,
            .mostBytesOfAllStacks = allLiveStackBytes,
            .firstStackEnd = fieldOfStatus(StatusField::FirstStack)};
}

// Threads

ThreadId LiveTask::currentThread() { return ThreadId(gettid()); }
int LiveTask::suspendingSignal() { return SIGRTMAX - 3; }

ThreadState LiveTask::stateFromContext([[maybe_unused]] const ucontext_t& context) {
    ThreadState state;
#if defined(__x86_64__)
    // gregs has an order of its own, so each register is looked up by name; the program counter
    // goes last, at index 16.
    constexpr int order[] = {REG_RAX, REG_RCX, REG_RDX, REG_RBX, REG_RSP, REG_RBP, REG_RSI, REG_RDI, REG_R8,
                             REG_R9,  REG_R10, REG_R11, REG_R12, REG_R13, REG_R14, REG_R15, REG_RIP};
    for (size_t i = 0; i < std::size(order); ++i) state.registers[i] = uint64_t(context.uc_mcontext.gregs[order[i]]);
    state.status = uint32_t(context.uc_mcontext.gregs[REG_EFL]);
#elif defined(__aarch64__)
    std::copy_n(context.uc_mcontext.regs, 31, state.registers.begin());
    state.registers[31] = context.uc_mcontext.sp;
    state.registers[32] = context.uc_mcontext.pc;
    state.status = uint32_t(context.uc_mcontext.pstate);
#endif
    return state;
}

namespace {
struct SuspendedThread {
    std::atomic<ThreadId> id;
    std::atomic<bool> hasAnswered;
    ThreadState state;
};
/// Static, since signals belong to the machine's process, and one may arrive when its sender is long gone.
struct Suspension {
    std::atomic<bool> isTaken;
    std::atomic<uint32_t> round;
    std::array<SuspendedThread, mostSuspendedThreads> threads;
} suspension;
}  // namespace

// An id of 0 marks a slot that nobody holds, so callers must not look for 0.
static SuspendedThread* suspendedThread(ThreadId id) {
    for (auto& thread : suspension.threads)
        if (thread.id == id) return &thread;
    return nullptr;
}

static void standStill(int, siginfo_t*, void* context) {
    const int savedError = errno;
    // Read before the slot is looked up, while the destructor clears the ids before it raises the
    // round. A late signal thus finds no slot or sees the round change, and doesn't wait for a
    // round that is over.
    const uint32_t round = suspension.round;
    if (auto* me = suspendedThread(LiveTask::currentThread())) {
        me->state = LiveTask::stateFromContext(*static_cast<ucontext_t*>(context));
        // Set after the state, since whoever sees it may read the registers at once.
        me->hasAnswered = true;
        pollUntil(INT_MAX, [&] { return suspension.round != round; });
    }
    errno = savedError;
}

template <class Visit>
static void forEachThread(Visit visit) {
    // Reads the entries into a buffer on the stack, because opendir would allocate memory, and the
    // allocator's lock may be held by a thread that stands still. The names "." and ".." give 0
    // and are skipped.
    const int folder = open("/proc/self/task", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    alignas(dirent64) char entries[1024];
    for (ssize_t size; (size = getdents64(folder, entries, sizeof entries)) > 0;) {
        for (ssize_t at = 0; at < size;) {
            const auto* entry = reinterpret_cast<const dirent64*>(entries + at);
            if (const auto id = ThreadId(std::atoi(entry->d_name))) visit(id);
            at += entry->d_reclen;
        }
    }
    close(folder);
}

void LiveTask::suspendOtherThreads(ThreadId crashed) {
    // Waits for another dump to finish. If that takes too long, the threads run on and none is
    // listed, but memory can still be read.
    hasSuspended_ = pollUntil(otherDumpMilliseconds, [] { return !suspension.isTaken.exchange(true); });
    if (!hasSuspended_) return;
    struct sigaction action {};
    action.sa_sigaction = standStill;
    // Interrupted system calls are restarted where the kernel allows it, and a thread with an
    // alternate stack answers there, even if its own is used up.
    action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK;
    sigfillset(&action.sa_mask);  // or another signal's handler would run on a thread that should stand still, even before it has answered
    sigaction(suspendingSignal(), &action, nullptr);  // for good: without it, a late signal would end the process

    size_t count = 0;
    const auto suspend = [&](ThreadId id) {
        if (count == mostSuspendedThreads) return;
        auto& thread = suspension.threads[count++];
        // Cleared before the id is set, since standStill finds its slot by the id; an answer from
        // an earlier round would otherwise count for this one.
        thread.hasAnswered = false;
        thread.id = id;
        // The thread that writes the dump can't wait in the handler, so it records its own
        // registers.
        if (id != currentThread()) return void(tgkill(getpid(), pid_t(id), suspendingSignal()));
        ucontext_t here{};
        getcontext(&here);
        thread.state = stateFromContext(here);
        thread.hasAnswered = true;
    };
    if (crashed) suspend(crashed);  // there may be more than we can hold
    forEachThread([&](ThreadId id) {
        if (id != crashed) suspend(id);
    });

    const auto asked = std::span(suspension.threads).first(count);
    // Signal 0 only asks whether the thread exists: one that has ended in the meantime isn't
    // waited for.
    const auto isSettled = [](const SuspendedThread& thread) { return thread.hasAnswered || tgkill(getpid(), pid_t(thread.id), 0) != 0; };
    pollUntil(answerMilliseconds, [&] { return std::all_of(asked.begin(), asked.end(), isSettled); });
    // Threads without an answer are left out, except the crashed one, which is listed even if its
    // state is missing.
    for (const auto& thread : asked)
        if ((thread.hasAnswered || thread.id == crashed) && !threads_.add(thread.id)) return;
}

std::optional<ThreadState> LiveTask::stateOfThread(ThreadId thread) const {
    // Without a suspension of its own, this task would read slots that belong to another one.
    const auto* suspended = hasSuspended_ && thread ? suspendedThread(thread) : nullptr;
    return suspended && suspended->hasAnswered ? std::optional(suspended->state) : std::nullopt;
}

// Memory

bool LiveTask::read(uint64_t address, void* into, size_t size) const { return pread(memory_, into, size, off_t(address)) == ssize_t(size); }

/// "7f3a1c000000-7f3a1c021000 r-xp 00000000 08:01 1234    /usr/lib/libz.so"
void LiveTask::addMapping(char* line, std::string_view executable) {
    MemoryRegion region;
    region.start = std::strtoull(line, &line, 16);
    if (*line != '-') return;
    region.end = std::strtoull(line + 1, &line, 16);
    if (std::strlen(line) < std::strlen(" r-xp 0")) return;
    region.isReadable = line[1] == 'r';
    // After the end address, line points to the blank before "r-xp", so the permissions start at
    // index 1 and the file offset follows index 5. The path begins at the first slash or bracket,
    // and is empty for an anonymous mapping.
    const uint64_t fileOffset = std::strtoull(line + 5, &line, 16);
    const char* path = line + std::strcspn(line, "/[");
    region.isStack = std::string_view(path) == "[stack]";
    // Arguments and environment lie beyond this address and must not get into a dump. If it is
    // unknown, the 0 is clamped to the start and the region becomes empty.
    if (region.isStack) region.end = std::clamp(facts_.firstStackEnd, region.start, region.end);
    if (!regions_.add(region)) return;

    // An image has several mappings in a row, and only the first is listed. The program has to be
    // compared separately, because it was moved from the end of the list to the front.
    const bool isListed = !images().empty() && (std::strcmp(images().back().path, path) == 0 || std::strcmp(images()[0].path, path) == 0);
    const bool mayBeImage = region.isReadable && fileOffset == 0 && (*path == '/' || std::string_view(path) == "[vdso]");
    char magic[SELFMAG];
    if (isListed || !mayBeImage || !read(region.start, magic, SELFMAG) || std::memcmp(magic, ELFMAG, SELFMAG) != 0) return;
    // The path isn't copied here: it points into the text of the map, which lies in the arena.
    if (!images_.add({.path = path, .header = region.start})) return;
    const auto all = images_.all();
    if (path == executable) std::rotate(all.begin(), all.end() - 1, all.end());
}

void LiveTask::readMemoryMap() {
    ArenaList<char> text(arena_);
    const int map = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    char buffer[PATH_MAX];
    for (ssize_t size; (size = ::read(map, buffer, sizeof buffer)) > 0;)
        for (const char character : std::span(buffer, size_t(size))) std::ignore = text.add(character);
    close(map);

    // The buffer is used again, now that the map has been copied from it. readlink writes no
    // closing zero, so its result gives the length; a failure leaves an empty name that matches no
    // path.
    const std::string_view executable(buffer, size_t(std::max<ssize_t>(readlink("/proc/self/exe", buffer, sizeof buffer), 0)));
    char* line = text.all().data();
    for (char& character : text.all()) {
        if (character != '\n') continue;
        character = '\0';
        // Passes on the finished line and moves to the next one. The zero put in place of the line
        // break ends the path.
        addMapping(std::exchange(line, &character + 1), executable);
    }
}

static int openOwnMemory() {
    rlimit descriptors{};  // it may have crashed because none were left
    getrlimit(RLIMIT_NOFILE, &descriptors);
    descriptors.rlim_cur = descriptors.rlim_max;
    setrlimit(RLIMIT_NOFILE, &descriptors);
    // Reading through this file makes an unmapped address a failed pread, where following a
    // pointer would raise a second fault.
    return open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
}

LiveTask::LiveTask(const TaskFacts& gathered, ThreadId crashed) : facts_(gathered), memory_(openOwnMemory()) {
    // Comes before the map is read, so that the threads held can't change the mappings in between.
    suspendOtherThreads(crashed);
    readMemoryMap();
    facts_.now = uint32_t(time(nullptr));
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    facts_.userSeconds = uint32_t(usage.ru_utime.tv_sec);
    facts_.kernelSeconds = uint32_t(usage.ru_stime.tv_sec);
}

LiveTask::~LiveTask() {
    close(memory_);
    if (!hasSuspended_) return;
    // The order matters: the ids go first, then the new round releases the waiting threads, and
    // only then may another task take the slots.
    for (auto& thread : suspension.threads) thread.id = 0;
    ++suspension.round;
    suspension.isTaken = false;
}

}  // namespace dulm::quemba_shunwick
