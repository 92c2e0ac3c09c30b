/*
 * Takes hits from any thread, limits their rate, and queues each as a snapshot of the tracker's
 * model with the hit laid over it. The public set, get and send leave a usage mark and then do the
 * work; the dzw_ variants skip the mark. One lock guards the model, and reads that may wait work
 * on a copy outside it.
 */
#include "analytics/tracker_impl.h"

#include "analytics/fields.h"
#include "analytics/log.h"
#include "analytics/usage_tracker.h"

namespace dulm {

constexpr double mostHitsOfATrackerInABurst = 60;
constexpr Duration oneMoreHitOfATrackerEvery = 2s;

std::shared_ptr<DZWTracker> DZWTrackerImpl::trackerWithDispatcher(std::shared_ptr<DZWDispatchSender> dispatcher, std::string name) {
    if (dispatcher) return make<DZWTrackerImpl>(std::move(dispatcher), std::move(name));
    dzw::error("initialization failed: dispatcher is required.");
    return nullptr;
}

// The model is built from the member, because the parameter has been moved from by then. The
// dispatcher must not be null; trackerWithDispatcher checks that.
DZWTrackerImpl::DZWTrackerImpl(std::shared_ptr<DZWDispatchSender> dispatcher, std::string name)
    : dispatcher_(std::move(dispatcher)),
      name_(std::move(name)),
      rateLimiter_(mostHitsOfATrackerInABurst, oneMoreHitOfATrackerEvery),
      model_(dispatcher_->dataStore()) {}

void DZWTrackerImpl::set(const std::string& parameterName, const DZWText& value) {
    DZWUsageTracker::trackAction(DZWUsage::TrackerSet);
    dzw_set(parameterName, value);
}

void DZWTrackerImpl::dzw_set(const std::string& parameterName, const DZWText& value) {
    std::lock_guard guard(lock_);
    model_.setValue(value, parameterName);
}

DZWText DZWTrackerImpl::get(const std::string& parameterName) {
    DZWUsageTracker::trackAction(DZWUsage::TrackerGet);
    // valueForKey may wait for the library's thread, which takes this lock too. Working on a copy
    // lets the lock go first and avoids a deadlock.
    return DZWUtil::textOf(model().valueForKey(parameterName));
}

DZWTrackerModel DZWTrackerImpl::model() const {
    std::lock_guard guard(lock_);
    return model_;
}

bool DZWTrackerImpl::allowIDFACollection() const { return model().allowIDFACollection; }

void DZWTrackerImpl::setAllowIDFACollection(bool allow) {
    std::lock_guard guard(lock_);
    model_.allowIDFACollection = allow;
}

void DZWTrackerImpl::send(const Dictionary& hit) {
    DZWUsageTracker::trackAction(DZWUsage::TrackerSend);
    dzw_send(hit);
}

void DZWTrackerImpl::dzw_send(const Dictionary& hit) {
    const auto given = hit.find(kDZWHitType);
    const Value ownType = given == hit.end() ? Value() : given->second;
    // Just a warning: the hit goes on and may get its type from the model.
    if (ownType.string().empty()) dzw::warning("Bad or missing hit type.");
    std::lock_guard guard(lock_);
    // The type is tested first, so purchase hits use up no tokens.
    if (ownType != kDZWTransaction && ownType != kDZWItem && !rateLimiter_.tokenAvailable(Date::now()))
        return dzw::info("Excessive tracking detected and throttled.");
    const Value type = ownType.isNull() ? model_.valueForKey(kDZWHitType) : ownType;
    if (type.isNull() || type == kDZWAppView || type == kDZWScreenView) DZWTrackerModel::willSendScreenView();
    // Set before the copy is made, so the marks travel with this hit.
    model_.setValue(DZWUsageTracker::getUsageSequence(), kDZWUsage);
    dispatcher_->queueModel(model_.copyWithOverride(hit));
}

}  // namespace dulm
