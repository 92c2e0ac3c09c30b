/*
 * Checks settings across launches that share one home folder, each in a simulated world with its
 * own clock. Faults in writing and opening files show what stays in memory, what reaches the disk,
 * and when a failed save or read is made up for. The last test uses real threads instead.
 */
#include "platform/storage/user_defaults.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/testing/limits.h"
#include "platform/system/notification_center.h"

namespace dulm {
namespace {

// An object, which a property list can't hold.
struct Stranger : NSObject {};

/// One launch after the other, with the same files.
class UserDefaults : public testing::Test {
protected:
    UserDefaults() { launch(); }
    // Ends the running world, which saves what still waits, and starts the next one on the same
    // files.
    void launch() {
        world.reset();
        world.emplace();
        NSFileManager::defaultManager().setHomeFolder(home.path);
    }
    NSUserDefaults& settings() { return NSUserDefaults::standardUserDefaults(); }
    const std::string file = "/Library/Preferences/Standard.plist";
    // Declared before the world and so destroyed after it: the last save still finds its folder.
    TemporaryFolder home;
    std::optional<SimulatedWorld> world;
};

TEST_F(UserDefaults, StoredComesBeforeRegisteredAndOnlyStoredStays) {
    settings().registerDefaults({{"a", 1}, {"b", 2}});
    settings().registerDefaults({{"b", 3}, {"c", 4}});
    settings().setObject(10, "a");
    settings().setObject(11, "b");
    // Uncovers the registered 3, which the stored 11 had hidden.
    settings().removeObject("b");
    EXPECT_EQ(settings().integerForKey("a"), 10);
    EXPECT_EQ(settings().integerForKey("b"), 3);
    EXPECT_EQ(settings().integerForKey("c"), 4);
    NSUserDefaults::suiteNamed("Other").setObject("other", "a");
    launch();
    EXPECT_EQ(settings().objectForKey("a"), Value(10));
    // The registered 3 went with the old launch, and the stored 11 was removed.
    EXPECT_TRUE(settings().objectForKey("b").isNull());
    EXPECT_EQ(NSUserDefaults::suiteNamed("Other").stringForKey("a"), "other");
}

// Numbers and texts aren't converted into each other: "17" reads as 0 and 17 as no text.
TEST_F(UserDefaults, AnotherTypeReadsAsNone) {
    settings().setObject("17", "text");
    settings().setObject(17, "number");
    EXPECT_EQ(settings().integerForKey("text"), 0);
    EXPECT_FALSE(settings().boolForKey("text"));
    EXPECT_EQ(settings().stringForKey("number"), std::nullopt);
    EXPECT_EQ(settings().arrayForKey("number"), std::nullopt);
    EXPECT_TRUE(settings().boolForKey("number"));
}

TEST_F(UserDefaults, TellsEachWriteOnceItCanBeRead) {
    std::vector<std::string> seen;
    auto token = NSNotificationCenter::defaultCenter().addObserver(NSUserDefaults::didChangeNotification, nullptr, nullptr, [&](auto&) {
        seen.push_back(settings().stringForKey("a").value_or("none"));
        // The size check lets only the first notification write; otherwise each write would cause
        // another without end.
        if (seen.size() == 1) settings().setObject("inner", "a");  // a write inside the notification works
    });
    settings().setObject("outer", "a");
    settings().removeObject("a");
    // The inner write is told while the outer one is still being told, and the removal comes last.
    EXPECT_EQ(seen, (std::vector<std::string>{"outer", "inner", "none"}));
    NSNotificationCenter::defaultCenter().removeObserver(token.get());
}

TEST_F(UserDefaults, RefusesWhatItCannotStoreAndKeepsTheRest) {
    settings().setObject(1, "a");
    // The check comes before the change, so the refused value leaves nothing behind that could
    // spoil the next save.
    EXPECT_THROW(settings().setObject(Array{make<Stranger>()}, "b"), NSException);
    EXPECT_THROW(NSUserDefaults::suiteNamed("../escape"), NSException);
    launch();
    EXPECT_EQ(settings().integerForKey("a"), 1);
}

TEST_F(UserDefaults, SurvivesADiskThatRefusesAndADamagedFile) {
    auto& files = NSFileManager::defaultManager();
    settings().setObject(1, "a");
    world->expectComplaint("isn't saved yet");
    files.setWriteFault([](const std::string&) { return ENOSPC; });
    settings().setObject(2, "a");
    EXPECT_FALSE(settings().synchronize());
    // The memory has the new value although the disk refused it.
    EXPECT_EQ(settings().integerForKey("a"), 2);
    files.setWriteFault(nullptr);
    EXPECT_TRUE(settings().synchronize());
    launch();
    EXPECT_EQ(settings().integerForKey("a"), 2);
    EXPECT_EQ(dictionaryFromFile(home.path + file), (Dictionary{{"a", 2}}));

    // Starts like a binary property list but breaks off, so it can be opened but not understood.
    ASSERT_TRUE(NSFileManager::defaultManager().write(Data("bplist00 half a fi"), home.path + file));
    EXPECT_EQ(dictionaryFromFile(home.path + file), std::nullopt);
    launch();
    world->expectComplaint("is damaged");
    settings().setObject(3, "b");
    // Nothing of the damaged file is taken over, yet the settings can be written, and its bytes
    // stay under another name.
    EXPECT_TRUE(settings().objectForKey("a").isNull());
    EXPECT_EQ(NSFileManager::defaultManager().read(home.path + file + ".damaged-1")->string(), "bplist00 half a fi");
}

TEST_F(UserDefaults, AreSavedOnceTheDiskHasRoomAgain) {
    auto& files = NSFileManager::defaultManager();
    world->expectComplaint("isn't saved yet");
    files.setWriteFault([](const std::string&) { return ENOSPC; });
    settings().setObject(2, "a");
    world->run(5min);
    files.setWriteFault(nullptr);
    // Nobody writes or calls in these two minutes: the save is tried again by itself.
    world->run(2min);
    EXPECT_EQ(dictionaryFromFile(home.path + file), (Dictionary{{"a", 2}}));

    files.setWriteFault([](const std::string&) { return ENOSPC; });
    settings().setObject(3, "a");
    world->run(1s);
    files.setWriteFault(nullptr);
    // The write of 3 has just failed and waits for its next try, but this change is saved within a
    // second.
    settings().setObject(4, "a");
    world->run(1s);
    EXPECT_EQ(dictionaryFromFile(home.path + file), (Dictionary{{"a", 4}})) << "a change waits for no other try";
}

TEST_F(UserDefaults, AFileThatCannotBeReadForAWhileIsNeitherSetAsideNorWrittenOver) {
    for (const char* key : {"kept", "changed", "removed"}) settings().setObject(1, key);
    // A new launch, so that the settings haven't read the file yet when nothing can be opened.
    launch();
    world->expectComplaint("can't be read now");
    NSUserDefaults& unread = settings();
    {
        const NoDescriptors none;
        unread.setObject(2, "changed");
        unread.removeObject("removed");
        EXPECT_FALSE(unread.synchronize());
        world->run(1s);
    }
    world->run(2min);  // nobody changes anything, nor asks
    // "kept" comes from the file, "changed" keeps the 2 set before the file was read, and
    // "removed" stays away although the file still had it.
    EXPECT_EQ(dictionaryFromFile(home.path + file), (Dictionary{{"kept", 1}, {"changed", 2}}));
}

TEST_F(UserDefaults, AreReadAndSavedInTheEndIfTheyCouldNotBeBefore) {
    settings().setObject(1, "kept");
    launch();
    world->expectComplaint("can't be read now");
    NSUserDefaults& unread = settings();
    {
        const NoDescriptors none;
        unread.setObject(2, "changed");
    }
    // No time passes after files can be opened again, so the end of the launch itself must read
    // the file, merge the change and save.
    launch();
    EXPECT_EQ(dictionaryFromFile(home.path + file), (Dictionary{{"kept", 1}, {"changed", 2}}));
}

TEST_F(UserDefaults, AKillLosesWhatWasNotSavedYet) {
    settings().setObject(1, "a");
    ASSERT_TRUE(settings().synchronize());
    NSFileManager::defaultManager().setWriteFault([&](const std::string&) {
        // The kill comes at the moment of writing. Zero reports no fault, so the kill alone keeps
        // the 2 from the disk.
        world->phone.kill();
        return 0;
    });
    settings().setObject(2, "a");
    world->run(1s);
    launch();
    EXPECT_EQ(settings().integerForKey("a"), 1);
}

// Four threads write 50 keys each into the same settings. The thread's number in the key keeps
// them apart, so no write may be lost to another.
TEST(UserDefaultsThreads, WriteSideBySide) {
    RealWorld world;
    auto& settings = NSUserDefaults::standardUserDefaults();
    int ended = 0;
    for (int thread = 0; thread < 4; ++thread)
        world.phone.global->async([&, thread] {
            for (int i = 0; i < 50; ++i) settings.setObject(i, std::to_string(thread) + "/" + std::to_string(i));
            // Counted on the main queue only, so the counter needs no lock.
            mainQueue()->async([&] { ++ended; });
        });
    ASSERT_TRUE(world.runUntil([&] { return ended == 4; }));
    for (int thread = 0; thread < 4; ++thread) EXPECT_EQ(settings.integerForKey(std::to_string(thread) + "/49"), 49);
    EXPECT_TRUE(settings.synchronize());
}

}  // namespace
}  // namespace dulm
