#include "platform_utils/open_in_app/app_user_preferences.h"

#include "foundation/categories/collections.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* kIntentsKitAppsPreferencesKey = "kIntentsKitAppsPreferencesKey";

static Array disabledApps() {
    const Value kept = NSUserDefaults::standardUserDefaults().objectForKey(kIntentsKitAppsPreferencesKey);
    const auto* names = kept.getIf<Array>();
    return names ? *names : Array();
}

bool VRNAppUserPreferences::isAppEnabled(const VRNApp& app) {
    const Array disabled = disabledApps();
    return std::find(disabled.begin(), disabled.end(), Value(app.name())) == disabled.end();
}

void VRNAppUserPreferences::setAppEnabled(const VRNApp& app, bool enabled) {
    if (enabled == isAppEnabled(app)) return;
    Array disabled = arrayByRemovingObject(disabledApps(), Value(app.name()));
    if (!enabled) disabled.push_back(app.name());
    auto& defaults = NSUserDefaults::standardUserDefaults();
    defaults.setObject(disabled, kIntentsKitAppsPreferencesKey);
    defaults.synchronize();
    NSNotificationCenter::defaultCenter().post(kAppUserPreferencesNotification);
}

}  // namespace dulm
