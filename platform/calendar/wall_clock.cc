/*
 * Converts between wall times and moments, either through a system time zone or through a list of
 * changes of the clock; an empty list selects the zone. It also finds system zones by name.
 */
#include "platform/calendar/wall_clock.h"

#include <algorithm>

#include "platform/text/calendar.h"

namespace dulm {

using namespace std::chrono;

// Changes compare by their time first, and both searches below need them in that order.
WallClock::WallClock(std::vector<Change> changes) : changes_(std::move(changes)) { std::sort(changes_.begin(), changes_.end()); }

Date WallClock::momentOf(WallTime time) const {
    if (changes_.empty()) {
        const auto day = floor<days>(time);
        const year_month_day date(day);
        const hh_mm_ss clock(time - day);
        return NSCalendar::gregorian(zone_).dateFromComponents({.year = int(date.year()),
                                                                .month = int(unsigned(date.month())),
                                                                .day = int(unsigned(date.day())),
                                                                .hour = int(clock.hours().count()),
                                                                .minute = int(clock.minutes().count()),
                                                                .second = int(clock.seconds().count())});
    }
    const auto next = std::partition_point(changes_.begin(), changes_.end(), [&](const Change& change) { return change.at <= time; });
    Seconds offset = changes_.front().before;
    if (next != changes_.begin()) {
        const Change& last = *std::prev(next);
        // If the clock leaps from 2:00 to 3:00, 2:30 still gets the old offset and so means what
        // the clock then shows as 3:30. When it goes back, the times shown twice lie before the
        // change and mean their first occurrence.
        offset = time < last.at + (last.after - last.before) ? last.before : last.after;  // clocks don't show what they leap over
    }
    return Date::since1970(double((time.time_since_epoch() - offset).count()));
}

WallTime WallClock::timeAt(Date moment) const {
    const WallTime inUTC(Seconds(int64_t(moment.since1970())));
    if (changes_.empty()) return inUTC + Seconds(zone_.secondsFromGMT(moment));
    // Subtracting the old offset gives the change in UTC: 2:00 at one hour ahead is 1:00.
    const auto next =
        std::partition_point(changes_.begin(), changes_.end(), [&](const Change& change) { return change.at - change.before <= inUTC; });
    return inUTC + (next == changes_.begin() ? changes_.front().before : std::prev(next)->after);
}

std::optional<NSTimeZone> timeZoneOfPlace(const std::string& name) {
    constexpr size_t longestName = 200;
    if (name.size() > longestName) return std::nullopt;
    // Tries the whole name, then what follows each slash, as long as that contains a slash itself:
    // "/a/Europe/Zurich" gets to "Europe/Zurich", but "Zurich" alone isn't tried.
    for (size_t at = 0; name.find('/', at) != name.npos; at = name.find('/', at) + 1)
        if (const auto zone = NSTimeZone::timeZoneWithName(name.substr(at))) return zone;
    return NSTimeZone::timeZoneWithWindowsName(name);
}

}  // namespace dulm
