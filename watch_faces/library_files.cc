/*
 * Reads, writes and deletes whole property lists in the library folder. Reading and writing
 * resolve the name through pathOfEntry first: a name without a path reads as an empty dictionary
 * but makes a write fail with EINVAL.
 */
#include "watch_faces/library_files.h"

#include "foundation/config/file_paths.h"
#include "foundation/logging/log.h"
#include "platform/storage/property_list.h"

namespace dulm {

Dictionary libraryDictionary(const std::string& name) {
    const auto path = pathOfEntry(BXRFilePaths::filePaths().libraryDir(), name);
    return path ? dictionaryFromFile(*path).value_or(Dictionary()) : Dictionary();
}

Result<> setLibraryDictionary(const Dictionary& dictionary, const std::string& name) {
    const auto path = pathOfEntry(BXRFilePaths::filePaths().libraryDir(), name);
    if (!path) return fileError(EINVAL, name, true);
    const auto list = propertyListFromValue(dictionary);
    return list ? NSFileManager::defaultManager().write(*list, *path) : list.error();
}

// An empty prefix matches every name, so then only those in kept survive. A folder that can't be
// listed counts as empty, and a failed deletion is logged without stopping the rest.
void removeLibraryFiles(const std::string& prefix, const std::set<std::string>& kept) {
    auto& files = NSFileManager::defaultManager();
    const std::string folder = BXRFilePaths::filePaths().libraryDir();
    for (const std::string& name : files.list(folder).valueOr({})) {
        if (!name.starts_with(prefix) || kept.contains(name)) continue;
        if (const auto removed = files.remove(pathAppending(folder, name)); !removed)
            logError("Failed to delete %@: %@", name, removed.error());
    }
}

}  // namespace dulm
