#pragma once
#include "location_reporting/collectors/basic_location_collector.h"
#include "location_reporting/collectors/ble_scanner.h"
#include "location_reporting/collectors/deferred_location_collector.h"
#include "location_reporting/collectors/visit_collector.h"
#include "location_reporting/manager/account_work.h"
#include "location_reporting/manager/enrichment.h"
#include "location_reporting/manager/manager_protocol.h"
#include "location_reporting/manager/pending_place_reports.h"
#include "location_reporting/manager/reporting_decision.h"
#include "location_reporting/manager/states.h"
#include "location_reporting/rules/analytics_manager.h"
#include "location_reporting/server/server.h"
#include "location_reporting/shared_keychain/keychain.h"
#include "location_reporting/triggers/burst_manager.h"
#include "location_reporting/triggers/trigger_manager.h"

namespace dulm {

// Posted on the main thread, with the manager as the sender: the host application may want to ask its user for that permission.
inline constexpr const char* ULRManagerNeedsLocationServicesAuthorizationNotification =
    "ULRManagerNeedsLocationServicesAuthorizationNotification";
inline constexpr const char* ULRManagerNeedsMotionActivityAuthorizationNotification =
    "ULRManagerNeedsMotionActivityAuthorizationNotification";

/// The front door of the location library. The host application makes one, names the accounts that it lets report, and switches history and
/// reporting on and off for them; the rest happens by itself. Whenever something changes, `updateReportingState` decides anew which
/// accounts this application reports, and starts or stops what collects locations. A collected location belongs to the accounts that were
/// reported at its time, and waits in their upload caches. Before each try to send it they are looked at again.
///
/// Public functions may be called on any thread that turns its loop; a completion comes later, there, and may be null. What decides and
/// reports lives on the manager's thread, which never waits for the server. What a user says calls off whatever it contradicts.
class ULRManager : public NSObject,
                   public ULRManagerProtocol,
                   public ULRServerDelegate,
                   public ULRTriggerManagerDelegate,
                   public ULRBurstManagerDelegate,
                   public ULRLocationCollectorDelegate,
                   public ULRVisitCollectorDelegate,
                   public ULRBLEScannerDelegate,
                   public ULRLocationManagerDelegate {
public:
    /// Null, and the log says why, when the application lacks something that the library needs; also for a second manager.
    static std::shared_ptr<ULRManager> create(const std::string& identifyingURLScheme, const std::shared_ptr<SSOService>& ssoService);
    ~ULRManager() override;
    void shutdown();  // for good; waits for the library's threads

    // What the host application allows (manager.cc)

    /// Until this has been called, for ten seconds at most, nothing is decided; then nobody may report.
    Result<> setReportableSSOIdentities(const std::vector<Identity>& identities) override;
    void allowUserLocationAccess();  // the phone may ask its user
    void allowUserMotionActivityAccess();
    static Scopes ULRScopes() { return ULRConnection::scopes(); }

    // How an account stands (states.cc)

    using EligibilityCompletion = std::function<void(ULRLocationReportingEligibility, const NSError&)>;
    /// Asks the server, unless that was done in the last ten seconds. Also with an error come the states as far as they are known.
    void requestReportingStateForSSOIdentity(const Identity& identity, StateCompletion completion) override;
    void requestReportingEligibilityForSSOIdentity(const Identity& identity, EligibilityCompletion completion);

    // Switching (switches.cc)

    void enableLocationReportingForSSOIdentity(const Identity& identity, bool userConsented, ErrorCallback completion) override;
    void disableLocationReportingForSSOIdentity(const Identity& identity, ErrorCallback completion) override;
    void enableLocationHistoryForSSOIdentity(const Identity& identity, bool userConsented, ErrorCallback completion) override;
    void disableLocationHistoryForSSOIdentity(const Identity& identity, ErrorCallback completion) override;
    void onboardingFlowEnableHistoryAndReportingForSSOIdentity(const Identity& identity, bool userConsented,
                                                               ErrorCallback completion) override;

    // The account's other devices (remote_devices.cc)

    void requestRemoteDeviceInfoForSSOIdentity(const Identity& identity, RemoteDevicesCompletion completion) override;
    void enableLocationReporting(bool enabled, const std::shared_ptr<ULRRemoteDevice>& remoteDevice, const Identity& identity,
                                 bool userConsented, ErrorCallback completion);

    // Who reports (responsibility.cc). These wait for the manager's thread; where that would never end, the answer is none, or false. Only
    // the one that takes changes anything.

    std::optional<std::vector<Identity>> reportingEnabledSSOIdentities();  // all that could
    std::optional<std::vector<Identity>> reportingSSOIdentities();         // those that this application reports
    bool couldBeResponsibleForSSOIdentity(const Identity& identity);
    bool isResponsibleForReportingSSOIdentity(const Identity& identity);
    bool takeReportingResponsibilityForSSOIdentity(const Identity& identity);  // from another application
    Result<int32_t> currentDeviceIDForSSOIdentity(const Identity& identity) override;

    // Places that the host application knows (places.cc)

    using PlaceReports = ULRSet<ULRPlaceReport>;
    Result<std::shared_ptr<ULRPlaceReport>> placeReport(ULRPlaceReport::Fields fields, const std::shared_ptr<CLRegion>& region = {});
    /// With an accurate fix they are reported at once; without one, with the next location that fits.
    Result<> reportPlaces(const PlaceReports& reports, const std::shared_ptr<CLLocation>& location, const Identity& identity);

    // Reporting often for a while

    Result<std::shared_ptr<ULRBurstRequest>> reportingBurstWithDuration(double duration, double reportInterval) {
        return burstManager_->reportingBurstWithDuration(duration, reportInterval);
    }
    ULRBurstRequests burstRequests() { return burstManager_->burstRequests(); }
    void cancelReportingBurst(const std::shared_ptr<ULRBurstRequest>& request) { burstManager_->cancelReportingBurst(request); }
    void cancelAllReportingBursts() { burstManager_->cancelAllReportingBursts(); }

    // What waits for its upload

    /// Uploads it now. The error is the first, if there was one (reports.cc).
    void reportCachedLocationsWithCompletionHandler(ErrorCallback completion);
    static Result<> clearAllLocationCaches();  // all accounts' (cleanup.cc)

    // For debugging (diagnostics.cc)

    std::shared_ptr<ULRMonitor> monitor() override;
    void setMonitor(const std::shared_ptr<ULRMonitor>& monitor);  // held weakly; hears at once how things stand
    bool useStagingServer() { return ulrServer_->useStagingServer(); }
    void setUseStagingServer(bool staging) { ulrServer_->setUseStagingServer(staging); }

    bool isLoggingToFile() const { return ULRLogger::sharedLogger().fileLogLevel > ULRLogLevel::Off; }
    void setLogToFile(bool logs);
    void clearLogFile() { ULRLogger::sharedLogger().clear(); }
    bool isLoggingDebugToConsole() const { return ULRLogger::sharedLogger().consoleLogLevel > ULRLogLevel::Event; }
    void setLogDebugToConsole(bool logs);
    /// Counts the time in the background, and who spends it.
    const std::shared_ptr<ULRBackgroundObserver>& backgroundObserver() const { return backgroundObserver_; }
    void setSuspensionFailureAlarm(Job alarm);

    const std::shared_ptr<ULRKeychain>& keychain() const { return keychain_; }
    const std::shared_ptr<ULRTriggerManager>& triggerManager() const { return triggerManager_; }
    const std::shared_ptr<ULRBasicLocationCollector>& basicLocationCollector() const { return basicLocationCollector_; }
    const std::shared_ptr<ULRDeferredLocationCollector>& deferredLocationCollector() const { return deferredLocationCollector_; }
    const std::shared_ptr<ULRMotionCollector>& motionCollector() const { return motionCollector_; }
    const std::shared_ptr<ULRVisitCollector>& visitCollector() const { return visitCollector_; }
    const std::shared_ptr<ULRBLEScanner>& bleScanner() const { return bleScanner_; }
    const std::shared_ptr<ULRAnalyticsManager>& analyticsManager() const { return analyticsManager_; }

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    using Account = ULRReportedAccounts::Account;
    using Accounts = ULRReportedAccounts::Accounts;
    using Settings = ULRServer::Settings;
    using HostsChoice = ULRReportingFacts::HostsChoice;

    ULRManager(std::string identifyingURLScheme, std::shared_ptr<SSOService> ssoService)
        : identifyingURLScheme_(std::move(identifyingURLScheme)), ssoService_(std::move(ssoService)) {}

    // Its life (manager.cc)
    bool mayExist();
    bool setUp();
    void makeComponents();
    void observeNotifications();

    // Accounts that may report
    void ssoIdentitiesChanged();
    Result<> updateReportableSSOIdentities(const std::vector<Identity>& identities);
    Result<> tellOtherApplicationsOf(const Accounts& accounts);
    void ssoIdentitiesUnsetDeadlineExceeded();
    bool isReportable(const ULRIdentity& account) const { return accounts_->chosenByHost().contains(account.userID()); }

    // What the host asks for an account. All of it begins with the same checks.
    struct Switch;
    using SwitchCall = std::shared_ptr<ULRCall<>>;
    Result<Account> accountForSSOIdentity(const Identity& identity, const std::string& purpose, const char* function = __builtin_FUNCTION(),
                                          int line = __builtin_LINE()) const;
    void run(const Switch& change, const Identity& identity, bool userConsented, const SwitchCall& call,
             std::optional<int> timesDecidedBefore = {});
    void askServerFor(const Switch& change, const Account& account, const ULRKeychain::KillRequest& killRequest, const SwitchCall& call);
    Result<> withdraw(const ULRKeychain::KillRequest& killRequest);
    ULRKeychain::KillRequest killReporting(const Account& account);
    Result<> reportingDisabled(const Account& account, const ULRKeychain::KillRequest& killRequest, const Settings& settings,
                               const NSError& error);

    /// What the server has been asked about an account's switches, and hasn't answered.
    struct Decision {
        enum Switches : unsigned { Reporting = 1, History = 2 } switches;
        std::weak_ptr<ULRRequest> request = {};  // its answer owns this
    };
    int timesDecided(const ULRIdentity& account, Decision::Switches switches, bool isNew);
    using Ask = ULRServer::RequestRef (ULRServer::*)(const ULRServer::Identity&, ULRServer::SettingsCallback);
    /// Calls off what was asked before about the same switch: the last word counts.
    void decide(const Account& account, Decision::Switches switches, Ask ask, ULRServer::SettingsCallback answered);

    // How an account stands, from what the keychain has (states.cc)
    Account immediateIdentityForIdentity(const Account& account);
    ULRAged<ULRLocationReportingState> immediateReportingStateForIdentity(const Account& account);
    ULRAged<ULRLocationHistoryState> immediateHistoryStateForIdentity(const Account& account);
    ULRAged<ULRLocationReportingEligibility> immediateReportingEligibilityForIdentity(const Account& account);
    Result<> storeAnswer(const Account& account, const Settings& settings, const NSError& error, const char* failure);
    std::pair<ULRLocationReportingState, ULRLocationHistoryState> confirmedStates(const Account& account);

    // An account's settings (settings.cc)
    Result<> updateKeychainForIdentity(const Account& account, const Settings& serverSettings);
    void announce(const ULRIdentity& account, const ULRWexdalSettings& settings);
    void refreshSettingsForIdentity(const Account& account);
    void honorOutstandingKillRequest(const Account& account);
    bool mayBegin(const ULRAccountWork& work, const Account& account);
    bool storeBackgroundAnswer(const Account& account, const Settings& settings, const NSError& error);
    void backgroundWorkEnded(ULRAccountWork& work, const Account& account);

    // Restrictions (restrictions.cc)
    void exportDeviceRestrictionsForIdentity(const Account& account);
    Result<ULRKeychain::Restriction> controllingDeviceRestrictionForIdentity(const Account& account);
    void refreshRestrictionsForIdentity(const Account& account, ErrorCallback done);  // on the calling thread

    // Clean-up (cleanup.cc)
    static Result<> clearCaches(std::initializer_list<Class> kinds);
    void cleanupApplicationStateForSSOIdentity(const Identity& identity);
    void cleanupApplicationStateForIdentity(const Account& account);
    void forgetAccountThatIsGone(const Account& account);
    void scrubKeychain();
    void scrubCachesMissingFromReportingIdentities(const Accounts& accounts);

    // Who reports (responsibility.cc)
    Accounts lookAfterAccounts();
    Account accountToLookAfter(const Identity& identity);
    bool assumeResponsibilityForIdentity(const Account& account, bool force);
    struct TakeOver;
    std::optional<TakeOver> reasonToTakeOver(const Account& account, const ULRReportingResponsibility& current, bool force);
    bool takeOver(const Account& account, const std::shared_ptr<ULRReportingResponsibility>& current, const TakeOver& reason);
    void disavowAllResponsibilities();
    static bool appHasLocationBackgroundMode();

    // What follows from the decision (reporting.cc); the rules themselves lie in reporting_decision.h
    void updateReportingState();
    ULRReportingFacts seeToAccounts();
    Accounts carryOut(const ULRReportingFacts& facts);
    bool startReporting();
    void stopReporting(const ULRReportingObstacle& obstacle);
    void askHostForPermissions(bool lacksLocation);
    void takeLeaveOf(const Account& account);
    void startCollection();
    void abortCollection();
    static bool mayRunInBackground();
    void updateReportingStateSoon();  // from any thread
    void scheduleNotification(std::atomic<bool>& isInFlight, const char* name);

    // Reports (reports.cc)
    void reportLocations(const ULRLocations& locations);
    void releaseLocations();
    void dropUnreleasedLocations();
    void upload(const std::string& userID, bool immediate, ErrorCallback done);
    ULRServer::ReportCallback afterUpload(const Account& account, bool immediate, ErrorCallback done);
    void uploadUnlessItRests(const Account& account);
    void reportKnownPlace(const std::shared_ptr<ULRLocation>& location, const Account& account);
    void keepPlaceReportsOnlyOf(const Accounts& accounts);
    void storeSettingsOnTheSide(const Account& account, const Settings& settings);

    // What its components tell. They call on the manager's thread, but for the last three.
    void triggerFromTriggerManager(ULRTriggerManager&) override { startCollection(); }
    void burstReportTriggerFromBurstManager(ULRBurstManager&) override { startCollection(); }
    void locationCollectorCollectedLocations(ULRLocationCollector&, const ULRLocations& locations) override;
    void deferredCollectorDidRequestDeferringUpdatesUntilTraveled(ULRLocationCollector&, double meters, double timeout) override;
    void deferredCollectorDidFinishDeferringWithLastCollectedLocation(ULRLocationCollector&,
                                                                      const std::shared_ptr<ULRLocation>& last) override;
    void visitCollectorArrivedLocation(ULRVisitCollector&, const std::shared_ptr<ULRLocation>& arrived,
                                       const std::shared_ptr<ULRLocation>& departed) override;
    void bleScannerDetectedBeacons(ULRBLEScanner&, const ULRSet<ULRBLEBeacon>& beacons) override;
    void locationManagerDidChangeAuthorizationStatus(ULRLocationManager&, CLAuthorizationStatus) override { updateReportingStateSoon(); }
    void deniedLocationServicesPromptFromLocationManager(ULRLocationManager&) override {}
    std::optional<std::string> connectionDeviceRestrictionForIdentity(ULRConnection&, const ULRIdentity& identity) override;

    // Helpers

    /// Logs when it says no. "starting collection"
    bool isOnManagerThread(const char* work) const;
    void onManagerThread(Job work) { managerThread_->performBlock(weakly(this, std::move(work))); }
    /// Sees to it that a completion is called, once, on the thread that has asked; also when the time in the background runs out.
    template <class... Results>
    std::shared_ptr<ULRCall<Results...>> begin(typename ULRCall<Results...>::Callback completion,
                                               const char* function = __builtin_FUNCTION(), int line = __builtin_LINE()) const {
        return ULRCall<Results...>::begin(
            {.observer = *backgroundObserver_,
             .analyticsManager = analyticsManager_,
             .purpose = format("%@-%@", isa(), function),
             .expired =
                 ULRError(ULRErrorServerExpired, format("%@ background task expiration during %@.", isa(), function), {}, function, line),
             .callback = std::move(completion)});
    }
    NSError report(int code, const std::string& text, const NSError& underlying = {}, const char* function = __builtin_FUNCTION(),
                   int line = __builtin_LINE()) const;
    NSError report(const NSError& error, const char* function = __builtin_FUNCTION(), int line = __builtin_LINE()) const;
    /// For a text that names an account: by its address to the caller, by its ID in the log, which others may read.
    NSError report(int code, const char* text, const Identity& identity, const NSError& underlying = {},
                   const char* function = __builtin_FUNCTION(), int line = __builtin_LINE()) const;

    const std::string identifyingURLScheme_;  // by which the maker's other applications know this one
    const std::shared_ptr<SSOService> ssoService_;

    // Made once, and kept until the end
    std::shared_ptr<ULRBackgroundObserver> backgroundObserver_;
    std::shared_ptr<ULRAnalyticsManager> analyticsManager_;
    std::shared_ptr<ULRKeychain> keychain_;
    std::shared_ptr<ULRServer> ulrServer_;
    std::shared_ptr<ULRReportedAccounts> accounts_;
    std::shared_ptr<ULRWorkThread> managerThread_;
    std::shared_ptr<ULRWorkThread> collectionThread_;
    std::shared_ptr<ULRTriggerManager> triggerManager_;
    std::shared_ptr<ULRBurstManager> burstManager_;
    std::shared_ptr<ULRBasicLocationCollector> basicLocationCollector_;
    std::shared_ptr<ULRDeferredLocationCollector> deferredLocationCollector_;
    std::shared_ptr<ULRVisitCollector> visitCollector_;
    std::shared_ptr<ULRBLEScanner> bleScanner_;
    std::shared_ptr<ULRMotionCollector> motionCollector_;
    std::shared_ptr<ULRLocationManager> locationManager_;  // tells when the permission changes

    Lock monitorLock_;  // a leaf
    std::weak_ptr<ULRMonitor> monitor_;

    std::atomic<bool> locationServicesAuthorizationNotificationInFlight_ = false;
    std::atomic<bool> motionActivityAuthorizationNotificationInFlight_ = false;

    Lock lock_;  // held across whole changes of the keychain; before all others of the library. Guards:
    HostsChoice hostsChoice_ = HostsChoice::Awaited;
    std::map<std::pair<std::string, unsigned>, int> timesDecided_;             // since launch, by user ID and switch
    std::map<std::string, std::vector<std::shared_ptr<Decision>>> decisions_;  // by user ID
    ULRAccountWork settingsRefreshes_, kills_;

    // Only for the manager's thread
    Accounts collectedFor_;            // as it was last decided
    std::set<std::string> undecided_;  // by user ID: the keychain couldn't tell just now, so they stay as they are
    Retry keychainRetry_{Retry::service};
    ULRPendingPlaceReports pendingPlaceReports_;
    ULRLocations unreleasedLocations_;        // held back while a scan may still bring sightings
    ULRSet<ULRBLEBeacon> pendingBleBeacons_;  // not attached to a location yet
    ULRHeldTimer releaseTimer_;
    ULRHeldTask releaseTask_;
    std::map<std::string, Retry> uploadRetries_;  // by user ID
    ULRHeldTimer regionTriggerPauseDeadlineTimer_;
    ULRHeldTimer nextLookTimer_;
    Retry settingsRetry_{Retry::service};  // an account that waits for its settings has no trigger that would look again
};

}  // namespace dulm
