/*
 * Lets applications announce for which identities they report locations, and lets them ask who
 * else does. An application has one interest entry, whose account is its URL scheme and whose
 * metadata lists interest IDs, the account texts of its identities. Registering replaces the whole
 * list, or removes the entry when there are no identities. Asking goes through the entries of all
 * applications and collects the schemes whose list holds the ID in question. Both check first that
 * the application gets into the shared keychain group; the removal methods don't.
 */
#include "location_reporting/rules/identifying_url_scheme.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/shared_keychain/items.h"
#include "location_reporting/shared_keychain/keychain.h"
#include "platform/storage/property_list.h"

namespace dulm {

static Result<std::string> accountOfInterest(const std::string& scheme) {
    if (ulrIsValidAppIdentifyingURLScheme(scheme)) return scheme;
    return ULRKeychainError(ULRErrorKeychainQuery, "reporting interest query invalid identifying URL scheme.");
}

Result<Data> ULRKeychain::reportingInterestMetadataPlistForIdentities(const Identities& identities) {
    Array interestIDs;
    for (auto& identity : identities) {
        // One identity without a usable account fails the whole list, so an interest that names
        // only some of the identities isn't written.
        const auto account = identity ? accountForUserID(identity->userID(), identity->device) : accountForUser("");
        if (!account) return account.error();
        interestIDs.push_back(*account);
    }
    return interestItems.serialize({{"libraryLevel", libraryLevel_}, {"interestIDs", interestIDs}, {"lastModifiedDate", Date::now()}});
}

/// But for its date, for which nobody asks: a full disk would refuse it, and there is nothing new to say.
static bool saysTheSame(const Result<Value>& entry, const Result<Data>& metadata) {
    const auto stands = entry ? interestItems.metadataFromKeychainEntry(*entry) : entry.error();
    const auto wanted = metadata ? valueFromPropertyList(*metadata) : metadata.error();
    // If either side can't be read, the two count as different, and registering goes on to the
    // write.
    if (!stands || !wanted) return false;
    const Value standing(*stands);
    // The library level is compared as well, so the entry is written anew after a change of level
    // even when the identities are the same.
    return standing["libraryLevel"] == (*wanted)["libraryLevel"] && standing["interestIDs"] == (*wanted)["interestIDs"];
}

Result<> ULRKeychain::registerReportingInterestForIdentities(const Identities& identities) {
    // Comes ahead of the empty case, so without access to the group not even a removal is tried.
    if (const auto may = appMeetsKeychainConstraints(); !may) return may;
    if (identities.empty()) return removeReportingInterest();
    const auto query = interestItems.query(accountOfInterest(identifyingURLScheme_));
    const auto metadata = reportingInterestMetadataPlistForIdentities(identities);
    if (query && saysTheSame(interestItems.read(*query), metadata)) return {};
    const auto written = query ? interestItems.upsert(*query, metadata, [this] { letOthersIn(); }) : Result<>(query.error());
    // An interest that isn't up to date is worse than none: others would leave accounts to us that we don't report.
    if (!written && written.error().code() != ULRErrorKeychainLoopSafety) (void)removeReportingInterest();
    // The caller gets the error of the write, whatever became of the removal.
    return written;
}

Result<> ULRKeychain::removeReportingInterestForIdentifyingURLScheme(const std::string& scheme) {
    ULRRequirements require(typeid(ULRKeychain));
    require(ulrIsValidAppIdentifyingURLScheme(scheme), "%@ reporting interests can only be removed with a valid identifying URL scheme.");
    const auto query = interestItems.query(accountOfInterest(scheme));
    return query ? interestItems.remove(*query) : query.error();
}

ULRLookThrough<std::set<std::string>> ULRKeychain::identifyingURLSchemesInterestedInReportingIdentity(const Identity& identity) {
    ULRRequirements require(typeid(ULRKeychain));
    require(identity, "%@ reporting interest URL schemes can only be retreived with an ULR identity.");
    if (const auto may = appMeetsKeychainConstraints(); !may) return {.firstError = may.error()};
    // This has to be the same text that reportingInterestMetadataPlistForIdentities stores, or no
    // list would match. If it can't be built, its error takes the place of the entries and the
    // method returns before the ID is used.
    const auto interestID = identity ? accountForUserID(identity->userID(), identity->device) : accountForUser("");
    const auto entries = interestID ? interestItems.all() : interestID.error();
    if (!entries) return {.firstError = entries.error()};

    std::set<std::string> interested;
    ULRFirstError failure;
    for (auto& entry : *entries) {
        const std::string scheme = entry[kSecAttrAccount].string();
        const auto decoded = interestItems.metadataFromKeychainEntry(entry);
        if (!decoded) {
            failure.remember(decoded.error());
            continue;
        }
        const Value metadata(*decoded);
        const int64_t level = metadata["libraryLevel"].int64();
        // The order of these tests decides what is reported. A missing level or a bad scheme is
        // remembered as an error, while an ignored level or a missing application is merely
        // logged. As the level comes first, a bad scheme from an ignored level raises no error.
        if (level == 0) {
            failure.remember(interestItems.error(ULRErrorKeychainValue, "missing library level"));
        } else if (ULREnvironment::environment().reportingInterestBlacklistLevels.contains(level)) {
            ULRLog(ULRLogLevel::Trace, "%@ ignoring reporting interest from %@ library level %ld.", "ULRKeychain", scheme, level);
        } else if (!ulrIsValidAppIdentifyingURLScheme(scheme)) {
            failure.remember(interestItems.error(ULRErrorKeychainValue, "bad identifying URL scheme"));
        } else if (isOfMissingApplication(scheme)) {
            ULRLog(ULRLogLevel::Trace, "%@ ignoring interest from missing identifying ULR scheme \"%@\".", "ULRKeychain", scheme);
        } else if (auto* interestIDs = metadata["interestIDs"].getIf<Array>()) {
            // One occurrence is enough, and repeated ones change nothing. An entry without an
            // array of IDs is passed over without an error.
            if (std::count(interestIDs->begin(), interestIDs->end(), Value(*interestID))) interested.insert(scheme);
        }
    }
    // The schemes found stand even if some entry failed. An empty set together with an error is
    // therefore no firm "nobody".
    return {interested, failure.error};
}

Result<> ULRKeychain::scrubReportingInterestsMissingFromDevice() {
    return interestItems.removeChosen("scrub ", [&](const Value& entry) -> Result<bool> {
        // The metadata isn't used any further: an entry that can't be decoded gives an error here
        // and not a yes.
        const auto metadata = interestItems.metadataFromKeychainEntry(entry);
        if (!metadata) return metadata.error();
        const std::string scheme = entry[kSecAttrAccount].string();
        // An empty scheme names no application that could be missing, so such an entry is kept.
        if (scheme.empty() || !isOfMissingApplication(scheme)) return false;
        const auto account = accountOfInterest(scheme);
        // Even when its application counts as missing, an entry with an invalid scheme gives an
        // error and isn't picked for removal.
        if (!account) return interestItems.error(ULRErrorKeychainQuery, "scrub delete query failure", account.error());
        return true;
    });
}

}  // namespace dulm
