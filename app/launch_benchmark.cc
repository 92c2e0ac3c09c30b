// How long the application takes to come up on a phone that has a watch: until the watch can find it, and until the user sees something.
// Counted from the program's main function; loading the program comes before.
#include <benchmark/benchmark.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "app/launch.h"
#include "platform/bluetooth/socket_radio.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/network_settings.h"
#include "platform/ui/system_views/system_windows.h"
#include "platform/ui/window.h"
#include "watch_link/settings/settings_manager.h"

namespace dulm {
namespace {

struct TimedRadio : SocketRadio {
    using SocketRadio::SocketRadio;
    void advertise(const RadioAdvertisement& advertisement) override {
        SocketRadio::advertise(advertisement);
        isHeardSince = Process::current().engine.now();
    }
    std::atomic<Duration> isHeardSince{};
};

bool drawsAFrame() { return UIScreen::mainScreen().needsDrawing() && !UIScreen::mainScreen().draw().empty(); }

struct Times {
    double advertising = 0, firstFrame = 0;  // seconds
};

/// In a process of its own, which then ends like a killed one.
Times launchOnce(const std::string& home) {
    int ends[2];
    if (pipe(ends) != 0) std::abort();
    const pid_t child = fork();
    if (child == 0) {
        RealEngine engine;  // its clock begins now
        Process process(engine, "phone");
        NSFileManager::defaultManager().setHomeFolder(home);
        for (const uint16_t port : {80, 443}) NetworkSettings::current().lead("test", port, {"127.0.0.1", 1});  // where nobody listens
        const auto radio = make<TimedRadio>(home, "phone");
        BluetoothRadio::setCurrent(radio);
        launchApplication();
        showSystemWindows();
        Times times;
        if (process.run(60s, drawsAFrame)) times.firstFrame = seconds(engine.now());
        process.run(1s, [&] { return radio->isHeardSince.load() > Duration(); });
        times.advertising = seconds(radio->isHeardSince.load());
        BXRSettingsManager::sharedInstance().setConnectedDeviceUUID("watch");  // so the next launch has one
        NSUserDefaults::standardUserDefaults().synchronize();
        _exit(write(ends[1], &times, sizeof times) == sizeof times ? 0 : 1);
    }
    Times times;
    close(ends[1]);
    if (read(ends[0], &times, sizeof times) != sizeof times) times = {};
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return times;
}

void launchTo(benchmark::State& state, double Times::*event) {
    const std::string home = makeTemporaryFolder();
    launchOnce(home);
    for (auto _ : state) {
        const double took = launchOnce(home).*event;
        if (took == 0) state.SkipWithError("it didn't come up");
        state.SetIterationTime(took);
    }
    std::filesystem::remove_all(home);
}
BENCHMARK_CAPTURE(launchTo, advertising, &Times::advertising)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1);
BENCHMARK_CAPTURE(launchTo, firstFrame, &Times::firstFrame)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1);

}  // namespace
}  // namespace dulm
