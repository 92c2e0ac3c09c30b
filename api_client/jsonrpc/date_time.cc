/*
 * Converts between RFC 3339 text, moments and clock fields. fields_ holds what the clock shows and
 * offsetSeconds_ how far that is from UTC, so dateTimeWithDate adds the offset and date()
 * subtracts it. The offset, the universal flag and the named zone describe the same thing, and the
 * setters change them together. With a time but no offset, date() reads the fields in timeZone_,
 * or in the default zone if there is none.
 */
#include "api_client/jsonrpc/date_time.h"

#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

constexpr const char* universalZoneName = "Universal";

PWXDateTime PWXDateTime::dateTimeWithRFC3339String(std::string_view text) {
    const ScannedDateTime scanned = scanRFC3339(text);
    PWXDateTime value;
    value.fields_ = scanned.fields;
    value.isUniversalTime_ = scanned.designator.empty() || equalIgnoringAsciiCase(scanned.designator, "Z");
    const int64_t offset = value.isUniversalTime_ ? 0 : int64_t(scanned.offsetMinutes) * 60;
    // The sign comes from the designator: with "-", 150 minutes become -9000 seconds. A minus with
    // zero leaves the offset unset, which is how "-00:00" stays apart from "+00:00".
    if (scanned.designator != "-")
        value.offsetSeconds_ = offset;
    else if (offset != 0)
        value.offsetSeconds_ = -offset;
    return value;
}

PWXDateTime PWXDateTime::dateTimeWithDate(Date date, const std::optional<NSTimeZone>& timeZone) {
    // Looked up for this date, as daylight saving changes it. At 07:00 UTC an offset of 7200 gives
    // fields of 09:00.
    const int offset = (timeZone ? *timeZone : NSTimeZone::defaultTimeZone()).secondsFromGMT(date);
    PWXDateTime value;
    value.fields_ = ClockFields::at(date + offset);
    value.timeZone_ = timeZone;
    if (timeZone) value.offsetSeconds_ = offset;
    value.isUniversalTime_ = timeZone && timeZone->name() == universalZoneName;
    return value;
}

PWXDateTime PWXDateTime::dateTimeForAllDayWithDate(Date date) {
    PWXDateTime value = dateTimeWithDate(date, std::nullopt);
    value.setHasTime(false);
    return value;
}

PWXDateTime PWXDateTime::dateTimeWithDateComponents(const NSDateComponents& components, const std::optional<NSTimeZone>& timeZone) {
    return dateTimeWithDate(calendarForTimeZone(timeZone).dateFromComponents(components), timeZone);
}

NSCalendar PWXDateTime::calendarForTimeZone(const std::optional<NSTimeZone>& timeZone) {
    return NSCalendar::gregorian(timeZone ? *timeZone : NSTimeZone::defaultTimeZone());
}

Date PWXDateTime::date() const {
    if (!hasTime()) return fields_.dateInUTC();
    return offsetSeconds_ ? fields_.dateInUTC() - double(*offsetSeconds_) : dateInZone(timeZone_);
}

Date PWXDateTime::dateInZone(const std::optional<NSTimeZone>& timeZone) const {
    // Takes the fields apart in UTC, where their numbers stay as they are, and puts them together
    // again in the wanted zone.
    const NSDateComponents components = calendarForTimeZone(NSTimeZone::utc()).components(fields_.dateInUTC());
    return calendarForTimeZone(timeZone).dateFromComponents(components) + fields_.milliseconds / 1000.0;
}

std::string PWXDateTime::RFC3339String() const {
    if (isUniversalTime_) return fields_.RFC3339String("Z");
    if (!offsetSeconds_) return fields_.RFC3339String("-00:00");
    const int64_t size = std::abs(*offsetSeconds_);
    // For -9000, 9000 / 3600 gives 2 and 150 % 60 gives 30, so the text ends in "-02:30". Odd
    // seconds of an offset are dropped.
    return fields_.RFC3339String(format("%@%02ld:%02ld", *offsetSeconds_ < 0 ? "-" : "+", size / 3600 % 24, size / 60 % 60));
}

void PWXDateTime::setHasTime(bool wanted) {
    if (wanted == hasTime()) return;
    fields_.setHasTime(wanted);
    // The offset belonged to the old fields. When a time is added timeZone_ stays, and date()
    // falls back on it.
    offsetSeconds_.reset();
    isUniversalTime_ = false;
    if (!wanted) timeZone_.reset();
}

std::optional<NSTimeZone> PWXDateTime::timeZone() const {
    if (timeZone_) return timeZone_;
    // Asked before the offset, as a text with "Z" has an offset of 0 as well.
    if (isUniversalTime_) return NSTimeZone::timeZoneWithName(universalZoneName);
    if (!offsetSeconds_) return std::nullopt;
    return NSTimeZone::timeZoneForSecondsFromGMT(int(*offsetSeconds_));
}

void PWXDateTime::setTimeZone(const std::optional<NSTimeZone>& timeZone) {
    timeZone_ = timeZone;
    offsetSeconds_.reset();
    // Uses the moment that the fields mean in the new zone, since the offset there can differ
    // between summer and winter.
    if (timeZone) offsetSeconds_ = timeZone->secondsFromGMT(dateInZone(timeZone));
    isUniversalTime_ = timeZone && timeZone->name() == universalZoneName;
}

std::string PWXDateTime::description() const { return format("%@ %p: {%@}", "PWXDateTime", this, RFC3339String()); }

}  // namespace dulm
