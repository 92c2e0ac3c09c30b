#include "simulator/command/program.h"

#include <fcntl.h>
#include <malloc.h>
#include <sys/file.h>
#include <sys/signalfd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <filesystem>

#include "platform/base/encoding.h"
#include "platform/base/terminal.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/folder_watch.h"
#include "platform/storage/json.h"
#include "platform/system/air.h"
#include "platform/system/process_info.h"
#include "platform/system/security.h"
#include "platform/system/uncaught_exception.h"
#include "platform/text/region.h"

namespace dulm {

struct ProgramEnd : NSObject {
    std::atomic<int> status{-1};
};

/// The machine's zone is the phone's, also after a journey: it is a link in /etc.
static void followTimeZone() {
    Region region = currentRegion();
    region.timeZone = Region::ofThisMachine().timeZone;
    if (region != currentRegion().get()) currentRegion() = region;
}

/// All but why the program stops itself, if it does.
static void hideLog() {
    lastWordsGoTo = STDOUT_FILENO;
    dup2(open("/dev/null", O_WRONLY | O_CLOEXEC), STDERR_FILENO);
}

/// A thread that looks for a file in a network that is gone never ends, and the others wait for it.
constexpr unsigned secondsToTidyUp = 5;

int runProgram(const std::string& name, const Options& options, const Job& start) {
    if (!options.log) hideLog();
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    if (std::signal(SIGHUP, SIG_DFL) == SIG_IGN)
        std::signal(SIGHUP, SIG_IGN);  // whoever starts it with nohup means it to outlast the terminal
    else
        sigaddset(&signals, SIGHUP);
    sigprocmask(SIG_BLOCK, &signals, nullptr);  // before there are other threads; they arrive as a descriptor instead
    const int arriving = signalfd(-1, &signals, SFD_CLOEXEC);
    mallopt(M_ARENA_MAX, 2);  // else the C library keeps freed memory in one place for nearly every thread
    pthread_setname_np(pthread_self(), ("dulm " + name).c_str());  // what `top` lists; started beside each other, all would be "exe"

    RealEngine engine;
    Process process(engine, name);
    NSSetUncaughtExceptionHandler(nullptr);  // or C++ tells of one in the log only
    currentRegion() = Region::ofThisMachine();
    if (options.home) NSFileManager::defaultManager().setHomeFolder(*options.home);
    auto& end = shared<ProgramEnd>();
    const auto watch = mainQueue()->whenReadable(arriving, [&] {
        signalfd_siginfo signal;
        if (read(arriving, &signal, sizeof signal) == sizeof signal) endProgram(0);
    });
    const auto zone = make<FolderWatch>("/etc", followTimeZone);
    start();
    process.run(never, [&] { return end.status >= 0; });
    watch->invalidate();
    close(arriving);
    process.end();
    static int status;
    status = end.status;
    std::signal(SIGALRM, [](int) { _exit(status); });
    alarm(secondsToTidyUp);
    return status;
}

void endProgram(int status) {
    auto& outcome = shared<ProgramEnd>().status;
    for (int before = outcome; before <= 0 && !outcome.compare_exchange_weak(before, status);) {}  // a failure stays one
    mainQueue()->async([] {});                                                                     // so that the loop looks
}

bool programIsEnding() { return shared<ProgramEnd>().status >= 0; }

/// And stays so for others until the process ends. Whoever can open a file can lock it, so nobody else may.
static bool isFree(const std::string& folder) {
    const int descriptor = open(pathAppending(folder, "lock").c_str(), O_RDONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (flock(descriptor, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return true;  // some disks know no locks
    close(descriptor);
    return false;
}

bool occupyHome() {
    if (const auto air = airOfThisUser(); !air) {
        say(air.error().localizedDescription());
        return false;
    }
    keepAir();
    auto& files = NSFileManager::defaultManager();
    const std::string home = files.homeFolder();
    if (const auto made = files.makeFolder(home); !made) {
        say(made.error().localizedDescription());
        return false;
    }
    if (isFree(home)) return true;
    say("another one is already running in " + home + "; end it, or choose another --home");
    return false;
}

bool occupyAir() { return isFree(airOfThisUser().valueOr("")); }

void chooseAir(const std::optional<std::string>& home) {
    const auto placeOf = [](const std::string& folder) {
        std::error_code none;
        std::string place = std::filesystem::weakly_canonical(std::filesystem::absolute(folder, none), none).string();
        while (place.ends_with('/')) place.pop_back();  // only a folder that doesn't exist yet keeps it
        return place;
    };
    const auto air = airOfThisUser();
    if (!air || environmentVariable("DULM_AIR")) return;
    std::string chosen = *air;  // also when the folder in which it lies goes with the user's session
    if (home && placeOf(*home) != placeOf(usualHomeFolder()))
        chosen = pathAppending(chosen, lowercaseHex(sha1(placeOf(*home)).substr(0, 6)));  // a short name: the sockets' have little room
    setenv("DULM_AIR", chosen.c_str(), 1);
}

void say(const std::string& what) {
    std::printf("%s\n", forTerminal(what).c_str());
    if (std::fflush(stdout) != 0 && errno == EPIPE) kill(getpid(), SIGTERM);  // nobody reads it any more, as after `| head`
}

void note(const std::string& what) { std::fprintf(stderr, "%s\n", forTerminal(what).c_str()); }

void whenKeyIsPressed(std::function<void(char)> pressed) {
    struct Keys : NSObject {
        std::shared_ptr<DescriptorWatch> watch;
    };
    struct stat input {};
    const bool comesInTime = fstat(STDIN_FILENO, &input) == 0 && (S_ISFIFO(input.st_mode) || isatty(STDIN_FILENO));
    if (!comesInTime) return;
    shared<Keys>().watch = mainQueue()->whenReadable(STDIN_FILENO, [pressed] {
        char key = 0;
        if (read(STDIN_FILENO, &key, 1) == 1) return pressed(key);
        shared<Keys>().watch->invalidate();
    });
}

static std::string pathOfNote(const std::string& name) { return pathAppending(airOfThisUser().valueOr(""), name + ".json"); }

bool leaveNote(const std::string& name, const Value& note) {
    const auto written = NSFileManager::defaultManager().write(Data(*jsonFromValue(note)), pathOfNote(name));
    if (!written) say("can't be found by the others: " + written.error().localizedDescription());
    return bool(written);
}

Value noteOf(const std::string& name) {
    const auto bytes = NSFileManager::defaultManager().read(pathOfNote(name));
    return bytes ? valueFromJsonData(*bytes).valueOr(Value()) : Value();
}

}  // namespace dulm
