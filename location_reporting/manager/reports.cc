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
    dispatchPendingReportOperations();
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

// Reports

/// Held back while a scan may still bring beacons for the locations. The next report, as everything else that ends the wait, releases all.
void ULRManager::reportLocations(const ULRLocations& locations) {
    if (!isOnManagerThread("reporting locations")) return;
    const std::string purpose = format("%@-%@", isa(), __func__);
    const auto run = [this, locations](const Operation& operation) { runReport(locations, operation); };
    const bool othersWait = !pendingReportOperations_.empty();
    pendingReportOperations_.push_back(ULROperation::create(purpose, weakly(this, run)));
    unfinishedReportOperations_.push_back(pendingReportOperations_.back());
    if (!bleScanner_->isScanning() || !burstRequests().empty()) return dispatchPendingReportOperations();

    bleScanner_->stopScanningEarly();
    if (othersWait) return dispatchPendingReportOperations();
    const auto dispatch = weakly(this, [this] { dispatchPendingReportOperations(); });
    pendingReportOpsTimer_.start(reportsWaitForScan, dispatch);
    pendingReportOpsBackgroundTask_.hold(backgroundObserver_->backgroundTaskWithPurpose(purpose, dispatch));
}

void ULRManager::dispatchPendingReportOperations() {
    for (auto& operation : std::exchange(pendingReportOperations_, {})) managerThreadAndQueue_->enqueueOperation(operation);
    pendingReportOpsBackgroundTask_.finish();
    pendingReportOpsTimer_.stop();
}

void ULRManager::dropPendingReportOperations() {
    for (auto& operation : std::exchange(pendingReportOperations_, {})) operation->expire();
    dispatchPendingReportOperations();  // which ends the wait
    forgetEndedReports();
}

void ULRManager::runReport(const ULRLocations& collected, const Operation& operation) {
    const Accounts accounts = updateReportingState();
    if (accounts.empty()) return reportEnded(operation);
    const auto unanswered = std::make_shared<size_t>(accounts.size());
    for (auto& account : accounts) {
        ULRLocations locations = pendingPlaceReports_.attachTo(collected, account->userID());
        locations = locationsAddingBeacons(std::move(locations), pendingBleBeacons_);
        locations = locationsAddingMotionActivity(std::move(locations), *motionCollector_);
        const auto answered = [this, account, operation, unanswered](bool wasPostponed, const Settings& settings, const NSError& error) {
            uploadAnswered(account, wasPostponed, settings);
            if (!settings || error) report(ULRErrorUploadFailed, format("%@ failed to report collected locations.", isa()), error);
            if (--*unanswered == 0) reportEnded(operation);
        };
        ulrServer_->reportLocations(locations, account, !burstRequests().empty(), weakly(this, answered));
    }
}

void ULRManager::uploadAnswered(const Account& account, bool wasPostponed, const Settings& settings) {
    if (settings && !wasPostponed) (void)updateKeychainForIdentity(account, settings);
}

void ULRManager::reportEnded(const Operation& operation) {
    operation->markFinished();
    forgetEndedReports(operation);
}

/// The sightings belong to all reports that are under way, so they go with the last.
void ULRManager::forgetEndedReports(const Operation& justEnded) {
    std::erase_if(unfinishedReportOperations_, [&](auto& one) { return one == justEnded || one->isFinished(); });
    if (unfinishedReportOperations_.empty()) pendingBleBeacons_ = {};
}

void ULRManager::reportCachedLocationsWithCompletionHandler(ErrorCallback completion) {
    const auto call = begin<>(std::move(completion));
    enqueue(format("%@-%@", isa(), __func__), [this, call](const Operation& operation) {
        const Accounts accounts = currentReportingIdentities();
        if (accounts.empty()) {
            call->answer({});
            return operation->markFinished();
        }
        struct Progress {
            size_t unanswered;
            ULRFirstError failure = {};
        };
        const auto progress = std::make_shared<Progress>(Progress{accounts.size()});
        for (auto& account : accounts) {
            const auto answered = [this, account, call, operation, progress](bool wasPostponed, const Settings& settings,
                                                                             const NSError& error) {
                uploadAnswered(account, wasPostponed, settings);
                if (error)
                    progress->failure.remember(report(ULRErrorUploadFailed, format("%@ error reporting cached locations.", isa()), error));
                if (wasPostponed) ULRLog(ULRLogLevel::Trace, "%@ postponed reporting cached locations.", isa());
                if (--progress->unanswered > 0) return;
                call->answer(progress->failure.error);
                operation->markFinished();
            };
            ulrServer_->reportCachedLocationsForIdentity(account, true, weakly(this, answered));
        }
    });
}

}  // namespace dulm
