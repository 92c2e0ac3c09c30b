#include "foundation/config/quemba_locale.h"

#include "platform/base/format.h"
#include "platform/base/property.h"
#include "platform/base/text.h"

namespace dulm {

const VRNLocale::Mapping& VRNLocale::defaultAppleToQuembaMapping() {
    static const Mapping mapping{{"zh-Hant", "zh-TW"}, {"zh-Hans", "zh-CN"}, {"nb", "no"}, {"he", "iw"}};
    return mapping;
}

VRNLocale::VRNLocale(Mapping languageMappings)
    : appleLanguageToQuembaLanguage_(std::move(languageMappings)),
      language_(currentQuembaLanguage()),
      locale_(currentQuembaLocale()),
      countryCode_(currentQuembaCountryCode()) {}

namespace {
struct ChosenLocale : NSObject {
    Property<std::optional<NSLocale>> locale;
};
}  // namespace

NSLocale VRNLocale::currentLocale() { return shared<ChosenLocale>().locale.get().value_or(NSLocale::autoupdatingCurrentLocale()); }
void VRNLocale::setCurrentLocale(std::optional<NSLocale> locale) { shared<ChosenLocale>().locale = std::move(locale); }

std::string VRNLocale::quembaLanguageWithAppleLanguages(const std::vector<std::string>& languages) const {
    const std::string language = languages.empty() ? "en" : languages[0];
    const std::string country = currentLocaleCountryCode();
    if (language == "zh-Hant" && country == "HK") return "zh-HK";
    if (language == "pt") return country == "PT" ? "pt-PT" : "pt-BR";
    const auto mapped = appleLanguageToQuembaLanguage_.find(language);
    return mapped == appleLanguageToQuembaLanguage_.end() ? language : mapped->second;
}

std::string VRNLocale::quembaLocaleWithQuembaLanguage(const std::string& language, const std::string& appleLocale) const {
    if (language.size() < 2) return appleLocale;
    const std::string withoutKeywords = appleLocale.substr(0, appleLocale.find('@'));
    const auto parts = split(withoutKeywords, "_");
    return parts.size() < 2 ? withoutKeywords : format("%@_%@", language.substr(0, 2), parts[1]);
}

std::string VRNLocale::currentQuembaLocale() const {
    return quembaLocaleWithQuembaLanguage(currentQuembaLanguage(), currentLocale().localeIdentifier());
}

std::string VRNLocale::countryCodeForLocale(const std::optional<std::string>& locale) {
    if (!locale) return "us";
    const auto parts = split(*locale, "_");
    return parts.size() == 2 && parts[1].size() >= 2 ? countryCodeForRegion(parts[1]) : countryCodeForLanguage(*locale);
}

std::string VRNLocale::countryCodeForRegion(const std::optional<std::string>& region) {
    const std::string code = lowercaseAscii(region.value_or("us"));
    return code == "gb" ? "uk" : code;
}

std::string VRNLocale::countryCodeForLanguage(const std::string&) { return "us"; }

const std::vector<std::string>& VRNLocale::legalDocsLanguages() {
    static const std::vector<std::string> languages{
        "en", "ar",     "zh-CN", "zh-TW", "nl", "en-GB", "fr", "de",  "it", "ja", "ko", "pl",    "pt-BR", "ru", "es", "th",
        "tr", "es-419", "bg",    "ca",    "hr", "cs",    "da", "fil", "fi", "el", "iw", "hi",    "hu",    "id", "lv", "lt",
        "no", "pt-PT",  "ro",    "sr",    "sk", "sl",    "sv", "uk",  "vi", "fa", "af", "bn",    "et",    "is", "ms", "mr",
        "sw", "ta",     "am",    "gu",    "kn", "ml",    "te", "ur",  "eu", "gl", "zu", "zh-HK", "fr-CA"};
    return languages;
}

std::string VRNLocale::legalDocsLanguageForPreferences(const std::vector<std::string>& preferences) {
    const auto best = preferredLocalizations(legalDocsLanguages(), preferences);
    return best.empty() ? "en" : best[0];
}

}  // namespace dulm
