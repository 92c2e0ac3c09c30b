#pragma once
#include "analytics/tracker.h"
#include "platform/dispatch/lock.h"

namespace dulm {

/// A tracker that only remembers its hits, each with the parameters that were set at the time.
class RecordingTracker : public NSObject, public DZWTracker {
public:
    std::vector<Dictionary> takeHits();

    void set(const std::string& parameterName, const DZWText& value) override;
    DZWText get(const std::string& parameterName) override;
    void send(const Dictionary& hit) override;
    std::string name() const override { return "recording"; }
    bool allowIDFACollection() const override { return allowsIDFA_; }
    void setAllowIDFACollection(bool allow) override { allowsIDFA_ = allow; }

private:
    std::atomic<bool> allowsIDFA_ = false;
    Lock lock_;
    Dictionary parameters_;
    std::vector<Dictionary> hits_;
};

}  // namespace dulm
