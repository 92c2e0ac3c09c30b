#pragma once
#include "analytics/batch.h"
#include "analytics/campaign_attribution.h"
#include "analytics/dispatch_sender.h"
#include "analytics/reachability_checker.h"
#include "analytics/request_builder.h"
#include "analytics/tracker.h"
#include "analytics/url_connection.h"
#include "foundation/config/hosts.h"
#include "platform/base/retry.h"

namespace dulm {

inline constexpr const char* DZWWillDispatchNotification = "DZWWillDispatchNotification";  // posted on the library's thread

/// Samples, numbers and stores the hits of all trackers, and sends the oldest ones, one request at a time. A hit leaves the store when
/// the service has answered, whatever it says; only a batch that meets 302, 404 or 502 stays, and hits then go one by one for an hour.
///
/// Any thread may call it and only `clientId` waits; the work and all state belong to the library's thread.
class DZWBatchingDispatcher : public NSObject, public DZWDispatchSender {
public:
    struct Settings {
        uint64_t maxHitsPerDispatch = 20;
        double maxHitAge = 2592000;  // seconds
        size_t maxBodySize = 8192;   // 0: no limit, as for the next
        size_t maxHitSize = 8192;    // a longer one is never sent
        DZWBatchingStrategy batchingStrategy = DZWBatchingStrategy::TimeGap;
        DZWCompression compressionStrategy = DZWCompression::Gzip;
        double batchRetryInterval = 3600;  // seconds
        std::string httpsURL = hosts::https(hosts::analytics, "/collect");
        std::string httpURL = hosts::http(hosts::analytics, "/collect");
        std::string httpsBatchURL = hosts::https(hosts::analytics, "/batch");
        std::string httpBatchURL = hosts::http(hosts::analytics, "/batch");
    };
    void setSettings(Settings settings);
    void setUrlConnectionClass(DZWConnectionClass connectionClass);

    void queueModel(DZWTrackerModel model) override;
    void queueDispatch(Dictionary hit) override;

    void dispatch();  // goes on while requests succeed
    /// One request, or none when another is under way. The handler is called once, on the main queue. Stops the timer.
    void dispatchWithCompletionHandler(DZWDispatchHandler handler);
    double dispatchInterval() const { return dispatchInterval_; }
    void setDispatchInterval(double seconds);

    void setOptOut(bool optOut);
    std::string clientId() { return dataStore_->clientId(); }
    const std::shared_ptr<DZWDataStore>& dataStore() const override { return dataStore_; }
    void close();  // a request that is under way ends as an error

private:
    using Batch = std::vector<DZWEncodedHit>;
    void didMake() override;
    void onThread(Job job);
    void store(Dictionary hit);
    void persist(const DZWHit& hit);
    void saveHits();

    void dispatchOnce(const DZWDispatchHandler& handler);
    std::vector<DZWHit> nextPendingHits();
    Batch hitsForDispatch();
    std::shared_ptr<NSURLRequest> requestForHits(const Batch& hits) const;
    DZWDispatchResult didSendHits(const Batch& hits, const std::shared_ptr<NSURLResponse>& response, const NSError& error);
    void finishRequest(DZWDispatchResult result);
    void finishDispatch(const DZWDispatchHandler& handler, DZWDispatchResult result);
    template <class Hits>
    bool deleteHits(const Hits& hits);
    void deleteAllHits();

    bool canDispatch() const { return hostReachable_ && hasHits_ && !optOut_ && !closed_; }
    bool canScheduleDispatch() const { return dispatchInterval_ > 0 && canDispatch(); }
    void change(bool& condition, bool value);
    void rescheduleDispatch();
    void timerFired();

    const std::shared_ptr<DZWDataStore> dataStore_ = make<DZWDataStore>();
    const std::shared_ptr<DZWCampaignAttribution> attribution_ = make<DZWCampaignAttribution>();
    const DZWRequestBuilder requestBuilder_;
    std::shared_ptr<DZWReachabilityChecker> reachability_;
    std::atomic<double> dispatchInterval_ = 120;
    std::atomic<bool> optOut_ = false;

    Settings settings_;
    DZWConnectionClass urlConnectionClass_ = DZWURLConnection::connectionClass();
    bool hasHits_ = true, hostReachable_ = true;  // until we know better
    bool closed_ = false;
    bool saveIsDue_ = false;
    std::optional<Date> batchFailedTime_;  // while the service takes no batches
    std::shared_ptr<DZWConnection> connection_;
    DZWDispatchHandler handlerOfConnection_;
    std::shared_ptr<Timer> timer_;
    Retry retry_{Retry::service};  // while it waits, the timer sends nothing
};

}  // namespace dulm
