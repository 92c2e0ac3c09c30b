/*
 * Picks, from a fixed list, the watch language that fits the phone's first language. All the other
 * answers are cut from the parts that tessalineLocalizationIDParts finds, so they agree as long as
 * the phone's settings stay the same.
 */
#include "foundation/config/watch_locale.h"

#include "foundation/categories/locale_facts.h"
#include "platform/base/text.h"

namespace dulm {

constexpr const char* supportedLocalizations =
    "en;de-DE;es-ES;fr-CA;fr-FR;pt-BR;it-IT;id-ID;ja-JP;ko-KR;pl-PL;nl-NL;ru-RU;th-TH;zh-TW;zh-HK";

const std::set<BXRLocale::Parts>& BXRLocale::tessalineSupportedLocalizationIDsByPart() {
    // Built once, at the first call, and shared by reference afterwards.
    static const std::set<Parts> supported = [] {
        std::set<Parts> all;
        for (auto& one : split(supportedLocalizations, ";")) all.insert(split(one, "-"));
        return all;
    }();
    return supported;
}

BXRLocale::Parts BXRLocale::tessalineLocalizationIDParts() {
    const auto preferred = split(bxr_preferredLanguage(), "-");
    const std::string& language = preferred[0];
    // A bare "de" takes its country from the phone's region.
    const std::string country = preferred.size() > 1 ? preferred[1] : bxr_countryCode(NSLocale::currentLocale());
    const auto& supported = tessalineSupportedLocalizationIDsByPart();
    // The exact pair goes first, then the language alone, which only "en" has in the list.
    for (auto& wanted : {Parts{language, country}, Parts{language}})
        if (supported.contains(wanted)) return wanted;
    // The set is sorted, so the first match is the lowest country code: "fr-BE" gives "fr-CA".
    for (auto& parts : supported)
        if (parts[0] == language) return parts;
    return {"en"};
}

std::string BXRLocale::tessalineLocalizationID() { return join(tessalineLocalizationIDParts(), "-"); }
std::string BXRLocale::languageCode() { return tessalineLocalizationIDParts()[0]; }

std::optional<std::string> BXRLocale::countryCodeForLocalizationID() {
    const auto parts = tessalineLocalizationIDParts();
    return parts.size() > 1 ? std::optional(parts[1]) : std::nullopt;
}

NSLocale BXRLocale::locale() { return NSLocale::currentLocale().withLanguageCode(languageCode()); }

}  // namespace dulm
