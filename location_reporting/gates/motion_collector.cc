/*
 * Lets motion questions through to a ULRMotionActivityManager only while collection is started,
 * allowed and supported; otherwise it answers null or none.
 */
#include "location_reporting/gates/motion_collector.h"

#include "location_reporting/runtime/logger.h"

namespace dulm {

std::shared_ptr<ULRMotionCollector> ULRMotionCollector::create(const std::shared_ptr<ULRWorkThread>& workThread,
                                                               const std::shared_ptr<ULRErrorTracker>& analyticsManager) {
    ULRRequirements require(typeid(ULRMotionCollector));
    require(workThread, "%@ requires a valid work thread.");
    require(analyticsManager, "%@ requires an analytics manager.");
    std::shared_ptr<ULRMotionActivityManager> manager;
    // The requirements are tested first because workThread may be null. The block can fill a local
    // by reference as the call is synchronous; if it reports failure, no collector is made.
    if (!require.met() || !workThread->performSynchronousBlock([&] { manager = make<ULRMotionActivityManager>(); })) return nullptr;
    return make<ULRMotionCollector>(std::move(manager));
}

void ULRMotionCollector::startCollecting() {
    // exchange returns the old value, so a repeated start logs nothing. The flag is set even while
    // collection isn't allowed, and allowing it later needs no second start.
    if (!started_.exchange(true) && shouldUseMotionCollector()) ULRLog(ULRLogLevel::Trace, "%@ started motion collection.", isa());
}

void ULRMotionCollector::stopCollecting() {
    if (started_.exchange(false)) ULRLog(ULRLogLevel::Trace, "%@ stopped motion collection.", isa());
}

std::shared_ptr<ULRMotionActivity> ULRMotionCollector::currentActivity() {
    return answers() ? motionActivityManager_->currentActivity() : nullptr;
}

std::optional<ULRMotionActivities> ULRMotionCollector::activitiesFromDate(Date from, Date to) {
    return answers() ? motionActivityManager_->queryActivityStartingFromDate(from, to) : std::nullopt;
}

}  // namespace dulm
