/*
 * Answers questions about a locale by handing its identifier to ICU and turning the reply into
 * plain strings and enums. An NSLocale either holds an identifier of its own or none; without one
 * it asks the current Region at each question, while currentLocale() keeps the identifier of the
 * moment it was made. The free functions build on this: preferredLocalizations matches the user's
 * languages against those available, and decimalText formats a number.
 */
#include "platform/text/locale.h"

#include <unicode/localematcher.h>
#include <unicode/numfmt.h>
#include <unicode/uloc.h>

#include "platform/text/icu.h"
#include "platform/text/region.h"

namespace dulm {

NSLocale NSLocale::currentLocale() { return NSLocale(Region::current().locale); }
std::vector<std::string> NSLocale::preferredLanguages() { return Region::current().languages; }

// The status isn't looked at: where ICU can't tell the direction it returns a value of its own for
// that, which ends in the default case.
NSLocale::LanguageDirection NSLocale::characterDirectionForLanguage(std::string_view language) {
    UErrorCode status = U_ZERO_ERROR;
    switch (uloc_getCharacterOrientation(icuLocale(NSLocale(std::string(language))).getName(), &status)) {
        case ULOC_LAYOUT_LTR:
            return LeftToRight;
        case ULOC_LAYOUT_RTL:
            return RightToLeft;
        case ULOC_LAYOUT_TTB:
            return TopToBottom;
        case ULOC_LAYOUT_BTT:
            return BottomToTop;
        default:
            return UnknownDirection;
    }
}

std::string NSLocale::localeIdentifier() const { return identifier_ ? *identifier_ : Region::current().locale; }
std::string NSLocale::languageCode() const { return icuLocale(*this).getLanguage(); }
std::string NSLocale::scriptCode() const { return icuLocale(*this).getScript(); }
std::string NSLocale::countryCode() const { return icuLocale(*this).getCountry(); }

// Exchanges what stands before the first "-", "_" or "@" and keeps the rest, script included:
// "zh-Hans_CN" with "en" becomes "en-Hans_CN", and a bare "zh" becomes "en". The result has a
// fixed identifier even when this locale follows the settings.
NSLocale NSLocale::withLanguageCode(std::string_view language) const {
    const std::string identifier = localeIdentifier();
    const size_t rest = identifier.find_first_of("-_@");
    return NSLocale(std::string(language) + (rest == std::string::npos ? "" : identifier.substr(rest)));
}

std::vector<std::string> preferredLocalizations(const std::vector<std::string>& available, const std::vector<std::string>& preferences) {
    std::vector<icu::Locale> supported;
    // Filled in the order of `available`, so that an index from the matcher is also an index into
    // that list.
    for (auto& one : available) supported.push_back(icuLocale(NSLocale(one)));
    UErrorCode status = U_ZERO_ERROR;
    const icu::LocaleMatcher matcher = icu::LocaleMatcher::Builder()
                                           .setSupportedLocales(supported.begin(), supported.end())
                                           .setNoDefaultLocale()
                                           .setDirection(ULOCMATCH_DIRECTION_ONLY_TWO_WAY)  // Breton isn't French
                                           .build(status);
    mustSucceed(status, "compare languages");

    std::vector<std::string> result;
    for (auto& preference : preferences) {
        const icu::LocaleMatcher::Result match = matcher.getBestMatchResult(icuLocale(NSLocale(preference)), status);
        const int index = match.getSupportedIndex();
        // A preference that fits nothing has the index -1 and is left out. Two preferences may
        // lead to the same language: "en_US" and "en_GB" with just "en" available give "en" once,
        // at the place of the first. The result has the spelling of `available`, not ICU's.
        if (index >= 0 && std::find(result.begin(), result.end(), available[index]) == result.end()) result.push_back(available[index]);
    }
    return result;
}

std::string decimalText(double number, int minimumFractionDigits, int maximumFractionDigits, const NSLocale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::NumberFormat> format(icu::NumberFormat::createInstance(icuLocale(locale), UNUM_DECIMAL, status));
    mustSucceed(status, "write numbers");
    // Zeros are added up to the minimum, and digits beyond the maximum are rounded away: in en_US,
    // 2 is "2" with 0 and 3, but "2.00" with 2 and 2.
    format->setMinimumFractionDigits(minimumFractionDigits);
    format->setMaximumFractionDigits(maximumFractionDigits);
    icu::UnicodeString text;
    return fromIcu(format->format(number, text));
}

}  // namespace dulm
