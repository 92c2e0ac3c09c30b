#pragma once
#include "analytics/rate_limiter.h"
#include "tag_manager/base/log.h"
#include "tag_manager/hits/data_provider.h"
#include "tag_manager/hits/networking.h"

namespace dulm {

enum class TAGDispatchResult {
    NoData = 0,  // nothing is due, there is no network, or requests are under way already
    Good = 1,    // a hit was sent, or given up
    Error = 2,   // a hit failed, and will be tried again
};

/// Sends the tags' pixels: a second after it is made, then every `dispatchInterval` while there are hits and a network, and when it is
/// asked to. A hit that fails is tried again for four hours. May be called on any thread; works and answers on the tag manager's.
class TAGDispatcher : public NSObject {
public:
    using Completion = std::function<void(TAGDispatchResult)>;

    static TAGDispatcher& instance() { return shared<TAGDispatcher>(); }
    TAGDispatcher();

    /// Stores the hit. After a burst of sixty, only one in two seconds is taken. While one with that name waits, there is no second one.
    /// The completion hears whether it is safe on the disk.
    void sendHitToUrl(std::string url, std::string name = "", TAGDataProvider::Stored completion = nullptr);

    void dispatch() { dispatchWithCallback(nullptr); }  // up to forty hits
    void dispatchWithCallback(Completion completion);   // one hit

    Duration dispatchInterval() const { return dispatchInterval_; }
    void setDispatchInterval(Duration interval) { dispatchInterval_ = interval; }  // 0 or less: only when asked

    /// From now on hits go to `url`, and carry their own as this parameter.
    struct Wrapper {
        std::string url, queryParameter;
    };
    void setWrapper(std::optional<Wrapper> wrapper) { wrapper_ = std::move(wrapper); }
    /// Who is warned when hits come too fast; nobody at first.
    void setLogger(std::weak_ptr<TAGLogger> logger) { logger_ = std::move(logger); }

private:
    void didMake() override;
    bool canDispatch() const { return network_->isReachable && store_->hasHits; }
    bool canScheduleDispatch() const { return dispatchInterval() > 0s && canDispatch(); }
    void rescheduleDispatch();
    void timerFired();
    void send(const TAGHit& hit, const Completion& completion);
    TAGDispatchResult settle(const TAGHit& hit, const TAGNetOperation& operation);

    const std::shared_ptr<TAGDataProvider> store_ = make<TAGDataProvider>();
    const std::shared_ptr<TAGNetworking> network_ = make<TAGNetworking>();
    DZWRateLimiter rateLimiter_;
    Property<Duration> dispatchInterval_;
    Property<std::optional<Wrapper>> wrapper_;
    Property<std::weak_ptr<TAGLogger>> logger_;

    std::shared_ptr<Timer> timer_;
    Duration timerInterval_{};  // 0 without a timer
};

}  // namespace dulm
