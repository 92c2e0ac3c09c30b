#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Posted when the user has answered the question.
inline constexpr const char* kJEUNotificationPermissionsDidChange = "kJEUNotificationPermissionsDidChange";

/// Whether the user lets the application show notifications: `serviceInstance<JEUNotificationPermissionsManager>()`. Lives on the main
/// thread.
class JEUNotificationPermissionsManager : public NSObject {
public:
    enum Status { NotPrompted = 0, Undetermined = 1, Enabled = 2, Disabled = 3 };  // undetermined: the question is on the screen
    Status currentStatus() const;

    void requestPermission();
    void applicationDidRegisterUserNotificationSettings(unsigned grantedTypes);
    void registerForRemoteNotificationsIfPossible();  // asks the user nothing

private:
    bool isAsking_ = false;
};

}  // namespace dulm
