#include "foundation/config/file_paths.h"

#include "foundation/logging/log.h"
#include "platform/base/text.h"

namespace dulm {

std::string BXRFilePaths::libraryDir() {
    std::lock_guard guard(lock_);
    if (libraryDir_.empty()) {
        libraryDir_ = pathAppending(NSFileManager::defaultManager().libraryFolder(), "QuembaMobile");
        if (!ensureDirectoryExistsAtPath(libraryDir_)) return std::exchange(libraryDir_, "");
    }
    return libraryDir_;
}

std::string BXRFilePaths::tessalineDir() {
    std::lock_guard guard(lock_);
    if (tessalineDir_.empty()) {
        tessalineDir_ = pathAppending(libraryDir(), "Tessaline");
        if (!ensureDirectoryExistsAtPath(tessalineDir_) || !ensureDirectoryExistsAtPath(pathAppending(tessalineDir_, "assets")))
            return std::exchange(tessalineDir_, "");
    }
    return tessalineDir_;
}

bool BXRFilePaths::ensureDirectoryExistsAtPath(const std::string& path) {
    auto& files = NSFileManager::defaultManager();
    if (files.isFolder(path)) return true;
    if (files.exists(path)) {
        if (auto removed = files.remove(path); !removed) logError("Error removing existing item at path %@: %@", path, removed.error());
    }
    const auto made = files.makeFolder(path);
    if (!made) logError("Error creating directory at path %@: %@", path, made.error());
    return bool(made);
}

std::optional<std::string> BXRFileManager::buildTessalineFilePath(const std::string& key) {
    for (auto& name : split(key, "/"))
        if (name.empty() || name == "." || name == "..") return std::nullopt;
    return BXRFilePaths::filePaths().tessalinePathWithName(key);
}

Result<> BXRFileManager::saveFileWithData(const Data& data, const std::string& key) {
    const auto path = buildTessalineFilePath(key);
    return path ? NSFileManager::defaultManager().write(data, *path) : fileError(EINVAL, key, true);
}

std::optional<Data> BXRFileManager::loadFileWithKey(const std::string& key) {
    const auto path = buildTessalineFilePath(key);
    if (!path) return std::nullopt;
    auto data = NSFileManager::defaultManager().read(*path);
    if (!data) return std::nullopt;
    return *data;
}

void BXRFileManager::deleteFileOrDirectoryWithKey(const std::string& key) {
    const auto path = buildTessalineFilePath(key);
    if (path) (void)NSFileManager::defaultManager().remove(*path);
}

std::optional<std::vector<std::string>> BXRFileManager::assetFilenames() {
    auto names = NSFileManager::defaultManager().list(BXRFilePaths::filePaths().tessalinePathWithName("assets"));
    if (!names) return std::nullopt;
    return *names;
}

std::optional<std::string> pathOfEntry(const std::string& folder, const std::string& name) {
    if (name.empty() || name == "." || name == ".." || name.find_first_of(std::string("/\0", 2)) != std::string::npos) return std::nullopt;
    return pathAppending(folder, name);
}

}  // namespace dulm
