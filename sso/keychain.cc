#include "sso/keychain.h"

#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/device.h"
#include "platform/system/system_log.h"
#include "sso/error.h"

namespace dulm {

constexpr const char* identityService = "com.quemba.common.SSO";  // also the name of the shared group
constexpr const char* optionalDataServicePrefix = "com.quemba.sso.optional";
constexpr int optionalDataVersion = 1;
constexpr const char* deviceIdentifierService = "com.quemba.sso.GeneratedDeviceIdentifier";  // also its key in the user defaults
constexpr const char* deviceIdentifierAccount = "GeneratedDeviceIdentifier";
constexpr const char* adviceStateService = "com.quemba.sso.AuthAdviceState";
constexpr const char* adviceStateAccount = "AuthAdviceState";
constexpr const char* revocationsService = "com.quemba.sso.TokensToRevoke";
constexpr const char* revocationsAccount = "TokensToRevoke";
constexpr OSStatus refusedWithoutPasscode[] = {-26275, -25293};

// Queries

OSStatus SSOKeychain::secItemCopyMatching(const Query& query, Value* result) {
    return query ? SecItemCopyMatching(*query, result) : errSecParam;
}
OSStatus SSOKeychain::secItemAdd(const Query& attributes, Value* result) {
    return attributes ? SecItemAdd(*attributes, result) : errSecParam;
}
OSStatus SSOKeychain::secItemDelete(const Query& query) { return query ? SecItemDelete(*query) : errSecParam; }
OSStatus SSOKeychain::secItemUpdate(const Query& query, const Query& value) {
    return query && value ? SecItemUpdate(*query, *value) : errSecParam;
}

NSError SSOKeychain::keychainErrorWithStatus(OSStatus status) {
    const std::string description = SSOResources::resources().stringForID(SSOStringID::ErrorKeychain);
    return NSError(kSSOKeychainErrorDomain, status, {{NSError::localizedDescriptionKey, description}});
}

static Result<> loggingKeychainFailure(OSStatus status, const char* line) {
    if (status == errSecSuccess) return {};
    NSLog(format(line, status));
    return SSOKeychain::keychainErrorWithStatus(status);
}

static Dictionary inSharedGroup(Dictionary attributes) {
    attributes.emplace(kSecClass, kSecClassGenericPassword);
    if (const auto group = SSOKeychain::accessGroup()) attributes.insert_or_assign(kSecAttrAccessGroup, *group);
    return attributes;
}

static Dictionary askingForItems(Dictionary query, const char* matchLimit) {
    query.insert({{kSecReturnAttributes, true}, {kSecReturnData, true}, {kSecMatchLimit, matchLimit}});
    return query;
}

static Dictionary queryAllMatching() { return askingForItems(inSharedGroup({{kSecAttrService, identityService}}), kSecMatchLimitAll); }

SSOKeychain::Query SSOKeychain::deleteQueryMatchingID(const std::string& account, const std::string& serviceName) {
    if (account.empty() || serviceName.empty()) return std::nullopt;
    return inSharedGroup({{kSecAttrService, serviceName}, {kSecAttrAccount, account}});
}

SSOKeychain::Query SSOKeychain::queryMatchingID(const std::string& account, const std::string& serviceName) {
    const Query query = deleteQueryMatchingID(account, serviceName);
    return query ? Query(askingForItems(*query, kSecMatchLimitOne)) : std::nullopt;
}

Dictionary SSOKeychain::queryForUpdatingKeychainItem(const Value& item) {
    Dictionary query{{kSecClass, kSecClassGenericPassword}};
    for (auto* key : {kSecAttrAccount, kSecAttrAccessGroup, kSecAttrService, kSecClass})
        if (!item[key].isNull()) query.insert_or_assign(key, item[key]);
    return query;
}

// The shared group

void SSOKeychain::joinSharedAccessGroup() { Keychain::keychain().joinAccessGroup(identityService); }

std::optional<std::string> SSOKeychain::computeAppIdentifierPrefix() {
    const Dictionary probe{
        {kSecClass, kSecClassGenericPassword},
        {kSecAttrAccount, "GetAppIdentifierPrefix"},
        {kSecAttrService, "com.quemba.sso.GetAppIdentifierPrefix"},
        {kSecAttrAccessible, kSecAttrAccessibleAlways},
        {kSecReturnAttributes, true},
    };
    Value item;
    OSStatus status = secItemCopyMatching(probe, &item);
    if (status == errSecItemNotFound) status = secItemAdd(probe, &item);
    if (!loggingKeychainFailure(status, "Unable to get keychain item to determine bundle prefix: %d")) return std::nullopt;
    return prefixOfAccessGroup(item[kSecAttrAccessGroup].string());
}

std::optional<std::string> SSOKeychain::sharedAccessGroup() {
    const auto prefix = computeAppIdentifierPrefix();
    return prefix ? std::optional(format("%@.%@", *prefix, identityService)) : std::nullopt;
}

std::optional<std::string> SSOKeychain::accessGroup() {
    struct Remembered : NSObject {
        Lock lock;
        std::optional<std::string> group;
    };
    auto& remembered = shared<Remembered>();
    std::lock_guard guard(remembered.lock);
    if (!remembered.group) remembered.group = sharedAccessGroup();
    return remembered.group;
}

// Items

Result<> SSOKeychain::writeSharedKeychain(Dictionary item) {
    const Query lookUp = queryMatchingID(Value(item)[kSecAttrAccount].string(), Value(item)[kSecAttrService].string());
    item = inSharedGroup(std::move(item));
    item.insert_or_assign(kSecAttrAccessible, keychainItemAccessibility());
    Value found;
    const OSStatus status = secItemCopyMatching(lookUp, &found);
    if (status == errSecItemNotFound) return loggingKeychainFailure(secItemAdd(item), "Keychain Error: Unable to add new item: %d");
    if (status != errSecSuccess)
        return loggingKeychainFailure(status, "Keychain Error: fatal error when reading from keychain during update: %d");
    return loggingKeychainFailure(secItemUpdate(queryForUpdatingKeychainItem(found), item), "Keychain Error: Unable to update values: %d");
}

static Result<> writeSharedData(const Value& data, const std::string& account, const std::string& service) {
    Dictionary item{{kSecAttrAccount, account}, {kSecAttrService, service}};
    if (!data.isNull()) item.emplace(kSecValueData, data);
    return SSOKeychain::writeSharedKeychain(std::move(item));
}

static std::optional<std::string> textOfKeychainItem(const Value& item) {
    const auto* data = item[kSecValueData].getIf<Data>();
    return data ? textFromUtf8(data->view()) : std::nullopt;
}

void SSOKeychain::updateAccessibilityForKeychainItems(const Array& items) {
    for (auto& item : items) {
        if (item[kSecAttrAccessible].string() == keychainItemAccessibility()) continue;
        const std::string account = item[kSecAttrAccount].string();
        const std::string service = item[kSecAttrService].string();
        const auto written = writeSharedData(item[kSecValueData], account, service);
        if (!written) NSLog(format("Error updating keychain: %@ %@", service + "/" + account, written.error()));
    }
}

// Identities

Result<SSOKeychain::Identities> SSOKeychain::identitiesForConfiguration(const std::shared_ptr<SSOConfiguration>& configuration) {
    Value found;
    if (const OSStatus status = secItemCopyMatching(queryAllMatching(), &found)) return keychainErrorWithStatus(status);
    const auto items = fromValue<Array>(found);
    Identities identities;
    for (size_t index = 0; index < items.size(); ++index) {
        const auto identity = make<SSOIdentityPrivate>(configuration, items[index]);
        identity->setDisplayIndex(int64_t(index));
        if (identity->userID().empty())
            NSLog("Keychain Error: Skipping an identity without a user ID.");
        else
            identities.insert_or_assign(identity->userID(), identity);
    }
    updateAccessibilityForKeychainItems(items);
    return identities;
}

Result<> SSOKeychain::writeIdentity(SSOIdentityPrivate& identity) {
    const std::string token = identity.refreshToken();
    auto item = identity.keychainItem();
    if (!item)
        return SSOError::error(SSOErrorCode::NothingToStore, SSOStringID::ErrorKeychain,
                               "Attempted to write an identity with no auth token.");
    item->emplace(kSecAttrService, identityService);
    const auto written = writeSharedKeychain(*item);
    if (written) identity.setTokenInKeychain(token);
    return written;
}

Result<> SSOKeychain::removeIdentity(const SSOIdentity& identity) {
    const OSStatus status = secItemDelete(deleteQueryMatchingID(identity.userID(), identityService));
    if (status != errSecSuccess) return loggingKeychainFailure(status, "Keychain Error: Unable to remove identity: %d");
    if (secItemCopyMatching(queryAllMatching()) == errSecItemNotFound) return removeGeneratedDeviceIdentifier();
    return {};
}

static std::string optionalDataAccountOf(const SSOIdentity& identity) {
    const std::string userID = identity.userID();
    return userID.empty() ? "All" : userID;
}

std::string SSOKeychain::optionalDataServiceNameForKey(const std::string& key) {
    return format("%@.%d.%@", optionalDataServicePrefix, optionalDataVersion, key);
}

Result<> SSOKeychain::setOptionalData(const Data& data, const std::string& key, const SSOIdentity& identity) {
    if (optionalDataForKey(key, identity) == data) return {};
    return writeSharedData(data, optionalDataAccountOf(identity), optionalDataServiceNameForKey(key));
}

std::optional<Data> SSOKeychain::optionalDataForKey(const std::string& key, const SSOIdentity& identity) {
    Value item;
    if (secItemCopyMatching(queryMatchingID(optionalDataAccountOf(identity), optionalDataServiceNameForKey(key)), &item))
        return std::nullopt;
    updateAccessibilityForKeychainItems({item});
    const auto* data = item[kSecValueData].getIf<Data>();
    return data ? std::optional(*data) : std::nullopt;
}

void SSOKeychain::removeOptionalDataForKey(const std::string& key, const SSOIdentity& identity) {
    secItemDelete(deleteQueryMatchingID(optionalDataAccountOf(identity), optionalDataServiceNameForKey(key)));
}

void SSOKeychain::removeAllOptionalDataForIdentity(const SSOIdentity& identity) {
    const Dictionary ofAccount = inSharedGroup({{kSecAttrAccount, optionalDataAccountOf(identity)}});
    Value found;
    if (secItemCopyMatching(askingForItems(ofAccount, kSecMatchLimitAll), &found)) return;
    for (auto& item : fromValue<Array>(found))
        if (item[kSecAttrService].string().starts_with(optionalDataServicePrefix)) secItemDelete(queryForUpdatingKeychainItem(item));
}

// The phone

static std::string newDeviceIdentifier() {
    const std::string& vendors = UIDevice::current().identifierForVendor;
    return vendors.find_first_not_of("0-") != std::string::npos ? uppercaseAscii(vendors) : makeUUID();
}

std::string SSOKeychain::generatedDeviceIdentifier() {
    NSUserDefaults& defaults = NSUserDefaults::standardUserDefaults();
    Value item;
    const OSStatus status = secItemCopyMatching(queryMatchingID(deviceIdentifierAccount, deviceIdentifierService), &item);
    const bool isReadable = status == errSecSuccess || status == errSecItemNotFound;
    std::string identifier = (isReadable ? textOfKeychainItem(item) : defaults.stringForKey(deviceIdentifierService)).value_or("");
    if (identifier.empty()) {
        identifier = newDeviceIdentifier();
        if (isReadable) (void)writeSharedData(Data(identifier), deviceIdentifierAccount, deviceIdentifierService);
    }
    if (defaults.stringForKey(deviceIdentifierService) != identifier) defaults.setObject(identifier, deviceIdentifierService);
    return identifier;
}

Result<> SSOKeychain::removeGeneratedDeviceIdentifier() {
    const OSStatus status = secItemDelete(deleteQueryMatchingID(deviceIdentifierAccount, deviceIdentifierService));
    return status == errSecSuccess ? NSError() : keychainErrorWithStatus(status);
}

std::optional<std::string> SSOKeychain::authAdviceState() {
    Value item;
    secItemCopyMatching(queryMatchingID(adviceStateAccount, adviceStateService), &item);
    return textOfKeychainItem(item);
}

Result<> SSOKeychain::setAuthAdviceState(const std::string& state) {
    return writeSharedData(Data(state), adviceStateAccount, adviceStateService);
}

Result<std::vector<std::string>> SSOKeychain::tokensToRevoke() {
    Value item;
    const OSStatus status = secItemCopyMatching(queryMatchingID(revocationsAccount, revocationsService), &item);
    if (status != errSecSuccess && status != errSecItemNotFound) return keychainErrorWithStatus(status);
    std::vector<std::string> tokens = split(textOfKeychainItem(item).value_or(""), "\n");
    std::erase(tokens, "");
    return tokens;
}

Result<> SSOKeychain::setTokensToRevoke(const std::vector<std::string>& tokens) {
    if (!tokens.empty()) return writeSharedData(Data(join(tokens, "\n")), revocationsAccount, revocationsService);
    const OSStatus status = secItemDelete(deleteQueryMatchingID(revocationsAccount, revocationsService));
    return status == errSecSuccess || status == errSecItemNotFound ? NSError() : keychainErrorWithStatus(status);
}

// The passcode

static Dictionary passcodeProbe() {
    return {
        {kSecClass, kSecClassGenericPassword},
        {kSecAttrService, "SSOPasscodeStatus_KeychainService"},
        {kSecAttrAccount, "SSOPasscodeStatus_KeychainAccount"},
    };
}

std::string SSOPasscodeStatus::passcodeStatus() {
    Dictionary probe = passcodeProbe();
    probe.insert({{kSecValueData, Data("Has passcode set?")}, {kSecAttrAccessible, kSecAttrAccessibleWhenPasscodeSetThisDeviceOnly}});
    const OSStatus status = SecItemAdd(probe);
    if (std::count(std::begin(refusedWithoutPasscode), std::end(refusedWithoutPasscode), status)) return passcodeStatusString(Absent);
    if (status == errSecSuccess || status == errSecDuplicateItem)
        deleteKeychainSecret();
    else
        NSLog(format("Error: Unable to determine passcode status: %d", status));
    return passcodeStatusString(status == errSecSuccess ? Present : Unchecked);
}

std::string SSOPasscodeStatus::passcodeStatusString(int64_t status) {
    constexpr const char* texts[] = {"UNCHECKED", "YES", "NO"};
    return uint64_t(status) < std::size(texts) ? texts[status] : "";
}

void SSOPasscodeStatus::deleteKeychainSecret() { SecItemDelete(passcodeProbe()); }

}  // namespace dulm
