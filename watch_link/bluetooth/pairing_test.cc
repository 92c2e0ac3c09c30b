/*
 * Runs the phone's side of pairing in a simulated radio world and checks what people would see and
 * what the phone remembers. A world is prepared first, then opened, which builds both ends, and
 * then run for stretches of simulated time. What the manager tells its delegate ends up as words
 * in one log, what a change of watch triggers in another, and the tests compare these as whole
 * strings, so order, repeats and silence count too. Several tests also make the disk refuse
 * writes, to see which watch the phone then holds to.
 */
#include <gmock/gmock.h>

#include "foundation/config/service_locator.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "simulator/watch/data_store.h"
#include "simulator/watch/pairing.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/bluetooth/watch_replacement.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/link_world.h"
#include "watch_link/testing/refusing_disk.h"
#include "watch_link/transport/util.h"

namespace dulm {
namespace {

/// Notes what the pairing screens would show.
struct Screens : NSObject, BXEPairingManagerDelegate {
    // Words in the order of the calls, each with a space after it; an expected string therefore
    // ends with a space as well.
    std::string log;
    void pairingManagerDidAddDeviceAtIndex(BXRPairingManager& manager, size_t index) override {
        const auto device = manager.deviceAtIndex(index);
        log += "+" + device->displayName + "=" + device->deviceID + " ";
    }
    void bluetoothPairingDidFailWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) override { note("failed", device); }
    void bluetoothPairingDidSucceedWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) override { note("paired", device); }
    void bluetoothPairingDidStartWithDevice(BXRPairingManager&, const BXRPairingDeviceRef& device) override { note("pairing", device); }
    void pairingManagerDidRestart(BXRPairingManager&) override { log += "restart "; }
    // A null device, which stands for no pairing under way, leaves the bare word without a colon.
    void note(const std::string& what, const BXRPairingDeviceRef& device) { log += what + (device ? ":" + device->displayName : "") + " "; }
    // Empties the log, so that each expectation covers only what has happened since the one
    // before.
    std::string takeLog() { return std::exchange(log, ""); }
};

// Adds one word per call and is never emptied: the full string shows that each step ran once, and
// in which order.
struct Replacement : NSObject, BXRWatchReplacementListener {
    std::string log;
    void refreshInstalledWatchFaces() override { log += "installed "; }
    void refreshFavoriteWatchFaces() override { log += "favourite "; }
    void clearWatchFaceStore() override { log += "store "; }
    void onUnpairedFromOldDevice() override { log += "packages "; }
    void clearCachedFrameImage() override { log += "frame "; }
};
// Puts the recording listener where the service locator finds it, in place of the application's
// own.
struct Application : ServiceModule {
    std::shared_ptr<Replacement> replacement = make<Replacement>();
    void configure() override { bindObject<BXRWatchReplacementListener>(replacement); }
};

// Adds the pairing screens and manager to the phone, and a watch that can confirm a pairing. Both
// are built in hooks, so the manager is null until the phone's hook has run, and a test that wants
// other parts has to change the hooks before it opens the world.
struct PairingWorld : LinkWorld {
    std::shared_ptr<Application> application = make<Application>();
    std::shared_ptr<Screens> screens = make<Screens>();
    std::shared_ptr<BXRPairingManager> manager;
    watch::Pairing* pairing = nullptr;
    int confirmed = 0;

    explicit PairingWorld(uint64_t seed = 1) : LinkWorld(seed) {
        onPhone = [this](auto&) {
            BXRServiceLocator::sharedInstance().configureWithModules({application});
            manager = make<BXRPairingManager>(screens);
        };
        onWatch = [this](auto& watch) {
            // These two bytes are what the watch is known by: the phone's list shows them in hex
            // as the id 1A2B.
            const auto pairing = make<watch::Pairing>(strong(&watch), "\x1a\x2b");
            pairing->onPaired = [this] { ++confirmed; };
            this->pairing = pairing.get();
            // Assigns the whole list, so a hook that wraps this one has to add its own parts after
            // calling it.
            watchParts = {pairing};
        };
    }
    // Looks up the item under the phone's own node id, so it finds what the phone wrote for the
    // watch. Null as long as nothing has been written there.
    std::shared_ptr<BXRDataItemInternal> fitnessSetting() {
        auto& link = BXRWearableService::sharedInstance();
        return link.dataService()->dataItemWithAppKey(*appKeyProtoForHomeApp(), "dulm://" + link.node()->nodeId() + "/fitness/settings",
                                                      false);
    }
};

TEST(Pairing, TheWatchConfirmsAndIsThePhonesWatchUntilAnotherIs) {
    PairingWorld world;
    auto& settings = BXRSettingsManager::sharedInstance();
    // Left over from an earlier watch; the pairing below has to clear it.
    settings.setPairedDeviceID("old");
    world.open();
    world.run(5s);
    EXPECT_EQ(world.screens->takeLog(), "restart restart +watch 1A2B=1A2B ");
    // Being found isn't enough: the watch gets no link before somebody picks it.
    EXPECT_FALSE(world.isConnected());
    world.manager->pairDeviceWithID("1A2B");
    ASSERT_TRUE(world.runUntil([&] { return world.isConnected(); }));
    EXPECT_EQ(world.confirmed, 1);
    EXPECT_EQ(world.screens->takeLog(), "pairing:watch 1A2B paired:watch 1A2B ");
    EXPECT_EQ(settings.connectedDeviceUUID(), "watch-radio");
    EXPECT_EQ(settings.pairedDeviceDisplayName(), "watch");
    EXPECT_FALSE(settings.pairedDeviceID());
    EXPECT_EQ(world.application->replacement->log, "installed favourite store packages frame ");
    ASSERT_TRUE(world.fitnessSetting());
    EXPECT_TRUE(valueInBundle(*world.fitnessSetting()->dataBundle(), "fitness_disabled_during_setup")->valueBoolean());
    // An unconfirmed pairing fails after some 90 s. Waiting 100 s shows that the confirmation has
    // ended that wait and no late failure reaches the screens.
    world.run(100s);
    EXPECT_EQ(world.screens->takeLog(), "");

    // Two seconds out of reach break the link, so a connection seen afterwards is a new one.
    auto leave = [&] {
        world.air->setReachable("watch-radio", false);
        world.run(2s);
        world.air->setReachable("watch-radio", true);
    };
    leave();
    EXPECT_TRUE(world.runUntil([&] { return world.isConnected(); }));
    // Coming back takes no second confirmation, as the phone still has this watch's id.
    EXPECT_EQ(world.confirmed, 1);

    // With another id in the settings the same watch stays out, and its attempts don't put its own
    // id back.
    settings.setConnectedDeviceUUID("another watch");
    leave();
    EXPECT_FALSE(world.runUntil([&] { return world.isConnected(); }, 30s));
    EXPECT_EQ(settings.connectedDeviceUUID(), "another watch");
}

/// Whoever pairs a watch anew because it was out of reach has changed something meanwhile.
TEST(Pairing, TheSameWatchOnceMoreForgetsNothing) {
    PairingWorld world;
    std::shared_ptr<watch::DataStore> store;
    // The capture copies the old hook before the assignment replaces it, so the new hook calls the
    // old one and not itself.
    world.onWatch = [&, pair = world.onWatch](auto& watch) {
        // Has to come first: it assigns watchParts and would throw out a store that had been added
        // before.
        pair(watch);
        store = make<watch::DataStore>(strong(&watch));
        store->write("watch_face/one", Data("1"));
        store->write("mutedapps/game", Data("1"));
        world.watchParts.push_back(store);
    };
    world.open();
    world.run(5s);
    const auto pair = [&] {
        // This empties the list, and the 5 s give the watch time to be found again before it is
        // picked by its id.
        world.manager->startScanIfNecessaryAndReady();
        world.run(5s);
        world.manager->pairDeviceWithID("1A2B");
        return world.runUntil([&] { return world.isConnected(); });
    };
    ASSERT_TRUE(pair());
    world.run(20s);
    // The item is deleted while the watch can't hear of it, so the deletion can reach the watch
    // only after the second pairing.
    world.air->setReachable("watch-radio", false);
    auto& items = *BXRWearableService::sharedInstance().dataService();
    ASSERT_TRUE(items.deleteDataItemWithAppKey(*appKeyProtoForHomeApp(), store->address("mutedapps/game")));
    world.air->setReachable("watch-radio", true);
    ASSERT_TRUE(pair());
    EXPECT_EQ(world.confirmed, 2);
    world.run(20s);
    // The watch has marked its own item as deleted, so the phone's change got through. Had the
    // phone started from nothing, the watch's copy would have brought the item back.
    EXPECT_TRUE(store->ownItems().at(store->address("mutedapps/game")).deleted);
    EXPECT_FALSE(items.dataItemWithAppKey(*appKeyProtoForHomeApp(), store->address("mutedapps/game"), false));
    EXPECT_TRUE(items.dataItemWithAppKey(*appKeyProtoForHomeApp(), store->address("watch_face/one"), false));
    EXPECT_EQ(BXRSettingsManager::sharedInstance().pairedDeviceDisplayName(), "Simulated watch");
    store = nullptr;
}

TEST(Pairing, AmongHundredsOfWatchesTheNearestAreListedAndNoneIsMovedByAnother) {
    PairingWorld world;
    world.open();
    const auto show = [&](int number, int signalStrength) {
        RadioAdvertisement watch{"watch " + std::to_string(number)};
        // Number 302 gives the bytes 4 and 3. The first byte stays below 16 and so makes a single
        // hex digit, which keeps the ids apart although they are written without leading zeros.
        // The last byte stays 0, as none of these watches gives up a pairing.
        watch.manufacturerData = Data(std::string("\xff\xff") + char(1 + number / 100) + char(1 + number % 100) + '\0');
        watch.signalStrength = signalStrength;
        world.air->radio(watch.name)->advertise(watch);
        world.run(2s);
    };
    const auto list = [&] {
        // The names are asked for by growing index until the manager returns none, which marks the
        // end of the list.
        std::vector<std::string> names;
        while (const auto name = world.manager->displayNameForDeviceAtIndex(names.size())) names.push_back(*name);
        return names;
    };
    // The product is taken modulo 30 before the subtraction, so the signals lie between -60 and
    // -89 dBm: number 1 gets -67, number 5 gets -65. As 7 and 30 share no factor, each strength
    // comes up ten times among the 300, in mixed order.
    for (int number = 0; number < 300; ++number) show(number, -60 - number * 7 % 30);
    const auto crowd = list();
    EXPECT_EQ(crowd.size(), BXRPairingManager::mostDevices);
    // Weaker than the whole crowd, so a full list has no place for it.
    show(300, -95);
    EXPECT_EQ(list(), crowd);
    // Stronger than the whole crowd, so it has to take somebody's place.
    show(301, -40);
    const auto withOwn = list();
    ASSERT_EQ(withOwn.size(), crowd.size());
    // Finds the first place where the lists differ. Both have the same length, so checking one
    // iterator against its end is enough for both.
    const auto [before, now] = std::mismatch(crowd.begin(), crowd.end(), withOwn.begin());
    ASSERT_NE(now, withOwn.end());
    EXPECT_EQ(*now, "watch 301");
    // Behind that place nothing has changed: the newcomer took over one row and moved no other, so
    // a finger on its way to a row still meets the same watch.
    EXPECT_TRUE(std::equal(before + 1, crowd.end(), now + 1));

    // As weak as number 300, which was turned away; only the picked name makes the difference.
    BXRSettingsManager::sharedInstance().setPickedDeviceName("watch 302");
    show(302, -95);
    EXPECT_THAT(list(), testing::Contains("watch 302")) << "the user's own";
    for (int number = 0; number <= 302; ++number) world.air->radio("watch " + std::to_string(number))->stopAdvertising();
    // Time for the silent watches to count as gone; after that even -99 dBm, the weakest here,
    // gets a place.
    world.run(20s);
    show(303, -99);
    EXPECT_THAT(list(), testing::Contains("watch 303")) << "the crowd has gone";
}

TEST(Pairing, ASearchRestsWhileNobodyLooksAndLetsTheOldWatchBack) {
    PairingWorld world;
    world.open();
    world.run(5s);
    world.manager->pairDeviceWithID("1A2B");
    ASSERT_TRUE(world.runUntil([&] { return world.isConnected(); }));
    // While this search runs, the phone doesn't show itself to the watch that it has, so the watch
    // can't return within the 30 s below.
    world.manager->startScanIfNecessaryAndReady();
    world.air->setReachable("watch-radio", false);
    world.run(2s);
    world.air->setReachable("watch-radio", true);
    EXPECT_FALSE(world.runUntil([&] { return world.isConnected(); }, 30s));
    world.screens->takeLog();

    auto& application = UIApplication::sharedApplication();
    application.enterBackground();
    EXPECT_TRUE(world.runUntil([&] { return world.isConnected(); }));
    RadioAdvertisement newWatch{"new 0505"};
    // The length is given because the bytes end in a zero, at which a plain C string would stop.
    newWatch.manufacturerData = Data(std::string("\xff\xff\5\5\0", 5));
    world.air->radio("new")->advertise(newWatch);
    world.run(5s);
    // The new watch has been advertising for 5 s, but in the background nobody looks for it.
    EXPECT_EQ(world.screens->takeLog(), "");
    application.enterForeground();
    world.run(5s);
    // No restart in the log: the search went on with its old list, and the new watch came in below
    // the first.
    EXPECT_EQ(world.screens->takeLog(), "+new 0505=55 ") << "below what a finger may be on its way to";
    EXPECT_EQ(world.manager->displayNameForDeviceAtIndex(0), "watch 1A2B");

    // Behind this id is only an advertisement, so the pairing can end only by itself. The 100 s
    // below leave room for the 90 s or so that this may take.
    world.manager->pairDeviceWithID("55");  // and nobody confirms
    application.enterBackground();
    world.air->setReachable("watch-radio", false);
    world.run(2s);
    world.air->setReachable("watch-radio", true);
    EXPECT_TRUE(world.runUntil([&] { return world.isConnected(); }, 100s));
}

TEST(Pairing, ARefusedWatchDoesNotTakeTheOldOnesPlace) {
    LinkWorld world;
    world.open();
    ASSERT_TRUE(world.runUntil([&] { return world.isConnected(); }));
    auto& settings = BXRSettingsManager::sharedInstance();
    settings.setPairedDeviceDisplayName("Dulm One");
    // The other radio needs a listener, but its answers don't matter here; the test reads the
    // phone's settings instead.
    struct Deaf : NSObject, BluetoothRadioListener {};
    const auto ear = make<Deaf>();
    const auto other = world.air->radio("another watch");
    other->setListener(BluetoothRadio::Central, ear, mainQueue());
    other->connect("phone-radio");
    world.run(1s);
    // Goes with the order in which the controller publishes its characteristics; adding or moving
    // one there changes this number.
    constexpr uint16_t confirmation = 15;  // the fifth characteristic's value
    auto& files = NSFileManager::defaultManager();
    // Reads the confirmation characteristic as a strange watch would, with the given disk error in
    // force for that second, and returns the watch and the name that the phone then holds.
    auto confirm = [&](uint16_t offset, int diskError) {
        files.setWriteFault([=](auto&) { return diskError; });
        other->send(BluetoothRadio::Central, "phone-radio", att::Writer(att::ReadBlobRequest).u16(confirmation).u16(offset));
        world.run(1s);
        files.setWriteFault(nullptr);
        return settings.connectedDeviceUUID().value_or("") + ", " + settings.pairedDeviceDisplayName().value_or("");
    };
    world.expectComplaint("isn't saved yet");
    // A read from offset 1 is the continuation of an earlier one and doesn't count as a
    // confirmation.
    EXPECT_EQ(confirm(1, 0), "watch-radio, Dulm One");
    // The disk is full, so the new id can't be saved. The phone then keeps the old watch along
    // with its name and its link.
    EXPECT_EQ(confirm(0, ENOSPC), "watch-radio, Dulm One");
    EXPECT_TRUE(world.isConnected());
    // The same read with a working disk switches the phone over, and the old watch's name goes,
    // which leaves nothing after the comma.
    EXPECT_EQ(confirm(0, 0), "another watch, ");
}

/// A program that dies in the middle of a pairing leaves what it has saved last.
TEST(Pairing, TheDiskAlwaysKnowsOneWatchOrTheOther) {
    Lock lock;  // more than one thread saves
    // Collects over all seeds which watch the settings file named whenever something was about to
    // be written.
    std::set<std::string> saved;
    for (uint64_t seed = 1; seed <= uint64_t(seeds(20)); ++seed) {
        PairingWorld world(seed);
        BXRSettingsManager::sharedInstance().setConnectedDeviceUUID("old watch");
        // Puts the old watch on disk before anybody looks; otherwise the first look could find
        // neither.
        NSUserDefaults::standardUserDefaults().synchronize();
        auto& files = NSFileManager::defaultManager();
        const std::string settings = files.libraryFolder() + "/Preferences/Standard.plist";
        // Serves as an observer here: it reads the settings as they lie on disk at that moment,
        // and returning 0 lets the write go ahead.
        files.setWriteFault([&](auto&) {
            const auto bytes = files.read(settings);
            const Value known = bytes ? valueFromPropertyList(*bytes).valueOr({}) : Value();
            const std::lock_guard guard(lock);
            saved.insert(known[BXRSettingsManager::connectedDeviceUUIDKey].string());
            return 0;
        });
        world.open();
        world.run(5s);
        world.manager->pairDeviceWithID("1A2B");
        EXPECT_TRUE(world.runUntil([&] { return world.isConnected(); }));
        // The observer refers to locals of this round, so it has to go before they do.
        files.setWriteFault(nullptr);
    }
    // Equality asks for both: no moment with another value or none, and at least one look before
    // and one after the change.
    EXPECT_EQ(saved, (std::set<std::string>{"old watch", "watch-radio"}));
}

/// The new watch has to wait until the disk lets go of what was meant for the old one.
TEST(Pairing, TheNewWatchGetsNothingOfTheOldOnes) {
    int error = 0;
    // Reads error anew at each call, so the test can let the disk fail and recover later. Both are
    // declared before the world and so outlive it.
    RefusingDisk disk([&](const std::string& what) { return what == "data items" ? error : 0; });
    PairingWorld world;
    BXRSettingsManager::sharedInstance().setConnectedDeviceUUID("old watch");
    bool hearsOfOldOnes = false;
    world.onWatch = [&, pair = world.onWatch](auto& watch) {
        pair(watch);
        const auto store = make<watch::DataStore>(strong(&watch));
        // Old items are known by the last part of their path; the assets made here all belong to
        // old items, so any asset at all counts.
        store->onItem = [&](const std::string& path, auto&) { hearsOfOldOnes |= path.find("/old") != path.npos; };
        store->onAsset = [&](auto&) { hearsOfOldOnes = true; };
        world.watchParts.push_back(store);
    };
    world.open();
    auto& link = BXRWearableService::sharedInstance();
    const auto old = make<BXRDataItemInternal>("dulm://" + link.node()->nodeId() + "/watch_face/old");
    const auto picture = make<BXRAsset>(Data("a picture"), BXRUtil::computeDigest(Data("a picture")));
    old->putAssetWithKey("0", picture);
    ASSERT_TRUE(link.dataService()->setDataItem(old, *appKeyProtoForHomeApp()));
    link.assetTransport()->onAssetAdded(picture, *appKeyProtoForHomeApp());  // still under way when the old watch was lost
    // Only files below the assets folder fail, so the package's picture can't be stored and the
    // package stays waiting as unwritten.
    NSFileManager::defaultManager().setWriteFault([](auto& path) { return path.find("/assets/") == path.npos ? 0 : ENOSPC; });
    const auto package = make<BXRDataItemInternal>(addressOfPhonesItem("/package_manager/package/old"));
    package->putAssetWithKey("0", make<BXRAsset>(Data("its bytes"), BXRUtil::computeDigest(Data("its bytes"))));
    mirrorItem(package);
    EXPECT_FALSE(mirroredItemIsWritten(package->path()));
    world.run(5s);
    // From here on the phone can't save its data items either, and so can't drop the old watch's.
    error = ENOSPC;
    world.manager->pairDeviceWithID("1A2B");
    ASSERT_TRUE(world.runUntil([&] { return world.isConnected(); }));
    world.run(90s);
    // The new watch is linked, yet after 90 s none of the clean-up steps has run, as the old items
    // are still on disk.
    EXPECT_EQ(world.application->replacement->log, "");
    error = 0;
    world.run(3min);
    EXPECT_EQ(world.application->replacement->log, "installed favourite store packages frame ");
    // Lifted last, to let the waiting package go ahead if it were still there; it must not turn up
    // at the new watch.
    NSFileManager::defaultManager().setWriteFault(nullptr);
    world.run(3min);
    EXPECT_FALSE(hearsOfOldOnes);
    EXPECT_TRUE(world.fitnessSetting());
}

TEST(Pairing, FailsWhenTheWearerGivesUpOrNobodyConfirms) {
    PairingWorld world;
    world.onWatch = nullptr;  // some other watch links; those below only show themselves
    world.open();
    const auto shown = world.air->radio("new");
    auto show = [&](const std::string& name, std::string_view bytes) {
        // The view carries its length, so a zero at the end of the bytes, which means that the
        // watch hasn't given up, is kept.
        RadioAdvertisement advertisement{name};
        advertisement.manufacturerData = Data(std::string(bytes));
        shown->advertise(advertisement);
        world.run(2s);
        return world.screens->takeLog();
    };
    using namespace std::string_view_literals;
    // The first two bytes name another maker, so the watch isn't listed; the restarts come from
    // opening the world.
    EXPECT_EQ(show("other maker", "\xff\xfe\1\2\3"sv), "restart restart ");
    // One byte too many, and the watch is passed over.
    EXPECT_EQ(show("too long", "\xff\xff\1\2\3\4"sv), "");
    // The id is the two bytes in hex without leading zeros: 5 and 0x10 make 510.
    EXPECT_EQ(show("Model X 0510", "\xff\xff\5\x10\0"sv), "+Model X 0510=510 ");
    // 0x51 and 0 make 510 too, so this counts as the watch that is already listed.
    EXPECT_EQ(show("same id", "\xff\xff\x51\0\0"sv), "");
    // A byte from 0x80 on is written as a negative number: 0x80 turns into FFFFFF80, and the 1
    // follows.
    EXPECT_EQ(show("signed", "\xff\xff\x80\1\0"sv), "+signed=FFFFFF801 ");
    EXPECT_EQ(world.manager->numberOfDevices(), 2u);
    EXPECT_FALSE(world.manager->displayNameForDeviceAtIndex(2));

    BXRSettingsManager::sharedInstance().setConnectedDeviceUUID({});
    world.manager->pairDevice(world.manager->deviceAtIndex(0));
    // Another watch's advertisement neither ends the pairing nor enters the list meanwhile.
    EXPECT_EQ(show("unknown", "\xff\xff\1\1\0"sv), "pairing:Model X 0510 ");
    EXPECT_EQ(show("Model X 0510", "\xff\xff\5\x10\0"sv), "");
    // The last byte went from 0 to 1, by which the watch says that its wearer has given up.
    EXPECT_EQ(show("Model X 0510", "\xff\xff\5\x10\1"sv), "failed:Model X 0510 ");
    // Past the time limit of the pairing that has failed, to show that it isn't reported twice.
    world.run(100s);
    EXPECT_EQ(world.screens->takeLog(), "");
    world.manager->retryPairingForMostRecentDevice();
    // Together with the 2 s below this brackets the time limit: still waiting at 89 s, failed by
    // 91 s.
    world.run(89s);
    EXPECT_EQ(world.screens->takeLog(), "pairing:Model X 0510 ");
    world.run(2s);
    EXPECT_EQ(world.screens->takeLog(), "failed:Model X 0510 ");
    world.manager->startScanIfNecessaryAndReady();
    EXPECT_EQ(world.screens->takeLog(), "restart ");
    EXPECT_EQ(world.manager->numberOfDevices(), 0u);
}

TEST(Pairing, ASearchGoesOnAfterAPairingThatWasGivenUp) {
    // A pairing is given up either by a new search or by Bluetooth going off and on; both have to
    // leave a search that goes on.
    for (const bool byBluetooth : {false, true}) {
        SCOPED_TRACE(byBluetooth);
        PairingWorld world;
        world.open();
        world.run(5s);
        // Out of reach, so that the watch can't confirm before the pairing is given up.
        world.air->setReachable("watch-radio", false);
        world.manager->pairDeviceWithID("1A2B");
        world.run(5s);
        if (!byBluetooth) world.manager->startScanIfNecessaryAndReady();
        auto& application = UIApplication::sharedApplication();
        application.enterBackground();
        if (byBluetooth) {
            const auto radio = std::static_pointer_cast<MemoryRadio>(BluetoothRadio::current());
            radio->setPoweredOn(false);
            world.run(1s);
            radio->setPoweredOn(true);
        }
        world.run(1s);
        world.screens->takeLog();
        application.enterForeground();
        world.air->setReachable("watch-radio", true);
        // Longer than the abandoned pairing would have lasted, so a forgotten timer would add a
        // failure to the log.
        world.run(100s);
        EXPECT_EQ(world.screens->takeLog(), "restart restart +watch 1A2B=1A2B ");
    }
}

}  // namespace
}  // namespace dulm
