#pragma once
#include <cstdint>
#include <string>

namespace dulm {

// Why an account's locations may not be reported. Stored and sent by number, so newer versions may bring others.

/// What the server says of the account.
enum class ULRServerReportingRestriction : int64_t {
    Unknown = -1,  // it hasn't been asked
    None = 0,
    Unrecognized = 1,  // restricted, for a reason that we don't know
    AgeUnder13 = 16,
    AgeUnknown = 17,
    MolbixPolicy = 18,
    LegalCountry = 19,
    AccountDeleted = 128,
    AccountPurged = 129,
    AccountDisabled = 130,
};

/// What follows from a country alone.
enum class ULRCountryRestriction : int64_t {
    UnknownCountry = -1,
    None = 0,
    Blacklisted = 1,
    NotWhitelisted = 2,
    NoLocalization = 3,  // the library has its texts in none of the country's languages
};

/// What this phone concludes from the account's legal country.
enum class ULRLocalReportingRestriction : int64_t {
    Unknown = -1,  // the server hasn't told the country
    None = 0,
    UnknownCountry = 16,
    BlacklistedCountry = 17,
    UnwhitelistedCountry = 18,
    LocalizationUnavailable = 19,
};

std::string ULRServerReportingRestrictionString(ULRServerReportingRestriction restriction);
std::string ULRLocalReportingRestrictionString(ULRLocalReportingRestriction restriction);
ULRLocalReportingRestriction ULRLocalReportingRestrictionForCountryRestriction(ULRCountryRestriction restriction);
/// What the server is told of it: "unsupportedCountry", "unsupportedLanguage" or "noRestriction".
std::string ULRWexdalDeviceRestrictionForLocalReportingRestriction(ULRLocalReportingRestriction restriction);

}  // namespace dulm
