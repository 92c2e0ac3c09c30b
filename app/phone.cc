/*
 * Runs the phone as a program without screens for pairing. Setup goes from logging through the
 * application and its fetching to the wearable service, and after that everything happens in
 * callbacks on LinkReporter and FirstWatch, which the process holds. The service has to be
 * initialized before the greeting is stored, because the greeting's address contains its node ID.
 * LinkReporter's wasConnected decides whether an already paired phone looks for a watch again.
 */
#include "app/program.h"
#include "fetcher/config_fetch.h"
#include "fetcher/start.h"
#include "foundation/config/flags.h"
#include "foundation/logging/log_component.h"
#include "foundation/logging/logger.h"
#include "platform/graphics/image.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "ui/kit/core/registration.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/ble_regression.h"
#include "watch_link/settings/oem_customizations.h"
#include "watch_link/transport/queue_writer.h"
#include "watch_link/transport/wearable_service.h"

namespace dulm {

constexpr Duration patienceWithWatch = 15s;
constexpr Duration configUpdatesAfterLaunch = 5s;  // there is enough else to do at first

/// In place of the pairing screens: takes the first watch that waits to be paired.
struct FirstWatch : NSObject, BXEPairingManagerDelegate {
    std::shared_ptr<BXRPairingManager> manager;
    // The manager gets only a weak reference to its delegate, so the two don't keep each other
    // alive; somebody else has to hold this object.
    void look() { manager = make<BXRPairingManager>(weak(this)); }
    void pairingManagerDidAddDeviceAtIndex(BXRPairingManager& found, size_t index) override {
        found.pairDevice(found.deviceAtIndex(index));
    }
    void bluetoothPairingDidStartWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) override {
        say("found watch \"" + device->displayName + "\", pairing");
    }
    void bluetoothPairingDidFailWithDevice(BXRPairingManager& failed, const BXRPairingDeviceRef&) override {
        // Without a new scan, one failed attempt would end the search.
        failed.startScanIfNecessaryAndReady();
    }
    void bluetoothPairingDidSucceedWithDevice(BXRPairingManager&, const BXRPairingDeviceRef&) override {
        say("paired");
        // The manager is still in the middle of calling this method. Released here at once, it
        // could be destroyed under its own feet, so that waits for a later turn of the main queue.
        mainQueue()->async(weakly(this, [this] { manager = nullptr; }));
    }
    void pairingManagerDidRestart(BXRPairingManager&) override {}
};

/// Tells in plain words what becomes of the link, and what the watch writes.
struct LinkReporter : NSObject, BXRConnectionListener, BXRDataItemListener {
    // wasConnected is never set back: it tells whether there was a connection at any time in this
    // run, not whether there is one now.
    bool once, wasConnected = false;
    explicit LinkReporter(bool once) : once(once) {}
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override {
        // Changes that come from the phone's own node, such as the greeting, are not news from the
        // watch and are passed over.
        if (record->sourceNodeId() != BXRWearableService::sharedInstance().node()->nodeId())
            say((record->isDeleted() ? "the watch has removed " : "the watch has written ") + record->dataItem()->relativePath());
    }
    void onPeerConnecting() override { say("a watch opens the link"); }
    void onPeerConnected() override {
        const auto watch = BXRWearableService::sharedInstance().queueWriter()->peerConnectedInfo();
        say("connected to watch " + (watch ? watch->nodeName() : "?"));
        wasConnected = true;
    }
    void onPeerDisconnected() override {
        // Returns before the message, since nobody waits for the watch any more.
        if (once) return endProgram(0);  // the watch has all that it wanted
        say("the watch is gone; waiting for it");
    }
};

static void followNotifications(NSObject* observer) {
    auto on = [&](const char* name, Job handle) {
        // The block outlives this function, so it copies the handler instead of referring to it.
        // Whichever thread posts the notification, the handler goes through the main queue.
        NSNotificationCenter::defaultCenter().addObserver(observer, name, nullptr, [handle](auto&) { mainQueue()->perform(handle); });
    };
    on(UIApplicationDidBecomeActiveNotification, BXEiOS10BLERegression::notifyUserIfRequired);
    on("kTessalineImportOEMCustomizationsNotification", [] { bxr_OEMCustomizationsImportPromise(NSUserDefaults::standardUserDefaults()); });
    on("kTessalineClearOEMCustomizationsNotification", [] { bxr_clearOEMCustomizations(NSUserDefaults::standardUserDefaults()); });
}

/// Something to see on the watch while few features write to it: a text and a picture.
static void greetWatch(BXRWearableService& service) {
    // The item comes before the bundle's fields because the picture is added to the item itself;
    // the bundle only gets a field that refers to it. The bundle's data is taken last, when it has
    // all fields.
    const auto item = make<BXRDataItemInternal>("dulm://" + service.node()->nodeId() + "/greeting/hello");
    auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(BXRDataBundleUtil::buildStringFieldWithName("text", "Hello, watch!"));
    // If no PNG can be made, the greeting goes out with its text alone.
    if (const auto picture = UIImage(std::make_shared<Bitmap>(240, 240)).pngRepresentation())
        bundle->fieldArray().add(
            BXRDataBundleUtil::buildAssetIndexFieldWithName("picture", BXRDataBundleUtil::addAssetData(*picture, *item)));
    item->setData(bundle->data());
    // A greeting that can't be stored is reported and otherwise ignored; the phone goes on
    // offering its service.
    if (const auto stored = service.dataService()->setDataItem(item, *appKeyProtoForHomeApp()); !stored)
        say("no greeting for the watch: " + stored.error().localizedDescription());
}

/// Newer configuration files count only when they are signed: without the key to check that, none is fetched.
static void startConfigUpdates() {
    const auto manifest = make<XNResourceSignatureStoreDescriptor>("manifest.plist");
    if (!NSBundle::mainBundle().pathForResource(manifest->certificateFileName, "")) return;
    // Reachability is judged by the host of the default search domain, and the updater works with
    // that same object.
    const auto network = make<VRNReachability>(std::string(NSURL::fromString(BXRFlags::flags().quembaSearchDefaultDomain()).host()));
    network->start();
    make<XNConfigBackgroundUpdater>(manifest, network, fetchConfigFile)->start();
}

int runPhone(const Options& options) {
    return runProgram("phone", options, [&] {
        BVKLogger::setSharedLogger(BVKLogger::BXRLogger());
        BXRLogComponent::loadLogToConsoleChangesFromUserDefaults();
        const auto reporter = make<LinkReporter>(options.once);
        // Keeps the reporter alive after this block has returned, as the link and the
        // notifications go on calling it.
        Process::current().hold(reporter);
        followNotifications(reporter.get());
        registerKitClasses();
        UIApplication::sharedApplication().finishLaunching();
        startFetching();
        mainQueue()->after(configUpdatesAfterLaunch, startConfigUpdates);

        auto& service = BXRWearableService::sharedInstance();
        service.initializeIfNecessary();
        // Both listeners are in place before the greeting is written and before any search for a
        // watch starts, so the reporter misses nothing of what follows.
        service.addConnectionListenerForMainQueue(reporter);
        service.dataService()->addDataItemListener(reporter);
        greetWatch(service);
        say("offering the watch service");

        const auto pairing = make<FirstWatch>();
        Process::current().hold(pairing);
        // A phone that was never paired looks for a watch at once. Otherwise the known watch gets
        // its time to come back first.
        if (!BXRPairingManager::isPairedToTessalineDevice()) return pairing->look();
        // Checked just once. A watch that connects after 10 seconds and leaves after 12 still
        // counts as known, and no search starts; one that hasn't come within 15 seconds is looked
        // for as if it were new.
        mainQueue()->after(patienceWithWatch, [pairing, reporter] {
            if (!reporter->wasConnected) pairing->look();  // it may have forgotten us
        });
    });
}

}  // namespace dulm
