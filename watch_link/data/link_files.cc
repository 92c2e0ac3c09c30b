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

Value loadLinkFile(const std::string& key) {
    const auto bytes = BXRFileManager::loadFileWithKey(key);
    if (!bytes) return {};
    const auto value = NSKeyedUnarchiver::unarchivedObject(*bytes);
    if (!value) logError("Could not read %@: %@", key, value.error());
    return value.valueOr({});
}

}  // namespace dulm
