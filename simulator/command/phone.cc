#include "app/launch.h"
#include "platform/graphics/image.h"
#include "platform/location/location_service.h"
#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/system/network_settings.h"
#include "platform/ui/window.h"
#include "simulator/command/program.h"
#include "simulator/gallery/gallery.h"
#include "simulator/tour/tour.h"
#include "simulator/window/phone_window.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/wearable_service.h"

namespace dulm {

/// In place of the pairing screens: takes the first watch that waits to be paired.
struct FirstWatch : NSObject, BXEPairingManagerDelegate {
    std::shared_ptr<BXRPairingManager> manager;
    void look() { manager = make<BXRPairingManager>(weak(this)); }
    void pairingManagerDidAddDeviceAtIndex(BXRPairingManager& found, size_t index) override {
        found.pairDevice(found.deviceAtIndex(index));
    }
    void bluetoothPairingDidStartWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) override {
        say("found watch \"" + device->displayName + "\", pairing");
    }
    void bluetoothPairingDidFailWithDevice(BXRPairingManager& failed, const BXRPairingDeviceRef&) override {
        failed.startScanIfNecessaryAndReady();
    }
    void bluetoothPairingDidSucceedWithDevice(BXRPairingManager&, const BXRPairingDeviceRef&) override {
        say("paired");
        mainQueue()->async(weakly(this, [this] { manager = nullptr; }));
    }
    void pairingManagerDidRestart(BXRPairingManager&) override {}
};

/// Tells in plain words what becomes of the link, and what the watch writes.
struct LinkReporter : NSObject, BXRConnectionListener, BXRDataItemListener {
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override {
        if (record->sourceNodeId() != BXRWearableService::sharedInstance().node()->nodeId())
            say((record->isDeleted() ? "the watch has removed " : "the watch has written ") + record->dataItem()->relativePath());
    }
    void onPeerConnecting() override { say("a watch opens the link"); }
    void onPeerConnected() override {
        const auto watch = BXRWearableService::sharedInstance().queueWriter()->peerConnectedInfo();
        say("connected to watch " + (watch ? watch->nodeName() : "?"));
    }
    void onPeerDisconnected() override { say("the watch is gone; waiting for it"); }
};

/// Something to see on the watch while few features write to it: a text and a picture.
static void greetWatch(BXRWearableService& service) {
    const auto item = make<BXRDataItemInternal>("dulm://" + service.node()->nodeId() + "/greeting/hello");
    auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(BXRDataBundleUtil::buildStringFieldWithName("text", "Hello, watch!"));
    if (const auto picture = UIImage(std::make_shared<Bitmap>(240, 240)).pngRepresentation())
        bundle->fieldArray().add(
            BXRDataBundleUtil::buildAssetIndexFieldWithName("picture", BXRDataBundleUtil::addAssetData(*picture, *item)));
    item->setData(bundle->data());
    if (const auto stored = service.dataService()->setDataItem(item, *appKeyProtoForHomeApp()); !stored)
        say("no greeting for the watch: " + stored.error().localizedDescription());
}

static bool setOutOnTrack(const std::optional<std::string>& chosen) {
    const std::string path = chosen.value_or(NSBundle::mainBundle().resourcePath + "/Simulator/walk.gpx");
    const auto gpx = NSFileManager::defaultManager().read(path);
    const auto track = gpx ? trackFromGPX(*gpx) : gpx.error();
    if (track)
        LocationService::current().replay(*track);
    else
        say(path + ": " + track.error().localizedDescription());
    return bool(track);
}

static void leadPhoneToServices() {
    constexpr uint16_t nobodysPort = 1;  // without services their names are refused here, and never asked for elsewhere
    const Value note = noteOf("services");
    auto& settings = NetworkSettings::current();
    for (const auto& [scheme, port] : {std::pair("http", 80), std::pair("https", 443)})
        settings.lead("test", uint16_t(port), {"127.0.0.1", note[scheme].isNull() ? nobodysPort : uint16_t(note[scheme].int64())});
    if (!note["authority"].isNull()) settings.trustAuthority(note["authority"].string());
}

/// With the gallery in it, as long as the application has no screens.
static void showPhone() {
    if (!openPhoneWindow([] { endProgram(0); })) return;
    say("the screen shows in a window: the mouse is the finger, Escape goes back, F2 turns the phone");
    if (UIScreen::mainScreen().windows().empty()) showGallery();
}

int runPhone(const Options& options) {
    return runProgram("phone", options, [&] {
        if (!setOutOnTrack(options.track)) return endProgram(1);
        leadPhoneToServices();
        launchApplication();
        const auto reporter = make<LinkReporter>();
        Process::current().hold(reporter);

        auto& service = BXRWearableService::sharedInstance();
        service.addConnectionListenerForMainQueue(reporter);
        service.dataService()->addDataItemListener(reporter);
        greetWatch(service);
        say("offering the watch service");

        const auto pairing = make<FirstWatch>();
        Process::current().hold(pairing);
        if (!BXRPairingManager::isPairedToTessalineDevice()) pairing->look();
        if (!options.once) return showPhone();
        const auto portOfWatch = [] { return uint16_t(noteOf("watch")["http"].int64()); };
        endProgram(takeTour({say, portOfWatch, options.screenshots}) ? 0 : 1);
    });
}

}  // namespace dulm
