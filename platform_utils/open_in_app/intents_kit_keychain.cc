/*
 * Passes a link between applications through one keychain item in a shared access group, while the
 * opened URL shows just a token. The sender replaces the item with its bundle identifier, the link
 * and a fresh token; the receiver reads the item, compares token and sender, and deletes it before
 * it returns the link. Both sides build their query with the same helper, so they meet at the same
 * item. The access group has to be joined before a link can be stored.
 */
#include "platform_utils/open_in_app/intents_kit_keychain.h"

#include "platform/base/encoding.h"
#include "platform/storage/keychain.h"
#include "platform/storage/property_list.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/text/regular_expression.h"

namespace dulm {

constexpr const char *secureURLService = "com.quemba.IntentsKit.SecureURL", *sharedGroupName = "com.quemba.common.IntentsKit";
constexpr const char *secureURLItem = "SecureURL", *seedIdItem = "BundleSeedId";
constexpr const char* secureHost = "intentskit-secure";
constexpr const char *sourceApplicationKey = "SourceApplication", *urlKey = "URL", *tokenKey = "TokenID";

void VRNIntentsKitKeychain::joinSharedAccessGroup() { Keychain::keychain().joinAccessGroup(sharedGroupName); }

static Dictionary dictionaryForItem(const std::string& name) {
    return {
        {kSecClass, kSecClassGenericPassword}, {kSecAttrService, secureURLService}, {kSecAttrAccount, name}, {kSecAttrGeneric, Data(name)}};
}

// Learns the prefix from the keychain itself: an item stored without naming a group comes back
// with the group that the system gave it, prefix included. The probe item is added on first use
// and stays, so later calls merely find it. Another failure gives none.
std::optional<std::string> VRNIntentsKitKeychain::bundleSeedID() {
    Dictionary probe = dictionaryForItem(seedIdItem);
    probe[kSecReturnAttributes] = true;
    Value item;
    OSStatus status = SecItemCopyMatching(probe, &item);
    if (status == errSecItemNotFound) status = SecItemAdd(probe, &item);
    if (status != errSecSuccess) return std::nullopt;
    return prefixOfAccessGroup(item[kSecAttrAccessGroup].string());
}

// None without a seed, so callers check before they touch the keychain. With the seed "ABCDE" the
// group is "ABCDE.com.quemba.common.IntentsKit".
static std::optional<Dictionary> queryForEntry() {
    const auto seed = VRNIntentsKitKeychain::bundleSeedID();
    if (!seed) return std::nullopt;
    Dictionary query = dictionaryForItem(secureURLItem);
    query[kSecAttrAccessGroup] = format("%@.%@", *seed, sharedGroupName);
    return query;
}

// Sending

std::string VRNIntentsKitKeychain::randomToken() {
    // Five random bytes give ten hex digits, the length that tokenIDFromSecureURL insists on;
    // change both together.
    constexpr size_t digits = 10;
    return lowercaseHex(randomBytes(digits / 2));
}

static bool addEntry(const VRNIntentsKitKeychain::SecureURLEntry& entry) {
    auto item = queryForEntry();
    const auto bytes =
        propertyListFromValue(Dictionary{{sourceApplicationKey, entry.sourceApplication}, {urlKey, entry.url}, {tokenKey, entry.tokenID}});
    if (!item || !bytes) return false;
    item->insert({kSecValueData, *bytes});
    return SecItemAdd(*item) == errSecSuccess;
}

NSURL VRNIntentsKitKeychain::secureURLFromURL(const NSURL& url) {
    const std::string token = randomToken();
    // SecItemAdd refuses a duplicate, so the earlier link has to go first; its token is dead from
    // here on.
    clearSecureURLEntry();
    if (!addEntry({NSBundle::mainBundle().bundleIdentifier, url.absoluteString(), token})) return {};
    return NSURL::fromString(format("%@://%@/%@", url.scheme(), secureHost, token));
}

void VRNIntentsKitKeychain::clearSecureURLEntry() {
    if (const auto query = queryForEntry()) SecItemDelete(*query);
}

void VRNIntentsKitKeychain::clearSecureURLEntryForSourceApplication(const std::string& bundleIdentifier) {
    const auto entry = currentSecureURLEntry();
    if (entry && entry->sourceApplication == bundleIdentifier) clearSecureURLEntry();
}

// Receiving

std::optional<VRNIntentsKitKeychain::SecureURLEntry> VRNIntentsKitKeychain::currentSecureURLEntry() {
    auto query = queryForEntry();
    if (!query) return std::nullopt;
    query->insert({{kSecMatchLimit, kSecMatchLimitOne}, {kSecReturnData, true}});
    Value found;
    if (SecItemCopyMatching(*query, &found) != errSecSuccess) return std::nullopt;
    const auto* bytes = found.getIf<Data>();
    const auto kept = bytes ? dictionaryFromPropertyList(*bytes) : Result<Dictionary>(Dictionary());
    if (!kept) return std::nullopt;
    const Value entry(*kept);
    return SecureURLEntry{entry[sourceApplicationKey].string(), entry[urlKey].string(), entry[tokenKey].string()};
}

std::optional<std::string> VRNIntentsKitKeychain::tokenIDFromSecureURL(const NSURL& url) {
    // Anchored at the end and limited to small letters: "/0123456789" gives "0123456789", while
    // nine digits or a capital give none.
    static const NSRegularExpression token("/([a-f0-9]{10})$");
    if (url.host() != secureHost) return std::nullopt;
    const std::string path = url.path();
    const auto match = token.firstMatchInString(path);
    return match ? std::optional(std::string(match->ranges[1].in(path))) : std::nullopt;
}

/// Up to version 7 the system didn't always say who had opened a link.
static bool mayHaveSent(const std::string& sourceApplication, const VRNIntentsKitKeychain::SecureURLEntry& entry) {
    return sourceApplication.empty() ? UIDevice::current().systemVersion.starts_with("7.") : sourceApplication == entry.sourceApplication;
}

// The caller has read `entry` beforehand with currentSecureURLEntry. A mismatch leaves the item in
// place for its real receiver; a match deletes it, so a link can be fetched once.
NSURL VRNIntentsKitKeychain::originalURLFromSecureURL(const NSURL& secureURL, const std::string& sourceApplication,
                                                      const std::optional<SecureURLEntry>& entry) {
    const auto token = tokenIDFromSecureURL(secureURL);
    if (!token || !entry || *token != entry->tokenID || !mayHaveSent(sourceApplication, *entry)) return {};
    clearSecureURLEntry();
    return NSURL::fromString(entry->url);
}

}  // namespace dulm
