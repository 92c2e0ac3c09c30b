#pragma once
#include <set>

#include "location_reporting/records/restrictions.h"
#include "platform/base/object.h"

namespace dulm {

/// A country, and whether locations may be reported there. Codes are those of ISO 3166-1, in lower case, with "an" of old. For any thread.
class ULRCountry : public NSObject {
public:
    static std::shared_ptr<ULRCountry> unknownCountry();                                   // "zz"
    static std::shared_ptr<ULRCountry> create(const std::string& countryCode);             // null for a code that no country has
    static std::shared_ptr<ULRCountry> createUnvalidated(const std::string& countryCode);  // null for an empty one
    // Of the card in the phone; null when it doesn't tell.
    static std::shared_ptr<ULRCountry> simCountry();
    static std::shared_ptr<ULRCountry> mccCountry();

    bool isUnknownCountry() const;
    ULRCountryRestriction restriction() const;

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;

    const std::string countryCode;

    // The rules. Upper or lower case is the same to them.

    using Languages = std::set<std::string>;
    static const std::set<std::string>& blacklistCountryCodes();
    /// In which languages the library's texts must exist for a country; any one will do.
    static const std::map<std::string, Languages>& whitelistCountryLanguageMapping();
    static const Languages& whitelistRequiredLocalizationLanguages();
    static bool isBlacklistedCountryCode(const std::string& code);
    static bool isWhitelistedCountryCode(const std::string& code);
    static bool isLocalizationAvailableForWhitelistedCountryCode(const std::string& code);

    // The codes

    static const std::set<std::string>& ISO3166Dash1Alpha2CountryCodes();
    static bool isValidISO3166Dash1Alpha2CountryCode(const std::string& code);
    static std::optional<std::string> ISO3166Dash1Alpha2FromCarrierCountryCode(const std::string& code);  // carriers say "uk"
    static std::optional<std::string> ISO3166Dash1Alpha2CountryCodeFromMobileCountryCode(const std::string& code);

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit ULRCountry(std::string countryCode) : countryCode(std::move(countryCode)) {}
};

}  // namespace dulm
