#include "accounts/web/private_data_manager.h"

#include "accounts/web/cookie_jars.h"
#include "foundation/config/file_paths.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"

namespace dulm {

void JEUPrivateDataManager::clearSessionData() {
    if (const auto views = serviceForProtocol<JEUAccountWebViews>()) views->deleteLocalStorage();
}

void JEUPrivateDataManager::clearHistoryForUser(const JEUAccount::Ref& account) {
    if (account == JEUAccount::currentAccount()) clearSessionData();
}

void JEUPrivateDataManager::updateDataForSwitchToAccount(const JEUAccount::Ref& account) {
    clearSessionData();
    JEUCookieJars::jars().clearAllCookiesFromGlobalCookieJar();
    NSNotificationCenter::defaultCenter().post(JEUCancelSearchRequestsNotification, strong(this));
    if (account) JEUCookieJars::jars().restoreCookiesForAccount(account);
}

std::string JEUPrivateDataManager::paneStorageBaseDirectory() { return BXRFilePaths::filePaths().cachePathWithName("Panes"); }

std::optional<std::string> JEUPrivateDataManager::paneStorageDirectoryForAccount(const JEUAccount::Ref& account) {
    return account ? pathOfEntry(paneStorageBaseDirectory(), account->identityUserID()) : std::nullopt;
}

std::optional<std::string> JEUPrivateDataManager::paneStorageFilePathForAccount(const JEUAccount::Ref& account,
                                                                                const std::string& fileName) {
    const auto folder = paneStorageDirectoryForAccount(account);
    return folder ? pathOfEntry(*folder, fileName) : std::nullopt;
}

void JEUPrivateDataManager::removeItemAtPathAndLogErrors(const std::string& path) {
    NSFileManager& files = NSFileManager::defaultManager();
    if (!files.exists(path)) return;
    if (const NSError error = files.remove(path).error()) logError("Error deleting pane storage path %@: %@", path, error);
}

// The prompt

using Prompt = JEUClearBrowsingDataPrompt;

static std::string questionBeforeClearing(const char* ofAll, const char* ofUser, const char* ofGuest) {
    if (Prompt::shouldClearAllData()) return localizedStringForKey(ofAll);
    const auto account = JEUAccount::currentAccount();
    return account ? format(localizedStringForKey(ofUser), account->username()) : localizedStringForKey(ofGuest);
}

std::string Prompt::clearHistoryConfirmationString() {
    return questionBeforeClearing("CLEAR_HISTORY_ASK", "CLEAR_HISTORY_FOR_USER_ASK", "CLEAR_HISTORY_FOR_GUEST_ASK");
}

std::string Prompt::clearCookiesConfirmationString() {
    return questionBeforeClearing("CLEAR_COOKIES_ASK", "CLEAR_COOKIES_FOR_USER_ASK", "CLEAR_COOKIES_FOR_GUEST_ASK");
}

std::string Prompt::clearHistoryButtonTitle() { return localizedStringForKey("CLEAR_HISTORY_DESTRUCTIVE_BUTTON_TITLE"); }
std::string Prompt::clearCookiesButtonTitle() { return localizedStringForKey("CLEAR_COOKIES_DESTRUCTIVE_BUTTON_TITLE"); }

void Prompt::promptToClearDataWithConfirmationString(const std::string& question, const std::string& destructiveButtonTitle,
                                                     Job completion) {
    const auto dialogs = serviceForProtocol<JEUAccountDialogs>();
    if (!dialogs) return;
    dialogs->show({
        .subtitle = question,
        .destructiveTitle = destructiveButtonTitle,
        .destructiveAutomationIdentifier = "kJEUAutomationClearDataDestructiveButton",
        .cancelAutomationIdentifier = "kJEUAutomationClearDataCancelButton",
        .destructiveAction = completion ? std::move(completion) : Job([] {}),
    });
}

void Prompt::promptToClearHistoryWithCompletion(Job completion) {
    promptToClearDataWithConfirmationString(clearHistoryConfirmationString(), clearHistoryButtonTitle(), [completion] {
        auto& manager = JEUPrivateDataManager::sharedPrivateDataManager();
        if (shouldClearAllData())
            manager.clearHistoryForAllUsers();
        else
            manager.clearHistoryForCurrentUser();
        if (completion) completion();
    });
}

void Prompt::promptToClearCookiesWithCompletion(Job completion) {
    promptToClearDataWithConfirmationString(clearCookiesConfirmationString(), clearCookiesButtonTitle(), [completion] {
        if (shouldClearAllData())
            JEUCookieJars::jars().clearAllCookiesFromDevice();
        else
            JEUCookieJars::jars().clearAllCookiesForCurrentAccount();
        NSNotificationCenter::defaultCenter().post(kJEUCurrentAccountAuthCookiesRemoved);
        if (completion) completion();
    });
}

}  // namespace dulm
