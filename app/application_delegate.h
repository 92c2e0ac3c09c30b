#pragma once
#include "app/base_delegate.h"
#include "foundation/logging/logger.h"
#include "platform/ui/restoration.h"
#include "platform_utils/open_in_app/open_in_app_controller.h"
#include "ui/kit/dialogs/messages/hud_manager.h"

namespace dulm {

class BXEAppleCalendarController;
class BXECalendarController;
class BXEContactsController;
class BXEQuembaDataServiceListener;
class JEUIncomingNotificationHandler;
class HKHealthStore;
class JEUMinuteNotificationProvider;
class ServiceModule;

/// Posted with the application as sender, when it has left the screen.
inline constexpr const char* kJEUApplicationWillTakeBackgroundSnapshotNotification =
    "kJEUApplicationWillTakeBackgroundSnapshotNotification";

/// The spine of the application: brings everything up in a fixed order (delegate_launch.cc), and hands what the system has to say to those
/// whom it concerns (delegate_lifecycle.cc). Lives on the main thread.
class BXEApplicationDelegate : public JEUBaseAppDelegate, public UIStateRestorationDelegate, public VRNOpenInAppControllerDelegate {
public:
    static std::shared_ptr<BXEApplicationDelegate> applicationDelegate();  // null before the launch
    static std::vector<std::shared_ptr<ServiceModule>> serviceModules();
    static std::map<LogLevel, uint64_t> maximumLogSizes();  // in bytes

    explicit BXEApplicationDelegate(Date launchDate);
    ~BXEApplicationDelegate() override;

    const std::shared_ptr<UIWindow>& window();  // made on first use
    void setWindow(std::shared_ptr<UIWindow> window) { jeuWindow_ = std::move(window); }

    Date launchDate() const { return launchDate_; }  // or that of the last return to the foreground
    Date activeDate() const { return activeDate_; }
    std::optional<Date> backgroundDate() const;  // also of the run before
    void setBackgroundDate(Date date);
    bool lastExitHadUrgentMemoryWarning() const { return lastExitHadUrgentMemoryWarning_; }
    bool isBackgroundFetching() const { return isBackgroundFetching_; }
    const std::shared_ptr<HKHealthStore>& sharedHKHealthStore() const { return sharedHKHealthStore_; }  // null where there is none

    std::optional<bool> openURL(const NSURL& url) override;  // outside the application, without asking the user
    void dismissQuembaKitModals();
    void showLaunchTimeToast(const std::string& message);

    /// For a driver outside the application that needs it as it was when it was installed. Both blocks may be missing.
    void resetToFactoryDefaults(Job reset, Job completion);
    static Dictionary TestingDefaultsToSet();

    bool applicationWillFinishLaunchingWithOptions(UIApplication&, const Dictionary& options) override;
    bool applicationDidFinishLaunchingWithOptions(UIApplication&, const Dictionary& options) override;
    void applicationWillEnterForeground(UIApplication&) override;
    void applicationDidEnterBackground(UIApplication&) override;
    void applicationDidBecomeActive(UIApplication&) override;
    void applicationWillResignActive(UIApplication&) override;
    void applicationWillTerminate(UIApplication&) override;
    void applicationPerformFetchWithCompletionHandler(UIApplication&, UIBackgroundFetchCompletion done) override;
    void applicationDidRegisterUserNotificationSettings(UIApplication&, unsigned types) override;
    void applicationDidRegisterForRemoteNotificationsWithDeviceToken(UIApplication&, const Data& token) override;
    void applicationDidFailToRegisterForRemoteNotificationsWithError(UIApplication&, const NSError& error) override;
    void applicationDidReceiveRemoteNotification(UIApplication&, const Dictionary& userInfo, UIBackgroundFetchCompletion done) override;
    void applicationDidReceiveLocalNotification(UIApplication&, const std::shared_ptr<UILocalNotification>& notification) override;
    bool applicationShouldSaveApplicationState(NSKeyedArchiver& coder) override;
    bool applicationShouldRestoreApplicationState(NSKeyedUnarchiver& coder) override;

private:
    void updateFileProtectionAttributes();
    void installProtocolHandlers();
    void startAccounts();
    void startBackgroundOperations();
    void checkForRequiredUpdate();
    void setupLocationManagerWithLaunchOptions(const Dictionary& options);
    void startPhoneSources();
    void showUninstallDialog();
    void showHomeScreen();
    void followNotifications();
    void uploadArchivedFeedbackReports();

    void resetDismissModalViewControllers(Job completion);
    void resetForgetIdentities(Job completion);
    void resetCleanup(Job completion);

    std::shared_ptr<UIWindow> jeuWindow_;
    Date launchDate_, activeDate_ = launchDate_;
    std::optional<Date> resignedActiveDate_, lastBackgroundFetchDelegateDate_;
    std::shared_ptr<JEUIncomingNotificationHandler> notificationHandler_;
    std::shared_ptr<BXECalendarController> tessalineCalendarController_;
    std::shared_ptr<BXEAppleCalendarController> tessalineAppleCalendarController_;
    std::shared_ptr<BXEContactsController> tessalineContactsController_;
    std::shared_ptr<BXEQuembaDataServiceListener> bugReports_;
    std::shared_ptr<JEUMinuteNotificationProvider> minuteNotificationProvider_;
    std::shared_ptr<HKHealthStore> sharedHKHealthStore_;
    FUEHUDSuspensionToken messagesWait_;  // while the application is behind
    bool lastLaunchWasBackground_ = false, lastExitHadUrgentMemoryWarning_ = false, isBackgroundFetching_ = false;
};

}  // namespace dulm
