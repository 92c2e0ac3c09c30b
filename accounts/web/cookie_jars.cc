#include "accounts/web/cookie_jars.h"

#include "accounts/accounts_controller.h"
#include "foundation/config/service_locator.h"
#include "foundation/logging/log.h"
#include "platform/storage/keychain.h"
#include "platform/storage/property_list.h"
#include "platform/text/unicode.h"
#include "platform/url/cookie.h"

namespace dulm {

constexpr const char* firstVersionWithJarsByUserID = "4.2.1";

// On the queue

static Dictionary cookieJarKeychainQuery() { return {{kSecClass, kSecClassGenericPassword}, {kSecAttrService, "kJEUCookieJarService"}}; }

static Dictionary cookieJarKeychainQueryForAccountKey(const std::string& key) {
    Dictionary query = cookieJarKeychainQuery();
    query.emplace(kSecAttrAccount, key);
    return query;
}

static Result<Value> readCookieJar(const std::string& key) {
    if (key.empty()) return Value();
    Dictionary query = cookieJarKeychainQueryForAccountKey(key);
    query.insert({{kSecReturnData, true}, {kSecMatchLimit, kSecMatchLimitOne}});
    Value data;
    const OSStatus status = SecItemCopyMatching(query, &data);
    if (status != errSecSuccess && status != errSecItemNotFound) {
        logError("Error retrieving cookie jar for account key: %@ [%d]", key, status);
        return NSError(kJEUCookieJarErrorDomain, status);
    }
    if (!data.getIf<Data>()) return Value();
    return valueFromPropertyList(*data.getIf<Data>());
}

/// None when it can't be read; empty when there is no jar.
static std::optional<Array> cookiesParkedFor(const JEUAccount::Ref& account, const Result<Value>& jar) {
    if (!jar) {
        logError("Error retrieving persisted cookies for account: %@ [%@]", account->identityUserID(), jar.error());
        return std::nullopt;
    }
    return jar->getIf<Array>() ? *jar->getIf<Array>() : Array();
}

static void deleteCookieJar(const std::string& key) {
    if (key.empty()) return;
    const OSStatus status = SecItemDelete(cookieJarKeychainQueryForAccountKey(key));
    if (status != errSecSuccess && status != errSecItemNotFound)
        logError("Error clearing persistent cookies for account key: %@ [%d]", key, status);
}

enum class ExistingJar { Replace, Keep };

/// Under the account's user ID. Once that has worked, the jar under its old user name goes.
static void writeCookieJar(const Array& cookies, const JEUAccount::Ref& account, ExistingJar existing) {
    const std::string key = account->identityUserID();
    if (key.empty()) return;
    const auto data = propertyListFromValue(cookies);
    if (!data) return logError("Error serializing cookie jar for account: %@ [%@]", account->identityUserID(), data.error());

    const Dictionary query = cookieJarKeychainQueryForAccountKey(key);
    Dictionary item = query;
    item.emplace(kSecValueData, *data);
    OSStatus status = SecItemAdd(item);
    if (status == errSecDuplicateItem && existing == ExistingJar::Replace) status = SecItemUpdate(query, {{kSecValueData, *data}});
    if (status != errSecSuccess) return logError("Error saving cookie jar for account: %@ [%d]", account->identityUserID(), status);
    if (account->legacyUsername() != key) deleteCookieJar(account->legacyUsername());
}

static void deleteCookieJarsOf(const JEUAccount& account) {
    deleteCookieJar(account.identityUserID());
    deleteCookieJar(account.legacyUsername());
}

static void migratePersistedAccountCookies(const std::vector<JEUAccount::Ref>& accounts) {
    for (auto& account : accounts) {
        const auto cookies = cookiesParkedFor(account, readCookieJar(account->legacyUsername()));
        if (cookies && !cookies->empty()) writeCookieJar(*cookies, account, ExistingJar::Keep);
    }
}

// Parking

void JEUCookieJars::persistCookiesForAccount(const JEUAccount::Ref& account) {
    Array cookies;
    for (auto& cookie : NSHTTPCookieStorage::sharedHTTPCookieStorage()->cookies()) cookies.emplace_back(cookie.properties());
    cookieJarBackgroundQueue_->async([cookies, account] { writeCookieJar(cookies, account, ExistingJar::Replace); });
}

void JEUCookieJars::restoreCookiesForAccount(const JEUAccount::Ref& account) {
    const auto parked = cookiesParkedFor(account, persistedCookiesForAccount(*account));
    if (!parked) return;
    for (const Value& properties : *parked) {
        const auto* members = properties.getIf<Dictionary>();
        if (const auto cookie = members ? NSHTTPCookie::fromProperties(*members) : std::nullopt)
            NSHTTPCookieStorage::sharedHTTPCookieStorage()->setCookie(*cookie);
    }
    cookieJarBackgroundQueue_->async([account] { deleteCookieJarsOf(*account); });
}

Result<Value> JEUCookieJars::persistedCookiesForAccountKey(const std::string& key) {
    Result<Value> jar = Value();
    cookieJarBackgroundQueue_->sync([&] { jar = readCookieJar(key); });
    return jar;
}

void JEUCookieJars::performUpgradeTasksFromPreviousVersion(const std::string& previousVersion) {
    if (compare(previousVersion, firstVersionWithJarsByUserID, kCFCompareNumerically) >= 0) return;
    cookieJarBackgroundQueue_->async(
        [accounts = serviceInstance<JEUAccountsController>()->accounts()] { migratePersistedAccountCookies(accounts); });
}

// Wiping

void JEUCookieJars::clearAllCookiesFromGlobalCookieJar() { NSHTTPCookieStorage::sharedHTTPCookieStorage()->deleteAllCookies(); }

void JEUCookieJars::clearAllCookiesFromDevice() {
    clearAllCookiesFromGlobalCookieJar();
    clearAllPersistentCookies();
}

void JEUCookieJars::clearAllCookiesForCurrentAccount() {
    clearAllCookiesFromGlobalCookieJar();
    if (const auto account = JEUAccount::currentAccount()) clearPersistentCookiesForAccount(*account);
}

void JEUCookieJars::clearAllCookiesForIdentityID(const std::string& identityID) {
    clearPersistentCookiesForAccountKey(identityID);
    const auto account = JEUAccount::currentAccount();
    if (account && account->identityUserID() == identityID) clearAllCookiesFromGlobalCookieJar();
}

void JEUCookieJars::clearAllPersistentCookies() {
    OSStatus status = errSecSuccess;
    cookieJarBackgroundQueue_->sync([&] { status = SecItemDelete(cookieJarKeychainQuery()); });
    if (status != errSecSuccess && status != errSecItemNotFound) logError("Error clearing all persistent cookies: %d", status);
}

void JEUCookieJars::clearPersistentCookiesForAccountKey(const std::string& key) {
    cookieJarBackgroundQueue_->sync([&] { deleteCookieJar(key); });
}

void JEUCookieJars::clearPersistentCookiesForAccount(const JEUAccount& account) {
    cookieJarBackgroundQueue_->sync([&] { deleteCookieJarsOf(account); });
}

}  // namespace dulm
