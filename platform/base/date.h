#pragma once
#include <chrono>
#include <compare>
#include <cstdint>
#include <optional>

namespace dulm {

using namespace std::chrono_literals;
using Duration = std::chrono::nanoseconds;

inline double seconds(Duration duration) { return std::chrono::duration<double>(duration).count(); }
/// Truncated to whole nanoseconds; what is longer than a Duration holds counts as the longest.
Duration durationFromSeconds(double seconds);

/// A point in time on the wall clock, in seconds since 2001-01-01 00:00 UTC. "Now" is `Date::now()` in
/// platform/dispatch/clock.h's engine, never the machine's clock read directly.
class Date {
public:
    static constexpr double secondsFrom1970To2001 = 978307200;

    constexpr Date() = default;
    constexpr explicit Date(double sinceReferenceDate) : seconds_(sinceReferenceDate) {}
    static constexpr Date since1970(double seconds) { return Date(seconds - secondsFrom1970To2001); }
    static constexpr Date distantFuture() { return Date(63113904000); }  // the year 4001
    static constexpr Date distantPast() { return Date(-63114076800); }   // the year 1
    static Date now();

    constexpr double sinceReferenceDate() const { return seconds_; }
    constexpr double since1970() const { return seconds_ + secondsFrom1970To2001; }
    double sinceNow() const { return seconds_ - now().seconds_; }

    friend constexpr auto operator<=>(Date, Date) = default;
    friend constexpr Date operator+(Date date, double seconds) { return Date(date.seconds_ + seconds); }
    friend constexpr Date operator-(Date date, double seconds) { return Date(date.seconds_ - seconds); }
    friend constexpr double operator-(Date a, Date b) { return a.seconds_ - b.seconds_; }

private:
    double seconds_ = 0;
};

/// Whether what was last done then may be done again. Yes when it never was, and when that date lies ahead: a clock was wrong then or is
/// now, and nobody should wait until it gets there.
inline bool isTimeAgain(std::optional<Date> last, double secondsBetween) {
    const double passed = last ? -last->sinceNow() : secondsBetween;
    return passed < 0 || passed >= secondsBetween;
}

}  // namespace dulm
