/*
 * Gives each SSO user a device number and an identity record in the keychain, both of which other
 * applications may use and change too. The device entry comes first, keyed by the user, because
 * its number is part of the identity entry's key. An identity that has been read carries its raw
 * entry and metadata along; updateIdentity and removeIdentity hand the entry back, so that a
 * change made by others in the meantime is reported and not overwritten. Scrubbing deletes the
 * identities of users whom the SSO service doesn't count as valid.
 */
#include "location_reporting/runtime/logger.h"
#include "location_reporting/shared_keychain/items.h"
#include "location_reporting/shared_keychain/keychain.h"

namespace dulm {

static constexpr const char* settingsKey = "wexdalSettings";
// 1 << 20 is 1048576 bytes. An archive of just that size passes and one byte more is refused, both
// in reading and in writing, so this code doesn't store settings that it would then refuse to
// read.
static constexpr size_t largestSettings = 1 << 20;  // others write them, too

// No SSO identity gives an empty user ID, so a missing user and an empty one take the same way
// through the account and the query built from it.
static std::string userIDOf(const SSOIdentity::Ref& ssoIdentity) { return ssoIdentity ? ssoIdentity->userID() : ""; }

// Devices

Result<ULRKeychain::Device> ULRKeychain::deviceForSSOIdentity(const SSOIdentity::Ref& ssoIdentity) {
    ULRRequirements require(typeid(ULRKeychain));
    require(ssoIdentity, "%@ ULR device can only be retreived with an SSO identity.");
    const auto query = deviceItems.query(accountForUser(userIDOf(ssoIdentity)));
    if (!query) return query.error();
    // The metadata is handed over as a function, so a new device number is made only when
    // getOrCreate asks for one. An entry just created is read through deviceFromEntry like an old
    // one and has to pass the same checks.
    const auto entry = deviceItems.getOrCreate(*query, [this] {
        return deviceItems.serialize(
            {{"libraryLevel", libraryLevel_}, {"lastModifiedDate", Date::now()}, {"deviceID", ULRDevice::newDevice()->deviceID}});
    });
    return entry ? deviceFromEntry(*entry) : entry.error();
}

Result<ULRKeychain::Device> ULRKeychain::deviceFromEntry(const Value& entry) {
    const auto decoded = deviceItems.metadataFromKeychainEntry(entry);
    if (!decoded) return decoded.error();
    const Value metadata(*decoded);
    const auto device = ULRDevice::create(int32_t(metadata["deviceID"].int64()));
    // A null device must not get out as a success, because identityForSSOIdentity and others pass
    // it on without looking at the pointer.
    if (!device || metadata["libraryLevel"].int64() <= 0) return ULRKeychainError(ULRErrorKeychainValue, "bad ULR device metadata.");
    return device;
}

// Identities

Result<ULRKeychain::Identity> ULRKeychain::identityForSSOIdentity(const SSOIdentity::Ref& ssoIdentity) {
    ULRRequirements require(typeid(ULRKeychain));
    require(ssoIdentity, "%@ ULR identity can only be retreived with an SSO identity.");
    const auto device = deviceForSSOIdentity(ssoIdentity);
    if (!device) return device.error();
    const auto query = identityItems.query(accountForUserID(userIDOf(ssoIdentity), *device));
    if (!query) return query.error();
    // A new record starts from empty metadata and without settings, so it holds just the library
    // level, the URL scheme and the date.
    const auto entry = identityItems.getOrCreate(
        *query, [this] { return identityMetadataPlistForServerSettings(nullptr, {}); }, [this] { letOthersIn(); });
    return entry ? identityFromEntry(*entry, ssoIdentity, *device) : entry.error();
}

// Looks only, and creates neither a device nor an identity, unlike identityForSSOIdentity. A null
// identity without an error means that one of the two entries isn't there yet; an error means that
// this couldn't be told.
Result<ULRKeychain::Identity> ULRKeychain::existingIdentityForSSOIdentity(const SSOIdentity::Ref& ssoIdentity) {
    const auto deviceQuery = deviceItems.query(accountForUser(userIDOf(ssoIdentity)));
    const auto deviceEntry = deviceQuery ? deviceItems.read(*deviceQuery) : deviceQuery.error();
    if (!deviceEntry) return deviceEntry.error();
    if (deviceEntry->isNull()) return Identity();
    const auto device = deviceFromEntry(*deviceEntry);
    if (!device) return device.error();
    const auto query = identityItems.query(accountForUserID(userIDOf(ssoIdentity), *device));
    // A query that failed becomes the error of the entry, so the one test below covers both steps.
    const auto entry = query ? identityItems.read(*query) : query.error();
    if (!entry) return entry.error();
    return entry->isNull() ? Identity() : identityFromEntry(*entry, ssoIdentity, *device);
}

/// Others have written the archive: nothing but settings comes out of it.
static Result<std::shared_ptr<ULRWexdalSettings>> settingsFromArchive(const Value& archive) {
    auto* bytes = archive.getIf<Data>();
    // No archive, a value that isn't data, and empty data all mean "no settings", which is a
    // success with a null pointer.
    if (!bytes || bytes->size() == 0) return std::shared_ptr<ULRWexdalSettings>();
    const auto failure = [](const char* why, const NSError& cause = {}) {
        return ULRKeychainError(ULRErrorKeychainValue, "failed to deserialize ULR identity server settings.",
                                ULRKeychainError(ULRErrorKeychainValue, why, cause));
    };
    // The size is tested before the unarchiver gets the bytes, so an oversized archive costs no
    // decoding.
    if (bytes->size() > largestSettings) return failure("exception while deserializing ULR identity server settings.");
    NSKeyedUnarchiver unarchiver(*bytes, {{"ULRWexdalSettings", ULRWexdalSettings::decode}});
    if (unarchiver.error()) return failure("exception while deserializing ULR identity server settings.", unarchiver.error());
    const auto settings = unarchiver.decodeObject<ULRWexdalSettings>(NSKeyedArchiver::rootKey);
    // The unarchiver is asked for its error a second time, because an archive that opened well can
    // still fail while its object is decoded.
    if (!settings || unarchiver.error()) return failure("unexpected type for ULR identity server settings.", unarchiver.error());
    return settings;
}

Result<ULRKeychain::Identity> ULRKeychain::identityFromEntry(const Value& entry, const SSOIdentity::Ref& ssoIdentity,
                                                             const Device& device) {
    const auto decoded = identityItems.metadataFromKeychainEntry(entry);
    if (!decoded) return decoded.error();
    const Value metadata(*decoded);
    auto* lastModifiedDate = metadata["lastModifiedDate"].getIf<Date>();
    if (!lastModifiedDate || metadata["libraryLevel"].int64() <= 0)
        return ULRKeychainError(ULRErrorKeychainValue, "bad ULR identity metadata.");
    const auto settings = settingsFromArchive(metadata[settingsKey]);
    if (!settings) return settings.error();
    // Unlike the date and the library level, the scheme may be missing; the identity then simply
    // doesn't say who changed it last.
    const Value& scheme = metadata["urlScheme"];
    return ULRIdentity::create({.ssoIdentity = ssoIdentity,
                                .device = device,
                                .serverSettings = *settings,
                                .lastModifiedDate = *lastModifiedDate,
                                .lastModifiedLibraryLevel = metadata["libraryLevel"].int64(),
                                .lastModifiedIdentifyingURLScheme = scheme.isNull() ? std::nullopt : std::optional(scheme.string()),
                                .keychainMetadata = *decoded,
                                .keychainEntry = *entry.getIf<Dictionary>()});
}

/// What others have added to the record stays in it.
Result<Data> ULRKeychain::identityMetadataPlistForServerSettings(const std::shared_ptr<ULRWexdalSettings>& serverSettings,
                                                                 Dictionary metadata) {
    // These three tell who wrote the record last. Metadata taken from an existing record has the
    // keys already, so their values must be replaced and not merely added.
    metadata.insert_or_assign("libraryLevel", libraryLevel_);
    metadata.insert_or_assign("urlScheme", identifyingURLScheme_);
    metadata.insert_or_assign("lastModifiedDate", Date::now());
    // The old settings have to go first: emplace below would leave an existing value in place, and
    // without serverSettings the record is meant to end up with none.
    metadata.erase(settingsKey);
    if (serverSettings) {
        const auto archive = NSKeyedArchiver::archivedData(serverSettings);
        if (!archive || archive->size() > largestSettings)
            return ULRKeychainError(ULRErrorKeychainValue, "ULR identity server settings would not serialize.", archive.error());
        metadata.emplace(settingsKey, *archive);
    }
    return identityItems.serialize(metadata);
}

Result<> ULRKeychain::updateIdentity(const Identity& identity, const std::shared_ptr<ULRWexdalSettings>& serverSettings) {
    ULRRequirements require(typeid(ULRKeychain));
    require(identity, "%@ identity update requires an existing identity.");
    // The device is looked up anew, and made if it is gone, whereas removeIdentity takes the one
    // that the identity holds. For a null identity this lookup has to fail on the empty user ID,
    // because the lines after it follow the identity without a test.
    const auto device = deviceForSSOIdentity(identity ? identity->ssoIdentity : nullptr);
    if (!device) return device.error();
    const auto query = identityItems.query(accountForUserID(identity->userID(), *device));
    if (!query) return query.error();
    const auto metadata = identityMetadataPlistForServerSettings(serverSettings, identity->keychainMetadata);
    if (!metadata)
        return ULRKeychainError(ULRErrorKeychainSerialization, "failed to serialize metadata while updating ULR identity.",
                                metadata.error());

    const auto status = identityItems.updateAsRead(*query, identity->keychainEntry, *metadata);
    if (!status) return status.error();
    if (*status == errSecSuccess) return {};
    // The update is tied to the entry as it was read, so "not found" can mean deleted or merely
    // changed. A second search by the query alone tells the two apart: if it finds an entry,
    // somebody else has changed it. Other statuses need no second search.
    const OSStatus now = *status == errSecItemNotFound ? SecItemCopyMatching(*query) : *status;
    if (now == errSecItemNotFound)
        return ULRKeychainError(ULRErrorKeychainItemDeleted, "unable to update ULR identity, it has been deleted.");
    if (now == errSecSuccess)
        return ULRKeychainError(ULRErrorKeychainItemChanged, "unable to update ULR identity, it has changed since being read.");
    return ULRKeychainError(ULRErrorKeychainStatus, "unable to update ULR identity.", ULROSStatusError(*status));
}

Result<> ULRKeychain::removeIdentity(const Identity& identity) {
    ULRRequirements require(typeid(ULRKeychain));
    require(identity, "%@ ULR identity removal requires an existing identity.");
    // Without an identity, the account of an empty user stands in, so that the query fails before
    // the identity is followed below.
    const auto query = identityItems.query(identity ? accountForUserID(identity->userID(), identity->device) : accountForUser(""));
    if (!query) return query.error();
    const auto status = identityItems.deleteAsRead(*query, identity->keychainEntry);
    if (!status) return status.error();
    if (*status == errSecSuccess) return {};
    const OSStatus now = *status == errSecItemNotFound ? SecItemCopyMatching(*query) : *status;
    // Somebody else has removed it already, which is what was asked for. updateIdentity treats the
    // same finding as an error.
    if (now == errSecItemNotFound) return {};
    if (now == errSecSuccess)
        return ULRKeychainError(ULRErrorKeychainItemChanged, "unable to remove ULR identity, it has changed since being read.");
    return identityItems.statusError("remove error", *status);
}

/// The device's number comes last; a user ID may hold colons.
static Result<std::string> userIDFromAccount(const std::string& account) {
    // In "a:b:42" the last colon is at index 3, which gives the user ID "a:b". A search from the
    // front would cut it down to "a".
    const size_t colon = account.rfind(':');
    if (colon == std::string::npos) return ULRKeychainError(ULRErrorKeychainAccount, "too few account components.");
    return account.substr(0, colon);
}

Result<> ULRKeychain::scrubIdentitiesMissingFromSSOService(const std::shared_ptr<SSOService>& ssoService) {
    ULRRequirements require(typeid(ULRKeychain));
    require(ssoService, "%@ requires an SSOService for scrubbing.");
    // Without the service no user can be checked, so the scrub ends before it looks at an entry.
    if (!ssoService) return ULRKeychainError(ULRErrorKeychainIdentityScrub, "requires an SSOService for scrubbing.");
    const auto entries = identityItems.all("scrub ");
    if (!entries) return entries.error();
    NSError lastError;
    for (auto& entry : *entries) {
        const std::string account = entry[kSecAttrAccount].string();
        const auto userID = userIDFromAccount(account);
        if (!userID) {
            // An entry whose user can't be read is left in place and reported. The loop goes on
            // after a failure, and a later error replaces an earlier one, so the caller learns of
            // the last.
            lastError = identityItems.error(ULRErrorKeychainIdentityScrub, "scrub entry account error", userID.error());
            continue;
        }
        if (ssoService->isValidUserID(*userID)) continue;
        // The query is made from the account alone, so the entry goes even if it was changed after
        // it was listed. The user's device entry is left alone here.
        const auto query = identityItems.query(account);
        // A query that couldn't be built is given a failing status, so it is reported like a
        // failed deletion. An entry that is gone by now is no failure.
        const OSStatus status = query ? SecItemDelete(*query) : errSecParam;
        if (status != errSecSuccess && status != errSecItemNotFound) lastError = identityItems.statusError("scrub delete error", status);
    }
    return lastError;
}

}  // namespace dulm
