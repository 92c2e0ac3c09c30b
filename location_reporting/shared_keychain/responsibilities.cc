#include "location_reporting/runtime/logger.h"
#include "location_reporting/shared_keychain/items.h"
#include "location_reporting/shared_keychain/keychain.h"

namespace dulm {

static NSError badResponsibilityMetadata() { return ULRKeychainError(ULRErrorKeychainValue, "bad ULR responsibility metadata."); }

Result<ULRKeychain::Responsibility> ULRKeychain::currentResponsibilityForIdentity(const Identity& identity) {
    ULRRequirements require(typeid(ULRKeychain));
    require(identity, "%@ ULR responsibility can only be accessed with an ULR identity.");
    const auto query = responsibilityItems.query(accountForUser(identity ? identity->userID() : ""));
    const auto entry = query ? responsibilityItems.read(*query) : query.error();
    if (!entry) return entry.error();
    if (entry->isNull()) return Responsibility();
    const auto decoded = responsibilityItems.metadataFromKeychainEntry(*entry);
    if (!decoded) return decoded.error();
    const Value metadata(*decoded);
    const std::string scheme = metadata["urlScheme"].string();
    auto* lastActivity = metadata["lastActivityDate"].getIf<Date>();
    const int64_t level = metadata["libraryLevel"].int64();
    if (scheme.empty() || !lastActivity || level <= 0) return badResponsibilityMetadata();
    return ULRReportingResponsibility::create({.identity = identity,
                                               .identifyingURLScheme = scheme,
                                               .lastActivity = *lastActivity,
                                               .libraryLevel = level,
                                               .keychainMetadata = *decoded,
                                               .keychainEntry = *entry->getIf<Dictionary>()});
}

Result<> ULRKeychain::assumeResponsibilityForIdentity(const Identity& identity, const Responsibility& priorResponsibility) {
    ULRRequirements require(typeid(ULRKeychain));
    require(identity, "%@ ULR responsibility can only be assumed with an ULR identity.");
    const auto query = responsibilityItems.query(accountForUser(identity ? identity->userID() : ""));
    if (priorResponsibility && !equal(priorResponsibility->identity, identity))
        return ULRKeychainError(ULRErrorKeychainResponsibility, "ULR responsibility can only be assumed from the same identity.");
    if (!query) return query.error();

    Dictionary metadata = priorResponsibility ? priorResponsibility->keychainMetadata : Dictionary();
    metadata.insert_or_assign("urlScheme", identifyingURLScheme_);
    metadata.insert_or_assign("libraryLevel", libraryLevel_);
    metadata.insert_or_assign("lastActivityDate", Date::now());
    const auto bytes = responsibilityItems.serialize(metadata);
    if (!bytes) return bytes.error();

    const auto status = priorResponsibility ? responsibilityItems.updateAsRead(*query, priorResponsibility->keychainEntry, *bytes)
                                            : responsibilityItems.add(*query, *bytes);
    if (!status) return status.error();
    if (*status == errSecSuccess) return {};
    return ULRKeychainError(ULRErrorKeychainStatus,
                            priorResponsibility ? "unable to assume ULR responsibility." : "unable to create ULR responsibility.",
                            ULROSStatusError(*status));
}

Result<> ULRKeychain::removeResponsibility(const Responsibility& responsibility) {
    ULRRequirements require(typeid(ULRKeychain));
    require(responsibility, "%@ ULR responsibility can only be removed with prior responsibility.");
    if (const auto may = appMeetsKeychainConstraints(); !may) return may;
    if (!responsibility)
        return ULRKeychainError(ULRErrorKeychainResponsibility, "cannot remove responsibility without prior responsibility.");
    if (responsibility->identifyingURLScheme != identifyingURLScheme_)
        return ULRKeychainError(ULRErrorKeychainResponsibility, "cannot remove responsibility with different identifying URL scheme.");
    const auto query = responsibilityItems.query(accountForUser(responsibility->identity->userID()));
    const auto status = query ? responsibilityItems.deleteAsRead(*query, responsibility->keychainEntry) : query.error();
    if (!status) return status.error();
    if (*status == errSecSuccess || *status == errSecItemNotFound) return {};
    return responsibilityItems.statusError("delete failure", *status);
}

static Result<std::string> schemeOfResponsibility(const Value& entry) {
    const auto metadata = responsibilityItems.metadataFromKeychainEntry(entry);
    if (!metadata) return metadata.error();
    const std::string scheme = Value(*metadata)["urlScheme"].string();
    return scheme.empty() ? Result<std::string>(badResponsibilityMetadata()) : scheme;
}

Result<> ULRKeychain::scrubResponsibilitiesMissingFromDevice() {
    return responsibilityItems.removeChosen("scrub ", [&](const Value& entry) -> Result<bool> {
        const auto scheme = schemeOfResponsibility(entry);
        return scheme ? Result<bool>(isOfMissingApplication(*scheme)) : scheme.error();
    });
}

Result<> ULRKeychain::disavowResponsibilitiesOtherThanIdentities(const Identities& identities) {
    std::set<std::string> kept;
    for (auto& identity : identities) kept.insert(identity->userID());
    return responsibilityItems.removeChosen("disavowal ", [&](const Value& entry) -> Result<bool> {
        const auto scheme = schemeOfResponsibility(entry);
        return scheme ? Result<bool>(*scheme == identifyingURLScheme_ && !kept.contains(entry[kSecAttrAccount].string())) : scheme.error();
    });
}

}  // namespace dulm
