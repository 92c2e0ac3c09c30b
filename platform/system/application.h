#pragma once
#include <map>

#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

// Names of the notifications that tell of the application's life, posted on the main thread.
inline constexpr const char* UIApplicationDidFinishLaunchingNotification = "UIApplicationDidFinishLaunchingNotification";
inline constexpr const char* UIApplicationDidBecomeActiveNotification = "UIApplicationDidBecomeActiveNotification";
inline constexpr const char* UIApplicationWillResignActiveNotification = "UIApplicationWillResignActiveNotification";
inline constexpr const char* UIApplicationDidEnterBackgroundNotification = "UIApplicationDidEnterBackgroundNotification";
inline constexpr const char* UIApplicationWillEnterForegroundNotification = "UIApplicationWillEnterForegroundNotification";
inline constexpr const char* UIApplicationDidReceiveMemoryWarningNotification = "UIApplicationDidReceiveMemoryWarningNotification";
inline constexpr const char* UIApplicationWillTerminateNotification = "UIApplicationWillTerminateNotification";
/// A new day has begun in the phone's zone, its clock was set, or it is in another zone.
inline constexpr const char* UIApplicationSignificantTimeChangeNotification = "UIApplicationSignificantTimeChangeNotification";
inline constexpr const char* UIApplicationDidChangeStatusBarOrientationNotification =
    "UIApplicationDidChangeStatusBarOrientationNotification";

// Why the system has launched the application: keys of the launch options, which come with the first of those notifications.
inline constexpr const char* UIApplicationLaunchOptionsURLKey = "UIApplicationLaunchOptionsURLKey";
inline constexpr const char* UIApplicationLaunchOptionsRemoteNotificationKey = "UIApplicationLaunchOptionsRemoteNotificationKey";
inline constexpr const char* UIApplicationLaunchOptionsLocalNotificationKey = "UIApplicationLaunchOptionsLocalNotificationKey";
inline constexpr const char* UIApplicationLaunchOptionsLocationKey = "UIApplicationLaunchOptionsLocationKey";
inline constexpr const char* UIApplicationLaunchOptionsBluetoothCentralsKey = "UIApplicationLaunchOptionsBluetoothCentralsKey";
inline constexpr const char* UIApplicationLaunchOptionsBluetoothPeripheralsKey = "UIApplicationLaunchOptionsBluetoothPeripheralsKey";

inline constexpr const char* UIApplicationBackgroundRefreshStatusDidChangeNotification =
    "UIApplicationBackgroundRefreshStatusDidChangeNotification";

enum UIBackgroundRefreshStatus {  // whether the user lets the application be woken while it is behind others
    UIBackgroundRefreshStatusRestricted = 0,
    UIBackgroundRefreshStatusDenied = 1,
    UIBackgroundRefreshStatusAvailable = 2
};

class UIApplicationDelegate;

/// The application as the phone's system sees it: in front, behind, or about to end. Lives on the main thread; background
/// tasks may begin and end on any.
class UIApplication : public NSObject {
public:
    static UIApplication& sharedApplication();
    /// A program that has an application class of its own says so before anybody asks for the application.
    static void setSharedApplication(std::shared_ptr<UIApplication> application);

    std::shared_ptr<UIApplicationDelegate> delegate() const { return delegate_.lock(); }  // application_delegate.h
    void setDelegate(std::weak_ptr<UIApplicationDelegate> delegate) { delegate_ = std::move(delegate); }

    enum State { Active = 0, Inactive = 1, Background = 2 };
    State applicationState() const { return state_; }

    std::atomic<int64_t> applicationIconBadgeNumber = 0;
    std::atomic<bool> networkActivityIndicatorVisible = false;
    std::atomic<bool> interfaceIsLandscape = false;  // the screen keeps it, for those who know nothing else of screens
    void ignoreSnapshotOnNextApplicationLaunch() {}  // this phone shows no picture while an application starts
    UIBackgroundRefreshStatus backgroundRefreshStatus() const { return backgroundRefreshStatus_; }

    // What the phone's user or system does; each posts its notifications in the system's order.
    void finishLaunching(bool inBackground = false, Dictionary launchOptions = {});
    void enterBackground();  // background tasks then have `backgroundTimeLimit` to end
    void enterForeground();
    void receiveMemoryWarning();
    void terminate();  // the orderly end of its process does it, once the application has been launched
    void setBackgroundRefreshStatus(UIBackgroundRefreshStatus status);

    /// Time to finish something after the user has left. 0 (`UIBackgroundTaskInvalid`) when none is given. The handler is
    /// called on the main thread when time runs out; the task has to be ended exactly once either way.
    using BackgroundTask = uint64_t;
    static constexpr BackgroundTask UIBackgroundTaskInvalid = 0;
    static constexpr Duration backgroundTimeLimit = 180s;
    BackgroundTask beginBackgroundTask(std::string name, Job expirationHandler);
    void endBackgroundTask(BackgroundTask task);
    std::atomic<bool> grantsBackgroundTime = true;
    size_t backgroundTasks();                // that are still running
    double backgroundTimeRemaining() const;  // seconds; the largest number while no time is running out

    /// Opening links in other applications: the schemes of those that the phone has (at first only its own), and what was opened.
    std::vector<std::string> knownSchemes{"http", "https", "itms-apps", "itmss", "mailto", "maps", "sms", "tel"};
    std::vector<std::string> openedURLs;
    virtual bool canOpenURL(const std::string& url) const;
    virtual bool openURL(const std::string& url);

private:
    struct Task {
        std::string name;
        Job expirationHandler;
    };
    void tell(void (UIApplicationDelegate::*event)(UIApplication&), const char* notification);
    void waitForMidnight();
    void tellOfNewTime();
    void expireTasks();
    std::weak_ptr<UIApplicationDelegate> delegate_;
    std::atomic<State> state_ = Inactive;
    std::atomic<UIBackgroundRefreshStatus> backgroundRefreshStatus_ = UIBackgroundRefreshStatusAvailable;
    std::atomic<Duration> tasksExpireAt_ = never;
    Lock lock_;
    std::map<BackgroundTask, Task> tasks_;
    BackgroundTask tasksBegun_ = 0;
    std::shared_ptr<Timer> expiry_, midnight_;
};

}  // namespace dulm
