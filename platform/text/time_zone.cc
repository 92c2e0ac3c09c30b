/*
 * Makes time zones from the region's setting, a name, a Windows name or a fixed offset, and keeps
 * just the name, from which ICU's zone is looked up for each question about an offset.
 */
#include "platform/text/time_zone.h"

#include <unicode/timezone.h>

#include "platform/base/format.h"
#include "platform/text/icu.h"
#include "platform/text/region.h"

namespace dulm {

NSTimeZone NSTimeZone::defaultTimeZone() { return NSTimeZone(Region::current().timeZone); }

std::optional<NSTimeZone> NSTimeZone::timeZoneWithName(const std::string& name) {
    if (*icuTimeZone(name) == icu::TimeZone::getUnknown()) return std::nullopt;
    return NSTimeZone(name);
}

std::optional<NSTimeZone> NSTimeZone::timeZoneWithWindowsName(const std::string& name) {
    icu::UnicodeString known;
    UErrorCode status = U_ZERO_ERROR;
    icu::TimeZone::getIDForWindowsID(toIcu(name), nullptr, known, status);
    if (U_FAILURE(status) || known.isEmpty()) return std::nullopt;
    return NSTimeZone(fromIcu(known));
}

NSTimeZone NSTimeZone::timeZoneForSecondsFromGMT(int seconds) {
    // Seconds short of a minute are dropped: -5430 gives 90 minutes and "GMT-0130", while 59 gives
    // plain "GMT".
    const int minutes = std::abs(seconds) / 60;
    return NSTimeZone(minutes ? format("GMT%c%02d%02d", seconds < 0 ? '-' : '+', minutes / 60, minutes % 60) : "GMT");
}

int NSTimeZone::secondsFromGMT(Date date) const {
    const auto zone = icuTimeZone(name_);
    int32_t fixed = 0, summer = 0;
    UErrorCode status = U_ZERO_ERROR;
    // ICU counts in milliseconds, and false says that the date is in UTC, not in local time.
    zone->getOffset(date.since1970() * 1000, false, fixed, summer, status);
    mustSucceed(status, "tell a time zone's offset");
    return (fixed + summer) / 1000;
}

}  // namespace dulm
