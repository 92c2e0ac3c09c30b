/*
 * Keeps one dispatcher and a table of trackers by name, and passes the library's switches on to
 * the dispatcher and the connection class. A tracker is made on the first request for its name and
 * is handed the dispatcher, which is itself made on first need from the settings stored here. One
 * lock guards this shared state. Some methods call dispatcher() while they hold it, so it has to
 * be a lock that the same thread can take again.
 */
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

// The tracker class has to be set before the first trackerWithName, which would otherwise call an
// empty std::function and throw.
void DZW::didMake() {
    trackerImplClass_ = DZWTrackerImpl::trackerWithDispatcher;
    auto& defaults = NSUserDefaults::standardUserDefaults();
    // Written once: a later start finds the stored time and leaves it as it is.
    if (defaults.objectForKey(DZWFirstInitTimeStamp).isNull()) {
        defaults.setObject(Date::now(), DZWFirstInitTimeStamp);
        DZWThread::get().perform([] { NSUserDefaults::standardUserDefaults().synchronize(); });
    }
    dispatcher();
}

// Callers share ownership, so a dispatcher that reset() takes out in the meantime lives on until
// their call has ended. The one made after a reset gets the same connection class and opt-out
// flag, which reset() does not touch.
std::shared_ptr<DZWBatchingDispatcher> DZW::dispatcher() {
    std::lock_guard guard(lock_);
    if (!dispatcher_) {
        dispatcher_ = make<DZWBatchingDispatcher>();
        dispatcher_->setUrlConnectionClass(urlConnectionClass_);
        dispatcher_->setOptOut(optOut_);
    }
    return dispatcher_;
}

// Names are compared after trimming, so " main " and "main" give the same tracker. For a known
// name the tracking id passed in is ignored, and the tracker keeps the one it has.
std::shared_ptr<DZWTracker> DZW::trackerWithName(const std::string& name, const DZWText& trackingId) {
    const std::string trimmed = trim(name);
    if (trimmed.empty()) {
        dzw::error("Nil or empty name supplied. Cannot create tracker.");
        return nullptr;
    }
    DZWUsageTracker::trackAction(DZWUsage::TrackerWithName);
    std::lock_guard guard(lock_);
    if (const auto known = trackers_.find(trimmed); known != trackers_.end()) return known->second;
    // The lock is held from the search to the insertion, so two threads asking for one new name
    // cannot make two trackers. A null from the tracker class is not stored, and the next call
    // tries again.
    const auto tracker = trackerImplClass_(dispatcher(), trimmed);
    if (!tracker) return nullptr;
    tracker->dzw_set(kDZWTrackingId, trackingId);
    trackers_[trimmed] = tracker;
    // Expired also covers a default that was set by hand and has since been released; the next new
    // tracker then takes its place.
    if (defaultTracker_.expired()) defaultTracker_ = tracker;
    return tracker;
}

void DZW::removeTrackerByName(const std::string& name) {
    DZWUsageTracker::trackAction(DZWUsage::RemoveTracker);
    std::lock_guard guard(lock_);
    // Extracting keeps the tracker alive for the comparison, and gives an empty node for an
    // unknown name. The reset is needed because the weak pointer would stay valid while anyone
    // else still holds the tracker.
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
    // The lock is held only while the dispatcher is fetched, not while it works.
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
    // Told under the same lock that guards the flag, so two threads cannot leave the flag and the
    // dispatcher with different answers.
    dispatcher()->setOptOut(optOut);
}

bool DZW::dryRun() {
    DZWUsageTracker::trackAction(DZWUsage::DryRun);
    std::lock_guard guard(lock_);
    return dryRun_;
}

void DZW::setDryRun(bool dryRun) {
    DZWUsageTracker::trackAction(DZWUsage::SetDryRun);
    std::lock_guard guard(lock_);
    // Kept here as well, so that setUrlConnectionClass can pass it on to a class that comes later.
    dryRun_ = dryRun;
    urlConnectionClass_.setDryRun(dryRun);
}

void DZW::setTrackerImplClass(TrackerClass trackerClass) {
    std::lock_guard guard(lock_);
    trackerImplClass_ = std::move(trackerClass);
}

// The dispatcher follows, or a dry run would be told to one class while another sends.
void DZW::setUrlConnectionClass(DZWConnectionClass connectionClass) {
    std::lock_guard guard(lock_);
    urlConnectionClass_ = std::move(connectionClass);
    urlConnectionClass_.setDryRun(dryRun_);
    dispatcher()->setUrlConnectionClass(urlConnectionClass_);
}

void DZW::setLogger(std::shared_ptr<DZWLogger> logger) {
    // Null or the present logger changes nothing and leaves no usage mark.
    if (!logger || logger == dzw::logger()) return;
    DZWUsageTracker::trackAction(DZWUsage::SetLogger);
    dzw::setLogger(std::move(logger));
}

// All on the library's thread, behind what is queued there: no store can open between the closing and the deleting.
void DZW::reset() {
    // The caller must not hold the lock: it would wait for a block that itself waits for that lock
    // on another thread.
    DZWThread::get().performAndWait([this] {
        std::unique_lock guard(lock_);
        trackers_.clear();
        defaultTracker_.reset();
        const auto old = std::exchange(dispatcher_, nullptr);
        guard.unlock();  // nobody who wants a tracker waits for the disk
        if (old) old->close();
        for (const char* name : {DZWDataStore::oldFileName, DZWDataStore::fileName})
            (void)NSFileManager::defaultManager().remove(DZWDataStore::databaseFullPath(name));
    });
}

}  // namespace dulm
