#include "watch_link/transport/debug_service.h"

#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* statusKey = "kJEUPrefGroupDebugStatus";

void BXRDebugService::announceInDebugSettings(const std::string& text) {
    NSUserDefaults::standardUserDefaults().setObject(text, statusKey);
    NSNotificationCenter::defaultCenter().post("kJEUPrefDidChangeNotification", strong(this),
                                               {{"kJEUPref", statusKey}, {"kJEUPrefValue", text}});
}

}  // namespace dulm
