/*
 * Turns dates into calendar parts and back, finds the span of a unit and counts differences, all
 * by way of ICU. Each of these methods makes a Reckoning of its own from the calendar's time zone
 * and locale, so no ICU state outlives a call or is shared between threads. The table of units
 * drives them: its order decides what is smaller than a unit and what is counted first. Inside a
 * Reckoning the steps depend on each other, since each one starts from where the last left ICU's
 * calendar.
 */
#include "platform/text/calendar.h"

#include <unicode/gregocal.h>

#include <algorithm>
#include <limits>

#include "platform/text/icu.h"

namespace dulm {

struct Unit {
    NSCalendarUnit unit;
    UCalendarDateFields field;
    int NSDateComponents::*member;
    int first;  // its value where the next larger unit begins
};
// From the largest to the smallest, the order in which differences are counted.
constexpr Unit units[] = {
    {NSCalendarUnitEra, UCAL_ERA, &NSDateComponents::era, 0},
    {NSCalendarUnitYear, UCAL_YEAR, &NSDateComponents::year, 1},
    {NSCalendarUnitMonth, UCAL_MONTH, &NSDateComponents::month, 1},
    {NSCalendarUnitWeekOfMonth, UCAL_WEEK_OF_MONTH, &NSDateComponents::weekOfMonth, 0},
    {NSCalendarUnitDay, UCAL_DATE, &NSDateComponents::day, 1},
    {NSCalendarUnitHour, UCAL_HOUR_OF_DAY, &NSDateComponents::hour, 0},
    {NSCalendarUnitMinute, UCAL_MINUTE, &NSDateComponents::minute, 0},
    {NSCalendarUnitSecond, UCAL_SECOND, &NSDateComponents::second, 0},
};

// Returns a reference into the table, not a copy: rangeOfUnit compares its address and walks on
// from it to the smaller units.
static const Unit& find(NSCalendarUnit unit) {
    for (auto& one : units)
        if (one.unit == unit) return one;
    fail("a calendar unit that isn't known");
}

/// One use of ICU's calendar, which counts in milliseconds since 1970 and months from 0.
class Reckoning {
public:
    explicit Reckoning(const NSCalendar& calendar, const NSLocale& locale) {
        // ICU takes ownership of the time zone passed to it, hence the release().
        calendar_.reset(icu::Calendar::createInstance(icuTimeZone(calendar.timeZone().name()).release(), icuLocale(locale), status_));
        check();
        // A wall time that comes twice, such as 2:30 when summer time ends in Zurich, means the
        // first of the two.
        calendar_->setRepeatedWallTimeOption(UCAL_WALLTIME_FIRST);
    }
    void set(Date date) {
        constexpr double most = 1.8e17;  // milliseconds, or five million years: all that ICU knows
        calendar_->setTime(std::clamp(icuTime(date), -most, most), status_);
        check();
    }
    Date date() {
        const UDate time = calendar_->getTime(status_);
        check();
        return Date::since1970(time / 1000);
    }
    int get(const Unit& unit) {
        const int value = calendar_->get(unit.field, status_);
        check();
        return unit.field == UCAL_MONTH ? value + 1 : value;
    }
    void set(const Unit& unit, int value) { calendar_->set(unit.field, unit.field == UCAL_MONTH ? value - 1 : value); }
    void clear() { calendar_->clear(); }
    void add(const Unit& unit, int amount) {
        calendar_->add(unit.field, amount, status_);
        check();
    }
    // ICU moves its calendar forward by what it counted, so the next, smaller unit counts just the
    // rest: for 25 hours a day gives 1, then an hour gives 1. The direction is read first, while
    // the calendar still stands at its start.
    int takeDifference(const Unit& unit, Date to) {
        const bool isLater = icuTime(to) > calendar_->getTime(status_);
        const int difference = calendar_->fieldDifference(icuTime(to), unit.field, status_);
        if (U_FAILURE(status_)) {  // more than a number holds: a server may send any date
            // ICU does nothing once a status holds an error, so without this reset the next unit
            // would fail as well.
            status_ = U_ZERO_ERROR;
            return isLater ? std::numeric_limits<int>::max() : std::numeric_limits<int>::min();
        }
        return difference;
    }
    void dropFraction() { calendar_->set(UCAL_MILLISECOND, 0); }
    /// What is set from here on is meant by the clock as it goes at this moment.
    void keepOffset() {
        // Both are read before either is set, since a field that was set takes part in ICU's next
        // computation.
        const int fixed = calendar_->get(UCAL_ZONE_OFFSET, status_), summer = calendar_->get(UCAL_DST_OFFSET, status_);
        check();
        calendar_->set(UCAL_ZONE_OFFSET, fixed);
        calendar_->set(UCAL_DST_OFFSET, summer);
    }
    int weekday() {
        const int day = calendar_->get(UCAL_DAY_OF_WEEK, status_);
        check();
        return day;
    }

private:
    void check() { mustSucceed(status_, "reckon with dates"); }
    std::unique_ptr<icu::Calendar> calendar_;
    UErrorCode status_ = U_ZERO_ERROR;
};

NSCalendar NSCalendar::currentCalendar() {
    NSCalendar calendar(NSLocale::currentLocale());
    calendar.setTimeZone(NSTimeZone::defaultTimeZone());
    return calendar;
}

// No time zone is set, so timeZone() asks for the default one at each use.
NSCalendar NSCalendar::autoupdatingCurrentCalendar() { return NSCalendar(NSLocale::autoupdatingCurrentLocale()); }

NSCalendar NSCalendar::gregorian(NSTimeZone zone) {
    NSCalendar calendar(NSLocale("en_US_POSIX"));
    calendar.setTimeZone(std::move(zone));
    return calendar;
}

NSDateComponents NSCalendar::components(Date date) const {
    Reckoning reckoning(*this, locale_);
    reckoning.set(date);
    NSDateComponents result;
    for (auto& unit : units) result.*unit.member = reckoning.get(unit);
    result.weekday = reckoning.weekday();
    return result;
}

Date NSCalendar::dateFromComponents(const NSDateComponents& components) const {
    Reckoning reckoning(*this, locale_);
    // A new ICU calendar stands at the present moment; clearing it keeps today's fields and
    // milliseconds out of the result.
    reckoning.clear();
    for (auto& unit : units)
        if (unit.unit != NSCalendarUnitWeekOfMonth) reckoning.set(unit, components.*unit.member);
    return reckoning.date();
}

NSCalendar::Span NSCalendar::rangeOfUnit(NSCalendarUnit unit, Date date) const {
    Reckoning reckoning(*this, locale_);
    const Unit& asked = find(unit);
    const bool isShownByClocks = &asked >= &find(NSCalendarUnitHour);
    auto startOf = [&](Date inside) {
        reckoning.set(inside);
        if (isShownByClocks) reckoning.keepOffset();  // when summer time ends, an hour and its minutes come twice
        for (const Unit* smaller = &asked + 1; smaller != std::end(units); ++smaller)
            if (smaller->unit != NSCalendarUnitWeekOfMonth) reckoning.set(*smaller, smaller->first);
        reckoning.dropFraction();
        return reckoning.date();
    };
    // This also leaves the reckoning at the start, from where add() below takes its step.
    const Date start = startOf(date);
    if (unit == NSCalendarUnitEra) return {start, std::numeric_limits<double>::infinity()};
    reckoning.add(asked, 1);
    // A day's end is itself the start of a day. If midnight was skipped and the day began at 1:00,
    // a day more gives 1:00 again, and startOf takes that back to 0:00: 23 hours. Hours are left
    // as added. Where clocks go back from 2:00 to 1:30, an hour after 1:00 reads 1:30, which
    // startOf would cut to 1:00, leaving half an hour.
    return {start, (isShownByClocks ? reckoning.date() : startOf(reckoning.date())) - start};
}

NSDateComponents NSCalendar::difference(unsigned asked, Date from, Date to) const {
    Reckoning reckoning(*this, locale_);
    reckoning.set(from);
    // Era, year, month and day are 1 by default, which is right for a moment but not for a
    // difference.
    NSDateComponents result{.era = 0, .year = 0, .month = 0, .day = 0};
    for (auto& unit : units)
        if (asked & unit.unit) result.*unit.member = reckoning.takeDifference(unit, to);
    return result;
}

int NSCalendar::ordinality(NSCalendarUnit smaller, NSCalendarUnit larger, Date date) const {
    Reckoning reckoning(*this, locale_);
    reckoning.set(rangeOfUnit(larger, date).start);
    // Counts the whole units since the larger one began: on 28 March of a common year 86 days have
    // passed, so it is day 87.
    return 1 + reckoning.takeDifference(find(smaller), date);
}

}  // namespace dulm
