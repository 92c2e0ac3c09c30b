#include "location_reporting/manager/manager.h"

namespace dulm {

/// A reason to report nothing. A passing obstacle leaves the triggers, so that the application is woken again, and what waits for its
/// upload; without any account that may report, all of it goes.
struct ULRReportingObstacle {
    enum Ends : unsigned {
        Triggers = 1,
        Bursts = 2,
        BurstRequests = 4,
        Collection = 8,
        UnsentReports = 16,  // else they are sent now
        Responsibility = 32,
        AccountsCaches = 64,
        OtherCaches = 128,
        Everything = 255
    };
    const char* line;                      // in the log; null: an error has been logged
    void (ULRAnalyticsManager::*track)();  // null: nobody counts it
    unsigned ends;

    using Hits = ULRAnalyticsManager;
    static const ULRReportingObstacle keychainUnusable, waiting, noReportingIdentities, identitiesNotSet, notResponsible,
        locationServicesUnavailable, backgroundRefreshDenied, noTriggers, triggersFailed;
};
using Obstacle = ULRReportingObstacle;

constexpr Obstacle Obstacle::keychainUnusable{nullptr, nullptr, Everything & ~(AccountsCaches | OtherCaches)};
constexpr Obstacle Obstacle::waiting{"%@ not a candidate for reporting responsibility, waiting for reportable SSO identities.", nullptr,
                                     Bursts | Collection | UnsentReports};
constexpr Obstacle Obstacle::noReportingIdentities{"%@ not a candidate for reporting responsibility, no reporting identities.",
                                                   &Hits::trackDisavowReportingResponsibilityNoReportingIdentities, Everything};
constexpr Obstacle Obstacle::identitiesNotSet{"%@ not a candidate for reporting responsibility, reportable SSO identities not set.",
                                              &Hits::trackDisavowReportingResponsibilityNoReportingIdentities,
                                              Everything & ~(AccountsCaches | OtherCaches)};  // the host may still find out who may
constexpr Obstacle Obstacle::notResponsible{"%@ not responsible for any reporting.",
                                            &Hits::trackDisavowReportingResponsibilityNoResponsibleIdentities,
                                            Triggers | Bursts | Collection | Responsibility | OtherCaches};
constexpr Obstacle Obstacle::locationServicesUnavailable{
    "%@ not a candidate for reporting responsibility, Location Services background access denied.",
    &Hits::trackDisavowReportingResponsibilityLocationServicesUnavailable, Bursts | BurstRequests | Collection | Responsibility};
constexpr Obstacle Obstacle::backgroundRefreshDenied{"%@ not a candidate for reporting responsibility, Background Refresh denied.",
                                                     &Hits::trackDisavowReportingResponsibilityBackgroundAppRefreshUnavailable,
                                                     Bursts | BurstRequests | Collection | Responsibility};
constexpr Obstacle Obstacle::noTriggers{"%@ not a candidate for reporting responsibility, no device trigger support.",
                                        &Hits::trackDisavowReportingResponsibilityTriggersUnavailable, Triggers | Responsibility};
constexpr Obstacle Obstacle::triggersFailed{nullptr, &Hits::trackDisavowReportingResponsibilityTriggerStartFailed,
                                            Triggers | Responsibility};

void ULRManager::updateReportingState() {
    if (!isOnManagerThread("update reporting state")) return;
    undecided_.clear();
    collectedFor_ = decideWhomToReport();
    if (undecided_.empty()) return keychainRetry_.stop();
    keychainRetry_.later(mainQueue(), weakly(this, [this] { updateReportingStateSoon(); }));
}

/// Gives the accounts for which locations are to be collected.
ULRManager::Accounts ULRManager::decideWhomToReport() {
    if (const auto may = ULRKeychain::appMeetsKeychainConstraints(); !may) {
        report(may.error());
        return stopReporting(Obstacle::keychainUnusable);
    }
    scrubKeychain();
    const bool mayBeResponsible = appHasLocationBackgroundMode();
    if (!mayBeResponsible) disavowAllResponsibilities();

    const HostsChoice hostsChoice = [&] {  // before its accounts: it may choose meanwhile, and they must not count as given up
        std::lock_guard guard(lock_);
        return hostsChoice_;
    }();
    const Accounts accounts = lookAfterAccounts();
    if (hostsChoice == HostsChoice::Made) {
        scrubCachesMissingFromReportingIdentities(accounts);
        keepPlaceReportsOnlyOf(accounts);
    }
    if (accounts.empty() && undecided_.empty()) {
        if (hostsChoice == HostsChoice::Made) accounts_->setReportedHere({});
        return stopReporting(hostsChoice == HostsChoice::Awaited ? Obstacle::waiting
                             : hostsChoice == HostsChoice::Made  ? Obstacle::noReportingIdentities
                                                                 : Obstacle::identitiesNotSet);
    }

    Accounts reported, withPlaceReports;
    for (auto& account : accounts) {
        const bool isResponsible = assumeResponsibilityForIdentity(account, false);
        if (undecided_.contains(account->userID())) continue;
        const bool hasPlaceReports = pendingPlaceReports_.has(account->userID()) || ulrServer_->hasCachedPlaceReportsForIdentity(*account);
        if (hasPlaceReports) withPlaceReports.push_back(account);
        if (isResponsible || hasPlaceReports || !burstRequests().empty() || !mayBeResponsible)
            reported.push_back(account);
        else
            takeLeaveOf(account);
    }
    for (auto& account : collectedFor_)
        if (undecided_.contains(account->userID())) reported.push_back(account);
    accounts_->setReportedHere(reported, undecided_);
    keepPlaceReportsOnlyOf(reported);
    if (reported.empty()) return undecided_.empty() ? stopReporting(Obstacle::notResponsible) : reported;

    analyticsManager_->trackResponsibleIdentitiesCount(reported.size(), accounts.size());
    if (!areLocationServicesUsable()) {
        scheduleNotification(locationServicesAuthorizationNotificationInFlight_, ULRManagerNeedsLocationServicesAuthorizationNotification);
        return stopReporting(Obstacle::locationServicesUnavailable);
    }
    const bool wantsMotion = motionCollector_->motionCollectorAllowed || triggerManager_->motionTriggerAdjustmentAllowed;
    if (wantsMotion && ULRMotionActivityManager::motionActivitySupported() && !ULRMotionActivityManager::isMotionActivityPromptComplete())
        scheduleNotification(motionActivityAuthorizationNotificationInFlight_, ULRManagerNeedsMotionActivityAuthorizationNotification);
    if (!mayRunInBackground()) return stopReporting(Obstacle::backgroundRefreshDenied);
    if (!ULRTriggerManager::triggersSupported()) return stopReporting(Obstacle::noTriggers, withPlaceReports);
    if (const NSError failure = triggerManager_->startTriggers()) {
        report(failure);
        return stopReporting(Obstacle::triggersFailed, withPlaceReports);
    }
    visitCollector_->startCollecting();
    burstManager_->startBursts();
    return reported;
}

bool ULRManager::areLocationServicesUsable() {
    const bool areEnabled = CLLocationManager::locationServicesEnabled();
    analyticsManager_->trackLocationServicesEnabled(areEnabled);
    if (!areEnabled) return false;
    const auto status = ULRLocationManager::authorizationStatus();
    analyticsManager_->trackLocationAuthorizationStatus(status);
    return status == kCLAuthorizationStatusAuthorizedAlways ||
           (status == kCLAuthorizationStatusNotDetermined && ULRLocationManager::isLocationServicesPromptAllowed());
}

/// Where the system asks for the permission to be always there, that covers it.
bool ULRManager::mayRunInBackground() {
    return CLLocationManager::isAlwaysAuthorizationRequestAvailable() ||
           UIApplication::sharedApplication().backgroundRefreshStatus() == UIBackgroundRefreshStatusAvailable;
}

/// Gives the accounts that are left, for callers to return.
ULRManager::Accounts ULRManager::stopReporting(const Obstacle& obstacle, Accounts stillReported) {
    if (obstacle.line) ULRLog(ULRLogLevel::Trace, obstacle.line, isa());
    if (obstacle.track) (analyticsManager_.get()->*obstacle.track)();
    if (obstacle.ends & Obstacle::Triggers) triggerManager_->stopTriggers();
    if (obstacle.ends & Obstacle::Bursts) burstManager_->stopBursts();
    if (obstacle.ends & Obstacle::BurstRequests) burstManager_->cancelAllReportingBursts();
    if (obstacle.ends & Obstacle::Collection) {
        abortCollection();
        visitCollector_->stopCollecting();
        motionCollector_->stopCollecting();
    }
    if (obstacle.ends & Obstacle::UnsentReports) {
        dropUnreleasedLocations();
    } else {
        releaseLocations();
        for (auto& account : accounts_->thatMayBeReported()) uploadUnlessItRests(account);
    }
    if (obstacle.ends & Obstacle::Responsibility) disavowAllResponsibilities();
    Result<> cleared;
    if (obstacle.ends & Obstacle::AccountsCaches)
        cleared = clearAllLocationCaches();
    else if (obstacle.ends & Obstacle::OtherCaches)
        cleared = clearCaches({typeid(ULRLastVisitArrivalCache), typeid(ULRBeaconTriggerCache), typeid(ULRLastSLCLocationCache),
                               typeid(ULRTriggerRegionCreateLocationCache)});
    if (!cleared) report(cleared.error());
    return stillReported;
}

/// Another application reports it. What was collected here before still goes to the server; then nothing of it stays.
void ULRManager::takeLeaveOf(const Account& account) {
    if (ulrServer_->hasCachedLocationsForIdentity(*account))
        uploadUnlessItRests(account);
    else
        cleanupApplicationStateForIdentity(account);
}

void ULRManager::abortCollection() {
    for (const NSError& failure :
         {basicLocationCollector_->abortCollecting(), deferredLocationCollector_->abortCollecting(), bleScanner_->abortScanning()})
        if (failure) report(failure);
}

void ULRManager::disavowAllResponsibilities() {
    if (const auto disavowed = keychain_->disavowAllResponsibilities(); !disavowed) report(disavowed.error());
}

/// Something has made it worth while to look where the phone is.
void ULRManager::startCollection() {
    if (!isOnManagerThread("starting collection")) return;
    updateReportingState();
    if (collectedFor_.empty()) return abortCollection();
    if (!burstRequests().empty())
        basicLocationCollector_->startCollectingForBurst();
    else if (deferredLocationCollector_->shouldUseDeferredLocationCollector())
        deferredLocationCollector_->startCollecting();
    else
        basicLocationCollector_->startCollecting();
    bleScanner_->startScanning();
    motionCollector_->startCollecting();
}

/// One at a time: the next is posted only when this one has been.
void ULRManager::scheduleNotification(std::atomic<bool>& isInFlight, const char* name) {
    if (isInFlight.exchange(true)) return;
    ULRThread::mainThread()->performBlock(weakly(this, [this, &isInFlight, name] {
        NSNotificationCenter::defaultCenter().post(name, strong(this));
        isInFlight = false;
    }));
}

}  // namespace dulm
