/*
 * Keeps credentials as generic passwords in the system keychain. The class reads, writes and
 * deletes one password per service and account; the functions below it convert between such a
 * password and a BVKOAuth2Authentication, through its persistence string. They ask for the default
 * keychain on every call, so a replacement takes effect from the next one.
 */
#include "sso/oauth2/keychain.h"

#include "platform/storage/keychain.h"
#include "sso/oauth2/sign_in.h"

namespace dulm {

// The account is the same for all credentials, so the item name alone tells them apart, and saving
// under a used name replaces what was there.
constexpr const char* oauthItemAccount = "OAuth";

namespace {
struct ChosenKeychain : NSObject {
    std::shared_ptr<BVKOAuth2Keychain> chosen;
};
}  // namespace

std::shared_ptr<BVKOAuth2Keychain> BVKOAuth2Keychain::defaultKeychain() {
    // Setting a null keychain brings back the shared one.
    const auto& chosen = shared<ChosenKeychain>().chosen;
    return chosen ? chosen : strong(&shared<BVKOAuth2Keychain>());
}

void BVKOAuth2Keychain::setDefaultKeychain(std::shared_ptr<BVKOAuth2Keychain> keychain) {
    shared<ChosenKeychain>().chosen = std::move(keychain);
}

// Reading, updating, adding and deleting all start from this query. Were its fields to change,
// items stored earlier would no longer be found.
Dictionary BVKOAuth2Keychain::keychainQueryForService(const std::string& service, const std::string& account) {
    return {
        {kSecClass, kSecClassGenericPassword}, {kSecAttrGeneric, oauthItemAccount}, {kSecAttrAccount, account}, {kSecAttrService, service}};
}

static NSError keychainError(int64_t code) { return NSError(kBVKOAuthKeychainErrorDomain, code); }

static Result<> asResult(OSStatus status) {
    if (status != errSecSuccess) return keychainError(status);
    return {};
}

Result<std::string> BVKOAuth2Keychain::passwordForService(const std::string& service, const std::string& account) {
    if (service.empty() || account.empty()) return keychainError(BVKOAuthKeychainErrorBadArguments);
    Dictionary query = keychainQueryForService(service, account);
    query.insert({{kSecReturnData, true}, {kSecMatchLimit, kSecMatchLimitOne}});
    Value found;
    if (const auto status = SecItemCopyMatching(query, &found); status != errSecSuccess) return keychainError(status);
    const Data* password = found.getIf<Data>();
    // An item that is found but holds no data counts as success with an empty password.
    return password ? password->string() : std::string();
}

Result<> BVKOAuth2Keychain::removePasswordForService(const std::string& service, const std::string& account) {
    if (service.empty() || account.empty()) return keychainError(BVKOAuthKeychainErrorBadArguments);
    return asResult(SecItemDelete(keychainQueryForService(service, account)));
}

Result<> BVKOAuth2Keychain::setPassword(const std::string& password, const std::string& forService, const std::string& accessibility,
                                        const std::string& account) {
    if (password.empty() || forService.empty() || account.empty()) return keychainError(BVKOAuthKeychainErrorBadArguments);
    Dictionary attributes{{kSecValueData, Data(password)}};
    // Without a wish for accessibility the attribute is left out, so an update doesn't touch the
    // one the item has.
    if (!accessibility.empty()) attributes.emplace(kSecAttrAccessible, accessibility);
    Dictionary item = keychainQueryForService(forService, account);
    const auto updated = SecItemUpdate(item, attributes);
    // Adding is tried only when there is no such item yet. Success and all other failures of the
    // update end here, so a locked keychain, say, isn't answered with a second item.
    if (updated != errSecItemNotFound) return asResult(updated);
    // Moves the password and accessibility over to the query fields, so it must come after the
    // update, which needs them apart.
    item.merge(attributes);
    return asResult(SecItemAdd(item));
}

// Credentials

BVKOAuth2Authentication::Ref authForQuembaFromKeychainForName(const std::string& itemName, std::string clientID, std::string clientSecret) {
    const auto signInClass = BVKOAuth2SignIn::signInClass();
    const auto authentication = BVKOAuth2Authentication::authenticationWithServiceProvider(
        kBVKOAuth2ServiceProviderQuemba, signInClass.quembaTokenURL, signInClass.nativeClientRedirectURI, std::move(clientID),
        std::move(clientSecret));
    (void)authorizeFromKeychainForName(itemName, *authentication);
    // Returned even if nothing could be loaded; callers learn from canAuthorize whether there are
    // credentials in it.
    return authentication;
}

Result<> authorizeFromKeychainForName(const std::string& itemName, BVKOAuth2Authentication& authentication) {
    // Cleared before the keychain is read, so the old access token is gone even when reading
    // fails. It could belong to other credentials than the stored ones, which don't include an
    // access token.
    authentication.setAccessToken("");
    const auto stored = BVKOAuth2Keychain::defaultKeychain()->passwordForService(itemName, oauthItemAccount);
    if (!stored) return stored.error();
    authentication.setKeysForPersistenceResponseString(*stored);
    return {};
}

Result<> removeAuthFromKeychainForName(const std::string& itemName) {
    return BVKOAuth2Keychain::defaultKeychain()->removePasswordForService(itemName, oauthItemAccount);
}

Result<> saveParamsToKeychainForName(const std::string& itemName, BVKOAuth2Authentication& authentication,
                                     const std::string& accessibility) {
    // Credentials that can't authorize also delete what was stored under the name, so a later
    // start doesn't bring back the earlier ones. The caller gets BVKOAuth2ErrorTokenUnavailable
    // whether or not that deletion worked.
    if (!authentication.canAuthorize()) {
        (void)removeAuthFromKeychainForName(itemName);
        return NSError(kBVKOAuth2ErrorDomain, BVKOAuth2ErrorTokenUnavailable);
    }
    // By default the item can be read once the device has been unlocked after a restart, even if
    // it is locked again, and doesn't move to another device.
    return BVKOAuth2Keychain::defaultKeychain()->setPassword(
        authentication.persistenceResponseString(), itemName,
        accessibility.empty() ? kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly : accessibility, oauthItemAccount);
}

}  // namespace dulm
