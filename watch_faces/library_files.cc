#include "watch_faces/library_files.h"

#include "foundation/config/file_paths.h"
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

}  // namespace dulm
