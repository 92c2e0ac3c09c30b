#pragma once
#include "api_client/common/rfc3339.h"
#include "platform/text/calendar.h"

namespace dulm {

/// A date-time of the JSON-RPC client. It keeps what its text said: the fields as the clocks there show them, and their offset from
/// UTC, which may be unknown ("-00:00"). A value.
class PWXDateTime {
public:
    /// Of a text that isn't one, the fields that could be read. Without a zone it is in UTC.
    static PWXDateTime dateTimeWithRFC3339String(std::string_view text);
    /// Without a zone: as the phone's clock shows it, with an unknown offset.
    static PWXDateTime dateTimeWithDate(Date date, const std::optional<NSTimeZone>& timeZone);
    static PWXDateTime dateTimeForAllDayWithDate(Date date);  // the day that it is on the phone
    static PWXDateTime dateTimeWithDateComponents(const NSDateComponents& components, const std::optional<NSTimeZone>& timeZone);

    Date date() const;  // of a date without a time, its noon in UTC
    std::string RFC3339String() const;
    std::string stringValue() const { return RFC3339String(); }

    const ClockFields& dateComponents() const { return fields_; }
    int64_t milliseconds() const { return fields_.milliseconds; }
    std::optional<int64_t> offsetSeconds() const { return offsetSeconds_; }
    bool isUniversalTime() const { return isUniversalTime_; }
    bool hasTime() const { return fields_.hasTime(); }
    void setHasTime(bool hasTime);
    std::optional<NSTimeZone> timeZone() const;
    void setTimeZone(const std::optional<NSTimeZone>& timeZone);  // the fields stay, so the moment changes
    NSCalendar calendar() const { return calendarForTimeZone(timeZone()); }
    static NSCalendar calendarForTimeZone(const std::optional<NSTimeZone>& timeZone);

    std::string description() const;
    friend bool operator==(const PWXDateTime&, const PWXDateTime&) = default;

private:
    Date dateInZone(const std::optional<NSTimeZone>& timeZone) const;

    ClockFields fields_;
    std::optional<int64_t> offsetSeconds_;
    bool isUniversalTime_ = false;
    std::optional<NSTimeZone> timeZone_;
};

}  // namespace dulm
