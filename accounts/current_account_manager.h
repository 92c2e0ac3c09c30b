#pragma once
#include "accounts/accounts_controller.h"
#include "accounts/auth_service.h"
#include "foundation/config/service_locator.h"

namespace dulm {

/// Posted on the main queue once a switch is complete, if need be in the next run. The sender is the account from before; null when that
/// was the guest, or isn't known any more.
inline constexpr const char* kJEUCurrentAccountDidChange = "kJEUCurrentAccountDidChange";

/// Decides for whom the application works, one account or the guest: `serviceInstance<JEUCurrentAccountManager>()`. The choice outlives
/// the program. It falls back to the guest by itself when the identity has gone or the server refuses its refresh token.
///
/// Lives on the main thread; any may ask who is current.
class JEUCurrentAccountManager : public NSObject, public ServiceReadyHook {
public:
    JEUCurrentAccountManager();
    void serviceIsReady() override;

    // Others may be put in their place before it is used.
    std::shared_ptr<JEUAccountsController> accountsController;
    std::shared_ptr<JEUAuthService> authService;
    std::shared_ptr<NSUserDefaults> userDefaults;
    std::shared_ptr<JEUAccountWebViews> wkWebViewAuth;  // may be null

    JEUAccount::Ref currentAccount() const;
    std::string currentAccountID() const;  // empty for the guest
    void setCurrentAccountID(const std::string& identityID);

    /// No identity: the guest. The account is current when this returns, and the former one's web pages have gone; the notification and
    /// then the completion follow on the main queue, and wait for no service. Where nothing changes, the completion comes at once and
    /// alone.
    void updateCurrentAccountWithIdentity(const SSOIdentity::Ref& identity, JEUAccountSource source, Job completion = {});
    void removeCurrentAccountFromSource(JEUAccountSource source, Job completion = {});
    JEUAccount::Ref existingAccountWithIdentity(const SSOIdentity& identity) const;
    /// Whose identity has gone is neither current nor remembered any longer.
    void checkCurrentAccountValidityIfNecessary();
    JEUAccount::Ref autoSignIn() const { return currentAccount(); }  // signs nobody in

    // Whether the guest should be asked to pick one of the phone's identities.
    bool shouldPromptForCurrentAccount() const;
    void didPromptForCurrentAccount() { setShouldPromptPreference(false); }
    bool shouldPromptPreference() const;
    void setShouldPromptPreference(bool prompt);
    bool didSignOutFromAnAccount() const;
    void setDidSignOutFromAnAccount(bool did);

    void performUpgradeTasksFromVersion(const std::string& previousVersion);

private:
    void didMake() override;
    void takeOverFormerChoice();
    void signInAccountOf(const SSOIdentity& identity, JEUAccountSource source);
    void forgetWhoAwaitsPassword();
    void tellOfChange(const JEUAccount::Ref& previous);
    void accessTokenRefreshFailed(const NSNotification& notification);
    void identityListDidChange(const NSNotification& notification);
    void performKerpoltUpgradeTasks();
};

}  // namespace dulm
