/*
 * Turns RFC 3339 text into clock fields in UTC plus an optional offset, and back again. Reading
 * takes the offset off the local time, and writing adds it again, so the text keeps its zone while
 * the stored fields stay in UTC.
 */
#include "api_client/rest/date_time.h"

#include "platform/base/format.h"

namespace dulm {

PWXDDateTime PWXDDateTime::dateTimeWithRFC3339String(std::string_view text) {
    const ScannedDateTime scanned = scanRFC3339(text);
    if (scanned.designator == "+" || scanned.designator == "-") {
        // "12:00:00+02:00" gives an offset of 120; the fields are first taken as 12:00 UTC, and
        // 120 * 60 seconds less make 10:00 UTC.
        const int offset = scanned.designator == "-" ? -scanned.offsetMinutes : scanned.offsetMinutes;
        return dateTimeWithDate(scanned.fields.dateInUTC() - offset * 60.0, offset);
    }
    // With "Z" or no designator the fields are kept just as scanned, without an offset.
    PWXDDateTime value;
    value.fields_ = scanned.fields;
    return value;
}

PWXDDateTime PWXDDateTime::dateTimeWithDate(Date date, std::optional<int> offsetMinutes) {
    PWXDDateTime value;
    value.fields_ = ClockFields::at(date);
    value.offsetMinutes_ = offsetMinutes;
    return value;
}

PWXDDateTime PWXDDateTime::dateTimeForAllDayWithDate(Date date) {
    PWXDDateTime value = dateTimeWithDate(date);
    value.fields_.setHasTime(false);
    return value;
}

PWXDDateTime PWXDDateTime::dateTimeWithDateComponents(const NSDateComponents& components, const NSCalendar& in) {
    return dateTimeWithDate(in.dateFromComponents(components));
}

std::string PWXDDateTime::RFC3339String() const {
    if (!offsetMinutes_) return fields_.RFC3339String("Z");
    // The sign is written apart from the size, because -30 / 60 is 0 and would lose it: -30
    // becomes "-00:30", and -210 becomes "-03:30".
    const int64_t size = std::abs(int64_t(*offsetMinutes_));
    const std::string zone = format("%c%02zd:%02zd", *offsetMinutes_ < 0 ? '-' : '+', size / 60, size % 60);
    return ClockFields::at(date() + *offsetMinutes_ * 60.0).RFC3339String(zone);
}

std::string PWXDDateTime::description() const { return format("%@ %p: {%@}", "PWXDDateTime", this, RFC3339String()); }

}  // namespace dulm
