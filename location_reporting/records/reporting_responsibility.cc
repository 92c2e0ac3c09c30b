/*
 * Builds and compares the record of the application that is responsible for an account's
 * reporting. The create method checks a filled Fields and moves it into constant members, or
 * returns null when anything is missing or invalid. A change of responsibility or activity
 * therefore takes a new record.
 */
#include "location_reporting/records/reporting_responsibility.h"

#include "location_reporting/rules/identifying_url_scheme.h"
#include "location_reporting/runtime/logger.h"

namespace dulm {

std::shared_ptr<ULRReportingResponsibility> ULRReportingResponsibility::create(Fields fields) {
    ULRRequirements require(typeid(ULRReportingResponsibility));
    require(fields.identity, "%@ requires an identity.");
    require(ulrIsValidAppIdentifyingURLScheme(fields.identifyingURLScheme),
            "%@ requires responsible application's identifying URL scheme.");
    // The date is optional in Fields just so that a missing one can be noticed here. In the
    // finished record it is a plain Date.
    require(fields.lastActivity, "%@ requires last activity date.");
    require(fields.libraryLevel > 0, "%@ requires valid library level.");
    require(!fields.keychainMetadata.empty(), "%@ requires Keychain metadata.");
    require(!fields.keychainEntry.empty(), "%@ requires Keychain entry.");
    return require.met() ? make<ULRReportingResponsibility>(std::move(fields)) : nullptr;
}

// Dereferences lastActivity without a test, so it relies on create having checked it. The
// constructor is private to keep other callers from skipping that check.
ULRReportingResponsibility::ULRReportingResponsibility(Fields fields)
    : identity(std::move(fields.identity)),
      identifyingURLScheme(std::move(fields.identifyingURLScheme)),
      lastActivity(*fields.lastActivity),
      libraryLevel(fields.libraryLevel),
      keychainMetadata(std::move(fields.keychainMetadata)),
      keychainEntry(std::move(fields.keychainEntry)) {}

// The date of the last activity counts, so a record renewed by the same application with a later
// date is not equal to the earlier one.
bool ULRReportingResponsibility::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRReportingResponsibility*>(&other);
    return that && equal(identity, that->identity) && identifyingURLScheme == that->identifyingURLScheme &&
           lastActivity == that->lastActivity && libraryLevel == that->libraryLevel && keychainMetadata == that->keychainMetadata;
}

// Covers the same fields as isEqual. A field that is dropped from the comparison must be dropped
// here too, or equal records could get different hashes.
size_t ULRReportingResponsibility::hash() const {
    return ULRHashOf(identity, identifyingURLScheme, lastActivity, keychainMetadata) + size_t(libraryLevel);
}

std::string ULRReportingResponsibility::description() const {
    return format(
        "<%@:%p\n\tidentity=%@\n\tidentifyingURLScheme=%@\n\tlastActivity=%@\n\tlibraryLevel=%ld\n\tkeychainMetadata=%@"
        "\n\tkeychainEntry=%@\n>",
        isa(), this, ulrEntabbedDescription(identity), identifyingURLScheme, ulrDescription(lastActivity), libraryLevel,
        ulrEntabbedKeychainMetadataDescription(keychainMetadata), ulrEntabbedKeychainEntryDescription(keychainEntry));
}

}  // namespace dulm
