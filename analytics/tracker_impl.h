#pragma once
#include "analytics/dispatch_sender.h"
#include "analytics/rate_limiter.h"
#include "analytics/tracker.h"
#include "platform/dispatch/lock.h"

namespace dulm {

/// The library's tracker. It lets 60 hits pass at once and then one every two seconds; those of a purchase always pass.
class DZWTrackerImpl : public NSObject, public DZWTracker {
public:
    /// Null without a dispatcher.
    static std::shared_ptr<DZWTracker> trackerWithDispatcher(std::shared_ptr<DZWDispatchSender> dispatcher, std::string name);
    DZWTrackerImpl(std::shared_ptr<DZWDispatchSender> dispatcher, std::string name);

    void set(const std::string& parameterName, const DZWText& value) override;
    DZWText get(const std::string& parameterName) override;
    void send(const Dictionary& hit) override;
    std::string name() const override { return name_; }
    bool allowIDFACollection() const override;
    void setAllowIDFACollection(bool allow) override;
    void dzw_set(const std::string& parameterName, const DZWText& value) override;
    void dzw_send(const Dictionary& hit) override;

private:
    DZWTrackerModel model() const;

    const std::shared_ptr<DZWDispatchSender> dispatcher_;
    const std::string name_;
    DZWRateLimiter rateLimiter_;
    mutable Lock lock_;  // guards the model; the library's thread takes it too, so nobody waits under it
    DZWTrackerModel model_;
};

}  // namespace dulm
