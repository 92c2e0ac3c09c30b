// What the user reads when the phone's disk refuses what they want.

#include <gtest/gtest.h>

#include "app/testing/application_world.h"
#include "watch_link/testing/refusing_disk.h"

namespace dulm {
namespace {

constexpr const char *comesLater = "There is no room on the phone. This will be done once it can be saved.",
                     *endsWithProgram = "There is no room on the phone. This is lost if it can't be saved before the app ends.";

struct FullDisk : testing::Test {
    // The lambda reads this whenever it is called, so a test fills or frees the disk midway by
    // assigning an errno value; 0 refuses nothing.
    int error = 0;
    RefusingDisk disk{[this](auto&) { return error; }};
    ApplicationWorld world;
    void SetUp() override {
        // Runs when the world has been built, which is declared after the disk and so isn't there
        // yet while the disk is constructed.
        disk.joinProcess();
        world.allowComplaint("isn't saved yet");
    }
};

TEST_F(FullDisk, KeepsAWatchWaitingAndThatIsWhatThePairingScreenSays) {
    world.addWatch();
    world.launch();
    ASSERT_TRUE(world.sees("watch 3141"));
    error = ENOSPC;
    // The pairing stays pending on the full disk: after 15 seconds the same text still stands, and
    // within the next 100 it gives up and names the same cause.
    ASSERT_TRUE(world.tap("watch 3141"));
    EXPECT_TRUE(world.sees(comesLater));
    world.run(15s);
    EXPECT_TRUE(world.user.find(comesLater)) << "the watch isn't silent";
    ASSERT_TRUE(world.sees("Couldn't pair", 100s));
    EXPECT_TRUE(world.user.find("There is no room on the phone."));
    error = EROFS;
    ASSERT_TRUE(world.tap("Try again"));
    EXPECT_TRUE(world.sees("The phone can't save anything now. This will be done once it can be saved."));
    // No tap follows: the attempt that is already waiting must go through by itself once writes
    // succeed.
    error = 0;
    EXPECT_TRUE(world.sees("Connected"));
}

TEST_F(FullDisk, KeepsAWatchFaceWaitingAndThatIsWhatItsPageSays) {
    ASSERT_TRUE(world.launchAndPair());
    for (const char* name : {"Watch faces", "Get more watch faces", "Rings"}) ASSERT_TRUE(world.tap(name)) << name;
    ASSERT_TRUE(world.sees("INSTALL"));
    error = ENOSPC;
    ASSERT_TRUE(world.tap("INSTALL"));
    EXPECT_TRUE(world.sees(endsWithProgram));
    world.run(30s);
    EXPECT_TRUE(world.user.find("There is no room on the phone."));
    // What holds it up is the disk, so the page must not blame the server.
    EXPECT_FALSE(world.user.find("Still waiting for the server."));
    error = 0;
    EXPECT_TRUE(world.sees("UNINSTALL", 5min));
}

TEST_F(FullDisk, LetsGoOfAnAccountLaterAndDoesNotSayThatItFailed) {
    ASSERT_TRUE(world.launchAndPair());
    world.signIn();
    for (const char* name : {"Settings", "Ada Sample, ada.sample@zirpo.test", "Manage"}) ASSERT_TRUE(world.tap(name)) << name;
    // The first tap comes while the disk still takes writes; it is the second that meets the full
    // disk.
    ASSERT_TRUE(world.tap("Remove"));
    error = ENOSPC;
    ASSERT_TRUE(world.tap("Remove"));
    EXPECT_TRUE(world.sees(comesLater));
    error = 0;
    EXPECT_TRUE(world.eventually([] { return !JEUAccount::isSignedIn(); }, 2min));
}

TEST_F(FullDisk, TakesANoToLocationReportingAndSaysThatAYesMayBeLost) {
    ASSERT_TRUE(world.launchAndPair());
    const auto account = world.signIn();
    account->setOptedInToVey(true);
    account->setLocationReportingEnabled(true);
    for (const char* name : {"Settings", "Location", "Location Reporting"}) ASSERT_TRUE(world.tap(name)) << name;
    world.run(10s);
    error = ENOSPC;
    ASSERT_TRUE(world.tap("Off"));
    world.run(1s);
    // A No counts at once even if it can't be saved, so its text speaks of it as done. A Yes gets
    // the text that it may be lost.
    EXPECT_FALSE(account->isLocationReportingEnabled());
    EXPECT_TRUE(world.user.find("There is no room on the phone. This is done all the same."));
    ASSERT_TRUE(world.tap("On"));
    EXPECT_TRUE(world.sees(endsWithProgram, 5s));
}

}  // namespace
}  // namespace dulm
