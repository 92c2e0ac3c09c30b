#pragma once
#include "foundation/categories/device_metrics.h"
#include "platform/graphics/font.h"
#include "platform/text/strings_table.h"
#include "voice/speech/error.h"

namespace dulm {

inline constexpr const char* pnt_voiceSearchBundle = "QuembaW6KitVoiceSearch.bundle";  // texts and sounds of the kit's voice search

/// In the phone's language.
inline std::string voiceSearchText(const char* key, const char* english = "") {
    return localizedStringForKey(key, english, "Localizable", pnt_voiceSearchBundle);
}

/// Older systems mirror no screen.
bool PNTIsRightToLeftLayout();

struct PNTVoiceSearchLayout {
    static double textViewFontSize() { return DeviceIsTablet() ? 18 : 16; }
    static UIFont lightSearchFontOfSize(double size);
    static UIFont boldSearchFontOfSize(double size);
};

/// Prompts and error messages, in the language in which the user speaks. Where that has no text, it is the phone's. Main thread.
class PNTLocalizedStringProvider : public NSObject {
public:
    static PNTLocalizedStringProvider& sharedInstance() { return shared<PNTLocalizedStringProvider>(); }
    void setVoiceLocale(std::string identifier) { voiceLocale_ = std::move(identifier); }
    std::string voiceLanguageStringForKey(const char* key) const;

    std::string speakNowText() const { return voiceLanguageStringForKey("VOICE_SEARCH_SPEAK_NOW"); }
    std::string listeningText() const { return voiceLanguageStringForKey("VOICE_SEARCH_LISTENING"); }
    std::string workingText() const { return voiceLanguageStringForKey("VOICE_SEARCH_WORKING"); }
    std::string noMicrophoneText() const { return voiceLanguageStringForKey("VOICE_SEARCH_NO_MICROPHONE"); }
    std::string recognitionFailedMessage() const { return voiceLanguageStringForKey("VOICE_SEARCH_RECOGNITION_FAILED"); }
    std::string serverErrorMessage() const { return voiceLanguageStringForKey("VOICE_SEARCH_SERVER_ERROR"); }
    std::string networkErrorMessage() const { return voiceLanguageStringForKey("VOICE_SEARCH_NO_NETWORK"); }
    std::string messageForError(const PNTError& error) const;

private:
    std::string voiceLocale_;
};

}  // namespace dulm
