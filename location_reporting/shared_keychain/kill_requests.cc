#include "location_reporting/runtime/logger.h"
#include "location_reporting/shared_keychain/items.h"
#include "location_reporting/shared_keychain/keychain.h"
#include "platform/base/encoding.h"

namespace dulm {

Result<> ULRKeychain::killReportingForIdentity(const Identity& identity) {
    ULRRequirements require(typeid(ULRKeychain));
    require(identity, "%@ ULR reporting kill request can only be set with an ULR identity.");
    const auto query = killRequestItems.query(accountForUser(identity ? identity->userID() : ""));
    if (!query) return query.error();
    // The UUID tells this request from an earlier one, which somebody may be about to remove.
    return killRequestItems.upsert(
        *query, killRequestItems.serialize({{"libraryLevel", libraryLevel_}, {"lastModifiedDate", Date::now()}, {"uuid", makeUUID()}}));
}

Result<ULRKeychain::KillRequest> ULRKeychain::reportingKillRequestForIdentity(const Identity& identity) {
    ULRRequirements require(typeid(ULRKeychain));
    require(identity, "%@ ULR reporting kill request can only be accessed with an ULR identity.");
    const auto query = killRequestItems.query(accountForUser(identity ? identity->userID() : ""));
    const auto entry = query ? killRequestItems.read(*query) : query.error();
    if (!entry) return entry.error();
    if (entry->isNull()) return KillRequest();
    const auto metadata = killRequestItems.metadataFromKeychainEntry(*entry);
    if (!metadata) return metadata.error();
    const int64_t level = Value(*metadata)["libraryLevel"].int64();
    if (level <= 0) return ULRKeychainError(ULRErrorKeychainValue, "bad ULR kill request metadata.");
    return ULRReportingKillRequest::create({identity, level, *metadata, *entry->getIf<Dictionary>()});
}

Result<> ULRKeychain::removeReportingKillRequest(const KillRequest& killRequest) {
    ULRRequirements require(typeid(ULRKeychain));
    require(killRequest, "%@ ULR reporting kill request removal requires a kill request.");
    const auto query = killRequestItems.query(accountForUser(killRequest ? killRequest->identity->userID() : ""));
    const auto status = query ? killRequestItems.deleteAsRead(*query, killRequest->keychainEntry) : query.error();
    if (!status) return status.error();
    return *status == errSecSuccess ? NSError() : killRequestItems.statusError("remove error", *status);
}

/// Nobody on this phone can carry them out any more.
Result<> ULRKeychain::scrubKillRequestsMissingFromSSOService(SSOService& ssoService) {
    return killRequestItems.removeChosen("scrub ", [&](const Value& entry) -> Result<bool> {
        const auto signedIn = ssoService.identitiesWithError();  // after the entry: its user may have just come back
        return signedIn && !signedIn->contains(entry[kSecAttrAccount].string());
    });
}

}  // namespace dulm
