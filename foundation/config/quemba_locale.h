#pragma once
#include "platform/dispatch/process.h"
#include "platform/text/locale.h"

namespace dulm {

/// The user's language and region in the codes that the maker's web services expect. Computed once: a change in the phone's
/// settings reaches an instance made afterwards, and so the shared one at the next start.
class VRNLocale : public NSObject {
public:
    using Mapping = std::map<std::string, std::string, std::less<>>;
    static VRNLocale& quembaLocale() { return shared<VRNLocale>(); }
    static const Mapping& defaultAppleToQuembaMapping();  // from the phone's codes to the services'

    explicit VRNLocale(Mapping languageMappings = defaultAppleToQuembaMapping());
    const std::string& language() const { return language_; }        // "zh-TW"
    const std::string& locale() const { return locale_; }            // "zh_TW"
    const std::string& countryCode() const { return countryCode_; }  // "tw", and "uk" for Great Britain

    /// What the class works from: the phone's own locale unless somebody set another.
    static NSLocale currentLocale();
    static void setCurrentLocale(std::optional<NSLocale> locale);
    static std::string currentLocaleCountryCode() { return currentLocale().countryCode(); }

    std::string quembaLanguageWithAppleLanguages(const std::vector<std::string>& languages) const;
    std::string currentQuembaLanguage() const { return quembaLanguageWithAppleLanguages(NSLocale::preferredLanguages()); }
    std::string quembaLocaleWithQuembaLanguage(const std::string& language, const std::string& appleLocale) const;
    std::string currentQuembaLocale() const;
    std::string currentQuembaCountryCode() const { return countryCodeForLocale(currentQuembaLocale()); }

    static std::string countryCodeForLocale(const std::optional<std::string>& locale);
    static std::string countryCodeForRegion(const std::optional<std::string>& region);
    static std::string countryCodeForLanguage(const std::string& language);

    /// The languages in which there are legal documents, and which of them a user gets to read.
    static const std::vector<std::string>& legalDocsLanguages();
    static std::string legalDocsLanguageForPreferences(const std::vector<std::string>& preferences);

private:
    const Mapping appleLanguageToQuembaLanguage_;
    const std::string language_, locale_, countryCode_;
};

}  // namespace dulm
