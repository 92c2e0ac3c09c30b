/*
 * Puts dates, durations and events into words for the user. Formatters are kept per thread and
 * handed out by template or style, and the functions for dates draw on them. The functions for
 * durations pick a localized pattern by whether each count is zero, one or more, and fill in the
 * numbers. `eventInPast` and `eventInFuture` first choose how to name the distance, then build on
 * both.
 */
#include "foundation/categories/date_text.h"

#include <cmath>

#include "platform/base/format.h"
#include "platform/dispatch/process.h"
#include "platform/text/strings_table.h"

namespace dulm {

using Style = NSDateFormatter::Style;

static std::string text(std::string_view key, std::string_view english = {}) { return localizedStringForKey(key, english, "Vey"); }

// Calendars

Date dateByRemovingTimeComponents(const NSCalendar& calendar, Date date) { return calendar.startOfDay(date); }

int numberOfDaysFromDate(const NSCalendar& calendar, Date from, Date to) {
    // Numbers each day within the era, so the time of day drops out: from 23:00 to 01:00 the next
    // morning is 1 day.
    auto day = [&](Date date) { return calendar.ordinality(NSCalendarUnitDay, NSCalendarUnitEra, date); };
    return day(to) - day(from);
}

bool isNight(const NSCalendar& calendar, Date date) {
    const int hour = calendar.components(date).hour;
    // Compares whole hours: 18:59 is still day, and night runs from 19:00 to 5:59.
    return hour < 6 || hour > 18;
}
bool isCurrentlyNight(const NSCalendar& calendar) { return isNight(calendar, Date::now()); }

// Formatters

namespace {
struct KeptFormatters {
    struct Kept {
        NSLocale locale;
        std::shared_ptr<const NSDateFormatter> formatter;
    };
    // By zone name and kind of format; the locale isn't in the key but is checked on each lookup.
    std::map<std::string, Kept> byKey;
};
}  // namespace

// Finds the thread's formatter for this name and zone, or makes one. `setUp` runs only for a new
// one, so `name` must spell out all that `setUp` depends on. Being per thread, the map needs no
// lock.
template <class F>
static std::shared_ptr<const NSDateFormatter> kept(const std::string& name, const std::optional<NSTimeZone>& timeZone, F setUp) {
    const NSTimeZone zone = timeZone.value_or(NSTimeZone::defaultTimeZone());
    const NSLocale locale = NSLocale::currentLocale();
    auto& formatters = Thread::current().local<KeptFormatters>().byKey;
    const std::string key = zone.name() + "|" + name;
    if (const auto found = formatters.find(key); found != formatters.end() && found->second.locale == locale)
        return found->second.formatter;
    const auto formatter = make<NSDateFormatter>();
    formatter->setLocale(locale);
    formatter->setTimeZone(zone);
    setUp(*formatter);
    // Replaces an entry made under an earlier locale; whoever still holds that formatter keeps it
    // alive.
    formatters.insert_or_assign(key, KeptFormatters::Kept{locale, formatter});
    return formatter;
}

std::shared_ptr<const NSDateFormatter> jeu_dateFormatterWithTemplate(const std::string& fields, const std::optional<NSTimeZone>& timeZone) {
    if (fields.empty()) return nullptr;
    // The prefix keeps templates apart from the `Style:` names in the same map.
    return kept("Template:" + fields, timeZone,
                [&](NSDateFormatter& made) { made.setDateFormat(NSDateFormatter::dateFormatFromTemplate(fields)); });
}

std::shared_ptr<const NSDateFormatter> jeu_dateFormatterWithDateStyle(Style dateStyle, Style timeStyle,
                                                                      const std::optional<NSTimeZone>& timeZone) {
    return kept(format("Style:%d_%d", dateStyle, timeStyle), timeZone, [&](NSDateFormatter& made) {
        made.setDateStyle(dateStyle);
        made.setTimeStyle(timeStyle);
    });
}

std::string stringWithFormatTemplate(Date date, const std::string& fields, const std::optional<NSTimeZone>& timezone) {
    const auto formatter = jeu_dateFormatterWithTemplate(fields, timezone);
    return formatter ? formatter->stringFromDate(date) : "";
}
std::string stringWithDateStyle(Date date, Style dateStyle, Style timeStyle) {
    return jeu_dateFormatterWithDateStyle(dateStyle, timeStyle)->stringFromDate(date);
}
std::string stringWithTimeStyle(Date date, Style timeStyle) { return stringWithDateStyle(date, NSDateFormatter::NoStyle, timeStyle); }

// Durations

std::string keySuffixForUnitLabel(const std::string& unitLabel, unsigned count) {
    // HOURS with 1 gives `_HOURS_SINGULAR`, with 5 `_HOURS_PLURAL`; a zero leaves the unit out of
    // the key.
    return count == 0 ? "" : format("_%@_%@", unitLabel, count == 1 ? "SINGULAR" : "PLURAL");
}

// Builds the key from both units: 1 hour and 5 minutes look up the prefix plus
// `_HOURS_SINGULAR_MINUTES_PLURAL`, and two zeros look up `_NOW`. Only counts from 2 up are passed
// as arguments, so a pattern for a singular has to say the one in its own words.
std::string localizedTimeStringWithKeyPrefix(const std::string& keyPrefix, unsigned hours, unsigned minutes) {
    const std::string suffix = keySuffixForUnitLabel("HOURS", hours) + keySuffixForUnitLabel("MINUTES", minutes);
    const std::string pattern = text(keyPrefix + (suffix.empty() ? "_NOW" : suffix));
    if (hours >= 2 && minutes >= 2) return format(pattern, hours, minutes);
    if (hours >= 2 || minutes >= 2) return format(pattern, std::max(hours, minutes));
    return pattern;
}

std::string hoursMinutesStringWithHours(unsigned hours, unsigned minutes, bool roundToHour) {
    // Comes before the rounding, which therefore has no effect below an hour: 3 minutes stay 3
    // minutes.
    if (hours == 0)
        return minutes == 1 ? text("SINGULAR_MINUTE_FORMAT", "1 minute") : format(text("PLURAL_MINUTES_FORMAT", "%1$d minutes"), minutes);
    if (minutes == 0 || roundToHour)
        return hours == 1 ? text("SINGULAR_HOURS_FORMAT", "1 hour") : format(text("PLURAL_HOURS_FORMAT", "%1$d hours"), hours);
    if (hours == 1 && minutes == 1) return text("SINGULAR_HOURS_SINGULAR_MINUTES_FORMAT", "1 hour 1 minute");
    if (hours == 1) return format(text("SINGULAR_HOURS_PLURAL_MINUTES_FORMAT", "1 hour %1$d minutes"), minutes);
    if (minutes == 1) return format(text("PLURAL_HOURS_SINGULAR_MINUTES_FORMAT", "%1$d hours 1 minute"), hours);
    return format(text("PLURAL_HOURS_PLURAL_MINUTES_FORMAT", "%1$d hours %2$d minutes"), hours, minutes);
}

std::string abbreviatedHoursMinutesStringWithHours(unsigned hours, unsigned minutes) {
    if (hours == 0) return format(text("MIN_FORMAT", "%d min"), minutes);
    if (minutes == 0) return format(text("HR_FORMAT", "%d hr"), hours);
    return format(text("HR_MIN_FORMAT", "%1$d hr %2$d min"), hours, minutes);
}

std::string shortHoursMinutesStringWithHours(unsigned hours, unsigned minutes) {
    return hours == 0 ? format(text("MIN_FORMAT", "%d min"), minutes) : format(text("HR_MIN_CLOCK_FORMAT", "%1$d:%2$02d"), hours, minutes);
}

std::string hoursMinutesWithMinutes(unsigned minutes, HoursMinutesFormat format) {
    // 125 minutes split into 2 and 5: "2 hours 5 minutes", "2 hr 5 min" or "2:05" in English. The
    // parameter hides the function `format` in this body.
    const unsigned hours = minutes / 60, rest = minutes % 60;
    return format == HoursMinutesFormat::Full          ? hoursMinutesStringWithHours(hours, rest, false)
           : format == HoursMinutesFormat::Abbreviated ? abbreviatedHoursMinutesStringWithHours(hours, rest)
                                                       : shortHoursMinutesStringWithHours(hours, rest);
}

// Events

std::optional<std::string> eventInPast(const std::optional<std::string>& keyPrefix, int64_t secondsSince1970, int maximumDays) {
    const Date event = Date::since1970(double(secondsSince1970)), now = Date::now();
    if (event > now) return std::nullopt;
    const NSCalendar calendar = NSCalendar::currentCalendar();
    // Asked for days alone, so months and years are counted into them: 40 days ago is 40 here, not
    // a month and some days.
    if (calendar.difference(NSCalendarUnitDay, event, now).day > maximumDays) {
        const std::string day = stringWithDateStyle(event, NSDateFormatter::MediumStyle);
        return keyPrefix ? format(text(*keyPrefix + "_ON_DATE"), day) : day;
    }
    const NSDateComponents ago = calendar.difference(NSCalendarUnitYear | NSCalendarUnitMonth | NSCalendarUnitWeekOfMonth |
                                                         NSCalendarUnitDay | NSCalendarUnitHour | NSCalendarUnitMinute,
                                                     event, now);
    // Largest unit first. The second MONTHS entry catches 28 days or more that don't fill a month
    // yet: 29 days are 4 weeks and 1 day, which reads as one month. WEEKS is thus reached with 3
    // at most.
    const std::pair<const char*, int> units[] = {
        {"YEARS", ago.year},        {"MONTHS", ago.month}, {"MONTHS", ago.weekOfMonth >= 4 ? 1 : 0},
        {"WEEKS", ago.weekOfMonth}, {"DAYS", ago.day},     {"HOURS", ago.hour},
        {"MINUTES", ago.minute},
    };
    const std::string prefix = keyPrefix.value_or("RELATIVE");
    // The first unit that isn't zero wins and the rest is dropped: 1 day and 23 hours reads as 1
    // day.
    for (auto& [label, count] : units)
        if (count >= 1) return format(text(prefix + keySuffixForUnitLabel(label, unsigned(count))), count);
    return text(prefix + "_NOW");
}

std::string eventInFuture(const std::string& eventTitle, int64_t secondsSince1970, bool roundByDay, bool useRelativeTime) {
    const Date event = Date::since1970(double(secondsSince1970)), now = Date::now();
    // Counts calendar days, not spans of 24 hours: at 23:50 an event at 00:10 is tomorrow, though
    // only 20 minutes off.
    const int days = numberOfDaysFromDate(NSCalendar::currentCalendar(), now, event);
    const std::string time = stringWithTimeStyle(event, NSDateFormatter::ShortStyle);
    if (days == 1 && roundByDay) return format(text("EVENT_TOMORROW_FORMAT", "%@ is tomorrow"), eventTitle);
    if (days == 1) return format(text("EVENT_TOMORROW_AT_TIME_FORMAT", "%1$@ is tomorrow at %2$@"), eventTitle, time);
    if (days >= 2)
        return format(text("EVENT_ON_FUTURE_DAY_FORMAT", "%1$@ is on %2$@"), eventTitle,
                      stringWithDateStyle(event, NSDateFormatter::ShortStyle));
    if (roundByDay) return format(text("EVENT_TODAY_FORMAT", "%@ is today"), eventTitle);
    if (!useRelativeTime) return format(text("EVENT_AT_TIME_FORMAT", "%@ today at %@"), eventTitle, time);

    // Clamped before the cast, since a negative count has no unsigned value.
    const auto minutes = unsigned(std::max(std::round((event - now) / 60), 0.0));  // one that has begun is now
    const unsigned rest = minutes % 60;
    // Within 3 minutes of a full hour only hours are said. 117 minutes are 1 and 57, which becomes
    // 2 hours; 123 are 2 and 3, also 2 hours. 57 becomes 1 hour, while 3 stays 3 minutes because
    // there is no hour to round to.
    const bool almostAnother = rest > 56;
    return format(text("EVENT_IN_TIME_DURATION_FORMAT", "%1$@ is in %2$@"), eventTitle,
                  hoursMinutesStringWithHours(minutes / 60 + almostAnother, rest, rest < 4 || almostAnother));
}

std::string timeDateStringWithSecondsSinceEpoch(int64_t secondsSince1970) {
    const Date event = Date::since1970(double(secondsSince1970));
    const int days = numberOfDaysFromDate(NSCalendar::currentCalendar(), Date::now(), event);
    const std::string time = stringWithTimeStyle(event, NSDateFormatter::ShortStyle);
    if (days == 0) return format(text("CALENDAR_EVENT_TODAY", "%@ today"), time);
    if (days == 1) return format(text("CALENDAR_EVENT_TOMORROW", "%@ tomorrow"), time);
    // Also taken for days gone by, whose count is negative.
    return stringWithDateStyle(event, NSDateFormatter::ShortStyle, NSDateFormatter::ShortStyle);
}

}  // namespace dulm
