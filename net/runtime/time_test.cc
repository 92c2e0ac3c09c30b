/*
 * Checks the arithmetic of durations and times at their limits, and the conversions of wall-clock
 * time to Unix time, dates, text and calendar fields. Expected values are written out as numbers,
 * so that a wrong epoch or unit shows. Tests that read the current time do so within a simulated
 * world, which must exist before the clock is asked.
 */
#include "net/runtime/time.h"

#include <cmath>

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace net {

using namespace std::chrono_literals;
constexpr int64_t kLargest = INT64_MAX;

TEST(Duration, StopsAtTheEnds) {
    EXPECT_TRUE((Duration::Max() + 1s).IsMax());
    EXPECT_TRUE((Time::Max() + 1s).IsMax());
    // The true result is below the least int64_t, so it stops at the negative of the largest,
    // which can still be negated.
    EXPECT_EQ((Time::FromMicroseconds(-5) - Duration::Max()).InMicroseconds(), -kLargest);
    EXPECT_EQ((Time::FromMicroseconds(-5) - Time::Max()).InMicroseconds(), -kLargest);
    EXPECT_EQ(Duration::Max().InDays(), INT32_MAX);
    EXPECT_EQ(Duration::Max().InMilliseconds(), kLargest);
    EXPECT_EQ(Duration::Max().InMillisecondsRoundedUp(), kLargest);
    EXPECT_EQ(Duration::Max().InSecondsF(), INFINITY);
    EXPECT_EQ(Duration::Max().ForPlatform(), dulm::never);
    // Rounding up adds 999 before the cut: 1 becomes 1000 and gives 1, while -1 becomes 998 and
    // gives 0.
    EXPECT_EQ(Duration(1us).InMillisecondsRoundedUp(), 1);
    EXPECT_EQ(Duration(-1us).InMillisecondsRoundedUp(), 0);
    EXPECT_EQ(Duration(-1500ms).InSeconds(), -1);
}

TEST(Duration, MultipliesAndDividesWithoutOverflow) {
    // In seconds: 6 / 4 is 1.5, then 2, 6, 4 and at last -2.
    Duration duration = 2 * Duration(3s) / 4;
    duration += 500ms;
    duration *= size_t(3);
    duration -= 2s;
    duration /= -2;
    EXPECT_EQ(duration, -Duration(2s));
    EXPECT_EQ(Duration(7s) / Duration(2s), 3);
    EXPECT_TRUE((Duration(1h) * kLargest).IsMax());
    // The factor is larger than any int64_t; the product overflows with unlike signs, so it stops
    // at the lower end.
    EXPECT_EQ(Duration(-1h) * UINT64_MAX, -Duration::Max());
    EXPECT_TRUE((Duration(1s) / 0).IsMax());
    // Plain division would overflow here, since the opposite of INT64_MIN doesn't exist.
    EXPECT_TRUE((Duration::Microseconds(INT64_MIN) / -1).IsMax());
    EXPECT_EQ(Duration::CheckedMultiplyMicros(-3, 1000000), -3000000);
    EXPECT_EQ(Duration::CheckedMultiplyMicros(kLargest, -2), std::nullopt);
}

TEST(Time, ConvertsToUnixTime) {
    EXPECT_TRUE(Time::FromUnixSeconds(0).IsNull());
    EXPECT_EQ(Time::FromUnixSeconds(1), Time::UnixEpoch() + 1s);
    EXPECT_TRUE(Time::FromUnixSeconds(kLargest).IsMax());
    EXPECT_EQ((Time::UnixEpoch() + 1500ms).ToUnixSeconds(), 1);
    EXPECT_EQ((Time::Max() - 1us).ToUnixSeconds(), kLargest);
    EXPECT_EQ(Time().ToUnixSeconds(), 0);
    EXPECT_TRUE(Time::FromUnixSecondsF(NAN).IsNull());
    EXPECT_TRUE(Time::FromUnixSecondsF(INFINITY).IsMax());
    EXPECT_EQ((Time::UnixEpoch() + 1500ms).ToUnixSecondsF(), 1.5);
    // A quarter second after the platform's dates begin. Doubles hold 0.25 exactly, so the way
    // back can be compared for equality.
    const Time time = Time::FromDate(dulm::Date(0.25));
    EXPECT_EQ(time - Time::UnixEpoch(), Duration(978307200250ms));
    EXPECT_EQ(time.ToDate(), dulm::Date(0.25));
    // The latest time becomes an infinite date, which is cut to the largest number and so comes
    // back as the latest.
    EXPECT_TRUE(Time::FromDate(Time::Max().ToDate()).IsMax());
}

TEST(Time, ReadsDates) {
    // The same moment in each text; the last names it an hour later in a zone an hour ahead.
    const Time expected = Time::UnixEpoch() + 784111777s;
    for (const char* text : {"Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT", "Sun Nov  6 08:49:37 1994",
                             "Sun, 06 Nov 1994 09:49:37 +0100"}) {
        Time time;
        EXPECT_TRUE(Time::Parse(text, false, time)) << text;
        EXPECT_EQ(time, expected) << text;
    }
    for (const char* text : {"06 Nov 1994 08:49", "Sun, 06 Nov 1994 08:49 GMT", "06 Nov 1994 8:49AM"}) {
        Time time;
        EXPECT_TRUE(Time::Parse(text, false, time)) << text;
        // Without seconds the minute begins at :00, which is 37 seconds earlier.
        EXPECT_EQ(time, expected - 37s) << text;
    }
    Time untouched;
    EXPECT_FALSE(Time::Parse("", false, untouched));
    EXPECT_FALSE(Time::Parse("no date", false, untouched));
    EXPECT_TRUE(untouched.IsNull());
}

TEST(Time, HasCalendarFields) {
    const Time::CalendarFields fields{1969, 12, 3, 31, 23, 59, 59, 750};  // a Wednesday
    const Time time = Time::UnixEpoch() - 250ms;
    EXPECT_EQ(time.ToCalendarFields(false), fields);
    EXPECT_EQ(Time::FromCalendarFields(fields, false), time);
    // The third 1 is the day of the week, which isn't used; the fourth is the day of the month.
    EXPECT_EQ(Time::FromCalendarFields({2001, 1, 1, 1}, false).ToUnixSeconds(), 978307200);  // where the platform's dates begin
    dulm::SimulatedWorld world;
    // Local fields read back as local must give the same moment, which is then compared in UTC.
    EXPECT_EQ(Time::FromCalendarFields(Time::Now().ToCalendarFields(true), true).ToCalendarFields(false),
              Time::Now().ToCalendarFields(false));
}

TEST(TimeTicks, GoOnWhileTheDeviceSleeps) {
    dulm::SimulatedWorld world;
    const TimeTicks before = TimeTicks::Now();
    EXPECT_FALSE(before.IsNull());
    world.run(5s);
    world.engine.deviceSleeps(1h);
    // 5 seconds awake and 3600 asleep both count.
    EXPECT_EQ(TimeTicks::Now() - before, Duration(3605s));
}

}  // namespace net
