/*
 * Checks the waits in simulated time, which stands still between calls of run, so they can be
 * compared exactly.
 */
#include "net/base/retry_backoff.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;

TEST(RetryBackoff, WaitsLongerAfterEachFailure) {
    dulm::SimulatedWorld world;
    RetryBackoffEntry entry({.ignored_failures = 1, .initial_delay_ms = 1000, .multiplier = 2, .max_delay_ms = 5000, .lifetime_ms = 1000});
    // The first failure is ignored; the fifth would give 8 s but for the limit.
    for (const Duration delay : {0s, 1s, 2s, 4s, 5s}) {
        entry.NoteRequestResult(false);
        EXPECT_EQ(entry.TimeUntilRelease(), delay);
    }
    // The count falls, but the release time stays.
    entry.NoteRequestResult(true);
    EXPECT_EQ(entry.failure_count(), 4);
    EXPECT_EQ(entry.TimeUntilRelease(), 5s);
    // This is 4 s after the release. While failures are left, the longest delay of 5 s must pass,
    // not the lifetime of 1 s.
    world.run(9s);
    EXPECT_FALSE(entry.ShouldDefer() || entry.CanForget());
    world.run(1s);
    EXPECT_TRUE(entry.CanForget());
}

TEST(RetryBackoff, IsShortenedByChanceAndNeverOverflows) {
    dulm::SimulatedWorld world;
    const RetryBackoffPolicy policy{.initial_delay_ms = 1000, .multiplier = 10, .jitter = 0.5, .max_delay_ms = -1};
    Duration least = Duration::Max(), most;
    // Enough draws that both ends of the range from 500 to 1000 ms are all but sure to be met.
    for (int i = 0; i < 200; ++i) {
        RetryBackoffEntry entry(policy);
        entry.NoteRequestResult(false);
        least = std::min(least, entry.TimeUntilRelease());
        most = std::max(most, entry.TimeUntilRelease());
    }
    EXPECT_TRUE(least >= 500ms && least < 550ms && most > 950ms && most <= 1s);
    RetryBackoffEntry entry(policy);
    // 1000 times 10 to the 399th is beyond a double, so the delay becomes the longest.
    for (int i = 0; i < 400; ++i) entry.NoteRequestResult(false);
    EXPECT_TRUE(entry.ReleaseTime().IsMax());
}

}  // namespace
}  // namespace net
