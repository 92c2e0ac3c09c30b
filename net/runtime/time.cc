/*
 * Converts the times of the runtime to and from Unix seconds, the platform's dates, calendar
 * fields and text. Wall-clock conversions pass through UnixEpoch, the distance between 1601 and
 * 1970, and use saturating sums. A null time and the latest time are handled apart, so that they
 * survive the way there and back.
 */
#include "net/runtime/time.h"

#include <cmath>

#include <prtime.h>

#include "platform/dispatch/process.h"
#include "platform/text/calendar.h"

namespace net {

constexpr int64_t kMicrosecondsPerSecond = 1000000;
constexpr double kInfinity = std::numeric_limits<double>::infinity();

dulm::Duration Duration::ForPlatform() const {
    // Up to this limit, about 292 years, the value times 1000 still fits into 64 bits.
    constexpr int64_t longest = std::numeric_limits<int64_t>::max() / 1000;
    return us_ >= longest ? dulm::never : std::chrono::microseconds(std::max(us_, -longest));
}

TimeTicks TimeTicks::Now() {
    // The world began a moment after the system, so that no time is ever none.
    constexpr Duration started_before = std::chrono::seconds(1);
    const auto since = dulm::Process::current().engine.nowWithSleep();
    return FromMicroseconds(std::chrono::duration_cast<std::chrono::microseconds>(since).count()) + started_before;
}

/// The number cut to a whole one; what no integer can hold becomes the nearest limit.
static int64_t Truncated(double value) {
    if (std::isnan(value)) return 0;
    // The largest int64_t has no exact double, so the test is against 2^63, the first value that
    // doesn't fit. Casting that or more would be undefined.
    if (value >= 0x1p63) return std::numeric_limits<int64_t>::max();
    return value <= -0x1p63 ? -std::numeric_limits<int64_t>::max() : int64_t(value);
}

Time Time::FromUnixSeconds(int64_t seconds) {
    if (seconds == 0) return {};
    int64_t microseconds;
    if (__builtin_mul_overflow(seconds, kMicrosecondsPerSecond, &microseconds)) return seconds > 0 ? Max() : UnixEpoch() - Duration::Max();
    return UnixEpoch() + Duration::Microseconds(microseconds);
}

int64_t Time::ToUnixSeconds() const {
    if (IsNull()) return 0;
    // Times less than about 369 years before the latest one also give the largest value: one
    // microsecond before Max does.
    if (us_ >= Max().us_ - UnixEpoch().us_) return std::numeric_limits<int64_t>::max();
    return (*this - UnixEpoch()).InSeconds();
}

Time Time::FromUnixSecondsF(double seconds) {
    if (seconds == 0 || std::isnan(seconds)) return {};
    return FromMicroseconds(Truncated(seconds * kMicrosecondsPerSecond + double(UnixEpoch().us_)));
}

double Time::ToUnixSecondsF() const {
    if (IsNull()) return 0;
    return IsMax() ? kInfinity : double(us_ - UnixEpoch().us_) / kMicrosecondsPerSecond;
}

/// Also where the platform's dates begin, which FromDate takes for none.
static Time FromAnyDate(dulm::Date date) {
    // The cut is made before the epoch is added, so it goes towards 1970 from both sides.
    return Time::UnixEpoch() + Duration::Microseconds(Truncated(date.since1970() * kMicrosecondsPerSecond));
}

Time Time::FromDate(dulm::Date date) { return date.sinceReferenceDate() == 0 ? Time() : FromAnyDate(date); }

dulm::Date Time::ToDate() const {
    if (IsNull()) return {};
    return IsMax() ? dulm::Date(kInfinity) : dulm::Date::since1970(ToUnixSecondsF());
}

/// Where there are no seconds, the library takes the next character for some.
static std::string WithSeconds(std::string text) {
    const size_t colon = text.find(':');
    if (colon == std::string::npos) return text;
    const size_t end = std::min(text.find_first_not_of("0123456789", colon + 1), text.size());
    // Turns "8:49AM" into "8:49:00AM" and leaves "08:49:37" alone, as another colon follows its
    // minutes. At the end of the text, text[end] is the terminating zero.
    if (end > colon + 1 && text[end] != ':') text.insert(end, ":00");
    return text;
}

bool Time::Parse(const std::string& text, bool local, Time& time) {
    PRTime since1970;
    // On failure `time` keeps its old value.
    if (text.empty() || PR_ParseTimeString(WithSeconds(text).c_str(), !local, &since1970) != PR_SUCCESS) return false;
    time = UnixEpoch() + Duration::Microseconds(since1970);
    return true;
}

static dulm::NSCalendar Calendar(bool local) {
    return dulm::NSCalendar::gregorian(local ? dulm::NSTimeZone::defaultTimeZone() : dulm::NSTimeZone::utc());
}

Time Time::FromCalendarFields(const CalendarFields& fields, bool local) {
    dulm::NSDateComponents components;
    components.year = fields.year, components.month = fields.month, components.day = fields.day_of_month;
    components.hour = fields.hour, components.minute = fields.minute, components.second = fields.second;
    // Not FromDate, which would turn the first moment of 2001 in UTC into no time.
    return FromAnyDate(Calendar(local).dateFromComponents(components)) + std::chrono::milliseconds(fields.millisecond);
}

Time::CalendarFields Time::ToCalendarFields(bool local) const {
    // A remainder that is never negative, also before 1601: -250000 gives 750000, and the whole
    // second below is -1.
    const int64_t rest = (us_ % kMicrosecondsPerSecond + kMicrosecondsPerSecond) % kMicrosecondsPerSecond;
    const double whole_seconds = double((us_ - rest) / kMicrosecondsPerSecond - UnixEpoch().us_ / kMicrosecondsPerSecond);
    const auto components = Calendar(local).components(dulm::Date::since1970(whole_seconds));
    // The platform counts Sunday as 1, the fields count it as 0.
    return {components.year, components.month,  components.weekday - 1, components.day,
            components.hour, components.minute, components.second,      int(rest / 1000)};
}

}  // namespace net
