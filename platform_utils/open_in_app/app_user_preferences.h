#pragma once
#include "platform_utils/open_in_app/app.h"

namespace dulm {

/// Posted after a change, without a sender.
inline constexpr const char* kAppUserPreferencesNotification = "kAppUserPreferencesNotification";

/// Which applications the user wants no links to be opened in. Applications of one name share the switch.
struct VRNAppUserPreferences {
    static bool isAppEnabled(const VRNApp& app);
    static void setAppEnabled(const VRNApp& app, bool enabled);
};

}  // namespace dulm
