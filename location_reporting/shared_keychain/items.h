#pragma once
#include <functional>

#include "location_reporting/runtime/errors.h"
#include "platform/dispatch/process.h"
#include "platform/storage/keychain.h"

namespace dulm {

/// One kind of record in the shared keychain. A record is an item without a secret: what it says is a property list in the item's generic
/// attribute, its metadata. The applications that share them have no lock in common, so a record is written in one of these ways:
///
///     getOrCreate       whoever adds it first has made it for all
///     upsert            the last one to write wins
///     updateAsRead      only over the very bytes that were read, so that nobody's change is lost
///     deleteAsRead      the same for a deletion
///
/// Errors speak of the records by the names below, misspelled as they are in every application.
struct ULRSharedItems {
    const char* service;
    const char* name;
    const char* longName;
    const char* recordName;  // as the owner of metadata

    // Queries. Each begins with the check whether this application may use the shared group.

    Result<Dictionary> baseQuery() const;
    Result<Dictionary> query(const Result<std::string>& account) const;

    // Reading

    /// Null when there is none.
    Result<Value> read(const Dictionary& query) const;
    /// All of that kind, whoever wrote them. Errors name the purpose: "" or "scrub ".
    Result<Array> all(const std::string& purpose = "") const;
    Result<Dictionary> metadataFromKeychainEntry(const Value& entry) const;

    // Writing

    using NewMetadata = std::function<Result<Data>()>;
    Result<Data> serialize(const Dictionary& metadata) const;
    Result<Value> getOrCreate(const Dictionary& query, const NewMetadata& newMetadata, const Job& beforeAdding = {}) const;
    Result<> upsert(const Dictionary& query, const Result<Data>& metadata, const Job& beforeUpdating = {}) const;
    Result<OSStatus> add(const Dictionary& query, const Data& metadata) const;
    /// What the keychain said: `errSecItemNotFound` when somebody has changed or deleted the item since.
    Result<OSStatus> updateAsRead(Dictionary query, const Value& entry, const Data& metadata) const;
    Result<OSStatus> deleteAsRead(Dictionary query, const Value& entry) const;
    Result<> remove(const Dictionary& query) const;  // whatever stands there
    /// Deletes those that `isChosen` picks, as they were read. An item that fails stops nobody; the first failure is the answer.
    Result<> removeChosen(const std::string& purpose, const std::function<Result<bool>(const Value& entry)>& isChosen) const;

    /// "ULRKeychain keychain ULR device restriction read error."
    NSError error(int64_t code, const std::string& what, const NSError& cause = {}, std::string_view function = __builtin_FUNCTION(),
                  int line = __builtin_LINE()) const;
    NSError statusError(const std::string& what, OSStatus status, std::string_view function = __builtin_FUNCTION(),
                        int line = __builtin_LINE()) const;
};

inline constexpr ULRSharedItems identityItems{"com.quemba.common.ULR.Identity", "identity", "identity", "identity"};
inline constexpr ULRSharedItems deviceItems{"com.quemba.common.ULR.Device", "device", "device", "device"};
inline constexpr ULRSharedItems responsibilityItems{"com.quemba.common.ULR.Responsibility", "responsibility", "reporting responsibility",
                                                    "responsibility"};
inline constexpr ULRSharedItems deviceRestrictionItems{"com.quemba.common.ULR.DeviceRestriction", "device restriction",
                                                       "device restriction", "device retstriction"};
inline constexpr ULRSharedItems killRequestItems{"com.quemba.common.ULR.Kill", "reporting kill request", "repoting kill request",
                                                 "reporting kill request"};
inline constexpr ULRSharedItems interestItems{"com.quemba.common.ULR.Interest", "reporting interest", "reporting interest",
                                              "reporting interest"};

/// One of the store's errors: its texts begin with the store's name.
NSError ULRKeychainError(int64_t code, const std::string& text, const NSError& cause = {}, std::string_view function = __builtin_FUNCTION(),
                         int line = __builtin_LINE());
NSError ULROSStatusError(OSStatus status);

}  // namespace dulm
