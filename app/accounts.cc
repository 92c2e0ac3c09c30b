/*
 * Names the owner of stored data items and puts the accounts in order at launch. Upgrades run
 * first, for accounts and then cookies, so that the validity check sees accounts already brought
 * up to date.
 */
#include "app/accounts.h"

#include "accounts/current_account_manager.h"
#include "accounts/web/cookie_jars.h"
#include "foundation/config/user_preferences.h"

namespace dulm {

std::string BXEQuembaUserIdentity::currentAccountUserID() {
    const auto account = JEUAccount::currentAccount();
    // A guest's items are stored under the empty id.
    return account ? account->identityUserID() : "";
}

void startAccounts() {
    const auto manager = serviceInstance<JEUCurrentAccountManager>();
    const BXRUserPreferences& preferences = BXRUserPreferences::defaultUserPreferences();
    if (const auto& previousVersion = preferences.previousVersion(); previousVersion && preferences.isFirstLaunchSinceUpgrade()) {
        manager->performUpgradeTasksFromVersion(*previousVersion);
        JEUCookieJars::jars().performUpgradeTasksFromPreviousVersion(*previousVersion);
    }
    manager->checkCurrentAccountValidityIfNecessary();
}

}  // namespace dulm
