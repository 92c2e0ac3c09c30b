/*
 * Shows an application's own notifications, asks for permission and registers for pushes, and
 * reports the results to the application's delegate. Calls change the state first and then go
 * through tellDelegateLater, so the delegate hears of them in a later job of the main queue, never
 * inside the call. The types asked for and the device token are kept in a defaults suite, the
 * banners in the list presented. A push is accepted only while a token is stored.
 */
#include "platform/system/user_notifications.h"

#include "platform/storage/user_defaults.h"
#include "platform/system/permissions.h"

namespace dulm {

constexpr size_t deviceTokenSize = 32, mostPresentedNotifications = 64;

static NSUserDefaults& notificationMemory() { return NSUserDefaults::suiteNamed("UserNotifications"); }

// The delegate is looked up when the job runs, so one set after the call still hears of it;
// without one the message is dropped.
static void tellDelegateLater(std::function<void(UIApplicationDelegate&, UIApplication&)> tell) {
    mainQueue()->async([tell] {
        UIApplication& application = UIApplication::sharedApplication();
        if (const auto delegate = application.delegate()) tell(*delegate, application);
    });
}

void UserNotifications::registerUserNotificationSettings(unsigned types) {
    // Stored before the request, because the answer reads the types back through
    // currentUserNotificationSettings. Asking for sound and alert stores 6; the delegate then
    // hears 6 if allowed and 0 if refused.
    notificationMemory().setObject(types, "types");
    Permissions::current().request(Permissions::Notifications, weakly(this, [this](bool) {
                                       tellDelegateLater([allowed = currentUserNotificationSettings()](auto& delegate, auto& application) {
                                           delegate.applicationDidRegisterUserNotificationSettings(application, allowed);
                                       });
                                   }));
}

unsigned UserNotifications::currentUserNotificationSettings() const {
    // Permission is asked for at each call, so the stored types count for nothing while it is
    // withheld and count again once it is given.
    const bool isAllowed = Permissions::current().status(Permissions::Notifications) == Permissions::Authorized;
    return isAllowed ? unsigned(notificationMemory().integerForKey("types")) : 0;
}

// Local ones

static void handOverLocalNotification(const UserNotifications::Local& notification) {
    tellDelegateLater(
        [notification](auto& delegate, auto& application) { delegate.applicationDidReceiveLocalNotification(application, notification); });
}

void UserNotifications::presentLocalNotificationNow(const Local& notification) {
    livesOn(mainQueue());
    if (!notification) return;
    if (!(currentUserNotificationSettings() & UIUserNotificationTypeAlert)) {
        if (UIApplication::sharedApplication().applicationState() == UIApplication::Active) handOverLocalNotification(notification);
        return;
    }
    auto all = presented.get();
    // The list holds 64 at most: the 65th pushes out the first, which is the oldest.
    if (all.size() == mostPresentedNotifications) all.erase(all.begin());
    all.push_back(notification);
    presented = std::move(all);
}

void UserNotifications::cancelLocalNotification(const Local& notification) {
    livesOn(mainQueue());
    auto all = presented.get();
    // The list is assigned only if something was removed, so cancelling what isn't shown changes
    // nothing for those who watch it.
    if (std::erase(all, notification)) presented = std::move(all);
}

void UserNotifications::tap(const Local& notification) {
    const Local tapped = notification;  // it may be the list's own pointer
    cancelLocalNotification(tapped);
    handOverLocalNotification(tapped);
    // Queued behind the delegate's message, so the delegate hears of the notification before the
    // application comes to the front.
    mainQueue()->async([] { UIApplication::sharedApplication().enterForeground(); });
}

// Pushes

void UserNotifications::registerForRemoteNotifications() {
    if (registrationFailure)
        return tellDelegateLater([error = registrationFailure](auto& delegate, auto& application) {
            delegate.applicationDidFailToRegisterForRemoteNotificationsWithError(application, error);
        });
    // The token is made once and kept: registering again reports the same one, and a new one is
    // made after unregistering.
    if (!isRegisteredForRemoteNotifications()) notificationMemory().setObject(Data(randomBytes(deviceTokenSize)), "token");
    tellDelegateLater([token = fromValue<Data>(notificationMemory().objectForKey("token"))](auto& delegate, auto& application) {
        delegate.applicationDidRegisterForRemoteNotificationsWithDeviceToken(application, token);
    });
}

void UserNotifications::unregisterForRemoteNotifications() { notificationMemory().removeObject("token"); }

bool UserNotifications::isRegisteredForRemoteNotifications() const { return notificationMemory().objectForKey("token").getIf<Data>(); }

bool UserNotifications::deliverPush(Dictionary userInfo, UIBackgroundFetchCompletion done) {
    // Leaves before done is touched, so on false the caller never hears from it.
    if (!isRegisteredForRemoteNotifications()) return false;
    // The delegate can then call done without asking whether there is one.
    if (!done) done = [](UIBackgroundFetchResult) {};
    tellDelegateLater([userInfo, done](auto& delegate, auto& application) {
        delegate.applicationDidReceiveRemoteNotification(application, userInfo, done);
    });
    return true;
}

}  // namespace dulm
