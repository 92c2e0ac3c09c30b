#include "simulator/command/program.h"

#include <sys/signalfd.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>

#include "platform/storage/file_manager.h"

namespace dulm {

constexpr Duration patience = 60s;  // with --once

struct ProgramEnd : NSObject {
    std::atomic<int> status{-1};
};

int runProgram(const std::string& name, const Options& options, const Job& start) {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    sigprocmask(SIG_BLOCK, &signals, nullptr);  // before there are other threads; they arrive as a descriptor instead
    const int arriving = signalfd(-1, &signals, SFD_CLOEXEC);

    RealEngine engine;
    Process process(engine, name);
    if (options.home) NSFileManager::defaultManager().setHomeFolder(*options.home);
    auto& end = shared<ProgramEnd>();
    const auto watch = mainQueue()->whenReadable(arriving, [&] {
        signalfd_siginfo signal;
        if (read(arriving, &signal, sizeof signal) == sizeof signal) endProgram(0);
    });
    start();
    const bool ended = process.run(options.once ? patience : never, [&] { return end.status >= 0; });
    watch->invalidate();
    close(arriving);
    process.end();
    if (!ended) say("gave up: nothing complete came about in a minute");
    return ended ? end.status.load() : 1;
}

void endProgram(int status) {
    auto& outcome = shared<ProgramEnd>().status;
    for (int before = outcome; before <= 0 && !outcome.compare_exchange_weak(before, status);) {}  // a failure stays one
    mainQueue()->async([] {});                                                                     // so that the loop looks
}

void say(const std::string& what) {
    std::printf("%s\n", what.c_str());
    std::fflush(stdout);
}

}  // namespace dulm
