#include "platform/storage/folder_watch.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(FolderWatch, TellsOfEveryChange) {
    SimulatedWorld world;
    auto& files = NSFileManager::defaultManager();
    const std::string folder = files.homeFolder() + "/Calendars";
    int told = 0;
    auto watch = make<FolderWatch>(folder, [&] { ++told; });
    const auto isToldAfter = [&](const Result<>& change) {
        world.run(2s);
        const int toldSoon = std::exchange(told, 0);
        world.run(10s);  // the next change comes after a rest
        return change && toldSoon == 1 && told == 0;
    };
    EXPECT_TRUE(isToldAfter(files.makeFolder(folder)));
    EXPECT_TRUE(isToldAfter(files.write(Data("a"), folder + "/a.ics")));
    EXPECT_TRUE(isToldAfter(files.write(Data("b"), folder + "/a.ics")));
    EXPECT_TRUE(isToldAfter(::chmod((folder + "/a.ics").c_str(), 0400) == 0 ? Result<>() : NSError("chmod", errno)));
    EXPECT_TRUE(isToldAfter(files.remove(folder + "/a.ics")));
    EXPECT_TRUE(isToldAfter(files.move(folder, folder + " of last year")));
    EXPECT_TRUE(isToldAfter(files.makeFolder(folder)));
    for (int i = 0; i < 100; ++i) EXPECT_TRUE(files.write(Data("a"), folder + "/" + std::to_string(i) + ".ics", false));
    EXPECT_TRUE(isToldAfter({})) << "once for all that come together, also in another folder at the same place";

    EXPECT_TRUE(files.remove(folder));
    watch = nullptr;
    EXPECT_FALSE(isToldAfter({}));
}

TEST(FolderWatch, TellsEverMoreRarelyOfAProgramThatWritesWithoutEnd) {
    SimulatedWorld world;
    auto& files = NSFileManager::defaultManager();
    const std::string folder = files.homeFolder() + "/Calendars";
    int told = 0;
    const auto watch = make<FolderWatch>(folder, [&] { ++told; });
    const auto write = [&] { return bool(files.makeFolder(folder) && files.write(Data("a"), folder + "/a.ics")); };
    for (int second = 0; second < 3600 && write(); ++second) world.run(1s);
    EXPECT_THAT(told, testing::AllOf(testing::Ge(50), testing::Le(70)));
    world.run(2min);
    told = 0;
    EXPECT_TRUE(write());
    world.run(2s);
    EXPECT_EQ(told, 1);
}

TEST(FolderWatch, HearsOfOtherPrograms) {
    RealWorld world;
    const std::string folder = NSFileManager::defaultManager().homeFolder();
    bool told = false;
    const auto watch = make<FolderWatch>(folder, [&] { told = true; });
    EXPECT_EQ(std::system(("touch '" + folder + "/a.ics'").c_str()), 0);
    EXPECT_TRUE(world.runUntil([&] { return told; }));
}

}  // namespace
}  // namespace dulm
