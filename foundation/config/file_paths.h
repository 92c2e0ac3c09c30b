#pragma once
#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"

namespace dulm {

/// The folders in which the application keeps its files. Those of its own are made when they are asked for, until the disk has room for
/// them. Any thread may ask.
class BXRFilePaths : public NSObject {
public:
    static BXRFilePaths& filePaths() { return shared<BXRFilePaths>(); }

    std::string libraryDir();    // the application's own folder: logs, databases, accounts
    std::string tessalineDir();  // the watch link's, below it
    std::string documentsDir() { return NSFileManager::defaultManager().documentsFolder(); }
    std::string cacheDir() { return NSFileManager::defaultManager().cachesFolder(); }
    std::string homeDir() { return NSFileManager::defaultManager().homeFolder(); }
    std::string tempDir() { return NSFileManager::defaultManager().temporaryFolder(); }

    std::string cachePathWithName(const std::string& name) { return pathAppending(cacheDir(), name); }
    std::string libraryPathWithName(const std::string& name) { return pathAppending(libraryDir(), name); }
    std::string documentsPathWithName(const std::string& name) { return pathAppending(documentsDir(), name); }
    std::string tessalinePathWithName(const std::string& name) { return pathAppending(tessalineDir(), name); }
    std::string tempPathWithName(const std::string& name) { return pathAppending(tempDir(), name); }

    /// Whatever else stands at the path gives way to a folder. What fails is logged, and false.
    bool ensureDirectoryExistsAtPath(const std::string& path);

private:
    Lock lock_;
    std::string libraryDir_, tessalineDir_;
};

/// The path of something in that folder whose name came from outside; none for a name that would lead anywhere else.
std::optional<std::string> pathOfEntry(const std::string& folder, const std::string& name);

/// Small files of the watch link, by key: a name, or a name in its folder "assets". Names of assets come from the watch, so
/// a key that would lead out of the link's folder is nobody's: nothing is saved, found or deleted there.
class BXRFileManager {
public:
    static Result<> saveFileWithData(const Data& data, const std::string& key);
    static std::optional<Data> loadFileWithKey(const std::string& key);
    static void deleteFileOrDirectoryWithKey(const std::string& key);  // a folder with everything in it
    static std::optional<std::vector<std::string>> assetFilenames();

private:
    static std::optional<std::string> buildTessalineFilePath(const std::string& key);
};

}  // namespace dulm
