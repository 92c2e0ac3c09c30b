/*
 * Keeps the choice of voice search language on top of PNTLanguageChoice: the base class gets the
 * two keys, store() writes values to the user preferences, and a change of choice is announced to
 * observers.
 */
#include "voice/search/voice_preferences.h"

#include "foundation/config/flags.h"
#include "foundation/config/user_preferences.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"
#include "platform_utils/audio/audio_controller.h"

namespace dulm {

Dictionary JEUVoiceSearchPreferences::voiceSearchDefaults() {
    return {{kJEUPrefVoiceSearchLocaleIsAuto, true}, {kJEUPrefVoiceSearchLocale, fallbackLocale}, {kJEUPrefTextToSpeech, true}};
}

JEUVoiceSearchPreferences::JEUVoiceSearchPreferences() : PNTLanguageChoice(kJEUPrefVoiceSearchLocaleIsAuto, kJEUPrefVoiceSearchLocale) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // Written just when nothing is stored, so a user's "off" survives the next start.
    // registerDefaults, by contrast, stores nothing: its values serve only while a key has none.
    if (defaults.objectForKey(kJEUPrefVoiceSearchBluetoothInput).isNull()) defaults.setObject(true, kJEUPrefVoiceSearchBluetoothInput);
    defaults.registerDefaults(voiceSearchDefaults());
}

bool JEUVoiceSearchPreferences::isVoiceSearchAllowed() const { return VRNAudioController::sharedInstance().audioInputAvailable(); }
bool JEUVoiceSearchPreferences::isW6DragsetEnabled() const { return BXRFlags::flags().w6DragsetAllowed(); }

void JEUVoiceSearchPreferences::store(const Value& value, const char* key) {
    BXRUserPreferences::defaultUserPreferences().setValue(value, key);
}

void JEUVoiceSearchPreferences::choiceDidChange() {
    NSNotificationCenter::defaultCenter().post(kJEUVoiceSearchLocaleChangedNotification, strong(this));
}

}  // namespace dulm
