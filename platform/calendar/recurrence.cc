/*
 * Turns the rules of a repeating series into wall times by looking at days one by one.
 * Series::timesBetween collects the extra times and the first time, has a Recurrence work out each
 * rule, then takes away the exceptions. A Recurrence fills what its rule leaves open from the
 * first time, walks from period to period, tests days against the rule's parts and joins chosen
 * days with times of day. The rules of one call share its effort, which shrinks with the days
 * looked at and so bounds the walk.
 */
#include "platform/calendar/recurrence.h"

#include <algorithm>
#include <bitset>
#include <string_view>

// The library's own reckoning doesn't always come to an end, and for a rule that never comes true it looks at thousands of years.

namespace dulm {

namespace {

using namespace std::chrono;

constexpr size_t mostTimesADay = 24;
// Periods of months and years don't begin later than in this year, which keeps large periods
// within the range of std::chrono::year.
constexpr int64_t lastYear = 9999;

/// The numbers in one part of a rule, such as BYMONTHDAY. Negative ones count from the end.
class RulePart {
public:
    template <size_t size>
    explicit RulePart(const short (&numbers)[size]) {
        for (const short number : numbers) {
            if (number == ICAL_RECURRENCE_ARRAY_MAX) break;
            add(number);
        }
    }
    // A number out of range is dropped but still makes the part non-empty, so a part with nothing
    // else in it matches nothing instead of setting no limit.
    void add(int number) {
        isEmpty_ = false;
        if (isInRange(number)) numbers_.set(size_t(number + middle));
    }
    bool isEmpty() const { return isEmpty_; }
    bool has(int number) const { return isInRange(number) && numbers_.test(size_t(number + middle)); }
    // The last of 31 is also 31 - 31 - 1 = -1, the one before it -2.
    bool hasEither(int number, int numberOfAll) const { return has(number) || has(number - numberOfAll - 1); }
    // Goes upwards, so that the times of day built from it come out sorted.
    std::vector<int> numbersOr(int64_t usual) const {
        std::vector<int> all;
        for (int number = 0; number < middle; ++number)
            if (isEmpty_ ? number == usual : has(number)) all.push_back(number);
        return all;
    }

private:
    static constexpr int middle = 512;  // the highest number is the 55th Saturday's
    static bool isInRange(int number) { return std::abs(number) < middle; }
    std::bitset<2 * middle> numbers_;
    bool isEmpty_ = true;
};

/// As rules count them: 1 is Sunday.
int weekdayOf(local_days day) { return int(weekday(day).c_encoding()) + 1; }

// Adding 7 keeps the remainder from going negative: a Sunday in weeks from Monday goes back (1 - 2
// + 7) % 7 = 6 days.
local_days firstDayOfWeek(local_days day, int weekStart) { return day - days((weekdayOf(day) - weekStart + 7) % 7); }

int numberIn(local_days spanStart, local_days day) { return int((day - spanStart).count()) + 1; }

/// What a rule makes of a series: in periods of a day, a week, a month or a year it chooses days, and times of these days.
class Recurrence {
public:
    // What the rule doesn't say about the clock comes from the first time: BYHOUR=9,17 with a
    // first time at 8:30 makes 9:30 and 17:30.
    Recurrence(const RecurrenceRule& rule, const Series& series)
        : rule_(rule), frequency_(rule.parts.freq), first_(series.first), firstDay_(floor<days>(series.first)) {
        dropNumbersOfWeekdays();
        chooseDaysLikeTheFirst();
        const hh_mm_ss time(series.first - firstDay_);
        if (series.takesWholeDays)
            timesOfDay_ = {0s};
        else
            for (const int hour : RulePart(rule.parts.by_hour).numbersOr(time.hours().count()))
                for (const int minute : RulePart(rule.parts.by_minute).numbersOr(time.minutes().count()))
                    for (const int second : RulePart(rule.parts.by_second).numbersOr(time.seconds().count()))
                        timesOfDay_.push_back(hours(hour) + minutes(minute) + Seconds(second));
    }

    // Needs the times of each period in ascending order, because the first one that is too late
    // ends the search. When the effort runs out, the times found so far are returned.
    std::vector<WallTime> timesBetween(WallTime from, WallTime to, Effort& effort) const {
        const int count = rule_.parts.count;
        std::vector<WallTime> times;
        int number = 0;
        // COUNT includes times before the span asked for, so such a rule is walked from its first
        // period; others may jump ahead.
        for (int64_t period = count > 0 ? 0 : periodBefore(from); effort > 0 && beginOf(period) <= to; period += rule_.parts.interval)
            for (const WallTime time : timesOfPeriod(period, effort)) {
                // Skipped before counting, but after timesOfPeriod has applied BYSETPOS, whose
                // positions include times of the period before the first.
                if (time < first_) continue;
                if (time > to || (rule_.last && time > *rule_.last) || (count > 0 && ++number > count)) return times;
                if (time >= from) times.push_back(time);
            }
        return times;
    }

private:
    /// "The second Monday" means something only in months and years; elsewhere people mean Mondays.
    void dropNumbersOfWeekdays() {
        if (frequency_ >= ICAL_MONTHLY_RECURRENCE && weeks_.isEmpty()) return;
        for (const short weekday : rule_.parts.by_day) {
            if (weekday == ICAL_RECURRENCE_ARRAY_MAX) break;
            // The library keeps 2MO as 2 * 8 + 2 = 18, and the remainder 2 is the plain Monday.
            // The 18 stays in the set, but the plain weekday already covers it.
            weekdays_.add(std::abs(weekday) % 8);
        }
    }

    // Without this, FREQ=MONTHLY alone would choose every day, since an empty part sets no limit.
    void chooseDaysLikeTheFirst() {
        if (!weekdays_.isEmpty() || !monthDays_.isEmpty() || !yearDays_.isEmpty() || frequency_ == ICAL_DAILY_RECURRENCE) return;
        if (frequency_ == ICAL_WEEKLY_RECURRENCE || !weeks_.isEmpty()) return weekdays_.add(weekdayOf(firstDay_));
        const year_month_day date(firstDay_);
        monthDays_.add(int(unsigned(date.day())));
        if (frequency_ == ICAL_YEARLY_RECURRENCE && months_.isEmpty()) months_.add(int(unsigned(date.month())));
    }

    // Period 0 holds the first day and may begin before it. Beyond lastYear, neighbouring periods
    // of months or years begin on the same day and so contain none.
    local_days beginOf(int64_t period) const {
        const year_month_day date(firstDay_);
        const int64_t yearsLeft = lastYear - int(date.year());
        if (frequency_ == ICAL_DAILY_RECURRENCE) return firstDay_ + days(period);
        if (frequency_ == ICAL_WEEKLY_RECURRENCE) return firstDayOfWeek(firstDay_, rule_.parts.week_start) + weeks(period);
        if (frequency_ == ICAL_MONTHLY_RECURRENCE)
            return local_days((date.year() / date.month() + months(std::min(period, yearsLeft * 12))) / 1);
        return local_days((date.year() + years(std::min(period, yearsLeft))) / 1 / 1);
    }

    // Dividing by the longest possible period may give one too early, which only costs effort, but
    // not one too late: 100 days into a monthly rule, 100 / 31 = 3.
    int64_t periodBefore(WallTime time) const {
        if (time <= first_) return 0;
        const int longest = frequency_ == ICAL_DAILY_RECURRENCE     ? 1
                            : frequency_ == ICAL_WEEKLY_RECURRENCE  ? 7
                            : frequency_ == ICAL_MONTHLY_RECURRENCE ? 31
                                                                    : 366;
        const int64_t period = (floor<days>(time) - firstDay_).count() / longest;
        // Stays on the periods that the interval reaches from period 0: with INTERVAL=2, 3 becomes
        // 2. The interval must be positive, which canReckonWith checks.
        return period - period % rule_.parts.interval;
    }

    std::vector<WallTime> timesOfPeriod(int64_t period, Effort& effort) const {
        std::vector<WallTime> times;
        const local_days end = beginOf(period + 1);
        for (local_days day = beginOf(period); day < end; ++day, --effort)
            if (isChosen(day))
                for (const auto time : timesOfDay_) times.push_back(day + time);
        // Even a period without days has to cost something, or the loop in timesBetween could go
        // on forever beyond lastYear.
        --effort;
        if (positions_.isEmpty()) return times;
        std::vector<WallTime> chosen;
        // With 23 times in a month, BYSETPOS=-1 picks i = 22, as 23 - 23 - 1 = -1.
        for (size_t i = 0; i < times.size(); ++i)
            if (positions_.hasEither(int(i) + 1, int(times.size()))) chosen.push_back(times[i]);
        return chosen;
    }

    bool isChosen(local_days day) const {
        const year_month_day date(day);
        const local_days year(date.year() / 1 / 1), nextYear((date.year() + years(1)) / 1 / 1);
        const local_days month(date.year() / date.month() / 1), nextMonth((date.year() / date.month() + months(1)) / 1);
        const auto isNone = [day](const RulePart& part, local_days start, local_days end) {
            return !part.isEmpty() && !part.hasEither(numberIn(start, day), int((end - start).count()));
        };
        if (!months_.isEmpty() && !months_.has(int(unsigned(date.month())))) return false;
        if (isNone(monthDays_, month, nextMonth) || isNone(yearDays_, year, nextYear) || !isInChosenWeek(day)) return false;
        // BYMONTH makes a yearly rule count weekdays within the month: -1SU with BYMONTH=3 is the
        // last Sunday of March, not of the year.
        const bool countsInMonth = frequency_ == ICAL_MONTHLY_RECURRENCE || !months_.isEmpty();
        return weekdays_.isEmpty() || (countsInMonth ? isChosenWeekday(day, month, nextMonth) : isChosenWeekday(day, year, nextYear));
    }

    /// A week belongs to the year in which most of its days lie.
    bool isInChosenWeek(local_days day) const {
        if (weeks_.isEmpty()) return true;
        const auto middleOfWeek = [this](local_days day) { return firstDayOfWeek(day, rule_.parts.week_start) + days(3); };
        const auto weekOf = [](local_days middle) { return (numberIn(local_days(year_month_day(middle).year() / 1 / 1), middle) + 6) / 7; };
        const local_days middle = middleOfWeek(day);
        // 28 December lies in the last week of its year wherever weeks start, so its week number
        // is the number of weeks. For 2020 with weeks from Monday, the middle is day 366, and (366
        // + 6) / 7 = 53.
        return weeks_.hasEither(weekOf(middle), weekOf(middleOfWeek(local_days(year_month_day(middle).year() / 12 / 28))));
    }

    /// Any Monday, or the second or last one of a month or year.
    bool isChosenWeekday(local_days day, local_days start, local_days end) const {
        // Counting up to end includes end itself, hence 5 and not 6: the last day gives (2 + 5) /
        // 7 = 1. Monday, 18 May 2020 is day 139 of its year, so number is 145 / 7 = 20, and 20MO
        // matches as 8 * 20 + 2.
        const int weekday = weekdayOf(day), number = (numberIn(start, day) + 6) / 7, fromEnd = (numberIn(day, end) + 5) / 7;
        return weekdays_.has(weekday) || weekdays_.has(8 * number + weekday) || weekdays_.has(-8 * fromEnd - weekday);
    }

    // Only referred to, so the rule must outlive this object. It is declared before the parts
    // because they are initialized from it.
    const RecurrenceRule& rule_;
    const icalrecurrencetype_frequency frequency_;
    const WallTime first_;
    const local_days firstDay_;
    RulePart months_{rule_.parts.by_month}, weeks_{rule_.parts.by_week_no}, yearDays_{rule_.parts.by_year_day},
        monthDays_{rule_.parts.by_month_day}, weekdays_{rule_.parts.by_day}, positions_{rule_.parts.by_set_pos};
    std::vector<Seconds> timesOfDay_;
};

}  // namespace

std::set<WallTime> Series::timesBetween(WallTime from, WallTime to, Effort& effort) const {
    const auto endsBeforeFirst = [this](const RecurrenceRule& rule) { return rule.last && *rule.last < first; };
    std::set<WallTime> times(extraTimes.lower_bound(from), extraTimes.upper_bound(to));
    // The first time counts even if no rule matches it, unless all rules end before it. A series
    // without rules needs its own check, as all_of is true for an empty list.
    if (first >= from && first <= to && (rules.empty() || !std::all_of(rules.begin(), rules.end(), endsBeforeFirst))) times.insert(first);
    for (const RecurrenceRule& rule : rules)
        for (const WallTime time : Recurrence(rule, *this).timesBetween(from, to, effort)) times.insert(time);
    std::erase_if(times, [this](WallTime time) { return exceptions.contains(time); });
    // These remove only what they match themselves; the first time isn't added for them as it is
    // above.
    for (const RecurrenceRule& rule : exceptionRules)
        for (const WallTime time : Recurrence(rule, *this).timesBetween(from, to, effort)) times.erase(time);
    return times;
}

bool canReckonWith(const icalrecurrencetype& rule) {
    // An empty part yields one value, so the product is the number of times in a day: three hours
    // and two minutes make 6.
    const size_t timesADay = RulePart(rule.by_hour).numbersOr(0).size() * RulePart(rule.by_minute).numbersOr(0).size() *
                             RulePart(rule.by_second).numbersOr(0).size();
    return rule.freq >= ICAL_DAILY_RECURRENCE && rule.freq <= ICAL_YEARLY_RECURRENCE && rule.interval > 0 && timesADay <= mostTimesADay &&
           (!rule.rscale || std::string_view(rule.rscale) == "GREGORIAN");
}

}  // namespace dulm
