#include "platform/storage/folder_watch.h"

#include <gtest/gtest.h>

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
        return change && std::exchange(told, 0) == 1;
    };
    EXPECT_TRUE(isToldAfter(files.makeFolder(folder)));
    EXPECT_TRUE(isToldAfter(files.write(Data("a"), folder + "/a.ics")));
    EXPECT_TRUE(isToldAfter(files.write(Data("b"), folder + "/a.ics")));
    EXPECT_TRUE(isToldAfter(files.remove(folder + "/a.ics")));
    EXPECT_TRUE(isToldAfter(files.move(folder, folder + " of last year")));
    EXPECT_TRUE(isToldAfter(files.makeFolder(folder)));
    for (int i = 0; i < 100; ++i) EXPECT_TRUE(files.write(Data("a"), folder + "/" + std::to_string(i) + ".ics", false));
    EXPECT_TRUE(isToldAfter({})) << "once for all that come together, also in another folder at the same place";

    EXPECT_TRUE(files.remove(folder));
    watch = nullptr;
    EXPECT_FALSE(isToldAfter({}));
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
