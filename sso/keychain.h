#pragma once
#include "platform/storage/keychain.h"
#include "sso/identity_private.h"

namespace dulm {

// Keys of what is kept beside an identity and can be done without.
inline constexpr const char* kSSOOptionalDataAccessToken = "accessToken";
inline constexpr const char* kSSOOptionalDataFullName = "fullName";
inline constexpr const char* kSSOOptionalDataServices = "services";
inline constexpr const char* kSSOOptionalDataLastUsed = "lastUsed";
inline constexpr const char* kSSOOptionalDataAppTable = "appTable";  // older versions wrote it

/// The library's items in the keychain. They lie in an access group that all of Quemba's applications share, so whoever signs in with
/// one is known to all; names and contents must stay as those applications read them. Failures go to the system's log. May be used on
/// any thread.
class SSOKeychain {
public:
    using Query = std::optional<Dictionary>;  // none is a bad parameter, where an empty one would match everything
    using Identities = std::map<std::string, SSOIdentityPrivate::Ref>;

    static void joinSharedAccessGroup();  // at launch, before any other thread uses the keychain

    // Identities

    /// By user ID. That there is none is an error, `errSecItemNotFound`.
    static Result<Identities> identitiesForConfiguration(const std::shared_ptr<SSOConfiguration>& configuration);
    static Result<> writeIdentity(SSOIdentityPrivate& identity);
    static Result<> removeIdentity(const SSOIdentity& identity);  // the last one takes the device identifier with it

    static Result<> setOptionalData(const Data& data, const std::string& key, const SSOIdentity& identity);
    static std::optional<Data> optionalDataForKey(const std::string& key, const SSOIdentity& identity);
    static void removeOptionalDataForKey(const std::string& key, const SSOIdentity& identity);
    static void removeAllOptionalDataForIdentity(const SSOIdentity& identity);
    static std::string optionalDataServiceNameForKey(const std::string& key);

    // The phone

    static std::string generatedDeviceIdentifier();
    static Result<> removeGeneratedDeviceIdentifier();
    static std::optional<std::string> authAdviceState();
    static Result<> setAuthAdviceState(const std::string& state);
    static Result<std::vector<std::string>> tokensToRevoke();
    static Result<> setTokensToRevoke(const std::vector<std::string>& tokens);

    // Items of any kind

    /// Adds or updates the item of that account and service.
    static Result<> writeSharedKeychain(Dictionary item);
    static void updateAccessibilityForKeychainItems(const Array& items);
    static const char* keychainItemAccessibility() { return kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly; }
    static Dictionary queryForUpdatingKeychainItem(const Value& item);
    static Query queryMatchingID(const std::string& account, const std::string& serviceName);
    static Query deleteQueryMatchingID(const std::string& account, const std::string& serviceName);

    static OSStatus secItemCopyMatching(const Query& query, Value* result = nullptr);
    static OSStatus secItemAdd(const Query& attributes, Value* result = nullptr);
    static OSStatus secItemDelete(const Query& query);
    static OSStatus secItemUpdate(const Query& query, const Query& value);
    static NSError keychainErrorWithStatus(OSStatus status);

    // Without a prefix there is no shared group, and the items are this application's alone.
    static std::optional<std::string> computeAppIdentifierPrefix();
    static std::optional<std::string> sharedAccessGroup();
    static std::optional<std::string> accessGroup();  // the same, remembered
};

/// Whether the phone has a passcode, found out by storing what only such a phone accepts.
class SSOPasscodeStatus {
public:
    enum Status { Unchecked = 0, Present = 1, Absent = 2 };
    static std::string passcodeStatus();                      // "YES", "NO" or "UNCHECKED"
    static std::string passcodeStatusString(int64_t status);  // empty for an unknown one
    static void deleteKeychainSecret();
};

}  // namespace dulm
