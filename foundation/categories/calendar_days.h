#pragma once
#include "platform/text/calendar.h"

namespace dulm {

// Dates by the user's calendar, in a time zone.
bool zne_sameCalendarDay(Date date, Date other, const NSTimeZone& timezone);
bool zne_sameCalendarYear(Date date, Date other, const NSTimeZone& timezone);
bool sameCalendarUnit(NSCalendarUnit unit, Date date, Date other, const NSTimeZone& timezone);
/// The days between two dates: 1 from late in the evening to early the next morning, negative backwards.
int zne_calendarDaysUntil(Date date, Date until, const NSTimeZone& timezone);
/// Whole days, then hours, then minutes, in the user's own time zone.
NSDateComponents zne_daysHoursMinutesUntilDate(Date date, Date until);

// Time stamps in milliseconds since 1970.
Date dateWithTimestampValue(int64_t milliseconds);
int64_t timestampNowMsec();
int64_t timestampMsecValue(Date date);
double secondsForMsec(int64_t milliseconds);
int64_t msecForSeconds(double seconds);  // cut towards zero

}  // namespace dulm
