#pragma once
#include <string>
#include <vector>

#include "platform/base/data.h"
#include "platform/dispatch/process.h"

namespace dulm {

// Keys of an item's attributes, and of what a query asks for.
inline constexpr const char *kSecClass = "kSecClass", *kSecAttrService = "kSecAttrService", *kSecAttrAccount = "kSecAttrAccount",
                            *kSecAttrAccessGroup = "kSecAttrAccessGroup", *kSecAttrAccessible = "kSecAttrAccessible",
                            *kSecAttrGeneric = "kSecAttrGeneric", *kSecAttrType = "kSecAttrType", *kSecValueData = "kSecValueData",
                            *kSecValuePersistentRef = "kSecValuePersistentRef";
inline constexpr const char *kSecReturnAttributes = "kSecReturnAttributes", *kSecReturnData = "kSecReturnData",
                            *kSecReturnPersistentRef = "kSecReturnPersistentRef", *kSecMatchLimit = "kSecMatchLimit";
// Their values.
inline constexpr const char *kSecClassGenericPassword = "kSecClassGenericPassword", *kSecMatchLimitOne = "kSecMatchLimitOne",
                            *kSecMatchLimitAll = "kSecMatchLimitAll";
inline constexpr const char *kSecAttrAccessibleWhenUnlocked = "kSecAttrAccessibleWhenUnlocked",
                            *kSecAttrAccessibleAfterFirstUnlock = "kSecAttrAccessibleAfterFirstUnlock",
                            *kSecAttrAccessibleAlways = "kSecAttrAccessibleAlways",
                            *kSecAttrAccessibleWhenPasscodeSetThisDeviceOnly = "kSecAttrAccessibleWhenPasscodeSetThisDeviceOnly",
                            *kSecAttrAccessibleWhenUnlockedThisDeviceOnly = "kSecAttrAccessibleWhenUnlockedThisDeviceOnly",
                            *kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly = "kSecAttrAccessibleAfterFirstUnlockThisDeviceOnly",
                            *kSecAttrAccessibleAlwaysThisDeviceOnly = "kSecAttrAccessibleAlwaysThisDeviceOnly";

using OSStatus = int32_t;
inline constexpr OSStatus errSecSuccess = 0, errSecIO = -36, errSecParam = -50, errSecDuplicateItem = -25299, errSecItemNotFound = -25300,
                          errSecMissingEntitlement = -34018;

// Where secrets are kept: one encrypted file for all programs of the phone, each seeing only the items of its own access
// groups. Every attribute that a query gives must match, also the stored bytes (kSecValueData, kSecAttrGeneric), so an
// update whose query holds the bytes as last read fails with "not found" when somebody else was faster. An attribute left
// out matches anything; one that is there but null is a mistake (errSecParam). May be used on any thread, from several
// programs at once. The key lies beside the items, so it is only the files' mode that keeps other users from them.

/// The first match, or all with kSecMatchLimitAll (an array, the oldest first). It comes as its attributes when the query
/// asks for kSecReturnAttributes, with data and reference among them if asked for; else as the data or the reference alone.
OSStatus SecItemCopyMatching(const Dictionary& query, Value* result = nullptr);
/// Service, account and access group together tell items apart; without a group it is the program's first.
OSStatus SecItemAdd(const Dictionary& attributes, Value* result = nullptr);
OSStatus SecItemUpdate(const Dictionary& query, const Dictionary& attributes);  // all that match
OSStatus SecItemDelete(const Dictionary& query);                                // all that match

/// What the running program has of the phone's keychain.
class Keychain : public NSObject {
public:
    static Keychain& keychain() { return shared<Keychain>(); }
    Keychain();
    std::string folder;                     // a folder that several programs name is shared by them
    std::vector<std::string> accessGroups;  // "<prefix>.<name>"; the first is the program's own
    /// Gives the program the right to a group that it shares with others, as its signature would on a phone. To be called at launch,
    /// before any other thread uses the keychain.
    void joinAccessGroup(const std::string& name);
};
std::string prefixOfAccessGroup(const std::string& group);

}  // namespace dulm
