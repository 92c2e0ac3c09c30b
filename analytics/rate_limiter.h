#pragma once
#include <algorithm>
#include <mutex>

#include "platform/base/date.h"

namespace dulm {

/// A bucket of tokens that starts full and fills up again at a steady rate. For any thread.
class DZWRateLimiter {
public:
    DZWRateLimiter(double maxTokens, Duration perToken) : maxTokens_(maxTokens), secondsPerToken_(seconds(perToken)), tokens_(maxTokens) {}

    /// Takes one, if there is one.
    bool tokenAvailable(Date now) {
        std::lock_guard guard(mutex_);
        if (secondsPerToken_ <= 0) return false;
        const double passed = std::max(0.0, now - lastTrackTime_);  // a clock that is set back takes none away
        tokens_ = std::min(maxTokens_, tokens_ + passed / secondsPerToken_);
        lastTrackTime_ = now;
        if (tokens_ < 1) return false;
        tokens_ -= 1;
        return true;
    }

private:
    const double maxTokens_, secondsPerToken_;
    std::mutex mutex_;  // a leaf
    double tokens_;
    Date lastTrackTime_;
};

}  // namespace dulm
