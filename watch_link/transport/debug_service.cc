/*
 * Stores a status text in the preferences and then posts that it has changed, in this order, so
 * that an observer who reads the preference upon the notification finds the new text.
 */
#include "watch_link/transport/debug_service.h"

#include "foundation/config/preference_keys.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"

namespace dulm {

void BXRDebugService::announceInDebugSettings(const std::string& text) {
    NSUserDefaults::standardUserDefaults().setObject(text, kJEUPrefGroupDebugStatus);
    NSNotificationCenter::defaultCenter().post(kJEUPrefDidChangeNotification, strong(this),
                                               {{kJEUPref, kJEUPrefGroupDebugStatus}, {kJEUPrefValue, text}});
}

}  // namespace dulm
