#pragma once
#include "analytics/gateway/events.h"
#include "analytics/gateway/facts.h"
#include "analytics/tracker.h"
#include "tag_manager/containers/container_callback.h"

namespace dulm {

class JEUExperiment;

/// The application's one way to analytics. Features call the named events of events.h: `JEUAnalytics::cookiesCleared()`. It keeps the
/// tracker and the dimensions that describe phone and user, hands some events on to the tag manager, and sends what is stored when the
/// user leaves.
///
/// Any thread may call it, and nobody waits: all happens in the order of calling on the serial queue "Analytics". Events are held until
/// the container is available; where nobody opens it, as in a feature's test, they stay held (see testing/recorded_events.h).
class JEUAnalytics : public NSObject, public JEUAnalyticsEvents, public TAGContainerOpenerNotifier {
public:
    static JEUAnalytics& sharedAnalytics() { return shared<JEUAnalytics>(); }
    void openContainer();  // the application's own; available within two seconds, if only as its default
    void containerAvailable(const std::shared_ptr<TAGContainer>& container) override;

    /// Holds events again, until then or until a container becomes available. A later deadline that is in force stays.
    void queueTrackerRequestsUntil(Date deadline);

    static void logToAnalytics(const std::string& category, const std::string& action, const Label& label = {},
                               const DZWNumber& value = {});
    /// An event whose value is that time in milliseconds, and then a timing of the same.
    static void logTimeToAnalytics(const std::string& category, const std::string& action, const Label& label, double seconds);
    static void logTimingToAnalytics(const std::string& category, double seconds, const std::string& name, const Label& label = {});

    /// Dimensions stay on the tracker for all later hits. They are never held, so they count for the held events too.
    enum Dimension : uint64_t {
        DeviceGeneration = 1,
        SignInStatus = 2,
        PromotionTracking = 9,
        BackgroundRefresh = 11,
        LocationAuthorization = 14,
        Orientation = 15,
        LogoBehavior = 18,
        LogicalScreenSize = 23,
    };
    void setDimension(uint64_t index, const std::string& value);
    void trackerSet(const std::string& name, const DZWText& value);
    static void recordParticipationInExperiment(const JEUExperiment& experiment, const Value& value);
    static void recordWQT(const std::string& value) { sharedAnalytics().setDimension(PromotionTracking, value); }

    void setTracker(std::shared_ptr<DZWTracker> tracker);  // in place of the library's
    const QueueRef& dispatchQueue() const { return dispatchQueue_; }

private:
    void didMake() override;
    void startTracker();
    void setCustomDimensionsForStoredExperiments();
    void setQueueDeadline(std::optional<Date> deadline);
    void sendOrHold(Job request);
    void stopQueueing();
    void sendEvent(const std::string& category, const std::string& action, const Label& label, const DZWNumber& value);
    void sendTiming(const std::string& category, double seconds, const std::string& name, const Label& label);

    const QueueRef dispatchQueue_ = Queue::serial("Analytics");  // on which what follows lives
    std::shared_ptr<DZWTracker> tracker_;
    std::optional<Date> queueDeadline_ = Date::distantFuture();  // while events are held
    std::shared_ptr<Timer> queueTimer_;
    std::vector<Job> queue_;
    std::vector<std::shared_ptr<NSObject>> helpers_;
};

}  // namespace dulm
