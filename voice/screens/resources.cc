/*
 * Finds the fonts and texts of voice search, with something to fall back on at each step. A text
 * is sought in the table of the spoken language first, then in the phone's through
 * voiceSearchText. The table is chosen anew at each call, so a new voice locale counts from the
 * next text on.
 */
#include "voice/screens/resources.h"

#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/text/locale.h"

namespace dulm {

bool PNTIsRightToLeftLayout() { return InterfaceIsRightToLeft() && UIDevice::current().systemVersionIsAtLeast("9"); }

UIFont PNTVoiceSearchLayout::lightSearchFontOfSize(double size) {
    return UIFont::fontWithName("HelveticaNeue-Light", size).value_or(UIFont::systemFontOfSize(size));
}

UIFont PNTVoiceSearchLayout::boldSearchFontOfSize(double size) {
    return UIFont::fontWithName("HelveticaNeue-Bold", size).value_or(UIFont::boldSystemFontOfSize(size));
}

// Goes from the exact name to the general: language with country, language alone, the user's first
// preferred language. For "de-at", a bundle that has just "de" gives that table. Without a country
// the language is tried twice, to the same effect. Null if none has a file.
static const StringsTable* tableOfVoiceLanguage(const std::string& voiceLocale) {
    const NSLocale locale(voiceLocale);
    const std::string language = locale.languageCode(), country = locale.countryCode();
    std::vector<std::string> names{country.empty() ? language : language + "_" + country, language};
    const auto preferred = NSLocale::preferredLanguages();
    if (!preferred.empty()) names.push_back(preferred.front());
    for (const std::string& name : names) {
        const std::string folder = std::string(pnt_voiceSearchBundle) + "/" + name + ".lproj";
        // The first file found wins, even if it lacks the wanted text; voiceLanguageStringForKey
        // makes up for that.
        if (const auto path = NSBundle::mainBundle().pathForResource("Localizable", "strings", folder)) return &stringsTableOfFile(*path);
    }
    return nullptr;
}

std::string PNTLocalizedStringProvider::voiceLanguageStringForKey(const char* key) const {
    if (const StringsTable* const table = tableOfVoiceLanguage(voiceLocale_)) {
        const auto text = table->find(key);
        // An empty translation counts as missing.
        if (text != table->end() && !text->second.empty()) return text->second;
    }
    return voiceSearchText(key);
}

std::string PNTLocalizedStringProvider::messageForError(const PNTError& error) const {
    switch (error.type()) {
        case PNTErrorTypeNetwork:
            return networkErrorMessage();
        case PNTErrorTypeServer:
            return serverErrorMessage();
        // Types without a case of their own read as failed recognition, so a new one still gets a
        // message.
        default:
            return recognitionFailedMessage();
    }
}

}  // namespace dulm
