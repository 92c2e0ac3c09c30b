#pragma once
#include "platform/base/property.h"
#include "platform/system/application_delegate.h"

namespace dulm {

/// Something that the application has to tell its user, who may be busy elsewhere.
struct UILocalNotification : NSObject {
    std::optional<Date> fireDate;
    std::string alertBody, alertAction;
    bool hasAction = false;
    Dictionary userInfo;
};

enum UIUserNotificationType : unsigned {
    UIUserNotificationTypeNone = 0,
    UIUserNotificationTypeBadge = 1,
    UIUserNotificationTypeSound = 2,
    UIUserNotificationTypeAlert = 4,
};

/// The application's notifications: its own, which show as banners, and pushes from a server. What comes of a call is told later, to the
/// application's delegate. Permission and registration are remembered from one launch to the next. Main thread.
class UserNotifications : public NSObject {
public:
    using Local = std::shared_ptr<UILocalNotification>;
    static UserNotifications& current() { return shared<UserNotifications>(); }

    void registerUserNotificationSettings(unsigned types);  // asks the user, the first time
    unsigned currentUserNotificationSettings() const;       // the types that were asked for and are allowed

    /// Where alerts aren't allowed there is no banner: an application that is in front gets it at once, as if it had been tapped.
    void presentLocalNotificationNow(const Local& notification);
    void cancelLocalNotification(const Local& notification);

    void registerForRemoteNotifications();
    void unregisterForRemoteNotifications();
    bool isRegisteredForRemoteNotifications() const;

    // The user and the world

    Property<std::vector<Local>> presented;  // and neither tapped nor cancelled; the newest last
    void tap(const Local& notification);     // brings the application to the front
    NSError registrationFailure;             // when set, there is no token for pushes
    /// False when the application isn't registered, and hears nothing.
    bool deliverPush(Dictionary userInfo, UIBackgroundFetchCompletion done = {});
};

}  // namespace dulm
