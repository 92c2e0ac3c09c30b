#pragma once
#include "analytics/log.h"
#include "analytics/tracker.h"
#include "analytics/url_connection.h"
#include "platform/dispatch/process.h"

namespace dulm {

class DZWBatchingDispatcher;
class DZWDispatchSender;

/// The door of the analytics library: its trackers by name, its switches, and when stored hits are sent. Any thread may call it; only
/// `clientId` and `reset` wait for the library's thread, and neither under a lock.
class DZW : public NSObject {
public:
    static DZW& sharedInstance() { return shared<DZW>(); }

    /// The tracker of that name, made when there is none; the first becomes the default one. Null for a name of nothing but blanks.
    std::shared_ptr<DZWTracker> trackerWithName(const std::string& name, const DZWText& trackingId);
    std::shared_ptr<DZWTracker> trackerWithTrackingId(const std::string& trackingId) { return trackerWithName(trackingId, trackingId); }
    void removeTrackerByName(const std::string& name);
    std::shared_ptr<DZWTracker> defaultTracker();
    void setDefaultTracker(const std::shared_ptr<DZWTracker>& tracker);  // not owned

    void dispatch();  // request after request, until no hit is left or one fails
    /// One request. The handler is called once, on the main queue. Stops the periodic dispatch until the interval is set again.
    void dispatchWithCompletionHandler(DZWDispatchHandler handler);
    double dispatchInterval();
    void setDispatchInterval(double seconds);  // 0 or less: only when asked
    DZWText clientId();

    bool trackUncaughtExceptions();
    void setTrackUncaughtExceptions(bool track);  // after a crash reporter has put its handler in, which chains no other
    bool optOut();
    void setOptOut(bool optOut);  // deletes the stored hits, and drops new ones while it lasts
    bool dryRun();
    void setDryRun(bool dryRun);  // hits go the whole way, but never leave the phone

    std::shared_ptr<DZWLogger> logger() { return dzw::logger(); }
    static std::shared_ptr<DZWLogger> sharedLogger() { return dzw::logger(); }
    void setLogger(std::shared_ptr<DZWLogger> logger);

    // In place of the library's own, for the trackers and requests that are made from now on.
    using TrackerClass = std::function<std::shared_ptr<DZWTracker>(std::shared_ptr<DZWDispatchSender>, std::string name)>;
    void setTrackerImplClass(TrackerClass trackerClass);
    void setUrlConnectionClass(DZWConnectionClass connectionClass);

    std::shared_ptr<DZWBatchingDispatcher> dispatcher();
    /// Forgets the trackers, and deletes the stored hits and the client id.
    void reset();

private:
    void didMake() override;

    Lock lock_;  // guards what follows
    bool optOut_ = false, dryRun_ = false;
    TrackerClass trackerImplClass_;
    DZWConnectionClass urlConnectionClass_ = DZWURLConnection::connectionClass();
    std::weak_ptr<DZWTracker> defaultTracker_;
    bool trackUncaughtExceptions_ = false;
    std::shared_ptr<DZWBatchingDispatcher> dispatcher_;
    std::map<std::string, std::shared_ptr<DZWTracker>> trackers_;
};

}  // namespace dulm
