/*
 * Finds out by experiment which keychain groups the application may use. A first probing item
 * names no group, so the group it lies in reveals the application identifier prefix. A second one
 * names the shared group, built from that prefix, and shows whether the application gets into it.
 * Both answers are kept in one KeychainFacts for the process, and a failure isn't kept, so the
 * next call probes again.
 */
#include "location_reporting/shared_keychain/access.h"

#include "location_reporting/runtime/logger.h"
#include "location_reporting/shared_keychain/items.h"

namespace dulm {

constexpr const char* sharedGroupOfLocationLibrary = "com.quemba.common.ULR";
// The count of passes starts at 1 and stays below this, so 250 allows at most 249 rounds of
// deleting, adding and searching after the first search.
constexpr int mostProbes = 250;

namespace {
// An empty prefix and a false hasGroupAccess mean "not found out yet", not "no". The lock is held
// while probing, so that two threads don't delete and add the same item against each other.
struct KeychainFacts : NSObject {
    Lock lock;
    std::optional<std::string> prefix;
    bool hasGroupAccess = false;
};

Dictionary probingItem(const std::string& name) {
    return {{kSecClass, kSecClassGenericPassword},
            {kSecAttrService, std::string(sharedGroupOfLocationLibrary) + "." + name},
            {kSecAttrAccount, name}};
}

/// In which group such an item lies, which is added when there is none; none, and logged, when that can't be told.
std::optional<std::string> groupOfProbe(const Dictionary& item, const std::string& purpose) {
    const auto logFailure = [&](const char* what, OSStatus status) {
        ULRLog(ULRLogLevel::Error, "%@ %@ detection keychain %@ failure: %d", "ULRKeychain", purpose, what, status);
    };
    Dictionary search = item;
    search.emplace(kSecReturnAttributes, true);
    Dictionary addition = search;
    // Only the addition says when the item can be read: also while the device is locked, and on
    // this device alone, so a backup doesn't carry it to another one.
    addition.emplace(kSecAttrAccessible, kSecAttrAccessibleAlwaysThisDeviceOnly);

    Value found;
    OSStatus status = SecItemCopyMatching(search, &found);
    for (int pass = 1; status == errSecItemNotFound && pass < mostProbes; ++pass) {
        // Deletes by the bare item, without the wish for attributes. Finding nothing to delete is
        // the expected case, and a real failure is only logged, since the addition that follows
        // settles the matter.
        const OSStatus cleanup = SecItemDelete(item);
        if (cleanup != errSecSuccess && cleanup != errSecItemNotFound) logFailure("cleanup", cleanup);
        status = SecItemAdd(addition, &found);
        if (status == errSecSuccess) break;
        if (status != errSecDuplicateItem) {
            logFailure("add", status);
            return std::nullopt;
        }
        // The addition met an item that the search had missed, for instance one that another
        // process added in between. Searching again either finds it or starts the next round.
        status = SecItemCopyMatching(search, &found);
    }
    if (status == errSecItemNotFound) {
        ULRLog(ULRLogLevel::Error, "%@ application identifier prefix detection looped too much.", "ULRKeychain");
        return std::nullopt;
    }
    if (status != errSecSuccess) {
        logFailure("search", status);
        return std::nullopt;
    }
    if (!found.getIf<Dictionary>()) {
        ULRLog(ULRLogLevel::Error, "%@ %@ detection keychain attributes failed.", "ULRKeychain", purpose);
        return std::nullopt;
    }
    return found[kSecAttrAccessGroup].string();
}

std::optional<std::string> detectPrefix() {
    const auto group = groupOfProbe(probingItem("AppIdentifierPrefixDetection"), "application identifier prefix");
    if (!group) return std::nullopt;
    const std::string prefix = prefixOfAccessGroup(*group);
    if (!prefix.empty()) return prefix;
    ULRLog(ULRLogLevel::Error, "%@ application identifier prefix detection failed for access group: %@", "ULRKeychain", *group);
    return std::nullopt;
}

bool detectGroupAccess(const std::optional<std::string>& expected) {
    if (!expected) {
        ULRLog(ULRLogLevel::Error, "%@ keychain access group detection missing application identifier prefix.", "ULRKeychain");
        return false;
    }
    Dictionary item = probingItem("AccessGroupDetection");
    item.emplace(kSecAttrAccessGroup, *expected);
    const auto group = groupOfProbe(item, "access group");
    if (group && group != expected)
        ULRLog(ULRLogLevel::Error, "%@ keychain access group failure: \"%@\" vs \"%@\"", "ULRKeychain", *group, *expected);
    // A probe that failed has no group and so counts as a no. Two empty values can't pass for a
    // match, as a missing expected group was turned away above.
    return group == expected;
}
}  // namespace

void ULRKeychainAccess::joinSharedAccessGroup() { Keychain::keychain().joinAccessGroup(sharedGroupOfLocationLibrary); }

std::optional<std::string> ULRKeychainAccess::currentAppIdentifierPrefix() {
    auto& facts = shared<KeychainFacts>();
    std::lock_guard guard(facts.lock);
    if (!facts.prefix) facts.prefix = detectPrefix();
    return facts.prefix;
}

std::optional<std::string> ULRKeychainAccess::accessGroup() {
    const auto prefix = currentAppIdentifierPrefix();
    return prefix ? std::optional(*prefix + "." + sharedGroupOfLocationLibrary) : std::nullopt;
}

bool ULRKeychainAccess::appHasULRKeychainGroupAccess() {
    auto& facts = shared<KeychainFacts>();
    std::lock_guard guard(facts.lock);
    // accessGroup takes facts.lock once more on this same thread, by way of
    // currentAppIdentifierPrefix, so Lock has to be of a kind that its holder may take again.
    if (!facts.hasGroupAccess) facts.hasGroupAccess = detectGroupAccess(accessGroup());
    return facts.hasGroupAccess;
}

Result<> ULRKeychainAccess::appMeetsKeychainConstraints() {
    if (appHasULRKeychainGroupAccess()) return {};
    return ULRKeychainError(ULRErrorKeychainAccess, "does not have ULR Keychain access group permissions.");
}

}  // namespace dulm
