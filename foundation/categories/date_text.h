#pragma once
#include "platform/text/calendar.h"
#include "platform/text/date_formatter.h"

namespace dulm {

// Days and nights by a calendar.
Date dateByRemovingTimeComponents(const NSCalendar& calendar, Date date);  // the start of its day
int numberOfDaysFromDate(const NSCalendar& calendar, Date from, Date to);  // whole calendar days, negative backwards
bool isNight(const NSCalendar& calendar, Date date);                       // from 19:00 to 5:59
bool isCurrentlyNight(const NSCalendar& calendar);

// Dates in the words of the user's language. A template names the fields to show, "yMMMMd"; the language orders them. Without a
// time zone the user's own counts.
std::string stringWithFormatTemplate(Date date, const std::string& fields, const std::optional<NSTimeZone>& timezone = {});
std::string stringWithDateStyle(Date date, NSDateFormatter::Style dateStyle, NSDateFormatter::Style timeStyle = NSDateFormatter::NoStyle);
std::string stringWithTimeStyle(Date date, NSDateFormatter::Style timeStyle);

/// The formatters behind it, kept by each thread until the user changes the language or region. Null for an empty template.
std::shared_ptr<const NSDateFormatter> jeu_dateFormatterWithTemplate(const std::string& fields,
                                                                     const std::optional<NSTimeZone>& timeZone = {});
std::shared_ptr<const NSDateFormatter> jeu_dateFormatterWithDateStyle(NSDateFormatter::Style dateStyle, NSDateFormatter::Style timeStyle,
                                                                      const std::optional<NSTimeZone>& timeZone = {});

// Durations and events, from the table of texts "Vey". A key is put together from a prefix and what it counts:
// "RELATIVE_HOURS_PLURAL" holds "%d hours ago". Texts for one thing say "1" themselves.

std::string keySuffixForUnitLabel(const std::string& unitLabel, unsigned count);  // "_HOURS_PLURAL"; none for 0
std::string localizedTimeStringWithKeyPrefix(const std::string& keyPrefix, unsigned hours, unsigned minutes);

/// How long ago, in its largest unit, or on which day when it is more days than the maximum. None for the future.
std::optional<std::string> eventInPast(const std::optional<std::string>& keyPrefix, int64_t secondsSince1970, int maximumDays);
/// "Lunch is in 5 minutes", "Lunch is tomorrow at 12:00".
std::string eventInFuture(const std::string& eventTitle, int64_t secondsSince1970, bool roundByDay, bool useRelativeTime);
std::string timeDateStringWithSecondsSinceEpoch(int64_t secondsSince1970);  // "12:00 today"

std::string hoursMinutesStringWithHours(unsigned hours, unsigned minutes, bool roundToHour);  // "2 hours 5 minutes"
std::string abbreviatedHoursMinutesStringWithHours(unsigned hours, unsigned minutes);         // "2 hr 5 min"
std::string shortHoursMinutesStringWithHours(unsigned hours, unsigned minutes);               // "2:05"
enum class HoursMinutesFormat { Full, Abbreviated, Short };
std::string hoursMinutesWithMinutes(unsigned minutes, HoursMinutesFormat format);

}  // namespace dulm
