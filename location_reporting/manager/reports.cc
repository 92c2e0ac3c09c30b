#include "location_reporting/manager/manager.h"

namespace dulm {

constexpr Duration reportsWaitForScan = 7s;
constexpr Duration regionTriggersPauseAtMost = 1800s;

// What the components bring

void ULRManager::locationCollectorCollectedLocations(ULRLocationCollector&, const ULRLocations& locations) {
    if (locations.empty()) return ULRLog(ULRLogLevel::Misuse, "%@ collector provided no collected locations.", isa());
    triggerManager_->maybeUpdateLocationRegionTriggersForLocation(locations.back(), false);
    reportLocations(locations);
}

void ULRManager::visitCollectorArrivedLocation(ULRVisitCollector&, const std::shared_ptr<ULRLocation>& arrived,
                                               const std::shared_ptr<ULRLocation>& departed) {
    ULRLocations locations{arrived, departed};
    std::erase(locations, nullptr);
    if (locations.empty()) return ULRLog(ULRLogLevel::Misuse, "%@ visit collector provided no collected locations.", isa());
    reportLocations(locations);
}

void ULRManager::bleScannerDetectedBeacons(ULRBLEScanner&, const ULRSet<ULRBLEBeacon>& beacons) {
    for (auto& beacon : beacons) pendingBleBeacons_.insert(beacon);
    releaseLocations();
}

/// While updates are held back, the phone is meant to sleep.
void ULRManager::deferredCollectorDidRequestDeferringUpdatesUntilTraveled(ULRLocationCollector&, double, double) {
    triggerManager_->pauseLocationRegionTriggers();
    regionTriggerPauseDeadlineTimer_.start(regionTriggersPauseAtMost,
                                           weakly(this, [this] { triggerManager_->resumeLocationRegionTriggers(); }));
}

void ULRManager::deferredCollectorDidFinishDeferringWithLastCollectedLocation(ULRLocationCollector&,
                                                                              const std::shared_ptr<ULRLocation>& last) {
    if (last)
        triggerManager_->maybeUpdateLocationRegionTriggersForLocation(last, true);
    else
        triggerManager_->resumeLocationRegionTriggers();
    regionTriggerPauseDeadlineTimer_.stop();
}

// Whose they are

/// Held back while a scan may still bring beacons for them. The next ones, as everything else that ends the wait, release all.
void ULRManager::reportLocations(const ULRLocations& locations) {
    if (!isOnManagerThread("reporting locations")) return;
    const bool othersWait = !unreleasedLocations_.empty();
    unreleasedLocations_.insert(unreleasedLocations_.end(), locations.begin(), locations.end());
    if (!bleScanner_->isScanning() || !burstRequests().empty()) return releaseLocations();

    bleScanner_->stopScanningEarly();
    if (othersWait) return releaseLocations();
    const auto release = weakly(this, [this] { releaseLocations(); });
    releaseTimer_.start(reportsWaitForScan, release);
    releaseTask_.hold(backgroundObserver_->backgroundTaskWithPurpose(format("%@-%@", isa(), __func__), release));
}

void ULRManager::releaseLocations() {
    ULRLocations collected = std::exchange(unreleasedLocations_, {});
    dropUnreleasedLocations();  // which ends the wait
    if (collected.empty()) return;
    updateReportingState();
    collected = locationsAddingBeacons(std::move(collected), std::exchange(pendingBleBeacons_, {}));
    collected = locationsAddingMotionActivity(std::move(collected), *motionCollector_);

    const bool immediate = !burstRequests().empty();
    std::lock_guard guard(lock_);  // or a no could come between the question and the upload
    for (auto& account : accounts_->thatMayBeReported()) {
        ULRLocations locations = accounts_->locationsOf(*account, collected);
        if (locations.empty()) continue;
        locations = pendingPlaceReports_.attachTo(std::move(locations), account->userID());
        ulrServer_->reportLocations(locations, account, immediate, afterUpload(account, immediate, nullptr));
    }
}

void ULRManager::dropUnreleasedLocations() {
    unreleasedLocations_.clear();
    releaseTask_.finish();
    releaseTimer_.stop();
}

// Uploads

/// What waits for that account, one batch after the other, as long as it may be reported and something is due.
void ULRManager::upload(const std::string& userID, bool immediate, ErrorCallback done) {
    std::lock_guard guard(lock_);
    if (const Account account = accounts_->thatMayBeReported(userID))
        ulrServer_->reportCachedLocationsForIdentity(account, immediate, afterUpload(account, immediate, done));
    else if (done)
        done({});
}

ULRServer::ReportCallback ULRManager::afterUpload(const Account& account, bool immediate, ErrorCallback done) {
    return weakly(this, [this, account, immediate, done](bool wasPostponed, const Settings& settings, const NSError& error) {
        const std::string userID = account->userID();
        if (settings && !wasPostponed) (void)updateKeychainForIdentity(account, settings);
        Retry& retry = uploadRetries_.try_emplace(userID, Retry::service).first->second;
        if (!error && !wasPostponed) {
            retry.stop();
            return upload(userID, immediate, done);
        }
        NSError failure;
        if (error && !ULRWasCancelled(error)) {
            failure = report(ULRErrorUploadFailed, format("%@ failed to report collected locations.", isa()), error);
            const auto tryAgain = [this, userID] {
                updateReportingState();
                upload(userID, false, nullptr);
            };
            retry.later(mainQueue(), weakly(this, [this, tryAgain] { onManagerThread(tryAgain); }));
        }
        if (done) done(failure);
    });
}

void ULRManager::uploadUnlessItRests(const Account& account) {
    const auto retry = uploadRetries_.find(account->userID());
    if (retry == uploadRetries_.end() || !retry->second.isWaiting()) upload(account->userID(), true, nullptr);
}

void ULRManager::reportCachedLocationsWithCompletionHandler(ErrorCallback completion) {
    const auto call = begin<>(std::move(completion));
    onManagerThread([this, call] {
        const Accounts accounts = accounts_->thatMayBeReported();
        if (accounts.empty()) return call->answer({});
        struct Progress {
            size_t unanswered;
            ULRFirstError failure = {};
        };
        const auto progress = std::make_shared<Progress>(Progress{accounts.size()});
        const auto done = [call, progress](const NSError& error) {
            progress->failure.remember(error);
            if (--progress->unanswered == 0) call->answer(progress->failure.error);
        };
        for (auto& account : accounts) upload(account->userID(), true, done);
    });
}

}  // namespace dulm
