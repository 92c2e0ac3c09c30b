// How long the application takes to come up on a phone that has a watch: until the watch can find it, and until the user sees something.
// Counted from the program's main function; loading the program comes before. And what memory it keeps for itself once it rests.
#include <benchmark/benchmark.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "app/launch.h"
#include "platform/base/text.h"
#include "platform/bluetooth/socket_radio.h"
#include "platform/calendar/event_store.h"
#include "platform/graphics/codecs.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/address_book.h"
#include "platform/system/network_settings.h"
#include "platform/ui/system_views/system_windows.h"
#include "platform/ui/window.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {
namespace {

// Notes the time when the base class has finished with an advertisement, so the cost of that is
// included. Zero means that nothing was advertised yet, and launchOnce then goes on waiting for up
// to a second.
struct TimedRadio : SocketRadio {
    using SocketRadio::SocketRadio;
    void advertise(const RadioAdvertisement& advertisement) override {
        SocketRadio::advertise(advertisement);
        isHeardSince = Process::current().engine.now();
    }
    std::atomic<Duration> isHeardSince{};
};

// Serves as the condition on which a run ends. It draws only where something is due, and an empty
// picture doesn't count as a frame.
bool drawsAFrame() { return UIScreen::mainScreen().needsDrawing() && !UIScreen::mainScreen().draw().empty(); }

// Goes through a pipe as raw bytes, so it must hold plain numbers and no strings or pointers. A
// time of 0 means that the event didn't come.
struct Times {
    double advertising = 0, firstFrame = 0;  // seconds
    double memoryAtRest = 0;                 // MB
};

// The kernel gives the anonymous resident pages in kB, so a line with 20480 yields 20. Files
// mapped into memory are left out. Returns 0 where the line is missing.
double ownMemory() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("RssAnon:")) return double(integerFromText(line.substr(strlen("RssAnon:")))) / 1024;
    return 0;
}

void keep(const std::string& path, const std::string& text) {
    auto& files = NSFileManager::defaultManager();
    if (!files.makeFolder(parentOfPath(path)) || !files.write(Data(text), path)) std::abort();
}

/// 500 people with a photo each, 3,000 appointments and 30 faces.
void fillWithUsualData() {
    std::string photo = "PHOTO;ENCODING=b;TYPE=JPEG:", people, events;
    // A line that begins with a space continues the one before. 500 times 74 characters are 37,000
    // of base64, thus some 27 KB of photo.
    for (int line = 0; line < 500; ++line) photo += std::string(74, 'A') + "\n ";
    for (int i = 0; i < 500; ++i) people += format("BEGIN:VCARD\nN:Family%d;Ann\nTEL:+1 555 %04d\n%@\nEND:VCARD\n", i, i, photo);
    // 336 is 12 months of 28 days, so each appointment has a day of its own and no month is too
    // short for it: number 0 falls on 2020-01-01, number 2999 on 2028-12-04.
    for (int i = 0; i < 3000; ++i)
        events += format("BEGIN:VEVENT\nUID:%d\nDTSTART:20%02d%02d%02dT090000\nSUMMARY:Meeting\nDESCRIPTION:%@\nEND:VEVENT\n", i,
                         20 + i / 336, 1 + i / 28 % 12, 1 + i % 28, std::string(100, 'x'));
    for (const auto kind : {Permissions::Contacts, Permissions::Calendar}) Permissions::current().setStatus(kind, Permissions::Authorized);
    keep(ABAddressBook::folder() + "/all.vcf", people);
    keep(EKEventStore::folder() + "/all.ics", "BEGIN:VCALENDAR\n" + events + "END:VCALENDAR\n");

    const Data preview = *pngFromBitmap(Bitmap(320, 320), true);
    for (int i = 0; i < 30; ++i) {
        const auto face = make<BXRDataItemInternal>(format("dulm://watch/watch_face/test.faces/Face%d", i));
        const auto bundle = make<BFZDataBundle>();
        bundle->fieldArray().add(BXRDataBundleUtil::buildStringFieldWithName("KEY_WATCH_FACE_DISPLAYED_NAME", format("Face %d", i)));
        bundle->fieldArray().add(
            BXRDataBundleUtil::buildAssetIndexFieldWithName("KEY_WATCH_FACE_PREVIEW", BXRDataBundleUtil::addAssetData(preview, *face)));
        face->setData(bundle->data());
        if (!BXRWearableService::sharedInstance().dataService()->setDataItemFromTransport(appKeyProtoForHomeApp(), face, "watch", false))
            std::abort();
    }
}

/// In a process of its own, which then ends like a killed one.
Times launchOnce(
    const std::string& home, const std::function<void(Process&)>& use = [](auto&) {}) {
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
        // Comes after both times are taken, so whatever it does can't lengthen them, but before
        // the memory is counted.
        use(process);
        times.memoryAtRest = ownMemory();
        BXRSettingsManager::sharedInstance().setConnectedDeviceUUID("watch");  // so the next launch has one
        NSUserDefaults::standardUserDefaults().synchronize();
        // _exit runs no destructors and no exit handlers, which is why the settings were written
        // out just before. It also keeps the child from returning into the benchmark's own code.
        _exit(write(ends[1], &times, sizeof times) == sizeof times ? 0 : 1);
    }
    Times times;
    // The parent must give up its writing end: otherwise read would wait forever on a child that
    // died without an answer. As it is, read meets the end of the file, and zeros are returned.
    close(ends[1]);
    if (read(ends[0], &times, sizeof times) != sizeof times) times = {};
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return times;
}

void launchTo(benchmark::State& state, double Times::*event) {
    const std::string home = makeTemporaryFolder();
    // Gives the home folder a watch; its times aren't counted.
    launchOnce(home);
    for (auto _ : state) {
        const double took = launchOnce(home).*event;
        if (took == 0) state.SkipWithError("it didn't come up");
        // The child took this time itself, so forking and the pipe aren't in it.
        state.SetIterationTime(took);
    }
    std::filesystem::remove_all(home);
}
BENCHMARK_CAPTURE(launchTo, advertising, &Times::advertising)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1);
BENCHMARK_CAPTURE(launchTo, firstFrame, &Times::firstFrame)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(1);

void memoryAtRest(benchmark::State& state) {
    constexpr Duration untilItRests = 20s;  // contacts are read after 10
    const std::string home = makeTemporaryFolder();
    launchOnce(home);
    // The data is entered by a launched application and stays in the home folder for the launch
    // that is measured.
    launchOnce(home, [](auto&) { fillWithUsualData(); });
    for (auto _ : state) state.counters["MB"] = launchOnce(home, [&](Process& phone) { phone.run(untilItRests); }).memoryAtRest;
    std::filesystem::remove_all(home);
}
BENCHMARK(memoryAtRest)->Iterations(1)->Repetitions(3);

}  // namespace
}  // namespace dulm
