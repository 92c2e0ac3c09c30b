#pragma once
#include "api_client/common/rfc3339.h"
#include "platform/text/calendar.h"

namespace dulm {

/// A date-time of the REST client. Its fields are in UTC; it remembers the offset that its text had, and writes itself back with it.
/// So the same moment with two offsets is two values. Never changes.
class PWXDDateTime {
public:
    static PWXDDateTime dateTimeWithRFC3339String(std::string_view text);  // of a text that isn't one, the fields that could be read
    static PWXDDateTime dateTimeWithDate(Date date, std::optional<int> offsetMinutes = std::nullopt);
    static PWXDDateTime dateTimeForAllDayWithDate(Date date);  // the day that it is in UTC
    static PWXDDateTime dateTimeWithDateComponents(const NSDateComponents& components, const NSCalendar& in = calendar());
    static NSCalendar calendar() { return NSCalendar::gregorian(NSTimeZone::utc()); }

    Date date() const { return fields_.dateInUTC(); }  // of a date without a time, its noon
    std::string RFC3339String() const;
    std::string stringValue() const { return RFC3339String(); }
    const ClockFields& dateComponents() const { return fields_; }
    int64_t milliseconds() const { return fields_.milliseconds; }
    std::optional<int> offsetMinutes() const { return offsetMinutes_; }  // none for "Z"
    bool hasTime() const { return fields_.hasTime(); }

    std::string description() const;
    friend bool operator==(const PWXDDateTime&, const PWXDDateTime&) = default;

private:
    ClockFields fields_;
    std::optional<int> offsetMinutes_;
};

}  // namespace dulm
