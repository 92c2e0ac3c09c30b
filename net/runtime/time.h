#pragma once
#include <chrono>
#include <compare>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <utility>

#include "platform/base/date.h"

// Time in whole microseconds. Sums stop at the ends: the latest time stays the latest whatever is added to it.

namespace net {

/// A length of time. Made from the standard library's: `Duration timeout = 30s;`
class Duration {
public:
    constexpr Duration() = default;
    constexpr Duration(std::chrono::microseconds duration) : us_(duration.count()) {}
    template <class Rep, class Period>
    requires std::convertible_to<std::chrono::duration<Rep, Period>, std::chrono::microseconds>
    constexpr Duration(std::chrono::duration<Rep, Period> duration) : Duration(std::chrono::microseconds(duration)) {}
    static constexpr Duration Microseconds(int64_t us) { return std::chrono::microseconds(us); }
    static constexpr Duration Max() { return Microseconds(std::numeric_limits<int64_t>::max()); }

    // Whole units are cut towards zero. Of the longest duration, every unit gives its own largest value.
    int32_t InDays() const { return Whole<int32_t>(86400000000); }
    int32_t InHours() const { return Whole<int32_t>(3600000000); }
    int32_t InMinutes() const { return Whole<int32_t>(60000000); }
    int64_t InSeconds() const { return Whole<int64_t>(1000000); }
    int64_t InMilliseconds() const { return Whole<int64_t>(1000); }
    int64_t InMillisecondsRoundedUp() const { return (*this + Microseconds(999)).InMilliseconds(); }
    constexpr int64_t InMicroseconds() const { return us_; }
    double InSecondsF() const { return IsMax() ? std::numeric_limits<double>::infinity() : double(us_) / 1e6; }
    double InMillisecondsF() const { return IsMax() ? std::numeric_limits<double>::infinity() : double(us_) / 1e3; }
    /// For the platform's timers and waits; the longest there is what never ends.
    dulm::Duration ForPlatform() const;

    constexpr bool IsMax() const { return us_ == std::numeric_limits<int64_t>::max(); }

    friend constexpr auto operator<=>(Duration, Duration) = default;
    friend constexpr Duration operator+(Duration a, Duration b) { return Microseconds(SaturatedAddMicros(a.us_, b.us_)); }
    friend constexpr Duration operator-(Duration a, Duration b) { return Microseconds(SaturatedSubtractMicros(a.us_, b.us_)); }
    friend constexpr Duration operator-(Duration a) { return Duration() - a; }
    // Whole factors and divisors only: a fraction would be cut without a word.
    template <std::integral Integer>
    friend constexpr Duration operator*(Duration a, Integer factor) {
        int64_t product = 0;
        const bool is_positive = (a.us_ > 0) == (factor > 0);
        return Microseconds(__builtin_mul_overflow(a.us_, factor, &product) ? Limit(is_positive) : product);
    }
    template <std::integral Integer>
    friend constexpr Duration operator*(Integer factor, Duration a) {
        return a * factor;
    }
    /// Cut towards zero. By 0, it is the longest of its sign.
    template <std::integral Integer>
    friend constexpr Duration operator/(Duration a, Integer divisor) {
        return Microseconds(SaturatedDivide(a.us_, divisor));
    }
    friend constexpr int64_t operator/(Duration a, Duration b) { return SaturatedDivide(a.us_, b.us_); }
    constexpr Duration& operator+=(Duration other) { return *this = *this + other; }
    constexpr Duration& operator-=(Duration other) { return *this = *this - other; }
    constexpr Duration& operator*=(std::integral auto factor) { return *this = *this * factor; }
    constexpr Duration& operator/=(std::integral auto divisor) { return *this = *this / divisor; }

    /// None when the product doesn't fit.
    static constexpr std::optional<int64_t> CheckedMultiplyMicros(int64_t a, int64_t b) {
        int64_t product = 0;
        return __builtin_mul_overflow(a, b, &product) ? std::nullopt : std::optional(product);
    }
    static constexpr int64_t SaturatedAddMicros(int64_t a, int64_t b) {
        int64_t sum = 0;
        return __builtin_add_overflow(a, b, &sum) ? Limit(a > 0) : sum;
    }
    static constexpr int64_t SaturatedSubtractMicros(int64_t a, int64_t b) {
        int64_t difference = 0;
        return __builtin_sub_overflow(a, b, &difference) ? Limit(b < 0) : difference;
    }

private:
    // The least is never the most negative number, so that its opposite exists.
    static constexpr int64_t Limit(bool largest) {
        return largest ? std::numeric_limits<int64_t>::max() : -std::numeric_limits<int64_t>::max();
    }
    static constexpr int64_t SaturatedDivide(int64_t a, std::integral auto b) {
        if (b == 0) return a == 0 ? 0 : Limit(a > 0);
        if (std::cmp_greater(b, Limit(true))) return 0;
        return int64_t(b) == -1 ? SaturatedSubtractMicros(0, a) : a / int64_t(b);
    }
    template <class Integer>
    Integer Whole(int64_t unit) const {
        return IsMax() ? std::numeric_limits<Integer>::max() : Integer(us_ / unit);
    }
    int64_t us_ = 0;
};

/// What wall-clock time and ticks have in common. 0 is no time at all.
template <class Clock>
class Instant {
public:
    constexpr Instant() = default;
    static constexpr Clock FromMicroseconds(int64_t us) {
        Clock clock;
        clock.us_ = us;
        return clock;
    }
    static constexpr Clock Max() { return FromMicroseconds(std::numeric_limits<int64_t>::max()); }

    constexpr int64_t InMicroseconds() const { return us_; }
    constexpr bool IsNull() const { return us_ == 0; }
    constexpr bool IsMax() const { return us_ == std::numeric_limits<int64_t>::max(); }

    friend constexpr auto operator<=>(const Instant&, const Instant&) = default;
    friend constexpr Clock operator+(Clock a, Duration b) {
        return FromMicroseconds(Duration::SaturatedAddMicros(a.us_, b.InMicroseconds()));
    }
    friend constexpr Clock operator-(Clock a, Duration b) {
        return FromMicroseconds(Duration::SaturatedSubtractMicros(a.us_, b.InMicroseconds()));
    }
    friend constexpr Duration operator-(Clock a, Clock b) {
        return Duration::Microseconds(Duration::SaturatedSubtractMicros(a.us_, b.us_));
    }

protected:
    int64_t us_ = 0;
};

/// A moment since the system started, for timers and measurements: nobody can set it, and it goes on while the device
/// sleeps.
class TimeTicks : public Instant<TimeTicks> {
public:
    static TimeTicks Now();
};

/// A moment in UTC, counted from the start of 1601. Files hold it.
class Time : public Instant<Time> {
public:
    struct CalendarFields {                                          // in the Gregorian calendar
        int year = 0, month = 0, day_of_week = 0, day_of_month = 0;  // Sunday is 0
        int hour = 0, minute = 0, second = 0, millisecond = 0;
        friend bool operator==(const CalendarFields&, const CalendarFields&) = default;
    };

    static Time Now() { return FromDate(dulm::Date::now()); }
    static constexpr Time UnixEpoch() { return FromMicroseconds(11644473600000000); }

    // 0 is no time on either side, and the largest value is the largest.
    static Time FromUnixSeconds(int64_t seconds);
    int64_t ToUnixSeconds() const;
    static Time FromUnixSecondsF(double seconds);
    double ToUnixSecondsF() const;
    static Time FromDate(dulm::Date date);  // the platform's
    dulm::Date ToDate() const;

    /// Reads any common way of writing a date. Where the text names no zone, UTC is meant, unless `local`.
    static bool Parse(const std::string& text, bool local, Time& time);

    static Time FromCalendarFields(const CalendarFields& fields, bool local);
    CalendarFields ToCalendarFields(bool local) const;  // the day of the week doesn't count on the way back
};

}  // namespace net
