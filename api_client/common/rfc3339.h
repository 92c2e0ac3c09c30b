#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "platform/base/date.h"

namespace dulm {

/// What a clock and a Gregorian calendar show, in no zone. The date-times of both clients are made of it.
struct ClockFields {
    std::optional<int> year, month, day, hour, minute, second;
    int milliseconds = 0;

    /// What a clock in UTC shows at that moment, to the nearest millisecond.
    static ClockFields at(Date date);
    bool hasTime() const { return hour && minute; }
    /// When a clock in UTC shows this: at noon for a date without a time. A missing year, month or day counts as 1.
    Date dateInUTC() const;
    void setHasTime(bool wanted);
    std::string RFC3339String(std::string_view zone) const;  // the zone stands only behind a time
    friend bool operator==(const ClockFields&, const ClockFields&) = default;
};

/// As much of "2015-01-02T10:20:30.5-08:00" as could be read, from the front.
struct ScannedDateTime {
    ClockFields fields;
    std::string_view designator;  // "Z", "+", "-"; empty when no zone was read
    int offsetMinutes = 0;        // without the designator's sign
};
ScannedDateTime scanRFC3339(std::string_view text);

}  // namespace dulm
