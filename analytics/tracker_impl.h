#pragma once
#include "analytics/tracker.h"
#include "analytics/tracker_model.h"
#include "platform/dispatch/lock.h"

namespace dulm {

class DZWBatchingDispatcher;

/// The library's tracker. It lets 60 hits pass at once and then one every two seconds; those of a purchase always pass.
class DZWTrackerImpl : public NSObject, public DZWTracker {
public:
    DZWTrackerImpl(std::shared_ptr<DZWBatchingDispatcher> dispatcher, std::string name);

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
    bool shouldRateLimit();

    const std::shared_ptr<DZWBatchingDispatcher> dispatcher_;
    const std::string name_;
    mutable Lock lock_;  // guards what follows; the library's thread takes it too, so nobody waits under it
    DZWTrackerModel model_;
    double trackingCredits_;
    Date lastTrackTime_;
};

}  // namespace dulm
