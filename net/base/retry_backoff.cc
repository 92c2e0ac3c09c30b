/*
 * Turns a count of failures into a time until which the next try should wait. NoteRequestResult
 * changes the count first, because DelayAfterFailures computes from it, and then moves the release
 * time, which the other methods compare with the clock.
 */
#include "net/base/retry_backoff.h"

#include <algorithm>
#include <cmath>

#include "net/runtime/random.h"

namespace net {

static Duration BackoffMilliseconds(int64_t count) { return Duration(std::chrono::milliseconds(1)) * count; }  // stops at the longest

void RetryBackoffEntry::NoteRequestResult(bool succeeded) {
    // The sum is taken in 64 bits, so a full count stays at INT32_MAX instead of overflowing.
    failure_count_ = int32_t(std::clamp<int64_t>(int64_t(failure_count_) + (succeeded ? -1 : 1), 0, INT32_MAX));
    const Duration delay = succeeded ? BackoffMilliseconds(policy_.always_delay ? policy_.initial_delay_ms : 0) : DelayAfterFailures();
    release_time_ = std::max(release_time_, TimeTicks::Now() + delay);
}

Duration RetryBackoffEntry::DelayAfterFailures() const {
    // With one ignored failure, the third counts as 2, and 1000 ms with a multiplier of 2 become
    // 2000.
    const int64_t counted = std::max<int64_t>(int64_t(failure_count_) - policy_.ignored_failures, 0) + (policy_.always_delay ? 1 : 0);
    if (counted == 0) return {};
    double milliseconds = policy_.initial_delay_ms * std::pow(policy_.multiplier, double(counted - 1));
    milliseconds -= RandDouble() * policy_.jitter * milliseconds;
    const bool fits = std::abs(milliseconds) < 0x1p62;  // which what is no number doesn't either
    const Duration delay = fits ? BackoffMilliseconds(int64_t(milliseconds + 0.5)) : Duration::Max();
    // The limit comes after the jitter, so a delay still above it ends exactly at the limit.
    return policy_.max_delay_ms < 0 ? delay : std::min(delay, BackoffMilliseconds(policy_.max_delay_ms));
}

Duration RetryBackoffEntry::TimeUntilRelease() const { return std::max(release_time_ - TimeTicks::Now(), Duration()); }

bool RetryBackoffEntry::CanForget() const {
    if (policy_.lifetime_ms == -1) return false;
    // Until the longest delay has passed, another failure would still add to the earlier ones.
    const int64_t needed_ms = failure_count_ > 0 ? std::max(policy_.max_delay_ms, policy_.lifetime_ms) : policy_.lifetime_ms;
    return (TimeTicks::Now() - release_time_).InMilliseconds() >= std::max<int64_t>(needed_ms, 0);
}

}  // namespace net
