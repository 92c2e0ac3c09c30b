#pragma once
#include <vector>

#include "platform/calendar/recurrence.h"
#include "platform/text/time_zone.h"

namespace dulm {

/// Says which moment a time in a calendar means: by a time zone that the system knows, or by one that the calendar itself describes.
class WallClock {
public:
    struct Change {
        WallTime at;            // as the clock shows it before the change
        Seconds before, after;  // ahead of UTC
        friend auto operator<=>(const Change&, const Change&) = default;
    };

    explicit WallClock(NSTimeZone zone) : zone_(std::move(zone)) {}
    explicit WallClock(std::vector<Change> changes);  // at least one

    Date momentOf(WallTime time) const;
    WallTime timeAt(Date moment) const;

private:
    NSTimeZone zone_ = NSTimeZone::utc();
    std::vector<Change> changes_;
};

/// "Europe/Zurich", also at the end of a longer name, and names of Windows such as "W. Europe Standard Time". What has no place in its
/// name, such as "EST", is known to the system, too, but means different things.
std::optional<NSTimeZone> timeZoneOfPlace(const std::string& name);

}  // namespace dulm
