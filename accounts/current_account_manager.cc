#include "accounts/current_account_manager.h"

#include "accounts/web/cookie_jars.h"
#include "accounts/web/web_pages_owner.h"
#include "analytics/gateway/analytics.h"
#include "foundation/categories/defaults.h"
#include "foundation/config/preference_keys.h"
#include "foundation/logging/logger.h"
#include "platform/storage/damaged_files.h"
#include "platform/storage/revocable_value.h"
#include "platform/storage/wait_until_read.h"
#include "platform/system/phone_user.h"
#include "platform/text/unicode.h"

namespace dulm {

using Manager = JEUCurrentAccountManager;

constexpr const char* formerCurrentIdentityIDKey = "kJEUCurrentAccountIdentityID";
constexpr const char* shouldPromptKey = "kJEUShouldPromptForCurrentAccount";
constexpr const char* firstVersionWithIdentities = "3.1.1";

/// None for the guest. Nobody gets the phone back from who has it now.
static RevocableValue& idOfCurrentAccount() { return RevocableValue::named("CurrentAccount"); }
/// The one that everybody has heard of.
static RevocableValue& idOfAnnouncedAccount() { return RevocableValue::named("AnnouncedAccount"); }

static void storeAtOnce(NSUserDefaults& defaults, const Value& value, const std::string& key) {
    defaults.setObject(value, key);
    defaults.synchronize();
}

Manager::JEUCurrentAccountManager()
    : accountsController(serviceInstance<JEUAccountsController>()),
      authService(serviceInstance<JEUAuthService>()),
      userDefaults(strong(&NSUserDefaults::standardUserDefaults())),
      wkWebViewAuth(serviceForProtocol<JEUAccountWebViews>()) {}

void Manager::didMake() {
    waitUntilRead([] { return idOfCurrentAccount().isRead(); });  // a guest's pages would replace the user's
    takeOverFormerChoice();
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr,
                       [this](auto&) { checkCurrentAccountValidityIfNecessary(); });
    center.addObserver(this, kBVKOAuth2AccessTokenRefreshFailed, nullptr, [this](auto& notice) { accessTokenRefreshFailed(notice); });
    center.addObserver(this, kSSOAuthIdentityListDidChange, nullptr, [this](auto& notice) { identityListDidChange(notice); });
}

void Manager::serviceIsReady() {
    PhoneUser::current().becomes(currentAccountID());
    checkCurrentAccountValidityIfNecessary();
    // The program may have ended in the middle of a switch.
    JEUWebPagesOwner::owner().becomes(currentAccountID());
    if (idOfAnnouncedAccount().get() != idOfCurrentAccount().get()) mainQueue()->async(weakly(this, [this] { tellOfChange(nullptr); }));
}

JEUAccount::Ref Manager::currentAccount() const { return accountsController->accountForIdentityID(currentAccountID()); }

std::string Manager::currentAccountID() const { return idOfCurrentAccount().get().string(); }

void Manager::setCurrentAccountID(const std::string& identityID) {
    idOfCurrentAccount().set(identityID.empty() ? Value() : Value(identityID));
    PhoneUser::current().becomes(identityID);
}

// Switching

void Manager::removeCurrentAccountFromSource(JEUAccountSource source, Job completion) {
    updateCurrentAccountWithIdentity(nullptr, source, std::move(completion));
}

void Manager::updateCurrentAccountWithIdentity(const SSOIdentity::Ref& identity, JEUAccountSource source, Job completion) {
    if (!identity) setDidSignOutFromAnAccount(true);
    accountsController->restore();
    const std::string identityID = identity ? identity->userID() : "";
    const auto previous = currentAccount();
    // An ID whose account was lost, with a damaged file for example, must not keep its user from signing in again.
    if (identityID == currentAccountID() && (previous || !identity)) {
        if (completion) completion();
        return;
    }
    const bool isByChoice = source != JEUAccountSource::IdentityRemoved && !(previous && previous->isRefused());
    if (isByChoice) forgetWhoAwaitsPassword();
    if (previous) {
        previous->signOut();
        setBxr_hasQuembaFitPermission(*userDefaults, false);  // the next one decides that about their own watch
    }
    if (identity) {
        signInAccountOf(*identity, source);
    } else {
        setCurrentAccountID("");
        JEUAnalytics::switchedToGuestAccountFromSource(int32_t(source));
    }
    setShouldPromptPreference(identity || source == JEUAccountSource::IdentityRemoved);

    JEUWebPagesOwner::owner().becomes(identityID);
    if (wkWebViewAuth) wkWebViewAuth->signInToIdentity(identity);
    mainQueue()->async([self = strong(this), previous, completion] {
        self->tellOfChange(previous);
        if (completion) completion();
    });
}

/// They are remembered until somebody else has the phone, or the guest by choice. A no that their service hasn't heard yet stays, or its
/// old yes would be theirs again when they come back.
void Manager::forgetWhoAwaitsPassword() {
    for (auto& account : accountsController->accounts()) {
        if (!account->isRefused() || account->identity()) continue;
        const auto rest = account->withUntoldNosOnly();
        if (rest && rest->dictionaryRepresentation() == account->dictionaryRepresentation()) continue;  // forgotten already
        if (rest) accountsController->addAccount(rest);
        removeDamagedFiles();
        accountsController->removeAccount(account);
    }
}

void Manager::tellOfChange(const JEUAccount::Ref& previous) {
    // They go out with whoever reports something.
    if (!idOfAnnouncedAccount().get().isNull()) BVKLogger::sharedLogger()->clearAllLogs();
    NSNotificationCenter::defaultCenter().post(kJEUCurrentAccountDidChange, previous);
    idOfAnnouncedAccount().set(idOfCurrentAccount().get());
}

JEUAccount::Ref Manager::existingAccountWithIdentity(const SSOIdentity& identity) const {
    const auto account = currentAccount();
    return account ? account : accountsController->accountForUsername(identity.userEmail());
}

void Manager::signInAccountOf(const SSOIdentity& identity, JEUAccountSource source) {
    const bool isKnown =
        accountsController->accountForIdentityID(identity.userID()) || accountsController->accountForUsername(identity.userEmail());
    // The account is saved before the choice of it: a kill between the two must not leave the guest.
    if (!isKnown) accountsController->addAccount(JEUAccount::accountForIdentity(identity));
    setCurrentAccountID(identity.userID());
    const auto account = existingAccountWithIdentity(identity);
    if (isKnown)
        JEUAnalytics::switchedToExistingAccountFromSource(int32_t(source));
    else
        JEUAnalytics::switchedToNewAccountFromSource(int32_t(source));
    if (account) account->signInWithIdentity(identity);
}

// Losing the identity

void Manager::checkCurrentAccountValidityIfNecessary() {
    accountsController->restore();
    const auto accounts = accountsController->accounts();
    const std::string current = currentAccountID();
    if (current.empty() && accounts.empty()) return;
    const auto listed = authService->ssoService->identitiesWithError();  // a keychain that can't be read signs nobody out
    if (!listed) return;
    if (!current.empty() && !listed->contains(current)) removeCurrentAccountFromSource(JEUAccountSource::IdentityRemoved);
    for (auto& account : accounts) {
        const std::string userID = account->identityUserID();
        if (listed->contains(userID))
            account->setRefused(false);
        else if (!userID.empty() && !account->isRefused())
            accountsController->removeAccount(account);
    }
}

void Manager::identityListDidChange(const NSNotification& notification) {
    for (auto& userID : userIDsRemoved(notification)) {
        JEUCookieJars::jars().clearAllCookiesForIdentityID(userID);
        const auto account = accountsController->accountForIdentityID(userID);
        // Not where somebody is merely missing: then these files may hold the keychain that knew them.
        if (!account || !account->isRefused()) removeDamagedFiles();
    }
    checkCurrentAccountValidityIfNecessary();
}

void Manager::accessTokenRefreshFailed(const NSNotification& notification) {
    const auto refused = authService->ssoService->refusedIdentity(notification);
    if (!refused) return;
    if (const auto account = accountsController->accountForIdentityID(refused->userID())) account->setRefused(true);
    if (refused->userID() != currentAccountID()) return;
    auto signOut = [this, refused](const NSError&) {
        // The server may have taken its time, and the user have chosen another account, or signed in again.
        const auto listed = authService->ssoService->identityForUserID(refused->userID());
        if (refused->userID() == currentAccountID() && (!listed || listed == refused))
            removeCurrentAccountFromSource(JEUAccountSource::InvalidGrant);
    };
    authService->forgetIdentity(refused, weakly(this, signOut));
}

// The prompt

bool Manager::shouldPromptForCurrentAccount() const {
    return !authService->identities().empty() && !currentAccount() && shouldPromptPreference();
}

bool Manager::shouldPromptPreference() const {
    return userDefaults->objectForKey(shouldPromptKey).isNull() || userDefaults->boolForKey(shouldPromptKey);
}

void Manager::setShouldPromptPreference(bool prompt) { storeAtOnce(*userDefaults, prompt, shouldPromptKey); }

bool Manager::didSignOutFromAnAccount() const { return NSUserDefaults::standardUserDefaults().boolForKey(kJEUUserDidSignOutFromAnAccount); }

void Manager::setDidSignOutFromAnAccount(bool did) {
    storeAtOnce(NSUserDefaults::standardUserDefaults(), did, kJEUUserDidSignOutFromAnAccount);
}

// Upgrades

/// Older versions had it among the settings, whose old content stays while the disk is full.
void Manager::takeOverFormerChoice() {
    for (const char* key : {"BXELastSearchUserID", "BXEOwnerOfEventsOnWatch"}) userDefaults->removeObject(key);
    const auto former = userDefaults->stringForKey(formerCurrentIdentityIDKey);
    if (!former) return;
    idOfCurrentAccount().set(*former);
    idOfAnnouncedAccount().set(*former);
    storeAtOnce(*userDefaults, {}, formerCurrentIdentityIDKey);
}

void Manager::performUpgradeTasksFromVersion(const std::string& previousVersion) {
    if (compare(previousVersion, firstVersionWithIdentities, kCFCompareNumerically) < 0) performKerpoltUpgradeTasks();
}

/// Links the account that was signed in before there were identities to the identity of the same address.
void Manager::performKerpoltUpgradeTasks() {
    if (!currentAccountID().empty()) return;
    const auto accounts = accountsController->accounts();
    const auto account = std::find_if(accounts.begin(), accounts.end(), [](auto& one) { return one->signedInPreSSO(); });
    if (account == accounts.end()) return;
    for (auto& [userID, identity] : authService->identities()) {
        if (compare(identity->userEmail(), (*account)->legacyUsername(), kCFCompareCaseInsensitive) != 0) continue;
        JEUAnalytics::accountConvertedSuccessfullyToSSO();
        setCurrentAccountID(userID);
        return (*account)->setIdentityUserID(userID);
    }
    JEUAnalytics::accountFailedToConvertToSSO();
}

}  // namespace dulm
