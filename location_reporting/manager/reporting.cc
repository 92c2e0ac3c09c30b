/*
 * Brings the running triggers, collectors and caches in line with whom this application is to
 * report. A pass of updateReportingState gathers facts in seeToAccounts, has ulrDecideWhomToReport
 * judge them, and lets carryOut act on the verdict. The outcome is kept in collectedFor_, which
 * startCollection relies on and the next pass reads as the former state. Whatever stands in the
 * way is an obstacle whose flags tell stopReporting what has to end. Passes and collection starts
 * run on the manager's thread and do nothing when called elsewhere.
 */
#include "location_reporting/manager/manager.h"

namespace dulm {

using Obstacle = ULRReportingObstacle;

void ULRManager::updateReportingState() {
    if (!isOnManagerThread("update reporting state")) return;
    // Emptied before each pass. An account left over from the last one would be skipped again in
    // seeToAccounts and keep the retry going.
    undecided_.clear();
    if (const auto may = ULRKeychain::appMeetsKeychainConstraints()) {
        collectedFor_ = carryOut(seeToAccounts());
    } else {
        report(may.error());
        stopReporting(Obstacle::keychainUnusable);
        collectedFor_.clear();
    }
    // Any account still undecided brings on another pass later; once all are decided the retry is
    // stopped.
    if (undecided_.empty()) return keychainRetry_.stop();
    keychainRetry_.later(mainQueue(), weakly(this, [this] { updateReportingStateSoon(); }));
}

/// Sees to what each account needs, takes on who is free, and gives what there is to decide by.
ULRReportingFacts ULRManager::seeToAccounts() {
    scrubKeychain();
    ULRReportingFacts facts{.hasBackgroundMode = appHasLocationBackgroundMode()};
    if (!facts.hasBackgroundMode) disavowAllResponsibilities();

    std::unique_lock guard(lock_);  // the host may choose meanwhile, and its accounts must not count as given up
    facts.hostsChoice = hostsChoice_;
    const Accounts accounts = lookAfterAccounts();
    guard.unlock();
    // Until the host has chosen, an account's absence doesn't mean that it was given up, so its
    // caches must stay.
    if (facts.hostsChoice == HostsChoice::Made) scrubCachesMissingFromReportingIdentities(accounts);

    for (auto& account : accounts) {
        const bool isOurs = assumeResponsibilityForIdentity(account, false);
        // Read only after the attempt to take responsibility, since entries in undecided_ stem
        // from this very pass. Such an account is no candidate.
        if (undecided_.contains(account->userID())) continue;
        const bool hasPlaceReports = pendingPlaceReports_.has(account->userID()) || ulrServer_->hasCachedPlaceReportsForIdentity(*account);
        facts.candidates.push_back({account, isOurs, hasPlaceReports});
    }
    facts.areAllKnown = undecided_.empty();
    // collectedFor_ still holds the result of the previous pass, as it is assigned only after
    // carryOut returns. An undecided account that was collected for then is carried over here; one
    // that wasn't appears nowhere in the facts.
    for (auto& account : collectedFor_)
        if (undecided_.contains(account->userID())) facts.reportedUntilNow.push_back(account);

    facts.hasBursts = !burstRequests().empty();
    // No value means that location services are off altogether, which is different from any
    // authorization status.
    facts.authorization =
        CLLocationManager::locationServicesEnabled() ? std::optional(ULRLocationManager::authorizationStatus()) : std::nullopt;
    facts.mayAskToLocate = ULRLocationManager::isLocationServicesPromptAllowed();
    facts.mayRunInBackground = mayRunInBackground();
    facts.hasTriggers = ULRTriggerManager::triggersSupported();
    return facts;
}

/// Gives the accounts for which locations are to be collected.
ULRManager::Accounts ULRManager::carryOut(const ULRReportingFacts& facts) {
    // The obstacle is a pointer, null when nothing stands in the way.
    auto [reported, withPlaceReports, left, obstacle] = ulrDecideWhomToReport(facts);
    for (auto& account : left) takeLeaveOf(account);
    // Before the host has chosen, the record of who is reported and the waiting place reports are
    // left alone, as an empty list would wipe them.
    if (facts.hostsChoice == HostsChoice::Made) {
        accounts_->setReportedHere(reported, undecided_);
        keepPlaceReportsOnlyOf(reported);
    }
    if (!reported.empty()) {
        // With two candidates and one undecided account carried over, the total given is three.
        analyticsManager_->trackResponsibleIdentitiesCount(reported.size(), facts.candidates.size() + facts.reportedUntilNow.size());
        analyticsManager_->trackLocationServicesEnabled(facts.authorization.has_value());
        if (facts.authorization) analyticsManager_->trackLocationAuthorizationStatus(*facts.authorization);
        // Compared by address, so the decision has to point to this very object and not to a copy
        // of it.
        askHostForPermissions(obstacle == &Obstacle::locationServicesUnavailable);
        // A failure to start becomes an obstacle itself and so passes through stopReporting below.
        if (!obstacle && !startReporting()) obstacle = &Obstacle::triggersFailed;
    }
    if (!obstacle) return reported;
    stopReporting(*obstacle);
    // An obstacle that spares collection still lets locations be gathered for accounts with place
    // reports. If it ends collection, the empty list makes startCollection abort.
    return obstacle->ends & Obstacle::Collection ? Accounts() : withPlaceReports;
}

void ULRManager::askHostForPermissions(bool lacksLocation) {
    if (lacksLocation)
        return scheduleNotification(locationServicesAuthorizationNotificationInFlight_,
                                    ULRManagerNeedsLocationServicesAuthorizationNotification);
    const bool wantsMotion = motionCollector_->motionCollectorAllowed || triggerManager_->motionTriggerAdjustmentAllowed;
    if (wantsMotion && ULRMotionActivityManager::motionActivitySupported() && !ULRMotionActivityManager::isMotionActivityPromptComplete())
        scheduleNotification(motionActivityAuthorizationNotificationInFlight_, ULRManagerNeedsMotionActivityAuthorizationNotification);
}

bool ULRManager::startReporting() {
    // Triggers go first because they can fail; visits and bursts are then not started at all.
    if (const auto started = triggerManager_->startTriggers(); !started) {
        report(started.error());
        return false;
    }
    visitCollector_->startCollecting();
    burstManager_->startBursts();
    return true;
}

/// Where the system asks for the permission to be always there, that covers it.
bool ULRManager::mayRunInBackground() {
    return CLLocationManager::isAlwaysAuthorizationRequestAvailable() ||
           UIApplication::sharedApplication().backgroundRefreshStatus() == UIBackgroundRefreshStatusAvailable;
}

// Each flag in ends is looked at separately, so one obstacle can stop the triggers and yet leave
// collection running. Collecting ends before held-back locations are dropped or released, and
// caches are cleared last.
void ULRManager::stopReporting(const Obstacle& obstacle) {
    if (obstacle.line) ULRLog(ULRLogLevel::Trace, obstacle.line, isa());
    analyticsManager_->trackDisavowReportingResponsibilityWithReason(obstacle.reason);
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
        // Unsent reports survive this obstacle: what was held back is released, and uploads are
        // set going for the accounts that may still be reported.
        releaseLocations();
        for (auto& account : accounts_->thatMayBeReported()) uploadUnlessItRests(account);
    }
    if (obstacle.ends & Obstacle::Responsibility) disavowAllResponsibilities();
    Result<> cleared;
    // Clearing all location caches takes precedence; when both flags are set the shorter list
    // isn't gone through.
    if (obstacle.ends & Obstacle::AccountsCaches)
        cleared = clearAllLocationCaches();
    else if (obstacle.ends & Obstacle::OtherCaches)
        cleared = clearCaches({typeid(ULRLastVisitArrivalCache), typeid(ULRBeaconTriggerCache), typeid(ULRLastSLCLocationCache),
                               typeid(ULRTriggerRegionCreateLocationCache)});
    if (!cleared) report(cleared.error());
}

/// Another application reports it. What was collected here before still goes to the server; then nothing of it stays.
void ULRManager::takeLeaveOf(const Account& account) {
    // Cleaning up must wait while locations are cached, or they would be lost before the server
    // has them. It happens on a call that finds none.
    if (ulrServer_->hasCachedLocationsForIdentity(*account))
        uploadUnlessItRests(account);
    else
        cleanupApplicationStateForIdentity(account);
}

void ULRManager::abortCollection() {
    // All three are aborted while the list is being built, before any result is looked at, so one
    // failure doesn't keep the others running.
    for (const auto& aborted :
         {basicLocationCollector_->abortCollecting(), deferredLocationCollector_->abortCollecting(), bleScanner_->abortScanning()})
        if (!aborted) report(aborted.error());
}

void ULRManager::disavowAllResponsibilities() {
    if (const auto disavowed = keychain_->disavowAllResponsibilities(); !disavowed) report(disavowed.error());
}

/// Something has made it worth while to look where the phone is.
void ULRManager::startCollection() {
    if (!isOnManagerThread("starting collection")) return;
    // Brings collectedFor_ up to date first, since accounts or permissions may have changed since
    // the last pass.
    updateReportingState();
    if (collectedFor_.empty()) return abortCollection();
    // Burst requests come before deferred collection, and plain collection is what remains.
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
    // The exchange sets the flag and tells its former value in one step, so of several threads
    // just one goes on to post. The flag is held by reference until the block runs and must
    // therefore be a member of the manager.
    if (isInFlight.exchange(true)) return;
    ULRThread::mainThread()->performBlock(weakly(this, [this, &isInFlight, name] {
        NSNotificationCenter::defaultCenter().post(name, strong(this));
        // Observers run during the post, so a request they make for the same notification is still
        // ignored. Only from here on can it be posted again.
        isInFlight = false;
    }));
}

}  // namespace dulm
