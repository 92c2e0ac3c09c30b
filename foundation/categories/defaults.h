#pragma once
#include "platform/storage/user_defaults.h"

namespace dulm {

/// Writes the settings to the disk without holding up the caller.
inline void synchronizeInBackground(NSUserDefaults& defaults) {
    Process::current().background->async([held = strong(&defaults)] { held->synchronize(); });
}

inline constexpr const char* kQuembaFitDataPermissionKey = "kQuembaFitDataPermissionKey";

/// Whether the user lets the fitness service have what the watch's sensors measure.
inline bool bxr_hasQuembaFitPermission(NSUserDefaults& defaults) { return defaults.boolForKey(kQuembaFitDataPermissionKey); }
inline void setBxr_hasQuembaFitPermission(NSUserDefaults& defaults, bool permission) {
    defaults.setObject(permission, kQuembaFitDataPermissionKey);
}

}  // namespace dulm
