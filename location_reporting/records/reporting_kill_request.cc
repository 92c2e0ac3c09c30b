/*
 * Builds and compares the record of a wish to stop an account's reporting. The values are gathered
 * in a Fields, create checks them, and only a complete set is moved into the constant members, so
 * a holder needn't check them again. Equality and hash rest on the identity, the library level and
 * the keychain metadata.
 */
#include "location_reporting/records/reporting_kill_request.h"

#include "location_reporting/runtime/logger.h"

namespace dulm {

std::shared_ptr<ULRReportingKillRequest> ULRReportingKillRequest::create(Fields fields) {
    ULRRequirements require(typeid(ULRReportingKillRequest));
    require(fields.identity, "%@ requires a ULR identity.");
    // Fields starts with level 0, so a level that the caller forgot to set is refused like a
    // negative one.
    require(fields.libraryLevel > 0, "%@ requires valid library level.");
    require(!fields.keychainMetadata.empty(), "%@ requires Keychain metadata.");
    require(!fields.keychainEntry.empty(), "%@ requires Keychain entry.");
    // The verdict is asked for only after all four rules, so the first failure doesn't hide the
    // others.
    return require.met() ? make<ULRReportingKillRequest>(std::move(fields)) : nullptr;
}

ULRReportingKillRequest::ULRReportingKillRequest(Fields fields)
    : identity(std::move(fields.identity)),
      libraryLevel(fields.libraryLevel),
      keychainMetadata(std::move(fields.keychainMetadata)),
      keychainEntry(std::move(fields.keychainEntry)) {}

bool ULRReportingKillRequest::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRReportingKillRequest*>(&other);
    return that && equal(identity, that->identity) && libraryLevel == that->libraryLevel && keychainMetadata == that->keychainMetadata;
}

// The level is added to the hash of the rest. An overflow merely wraps around, as size_t is
// unsigned.
size_t ULRReportingKillRequest::hash() const { return ULRHashOf(identity, keychainMetadata) + size_t(libraryLevel); }

std::string ULRReportingKillRequest::description() const {
    return format("<%@:%p\n\tidentity=%@\n\tlibraryLevel=%ld\n\tkeychainMetadata=%@\n\tkeychainEntry=%@\n>", isa(), this,
                  ulrEntabbedDescription(identity), libraryLevel, ulrEntabbedKeychainMetadataDescription(keychainMetadata),
                  ulrEntabbedKeychainEntryDescription(keychainEntry));
}

}  // namespace dulm
