/*
 * Gives the application a set of hooks to override, each with a default body, so a subclass writes
 * only those it needs. Plain events default to doing nothing, and the two launching hooks to true.
 * A hook that is handed a completion calls it at once with no new data, and a URL is refused.
 */
#pragma once
#include "platform/system/application.h"

namespace dulm {

// The name alone is enough here, since only a shared pointer to it is passed on.
struct UILocalNotification;

enum UIBackgroundFetchResult { UIBackgroundFetchResultNewData = 0, UIBackgroundFetchResultNoData = 1, UIBackgroundFetchResultFailed = 2 };
using UIBackgroundFetchCompletion = std::function<void(UIBackgroundFetchResult)>;

/// What the system tells the application, on the main thread, each time before it posts the notification of the same name.
class UIApplicationDelegate {
public:
    // Lets a subclass be destroyed properly through a pointer to this class.
    virtual ~UIApplicationDelegate() = default;
    virtual bool applicationWillFinishLaunchingWithOptions(UIApplication&, const Dictionary&) { return true; }
    virtual bool applicationDidFinishLaunchingWithOptions(UIApplication&, const Dictionary&) { return true; }
    virtual void applicationDidBecomeActive(UIApplication&) {}
    virtual void applicationWillResignActive(UIApplication&) {}
    virtual void applicationDidEnterBackground(UIApplication&) {}
    virtual void applicationWillEnterForeground(UIApplication&) {}
    virtual void applicationWillTerminate(UIApplication&) {}
    virtual void applicationDidReceiveMemoryWarning(UIApplication&) {}
    // An override replaces the call of `done` too, so it has to report its own result.
    virtual void applicationPerformFetchWithCompletionHandler(UIApplication&, UIBackgroundFetchCompletion done) {
        done(UIBackgroundFetchResultNoData);
    }
    virtual bool applicationOpenURL(UIApplication&, const std::string& /*url*/, const std::string& /*sourceApplication*/,
                                    const Value& /*annotation*/) {
        return false;
    }

    // See user_notifications.h.
    virtual void applicationDidRegisterUserNotificationSettings(UIApplication&, unsigned /*types*/) {}
    virtual void applicationDidRegisterForRemoteNotificationsWithDeviceToken(UIApplication&, const Data& /*token*/) {}
    virtual void applicationDidFailToRegisterForRemoteNotificationsWithError(UIApplication&, const NSError&) {}
    // `done` comes by value, so an override may keep it and answer after its work has ended.
    virtual void applicationDidReceiveRemoteNotification(UIApplication&, const Dictionary& /*userInfo*/, UIBackgroundFetchCompletion done) {
        done(UIBackgroundFetchResultNoData);
    }
    virtual void applicationDidReceiveLocalNotification(UIApplication&, const std::shared_ptr<UILocalNotification>&) {}
};

}  // namespace dulm
