/*
 * Keeps device restrictions in the keychain, one entry for each application, user and device. The
 * entry's account holds all three as scheme:userID:deviceID; accountOfRestriction builds it for
 * this application, and restrictionAccountFrom takes it apart when entries of others are read.
 * Updating and removing by identity touch this application's own entry, while looking up and
 * scrubbing go through the entries of all applications. A look-through returns what it found
 * together with the first error, so one bad entry doesn't hide the rest.
 */
#include "location_reporting/rules/identifying_url_scheme.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/shared_keychain/items.h"
#include "location_reporting/shared_keychain/keychain.h"
#include "platform/base/text.h"

namespace dulm {

namespace {
struct RestrictionAccount {
    std::string scheme, userID;
    int32_t deviceID;
};
}  // namespace

static Result<RestrictionAccount> restrictionAccountFrom(const std::string& account) {
    const auto failure = [](const std::string& what) {
        return ULRKeychainError(ULRErrorKeychainValue, "keychain ULR device restriction account " + what + ".");
    };
    // With a valid scheme "app", the account "app:123:77" gives user 123 on device 77.
    // "app:1:2:77" has four parts and is refused, and so is "app:123:0", because a device ID of 0
    // counts as none.
    const auto parts = split(account, ":");
    if (parts.size() != 3) return failure("field mismatch");
    if (!ulrIsValidAppIdentifyingURLScheme(parts[0])) return failure("invalid identifying URL scheme");
    if (parts[1].empty()) return failure("invalid user ID");
    const auto deviceID = int32_t(integerFromText(parts[2]));
    if (deviceID == 0) return failure("invalid device ID");
    return RestrictionAccount{parts[0], parts[1], deviceID};
}

Result<std::string> ULRKeychain::accountOfRestriction(const Identity& identity) const {
    const std::string userID = identity ? identity->userID() : "";
    // A colon in the user ID is refused before anything is written: "a:b" would make an account of
    // four parts, which restrictionAccountFrom could not read back. A null identity ends here too,
    // as its user ID counts as empty, so identity can be followed below.
    if (userID.empty() || userID.find(':') != std::string::npos)
        return ULRKeychainError(ULRErrorKeychainQuery, "device restriction query missing user ID.");
    return format("%@:%@:%d", identifyingURLScheme_, userID, identity->deviceID());
}

Result<> ULRKeychain::updateDeviceRestrictionForIdentity(const Identity& identity, ULRLocalReportingRestriction restriction) {
    const auto query = deviceRestrictionItems.query(accountOfRestriction(identity));
    if (!query) return query.error();
    // Unknown must not be stored, since restrictionFromEntry refuses an entry that says so. In
    // that case an error takes the place of the serialized data and is handed to upsert instead.
    const auto metadata = restriction == ULRLocalReportingRestriction::Unknown
                              ? ULRKeychainError(ULRErrorKeychainValue, "ULR device restriction had unknown local restriction.")
                              : deviceRestrictionItems.serialize(
                                    {{"libraryLevel", libraryLevel_},
                                     {"lastUpdateDate", Date::now()},
                                     {"localReportingRestriction", int64_t(restriction)},
                                     {"wexdalDeviceRestriction", ULRWexdalDeviceRestrictionForLocalReportingRestriction(restriction)}});
    return deviceRestrictionItems.upsert(*query, metadata, [this] { letOthersIn(); });
}

// There are three outcomes: a restriction, an error for an entry that lacks something, and a null
// restriction without an error for a library level that is to be ignored. Callers have to tell the
// last two apart.
static Result<ULRKeychain::Restriction> restrictionFromEntry(const Value& entry, const std::string& scheme,
                                                             const ULRKeychain::Identity& identity) {
    const auto failure = [](const std::string& what) { return deviceRestrictionItems.error(ULRErrorKeychainValue, what); };
    const auto decoded = deviceRestrictionItems.metadataFromKeychainEntry(entry);
    if (!decoded) return decoded.error();
    const Value metadata(*decoded);
    const int64_t level = metadata["libraryLevel"].int64();
    if (level == 0) return failure("missing library level");
    // Tested before the other fields, so that an entry from an ignored level raises no error,
    // however incomplete the rest of it is.
    if (ULREnvironment::environment().deviceRestrictionBlacklistLevels.contains(level)) {
        ULRLog(ULRLogLevel::Trace, "%@ ignoring device restriction from %@ library level %ld.", "ULRKeychain",
               entry[kSecAttrAccount].string(), level);
        return ULRKeychain::Restriction();
    }
    auto* lastUpdateDate = metadata["lastUpdateDate"].getIf<Date>();
    if (!lastUpdateDate) return failure("missing last update date");
    const Value& local = metadata["localReportingRestriction"];
    // A missing value is tested for on its own, so that it can't be taken for a number.
    if (local.isNull() || local.int64() == int64_t(ULRLocalReportingRestriction::Unknown))
        return failure("had invalid local reporting restriction");
    const std::string wexdalDeviceRestriction = metadata["wexdalDeviceRestriction"].string();
    if (wexdalDeviceRestriction.empty()) return failure("had invalid Wexdal device restriction");
    return ULRDeviceRestriction::create({.identity = identity,
                                         .identifyingURLScheme = scheme,
                                         .libraryLevel = level,
                                         .lastUpdateDate = *lastUpdateDate,
                                         .localReportingRestriction = ULRLocalReportingRestriction(local.int64()),
                                         .wexdalDeviceRestriction = wexdalDeviceRestriction});
}

ULRLookThrough<ULRSet<ULRDeviceRestriction>> ULRKeychain::allDeviceRestrictionsForIdentity(const Identity& identity) {
    ULRRequirements require(typeid(ULRKeychain));
    require(identity, "%@ device restrictions can only be retreived with an ULR identity.");
    if (!identity)
        return {.firstError = ULRKeychainError(ULRErrorKeychainQuery, "keychain device restriction query missing ULR identity.")};
    const auto entries = deviceRestrictionItems.all();
    if (!entries) return {.firstError = entries.error()};
    ULRSet<ULRDeviceRestriction> found;
    ULRFirstError failure;
    for (auto& entry : *entries) {
        const auto account = restrictionAccountFrom(entry[kSecAttrAccount].string());
        // Comes before the comparison with the identity, so an unreadable account is noted even
        // though nobody can tell whom it belongs to. The error returned may therefore concern
        // another user's entry.
        failure.remember(account.error());
        if (!account || account->userID != identity->userID() || account->deviceID != identity->deviceID() ||
            isOfMissingApplication(account->scheme))
            continue;
        const auto restriction = restrictionFromEntry(entry, account->scheme, identity);
        failure.remember(restriction.error());
        // An entry that failed or is ignored gives nullptr here. deviceRestrictionForIdentity
        // follows each pointer it finds without a test, so it counts on the set leaving nulls out.
        found.insert(restriction.valueOr(nullptr));
    }
    return {found, failure.error};
}

Result<ULRKeychain::Restriction> ULRKeychain::deviceRestrictionForIdentity(const Identity& identity) {
    const auto all = allDeviceRestrictionsForIdentity(identity);
    // This application's own entry wins over any error met on the way. If it isn't found, the
    // error is returned, because the faulty entry may have been the one looked for; a null
    // restriction without an error says that there is none.
    for (auto& restriction : all.found)
        if (restriction->identifyingURLScheme == identifyingURLScheme_) return restriction;
    return all.firstError ? Result<Restriction>(all.firstError) : Restriction();
}

Result<> ULRKeychain::removeDeviceRestrictionForIdentity(const Identity& identity) {
    const auto query = deviceRestrictionItems.query(accountOfRestriction(identity));
    return query ? deviceRestrictionItems.remove(*query) : query.error();
}

Result<> ULRKeychain::scrubDeviceRestrictionsMissingFromDevice() {
    // A yes picks the entry for removal. An account that can't be read gives an error and not a
    // yes, since its application is unknown and may still be installed.
    return deviceRestrictionItems.removeChosen("scrub ", [&](const Value& entry) -> Result<bool> {
        const auto account = restrictionAccountFrom(entry[kSecAttrAccount].string());
        return account ? Result<bool>(isOfMissingApplication(account->scheme)) : account.error();
    });
}

}  // namespace dulm
