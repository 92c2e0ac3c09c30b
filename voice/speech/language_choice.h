#pragma once
#include "voice/speech/language.h"

namespace dulm {

/// In which language the user speaks: one that they chose, or else the phone's. The kit and the application each keep a choice of their
/// own, under different keys of the user defaults. Lives on the main thread.
class PNTLanguageChoice : public NSObject {
public:
    PNTLanguage::Ref voiceSearchLanguage() const;          // null when a chosen one isn't known
    std::optional<std::string> voiceSearchLocale() const;  // its identifier
    std::optional<std::string> voiceSearchLocaleName() const;
    bool isVoiceSearchLocaleSelectionAutomatic() const;

    void setVoiceSearchLocale(const std::string& identifier);
    void setAutomaticVoiceSearchLocaleSelection();  // what was chosen stays stored

protected:
    static constexpr const char* fallbackLocale = "en-US";
    PNTLanguageChoice(const char* isAutoKey, const char* localeKey) : isAutoKey_(isAutoKey), localeKey_(localeKey) {}
    virtual void store(const Value& value, const char* key);
    virtual void choiceDidChange() {}

private:
    const char* const isAutoKey_;
    const char* const localeKey_;
};

inline constexpr const char* kPNTPrefVoiceSearchLocaleIsAuto = "kPNTPrefVoiceSearchLocaleIsAuto";
inline constexpr const char* kPNTPrefVoiceSearchLocale = "kPNTPrefVoiceSearchLocale";

/// The kit's choice. The watch's queries go by the application's: JEUVoiceSearchPreferences.
class PNTVoiceSearchPreferences : public PNTLanguageChoice {
public:
    static PNTVoiceSearchPreferences& sharedPreferences() { return shared<PNTVoiceSearchPreferences>(); }
    static Dictionary voiceSearchDefaults() {
        return {{kPNTPrefVoiceSearchLocaleIsAuto, true}, {kPNTPrefVoiceSearchLocale, fallbackLocale}};
    }
    PNTVoiceSearchPreferences();
};

}  // namespace dulm
