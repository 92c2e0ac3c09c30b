#include "voice/speech/language.h"

#include "foundation/categories/locale_facts.h"
#include "platform/base/text.h"
#include "platform/storage/property_list.h"
#include "platform/system/bundle.h"

namespace dulm {

constexpr size_t lengthOfScriptCode = 4;

std::string pnt_normalizedLocale(std::string_view identifier) { return replaceAll(lowercaseAscii(identifier), "_", "-"); }

PNTLanguage::Ref PNTLanguage::languageWithIdentifier(const std::string& identifier, const Value& properties) {
    const auto* preference = properties["LocalizationPreference"].getIf<std::string>();
    return make<PNTLanguage>(identifier, properties["EnglishName"].string(), properties["DisplayName"].string(),
                             preference ? std::optional(*preference) : std::nullopt);
}

PNTLanguage::PNTLanguage(std::string_view identifier, std::string englishName, std::string displayName,
                         const std::optional<std::string>& localizationPreference)
    : identifier(pnt_normalizedLocale(identifier)),
      englishName(std::move(englishName)),
      displayName(std::move(displayName)),
      localizationPreference(localizationPreference.value_or(this->identifier)) {}

PNTLanguageComponents PNTLanguageComponents::componentsWithString(std::string_view identifier) {
    const auto parts = split(identifier, "-");
    if (parts.size() == 3) return {parts[0], parts[1], parts[2]};
    if (parts.size() != 2) return {parts[0]};
    if (parts[1].size() == lengthOfScriptCode) return {.language = parts[0], .script = parts[1]};
    return {.language = parts[0], .country = parts[1]};
}

std::optional<std::string> PNTLanguageManager::pathForPlist(const std::string& name) {
    return NSBundle::mainBundle().pathForResource(name, "plist", "PNTResources.bundle");
}

static Dictionary languageListNamed(const std::string& name) {
    const auto path = PNTLanguageManager::pathForPlist(name);
    return path ? dictionaryFromFile(*path).value_or(Dictionary()) : Dictionary();
}

const PNTLanguageManager::Languages& PNTLanguageManager::canonicalLanguages() {
    if (!canonicalLanguages_.empty()) return canonicalLanguages_;
    for (const auto& [identifier, properties] : languageListNamed("CanonicalLanguages"))
        canonicalLanguages_[identifier] = PNTLanguage::languageWithIdentifier(identifier, properties);
    return canonicalLanguages_;
}

const PNTLanguageManager::Languages& PNTLanguageManager::canonicalizationMap() {
    if (!languageMap_.empty()) return languageMap_;
    const Languages& canonical = canonicalLanguages();
    for (const auto& [alias, name] : languageListNamed("LanguageMap"))
        if (const auto found = canonical.find(name.string()); found != canonical.end()) languageMap_[alias] = found->second;
    return languageMap_;
}

std::vector<PNTLanguage::Ref> PNTLanguageManager::languagesThatAreDogfood(bool dogfood) {
    std::vector<PNTLanguage::Ref> chosen;
    for (const auto& [identifier, language] : canonicalLanguages())
        if (language->isDogfoodOnly() == dogfood) chosen.push_back(language);
    return chosen;
}

PNTLanguage::Ref PNTLanguageManager::languageWithIdentifier(const std::string& identifier, const std::string& locale) {
    const auto own = PNTLanguageComponents::componentsWithString(pnt_normalizedLocale(identifier));
    const auto local = PNTLanguageComponents::componentsWithString(pnt_normalizedLocale(locale));
    const auto either = [](const std::string& first, const std::string& second) { return first.empty() ? second : first; };
    const auto found = languageForComponentLanguage(either(own.language, local.language), either(own.script, local.script),
                                                    either(own.country, local.country));
    return found ? found : languageForKey(identifier);
}

PNTLanguage::Ref PNTLanguageManager::languageForCurrentSystemLanguage() {
    return languageWithIdentifier(bxr_preferredLanguage(), NSLocale::currentLocale().localeIdentifier());
}

PNTLanguage::Ref PNTLanguageManager::languageForComponentLanguage(const std::string& language, const std::string& script,
                                                                  const std::string& country) {
    std::vector<std::string> keys;
    if (!script.empty() && !country.empty()) keys.push_back(join({language, script, country}, "-"));
    if (!country.empty()) keys.push_back(join({language, country}, "-"));
    if (!script.empty()) keys.push_back(join({language, script}, "-"));
    keys.push_back(language);
    for (const auto& key : keys)
        if (auto found = languageForKey(key)) return found;
    return nullptr;
}

PNTLanguage::Ref PNTLanguageManager::languageForKey(const std::string& key) {
    const Languages& map = canonicalizationMap();
    const auto found = map.find(key);
    return found == map.end() ? nullptr : found->second;
}

}  // namespace dulm
