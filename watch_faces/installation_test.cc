// From the store to the watch's wrist, and off it again.
#include <gmock/gmock.h>

#include "platform/url/url_error.h"
#include "watch_faces/testing/faces_world.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/testing/refusing_disk.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The listener's notes print these as numbers, which run from 0 in the order given here: 3 is
// downloading, 2 preparing, 4 transferring, 5 installing, 0 installed, 6 uninstalling and 1 not
// installed.
constexpr auto installed = BXRWatchFaceInstallationStatusInstalled, notInstalled = BXRWatchFaceInstallationStatusNotInstalled,
               preparing = BXRWatchFaceInstallationStatusPreparing, downloading = BXRWatchFaceInstallationStatusDownloading,
               transferring = BXRWatchFaceInstallationStatusTransferring, installing = BXRWatchFaceInstallationStatusInstalling,
               uninstalling = BXRWatchFaceInstallationStatusUninstalling;
constexpr const char* dusksFile = "/dulm_ios/watchfaces/packages/test.quemba.faces.dusk.pkg.xz";

/// The store's first package, and what its screen is told: "status:percentage".
struct Dusk {
    // Asks the store of the given world and starts listening at once, so told holds every report
    // from the moment the Dusk exists. Tests that restart the phone destroy their Dusk first and
    // make a new one afterwards, because the package belongs to the process that ends.
    explicit Dusk(FacesWorld& world) : world(world), package(world.askStore()->front()) {
        package->setProgressListener(
            [this](auto status, double percentage) { told.push_back(format("%d:%.0f", int(status), percentage)); });
    }
    // The listener captures this, and the package may be held elsewhere for longer, so it has to
    // be taken off before told goes away.
    ~Dusk() { package->setProgressListener(nullptr); }
    bool comesTo(BXRWatchFaceInstallationStatus status) {
        return world.runUntil([&] { return package->getInstallationStatus() == status; });
    }
    // Waits for the status to change and turns the answer round: true means that the whole time
    // passed without a change. The package has to be in that status already when this is called.
    bool staysAt(BXRWatchFaceInstallationStatus status, Duration howLong) {
        return !world.runUntil([&] { return package->getInstallationStatus() != status; }, howLong);
    }
    // Read from the watch's own report and not from the phone, so it shows a package that was
    // installed twice even when the phone's status looks right.
    int64_t installations() { return world.watchsFaces->report()["installations"][package->packageName()].int64(); }

    FacesWorld& world;
    const BXRWatchFacePackage::Ref package;
    std::vector<std::string> told;
};

TEST(FaceInstallation, GoesThroughEveryStatusAndBack) {
    FacesWorld world;
    Dusk dusk(world);
    dusk.package->sendToWatch();
    world.run(10min);
    // The transfer reports in quarters, and the percentage stays at 100 through installing and
    // installed. The doubled "2:0" is expected as well: the list compares every report, not just
    // every change of status.
    EXPECT_THAT(dusk.told, ElementsAre("3:0", "2:0", "2:0", "4:25", "4:50", "4:75", "4:100", "5:100", "0:100"));
    EXPECT_EQ(dusk.installations(), 1);
    EXPECT_THAT(world.libraryFiles("pkg_"), IsEmpty());
    EXPECT_FALSE(BXRInstalledWatchFaces::sharedInstance().installedWatchFace("test.quemba.faces.dusk/Face")->previewImage()->placeholder());

    dusk.told.clear();
    dusk.package->uninstallFromWatch();
    world.run(10s);
    EXPECT_THAT(dusk.told, ElementsAre("6:0", "1:0"));

    dusk.told.clear();
    dusk.package->sendToWatch();  // both sides still have the bytes, so none travel
    world.run(10min);
    EXPECT_THAT(dusk.told, ElementsAre("3:0", "2:0", "2:0", "5:100", "0:100"));
    // The count rises to 2 although no bytes travelled, so the watch has really installed again
    // and the phone hasn't merely changed its status.
    EXPECT_EQ(dusk.installations(), 2);
    EXPECT_THAT(world.libraryFiles("pkg_"), IsEmpty());
}

TEST(FaceInstallation, SendsNothingOfABadDownload) {
    // The first name isn't hosted at all, the second is hosted with an empty body, and the third
    // is an http address whose file does have bytes.
    for (const char* file : {"missing.pkg", "empty.pkg", "http://static.quemba.test/dulm_ios/watchfaces/packages/plain.pkg", ""}) {
        FacesWorld world(FacesWorld::Bare);
        world.host("/dulm_ios/watchfaces/packages/empty.pkg", "");
        world.host("/dulm_ios/watchfaces/packages/plain.pkg", "bytes");
        const auto package = make<BXRWatchFacePackage>(Dictionary{{"package", "p"}, {"bin", file}});
        package->sendToWatch();
        world.run(10s);
        EXPECT_EQ(package->getInstallationStatus(), notInstalled) << file;
        // Failing in a step is remembered apart from the status: a package that was called off is
        // also not installed, but has no failed step.
        EXPECT_EQ(package->installation()->failedIn(), downloading) << file;
        EXPECT_THAT(world.libraryFiles("pkg_"), IsEmpty()) << file;
    }
}

TEST(FaceInstallation, GivesUpOnASilentWatchOnlyWhileItIsConnected) {
    FacesWorld world;
    // The watch receives bytes that are no package, so it never confirms and the phone is left
    // waiting in the installing step.
    world.host(dusksFile, "no package");
    Dusk dusk(world);
    dusk.package->sendToWatch();
    ASSERT_TRUE(dusk.comesTo(installing));
    world.setWatchInReach(false);
    // Longer than the phone's patience with a connected watch, which the lines below place between
    // 159 and 161 seconds. The order survives, so time out of reach doesn't count.
    world.run(200s);
    EXPECT_TRUE(dusk.package->installation()->waitsForWatch());
    world.setWatchInReach(true);
    // The full wait is granted again after the return: still installing after 159 seconds, given
    // up 2 seconds later.
    EXPECT_TRUE(dusk.staysAt(installing, 159s));
    world.run(2s);
    EXPECT_EQ(dusk.package->getInstallationStatus(), notInstalled);
    EXPECT_EQ(dusk.package->installation()->failedIn(), installing);
}

TEST(FaceInstallation, IsOverOnceTheWatchNamesTheFaceThoughItsReceiptIsLost) {
    FacesWorld world;
    Dusk dusk(world);
    // Wraps the watch's handler and cuts the link just before the asset is handled. The watch can
    // then install, but its receipt can't reach the phone. Once an installation is counted the
    // link is left alone, so the later reconnection holds.
    world.watchsStore->onAsset = [&, before = world.watchsStore->onAsset](const std::string& digest) {
        if (dusk.installations() == 0) world.setWatchInReach(false);
        before(digest);
    };
    dusk.package->sendToWatch();
    world.run(60s);
    // The phone still believes that bytes are travelling, although the watch has them. Only the
    // watch's list of faces, seen after the reconnection, can tell it otherwise.
    ASSERT_EQ(dusk.package->getInstallationStatus(), transferring);
    world.setWatchInReach(true);
    ASSERT_TRUE(dusk.comesTo(installed));
    EXPECT_TRUE(dusk.staysAt(installed, 10min));
    EXPECT_EQ(dusk.installations(), 1);
}

TEST(FaceInstallation, IsOrderedAgainWhenItWasCalledOffWhileItsBytesTravel) {
    FacesWorld world;
    Dusk dusk(world);
    dusk.package->sendToWatch();
    ASSERT_TRUE(dusk.comesTo(transferring));
    world.setWatchInReach(false);
    // Both calls happen out of reach, so the watch sees neither in between. The second order has
    // to win over the cancellation without leading to two installations.
    dusk.package->uninstallFromWatch();
    dusk.package->sendToWatch();
    world.run(10s);
    world.setWatchInReach(true);
    world.run(10min);
    EXPECT_EQ(dusk.package->getInstallationStatus(), installed);
    EXPECT_EQ(dusk.installations(), 1);
}

TEST(FaceInstallation, CanBeCalledOffAtAnyTimeAlsoJustBeforeAKill) {
    // Each of the four steps is tried with and without a kill right after the cancellation, in a
    // fresh world: eight runs.
    for (const auto step : {downloading, preparing, transferring, installing})
        for (const bool isKilled : {false, true}) {
            SCOPED_TRACE(format("step %d, killed %d", int(step), int(isKilled)));
            FacesWorld world;
            std::optional<Dusk> dusk(world);
            // With the watch in reach, preparing passes on to the transfer. Taking the watch away,
            // and giving the phone 5 seconds to notice, holds the package in that step.
            if (step == preparing) world.setWatchInReach(false);
            if (step == preparing) world.run(5s);
            dusk->package->sendToWatch();
            ASSERT_TRUE(dusk->comesTo(step));
            dusk->package->uninstallFromWatch();
            EXPECT_EQ(dusk->package->getInstallationStatus(), notInstalled);
            // Calling off isn't a failure, so no step may be recorded as the one that failed.
            EXPECT_EQ(dusk->package->installation()->failedIn(), std::nullopt);
            if (isKilled) {
                dusk.reset();
                world.killAndRestartPhone();
                dusk.emplace(world);
            }
            world.setWatchInReach(true);
            world.run(10min);
            EXPECT_EQ(dusk->package->getInstallationStatus(), notInstalled);
            // The watch has three faces of its own; a fourth would be the one that was called off.
            EXPECT_THAT(world.watchsFaces->report()["faces"].getIf<Array>()->size(), 3);
            EXPECT_THAT(world.libraryFiles("pkg_"), IsEmpty());
        }
}

TEST(FaceInstallation, OrderedWhileTheWatchIsAwaySurvivesAKill) {
    FacesWorld world;
    world.setWatchInReach(false);
    world.run(5s);
    {
        Dusk dusk(world);
        dusk.package->sendToWatch();
        ASSERT_TRUE(dusk.comesTo(preparing));
        EXPECT_TRUE(dusk.package->installation()->waitsForWatch());
    }
    // The second kill shows that an order restored from disk is itself kept, and not used up by
    // the first restart.
    for (int kill = 0; kill < 2; ++kill) {
        BXRSettingsManager::sharedInstance().setConnectedDeviceUUID(std::nullopt);  // it learns that anew
        world.run(1s);
        world.killAndRestartPhone();
        world.run(1min);
    }
    Dusk dusk(world);
    EXPECT_EQ(dusk.package->getInstallationStatus(), preparing);
    world.setWatchInReach(true);
    EXPECT_TRUE(dusk.comesTo(installed));
    EXPECT_EQ(dusk.installations(), 1);
}

TEST(FaceInstallation, IsTriedAgainAfterARestartWithoutANetwork) {
    FacesWorld world;
    {
        Dusk dusk(world);
        dusk.package->sendToWatch();
        ASSERT_EQ(dusk.package->getInstallationStatus(), downloading);
    }
    // The new process meets a network on which every https request fails, so the resumed download
    // can't succeed. It has to stay in the downloading step instead of being given up.
    world.killAndRestartPhone([](auto& network) { network.failOn("https://", NSURLErrorNotConnectedToInternet); });
    // Asks the transfer directly, since making a Dusk would first ask the store.
    const auto status = [] { return BXRPkgInstallationTransfer::transferOfPackage("test.quemba.faces.dusk")->status(); };
    world.run(10min);
    EXPECT_EQ(status(), downloading);
    world.killAndRestartPhone();
    world.run(10min);
    EXPECT_EQ(status(), installed);
}

TEST(FaceInstallation, IsTriedAgainWhenTheHostHasTroubleAfterARestart) {
    FacesWorld world;
    {
        Dusk dusk(world);
        dusk.package->sendToWatch();
        ASSERT_EQ(dusk.package->getInstallationStatus(), downloading);
    }
    // Here the host does answer, but with status 503. Unlike a missing network, this trouble ends
    // below while the same process runs on, so the phone has to try again without another restart.
    world.killAndRestartPhone([](auto& network) { network.on("https://", always({.status = 503})); });
    world.run(10min);
    world.network->on("https://", [&](const ServerRequest& request) { return world.hosts.answer(request); });
    world.run(10min);
    EXPECT_EQ(BXRPkgInstallationTransfer::transferOfPackage("test.quemba.faces.dusk")->status(), installed);
}

/// The phone's item has asked for the same bytes since the first time.
TEST(FaceInstallation, BringsBackAFaceThatWasRemovedOnTheWatchThoughTheProgramDiesInTheMiddle) {
    std::atomic<bool> diesAtNextItem = false;
    // Armed by the flag, the next use of the disk kills the process. exchange clears the flag, so
    // it happens once. From then on every use fails with EIO, so the dead process can't leave
    // anything more on the disk.
    RefusingDisk disk([&](auto&) {
        if (diesAtNextItem.exchange(false)) Process::current().kill();
        return Process::currentIsKilled() ? EIO : 0;
    });
    FacesWorld world;
    world.run(1min);
    {
        Dusk dusk(world);
        dusk.package->sendToWatch();
        ASSERT_TRUE(dusk.comesTo(installed));
        world.atWatch([](auto& store) { store.remove("watch_face/test.quemba.faces.dusk/Face"); });
        ASSERT_EQ(dusk.package->getInstallationStatus(), notInstalled);
        // Armed right before the second order, so that the process dies while it stores that order
        // and not during the first installation.
        diesAtNextItem = true;
        dusk.package->sendToWatch();
        world.run(1min);
        ASSERT_TRUE(Process::currentIsKilled());
    }
    world.killAndRestartPhone();
    Dusk dusk(world);
    EXPECT_TRUE(dusk.comesTo(installed));
    // One installation from before the removal and one from after the restart.
    EXPECT_EQ(dusk.installations(), 2);
}

TEST(FaceInstallation, WaitsForRoomOnTheDisk) {
    FacesWorld world;
    Dusk dusk(world);
    world.expectComplaint("isn't saved yet");
    // Every write fails as on a full disk. The order has to wait in the downloading step for all
    // of the 10 minutes, neither failing nor moving on.
    NSFileManager::defaultManager().setWriteFault([](const std::string&) { return ENOSPC; });
    dusk.package->sendToWatch();
    world.run(10min);
    EXPECT_EQ(dusk.package->getInstallationStatus(), downloading);
    NSFileManager::defaultManager().setWriteFault(nullptr);
    // No new order is given: once writes succeed again, the waiting one has to finish by itself.
    world.run(2min);
    EXPECT_EQ(dusk.package->getInstallationStatus(), installed);
    EXPECT_EQ(dusk.installations(), 1);
}

TEST(FaceInstallation, BelongsToTheWatchForWhichItWasOrdered) {
    for (const bool isSameWatch : {false, true}) {
        FacesWorld world;
        auto& settings = BXRSettingsManager::sharedInstance();
        const auto watch = settings.connectedDeviceUUID();
        // Pretends that the order below is made for another watch. Without this the order carries
        // the identity of the watch that is really there.
        if (!isSameWatch) settings.setConnectedDeviceUUID("old");
        world.setWatchInReach(false);
        world.run(5s);
        Dusk dusk(world);
        dusk.package->sendToWatch();
        ASSERT_TRUE(dusk.comesTo(preparing));
        settings.setConnectedDeviceUUID(watch);
        // Runs what follows a change of watch. It drops the order made under the identity "old"
        // and keeps the one whose watch is still the connected one.
        make<BXEWatchFacesReplacement>()->onUnpairedFromOldDevice();
        EXPECT_EQ(dusk.package->getInstallationStatus(), isSameWatch ? preparing : notInstalled);
        world.setWatchInReach(true);
        world.run(10min);
        // The flag stands for the count: one installation on the same watch, none on another.
        EXPECT_EQ(dusk.installations(), isSameWatch);
        EXPECT_THAT(world.libraryFiles("pkg_"), IsEmpty());
    }
}

TEST(FaceInstallation, IsOverWhenPhoneAndWatchBeginAnew) {
    FacesWorld world;
    {
        Dusk dusk(world);
        dusk.package->sendToWatch();
        ASSERT_TRUE(dusk.comesTo(installed));
    }
    world.restartWatch();
    world.killAndRestartPhone();
    world.run(1min);
    Dusk dusk(world);
    // The watch was restarted too, so the face had to be installed on it anew within the minute
    // before. From here on the status must hold without another round.
    EXPECT_TRUE(dusk.staysAt(installed, 10min));
    EXPECT_EQ(dusk.installations(), 1);  // of the new watch
    dusk.package->uninstallFromWatch();
    EXPECT_TRUE(dusk.comesTo(notInstalled));
}

TEST(FaceInstallation, WhatAWatchHasForgottenIsntThereAndCanBeHadAnew) {
    // When wanted, the package is still ordered as the watch loses its memory; otherwise it is
    // uninstalled first, while the watch is away and can't hear of it.
    for (const bool isWanted : {false, true}) {
        SCOPED_TRACE(isWanted);
        FacesWorld world;
        Dusk dusk(world);
        dusk.package->sendToWatch();
        ASSERT_TRUE(dusk.comesTo(installed));
        auto& faces = BXRInstalledWatchFaces::sharedInstance();
        faces.activate("test.quemba.faces.dusk/Face");
        world.run(5s);
        world.setWatchInReach(false);
        world.run(5s);
        if (!isWanted) dusk.package->uninstallFromWatch();
        world.restartWatch();
        world.setWatchInReach(true);
        // Both cases pass through not installed, because the phone goes by what the watch reports
        // after its return. Only the wanted package comes back within the next 30 seconds.
        EXPECT_TRUE(dusk.comesTo(notInstalled));
        world.run(30s);
        EXPECT_EQ(dusk.package->getInstallationStatus(), isWanted ? installed : notInstalled);
        EXPECT_EQ(faces.allInstalledWatchFaces().size(), isWanted ? 4 : 3);
        // The restarted watch shows its own face again. That Dusk was active before isn't carried
        // over, even when the package returns, so it is activated once more below.
        EXPECT_TRUE(faces.installedWatchFace("com.quemba.brisken.wearable.app/Classic")->active());
        if (!isWanted) continue;
        faces.activate("test.quemba.faces.dusk/Face");
        world.run(5s);
        EXPECT_EQ(world.watchsFaces->report()["active"], "Dusk");
    }
}

TEST(FaceInstallation, WorksAfterAResetThatHasForgottenTheWatch) {
    FacesWorld world;
    Dusk dusk(world);
    // Wipes all stored settings after the store has been asked but before the order, so the order
    // has to work without a remembered watch.
    NSUserDefaults::standardUserDefaults().removeAllObjects();
    dusk.package->sendToWatch();
    EXPECT_TRUE(dusk.comesTo(installed));

    NSUserDefaults::standardUserDefaults().removeAllObjects();
    // The settings are wiped again, and leaving and coming back makes the phone learn about the
    // watch anew. The check below reads something that it can only know from that.
    world.setWatchInReach(false);
    world.run(5s);
    world.setWatchInReach(true);
    world.run(30s);
    EXPECT_TRUE(BXRSettingsManager::sharedInstance().homePKGPelmuOrHigher());
}

TEST(FaceInstallation, LastsAsLongAsThePackageHasAFaceOnTheWatch) {
    FacesWorld world(FacesWorld::Bare);
    const auto package = make<BXRWatchFacePackage>(Dictionary{{"package", "p"}});
    // Nothing is ordered here: the status comes purely from the faces the watch has below the
    // package's name. With "a" removed, "b" still keeps the package installed.
    world.atWatch([](auto& store) {
        for (const char* face : {"watch_face/p/a", "watch_face/p/b"}) store.write(face, Data("x"));
        store.remove("watch_face/p/a");
    });
    EXPECT_EQ(package->getInstallationStatus(), installed);
    world.atWatch([](auto& store) { store.remove("watch_face/p/b"); });
    EXPECT_EQ(package->getInstallationStatus(), notInstalled);
}

TEST(FaceInstallation, GoesOnWhenTheLinkIsBuiltAnew) {
    FacesWorld world;
    Dusk dusk(world);
    world.setWatchInReach(false);
    dusk.package->sendToWatch();
    world.run(20s);
    // Builds the link again while an order is waiting for the watch. The order has to move over to
    // the new link and arrive there once.
    BXRWearableService::sharedInstance().initializeInPeripheralMode(true);
    world.setWatchInReach(true);
    EXPECT_TRUE(dusk.comesTo(transferring));
    EXPECT_TRUE(dusk.comesTo(installed));
    EXPECT_EQ(dusk.installations(), 1);
}

TEST(FaceInstallation, EndsInstalledOnceWhateverHappens) {
    int cutOnTheWay = 0;
    for (int seed = 0; seed < seeds(60); ++seed) {
        SCOPED_TRACE(seed);
        FacesWorld world(FacesWorld::WithFaces, seed);
        std::optional<Dusk> dusk(world);
        // Loses about one transmission in 200, on top of the mishaps below.
        world.air->fate = [](auto&) { return randomBelow(200) ? MemoryAir::Arrives : MemoryAir::IsLost; };
        // Every fourth seed starts with the watch away, so orders given out of reach are covered
        // too.
        if (seed % 4 == 0) world.setWatchInReach(false);
        world.run(1s);
        dusk->package->sendToWatch();
        for (uint32_t mishaps = 1 + randomBelow(4); mishaps > 0; --mishaps) {
            // Two times in three the wait is below 4 seconds, otherwise below 30 milliseconds, so
            // that some mishaps strike almost at once after the order or after the previous
            // mishap.
            world.run(1ms * randomBelow(randomBelow(3) ? 4000 : 30));
            cutOnTheWay += dusk->package->getInstallationStatus() == transferring;
            // Half of the mishaps kill the phone's process; the others take the watch away for up
            // to 199 seconds.
            if (randomBelow(2)) {
                dusk.reset();
                world.killAndRestartPhone();
                dusk.emplace(world);
            } else {
                world.setWatchInReach(false);
                world.run(1s * randomBelow(200));
            }
            world.setWatchInReach(true);
        }
        // After the last mishap there is quiet time in which everything must settle. The
        // assertions stop at the first seed that fails, and the trace names it.
        world.run(15min);
        ASSERT_EQ(dusk->installations(), 1);
        ASSERT_EQ(dusk->package->getInstallationStatus(), installed);
        ASSERT_THAT(world.libraryFiles("pkg_"), IsEmpty());
    }
    // Makes sure that some mishap struck during a transfer, as otherwise the test would pass
    // without trying its hardest case. A run with fewer seeds may miss that by chance, so it isn't
    // held to it.
    if (seeds(60) >= 60) { EXPECT_GT(cutOnTheWay, 0) << "the mishaps have missed what they are for"; }
}

}  // namespace
}  // namespace dulm
