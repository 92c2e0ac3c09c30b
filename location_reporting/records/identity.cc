/*
 * Turns what was read from the keychain into an unchanging account record and derives its
 * restrictions. `create` validates the fields, the constructor works out the legal country from
 * the server settings, and `localRestriction` judges that country while `serverRestriction` asks
 * the settings directly. `isRestricted` joins the two, but only once there are settings.
 */
#include "location_reporting/records/identity.h"

#include "location_reporting/rules/identifying_url_scheme.h"
#include "location_reporting/runtime/logger.h"

namespace dulm {

static constexpr int64_t levelThatNamesItsScheme = 6;

std::shared_ptr<ULRIdentity> ULRIdentity::create(Fields fields) {
    const auto& scheme = fields.lastModifiedIdentifyingURLScheme;
    const bool hasValidScheme = scheme && ulrIsValidAppIdentifyingURLScheme(*scheme);
    ULRRequirements require(typeid(ULRIdentity));
    require(fields.ssoIdentity, "%@ requires SSO identity.");
    // A failed requirement doesn't end the checks, so the null test has to be repeated here before
    // the user ID is read.
    require(fields.ssoIdentity && !fields.ssoIdentity->userID().empty(), "%@ requires SSO user ID.");
    require(fields.device, "%@ requires ULR device.");
    require(fields.lastModifiedDate, "%@ requires last modified date.");
    require(fields.lastModifiedLibraryLevel > 0, "%@ requires valid last modified library level.");
    // A second collector, whose result is never asked for: a missing scheme from level 6 on is
    // logged but doesn't by itself prevent the identity.
    ULRRequirements expect(typeid(ULRIdentity));
    expect(hasValidScheme || fields.lastModifiedLibraryLevel < levelThatNamesItsScheme,
           "%@ requires valid last modified identifying URL scheme for this record version.");
    require(!fields.keychainMetadata.empty(), "%@ requires Keychain metadata.");
    require(!fields.keychainEntry.empty(), "%@ requires Keychain entry.");
    // No scheme is acceptable at any level, a present but invalid one at none. `scheme` refers
    // into `fields`, so it must not be read after the move.
    return require.met() && (hasValidScheme || !scheme) ? make<ULRIdentity>(std::move(fields)) : nullptr;
}

// Null only without settings. An invalid code such as "uk" gives the unknown country instead, so
// `localRestriction` can use the country whenever there are settings.
static std::shared_ptr<ULRCountry> legalCountryOf(const std::shared_ptr<ULRWexdalSettings>& settings) {
    if (!settings) return nullptr;
    const std::string code = settings->legalCountryCode();
    return ULRCountry::isValidISO3166Dash1Alpha2CountryCode(code) ? ULRCountry::create(code) : ULRCountry::unknownCountry();
}

// `legalCountry` is computed from the member `serverSettings`, because the field has been moved
// from by then. This works since the header declares `serverSettings` first; members are
// initialised in the order of declaration.
ULRIdentity::ULRIdentity(Fields fields)
    : ssoIdentity(std::move(fields.ssoIdentity)),
      device(std::move(fields.device)),
      serverSettings(std::move(fields.serverSettings)),
      legalCountry(legalCountryOf(serverSettings)),
      lastModifiedDate(*fields.lastModifiedDate),
      lastModifiedLibraryLevel(fields.lastModifiedLibraryLevel),
      lastModifiedIdentifyingURLScheme(std::move(fields.lastModifiedIdentifyingURLScheme)),
      keychainMetadata(std::move(fields.keychainMetadata)),
      keychainEntry(std::move(fields.keychainEntry)) {}

// User "42" on device -7 gives "42--7": the second dash is the sign of the number.
std::string ULRIdentity::cacheIdentifier() const { return format("%@-%d", userID(), deviceID()); }

bool ULRIdentity::isRestricted() const {
    // Without settings both restrictions are Unknown, which differs from None. The first condition
    // keeps such an identity from counting as restricted.
    return restrictionsAvailable() &&
           (serverRestriction() != ULRServerReportingRestriction::None || localRestriction() != ULRLocalReportingRestriction::None);
}

ULRServerReportingRestriction ULRIdentity::serverRestriction() const {
    return serverSettings ? serverSettings->serverReportingRestriction() : ULRServerReportingRestriction::Unknown;
}

ULRLocalReportingRestriction ULRIdentity::localRestriction() const {
    return serverSettings ? ULRLocalReportingRestrictionForCountryRestriction(legalCountry->restriction())
                          : ULRLocalReportingRestriction::Unknown;
}

bool ULRIdentity::isEqual(const NSObject& other) const {
    if (this == &other) return true;
    auto* that = dynamic_cast<const ULRIdentity*>(&other);
    // The SSO identity counts only by its user ID, so another email address makes no difference.
    // The legal country is left out because it follows from the settings.
    return that && userID() == that->userID() && equal(device, that->device) && equal(serverSettings, that->serverSettings) &&
           lastModifiedDate == that->lastModifiedDate && lastModifiedLibraryLevel == that->lastModifiedLibraryLevel &&
           lastModifiedIdentifyingURLScheme == that->lastModifiedIdentifyingURLScheme && keychainMetadata == that->keychainMetadata;
}

size_t ULRIdentity::hash() const {
    // Takes in just what `isEqual` compares. Adding the keychain entry here would give equal
    // identities different hashes.
    return ULRHashOf(userID(), device, serverSettings, lastModifiedDate, lastModifiedIdentifyingURLScheme, keychainMetadata) +
           size_t(lastModifiedLibraryLevel);
}

std::string ULRIdentity::description() const {
    return format(
        "<%@:%p\n\tuserID=%@\n\tuserEmail=%@\n\tdevice=%@\n\tserverSettings=%@\n\tlegalCountry=%@\n\trestricted=%@"
        "\n\tserverRestriction=%ld (%@)\n\tlocalRestriction=%ld (%@)\n\tcacheIdentifier=%@\n\tlastModifiedDate=%@"
        "\n\tlastModifiedLibraryLevel=%ld\n\tlastModifiedIdentifyingURLScheme=%@\n\tkeychainMetadata=%@\n\tkeychainEntry=%@\n>",
        isa(), this, userID(), userEmail(), ulrEntabbedDescription(device), ulrEntabbedDescription(serverSettings),
        ulrEntabbedDescription(legalCountry), ulrYesOrNo(isRestricted()), serverRestriction(),
        ULRServerReportingRestrictionString(serverRestriction()), localRestriction(),
        ULRLocalReportingRestrictionString(localRestriction()), cacheIdentifier(), ulrDescription(lastModifiedDate),
        lastModifiedLibraryLevel, lastModifiedIdentifyingURLScheme, ulrEntabbedKeychainMetadataDescription(keychainMetadata),
        ulrEntabbedKeychainEntryDescription(keychainEntry));
}

}  // namespace dulm
