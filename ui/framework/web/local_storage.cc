/*
 * Points the settings for the web views' local storage and databases to one directory in the
 * cache, and can delete that directory with all it holds.
 */
#include "ui/framework/web/local_storage.h"

#include "foundation/config/file_paths.h"
#include "foundation/logging/logger.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

std::string JEULocalStorageController::localStoragePath() { return BXRFilePaths::filePaths().cachePathWithName("LocalStorage"); }

void JEULocalStorageController::configureUserDefaults() {
    for (const char* key : {"WebKitLocalStorageDatabasePathPreferenceKey", "WebDatabaseDirectory"})
        NSUserDefaults::standardUserDefaults().setObject(localStoragePath(), key);
}

void JEULocalStorageController::deleteLocalStorage() {
    auto& files = NSFileManager::defaultManager();
    const std::string path = localStoragePath();
    // Having nothing to delete is no error, so it isn't logged.
    if (!files.exists(path)) return;
    if (const auto removed = files.remove(path); !removed)
        logError("Error deleting local storage directory [%@]: %@", path, removed.error());
}

}  // namespace dulm
