#pragma once
#include <algorithm>
#include <optional>

#include "platform/base/date.h"

namespace dulm {

/// How often a container may be refreshed by hand: thirty times in a burst, five seconds apart, and after that four times an hour.
class TAGRefreshTokens {
public:
    static constexpr int64_t maximumTokenCount = 30;
    static constexpr Duration minimumRefreshPeriod = 15min;
    static constexpr Duration minimumRefreshPeriodInBurstMode = 5s;

    bool useAvailableToken(Date now) {
        if (lastRefreshMethodCalledTime_) {
            const Duration pause = durationFromSeconds(now - *lastRefreshMethodCalledTime_);
            if (pause >= 0s && pause < minimumRefreshPeriodInBurstMode) return false;
            numTokens_ =
                std::min(maximumTokenCount, numTokens_ + std::max(pause, 0ns) / minimumRefreshPeriod);  // the clock may be set back
        }
        if (numTokens_ == 0) return false;
        --numTokens_;
        lastRefreshMethodCalledTime_ = now;
        return true;
    }

private:
    int64_t numTokens_ = maximumTokenCount;
    std::optional<Date> lastRefreshMethodCalledTime_;  // of the last one that was accepted
};

}  // namespace dulm
