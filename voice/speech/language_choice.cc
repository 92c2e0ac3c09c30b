/*
 * Works out the user's spoken language afresh from the user defaults on every call, so a change
 * shows at once. Identifier and display name both go through voiceSearchLanguage, which reads the
 * automatic flag first and the stored identifier only when that flag is off. The setters write
 * through the virtual store and then call choiceDidChange, but do neither when nothing would
 * change.
 */
#include "voice/speech/language_choice.h"

#include "platform/storage/user_defaults.h"

namespace dulm {

PNTLanguage::Ref PNTLanguageChoice::voiceSearchLanguage() const {
    auto& languages = PNTLanguageManager::defaultManager();
    // A chosen identifier that the manager doesn't know gives null here; the fallback language
    // serves only the automatic mode.
    if (!isVoiceSearchLocaleSelectionAutomatic())
        return languages.languageWithIdentifier(NSUserDefaults::standardUserDefaults().stringForKey(localeKey_).value_or(""));
    const auto phones = languages.languageForCurrentSystemLanguage();
    return phones ? phones : languages.languageWithIdentifier(fallbackLocale);
}

std::optional<std::string> PNTLanguageChoice::voiceSearchLocale() const {
    const auto language = voiceSearchLanguage();
    return language ? std::optional(language->identifier) : std::nullopt;
}

std::optional<std::string> PNTLanguageChoice::voiceSearchLocaleName() const {
    const auto language = voiceSearchLanguage();
    return language ? std::optional(language->displayName) : std::nullopt;
}

bool PNTLanguageChoice::isVoiceSearchLocaleSelectionAutomatic() const {
    return NSUserDefaults::standardUserDefaults().objectForKey(isAutoKey_).boolean();
}

void PNTLanguageChoice::setVoiceSearchLocale(const std::string& identifier) {
    // An unknown stored identifier resolves to null and so equals nothing: setting it again stores
    // and notifies again.
    if (!isVoiceSearchLocaleSelectionAutomatic() && identifier == voiceSearchLocale()) return;
    store(false, isAutoKey_);
    store(identifier, localeKey_);
    choiceDidChange();
}

void PNTLanguageChoice::setAutomaticVoiceSearchLocaleSelection() {
    if (isVoiceSearchLocaleSelectionAutomatic()) return;
    store(true, isAutoKey_);
    choiceDidChange();
}

// Reading goes straight to the standard defaults, so an override must still leave the value there.
void PNTLanguageChoice::store(const Value& value, const char* key) { NSUserDefaults::standardUserDefaults().setObject(value, key); }

PNTVoiceSearchPreferences::PNTVoiceSearchPreferences() : PNTLanguageChoice(kPNTPrefVoiceSearchLocaleIsAuto, kPNTPrefVoiceSearchLocale) {
    // Registered defaults count only where nothing is stored, so a choice made earlier survives
    // this call.
    NSUserDefaults::standardUserDefaults().registerDefaults(voiceSearchDefaults());
}

}  // namespace dulm
