#include "foundation/categories/file_protection.h"

#include "foundation/logging/log.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

constexpr const char* finishedKey = "kJEUUpdateFileProtectionHasFinished";

static NSFileManager& files() { return NSFileManager::defaultManager(); }

bool jeu_shouldUpdateFileProtectionAttributes() { return !NSUserDefaults::standardUserDefaults().boolForKey(finishedKey); }

static void openUp(const std::string& path) {
    if (const auto done = files().setProtection(path, NSFileProtectionNone); !done)
        logError("Error updating attributes of file at url %@: %@", path, done.error());
}

void jeu_updateFileProtectionAttributesForTopLevelDirectories() {
    if (!jeu_shouldUpdateFileProtectionAttributes()) return;
    const auto names = files().list(files().homeFolder());
    if (!names) return logError("Error getting directory contents: %@", names.error());
    for (auto& name : *names) openUp(pathAppending(files().homeFolder(), name));
}

void jeu_updateFileProtectionAttributesAll() {
    if (!jeu_shouldUpdateFileProtectionAttributes()) return;
    files().walk(
        files().homeFolder(),
        [](const std::string& path, const FileAttributes&) {
            openUp(path);
            return NSFileManager::Next::Enter;
        },
        [](const std::string& path, const NSError& error) {
            logError("Error enumerating url %@: %@", path, error);
            return true;
        });
    NSUserDefaults::standardUserDefaults().setObject(true, finishedKey);
}

}  // namespace dulm
