#include "foundation/config/file_paths.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "foundation/logging/log_output.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

TEST(FilePaths, MakesItsFoldersEvenWhereAFileStands) {
    SimulatedWorld world;
    auto& files = NSFileManager::defaultManager();
    const std::string library = pathAppending(files.libraryFolder(), "QuembaMobile");
    ASSERT_TRUE(files.write(Data(std::string("in the way")), library));
    auto& paths = BXRFilePaths::filePaths();
    EXPECT_EQ(paths.tessalineDir(), library + "/Tessaline");
    EXPECT_TRUE(files.isFolder(library + "/Tessaline/assets"));
    EXPECT_EQ(paths.libraryPathWithName("dulm.log"), library + "/dulm.log");
    EXPECT_TRUE(files.isFolder(paths.documentsDir()));
}

TEST(FilePaths, MakesItsFoldersOnceThereIsRoom) {
    SimulatedWorld world;
    const std::string library = NSFileManager::defaultManager().libraryFolder() + "/QuembaMobile";
    std::filesystem::create_symlink("nowhere", library);  // so that none can be made
    const auto log = make<BXRLogFileWriter>(LogLevel::Error, "a.log");
    EXPECT_FALSE(BXRFileManager::saveFileWithData(Data("1"), "nodeid"));
    std::filesystem::remove(library);
    EXPECT_TRUE(BXRFileManager::saveFileWithData(Data("1"), "nodeid"));
    log->logMessage("hi", LogLevel::Error);
    EXPECT_EQ(log->logContentsWithMaxSize(0), "hi\n");
}

TEST(FileManager, KeepsFilesByKey) {
    SimulatedWorld world;
    const Data data(std::string("\0bytes", 6));
    EXPECT_EQ(BXRFileManager::assetFilenames(), std::vector<std::string>());
    EXPECT_TRUE(BXRFileManager::saveFileWithData(data, "nodeid"));
    EXPECT_TRUE(BXRFileManager::saveFileWithData(data, "assets/qZk-NkcG"));
    EXPECT_EQ(BXRFileManager::loadFileWithKey("nodeid"), data);
    EXPECT_EQ(BXRFileManager::assetFilenames(), std::vector<std::string>{"qZk-NkcG"});
    BXRFileManager::deleteFileOrDirectoryWithKey("nodeid");
    EXPECT_EQ(BXRFileManager::loadFileWithKey("nodeid"), std::nullopt);
    BXRFileManager::deleteFileOrDirectoryWithKey("assets");
    EXPECT_EQ(BXRFileManager::assetFilenames(), std::nullopt);
}

TEST(FileManager, KeysNeverLeadOutOfTheLinksFolder) {
    SimulatedWorld world;
    auto& files = NSFileManager::defaultManager();
    const std::string outside = BXRFilePaths::filePaths().libraryPathWithName("accounts");
    ASSERT_TRUE(files.write(Data(std::string("secret")), outside));
    for (const std::string& key : {std::string("../accounts"), std::string("assets/../../accounts"), outside, std::string("assets/.."),
                                   std::string(".."), std::string("."), std::string()}) {
        EXPECT_EQ(BXRFileManager::loadFileWithKey(key), std::nullopt) << key;
        EXPECT_FALSE(BXRFileManager::saveFileWithData(Data(std::string("changed")), key)) << key;
        BXRFileManager::deleteFileOrDirectoryWithKey(key);
    }
    EXPECT_EQ(files.read(outside)->string(), "secret");
    EXPECT_TRUE(files.isFolder(BXRFilePaths::filePaths().tessalineDir()));
}

}  // namespace
}  // namespace dulm
