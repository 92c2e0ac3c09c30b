/*
 * Turns a value into a keyed archive and back, one file for each key, which also gives the file
 * its name; nothing is tried again here, the caller gets the error.
 */
#include "watch_link/data/link_files.h"

#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

Result<> saveLinkFile(const Value& value, const std::string& key, bool flushed) {
    const auto archive = NSKeyedArchiver::archivedData(value);
    const std::string path = BXRFilePaths::filePaths().tessalinePathWithName(key);
    // A value that can't be archived never reaches the disk, so the file keeps what it held.
    const Result<> saved = archive ? NSFileManager::defaultManager().write(*archive, path, flushed) : archive.error();
    if (!saved) logError("Could not save %@: %@", key, saved.error());
    return saved;
}

Result<Value> loadLinkFile(const std::string& key) {
    return NSFileManager::defaultManager().readOrSetAside(BXRFilePaths::filePaths().tessalinePathWithName(key),
                                                          NSKeyedUnarchiver::unarchivedObject);
}

}  // namespace dulm
