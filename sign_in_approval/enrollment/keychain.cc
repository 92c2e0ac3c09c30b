/*
 * Stores enrolments and named items as generic passwords. An enrolment is one item: its account is
 * the user id, its value the master key, and a property list in its generic attribute holds most
 * other fields. It gets a random service name and is found later by account or by the persistent
 * reference that addNewEnrollment receives; a type sets it apart from other items. Named items,
 * such as the halves of the device's key pair, have a fixed service name and no type, so that
 * removing enrolments passes them by.
 */
#include "sign_in_approval/enrollment/keychain.h"

#include "platform/storage/property_list.h"
#include "platform/system/system_log.h"
#include "sign_in_approval/app_info.h"
#include "sso/keychain.h"

namespace dulm {

constexpr int itemFormatVersion = 1;
constexpr int attemptsAtServiceName = 10;

// Queries

namespace {
struct RememberedAppAccessGroup : NSObject {
    std::optional<std::string> name;
};
}  // namespace

std::optional<std::string> VOBKeychain::appAccessGroup() {
    const auto prefix = SSOKeychain::computeAppIdentifierPrefix();
    return prefix ? std::optional(format("%@.%@", *prefix, VOBAppInfo::currentBundleIdentifier())) : std::nullopt;
}

std::optional<std::string> VOBKeychain::accessGroup() {
    auto& name = shared<RememberedAppAccessGroup>().name;
    // Kept once found. A failed attempt isn't remembered, so the next call tries again.
    if (!name) name = appAccessGroup();
    return name;
}

static Dictionary queryFromDictionary(Dictionary query) {
    query[kSecClass] = kSecClassGenericPassword;
    // While the group isn't known, the query goes out without one instead of failing.
    if (const auto group = VOBKeychain::accessGroup()) query[kSecAttrAccessGroup] = *group;
    return query;
}

static Dictionary deleteQueryMatchingID(const std::string& account, const std::string& service) {
    // Holds no return or limit keys, so it also serves as the base of an item to add.
    return queryFromDictionary({{kSecAttrAccount, account}, {kSecAttrService, service}});
}

static Dictionary queryMatchingID(const std::string& account, const std::string& service) {
    Dictionary query = deleteQueryMatchingID(account, service);
    query.insert({{kSecReturnAttributes, true}, {kSecReturnData, true}, {kSecMatchLimit, kSecMatchLimitOne}});
    return query;
}

static Dictionary queryForEnrollments(Dictionary query) {
    // Set after the caller's entries, so that it can't be overridden. Listing and bulk removal
    // rely on it to leave other items alone.
    query[kSecAttrType] = VOBKeychain::enrollmentKeychainType;
    return queryFromDictionary(std::move(query));
}

/// Key handles come from outside. Without the type one could name any item, such as an account's credentials, to be used or deleted.
static SSOKeychain::Query queryForKeyHandle(const Data& keyHandle, Dictionary query = {}) {
    // An enrolment that isn't stored yet has an empty handle. That gives no query, rather than one
    // whose reference names nothing.
    if (keyHandle.empty()) return std::nullopt;
    query.insert({{kSecValuePersistentRef, keyHandle}, {kSecAttrType, VOBKeychain::enrollmentKeychainType}});
    return query;
}

template <class T>
static std::optional<T> memberIfOfType(const Value& member) {
    // Nothing is converted: a member of another type gives none.
    const T* found = member.getIf<T>();
    return found ? std::optional(*found) : std::nullopt;
}

// Enrolments

static std::optional<Dictionary> attributesForEnrollment(const VOBEnrollment& enrollment, bool updating) {
    // An update rewrites this list as a whole. A field added here has to be read in
    // enrollmentFromKeychainReference too, or the next update loses its value.
    Dictionary record{
        {"lifetime", enrollment.lifetime},  {"counter", enrollment.counter},       {"verified", enrollment.verified},
        {"version", enrollment.version},    {"creation", enrollment.creationDate}, {"bundle", enrollment.appBundleId},
        {"apn", enrollment.deviceAPNToken}, {"scheme", enrollment.appURLScheme},
    };
    // Optional fields that are unset are null here, which a property list can't hold. Reading
    // turns a missing member back into none.
    std::erase_if(record, [](const auto& member) { return member.second.isNull(); });
    const auto list = propertyListFromValue(record, PropertyListFormat::Binary);
    if (!list) return std::nullopt;
    Dictionary attributes = queryForEnrollments({
        {kSecAttrAccount, enrollment.userID},
        {kSecAttrGeneric, *list},
        {kSecAttrAccessible, SSOKeychain::keychainItemAccessibility()},
    });
    // SecItemUpdate takes no class among the new attributes. The master key isn't among them
    // either, so an update leaves it as it is.
    if (updating) attributes.erase(kSecClass);
    return attributes;
}

static std::optional<VOBEnrollment> enrollmentFromKeychainReference(const Value& item) {
    VOBEnrollment enrollment;
    enrollment.keyHandle = memberIfOfType<Data>(item[kSecValuePersistentRef]).value_or(Data());
    enrollment.userID = item[kSecAttrAccount].string();
    // Without a list the defaults stay: a life of 0 from the distant past. Such a record counts as
    // run out, but it can still be listed and removed.
    if (item[kSecAttrGeneric].isNull()) return enrollment;
    const auto list = dictionaryFromPropertyList(memberIfOfType<Data>(item[kSecAttrGeneric]).value_or(Data()));
    // A list that is there but can't be parsed gives no enrolment, and enrollmentsForUserID skips
    // the item.
    if (!list) return std::nullopt;

    const Value record = *list;
    enrollment.creationDate = memberIfOfType<Date>(record["creation"]);
    enrollment.lifetime = record["lifetime"].real();
    enrollment.counter = record["counter"].int64();
    enrollment.verified = record["verified"].boolean();
    enrollment.version = int32_t(record["version"].int64());
    enrollment.appBundleId = memberIfOfType<std::string>(record["bundle"]);
    enrollment.appURLScheme = memberIfOfType<std::string>(record["scheme"]);
    enrollment.deviceAPNToken = memberIfOfType<Data>(record["apn"]);
    return enrollment;
}

std::optional<std::string> VOBKeychain::kibronaEnrollmentServiceNameForUserID(const std::string& userID) {
    for (int attempt = 0; attempt < attemptsAtServiceName; ++attempt) {
        // The mask keeps the number from being negative. Generic passwords are told apart by
        // account and service, so several enrolments of one account need different names, which
        // end like ".vob.1.enrollment123".
        const auto number = int32_t(randomBits() & INT32_MAX);
        const std::string name = format("%@.vob.%d.enrollment%d", VOBAppInfo::currentBundleIdentifier(), itemFormatVersion, number);
        const OSStatus status = SSOKeychain::secItemCopyMatching(queryMatchingID(userID, name));
        if (status == errSecItemNotFound) return name;
        // Success means that the name is taken, and another number is tried. Other errors end the
        // search, since they don't show whether the name is free.
        if (status != errSecSuccess) break;
    }
    return std::nullopt;
}

bool VOBKeychain::addNewEnrollment(VOBEnrollment& enrollment, const SMSecretKey::Ref& masterKey) {
    // Takes a new record only: one with a handle, a verified one or one without a key is turned
    // down before the keychain is touched.
    if (!enrollment.keyHandle.empty() || enrollment.verified || !masterKey) return false;
    auto item = attributesForEnrollment(enrollment, false);
    const auto service = kibronaEnrollmentServiceNameForUserID(enrollment.userID);
    if (!item || !service) return false;
    item->insert({{kSecValueData, masterKey->keyData()}, {kSecAttrService, *service}, {kSecReturnPersistentRef, true}});
    Value reference;
    if (SSOKeychain::secItemAdd(item, &reference) != errSecSuccess) return false;
    // The caller's record gets its handle here. Later updates and removals go by it, so an add
    // that yields none counts as failed.
    enrollment.keyHandle = memberIfOfType<Data>(reference).value_or(Data());
    return !enrollment.keyHandle.empty();
}

bool VOBKeychain::updateEnrollment(const VOBEnrollment& enrollment) {
    // Finds the item by its handle and overwrites the stored fields with those of the given copy,
    // so changes made since that copy was read are lost.
    return SSOKeychain::secItemUpdate(queryForKeyHandle(enrollment.keyHandle), attributesForEnrollment(enrollment, true)) == errSecSuccess;
}

std::optional<std::vector<VOBEnrollment>> VOBKeychain::enrollmentsForUserID(const std::string& userID) {
    // Asks for attributes and handles but not for the values, so a listing doesn't bring out the
    // master keys.
    const Dictionary query = queryForEnrollments(
        {{kSecAttrAccount, userID}, {kSecMatchLimit, kSecMatchLimitAll}, {kSecReturnAttributes, true}, {kSecReturnPersistentRef, true}});
    Value items;
    const OSStatus status = SSOKeychain::secItemCopyMatching(query, &items);
    // Nothing found is an empty list, while another error is none; a caller can tell the two
    // apart.
    if (status != errSecSuccess && status != errSecItemNotFound) return std::nullopt;
    std::vector<VOBEnrollment> enrollments;
    for (const Value& item : memberIfOfType<Array>(items).value_or(Array()))
        if (auto enrollment = enrollmentFromKeychainReference(item)) enrollments.push_back(std::move(*enrollment));
    return enrollments;
}

std::optional<VOBEnrollment> VOBKeychain::enrollmentForKeyHandle(const Data& keyHandle) {
    const auto query = queryForKeyHandle(keyHandle, {{kSecReturnAttributes, true}, {kSecReturnPersistentRef, true}});
    Value item;
    return SSOKeychain::secItemCopyMatching(query, &item) == errSecSuccess ? enrollmentFromKeychainReference(item) : std::nullopt;
}

SMSecretKey::Ref VOBKeychain::masterKeyForKeyHandle(const Data& keyHandle) {
    Value found;
    SSOKeychain::secItemCopyMatching(queryForKeyHandle(keyHandle, {{kSecReturnData, true}}), &found);
    // The result rests on what was found and not on the status: without data the key is null.
    const auto* bytes = found.getIf<Data>();
    return bytes ? SMSecretKey::withKeyData(*bytes, sm::KeyAlgorithm::AES_256) : nullptr;
}

bool VOBKeychain::removeEnrollmentForKeyHandle(const Data& keyHandle) {
    // An item that isn't there counts as a failure here, unlike in removeEnrollmentsMatching.
    return SSOKeychain::secItemDelete(queryForKeyHandle(keyHandle)) == errSecSuccess;
}

static bool removeEnrollmentsMatching(Dictionary query) {
    const OSStatus status = SSOKeychain::secItemDelete(queryForEnrollments(std::move(query)));
    return status == errSecSuccess || status == errSecItemNotFound;
}

bool VOBKeychain::removeEnrollmentsForUserID(const std::string& userID) {
    // An empty user id fails at once, before a query is made.
    return !userID.empty() && removeEnrollmentsMatching({{kSecAttrAccount, userID}});
}

// With no entries of its own, the query still has the class, the type and the group if known, so
// named items stay.
bool VOBKeychain::removeAllEnrollments() { return removeEnrollmentsMatching({}); }

// Items with a name

std::string VOBKeychain::kibronaServiceNameForKey(const std::string& key) {
    // For "deviceKey" the name ends in ".vob.1.deviceKey". Another itemFormatVersion gives other
    // names, and items stored under the old ones are no longer found.
    return format("%@.vob.%d.%@", VOBAppInfo::currentBundleIdentifier(), itemFormatVersion, key);
}

static Result<> outcomeOfWrite(OSStatus status, const char* whenFailed) {
    if (status == errSecSuccess) return {};
    // The text needs exactly one %d, for the status.
    NSLog(format(whenFailed, status));
    return SSOKeychain::keychainErrorWithStatus(status);
}

Result<> VOBKeychain::setKibronaData(const Data& data, const std::string& key, const std::string& userID) {
    const std::string service = kibronaServiceNameForKey(key);
    Dictionary item = deleteQueryMatchingID(userID, service);
    // This dictionary serves twice: whole, as the item to add, and without its class, as the
    // changes for an update.
    item.insert({{kSecValueData, data}, {kSecAttrAccessible, SSOKeychain::keychainItemAccessibility()}});
    Value found;
    const OSStatus status = SSOKeychain::secItemCopyMatching(queryMatchingID(userID, service), &found);
    if (status == errSecItemNotFound) return outcomeOfWrite(SSOKeychain::secItemAdd(item), "Keychain Error: Unable to add new item: %d");
    if (status != errSecSuccess) return outcomeOfWrite(status, "Keychain Error: fatal error when reading from keychain during update: %d");
    // Equal data ends here without a write, so a change of accessibility alone isn't stored.
    if (found[kSecValueData] == Value(data)) return {};
    item.erase(kSecClass);
    return outcomeOfWrite(SSOKeychain::secItemUpdate(SSOKeychain::queryForUpdatingKeychainItem(found), item),
                          "Keychain Error: Unable to update values: %d");
}

Result<Data> VOBKeychain::kibronaDataForKey(const std::string& key, const std::string& userID) {
    Value item;
    const OSStatus status = SSOKeychain::secItemCopyMatching(queryMatchingID(userID, kibronaServiceNameForKey(key)), &item);
    if (status != errSecSuccess) return SSOKeychain::keychainErrorWithStatus(status);
    // A missing item has already returned as an error, whose code userKeyPairStoredForDevice tells
    // from other failures. Empty data stands for an item whose value isn't data.
    return memberIfOfType<Data>(item[kSecValueData]).value_or(Data());
}

void VOBKeychain::removeKibronaDataForKey(const std::string& key, const std::string& userID) {
    // The status is dropped, so a caller doesn't learn whether there was anything to remove.
    SSOKeychain::secItemDelete(deleteQueryMatchingID(userID, kibronaServiceNameForKey(key)));
}

}  // namespace dulm
