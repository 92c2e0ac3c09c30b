/*
 * Runs the phone's wearable service against a simulated watch, over radio held in memory and in
 * simulated time, and checks that both end up with the same items and assets. DataWorld owns both
 * sides and the means to disturb them: the radio can go out of reach, packets can be lost, the
 * disk can refuse or die, and either side can be ended and started again. A test changes something
 * on one or both sides, lets the world run, and then compares the stores. The last test draws such
 * events at random, from a seed that can be repeated.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <fstream>

#include "foundation/config/file_paths.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/bluetooth/testing/memory_air.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/testing/folder.h"
#include "simulator/watch/data_store.h"
#include "watch_link/data/data_transport.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/refusing_disk.h"
#include "watch_link/testing/stores_compared.h"
#include "watch_link/wearable_service.h"

namespace dulm {
namespace {

/// A phone that can be killed and started again, and a watch that goes on.
struct DataWorld {
    // The watch is launched before the phone. No simulated time is run here, so a test can still
    // act before the two have had time to meet.
    explicit DataWorld(uint64_t seed) : engine(seed) {
        startWatch();
        startPhone();
    }
    // Both processes end here, while the disk, the air and the home folder they use still exist.
    ~DataWorld() {
        endWatch();
        phone.reset();
    }

    // Each start makes an empty store, so ending and starting the watch amounts to a reset. With
    // the default name it keeps its node, and its items keep their addresses. Another name makes
    // it another node.
    void startWatch(const std::string& node = "watch") {
        watchProcess = Process::launch(engine, "watch", [this, node] {
            BluetoothRadio::setCurrent(air->radio("watch-radio"));
            watch = make<watch::Watch>(node);
            store = make<watch::DataStore>(watch);
            watch->start();
        });
    }
    /// With all that it had.
    void endWatch() {
        // The objects are released on the watch's own main queue, before the process they belong
        // to goes.
        watchProcess->main->sync([this] { store = nullptr, watch = nullptr; });
        watchProcess = nullptr;
    }

    void startPhone() { startPhone(home); }
    // The folder decides which phone this is. With `home` it finds what it stored earlier. An
    // empty folder holds no node id, so the phone makes a new one and is another phone to the
    // watch. The service is initialised last, because the home folder, the disk and the radio have
    // to be in place by then.
    void startPhone(const TemporaryFolder& folder) {
        phone.emplace(engine, "phone");
        RecordedLog::install();
        NSFileManager::defaultManager().setHomeFolder(folder.path);
        disk->joinProcess();
        BluetoothRadio::setCurrent(air->radio("phone-radio"));
        BXRWearableService::sharedInstance().initializeIfNecessary();
    }
    /// Nothing is written any more, not even what a clean exit would save.
    void killPhone() {
        // The disk is dead only while the process is torn down, so that writes made on the way out
        // fail. Then it works for the next phone, and a countdown left over from this one is
        // cleared.
        diskIsDead = true;
        phone.reset();
        diskIsDead = false;
        writesUntilDeath = 0;
    }
    // Asked once for each write. With writesUntilDeath at 3, two writes can pass, the third fails
    // with EIO, and so do all after it until killPhone(). With refusals at 4, about one write in
    // four fails with ENOSPC, but the next may succeed. Zero turns either off.
    int writeFault() {
        if (writesUntilDeath && --writesUntilDeath == 0) diskIsDead = true;
        if (diskIsDead) return EIO;
        return refusals && engine.random() % refusals == 0 ? ENOSPC : 0;
    }

    // Needs a started phone, as it is the phone's process that is run.
    void run(Duration duration) { phone->run(duration); }
    // Only queues the change. It happens when the world runs next, so `act` must own what it uses,
    // or refer to things that live until then. The store is looked up at that time too.
    void atWatch(std::function<void(watch::DataStore&)> act) {
        watch->queue->async([this, act = std::move(act)] { act(*store); });
    }
    // Asked for anew at every use, since startPhone() brings the service up again in a new
    // process.
    BXRDataService& service() { return *BXRWearableService::sharedInstance().dataService(); }
    std::string address(const std::string& path) { return "dulm://" + BXRWearableService::sharedInstance().node()->nodeId() + "/" + path; }

    Simulation engine;
    // Whoever writes asks for these, on any thread.
    std::atomic<bool> diskIsDead = false;
    std::atomic<int> writesUntilDeath = 0;  // 0: it lives on
    std::atomic<uint64_t> refusals = 0;     // one in so many writes; 0: none
    TemporaryFolder home;
    std::optional<RefusingDisk> disk{[this](const std::string&) { return writeFault(); }};
    std::shared_ptr<MemoryAir> air = make<MemoryAir>();
    std::unique_ptr<Process> watchProcess;
    std::shared_ptr<watch::Watch> watch;
    std::shared_ptr<watch::DataStore> store;
    std::optional<Process> phone;
};

// The assets get their position as key: the first is "0", the second "1".
BXRDataItemInternal::Ref newItem(const std::string& path, const std::string& payload, const std::vector<std::string>& assets = {}) {
    auto item = make<BXRDataItemInternal>(path);
    item->setData(Data(payload));
    for (size_t i = 0; i < assets.size(); ++i) item->putAssetWithKey(std::to_string(i), make<BXRAsset>(Data(assets[i]), ""));
    return item;
}

TEST(Synchronisation, BringsItemsAndAssetsOver) {
    DataWorld world(1);
    const auto home = appKeyProtoForHomeApp();
    // Stored before any simulated time has run, so this item has to wait for the link. The later
    // ones are written after the two have met.
    ASSERT_TRUE(world.service().setDataItem(newItem(world.address("a/before"), "1", {std::string(60000, 'x')}), *home));
    world.run(20s);
    EXPECT_EQ(differencesBetween(world.service(), *world.store), "");
    ASSERT_TRUE(world.service().setDataItem(newItem(world.address("a/after"), "2"), *home));
    ASSERT_TRUE(world.service().deleteDataItemWithAppKey(*home, world.address("a/before")));
    world.atWatch([](auto& store) { store.write("b/from_watch", Data("3"), {{"0", Data(std::string(70000, 'y'))}}); });
    world.run(20s);
    EXPECT_EQ(differencesBetween(world.service(), *world.store), "");
    // The watch keeps a removed item as an entry marked deleted, which is why at() still finds it.
    EXPECT_TRUE(world.store->phonesItems().at(world.address("a/before")).deleted);
    EXPECT_EQ(world.store->phonesItems().at(world.address("a/after")).payload, Data("2"));
    EXPECT_EQ(world.service().dataItemWithAppKey(*home, world.store->address("b/from_watch"), true)->assetForKey("0")->bytes()->size(),
              70000u);
}

TEST(Synchronisation, ARestartedPhoneAsksUntilTheWatchOpensTheLink) {
    DataWorld world(1);
    world.run(20s);
    int signals = 0;
    // Only packets with "reconnect" in them are counted. The first three are lost and the fourth
    // arrives.
    world.air->fate = [&](const Data& packet) {
        const bool isSignal = packet.view().find("reconnect") != std::string_view::npos;
        return isSignal && ++signals <= 3 ? MemoryAir::IsLost : MemoryAir::Arrives;
    };
    world.killPhone();
    world.startPhone();
    world.run(60s);
    EXPECT_EQ(BXRWearableService::sharedInstance().connectionState(), BXRConnectionStateConnected);
    world.run(60s);
    // Still four after another minute: once the link is open, the phone stops asking.
    EXPECT_EQ(signals, 4);
}

/// The rows with the highest numbers may be gone when the phone starts again. What comes then is new for the watch all the same.
TEST(Synchronisation, ANumberIsNeverGivenTwice) {
    DataWorld world(1);
    const auto home = appKeyProtoForHomeApp();
    world.run(20s);
    for (auto* path : {"watch_face/1", "watch_face/2", "watch_face/3"})
        ASSERT_TRUE(world.service().setDataItem(newItem(world.address(path), "x"), *home));
    world.run(20s);
    ASSERT_TRUE(world.service().clearItemsFromOldDevice());
    // Out of reach, the new items can't be sent as they are written. The kill leaves the next
    // process only what is on disk to number them from. There are twelve of them against three
    // cleared ones, so numbering that started again too low would show in the first few.
    world.air->setReachable("watch-radio", false);
    world.killPhone();
    world.startPhone();
    for (int i = 0; i < 12; ++i) ASSERT_TRUE(world.service().setDataItem(newItem(world.address("a/" + std::to_string(i)), "new"), *home));
    world.air->setReachable("watch-radio", true);
    world.run(60s);
    for (int i = 0; i < 12; ++i) EXPECT_TRUE(world.store->phonesItems().contains(world.address("a/" + std::to_string(i)))) << i;
}

/// Under another id the watch would show everything twice.
TEST(Synchronisation, ThePhoneIsTheSameWhateverBecomesOfTheFileThatSaysSo) {
    DataWorld world(1);
    world.run(20s);
    const std::string id = BXRWearableService::sharedInstance().node()->nodeId();
    const std::string path = BXRFilePaths::filePaths().tessalinePathWithName("nodeid");
    world.killPhone();
    // The file can be opened but holds no id. start() then takes the id from the capability item
    // that the phone once wrote for the watch.
    std::ofstream(path) << "damaged";
    world.startPhone();
    EXPECT_EQ(BXRWearableService::sharedInstance().node()->nodeId(), id);
    world.run(20s);
    world.killPhone();
    std::filesystem::rename(path, path + ".away");
    // Here reading itself fails, which is no proof that there is no id. The phone has to wait,
    // even for five minutes, and go on with the old id once the file is back.
    std::filesystem::create_directory(path);  // is there, and can't be read
    world.startPhone();
    world.run(5min);
    std::filesystem::remove(path);
    std::filesystem::rename(path + ".away", path);
    world.run(2min);
    ASSERT_TRUE(BXRWearableService::sharedInstance().node());
    EXPECT_EQ(BXRWearableService::sharedInstance().node()->nodeId(), id);
    EXPECT_EQ(BXRWearableService::sharedInstance().connectionState(), BXRConnectionStateConnected);
}

/// Pairing another watch clears what this one had sent. It tells everything once more, and most of that is no news.
TEST(Synchronisation, AWatchThatComesBackAfterAnotherChangesOnlyWhatItHasChanged) {
    DataWorld world(1);
    const auto home = appKeyProtoForHomeApp();
    world.atWatch([](auto& store) {
        for (auto* path : {"watch_face/one", "mutedapps/old", "mutedapps/new", "bugreport/bugreport/1"}) store.write(path, Data("1"));
    });
    world.run(20s);
    world.air->setReachable("watch-radio", false);
    // The watch can't hear of these removals. It will change "new" before the two meet again, but
    // not "old", and that decides which removal holds.
    for (auto* path : {"mutedapps/old", "mutedapps/new"})
        ASSERT_TRUE(world.service().deleteDataItemWithAppKey(*home, world.store->address(path)));
    ASSERT_TRUE(world.service().clearItemsFromOldDevice());
    world.killPhone();
    world.startPhone();
    // Written while still out of reach: one item the phone has removed, and one it has never seen.
    world.atWatch([](auto& store) {
        for (auto* path : {"mutedapps/new", "bugreport/bugreport/2"}) store.write(path, Data("2"));
    });
    world.air->setReachable("watch-radio", true);
    world.run(60s);
    const auto isThere = [&](auto* path) { return bool(world.service().dataItemWithAppKey(*home, world.store->address(path), false)); };
    // The face was cleared with the old watch's items and is told again. The removal of "old"
    // stands and reaches the watch as well, while "new" returns because the watch changed it
    // afterwards. The first bug report is no news and stays away.
    EXPECT_TRUE(isThere("watch_face/one"));
    EXPECT_FALSE(isThere("mutedapps/old"));
    EXPECT_TRUE(world.store->ownItems().at(world.store->address("mutedapps/old")).deleted);
    EXPECT_TRUE(isThere("mutedapps/new"));
    EXPECT_FALSE(isThere("bugreport/bugreport/1"));
    EXPECT_TRUE(isThere("bugreport/bugreport/2"));
}

TEST(Synchronisation, AWatchThatWasResetGetsBackWhatItHadChangedOfThePhones) {
    DataWorld world(1);
    const std::string item = world.address("settings/switch");
    ASSERT_TRUE(world.service().setDataItem(newItem(item, "phone's"), *appKeyProtoForHomeApp()));
    // Meeting, parting and meeting again gives the watch the occasion to report what it has. After
    // the reset that report no longer holds, and the phone must send the item all the same.
    for (const bool reachable : {true, false, true}) {  // the watch says that it has the phone's
        world.air->setReachable("watch-radio", reachable);
        world.run(20s);
    }
    world.atWatch([&](auto& store) { store.amend(item, Data("watch's")); });
    world.run(20s);
    world.air->setReachable("watch-radio", false);
    world.endWatch();
    world.air->setReachable("watch-radio", true);
    world.startWatch();
    ASSERT_TRUE(world.service().clearItemsFromOldDevice());  // it is paired anew
    world.run(20s);
    EXPECT_EQ(differencesBetween(world.service(), *world.store), "");
    // The phone gives back the watch's later version, not the one it wrote itself.
    EXPECT_EQ(world.store->phonesItems().at(item).payload, Data("watch's"));
}

/// Its numbers begin anew, and so does all that it tells.
TEST(Synchronisation, AWatchThatWasResetWhileAnotherOneWasWornIsHeard) {
    DataWorld world(1);
    const auto report = [&](const char* words) {
        world.atWatch([words](auto& store) { store.write("bugreport/bugreport/1", Data(words)); });
        world.run(20s);
        return world.service().dataItemWithAppKey(*appKeyProtoForHomeApp(), world.store->address("bugreport/bugreport/1"), false);
    };
    // The words alternate, so every report differs from the one before, and the watch's numbers
    // climb well above those it will start with after the reset.
    for (int i = 0; i < 20; ++i) ASSERT_TRUE(report(i % 2 ? "odd" : "even"));
    world.endWatch();
    ASSERT_TRUE(world.service().clearItemsFromOldDevice());
    world.startWatch();
    world.run(60s);
    // This report bears a low number again. A phone that still compared it with the twenty earlier
    // ones would take it for old.
    EXPECT_TRUE(report("new"));
}

TEST(Synchronisation, AWatchThatGetsAnotherPhoneHasNothingOfTheFormerOne) {
    DataWorld world(1);
    // Kept as text, because address() will answer with the new id once the storage has been
    // cleared.
    const std::string former = world.address("");
    for (auto* name : {"settings/switch", "contacts2/contact/1"})
        ASSERT_TRUE(
            world.service().setDataItem(newItem(former + name, "Ada's", {std::string("a picture of ") + name}), *appKeyProtoForHomeApp()));
    world.run(20s);
    // The two pictures differ in their bytes, so there are two assets to get rid of.
    ASSERT_EQ(world.store->assets().size(), 2);
    // An item of the former phone that the watch has changed must go too, not just the untouched
    // one.
    world.atWatch([&](auto& store) { store.amend(former + "settings/switch", Data("watch's")); });
    world.run(20s);
    // Clears the id along with the rest. The same folder therefore yields a new node, as the
    // ASSERT_NE below makes sure.
    BXRWearableService::sharedInstance().clearStorage();
    world.killPhone();
    world.startPhone();
    world.run(60s);
    ASSERT_NE(world.address(""), former);
    for (const auto* items : {&world.store->phonesItems(), &world.store->ownItems()})
        for (const auto& [address, item] : *items) EXPECT_FALSE(address.starts_with(former)) << address;
    EXPECT_TRUE(world.store->assets().empty());
    EXPECT_EQ(differencesBetween(world.service(), *world.store), "");
}

/// It has nothing of this one's any more, but all that is its own.
TEST(Synchronisation, AWatchThatComesBackFromAnotherPhoneBringsWhatItHasChangedThere) {
    DataWorld world(1);
    // Makes one change that overwrites and one that sets or removes, then gives the phone at hand
    // 20 seconds to hear of both. The first phone later has to learn of either kind.
    const auto changeOnWatch = [&](const char* time, bool isMuted) {
        world.atWatch([=](auto& store) {
            store.write("NotificationTimeTracker/game", Data(time));
            isMuted ? store.write("mutedapps/game", Data("1")) : store.remove("mutedapps/game");
        });
        world.run(20s);
    };
    changeOnWatch("before", true);
    world.killPhone();
    const TemporaryFolder another;
    // Both phones use the same radio, and the empty folder alone makes this one a stranger to the
    // watch.
    world.startPhone(another);
    world.run(20s);
    changeOnWatch("there", false);
    world.killPhone();
    world.startPhone();
    world.run(60s);
    EXPECT_EQ(world.store->ownItems().at(world.store->address("NotificationTimeTracker/game")).payload, Data("there"));
    EXPECT_TRUE(world.store->ownItems().at(world.store->address("mutedapps/game")).deleted);
    EXPECT_EQ(differencesBetween(world.service(), *world.store), "");
}

/// With another phone in between, it never hears what this one removes of its items. The phone takes them back.
TEST(Synchronisation, AWatchThatComesBackFromAnotherPhoneIsHeardAlsoWhenTheLinkBreaks) {
    DataWorld world(1);
    world.atWatch([](auto& store) { store.write("a/1", Data("1")); });
    world.run(20s);
    ASSERT_TRUE(world.service().deleteDataItemWithAppKey(*appKeyProtoForHomeApp(), world.store->address("a/1")));
    // No time has run since the removal, so the watch hasn't heard of it.
    world.air->setReachable("watch-radio", false);
    world.killPhone();
    const TemporaryFolder another;
    world.startPhone(another);
    world.air->setReachable("watch-radio", true);
    world.run(20s);
    world.killPhone();
    world.startPhone();
    // The first phone is back, but every packet that names the item is lost, so this meeting
    // leaves the two unequal.
    world.air->fate = [](const Data& packet) {
        return packet.view().find("/a/1") == std::string_view::npos ? MemoryAir::Arrives : MemoryAir::IsLost;
    };
    world.run(20s);
    world.air->fate = nullptr;
    // Going out of reach and back breaks the link. The next meeting has to make up for what was
    // lost in this one.
    world.air->setReachable("watch-radio", false);
    world.air->setReachable("watch-radio", true);
    world.run(60s);
    EXPECT_EQ(differencesBetween(world.service(), *world.store), "");
}

TEST(Synchronisation, WhatThePhoneChangesHoldsAlsoAfterTheWatchWasReset) {
    DataWorld world(1);
    const auto home = appKeyProtoForHomeApp();
    world.run(20s);
    // The phone isn't told of this reset, since clearItemsFromOldDevice() isn't called. It has to
    // cope with a watch of the same name whose numbers begin again.
    world.endWatch();
    world.startWatch();
    world.run(20s);
    world.atWatch([](auto& store) { store.write("mutedapps/game", Data("1")); });
    world.run(20s);
    const std::string item = world.store->address("mutedapps/game");
    ASSERT_TRUE(world.service().dataItemWithAppKey(*home, item, false));
    world.air->setReachable("watch-radio", false);
    // Removed while apart, after the phone has heard the item from the reset watch. When the watch
    // meets it again, the removal must win over the watch's older copy.
    ASSERT_TRUE(world.service().deleteDataItemWithAppKey(*home, item));
    world.air->setReachable("watch-radio", true);
    world.run(60s);
    EXPECT_FALSE(world.service().dataItemWithAppKey(*home, item, false));
    EXPECT_EQ(differencesBetween(world.service(), *world.store), "");
}

TEST(Synchronisation, AWatchThatWasResetTellsAllThatItWasGivenBackOnceItIsPairedAnew) {
    DataWorld world(1);
    world.atWatch([](auto& store) {
        for (auto* path : {"settings/one", "settings/two"}) store.write(path, Data("watch's"));
    });
    world.run(20s);
    // These are the watch's own items with the phone's changes in them. The reset watch gets them
    // back from the phone, and must tell them again after the pairing although it didn't write
    // these versions.
    for (auto* path : {"settings/one", "settings/two"})
        ASSERT_TRUE(world.service().setDataItem(newItem(world.store->address(path), "phone's"), *appKeyProtoForHomeApp()));
    world.endWatch();
    world.startWatch();
    world.run(20s);
    ASSERT_TRUE(world.service().clearItemsFromOldDevice());
    world.run(60s);
    for (auto* path : {"settings/one", "settings/two"})
        EXPECT_TRUE(world.service().dataItemWithAppKey(*appKeyProtoForHomeApp(), world.store->address(path), false)) << path;
}

TEST(Synchronisation, WhatAnotherWatchHasChangedMeanwhileIsNewForTheFirst) {
    DataWorld world(1);
    const std::string item = world.store->address("mutedapps/game");
    // Pairing takes two steps in this order: first the settings name the radio to connect to, then
    // what the previous watch had sent is cleared.
    const auto pair = [](const char* radio) {
        BXRSettingsManager::sharedInstance().setConnectedDeviceUUID(radio);
        return bool(BXRWearableService::sharedInstance().dataService()->clearItemsFromOldDevice());
    };
    world.atWatch([](auto& store) { store.write("mutedapps/game", Data("first's")); });
    world.run(20s);
    world.air->setReachable("watch-radio", false);
    std::shared_ptr<watch::DataStore> another;
    // A second watch in a process of its own, on the same engine and in the same air. It gets the
    // first watch's item from the phone and changes it under its old address.
    const auto process = Process::launch(world.engine, "another", [&] {
        BluetoothRadio::setCurrent(world.air->radio("another-radio"));
        const auto watch = make<watch::Watch>("another");
        another = make<watch::DataStore>(watch);
        watch->start();
    });
    ASSERT_TRUE(pair("another-radio"));
    world.run(20s);
    process->main->sync([&] { another->amend(item, Data("another's")); });
    world.run(20s);
    // Released on that watch's own main queue, as endWatch() does it.
    process->main->sync([&] { another = nullptr; });
    ASSERT_TRUE(pair("watch-radio"));
    world.air->setReachable("watch-radio", true);
    world.run(60s);
    EXPECT_EQ(world.store->ownItems().at(item).payload, Data("another's"));
    EXPECT_EQ(world.service().dataItemWithAppKey(*appKeyProtoForHomeApp(), item, false)->data(), Data("another's"));
}

/// Otherwise the phone would list each of its faces twice.
TEST(Synchronisation, AWatchThatWasResetAndTookAnotherNameLeavesNothingUnderTheOldOne) {
    DataWorld world(1);
    const auto home = appKeyProtoForHomeApp();
    world.atWatch([](auto& store) {
        for (auto* path : {"watch_face/one", "mutedapps/game"}) store.write(path, Data("1"));
    });
    world.run(20s);
    // Taken before the reset, because the store's address() gives the new name afterwards.
    const std::string face = world.store->address("watch_face/one"), mute = world.store->address("mutedapps/game");
    ASSERT_TRUE(world.service().dataItemWithAppKey(*home, face, false));
    world.endWatch();
    world.startWatch("reborn");
    world.run(60s);
    // The test never writes this item, so its presence shows that the phone has heard the renamed
    // watch. Only then does the missing face below mean anything.
    EXPECT_TRUE(world.service().dataItemWithAppKey(*home, world.store->address("settings/home_info"), false));
    EXPECT_FALSE(world.service().dataItemWithAppKey(*home, face, false));
    EXPECT_TRUE(world.service().dataItemWithAppKey(*home, mute, false)) << "the user's choice, whoever wrote it down";
}

/// The watch's version holds, wherever the phone's was when the two met.
TEST(Synchronisation, WhatBothChangeIsTheSameOnBoth) {
    // Apart, both changes are complete before the two meet. Together, they are made at the same
    // moment and cross on the way.
    for (const bool apart : {true, false}) {
        DataWorld world(1);
        const std::string item = world.store->address("settings/switch");
        world.atWatch([](auto& store) { store.write("settings/switch", Data("before")); });
        world.run(20s);
        world.air->setReachable("watch-radio", !apart);
        ASSERT_TRUE(world.service().setDataItem(newItem(item, "phone's"), *appKeyProtoForHomeApp()));
        world.atWatch([](auto& store) { store.write("settings/switch", Data("watch's")); });
        world.run(1s);
        world.air->setReachable("watch-radio", true);
        world.run(60s);
        EXPECT_EQ(world.store->ownItems().at(item).payload, Data("watch's")) << apart;
        EXPECT_EQ(differencesBetween(world.service(), *world.store), "") << apart;
    }
}

TEST(Synchronisation, AKilledPhoneKeepsWhatItMadeOfTheWatchsItem) {
    DataWorld world(1);
    const auto home = appKeyProtoForHomeApp();
    world.run(20s);
    const std::string item = world.store->address("mutedapps/game");
    world.atWatch([](auto& store) { store.write("mutedapps/game", Data("1")); });
    while (!world.service().dataItemWithAppKey(*home, item, false)) world.run(10ms);
    // The loop above stops within 10 ms of the item's arrival, so the link breaks while the
    // exchange about it may still be going on. The removal then has to outlast the kill on disk
    // alone.
    world.air->setReachable("watch-radio", false);
    ASSERT_TRUE(world.service().deleteDataItemWithAppKey(*home, item));
    world.killPhone();
    world.startPhone();
    world.air->setReachable("watch-radio", true);
    world.run(60s);
    EXPECT_FALSE(world.service().dataItemWithAppKey(*home, item, false));
    EXPECT_EQ(differencesBetween(world.service(), *world.store), "");
}

/// Both sides write, delete and attach assets, while the link drops, the phone is killed, its disk refuses, and the watch is reset.
void liveThrough(uint64_t seed) {
    // The seed feeds the engine, and every choice below is drawn from that engine, so the same
    // seed brings the same choices.
    DataWorld world(seed);
    const auto home = appKeyProtoForHomeApp();
    std::map<std::string, std::string> expected;  // what the phone said was stored; deleted: nothing
    // Gives 0 to below - 1. Used as a condition it is true unless 0 comes up: chance(3) holds two
    // times in three.
    auto chance = [&](uint64_t below) { return world.engine.random() % below; };
    auto assets = [&]() -> std::vector<std::string> {
        if (chance(3)) return {};
        // A third of the items get an asset. Four in five of those are below 2000 bytes, the
        // others have 51000 to 51999.
        return {std::string(chance(5) ? chance(2000) : 51000 + chance(1000), char('a' + chance(4)))};
    };
    for (int step = 0; step < 40; ++step) {
        // Just six names, so that steps often hit the same item. The step's number as value tells
        // at the end which write has survived.
        const std::string name = "items/" + std::to_string(chance(6)), value = std::to_string(step);
        switch (chance(14)) {
            case 0:
            case 1:
            case 2: {
                const std::string path = world.address(name);
                // A refused write must leave the item as it was, so what is expected changes only
                // when the call succeeds. Removal below follows the same rule.
                if (world.service().setDataItem(newItem(path, value, assets()), *home)) expected[path] = value;
                break;
            }
            case 3:
                if (world.service().deleteDataItemWithAppKey(*home, world.address(name))) expected.erase(world.address(name));
                break;
            case 4:
            case 5: {
                std::map<std::string, Data> attached;
                for (auto& bytes : assets()) attached["0"] = Data(bytes);
                // Copies everything, because the watch may run this after the step's own variables
                // are gone.
                world.atWatch([=](auto& store) { store.write(name, Data(value), attached); });
                break;
            }
            case 6:
                world.atWatch([=](auto& store) { store.remove(name); });
                break;
            case 7:
                world.air->setReachable("watch-radio", chance(2));
                break;
            case 8:
                world.refusals = chance(2) ? 4 : 0;
                break;
            case 9:
                // In half of the cases the disk dies at one of the next 20 writes. The phone may
                // run on for up to 399 ms before it is killed, so the cut can fall between writes
                // that belong together.
                if (chance(2)) world.writesUntilDeath = int(1 + chance(20));
                world.run(std::chrono::milliseconds(chance(400)));
                world.killPhone();
                world.startPhone();
                break;
            case 10:  // the phone changes what the watch has made, but makes none of it
                if (const auto path = world.store->address(name); world.service().dataItemWithAppKey(*home, path, false))
                    (void)world.service().setDataItem(newItem(path, value), *home);
                break;
            case 11:
                (void)world.service().deleteDataItemWithAppKey(*home, world.store->address(name));
                // The result doesn't matter here: the watch's items aren't in `expected` and are
                // checked only by comparing the two stores.
                break;
            case 12:
                world.run(1ms);  // what it was told to do
                world.endWatch();
                world.startWatch();
                world.run(1ms);
                world.atWatch([](auto& store) { store.write("watch_face/one", Data("as new")); });
                break;
            case 13: {  // the watch is worn with another phone for a while
                // Lives until the end of this case, by which time the phone that uses it has been
                // killed.
                const TemporaryFolder another;
                world.killPhone();
                world.startPhone(another);
                world.run(std::chrono::milliseconds(chance(3000)));
                world.atWatch([=, isRemoved = chance(2)](auto& store) { isRemoved ? store.remove(name) : store.write(name, Data(value)); });
                world.run(std::chrono::milliseconds(chance(3000)));
                world.killPhone();
                world.startPhone();
                break;
            }
        }
        // Two pauses in three are under 100 ms, so the next step often falls into an exchange that
        // is still going on. The others last up to three seconds.
        world.run(std::chrono::milliseconds(chance(3) ? chance(100) : chance(3000)));
    }
    // From here on nothing disturbs the two, and five minutes must be enough to make them equal.
    world.refusals = 0;
    world.air->setReachable("watch-radio", true);
    world.run(300s);
    EXPECT_EQ(differencesBetween(world.service(), *world.store), "");
    for (auto& record : world.service().fetchNonDeletedDataItemsSortedBySeqId())
        if (record->dataItem()->path().starts_with(world.address("items/"))) {
            // An item missing from `expected` is one that was removed and has come back. Those
            // found are taken out, so whatever remains after the loop was stored and then lost.
            const auto said = expected.find(record->dataItem()->path());
            EXPECT_TRUE(said != expected.end() && record->dataItem()->data() == Data(said->second)) << record;
            if (said != expected.end()) expected.erase(said);
        }
    // The message is put together only on failure, when there is a first entry to name.
    EXPECT_TRUE(expected.empty()) << "lost: " << expected.begin()->first;
}

/// A thousand seeds, in parts that can run side by side. A failure names its seed; SEED=27 runs that one alone.
struct ManySeeds : testing::TestWithParam<uint64_t> {};
TEST_P(ManySeeds, SurviveWhateverHappens) {
    const char* one = std::getenv("SEED");
    const uint64_t first = one ? std::stoull(one) : GetParam(), last = one ? first : first + uint64_t(seeds(100)) - 1;
    for (uint64_t seed = first; seed <= last; ++seed) {
        liveThrough(seed);
        // Stops at the first seed that fails. The failure stays recorded in the test, so later
        // seeds would be blamed as well.
        ASSERT_FALSE(HasFailure()) << "with seed " << seed;
    }
}
// The end is excluded, which gives ten parts starting at 1, 101 and so on up to 901.
INSTANTIATE_TEST_SUITE_P(Synchronisation, ManySeeds, testing::Range<uint64_t>(1, 1000, 100));

}  // namespace
}  // namespace dulm
