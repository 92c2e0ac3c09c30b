#include "analytics/dzw.h"

#include "analytics/batching_dispatcher.h"
#include "analytics/exception_handler.h"
#include "analytics/fields.h"
#include "analytics/thread.h"
#include "analytics/tracker_impl.h"
#include "analytics/usage_tracker.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"

namespace dulm {

void DZW::didMake() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    if (defaults.objectForKey(DZWFirstInitTimeStamp).isNull()) {
        defaults.setObject(Date::now(), DZWFirstInitTimeStamp);
        DZWThread::get().perform([] { NSUserDefaults::standardUserDefaults().synchronize(); });
    }
    dispatcher();
}

std::shared_ptr<DZWBatchingDispatcher> DZW::dispatcher() {
    std::lock_guard guard(lock_);
    if (!dispatcher_) {
        dispatcher_ = make<DZWBatchingDispatcher>();
        dispatcher_->setOptOut(optOut_);
    }
    return dispatcher_;
}

std::shared_ptr<DZWTracker> DZW::trackerWithName(const std::string& name, const DZWText& trackingId) {
    const std::string trimmed = trim(name);
    if (trimmed.empty()) {
        dzw::error("Nil or empty name supplied. Cannot create tracker.");
        return nullptr;
    }
    DZWUsageTracker::trackAction(DZWUsage::TrackerWithName);
    std::lock_guard guard(lock_);
    if (const auto known = trackers_.find(trimmed); known != trackers_.end()) return known->second;
    const auto tracker = make<DZWTrackerImpl>(dispatcher(), trimmed);
    tracker->dzw_set(kDZWTrackingId, trackingId);
    trackers_[trimmed] = tracker;
    if (defaultTracker_.expired()) defaultTracker_ = tracker;
    return tracker;
}

void DZW::removeTrackerByName(const std::string& name) {
    DZWUsageTracker::trackAction(DZWUsage::RemoveTracker);
    std::lock_guard guard(lock_);
    const auto removed = trackers_.extract(name);
    if (removed && removed.mapped() == defaultTracker_.lock()) defaultTracker_.reset();
}

std::shared_ptr<DZWTracker> DZW::defaultTracker() {
    DZWUsageTracker::trackAction(DZWUsage::DefaultTracker);
    std::lock_guard guard(lock_);
    return defaultTracker_.lock();
}

void DZW::setDefaultTracker(const std::shared_ptr<DZWTracker>& tracker) {
    DZWUsageTracker::trackAction(DZWUsage::SetDefaultTracker);
    std::lock_guard guard(lock_);
    defaultTracker_ = tracker;
}

void DZW::dispatch() {
    DZWUsageTracker::trackAction(DZWUsage::Dispatch);
    dispatcher()->dispatch();
}

void DZW::dispatchWithCompletionHandler(DZWDispatchHandler handler) { dispatcher()->dispatchWithCompletionHandler(std::move(handler)); }

double DZW::dispatchInterval() { return dispatcher()->dispatchInterval(); }

void DZW::setDispatchInterval(double seconds) {
    DZWUsageTracker::trackAction(DZWUsage::SetDispatchInterval);
    dispatcher()->setDispatchInterval(seconds);
}

DZWText DZW::clientId() { return dispatcher()->clientId(); }

bool DZW::trackUncaughtExceptions() {
    DZWUsageTracker::trackAction(DZWUsage::TrackUncaughtExceptions);
    std::lock_guard guard(lock_);
    return trackUncaughtExceptions_;
}

void DZW::setTrackUncaughtExceptions(bool track) {
    DZWUsageTracker::trackAction(DZWUsage::SetTrackUncaughtExceptions);
    std::lock_guard guard(lock_);
    setDZWUncaughtExceptionHandlerInstalled(track);
    trackUncaughtExceptions_ = track;
}

bool DZW::optOut() {
    DZWUsageTracker::trackAction(DZWUsage::OptOut);
    std::lock_guard guard(lock_);
    return optOut_;
}

void DZW::setOptOut(bool optOut) {
    DZWUsageTracker::trackAction(DZWUsage::SetOptOut);
    std::lock_guard guard(lock_);
    optOut_ = optOut;
    dispatcher()->setOptOut(optOut);
}

bool DZW::dryRun() {
    DZWUsageTracker::trackAction(DZWUsage::DryRun);
    return DZWURLConnection::dryRun();
}

void DZW::setDryRun(bool dryRun) {
    DZWUsageTracker::trackAction(DZWUsage::SetDryRun);
    DZWURLConnection::setDryRun(dryRun);
}

void DZW::setLogger(std::shared_ptr<DZWLogger> logger) {
    if (!logger || logger == dzw::logger()) return;
    DZWUsageTracker::trackAction(DZWUsage::SetLogger);
    dzw::setLogger(std::move(logger));
}

// All on the library's thread, behind what is queued there: no store can open between the closing and the deleting.
void DZW::reset() {
    DZWThread::get().performAndWait([this] {
        std::lock_guard guard(lock_);
        setDispatchInterval(-1);
        trackers_.clear();
        defaultTracker_.reset();
        std::exchange(dispatcher_, nullptr)->close();
        for (const char* name : {DZWDataStore::oldFileName, DZWDataStore::fileName})
            (void)NSFileManager::defaultManager().remove(DZWDataStore::databaseFullPath(name));
    });
}

}  // namespace dulm
