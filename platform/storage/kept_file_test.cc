/*
 * Tries KeptFile against a disk that fails. One test drives it through NSUserDefaults with random
 * changes and faults over several launches, and compares the file with a plain dictionary kept
 * alongside. The other uses a small owner directly, to check forgetting and empty content.
 */
#include "platform/storage/kept_file.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <random>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/property_list.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/testing/limits.h"
#include "platform/storage/user_defaults.h"

namespace dulm {
namespace {

/// Launches one after the other, in which the disk refuses to be read or written whenever it likes, but not for good.
TEST(KeptFile, LosesNoChangeWhateverTheDiskRefuses) {
    for (int seed = 0; seed < seeds(60); ++seed) {
        std::mt19937 random{unsigned(seed)};
        // Lives longer than each launch's world, so the files alone carry the settings over.
        const TemporaryFolder home;
        Dictionary expected;
        for (int launch = 0; launch < 6; ++launch) {
            SimulatedWorld world(seed);
            auto& files = NSFileManager::defaultManager();
            files.setHomeFolder(home.path);
            auto& settings = NSUserDefaults::standardUserDefaults();
            std::optional<NoDescriptors> nothingOpens;
            // Half the launches begin unable to open files, so changes are made before the old
            // settings are known and must be merged with them.
            if (random() % 2) nothingOpens.emplace();
            for (int step = 0; step < 12; ++step) {
                const std::string key(1, char('a' + random() % 4));
                // About one step in three removes the key.
                const Value value = random() % 3 ? Value(step) : Value();
                settings.setObject(value, key);
                expected.erase(key);
                if (!value.isNull()) expected[key] = value;
                if (random() % 4 == 0) nothingOpens.reset();
                if (random() % 4 == 0) files.setWriteFault([isFull = random() % 2](auto&) { return isFull ? ENOSPC : 0; });
                if (random() % 4 == 0) world.run(1s * (random() % 70));
            }
            // The faults end before the launch does, so whatever is missing afterwards was lost by
            // the program.
            nothingOpens.reset();
            files.setWriteFault(nullptr);
            if (random() % 2) {
                // Before the kill, 61 simulated seconds give a waiting retry time to come; end()
                // gets no such time, so the changes must be saved on the way out.
                world.run(61s);
                world.phone.kill();
            } else {
                world.phone.end();
            }
        }
        SimulatedWorld world(seed);
        ASSERT_EQ(dictionaryFromFile(home.path + "/Library/Preferences/Standard.plist").value_or(Dictionary()), expected) << seed;
    }
}

// `kept` stands before `file`, so it is still alive when the destructor of `file` saves and asks
// for the content.
struct Owner : NSObject {
    explicit Owner(const std::string& path)
        : file(*this, path,
               {.takeIn = [this](const Value& saved) { return !(kept = saved).isNull(); },
                .content = [this] { return kept; },
                .format = FileFormat::keyedArchive}) {}
    Value kept;
    KeptFile file;
};

TEST(KeptFile, WhatIsForgottenOrEmptyLeavesTheDisk) {
    SimulatedWorld world;
    world.expectComplaint("can't be read now");
    const std::string path = NSFileManager::defaultManager().libraryFolder() + "/own/file";
    const auto first = make<Owner>(path);
    first->kept = "old";
    EXPECT_TRUE(first->file.saveChange());
    const auto second = make<Owner>(path);
    int told = 0;
    {
        const NoDescriptors none;
        second->file.whenRead([&] { ++told; });
        // The old file can't be read, so it mustn't be written over either.
        EXPECT_FALSE(second->file.saveChange());
        EXPECT_EQ(told, 0);
        second->file.forget();
        second->file.changed();
    }
    world.run(1s);
    EXPECT_EQ(told, 1);
    // "old" was never taken in, and the null content then removed the file.
    EXPECT_TRUE(second->kept.isNull());
    EXPECT_FALSE(NSFileManager::defaultManager().exists(path));
}

}  // namespace
}  // namespace dulm
