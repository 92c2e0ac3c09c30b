/*
 * Compares dates by the user's calendar and converts time stamps between milliseconds and seconds.
 * The comparisons replace the calendar's zone by the caller's, since two moments may share a day
 * in one zone and not in another. The split into days, hours and minutes keeps the calendar's own
 * zone.
 */
#include "foundation/categories/calendar_days.h"

namespace dulm {

static NSCalendar calendarIn(const NSTimeZone& timezone) {
    NSCalendar calendar = NSCalendar::autoupdatingCurrentCalendar();
    calendar.setTimeZone(timezone);
    return calendar;
}

bool sameCalendarUnit(NSCalendarUnit unit, Date date, Date other, const NSTimeZone& timezone) {
    return calendarIn(timezone).rangeOfUnit(unit, date).contains(other);
}
bool zne_sameCalendarDay(Date date, Date other, const NSTimeZone& timezone) {
    return sameCalendarUnit(NSCalendarUnitDay, date, other, timezone);
}
bool zne_sameCalendarYear(Date date, Date other, const NSTimeZone& timezone) {
    return sameCalendarUnit(NSCalendarUnitYear, date, other, timezone);
}

int zne_calendarDaysUntil(Date date, Date until, const NSTimeZone& timezone) {
    const NSCalendar calendar = calendarIn(timezone);
    const NSCalendar::Span day = calendar.rangeOfUnit(NSCalendarUnitDay, date);
    // The start moves to the edge of its day that lies away from `until`, so that a step over
    // midnight fills a whole day. From Tuesday 01:00 back to Monday 23:00 it counts from Tuesday
    // 23:59:59, which gives -1; from 01:00 itself it would give 0.
    const Date from = date > until ? day.start + day.length - 1 : day.start;
    return calendar.difference(NSCalendarUnitDay, from, until).day;
}

NSDateComponents zne_daysHoursMinutesUntilDate(Date date, Date until) {
    return NSCalendar::autoupdatingCurrentCalendar().difference(NSCalendarUnitDay | NSCalendarUnitHour | NSCalendarUnitMinute, date, until);
}

Date dateWithTimestampValue(int64_t milliseconds) { return Date::since1970(secondsForMsec(milliseconds)); }
int64_t timestampNowMsec() { return timestampMsecValue(Date::now()); }
int64_t timestampMsecValue(Date date) { return msecForSeconds(date.since1970()); }
double secondsForMsec(int64_t milliseconds) { return double(milliseconds) / 1000.0; }
int64_t msecForSeconds(double seconds) { return int64_t(seconds * 1000.0); }

}  // namespace dulm
