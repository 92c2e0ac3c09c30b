#pragma once
#include <cstdint>

#include "net/runtime/time.h"

namespace net {

struct RetryBackoffPolicy {
    int32_t ignored_failures;  // so many cause no delay
    int32_t initial_delay_ms;
    double multiplier;     // of the delay, for each further failure
    double jitter;         // the largest share of a delay, 0 to 1, that chance takes off
    int64_t max_delay_ms;  // negative: no limit
    int64_t lifetime_ms;   // of an entry that nothing happens to; -1: for ever
    bool always_delay;     // also after a success and after ignored failures
};

/// Counts the failures of something that is tried again and again, and tells how long to wait: longer after each. The time of release
/// never moves back. It has no timer, and lives on its owner's thread.
class RetryBackoffEntry {
public:
    explicit RetryBackoffEntry(const RetryBackoffPolicy& policy) : policy_(policy) {}

    void NoteRequestResult(bool succeeded);  // a success takes one failure back

    bool ShouldDefer() const { return release_time_ > TimeTicks::Now(); }
    Duration TimeUntilRelease() const;
    TimeTicks ReleaseTime() const { return release_time_; }
    int32_t failure_count() const { return failure_count_; }
    /// Whether it has rested for so long that its owner may drop it.
    bool CanForget() const;

private:
    Duration DelayAfterFailures() const;

    RetryBackoffPolicy policy_;
    TimeTicks release_time_;
    int32_t failure_count_ = 0;
};

}  // namespace net
