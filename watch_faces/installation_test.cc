// From the store to the watch's wrist, and off it again.
#include <gmock/gmock.h>

#include "watch_faces/testing/faces_world.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr auto installed = BXRWatchFaceInstallationStatusInstalled, notInstalled = BXRWatchFaceInstallationStatusNotInstalled,
               transferring = BXRWatchFaceInstallationStatusTransferring, installing = BXRWatchFaceInstallationStatusInstalling;
constexpr const char* dusksFile = "/dulm_ios/watchfaces/packages/test.quemba.faces.dusk.pkg.xz";

/// The store's first package, and what its screen is told: "status:percentage".
struct Dusk {
    explicit Dusk(FacesWorld& world) : world(world), package(world.askStore()->front()) {
        package->setProgressListener(
            [this](auto status, double percentage) { told.push_back(format("%d:%.0f", int(status), percentage)); });
    }
    ~Dusk() { package->setProgressListener(nullptr); }
    bool comesTo(BXRWatchFaceInstallationStatus status) {
        return world.runUntil([&] { return package->getInstallationStatus() == status; });
    }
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
    EXPECT_THAT(dusk.told, ElementsAre("3:0", "2:0", "2:0", "2:0", "4:25", "4:50", "4:75", "4:100", "5:100", "0:100"));
    EXPECT_EQ(dusk.installations(), 1);
    EXPECT_THAT(world.libraryFiles("pkg_asset_"), IsEmpty());
    EXPECT_FALSE(BXRInstalledWatchFaces::sharedInstance().installedWatchFace("test.quemba.faces.dusk/Face")->previewImage()->placeholder());

    dusk.told.clear();
    dusk.package->uninstallFromWatch();
    world.run(10s);
    EXPECT_THAT(dusk.told, ElementsAre("6:0", "1:0"));

    dusk.told.clear();
    dusk.package->sendToWatch();  // both sides still have the bytes, so none travel
    world.run(10min);
    EXPECT_THAT(dusk.told, ElementsAre("3:0", "2:0", "2:0", "5:100", "0:100"));
    EXPECT_EQ(dusk.installations(), 2);
    EXPECT_THAT(world.libraryFiles("pkg_asset_"), IsEmpty());
}

TEST(FaceInstallation, SendsNothingOfABadDownload) {
    for (const char* file : {"missing.pkg", "empty.pkg", "http://static.quemba.test/dulm_ios/watchfaces/packages/plain.pkg", ""}) {
        FacesWorld world(FacesWorld::Bare);
        world.host("/dulm_ios/watchfaces/packages/empty.pkg", "");
        world.host("/dulm_ios/watchfaces/packages/plain.pkg", "bytes");
        const auto package = make<BXRWatchFacePackage>(Dictionary{{"package", "p"}, {"bin", file}});
        package->sendToWatch();
        world.run(10s);
        EXPECT_EQ(package->getInstallationStatus(), notInstalled) << file;
        EXPECT_THAT(world.libraryFiles("pkg_"), IsEmpty()) << file;
    }
}

TEST(FaceInstallation, GivesUpOnASilentWatchOnlyWhileItIsConnected) {
    FacesWorld world;
    world.host(dusksFile, "no package");
    Dusk dusk(world);
    dusk.package->sendToWatch();
    ASSERT_TRUE(dusk.comesTo(installing));
    world.setWatchInReach(false);
    world.run(200s);
    world.setWatchInReach(true);
    world.run(159s);
    EXPECT_EQ(dusk.package->getInstallationStatus(), installing);
    world.run(2s);
    EXPECT_EQ(dusk.package->getInstallationStatus(), notInstalled);
}

TEST(FaceInstallation, StaysInstalledWhenTheBytesGoAgainAfterALostReceipt) {
    FacesWorld world;
    Dusk dusk(world);
    world.watchsStore->onAsset = [&, before = world.watchsStore->onAsset](const std::string& digest) {
        if (dusk.installations() == 0) world.setWatchInReach(false);
        before(digest);
    };
    dusk.package->sendToWatch();
    world.run(60s);
    ASSERT_EQ(dusk.package->getInstallationStatus(), transferring);
    world.setWatchInReach(true);
    world.run(1min);  // without waiting three of them for a word that the watch has said
    EXPECT_EQ(dusk.package->getInstallationStatus(), installed);
    world.run(10min);
    EXPECT_EQ(dusk.package->getInstallationStatus(), installed);
    EXPECT_EQ(dusk.installations(), 1);
}

TEST(FaceInstallation, IsOrderedAgainWhenItWasCalledOffWhileItsBytesTravel) {
    FacesWorld world;
    Dusk dusk(world);
    dusk.package->sendToWatch();
    ASSERT_TRUE(dusk.comesTo(transferring));
    world.setWatchInReach(false);
    dusk.package->uninstallFromWatch();
    dusk.package->sendToWatch();
    world.run(10s);
    world.setWatchInReach(true);
    world.run(10min);
    EXPECT_EQ(dusk.package->getInstallationStatus(), installed);
    EXPECT_EQ(dusk.installations(), 1);
}

TEST(FaceInstallation, IsTakenUpAfterARestart) {
    FacesWorld world;
    {
        Dusk dusk(world);
        dusk.package->sendToWatch();
        ASSERT_TRUE(dusk.comesTo(transferring));
    }
    world.killAndRestartPhone();
    Dusk dusk(world);
    world.run(10min);
    EXPECT_THAT(dusk.told, ElementsAre("4:25", "4:50", "4:75", "4:100", "5:100", "0:100"));
}

/// A package that is younger than its transfer hears every report after it.
TEST(FaceInstallation, LetsGoOfAFinishedTransferWhoeverHearsFirst) {
    FacesWorld world;
    const auto manifest = *world.askStore()->front()->manifest().getIf<Dictionary>();
    const auto first = make<BXRWatchFacePackage>(manifest);
    first->sendToWatch();
    ASSERT_TRUE(world.runUntil([&] { return first->getInstallationStatus() == transferring; }));
    const auto younger = make<BXRWatchFacePackage>(manifest);
    ASSERT_TRUE(world.runUntil([&] { return first->getInstallationStatus() == installing; }));
    EXPECT_EQ(younger->getInstallationStatus(), installing);
    const std::string digest = world.libraryFiles("pkg_transfer_").at(0).substr(std::string_view("pkg_transfer_").size());
    EXPECT_TRUE(std::weak_ptr(BXRPkgInstallationTransfer::installationTransferForDigest(digest)).use_count() == 1);
}

TEST(FaceInstallation, GoesOnWhenTheLinkIsBuiltAnew) {
    FacesWorld world;
    Dusk dusk(world);
    world.setWatchInReach(false);
    dusk.package->sendToWatch();
    world.run(20s);
    BXRWearableService::sharedInstance().initializeInPeripheralMode(true);
    world.setWatchInReach(true);
    EXPECT_TRUE(dusk.comesTo(transferring));
    EXPECT_TRUE(dusk.comesTo(installed));
}

TEST(FaceInstallation, EndsInstalledOnceOrCanBeSentAgainWhateverHappens) {
    int sentAgain = 0, cutOnTheWay = 0;
    for (int seed = 0; seed < seeds(60); ++seed) {
        FacesWorld world(FacesWorld::WithFaces, seed);
        std::optional<Dusk> dusk(world);
        world.air->fate = [](auto&) { return randomBelow(200) ? MemoryAir::Arrives : MemoryAir::IsLost; };
        if (seed % 4 == 0) world.setWatchInReach(false);
        world.run(1s);
        dusk->package->sendToWatch();
        for (uint32_t mishaps = 1 + randomBelow(4); mishaps > 0; --mishaps) {
            world.run(1ms * randomBelow(randomBelow(3) ? 4000 : 30));
            cutOnTheWay += dusk->package->getInstallationStatus() == transferring;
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
        world.run(15min);
        EXPECT_THAT(world.libraryFiles("pkg_asset_"), IsEmpty());
        if (dusk->installations() == 0) {
            ASSERT_EQ(dusk->package->getInstallationStatus(), notInstalled);
            dusk->package->sendToWatch();
            world.run(15min);
            ++sentAgain;
        }
        ASSERT_EQ(dusk->installations(), 1);
        ASSERT_EQ(dusk->package->getInstallationStatus(), installed);
        ASSERT_THAT(world.libraryFiles("pkg_asset_"), IsEmpty());
    }
    if (seeds(60) >= 60) {  // else the mishaps have missed what they are for
        EXPECT_GT(sentAgain, 0);
        EXPECT_GT(cutOnTheWay, 0);
    }
}

}  // namespace
}  // namespace dulm
