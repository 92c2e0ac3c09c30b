#pragma once
#include "voice/speech/language_choice.h"

namespace dulm {

inline constexpr const char* kJEUVoiceSearchLocaleChangedNotification = "kJEUVoiceSearchLocaleChangedNotification";  // from the preferences
inline constexpr const char* kJEUPrefTextToSpeech = "kJEUPrefTextToSpeech";

/// The application's settings for voice search, above all its language. Lives on the main thread.
class JEUVoiceSearchPreferences : public PNTLanguageChoice {
public:
    static JEUVoiceSearchPreferences& sharedPreferences() { return shared<JEUVoiceSearchPreferences>(); }
    static Dictionary voiceSearchDefaults();
    JEUVoiceSearchPreferences();

    PNTLanguage::Ref languageForCurrentLocale() const { return PNTLanguageManager::defaultManager().languageForCurrentSystemLanguage(); }
    bool hasLanguageMatchingLocale() const { return !isVoiceSearchLocaleSelectionAutomatic() || languageForCurrentLocale(); }

    bool isVoiceSearchAllowed() const;
    bool isW6DragsetEnabled() const;  // the speech service runs the search itself

    // Beside a watch these are no choice.
    bool isTextToSpeechEnabled() const { return false; }
    void setTextToSpeechEnabled(bool) {}
    bool isBluetoothInputAllowed() const { return true; }
    void setBluetoothInputAllowed(bool) {}
    std::optional<std::string> w6SandboxOverride() const { return std::nullopt; }

private:
    void store(const Value& value, const char* key) override;
    void choiceDidChange() override;
};

}  // namespace dulm
