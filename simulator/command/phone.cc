#include "app/launch.h"
#include "platform/base/encoding.h"
#include "platform/calendar/event_store.h"
#include "platform/location/location_service.h"
#include "platform/sockets/machine_network.h"
#include "platform/storage/file_manager.h"
#include "platform/system/added_resources.h"
#include "platform/system/address_book.h"
#include "platform/system/bundle.h"
#include "platform/system/network_settings.h"
#include "platform/system/notification_center.h"
#include "platform/system/other_applications.h"
#include "platform/ui/system_views/system_windows.h"
#include "platform/ui/testing/user.h"
#include "simulator/command/program.h"
#include "simulator/gallery/gallery.h"
#include "simulator/services/speech_server.h"
#include "simulator/tour/tour.h"
#include "simulator/window/phone_window.h"
#include "ui/kit/core/registration.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr Duration betweenLooksForAWatch = 200ms;

/// Tells in plain words what becomes of the link, and notes what the watch writes.
struct LinkReporter : NSObject, BXRConnectionListener, BXRDataItemListener {
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override {
        if (record->sourceNodeId() != BXRWearableService::sharedInstance().node()->nodeId())
            note((record->isDeleted() ? "the watch has removed " : "the watch has written ") + record->dataItem()->relativePath());
    }
    void onPeerConnecting() override { say("a watch opens the link"); }
    void onPeerConnected() override {
        const auto watch = BXRWearableService::sharedInstance().queueWriter()->peerConnectedInfo();
        say("connected to watch " + (watch ? watch->nodeName() : "?"));
    }
    void onPeerDisconnected() override { say("the watch is gone; waiting for it"); }
};

/// A phone that has never had calendars or contacts gets a few.
static void giveSample(const std::string& name, const std::string& folder) {
    auto& files = NSFileManager::defaultManager();
    if (files.attributes(folder)) return;  // also a link, which may lead to a network that is gone
    const auto sample = files.read(NSBundle::mainBundle().resourcePath + "/Simulator/" + name);
    Result<> given = sample ? files.makeFolder(folder) : sample.error();
    if (given) given = files.write(*sample, pathAppending(folder, name));
    say(given ? "samples, yours to change, lie in " + folder : name + ": " + given.error().localizedDescription());
}

static bool setOutOnTrack(const std::optional<std::string>& chosen) {
    const std::string path = chosen.value_or(NSBundle::mainBundle().resourcePath + "/Simulator/walk.gpx");
    const auto gpx = NSFileManager::defaultManager().read(path);
    const auto track = gpx ? trackFromGPX(*gpx) : gpx.error();
    if (track)
        LocationService::current().replay(withSteps(*track));
    else
        say(path + ": " + track.error().localizedDescription());
    return bool(track);
}

static void leadPhoneToServices() {
    constexpr uint16_t nobodysPort = 1;  // without services their names are refused here, and never asked for elsewhere
    const Value note = noteOf("services");
    auto& settings = NetworkSettings::current();
    const auto portOf = [&](const char* door) { return note[door].isNull() ? nobodysPort : uint16_t(note[door].int64()); };
    settings.lead("test", 80, {ownAddress, portOf("http")});
    settings.lead("test", 443, {ownAddress, portOf("https")});
    services::SpeechServer::leadPhoneTo({portOf("speechStream"), portOf("speechWeb")}, ownAddress);
    if (!note["authority"].isNull()) settings.trustAuthority(note["authority"].string());
}

/// The services sign new configuration with a key of their own, which doesn't come with the program.
static void trustConfigurationOfServices() {
    const auto certificate = bytesFromBase64(noteOf("services")["configuration"].string());
    if (!certificate || certificate->empty()) return;
    auto& files = NSFileManager::defaultManager();
    const std::string folder = pathAppending(files.libraryFolder(), "Resources");
    Result<> written = files.makeFolder(folder);
    if (written) written = files.write(Data(*certificate), pathAppending(folder, "Dulm.der"));
    if (!written) return say("no new configuration will be trusted: " + written.error().localizedDescription());
    shared<AddedResources>().path = folder;
}

static void reportOnTheLink() {
    const auto reporter = strong(&shared<LinkReporter>());
    auto& link = BXRWearableService::sharedInstance();
    link.attachToEveryLink(reporter.get(), [known = std::weak_ptr(reporter), &link] {
        link.addConnectionListenerForMainQueue(known.lock());
        link.dataService()->addDataItemListener(known.lock());
    });
}

/// What can't be read of the user's own calendars and contacts would be missing without a word.
static void reportOnOwnFiles() {
    NSNotificationCenter::defaultCenter().addObserver(UsersFileWasReadNotification, nullptr, mainQueue(),
                                                      [told = std::map<std::string, std::string>()](const NSNotification& read) mutable {
                                                          const Value file(read.userInfo);
                                                          const std::string path = file["path"].string(), fault = file["fault"].string();
                                                          if (std::exchange(told[path], fault) != fault && !fault.empty())
                                                              say(path + ": " + fault);
                                                      });
}

/// Whoever looks at the window is told there, or the button that they have pressed would seem dead.
static void reportOnOpenedAddresses(bool onScreen) {
    const auto report = [onScreen](const NSNotification& opened) {
        const std::string what = "another application would open " + Value(opened.userInfo)["url"].string();
        say(what);
        if (onScreen) FUEHUDManager::showMessage(FUEHUDMessage::messageWithText("On a phone, " + what));
    };
    NSNotificationCenter::defaultCenter().addObserver(&shared<LinkReporter>(), OtherApplicationDidOpenURLNotification, nullptr, report);
}

static void switchBetweenFrontAndBackground() {
    UIApplication& application = UIApplication::sharedApplication();
    const bool isBehind = application.applicationState() == UIApplication::Background;
    say(isBehind ? "the application comes to the front" : "the application goes to the background");
    if (isBehind)
        application.enterForeground();
    else
        application.enterBackground();
}

static void showPhone(const std::optional<std::string>& watch) {
    const auto opened = openPhoneWindow([] { endProgram(0); });
    if (opened) return say("the screen shows in a window: the mouse is the finger, Escape goes back, F2 turns the phone");
    say(opened.error().localizedDescription() + ", so nobody sees the screen");
    if (BXRPairingManager::isPairedToTessalineDevice()) return;
    say((watch ? *watch : "the first watch that the pairing screen lists") + " will be picked");
    while (!BXRPairingManager::isPairedToTessalineDevice() && !programIsEnding()) {
        User().tap(watch.value_or("watch 0"));
        Process::current().run(betweenLooksForAWatch);
    }
}

int runPhone(const Options& options) {
    return runProgram("phone", options, [&] {
        if (!occupyHome() || !setOutOnTrack(options.track)) return endProgram(cantStart);
        giveSample("Home.ics", EKEventStore::folder());
        giveSample("Friends.vcf", ABAddressBook::folder());
        leadPhoneToServices();
        trustConfigurationOfServices();
        reportOnOwnFiles();
        launchApplication();
        showSystemWindows();
        reportOnTheLink();
        reportOnOpenedAddresses(!options.once);

        if (options.once) {
            NetworkSettings::current().lead(tour::wearersHost, 80, {ownAddress, wearersPort});
            return endProgram(takeTour({say, programIsEnding, options.screenshots}) ? 0 : 1);
        }
        whenKeyIsPressed([](char key) {
            if (key == 'b') switchBetweenFrontAndBackground();
        });
        showPhone(options.watch);
    });
}

int runGallery(const Options& options) {
    return runProgram("gallery", options, [] {
        NSFileManager::defaultManager().useThrowawayHome();
        registerKitClasses();
        showGallery();
        const auto opened = openPhoneWindow([] { endProgram(0); });
        if (opened) return;
        say(opened.error().localizedDescription() + "; --screenshot FOLDER keeps pictures of the gallery");
        endProgram(1);
    });
}

}  // namespace dulm
