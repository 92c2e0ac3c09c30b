#include "foundation/categories/file_protection.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(FileProtection, OpensUpEveryFileOnce) {
    SimulatedWorld world;
    auto& files = NSFileManager::defaultManager();
    const std::string folder = files.documentsFolder(), file = folder + "/a";
    auto protection = [&](const std::string& path) { return files.attributes(path)->protection; };
    auto protect = [&] {
        ASSERT_TRUE(files.write(Data("x", 1), file));
        ASSERT_TRUE(files.setProtection(folder, NSFileProtectionComplete));
        ASSERT_TRUE(files.setProtection(file, NSFileProtectionComplete));
    };
    protect();
    jeu_updateFileProtectionAttributesForTopLevelDirectories();
    EXPECT_EQ(protection(folder), NSFileProtectionNone);
    EXPECT_EQ(protection(file), NSFileProtectionComplete);
    jeu_updateFileProtectionAttributesAll();
    EXPECT_EQ(protection(file), NSFileProtectionNone);

    protect();
    jeu_updateFileProtectionAttributesForTopLevelDirectories();
    jeu_updateFileProtectionAttributesAll();
    EXPECT_EQ(protection(folder), NSFileProtectionComplete);
}

}  // namespace
}  // namespace dulm
