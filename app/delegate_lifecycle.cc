/*
 * Follows the app between foreground and background, measures the time spent on each side, and
 * hands system callbacks on to the services concerned. The times rest on a few dates: those of
 * becoming and resigning active live in members and end with the process, while the background
 * date is stored in user defaults and lets a cold launch measure across processes. Entering the
 * background suspends messages and returning resumes them, with messagesWait_ linking the two.
 * State restoration is tied to the account that was current when the state was saved.
 */
#include "accounts/account.h"
#include "accounts/auth_service.h"
#include "analytics/gateway/analytics.h"
#include "analytics/gateway/perf_log.h"
#include "app/application_delegate.h"
#include "assistant/notifications/incoming_notification_handler.h"
#include "assistant/notifications/permissions_manager.h"
#include "assistant/notifications/registration_manager.h"
#include "foundation/categories/delayed_block.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/log.h"
#include "phone_sources/notifications_controller.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"
#include "ui/framework/links/external_url_launcher.h"
#include "ui/framework/messages/toast_view.h"
#include "ui/kit/dialogs/modal_window_controller.h"
#include "voice/search/domain_manager.h"
#include "watch_link/settings/ble_regression.h"

namespace dulm {

constexpr const char* lastBackgroundDateKey = "kJEUApplicationLastBackgroundDateKey";
// Saving and restoring must use the same key. If it changed, older archives would read as null
// here, and applicationShouldRestoreApplicationState accepts null for whichever account is
// current.
constexpr const char* restoredAccountKey = "currentAccountID";
constexpr int64_t exitTypeOfLeavingTheScreen = 2;

// A missing date gives 0, the same as no time passed, so a caller that must tell the two apart has
// to report that separately.
static double secondsSinceOrZero(const std::optional<Date>& date) { return date ? Date::now() - *date : 0; }

// Empty until the app has first gone to the background, and again after a factory reset has
// cleared the defaults.
std::optional<Date> BXEApplicationDelegate::backgroundDate() const {
    return NSUserDefaults::standardUserDefaults().dateForKey(lastBackgroundDateKey);
}

void BXEApplicationDelegate::setBackgroundDate(Date date) { NSUserDefaults::standardUserDefaults().setObject(date, lastBackgroundDateKey); }

// In front and behind

void BXEApplicationDelegate::applicationWillEnterForeground(UIApplication&) {
    JEUPerfLog::startPlaceholderScenario(kPerfScenarioPlaceholderAppResume);
    // A resume counts as a new launch for whatever measures from launchDate_.
    launchDate_ = Date::now();
    isBackgroundFetching_ = false;
    FUEHUDManager::resumeMessagesWithToken(messagesWait_);
    JEUAnalytics::logBackgroundLocationTrackingStatus();
    // The interval has to be read before the date is cleared. Clearing it makes the next
    // background fetch count as the first of a new stay in the background.
    JEUAnalytics::applicationReturnedToForegroundWithBackgroundFetchDelegateInterval(secondsSinceOrZero(lastBackgroundFetchDelegateDate_));
    lastBackgroundFetchDelegateDate_.reset();
    // The exchange clears the flag as it reads it, so only the first return after a background
    // launch takes this branch.
    if (std::exchange(lastLaunchWasBackground_, false))
        logError("App launched in the background #ble");
    else
        logError("App resumed from being in background. #ble");
}

void BXEApplicationDelegate::applicationDidBecomeActive(UIApplication& application) {
    logError("applicationDidBecomeActive #ble");
    activeDate_ = Date::now();
    application.applicationIconBadgeNumber = 0;
    serviceForProtocol<BXRNotificationsController>()->handleAndDismissDisplayedNotificationsIfNecessary();
    JEUSearchDomainManager::sharedInstance()->checkSearchDomainIfNecessary();
    // With a resign date in this process it is a return: resigned at 100 and active at 130 gives
    // false and 30 seconds. Without one it is a cold launch, measured from the stored date: 1000
    // and 1600 give true and 600. On the very first run both are missing and nothing is reported.
    // activeDate_ must be set before this.
    if (const auto since = resignedActiveDate_ ? resignedActiveDate_ : backgroundDate())
        JEUAnalytics::appReturnedToForegroundOnColdLaunch(!resignedActiveDate_, activeDate_ - *since);
    if (UIAccessibilityIsVoiceOverRunning()) JEUAnalytics::voiceOverEnabledAtLaunch();
    JEUAnalytics::logAccountCountOnForegrounding(int64_t(serviceInstance<JEUAuthService>()->identities().size()));
    BXEiOS10BLERegression::notifyUserIfRequired();
}

void BXEApplicationDelegate::applicationWillResignActive(UIApplication&) {
    logError("applicationWillResignActive #ble");
    // This also happens without leaving for the background, for instance when a call or a system
    // panel covers the app, so the next activation may follow with no foreground callback between.
    resignedActiveDate_ = Date::now();
    JEUAnalytics::appEnteredBackgroundAfterDuration(*resignedActiveDate_ - activeDate_);
}

void BXEApplicationDelegate::applicationDidEnterBackground(UIApplication& application) {
    logError("applicationDidEnterBackground #ble");
    JEUPerfLog::abandonAllLaunchPerfScenarios();
    JEUPerfLog::abandonAllResumePerfScenarios();
    // Stored now because a suspended app can be ended without another callback; the next cold
    // launch measures from this date.
    setBackgroundDate(Date::now());
    JEUAnalytics::applicationDidExit(exitTypeOfLeavingTheScreen);
    if (window()->rootViewController()) dismissQuembaKitModals();  // a refused launch has nothing to show but its dialog
    messagesWait_ = FUEHUDManager::suspendAllMessages();           // what goes wrong meanwhile is told to the user, not to an empty room
    // Observers run inside post, so their changes are made before the layout below. One that put
    // off its hiding to a later turn of the main queue could miss the snapshot.
    NSNotificationCenter::defaultCenter().post(kJEUApplicationWillTakeBackgroundSnapshotNotification, strong(&application));
    window()->layoutIfNeeded();  // what the observers have hidden is gone before the system looks
}

void BXEApplicationDelegate::applicationWillTerminate(UIApplication&) {
    logError("applicationWillTerminate #ble");
    // Drops every observer registered with the delegate as its owner, including those added during
    // the launch.
    NSNotificationCenter::defaultCenter().removeObserver(this);
    JEUAnalytics::appClosedAfterDuration(Date::now() - activeDate_);
}

void BXEApplicationDelegate::applicationPerformFetchWithCompletionHandler(UIApplication&, UIBackgroundFetchCompletion done) {
    isBackgroundFetching_ = true;
    const Date start = Date::now();
    // Decided before the date is overwritten below. The first fetch is measured from entering the
    // background, later ones from the fetch before: background at 0 and fetches at 600 and 1500
    // give 600 with true, then 900 with false.
    const bool isFirst = !lastBackgroundFetchDelegateDate_;
    JEUAnalytics::startedBackgroundFetchDelegateAfterInterval(
        secondsSinceOrZero(isFirst ? backgroundDate() : lastBackgroundFetchDelegateDate_), isFirst);
    lastBackgroundFetchDelegateDate_ = Date::now();
    done(UIBackgroundFetchResultNewData);
    JEUAnalytics::endedBackgroundFetchDelegateAfterInterval(Date::now() - start);
    isBackgroundFetching_ = false;
}

// Notifications

void BXEApplicationDelegate::applicationDidRegisterUserNotificationSettings(UIApplication&, unsigned types) {
    serviceInstance<JEUNotificationPermissionsManager>()->applicationDidRegisterUserNotificationSettings(types);
}

// This or the failure callback below answers a request to register for remote notifications; both
// go to the same manager, which also refreshes the registration at launch.
void BXEApplicationDelegate::applicationDidRegisterForRemoteNotificationsWithDeviceToken(UIApplication&, const Data& token) {
    JEUNotificationRegistrationManager::sharedRegistrationManager().didRegisterWithDeviceToken(token);
}

void BXEApplicationDelegate::applicationDidFailToRegisterForRemoteNotificationsWithError(UIApplication&, const NSError& error) {
    JEUNotificationRegistrationManager::sharedRegistrationManager().didFailToRegisterForRemoteNotificationsWithError(error);
}

void BXEApplicationDelegate::applicationDidReceiveRemoteNotification(UIApplication&, const Dictionary& userInfo,
                                                                     UIBackgroundFetchCompletion done) {
    // The duty to call done passes to the handler along with the message.
    notificationHandler_->applicationDidReceiveRemoteNotification(userInfo, done);
}

void BXEApplicationDelegate::applicationDidReceiveLocalNotification(UIApplication&, const LocalNotification& notification) {
    notificationHandler_->applicationDidReceiveLocalNotification(notification);
}

// One account's screens are not shown to another

static std::optional<std::string> userIDOfCurrentAccount() {
    const auto account = JEUAccount::currentAccount();
    return account ? std::optional(account->identityUserID()) : std::nullopt;
}

bool BXEApplicationDelegate::applicationShouldSaveApplicationState(NSKeyedArchiver& coder) {
    // Otherwise the next launch could briefly show a picture of this account's screen, even if
    // someone else is signed in by then.
    UIApplication::sharedApplication().ignoreSnapshotOnNextApplicationLaunch();
    coder.encodeObject(userIDOfCurrentAccount(), restoredAccountKey);
    return true;
}

bool BXEApplicationDelegate::applicationShouldRestoreApplicationState(NSKeyedUnarchiver& coder) {
    const Value saved = coder.decodeObject(restoredAccountKey);
    // State saved by user A returns only while A is current, not for B or for nobody. State saved
    // with no account belongs to no one and is accepted for all. The comparison relies on
    // startAccounts having signed the user in earlier in the launch.
    return saved.isNull() || saved == Value(userIDOfCurrentAccount());
}

// Services for others

std::optional<bool> BXEApplicationDelegate::openURL(const NSURL& url) {
    // The app's own scheme is turned away, since passing it to the system would only lead back
    // here.
    if (!url || url.scheme() == "dulmapp") return false;
    JEUExternalURLLauncher::launcher()->openURL(url, false);
    return true;
}

void BXEApplicationDelegate::dismissQuembaKitModals() {
    auto& modals = FUEModalWindowController::sharedController();
    modals.setModalViewStackHidden(true);
    for (const auto& modal : modals.modalViewStack()) modal->dismissWithCancelAction(true);
}

void BXEApplicationDelegate::showLaunchTimeToast(const std::string& message) {
    constexpr double fromRight = 10, fromBottom = 80, fadeSeconds = 1;
    constexpr Duration staysFor = 6s;
    const auto window = UIScreen::mainScreen().keyWindow();
    if (!window || !BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefShowLaunchTime).boolean()) return;
    const auto toast = make<JEUToastView>(message);
    toast->sizeToFit();
    const CGSize size = toast->bounds().size();
    // The size must be known first, hence sizeToFit above. In a window of 320 by 568, a toast of
    // 100 by 30 lands at x 210 and y 458.
    toast->setFrame({{window->bounds().width - fromRight - size.width, window->bounds().height - fromBottom - size.height}, size});
    toast->autoresizingMask =
        UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;
    toast->setAlpha(1);
    window->addSubview(toast);
    // The block holds the toast until the fade begins. The animations run inside the call and may
    // capture by reference; the completion comes later and takes its own weak pointer, so a toast
    // already gone is left alone.
    const auto fade = [toast] {
        UIView::animateWithDuration(
            fadeSeconds, 0, UIViewAnimationOptionAllowUserInteraction, [&] { toast->setAlpha(0); },
            [known = std::weak_ptr(toast)](bool) {
                if (const auto faded = known.lock()) faded->removeFromSuperview();
            });
    };
    PerformBlockAfterDelay(fade, staysFor);
}

}  // namespace dulm
