/*
 * Tells from the system's settings, the permission and its own flag where the question about
 * notifications stands. The flag is set from the request until the application's delegate passes
 * on the system's answer, which is then posted to whoever observes.
 */
#include "assistant/notifications/permissions_manager.h"

#include "platform/system/notification_center.h"
#include "platform/system/permissions.h"
#include "platform/system/user_notifications.h"

namespace dulm {

/// Not remembered: the user can change it in the phone's settings, and the application isn't told.
JEUNotificationPermissionsManager::Status JEUNotificationPermissionsManager::currentStatus() const {
    // One granted type is enough.
    if (UserNotifications::current().currentUserNotificationSettings() != UIUserNotificationTypeNone) return Enabled;
    const Permissions::Status permission = Permissions::current().status(Permissions::Notifications);
    if (permission == Permissions::Denied || permission == Permissions::Restricted) return Disabled;
    return isAsking_ ? Undetermined : NotPrompted;
}

void JEUNotificationPermissionsManager::requestPermission() {
    isAsking_ = true;
    UserNotifications::current().registerUserNotificationSettings(UIUserNotificationTypeBadge | UIUserNotificationTypeSound |
                                                                  UIUserNotificationTypeAlert);
}

void JEUNotificationPermissionsManager::applicationDidRegisterUserNotificationSettings(unsigned) {
    isAsking_ = false;
    // Posted after the flag is cleared, so that an observer who reads `currentStatus()` gets the
    // answer and not `Undetermined`.
    NSNotificationCenter::defaultCenter().post(kJEUNotificationPermissionsDidChange, strong(this));
}

void JEUNotificationPermissionsManager::registerForRemoteNotificationsIfPossible() {
    if (currentStatus() == Enabled) UserNotifications::current().registerForRemoteNotifications();
}

}  // namespace dulm
