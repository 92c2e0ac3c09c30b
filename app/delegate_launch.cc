// The order of the launch matters: each step may lean on all before it.

#include "accounts/accounts_module.h"
#include "accounts/current_account_manager.h"
#include "accounts/screens/web_view_authorization_handler.h"
#include "analytics/gateway/analytics.h"
#include "analytics/gateway/perf_log.h"
#include "app/application_delegate.h"
#include "app/application_module.h"
#include "app/bug_reports.h"
#include "app/crash_report_controller.h"
#include "app/net_stack_manager.h"
#include "app/screens/home_page.h"
#include "app/screens/pairing_flow.h"
#include "app/screens/settings/preferences_handler.h"
#include "app/startup_operations.h"
#include "app/static_host.h"
#include "app/upgrade_tasks.h"
#include "assistant/client/assistant.h"
#include "assistant/location/location_manager.h"
#include "assistant/notifications/incoming_notification_handler.h"
#include "assistant/notifications/registration_manager.h"
#include "feedback/uploader.h"
#include "fetcher/start.h"
#include "foundation/categories/device_metrics.h"
#include "foundation/categories/file_protection.h"
#include "foundation/categories/minute_notification.h"
#include "foundation/config/file_paths.h"
#include "foundation/config/reachability.h"
#include "foundation/logging/log.h"
#include "phone_sources/app_preferences.h"
#include "phone_sources/calendar_controller.h"
#include "phone_sources/contacts_controller.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/health_store.h"
#include "platform/system/notification_center.h"
#include "platform/system/process_info.h"
#include "platform/text/strings_table.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform_utils/images/resource_loader.h"
#include "sign_in_approval/extension.h"
#include "ui/framework/base/window.h"
#include "ui/framework/web/local_storage.h"
#include "ui/kit/dialogs/alert_view.h"
#include "voice/relay/voice_module.h"
#include "watch_faces/watch_faces.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/settings/oem_customizations.h"
#include "watch_link/wearable_service.h"

namespace dulm {

// Both delays count from the call to startPhoneSources, late in the launch, not from the start of
// the process.
constexpr Duration calendarsAfterLaunch = 5s, contactsAfterLaunch = 10s;
constexpr int64_t newestRefusedSchemaVersion = 2;

// Yields null when the shared application has no delegate or one of another class, since the cast
// is dynamic. Callers must check before they use it.
std::shared_ptr<BXEApplicationDelegate> BXEApplicationDelegate::applicationDelegate() {
    return std::dynamic_pointer_cast<BXEApplicationDelegate>(UIApplication::sharedApplication().delegate());
}

std::vector<std::shared_ptr<ServiceModule>> BXEApplicationDelegate::serviceModules() {
    return {make<JEUAccountsModule>(), make<JEUVoiceModule>(), make<JEUApplicationModule>()};
}

// The ceilings shrink as the level grows more serious: Debug gets 1,024,000, ten times the 102,400
// of Error. A level without an entry has no ceiling stated here.
std::map<LogLevel, uint64_t> BXEApplicationDelegate::maximumLogSizes() {
    return {{LogLevel::Debug, 1'024'000}, {LogLevel::Info, 512'000}, {LogLevel::Error, 102'400}};
}

// The notification handler is made here, not during the launch, because the launch and the
// notification callbacks use it without a null check. The health store stays null on devices
// without health data, so whoever uses it must test for that.
BXEApplicationDelegate::BXEApplicationDelegate(Date launchDate) : launchDate_(launchDate) {
    InitializeDeviceMetricsOnce();
    setupSearchBundleLoader(shared<VRNResourceLoaders>());
    notificationHandler_ = make<JEUIncomingNotificationHandler>();
    if (HKHealthStore::isHealthDataAvailable()) sharedHKHealthStore_ = make<HKHealthStore>();
}

BXEApplicationDelegate::~BXEApplicationDelegate() = default;

// The window is made at the first call and every later call gives the same one. The result refers
// to the member itself, so it must not outlive the delegate. Creation has no lock and touches
// UIKit: call this on the main thread.
const std::shared_ptr<UIWindow>& BXEApplicationDelegate::window() {
    if (!jeuWindow_) jeuWindow_ = make<JEUWindow>(UIScreen::mainScreen().bounds());
    return jeuWindow_;
}

// Runs before applicationDidFinishLaunchingWithOptions and does nearly all the work. A refused
// data schema leaves early with true: accounts, background operations and phone sources are then
// already started, but there are no watch faces, no home screen and no notification followers, and
// the window has no root controller. Other methods read that missing root as the sign of a refused
// launch.
bool BXEApplicationDelegate::applicationWillFinishLaunchingWithOptions(UIApplication& application, const Dictionary& options) {
    NSUserDefaults& defaults = NSUserDefaults::standardUserDefaults();
    // Tested against Background rather than Active, because an app launched by the user is still
    // Inactive at this point. The answer is taken once and used again for analytics below, so both
    // reports agree even if the state changes meanwhile.
    const bool isInForeground = application.applicationState() != UIApplication::Background;
    if (isInForeground) JEUPerfLog::startPlaceholderScenario(kPerfScenarioPlaceholderAppLaunch);
    updateFileProtectionAttributes();
    // The modules are configured ahead of the first serviceInstance call, which comes in
    // startAccounts. A step that asks for a service belongs below this line.
    BXRServiceLocator::sharedInstance().configureWithModules(serviceModules());
    installProtocolHandlers();
    JEULocalStorageController::setup();
    JEUCrashReportController::sharedInstance().start();
    JEUAnalytics::sharedAnalytics().openContainer();
    startFetching();
    // Read first, then cleared: the member keeps what the previous run left, while the stored flag
    // starts this run as false. In the opposite order the member would be false at every launch. A
    // missing key also reads as false.
    lastExitHadUrgentMemoryWarning_ = defaults.boolForKey(kJEUReceivedUrgentMemoryWarningKey);
    defaults.setObject(false, kJEUReceivedUrgentMemoryWarningKey);
    performUpgradeTasks();
    updateNumberOfLaunchesOfCurrentVersion();
    startAccounts();
    startListeningToQueries();
    startBackgroundOperations();
    JEUAnalytics::logReachability(*serviceInstance<VRNReachability>());
    checkForRequiredUpdate();
    JEUAnalytics::appLaunchedInForeground(isInForeground);
    setupLocationManagerWithLaunchOptions(options);
    startPhoneSources();
    BXEVeySynchronizer::sharedInstance();

    // A missing key reads as 0, so a new installation passes. Stored versions 1 and 2 are refused,
    // and 3 or more pass.
    if (const int64_t schema = defaults.integerForKey("TessalineDataItemsSchemaVersion");
        schema != 0 && schema <= newestRefusedSchemaVersion) {
        showUninstallDialog();
        return true;
    }
    startWatchFaces();
    if (BXRPairingManager::isPairedToTessalineDevice()) {
        BXEVeySynchronizer::sharedInstance().reloadVeyCards();
        BXRWearableService::sharedInstance().initializeIfNecessary();
    }
    // The root controller has to be in place before this method returns, because
    // applicationDidFinishLaunchingWithOptions starts state restoration only if it finds one.
    showHomeScreen();
    notificationHandler_->applicationDidFinishLaunchingWithOptions(options);
    followNotifications();
    // The list is taken by reference, since an insert into a copy would be lost. The download goes
    // in at the front, ahead of the strategies already there, and each further run of this code
    // would add it once more.
    auto& strategies = BXRAsset::assetDataRetrievalStrategies();
    strategies.insert(strategies.begin(), [](const auto&, const std::string& digest) { return downloadAsset(digest); });
    return true;
}

bool BXEApplicationDelegate::applicationDidFinishLaunchingWithOptions(UIApplication& application, const Dictionary&) {
    // No root controller means that the launch was refused, so there is nothing to restore into.
    // The window is made visible in both cases.
    if (window()->rootViewController()) UIStateRestoration::current().start(weak(this), window());
    window()->makeKeyAndVisible();
    BXRUserPreferences::defaultUserPreferences().setDelegate(make<BXEUserPreferencesQuembaHandler>());
    // Kept for applicationWillEnterForeground, which reads it once and clears it, to tell the
    // first appearance after a background launch from an ordinary resume.
    lastLaunchWasBackground_ = application.applicationState() == UIApplication::Background;
    if (lastLaunchWasBackground_)
        logError("App launched for the first time in Background #ble");
    else
        logError("App launched for the first time from nothing (Cold Launch) #ble");
    return true;
}

// The top-level directories are handled before the launch goes on to open its stores. The full
// pass goes to the background queue, so the launch doesn't wait for it, and later steps can't
// count on it being finished.
void BXEApplicationDelegate::updateFileProtectionAttributes() {
    if (!jeu_shouldUpdateFileProtectionAttributes()) return;
    jeu_updateFileProtectionAttributesForTopLevelDirectories();
    Process::current().background->async(jeu_updateFileProtectionAttributesAll);
}

/// The last one is asked first.
void BXEApplicationDelegate::installProtocolHandlers() {
    // Registered second, the authorization handler gets to see a request before any protocol class
    // that the net stack registers in install. Swapping the two lines would reverse that.
    JEUVastelNetStackManager::sharedInstance().install();
    NSURLProtocol::registerClass(NSURLProtocol::classOf<JEUWebViewAuthorizationHandler>());
}

void BXEApplicationDelegate::startAccounts() {
    serviceInstance<VOBSSOServiceExtension>();  // from now on it hears of accounts that come and go
    // The validity check comes before autoSignIn, so an account is examined before it is signed
    // in. With nobody to sign in, autoSignIn gives null and no reminder manager is set up.
    const auto manager = serviceInstance<JEUCurrentAccountManager>();
    manager->checkCurrentAccountValidityIfNecessary();
    if (const auto account = manager->autoSignIn()) account->setupReminderManagerIfNecessary();
}

// All operations are added before the manager starts. They run apart from this call, so nothing
// later in the launch may rely on their results, such as minuteNotificationProvider_ being set.
void BXEApplicationDelegate::startBackgroundOperations() {
    auto& manager = JEUBackgroundOperationsManager::sharedManager();
    manager.addOperationWithName("NotificationRegistration", true, 0s, [] {
        JEUNotificationRegistrationManager::sharedRegistrationManager().updateRegistrationInfoIfNecessary();
    });
    manager.addOperationWithName("MinuteNotificationProvider", true, 10s,
                                 weakly(this, [this] { minuteNotificationProvider_ = make<JEUMinuteNotificationProvider>(); }));
    // The result is dropped on purpose: once the old database is gone, removal fails at each
    // launch, and that is the normal case.
    manager.addOperationWithName("RemoveLegacySearchHistoryDatabase", false, 0s, [] {
        (void)NSFileManager::defaultManager().remove(BXRFilePaths::filePaths().libraryPathWithName("searchhistory.db"));
    });
    // The service is looked up when the operation runs, not captured now, and a null result just
    // skips the update.
    manager.addOperationWithName("UpdateKibronaEnrollment", true, 5s, [] {
        if (const auto approval = serviceInstance<VOBSSOServiceExtension>()) approval->updateKibronaEnrollments();
    });
    manager.addOperations(JEUStartupOperations::allStartupOperations());
    manager.start();
}

void BXEApplicationDelegate::checkForRequiredUpdate() {
    // The callback can come more than once, and its copies must share one record of the dialog,
    // hence the shared pointer. The weak pointer inside doesn't keep a closed dialog alive: a
    // first call shows one, a second finds it still there and returns, and a call after its
    // release shows a new one.
    const auto shown = std::make_shared<std::weak_ptr<FUEAlertView>>();
    whenUpdateIsRequired(weakly(this, [this, shown](const std::string& url) {
        if (shown->lock()) return;  // yesterday's still waits for the user
        const auto dialog = FUEAlertView::errorDialog(false);
        dialog->setTitle(localizedStringForKey("ATTENTION", "Attention"));
        dialog->setSubtitle(localizedStringForKey("UPDATE_APP_MESSAGE",
                                                  "This version of the app is no longer supported. Please update to the latest version."));
        // This goes through the delegate's own openURL, which opens nothing if the address doesn't
        // parse or has the app's own scheme.
        dialog->addTitle(localizedStringForKey("OK", "OK"), weakly(this, [this, url] { openURL(NSURL::fromString(url)); }));
        dialog->show();
        *shown = dialog;
    }));
}

void BXEApplicationDelegate::setupLocationManagerWithLaunchOptions(const Dictionary&) {
    auto& manager = JEULocationManager::sharedLocationManager();
    JEUAnalytics::logCoreLocationAuthorizationStatus();
    JEUAnalytics::logRegionMonitoringAvailability();
    // The manager is asked anew at each launch, so a change to the system's location setting made
    // between two runs is taken up here.
    manager.setEnabled(manager.isLocationServicesEnabled());
}

// The controllers are made first because the jobs below use them without a null check. The mail
// setting is applied to every link and again whenever the current account or a decision about
// accounts changes.
void BXEApplicationDelegate::startPhoneSources() {
    tessalineCalendarController_ = make<BXECalendarController>();
    tessalineAppleCalendarController_ = make<BXEAppleCalendarController>();
    tessalineContactsController_ = make<BXEContactsController>();
    bugReports_ = make<BXEQuembaDataServiceListener>();
    BXRWearableService::sharedInstance().attachToEveryLink(this, BXRAppPreferencesUtil::blockOtherMailAppsBesideMailCards);
    for (const char* change : {kJEUCurrentAccountDidChange, kJEUAccountDecisionsDidChange})
        NSNotificationCenter::defaultCenter().addObserver(
            this, change, nullptr, [](auto&) { mainQueue()->perform(BXRAppPreferencesUtil::blockOtherMailAppsBesideMailCards); });
    // The jobs hold a raw pointer to the delegate and are kept by timers and observers long after
    // this method returns, which is why they go through weakly.
    Job sendEvents = weakly(this, [this] {
        tessalineCalendarController_->fetchCalendarEventsIfNecessary();
        tessalineAppleCalendarController_->fetchCalendarEventsIfNecessary();
    });
    Job sendContacts = weakly(this, [this] { tessalineContactsController_->syncContactsIfNecessary(); });
    mainQueue()->after(calendarsAfterLaunch, sendEvents);
    mainQueue()->after(contactsAfterLaunch, sendContacts);
    // A new pairing or a loss of mirrored items sends everything again without waiting for the
    // timers, which still fire. Pairing 3 seconds after this method ran means calendars at 3 and 5
    // seconds and contacts at 3 and 10; the IfNecessary methods decide whether a repeat does any
    // work.
    for (const char* name : {kJEUPairingFlowDidPairNotification, kBXRMirroredItemsWereLost})
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, [sendEvents, sendContacts](auto&) {
            sendEvents();
            sendContacts();
        });
}

// Quit ends the process and changes nothing stored, so the next launch arrives here again for as
// long as the old schema version remains in the defaults.
void BXEApplicationDelegate::showUninstallDialog() {
    const auto dialog = FUEAlertView::errorDialog(false);
    dialog->setTitle("Fatal Error");
    dialog->setSubtitle("Please uninstall this app, reinstall from velbrook and factory reset your watch");
    dialog->addTitle("Quit", [] { exitProcess(0); });
    dialog->show();
}

void BXEApplicationDelegate::showHomeScreen() {
    const auto home = make<BXEHomePageController>();
    // Saved state finds its controller by this identifier. After a change of name, state saved
    // under the former one no longer matches.
    home->restorationIdentifier = "_rootViewController";
    const auto navigation = make<UINavigationController>(home);
    navigation->setNavigationBarHidden(true);
    window()->setRootViewController(navigation);
}

void BXEApplicationDelegate::followNotifications() {
    // Moves each handler to the main queue, since the poster may be on another thread. Handlers
    // that use the delegate are wrapped in weakly; the two for customizations need only the
    // defaults.
    const auto on = [this](const char* name, Job handle) {
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, [handle](auto&) { mainQueue()->perform(handle); });
    };
    on(kVRNReachabilityChangedNotification, weakly(this, [this] { uploadArchivedFeedbackReports(); }));
    on(kTessalineImportOEMCustomizationsNotification, [] { bxr_OEMCustomizationsImportPromise(NSUserDefaults::standardUserDefaults()); });
    on(kTessalineClearOEMCustomizationsNotification, [] { bxr_clearOEMCustomizations(NSUserDefaults::standardUserDefaults()); });
}

void BXEApplicationDelegate::uploadArchivedFeedbackReports() {
    // The notification tells of a change in either direction, so a lost connection also leads here
    // and must not start an upload.
    if (serviceInstance<VRNReachability>()->isReachable()) make<FKFeedbackReportUploader>()->uploadAllArchivedFeedbackReports();
}

}  // namespace dulm
