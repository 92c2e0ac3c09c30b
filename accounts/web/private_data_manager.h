#pragma once
#include "accounts/account.h"
#include "platform/dispatch/process.h"

namespace dulm {

inline constexpr const char* JEUCancelSearchRequestsNotification = "JEUCancelSearchRequestsNotification";
/// Posted, without a sender, when the user has cleared the cookies.
inline constexpr const char* kJEUCurrentAccountAuthCookiesRemoved = "kJEUCurrentAccountAuthCookiesRemoved";

/// Clears what web views have left on the phone. Lives on the main thread.
class JEUPrivateDataManager : public NSObject {
public:
    static JEUPrivateDataManager& sharedPrivateDataManager() { return shared<JEUPrivateDataManager>(); }

    void clearSessionData();
    void clearHistoryForUser(const JEUAccount::Ref& account);  // only the current one has any
    void clearHistoryForCurrentUser() { clearHistoryForUser(JEUAccount::currentAccount()); }
    void clearHistoryForAllUsers() { clearSessionData(); }
    void updateDataForSwitchToAccount(const JEUAccount::Ref& account);  // null: the guest

    // Where screens may keep things for an account. None without an account, or for a name that would lead elsewhere.
    static constexpr const char* cacheOfFaces = "profileImageFetcher";  // of all accounts
    static std::string paneStorageBaseDirectory();
    static std::optional<std::string> paneStorageDirectoryForAccount(const JEUAccount::Ref& account);
    static std::optional<std::string> paneStorageFilePathForAccount(const JEUAccount::Ref& account, const std::string& fileName);
    void removeItemAtPathAndLogErrors(const std::string& path);
};

/// Asks the user, and clears when they agree; only then is the completion called, which may be empty. Lives on the main thread.
class JEUClearBrowsingDataPrompt {
public:
    static void promptToClearHistoryWithCompletion(Job completion);
    static void promptToClearCookiesWithCompletion(Job completion);
    static void promptToClearDataWithConfirmationString(const std::string& question, const std::string& destructiveButtonTitle,
                                                        Job completion);

    static bool shouldClearAllData() { return !JEUAccount::hasSelectedSSOAccount(); }
    static std::string clearHistoryConfirmationString();
    static std::string clearHistoryButtonTitle();
    static std::string clearCookiesConfirmationString();
    static std::string clearCookiesButtonTitle();
};

}  // namespace dulm
