/*
 * Maps one kind of record to generic password items in the shared access group and runs the
 * keychain calls for it. A query fixes class, service and group, then the account; reads and
 * writes add what they need to a copy of it. No lock spans a read and the write that follows, so
 * contention shows only in the status of the write. The loops in getOrCreate and upsert then read
 * again and retry, while add and the as-read calls hand the status to their caller.
 */
#include "location_reporting/shared_keychain/items.h"

#include "location_reporting/rules/environment.h"
#include "location_reporting/shared_keychain/access.h"
#include "platform/storage/property_list.h"

namespace dulm {

// Shared by getOrCreate and upsert. When it is used up they fail with ULRErrorKeychainLoopSafety,
// and the keychain's last status isn't part of that error.
static constexpr int mostPasses = 250;  // of a loop in which others keep getting in between

// Errors

NSError ULRKeychainError(int64_t code, const std::string& text, const NSError& cause, std::string_view function, int line) {
    return ULRError(code, "ULRKeychain " + text, cause, function, line);
}

NSError ULROSStatusError(OSStatus status) { return NSError("NSOSStatusErrorDomain", status); }

NSError ULRSharedItems::error(int64_t code, const std::string& what, const NSError& cause, std::string_view function, int line) const {
    return ULRKeychainError(code, format("keychain ULR %@ %@.", name, what), cause, function, line);
}

NSError ULRSharedItems::statusError(const std::string& what, OSStatus status, std::string_view function, int line) const {
    return error(ULRErrorKeychainStatus, what, ULROSStatusError(status), function, line);
}

// Queries

Result<Dictionary> ULRSharedItems::baseQuery() const {
    const auto& replaced = ULREnvironment::environment().keychainServiceNames;
    const auto replacement = replaced.find(service);
    const auto group = ULRKeychainAccess::accessGroup();
    if (!group) return ULRKeychainError(ULRErrorKeychainQuery, format("ULR %@ query service or access group failure.", longName));
    return Dictionary{{kSecClass, kSecClassGenericPassword},
                      {kSecAttrService, replacement == replaced.end() ? service : replacement->second},
                      {kSecAttrAccessGroup, *group}};
}

Result<Dictionary> ULRSharedItems::query(const Result<std::string>& account) const {
    // A refusal is returned as it is, so missing permission never looks like a query failure.
    // After it, a failed base query goes before a failed account, and either becomes the cause: an
    // empty user ID arrives inside ULRErrorKeychainQuery.
    if (const auto may = ULRKeychainAccess::appMeetsKeychainConstraints(); !may) return may.error();
    auto query = baseQuery();
    if (query && !account) query = account.error();
    if (!query) return error(ULRErrorKeychainQuery, "query failure", query.error());
    query->emplace(kSecAttrAccount, *account);
    return query;
}

static Dictionary with(Dictionary query, Dictionary more) {
    query.merge(std::move(more));
    return query;
}

static Dictionary contentOf(const Data& metadata) {
    // Adds and updates both write this, so an update sets the accessibility again. The items can
    // be read while the phone is locked and don't move to another device with a backup.
    return {{kSecAttrGeneric, metadata}, {kSecAttrAccessible, kSecAttrAccessibleAlwaysThisDeviceOnly}};
}

// Reading

Result<Value> ULRSharedItems::read(const Dictionary& query) const {
    Value entry;
    const OSStatus status = SecItemCopyMatching(with(query, {{kSecReturnAttributes, true}}), &entry);
    // Only this status means that there is no item. Any other failure has to stay an error, or
    // getOrCreate and upsert would try to add where an item may stand.
    if (status == errSecItemNotFound) return Value();
    if (status != errSecSuccess || !entry.getIf<Dictionary>()) return statusError("read error", status);
    return entry;
}

Result<Array> ULRSharedItems::all(const std::string& purpose) const {
    if (const auto may = ULRKeychainAccess::appMeetsKeychainConstraints(); !may) return may.error();
    const auto query = baseQuery();
    if (!query)
        return ULRKeychainError(ULRErrorKeychainQuery, format("keychain ULR %@ %@query failure.", longName, purpose), query.error());
    Value entries;
    const OSStatus status =
        SecItemCopyMatching(with(*query, {{kSecReturnAttributes, true}, {kSecMatchLimit, kSecMatchLimitAll}}), &entries);
    if (status == errSecItemNotFound) return Array();
    if (status != errSecSuccess || !entries.getIf<Array>())
        return statusError(purpose.empty() ? "read error" : "bulk search error", status);
    return *entries.getIf<Array>();
}

Result<Dictionary> ULRSharedItems::metadataFromKeychainEntry(const Value& entry) const {
    auto* bytes = entry[kSecAttrGeneric].getIf<Data>();
    if (!bytes || bytes->size() == 0)
        return ULRKeychainError(ULRErrorKeychainMetadataMissing, format("ULR %@ metadata missing.", recordName));
    const auto list = valueFromPropertyList(*bytes);
    NSError cause = list.error();
    if (list && !list->getIf<Dictionary>())
        cause = ULRKeychainError(ULRErrorKeychainSerialization, format("unexpected type for deserialized ULR %@ metadata.", recordName));
    // When decoding failed, the cause is set and the test stops before the list is dereferenced.
    // An array such as [1] fails with the unexpected type as its cause, an empty dictionary
    // without a cause.
    if (cause || list->getIf<Dictionary>()->empty())
        return ULRKeychainError(ULRErrorKeychainSerialization, format("ULR %@ metadata failed to deserialize.", recordName), cause);
    return *list->getIf<Dictionary>();
}

// Writing

Result<Data> ULRSharedItems::serialize(const Dictionary& metadata) const {
    const auto bytes = propertyListFromValue(metadata);
    if (bytes) return bytes;
    return ULRKeychainError(ULRErrorKeychainSerialization, format("ULR %@ metadata plist failed to serialize.", name), bytes.error());
}

static NSError failedToSerializeNew(const char* name, const NSError& cause) {
    return ULRKeychainError(ULRErrorKeychainSerialization, format("failed to serialize metadata for new ULR %@.", name), cause);
}

Result<Value> ULRSharedItems::getOrCreate(const Dictionary& query, const NewMetadata& newMetadata, const Job& beforeAdding) const {
    // Two applications may both find nothing. One add succeeds; the other gets
    // errSecDuplicateItem, and its next pass returns the winner's item. beforeAdding and
    // newMetadata run in each pass that finds nothing, so neither may count on being called once.
    for (int pass = 0; pass < mostPasses; ++pass) {
        auto entry = read(query);
        if (!entry || !entry->isNull()) return entry;
        if (beforeAdding) beforeAdding();
        const auto metadata = newMetadata();
        if (!metadata) return failedToSerializeNew(name, metadata.error());
        const OSStatus status = SecItemAdd(with(with(query, contentOf(*metadata)), {{kSecReturnAttributes, true}}), &*entry);
        if (status == errSecSuccess) return entry;
        if (status != errSecDuplicateItem) return statusError("add error", status);
    }
    return error(ULRErrorKeychainLoopSafety, "read exceeded loop safety");
}

Result<> ULRSharedItems::upsert(const Dictionary& query, const Result<Data>& metadata, const Job& beforeUpdating) const {
    if (!metadata) return failedToSerializeNew(name, metadata.error());
    for (int pass = 0; pass < mostPasses; ++pass) {
        const auto entry = read(query);
        if (!entry) return entry.error();
        if (!entry->isNull() && beforeUpdating) beforeUpdating();
        const OSStatus status =
            entry->isNull() ? SecItemAdd(with(query, contentOf(*metadata))) : SecItemUpdate(query, contentOf(*metadata));
        if (status == errSecSuccess) return {};
        // The item came or went between read and write: it was absent and the add met a duplicate,
        // or it was there and the update found nothing. The next pass reads again and chooses
        // anew. Any other status ends the loop.
        const bool wasOvertaken = status == (entry->isNull() ? errSecDuplicateItem : errSecItemNotFound);
        if (!wasOvertaken) return statusError(entry->isNull() ? "write error" : "update error", status);
    }
    return error(ULRErrorKeychainLoopSafety, "write exceeded loop safety");
}

Result<OSStatus> ULRSharedItems::add(const Dictionary& query, const Data& metadata) const {
    // The status comes back untouched, so a caller can tell errSecDuplicateItem, somebody being
    // there already, from other failures.
    return SecItemAdd(with(query, contentOf(metadata)));
}

/// The bytes go into the query as they came: written anew they might differ.
static Result<Dictionary> queryForItemAsRead(const char* name, const char* verb, Dictionary query, const Value& entry) {
    auto* bytes = entry[kSecAttrGeneric].getIf<Data>();
    // Without the bytes the query would match whatever stands under that account now, so an entry
    // that lacks them is refused.
    if (!bytes || bytes->size() == 0)
        return ULRKeychainError(ULRErrorKeychainQuery, format("cannot %@ ULR %@, missing query fields.", verb, name));
    // The keychain now matches only an item with these very bytes. After a change by others it
    // finds none and answers errSecItemNotFound, which makes check and write a single call.
    query.insert_or_assign(kSecAttrGeneric, *bytes);
    return query;
}

Result<OSStatus> ULRSharedItems::updateAsRead(Dictionary query, const Value& entry, const Data& metadata) const {
    // An error here means that the keychain wasn't asked at all. Otherwise the value is a status,
    // which may itself be a failure, so callers have to look at both.
    const auto asRead = queryForItemAsRead(name, "update", std::move(query), entry);
    if (!asRead) return asRead.error();
    return SecItemUpdate(*asRead, contentOf(metadata));
}

Result<OSStatus> ULRSharedItems::deleteAsRead(Dictionary query, const Value& entry) const {
    const auto asRead = queryForItemAsRead(name, "remove", std::move(query), entry);
    if (!asRead) return asRead.error();
    return SecItemDelete(*asRead);
}

Result<> ULRSharedItems::remove(const Dictionary& query) const {
    const OSStatus status = SecItemDelete(query);
    // An item that is gone already counts as removed.
    if (status == errSecSuccess || status == errSecItemNotFound) return {};
    return statusError("remove error", status);
}

Result<> ULRSharedItems::removeChosen(const std::string& purpose, const std::function<Result<bool>(const Value& entry)>& isChosen) const {
    // Chooses from one snapshot, then deletes. An item whose choice failed is left standing. One
    // that was changed after the snapshot no longer matches its bytes, gives errSecItemNotFound
    // and stays too, without counting as a failure.
    const auto entries = all(purpose);
    if (!entries) return entries.error();
    ULRFirstError failure;
    Array chosen;
    for (auto& entry : *entries) {
        const auto choice = isChosen(entry);
        if (!choice)
            failure.remember(choice.error());
        else if (*choice)
            chosen.push_back(entry);
    }
    for (auto& entry : chosen) {
        const auto query = this->query(entry[kSecAttrAccount].string());
        const auto status = query ? deleteAsRead(*query, entry) : Result<OSStatus>(query.error());
        if (!status)
            failure.remember(error(ULRErrorKeychainQuery, purpose + "missing query fields", status.error()));
        else if (*status != errSecSuccess && *status != errSecItemNotFound)
            failure.remember(error(ULRErrorKeychainQuery, purpose + "delete failure", ULROSStatusError(*status)));
    }
    return failure.error;
}

}  // namespace dulm
