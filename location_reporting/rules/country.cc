/*
 * Makes countries from codes or from the phone's card, and tells what stands against reporting
 * there. The factories put codes in lower case, so that countries can be compared and looked up as
 * plain strings. Codes of the card are first translated to ISO ones and then go through create().
 * restriction() asks the static rules in turn, the last of which needs the texts that
 * ULREnvironment found.
 */
#include "location_reporting/rules/country.h"

#include "location_reporting/rules/carrier_info.h"
#include "location_reporting/rules/environment.h"
#include "location_reporting/runtime/logger.h"
#include "platform/base/text.h"

namespace dulm {

// Not among the ISO codes, so create() refuses it and unknownCountry() has to use
// createUnvalidated().
static constexpr const char* unknownCountryCode = "zz";

std::shared_ptr<ULRCountry> ULRCountry::unknownCountry() { return createUnvalidated(unknownCountryCode); }

std::shared_ptr<ULRCountry> ULRCountry::createUnvalidated(const std::string& countryCode) {
    ULRRequirements require(typeid(ULRCountry));
    require(!countryCode.empty(), "%@ requires a country code.");
    return require.met() ? make<ULRCountry>(lowercaseAscii(countryCode)) : nullptr;
}

std::shared_ptr<ULRCountry> ULRCountry::create(const std::string& countryCode) {
    ULRRequirements require(typeid(ULRCountry));
    require(isValidISO3166Dash1Alpha2CountryCode(countryCode), "%@ invalid country code \"%@\".", countryCode);
    const auto country = createUnvalidated(countryCode);
    return require.met() ? country : nullptr;
}

static std::shared_ptr<ULRCountry> countryOfCard(const std::optional<std::string>& code) {
    return code ? ULRCountry::create(*code) : nullptr;
}
std::shared_ptr<ULRCountry> ULRCountry::simCountry() {
    return countryOfCard(ISO3166Dash1Alpha2FromCarrierCountryCode(ULRCarrierInfo::isoCountryCode()));
}
std::shared_ptr<ULRCountry> ULRCountry::mccCountry() {
    return countryOfCard(ISO3166Dash1Alpha2CountryCodeFromMobileCountryCode(ULRCarrierInfo::mobileCountryCode()));
}

bool ULRCountry::isUnknownCountry() const { return countryCode == unknownCountryCode; }

// The order counts: "zz" and blacklisted codes aren't whitelisted either and would otherwise come
// out as NotWhitelisted. So "cn" gives Blacklisted, "af" NotWhitelisted, and "tr", which is listed
// without a language, NoLocalization.
ULRCountryRestriction ULRCountry::restriction() const {
    if (isUnknownCountry()) return ULRCountryRestriction::UnknownCountry;
    if (isBlacklistedCountryCode(countryCode)) return ULRCountryRestriction::Blacklisted;
    if (!isWhitelistedCountryCode(countryCode)) return ULRCountryRestriction::NotWhitelisted;
    if (!isLocalizationAvailableForWhitelistedCountryCode(countryCode)) return ULRCountryRestriction::NoLocalization;
    return ULRCountryRestriction::None;
}

bool ULRCountry::isBlacklistedCountryCode(const std::string& code) { return blacklistCountryCodes().contains(lowercaseAscii(code)); }

bool ULRCountry::isWhitelistedCountryCode(const std::string& code) {
    return !isBlacklistedCountryCode(code) && whitelistCountryLanguageMapping().contains(lowercaseAscii(code));
}

bool ULRCountry::isLocalizationAvailableForWhitelistedCountryCode(const std::string& code) {
    if (!isWhitelistedCountryCode(code)) return false;
    // at() throws for a code that isn't listed; the check above rules that out.
    const Languages& spoken = whitelistCountryLanguageMapping().at(lowercaseAscii(code));
    const Languages& written = ULREnvironment::environment().textLocalizations;
    // One common language is enough: "ch" passes with "it" alone. An empty list of languages can't
    // pass.
    return std::any_of(spoken.begin(), spoken.end(), [&](auto& language) { return written.contains(language); });
}

bool ULRCountry::isEqual(const NSObject& other) const {
    auto* that = dynamic_cast<const ULRCountry*>(&other);
    return that && countryCode == that->countryCode;
}

// Taken from the same string that isEqual compares, so equal countries have equal hashes.
size_t ULRCountry::hash() const { return Value(countryCode).hash(); }

std::string ULRCountry::description() const { return format("<%@:%p countryCode=%@>", isa(), this, countryCode); }

}  // namespace dulm
