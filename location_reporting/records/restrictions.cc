/*
 * Translates restrictions between their forms: server and local ones into readable texts, a
 * country's restriction into a local one, and a local one into the word that the server is told.
 * The functions keep no state. Values without an entry of their own end in a fallback, so a number
 * from a newer version is still handled.
 */
#include "location_reporting/records/restrictions.h"

#include "location_reporting/records/record.h"

namespace dulm {

using Server = ULRServerReportingRestriction;
// Unknown has no row, here or in the local table. It gets its text from the fallback "unknown", as
// does a number outside the enum.
constexpr std::pair<Server, const char*> serverRestrictionTexts[] = {
    {Server::None, "no restriction"},
    {Server::Unrecognized, "unrecognized"},
    {Server::AgeUnder13, "age under 13"},
    {Server::AgeUnknown, "age unknown"},
    {Server::MolbixPolicy, "molbix policy"},
    {Server::LegalCountry, "legal country"},
    {Server::AccountDeleted, "account deleted"},
    {Server::AccountPurged, "account purged"},
    {Server::AccountDisabled, "account disabled"},
};

using Local = ULRLocalReportingRestriction;
constexpr std::pair<Local, const char*> localRestrictionTexts[] = {
    {Local::None, "no restriction"},
    {Local::UnknownCountry, "unknown country"},
    {Local::BlacklistedCountry, "blacklisted country"},
    {Local::UnwhitelistedCountry, "unwhitelisted country"},
    {Local::LocalizationUnavailable, "localization unavailable"},
};

std::string ULRServerReportingRestrictionString(Server restriction) {
    return ULRTextFor(serverRestrictionTexts, restriction).value_or("unknown");
}

std::string ULRLocalReportingRestrictionString(Local restriction) {
    return ULRTextFor(localRestrictionTexts, restriction).value_or("unknown");
}

// The two enums number their reasons differently, so a cast won't do: Blacklisted is 1 but
// BlacklistedCountry is 17, and UnknownCountry, -1, would turn into Local::Unknown instead of 16.
// A number with no case here becomes None.
Local ULRLocalReportingRestrictionForCountryRestriction(ULRCountryRestriction restriction) {
    switch (restriction) {
        case ULRCountryRestriction::UnknownCountry:
            return Local::UnknownCountry;
        case ULRCountryRestriction::Blacklisted:
            return Local::BlacklistedCountry;
        case ULRCountryRestriction::NotWhitelisted:
            return Local::UnwhitelistedCountry;
        case ULRCountryRestriction::NoLocalization:
            return Local::LocalizationUnavailable;
        case ULRCountryRestriction::None:
            break;
    }
    return Local::None;
}

// Several reasons share a word: 16, 17 and 18 all give "unsupportedCountry". Unknown gives
// "noRestriction", so the server can't tell a phone that has no country yet from an unrestricted
// one.
std::string ULRWexdalDeviceRestrictionForLocalReportingRestriction(Local restriction) {
    switch (restriction) {
        case Local::UnknownCountry:
        case Local::BlacklistedCountry:
        case Local::UnwhitelistedCountry:
            return "unsupportedCountry";
        case Local::LocalizationUnavailable:
            return "unsupportedLanguage";
        case Local::Unknown:
        case Local::None:
            break;
    }
    return "noRestriction";
}

}  // namespace dulm
