#pragma once
#include <map>
#include <optional>

#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

std::string pnt_normalizedLocale(std::string_view identifier);  // "en_US" as "en-us"

/// A language that the speech service recognises.
class PNTLanguage : public NSObject {
public:
    using Ref = std::shared_ptr<PNTLanguage>;
    static Ref languageWithIdentifier(const std::string& identifier, const Value& properties);  // an entry of "CanonicalLanguages"
    PNTLanguage(std::string_view identifier, std::string englishName, std::string displayName,
                const std::optional<std::string>& localizationPreference = std::nullopt);

    bool isDogfoodOnly() const { return identifier.find("-x-dogfood") != std::string::npos; }  // for the maker's own people

    const std::string identifier;  // normalised
    const std::string englishName, displayName;
    const std::string localizationPreference;
};

/// The parts of "zh-hant-tw". One that is missing is empty.
struct PNTLanguageComponents {
    static PNTLanguageComponents componentsWithString(std::string_view identifier);
    std::string language, script, country;
};

/// The languages of the speech service, and which of them is meant by an identifier or a locale. Lives on the main thread.
class PNTLanguageManager : public NSObject {
public:
    using Languages = std::map<std::string, PNTLanguage::Ref>;
    static PNTLanguageManager& defaultManager() { return shared<PNTLanguageManager>(); }
    static std::optional<std::string> pathForPlist(const std::string& name);

    const Languages& canonicalLanguages();
    const Languages& canonicalizationMap();  // by every name that a language goes by
    std::vector<PNTLanguage::Ref> availableLanguages() { return languagesThatAreDogfood(false); }
    std::vector<PNTLanguage::Ref> dogfoodLanguages() { return languagesThatAreDogfood(true); }

    // Null when the service has none. What the identifier doesn't say is taken from the locale.
    PNTLanguage::Ref languageWithIdentifier(const std::string& identifier, const std::string& locale = "");
    PNTLanguage::Ref languageForCurrentSystemLanguage();
    PNTLanguage::Ref languageForComponentLanguage(const std::string& language, const std::string& script, const std::string& country);

private:
    std::vector<PNTLanguage::Ref> languagesThatAreDogfood(bool dogfood);
    PNTLanguage::Ref languageForKey(const std::string& key);

    Languages canonicalLanguages_, languageMap_;
};

}  // namespace dulm
