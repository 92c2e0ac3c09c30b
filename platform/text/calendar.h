#pragma once
#include <optional>

#include "platform/text/locale.h"
#include "platform/text/time_zone.h"

namespace dulm {

enum NSCalendarUnit : unsigned {
    NSCalendarUnitEra = 2,
    NSCalendarUnitYear = 4,
    NSCalendarUnitMonth = 8,
    NSCalendarUnitDay = 16,
    NSCalendarUnitHour = 32,
    NSCalendarUnitMinute = 64,
    NSCalendarUnitSecond = 128,
    NSCalendarUnitWeekOfMonth = 4096,
};

/// A moment as people write it, or the difference of two.
struct NSDateComponents {
    int era = 1, year = 1, month = 1, day = 1;
    int hour = 0, minute = 0, second = 0;
    int weekOfMonth = 0;
    int weekday = 0;  // 1 is Sunday
    friend bool operator==(const NSDateComponents&, const NSDateComponents&) = default;
};

/// Days, months and years as the locale counts them in a time zone. A value: copies are independent of each other.
class NSCalendar {
public:
    struct Span {
        Date start;
        double length;  // seconds
        bool contains(Date date) const { return date >= start && date < start + length; }
    };

    static NSCalendar currentCalendar();              // locale and time zone as they are now
    static NSCalendar autoupdatingCurrentCalendar();  // as they are whenever it is asked
    static NSCalendar gregorian(NSTimeZone zone);     // whatever the user has chosen

    NSTimeZone timeZone() const { return timeZone_.value_or(NSTimeZone::defaultTimeZone()); }
    void setTimeZone(NSTimeZone zone) { timeZone_ = std::move(zone); }
    void setLocale(NSLocale locale) { locale_ = std::move(locale); }

    NSDateComponents components(Date date) const;
    Date dateFromComponents(const NSDateComponents& components) const;  // from era to second; the others don't count
    Date startOfDay(Date date) const { return rangeOfUnit(NSCalendarUnitDay, date).start; }
    /// The era, year, month, day, hour, minute or second that holds the date. Eras don't end.
    Span rangeOfUnit(NSCalendarUnit unit, Date date) const;
    /// The way from one date to the other in the units asked for (`NSCalendarUnitDay | NSCalendarUnitHour`): as many whole ones
    /// as fit of the largest, then of the next. The other members are 0.
    NSDateComponents difference(unsigned units, Date from, Date to) const;
    /// The how-manieth day of its era, minute of its hour and so on; the first is 1.
    int ordinality(NSCalendarUnit smaller, NSCalendarUnit larger, Date date) const;

private:
    explicit NSCalendar(NSLocale locale) : locale_(std::move(locale)) {}
    NSLocale locale_;
    std::optional<NSTimeZone> timeZone_;
};

}  // namespace dulm
