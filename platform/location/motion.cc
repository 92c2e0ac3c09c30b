#include "platform/location/motion.h"

namespace dulm {

// Metres a second.
constexpr double slowestWalk = 0.2, slowestRun = 2.2, slowestRide = 4.5, slowestDrive = 9;

bool CMMotionActivityManager::isActivityAvailable() { return MotionService::current().isAvailable; }

void CMMotionActivityManager::startActivityUpdatesToQueue(QueueRef queue, Handler handler) {
    auto& service = MotionService::current();
    std::lock_guard guard(service.lock_);
    stopActivityUpdates();
    service.listeners_.push_back({weak(this), std::move(queue), std::move(handler)});
    if (service.askForAccess() && !service.history_.empty()) service.listeners_.back().tell(service.history_.back());
}

void CMMotionActivityManager::stopActivityUpdates() {
    auto& service = MotionService::current();
    std::lock_guard guard(service.lock_);
    const auto before = service.listeners_;  // so that what a handler holds dies when the list is whole again
    std::erase_if(service.listeners_, [this](auto& one) { return one.manager.expired() || one.manager.lock().get() == this; });
}

void CMMotionActivityManager::queryActivityStartingFromDate(Date from, Date to, const QueueRef& queue, QueryHandler handler) {
    auto& service = MotionService::current();
    std::lock_guard guard(service.lock_);
    const auto access = service.askForAccess();
    std::vector<CMMotionActivity> found;
    for (auto& activity : service.history_) {
        if (!access || from > to || activity.startDate > to) break;
        if (activity.startDate <= from) found.clear();  // those before it were over by then
        found.push_back(activity);
    }
    queue->after(service.queryTime, [handler = std::move(handler), found, access] { handler(found, access.error()); });
}

void MotionService::Listener::tell(const CMMotionActivity& activity) const {
    if (!manager.expired()) queue->async([handler = handler, activity] { handler(activity); });
}

Result<> MotionService::askForAccess() {
    if (!isAvailable) return NSError(CMErrorDomain, CMErrorMotionActivityNotAvailable);
    hasPrompted_ = true;
    return userAllows ? Result<>() : NSError(CMErrorDomain, CMErrorMotionActivityNotAuthorized);
}

void MotionService::begin(const CMMotionActivity& activity) {
    std::lock_guard guard(lock_);
    history_.push_back(activity);
    if (!isAvailable || !userAllows) return;
    for (auto& listener : listeners_) listener.tell(activity);
}

void MotionService::moveAtSpeed(double speed) {
    std::lock_guard guard(lock_);
    CMMotionActivity activity{.stationary = speed < slowestWalk,
                              .walking = speed >= slowestWalk && speed < slowestRun,
                              .running = speed >= slowestRun && speed < slowestRide,
                              .automotive = speed >= slowestDrive,
                              .cycling = speed >= slowestRide && speed < slowestDrive};
    if (!history_.empty()) {
        activity.startDate = history_.back().startDate;
        if (activity == history_.back()) return;
    }
    activity.startDate = Date::now();
    begin(activity);
}

}  // namespace dulm
