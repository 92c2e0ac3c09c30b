#include "watch_link/data/link_files.h"

#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

Result<> saveLinkFile(const Value& value, const std::string& key) {
    const auto archive = NSKeyedArchiver::archivedData(value);
    const Result<> saved = archive ? BXRFileManager::saveFileWithData(*archive, key) : archive.error();
    if (!saved) logError("Could not save %@: %@", key, saved.error());
    return saved;
}

Result<Value> loadLinkFile(const std::string& key) {
    auto& files = NSFileManager::defaultManager();
    const std::string path = BXRFilePaths::filePaths().tessalinePathWithName(key);
    const auto value = files.readOrSetAside(path, NSKeyedUnarchiver::unarchivedObject);
    return value || files.exists(path) ? value : Value();
}

}  // namespace dulm
