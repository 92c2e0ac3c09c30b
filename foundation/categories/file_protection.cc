#include "foundation/categories/file_protection.h"

#include "foundation/logging/log.h"

namespace dulm {

constexpr const char* finishedKey = "kJEUUpdateFileProtectionHasFinished";
constexpr const char* fitPermissionKey = "kQuembaFitDataPermissionKey";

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

void synchronizeInBackground(NSUserDefaults& defaults) {
    Process::current().background->async([held = strong(&defaults)] { held->synchronize(); });
}

bool bxr_hasQuembaFitPermission(NSUserDefaults& defaults) { return defaults.objectForKey(fitPermissionKey).boolean(); }
void setBxr_hasQuembaFitPermission(NSUserDefaults& defaults, bool permission) { defaults.setObject(permission, fitPermissionKey); }

}  // namespace dulm
