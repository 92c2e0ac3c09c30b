#include "foundation/categories/date_text.h"

#include <gtest/gtest.h>

#include "platform/base/text.h"
#include "platform/dispatch/testing/world.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

constexpr int64_t noon = 1433332800;  // 3 June 2015, UTC
constexpr int64_t minute = 60, hour = 60 * minute, day = 24 * hour;

struct Phone : SimulatedWorld {
    Phone() { engine.setWallClock(Date::since1970(double(noon))); }
};

/// Some systems put a narrow blank before "PM".
std::string withPlainBlanks(std::string text) { return replaceAll(std::move(text), "\u202f", " "); }

TEST(DateText, CountsDaysAndNights) {
    const NSCalendar calendar = NSCalendar::gregorian(NSTimeZone::utc());
    const Date midnight = Date::since1970(double(noon + day / 2));
    EXPECT_EQ(numberOfDaysFromDate(calendar, midnight - 60, midnight + 60), 1);
    EXPECT_EQ(numberOfDaysFromDate(calendar, midnight + 60, midnight - 60), -1);
    EXPECT_EQ(numberOfDaysFromDate(calendar, midnight, midnight), 0);
    EXPECT_EQ(dateByRemovingTimeComponents(calendar, midnight + 5), midnight);
    for (auto& [at, night] :
         {std::pair(5 * hour + 59 * minute, true), {6 * hour, false}, {18 * hour + 59 * minute, false}, {19 * hour, true}})
        EXPECT_EQ(isNight(calendar, midnight + double(at)), night) << at;
}

TEST(DateText, KeepsFormattersUntilTheUserChangesTheLanguage) {
    Phone phone;
    const auto formatter = jeu_dateFormatterWithTemplate("yMMMMd");
    EXPECT_EQ(formatter->stringFromDate(Date::now()), "June 3, 2015");
    EXPECT_EQ(jeu_dateFormatterWithTemplate("yMMMMd"), formatter);
    EXPECT_EQ(jeu_dateFormatterWithTemplate(""), nullptr);
    currentRegion() = Region{.locale = "de_CH", .languages = {"de"}};
    EXPECT_EQ(stringWithFormatTemplate(Date::now(), "yMMMMd"), "3. Juni 2015");
    EXPECT_EQ(stringWithFormatTemplate(Date::now(), "HHmm", NSTimeZone::timeZoneWithName("Europe/Zurich")), "14:00");
    EXPECT_EQ(stringWithTimeStyle(Date::now(), NSDateFormatter::ShortStyle), "12:00");
}

TEST(DateText, SaysDurations) {
    Phone phone;
    struct Case {
        unsigned minutes;
        const char *full, *abbreviated, *clock;
    };
    const Case cases[] = {
        {125, "2 hours 5 minutes", "2 hr 5 min", "2:05"},
        {121, "2 hours 1 minute", "2 hr 1 min", "2:01"},
        {120, "2 hours", "2 hr", "2:00"},
        {65, "1 hour 5 minutes", "1 hr 5 min", "1:05"},
        {61, "1 hour 1 minute", "1 hr 1 min", "1:01"},
        {60, "1 hour", "1 hr", "1:00"},
        {5, "5 minutes", "5 min", "5 min"},
        {1, "1 minute", "1 min", "1 min"},
        {0, "0 minutes", "0 min", "0 min"},
    };
    for (auto& one : cases) {
        EXPECT_EQ(hoursMinutesWithMinutes(one.minutes, HoursMinutesFormat::Full), one.full);
        EXPECT_EQ(hoursMinutesWithMinutes(one.minutes, HoursMinutesFormat::Abbreviated), one.abbreviated);
        EXPECT_EQ(hoursMinutesWithMinutes(one.minutes, HoursMinutesFormat::Short), one.clock);
    }
    EXPECT_EQ(localizedTimeStringWithKeyPrefix("P", 0, 0), "P_NOW");
    EXPECT_EQ(localizedTimeStringWithKeyPrefix("P", 2, 1), "P_HOURS_PLURAL_MINUTES_SINGULAR");
    EXPECT_EQ(localizedTimeStringWithKeyPrefix("RELATIVE", 3, 0), "3 hours ago");
}

TEST(DateText, SaysHowLongAgo) {
    Phone phone;
    const std::pair<int64_t, const char*> cases[] = {
        {30, "just now"},          {minute, "1 minute ago"},  {2 * hour + 5, "2 hours ago"}, {day, "1 day ago"},
        {15 * day, "2 weeks ago"}, {30 * day, "1 month ago"}, {396 * day, "1 year ago"},
    };
    for (auto& [ago, words] : cases) EXPECT_EQ(eventInPast({}, noon - ago, 1000), words);
    EXPECT_EQ(eventInPast({}, noon + 1, 1000), std::nullopt);
    EXPECT_EQ(eventInPast({}, noon - 3 * day, 2), "May 31, 2015");
    EXPECT_EQ(eventInPast("P", noon - 3 * day, 2), "P_ON_DATE");
}

TEST(DateText, SaysWhenAnEventComes) {
    Phone phone;
    struct Case {
        int64_t in;
        bool byDay, relative;
        const char* words;
    };
    const Case cases[] = {
        {hour + 58 * minute, false, true, "Lunch is in 2 hours"},
        {2 * hour + 30 * minute, false, true, "Lunch is in 2 hours 30 minutes"},
        {62 * minute, false, true, "Lunch is in 1 hour"},
        {65 * minute, false, true, "Lunch is in 1 hour 5 minutes"},
        {3 * minute, false, true, "Lunch is in 3 minutes"},
        {-10 * minute, false, true, "Lunch is in 0 minutes"},
        {-130 * minute, false, true, "Lunch is in 0 minutes"},
        {hour, false, false, "Lunch today at 1:00 PM"},
        {hour, true, true, "Lunch is today"},
        {day, false, true, "Lunch is tomorrow at 12:00 PM"},
        {day, true, true, "Lunch is tomorrow"},
        {2 * day, false, true, "Lunch is on 6/5/15"},
    };
    for (auto& one : cases) EXPECT_EQ(withPlainBlanks(eventInFuture("Lunch", noon + one.in, one.byDay, one.relative)), one.words);
    EXPECT_EQ(withPlainBlanks(timeDateStringWithSecondsSinceEpoch(noon)), "12:00 PM today");
    EXPECT_EQ(withPlainBlanks(timeDateStringWithSecondsSinceEpoch(noon + day)), "12:00 PM tomorrow");
    EXPECT_EQ(withPlainBlanks(timeDateStringWithSecondsSinceEpoch(noon + 2 * day)), "6/5/15, 12:00 PM");
}

}  // namespace
}  // namespace dulm
