/*
 * Checks locales, calendars, time zones and date formatters against known dates, many of them on
 * days when clocks change. The fixture starts a simulated world for each test, and use() changes
 * its region, which what follows the user must notice and what was fixed before must not. Expected
 * lengths and hours are written out, so they also depend on the time zone data in use. The last
 * test needs real threads and makes its own world.
 */
#include "platform/text/calendar.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/text/date_formatter.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

struct RegionTest : testing::Test {
    SimulatedWorld world;
    static void use(std::string locale, std::string timeZone = "UTC") {
        currentRegion() = Region{.locale = std::move(locale), .timeZone = std::move(timeZone)};
    }
};
using Locale = RegionTest;
using Calendar = RegionTest;
using DateFormatter = RegionTest;

// Reads the parts as a wall time in the calendar's own zone, at midnight unless told otherwise.
Date at(const NSCalendar& calendar, int year, int month, int day, int hour = 0, int minute = 0) {
    return calendar.dateFromComponents({.year = year, .month = month, .day = day, .hour = hour, .minute = minute});
}

TEST_F(Locale, PartsOfAnIdentifier) {
    const NSLocale locale("zh-Hans_CN");
    EXPECT_EQ(locale.languageCode() + " " + locale.scriptCode() + " " + locale.countryCode(), "zh Hans CN");
    // What follows the @ is a keyword and not part of the country.
    EXPECT_EQ(NSLocale("en_GB@currency=CHF").countryCode(), "GB");
    EXPECT_EQ(NSLocale("fr").countryCode(), "");
    EXPECT_EQ(NSLocale("en_CH").withLanguageCode("de"), NSLocale("de_CH"));
    EXPECT_EQ(NSLocale::characterDirectionForLanguage("he"), NSLocale::RightToLeft);
    EXPECT_EQ(NSLocale::characterDirectionForLanguage("de-AT"), NSLocale::LeftToRight);
}

TEST_F(Locale, FollowsTheUserOnlyWhenAskedTo) {
    const NSLocale now = NSLocale::currentLocale(), always = NSLocale::autoupdatingCurrentLocale();
    use("de_CH");
    EXPECT_EQ(now.localeIdentifier(), "en_US");
    EXPECT_EQ(always.localeIdentifier(), "de_CH");
    // Rounded to one decimal, with the Swiss sign between thousands: it follows the region without
    // being given a locale.
    EXPECT_EQ(decimalText(1234.56, 1, 1), "1’234.6");
}

TEST_F(Locale, BestLocalization) {
    const std::vector<std::string> available = {"en", "zh-CN", "zh-TW", "pt-BR", "pt-PT", "no", "iw", "es", "es-419", "fr", "en-GB"};
    auto best = [&](std::vector<std::string> preferences) { return preferredLocalizations(available, preferences); };
    using List = std::vector<std::string>;
    // Hong Kong writes traditional characters, as Taiwan does, so the script decides and not the
    // language alone.
    EXPECT_EQ(best({"zh-Hant-HK"}), List{"zh-TW"});
    // "iw" is the older code for Hebrew, "he". The list stands in parentheses because a macro
    // would split it at the comma.
    EXPECT_EQ(best({"nb-NO", "he"}), (List{"no", "iw"}));
    EXPECT_EQ(best({"es-MX"}), List{"es-419"});
    // Both of the first two lead to "es", which is listed once; Australian English is nearer to
    // British than to plain "en".
    EXPECT_EQ(best({"es-ES", "es", "en-AU"}), (List{"es", "en-GB"}));
    EXPECT_EQ(best({"br", "xx"}), List{});
}

TEST_F(Calendar, DaysInATimeZone) {
    NSCalendar zurich = NSCalendar::gregorian(*NSTimeZone::timeZoneWithName("Europe/Zurich"));
    const Date late = at(zurich, 2015, 3, 28, 23, 59);
    EXPECT_EQ(late.since1970(), 1427583540);
    EXPECT_EQ(zurich.components(late),
              (NSDateComponents{.year = 2015, .month = 3, .day = 28, .hour = 23, .minute = 59, .weekOfMonth = 4, .weekday = 7}));
    EXPECT_EQ(zurich.startOfDay(late), at(zurich, 2015, 3, 28));
    // Two minutes after 23:59 it is 0:01 on the next day, the one that is an hour short.
    EXPECT_EQ(zurich.rangeOfUnit(NSCalendarUnitDay, late + 120).length, 23 * 3600);  // summer time begins
    // The day of 23 hours and the one of 25 cancel out over the year.
    EXPECT_EQ(zurich.rangeOfUnit(NSCalendarUnitYear, late).length, 365 * 86400);
    EXPECT_EQ(zurich.rangeOfUnit(NSCalendarUnitMinute, late + 59.5).start, late);
    // Two minutes apart, but on either side of midnight, so the numbers of the days differ by one.
    EXPECT_EQ(
        zurich.ordinality(NSCalendarUnitDay, NSCalendarUnitEra, late + 120) - zurich.ordinality(NSCalendarUnitDay, NSCalendarUnitEra, late),
        1);
    EXPECT_EQ(zurich.ordinality(NSCalendarUnitDay, NSCalendarUnitYear, late), 87);
    zurich.setTimeZone(NSTimeZone::utc());
    EXPECT_EQ(zurich.components(late).hour, 22);
}

// In São Paulo clocks jump from 0:00 to 1:00, so that day begins at 1:00. In Havana they go back
// from 1:00 to 0:00, so midnight comes twice and the day begins at the first. An hour after that
// start it is midnight again, and startOfDay must still return the first one.
TEST_F(Calendar, DaysThatDontBeginAtMidnightOnce) {
    const NSCalendar saoPaulo = NSCalendar::gregorian(*NSTimeZone::timeZoneWithName("America/Sao_Paulo"));
    const auto shortDay = saoPaulo.rangeOfUnit(NSCalendarUnitDay, at(saoPaulo, 2015, 10, 18, 12));
    EXPECT_EQ(saoPaulo.components(shortDay.start).hour, 1);
    EXPECT_EQ(shortDay.length, 23 * 3600);
    const NSCalendar havana = NSCalendar::gregorian(*NSTimeZone::timeZoneWithName("America/Havana"));
    const auto longDay = havana.rangeOfUnit(NSCalendarUnitDay, at(havana, 2015, 11, 1, 12));
    EXPECT_EQ(longDay.length, 25 * 3600);
    EXPECT_EQ(havana.startOfDay(longDay.start), longDay.start);
    EXPECT_EQ(havana.startOfDay(longDay.start + 3600).since1970(), longDay.start.since1970());
}

TEST_F(Calendar, AMomentLiesInItsOwnMinuteAlsoWhenTheHourIsRepeated) {
    for (const char* name : {"Europe/Zurich", "Australia/Lord_Howe", "Europe/Dublin"}) {  // the second repeats half an hour
        const NSCalendar calendar = NSCalendar::gregorian(*NSTimeZone::timeZoneWithName(name));
        // Steps of 756 seconds fall on changing minutes of the hour, through the whole year and
        // both clock changes; the half second keeps each moment off the edge of its units.
        for (double hours = 0; hours < 366 * 24; hours += 0.21) {
            const Date moment = at(calendar, 2015, 1, 1) + hours * 3600 + 0.5;
            for (const auto& [unit, length] :
                 {std::pair(NSCalendarUnitHour, 3600), {NSCalendarUnitMinute, 60}, {NSCalendarUnitSecond, 1}}) {
                const NSCalendar::Span span = calendar.rangeOfUnit(unit, moment);
                // Lengths are exact even in a repeated hour. ASSERT stops at the first failure,
                // which would otherwise be repeated for thousands of moments.
                ASSERT_TRUE(span.contains(moment) && span.length == length) << name << " " << hours;
            }
        }
    }
}

TEST_F(Calendar, DifferencesInChosenUnits) {
    const NSCalendar calendar = NSCalendar::gregorian(NSTimeZone::utc());
    const Date from = at(calendar, 2014, 1, 31, 12), to = at(calendar, 2015, 3, 10, 10, 30);
    const unsigned all = NSCalendarUnitYear | NSCalendarUnitMonth | NSCalendarUnitWeekOfMonth | NSCalendarUnitDay | NSCalendarUnitHour |
                         NSCalendarUnitMinute;
    // A year leads to 31 January 2015, a month to 28 February, as there is no 31st, a week to 7
    // March and two days to 9 March at 12:00. From there 22 hours and 30 minutes are left. The
    // members stand in the order of the struct, so the week comes last.
    EXPECT_EQ(calendar.difference(all, from, to), (NSDateComponents{0, 1, 1, 2, 22, 30, 0, 1}));
    EXPECT_EQ(calendar.difference(NSCalendarUnitDay, from, to).day, 402);
    // Backwards the count is cut towards zero as well: the part of a day that is left over doesn't
    // make it -403.
    EXPECT_EQ(calendar.difference(NSCalendarUnitDay, to, from).day, -402);
    // One second short of a day; the hours take what the day can't.
    EXPECT_EQ(calendar.difference(NSCalendarUnitDay | NSCalendarUnitHour, from, from + 86399).day, 0);
    // From 1e10 on, seconds don't fit an int, from 1e12 on minutes don't either, and at 1e18 not
    // even years do. The sign must still be right in the largest unit asked for, whichever of the
    // three that is.
    for (const double wild : {1e10, 1e12, 1e15, 1e18, 1e300})
        for (const unsigned units : {unsigned(NSCalendarUnitSecond), unsigned(NSCalendarUnitMinute), all}) {
            const auto later = calendar.difference(units, from, from + wild), earlier = calendar.difference(units, from, from - wild);
            EXPECT_TRUE(later.year > 0 || later.minute > 0 || later.second > 0) << wild;
            EXPECT_TRUE(earlier.year < 0 || earlier.minute < 0 || earlier.second < 0) << wild;
            // Nothing is expected of the result: it is enough that a start beyond ICU's range
            // doesn't throw.
            calendar.difference(units, from + wild, from);
        }
}

TEST_F(Calendar, CurrentOneFollowsTheUserOnlyWhenAskedTo) {
    const NSCalendar now = NSCalendar::currentCalendar(), always = NSCalendar::autoupdatingCurrentCalendar();
    use("th_TH", "Asia/Bangkok");
    EXPECT_EQ(now.components(Date()).hour, 0);
    EXPECT_EQ(always.components(Date()).hour, 7);
    // The Thai locale counts years in the Buddhist calendar, 543 ahead: 2001 becomes 2544.
    EXPECT_EQ(always.components(Date()).year, 2544);
    EXPECT_EQ(always.startOfDay(Date()), Date(-7 * 3600));
}

TEST_F(Calendar, TheMachinesTimeZone) {
    const char* usual = std::getenv("TZ");
    // Copied, since setenv may overwrite what getenv points to.
    const std::string before = usual ? usual : "";
    const std::pair<const char*, const char*> cases[] = {
        {"Asia/Kolkata", "Asia/Kolkata"}, {":America/St_Johns", "America/St_Johns"}, {"Mars/Base", "UTC"}, {"Pacific", "UTC"}};
    for (const auto& [setting, name] : cases) {
        setenv("TZ", setting, 1);
        EXPECT_EQ(Region::ofThisMachine(), Region{.timeZone = name});
    }
    // A variable that wasn't set is removed again, which isn't the same as leaving it empty.
    usual ? setenv("TZ", before.c_str(), 1) : unsetenv("TZ");
}

TEST_F(Calendar, TimeZones) {
    for (const char* unknown : {"Mars/Base", "", "Europe", "America/"}) EXPECT_FALSE(NSTimeZone::timeZoneWithName(unknown)) << unknown;
    // 5400 seconds are an hour and a half, written as hours and minutes: 0130.
    EXPECT_EQ(NSTimeZone::timeZoneForSecondsFromGMT(-5400).name(), "GMT-0130");
    EXPECT_EQ(NSTimeZone::timeZoneForSecondsFromGMT(-5400).secondsFromGMT(Date()), -5400);
    EXPECT_EQ(NSTimeZone::timeZoneWithName("Europe/Zurich")->secondsFromGMT(Date::since1970(1435708800)), 7200);
}

TEST_F(Calendar, FollowsTheLatestLawsOnClocks) {
    const struct {
        const char* zone;
        int hourBefore2020, hour;  // of a noon of June in UTC
    } cases[] = {{"America/Mexico_City", 7, 6}, {"Africa/Cairo", 14, 15}, {"Asia/Almaty", 18, 17}, {"America/New_York", 8, 8}};
    for (const auto& one : cases) {
        use("en_US", one.zone);
        const NSCalendar utc = NSCalendar::gregorian(NSTimeZone::utc());
        EXPECT_EQ(NSCalendar::currentCalendar().components(at(utc, 2019, 6, 15, 12)).hour, one.hourBefore2020) << one.zone;
        EXPECT_EQ(NSCalendar::currentCalendar().components(at(utc, 2026, 6, 15, 12)).hour, one.hour) << one.zone;
        // The way back, from the local hour to the moment, must use the same rules as the way
        // there.
        EXPECT_EQ(at(NSCalendar::currentCalendar(), 2026, 6, 15, one.hour), at(utc, 2026, 6, 15, 12)) << one.zone;
    }
    use("en_US", "Africa/Cairo");  // where clocks change at midnight
    const NSCalendar cairo = NSCalendar::currentCalendar();
    const auto shortDay = cairo.rangeOfUnit(NSCalendarUnitDay, at(cairo, 2026, 4, 24, 12));
    EXPECT_EQ(cairo.components(shortDay.start).hour, 1);
    EXPECT_EQ(shortDay.length, 23 * 3600);
    // At the end of this day clocks go from midnight back to 23:00, so it is the last hour that
    // comes twice.
    const auto longDay = cairo.rangeOfUnit(NSCalendarUnitDay, at(cairo, 2026, 10, 29, 12));
    EXPECT_EQ(longDay.length, 25 * 3600);
    // These are 22:30, the first 23:30 and the second 23:30. If the second were taken for the
    // first, its minute would lie an hour too early and not contain it.
    for (double moment = 22.5; moment < 25; ++moment)
        EXPECT_TRUE(cairo.rangeOfUnit(NSCalendarUnitMinute, longDay.start + moment * 3600).contains(longDay.start + moment * 3600))
            << moment;

    EXPECT_TRUE(NSTimeZone::timeZoneWithName("America/Ciudad_Juarez"));
    EXPECT_FALSE(NSTimeZone::timeZoneWithName("../zoneinfo/America/Ciudad_Juarez"));
}

TEST_F(DateFormatter, PatternsTemplatesAndStyles) {
    // A Date counts seconds from the start of 2001 in UTC, so this is 3:04:05.678 on its first
    // day.
    const Date date(3 * 3600 + 4 * 60 + 5.678);
    NSDateFormatter formatter;
    formatter.setDateFormat("yyyy-MM-dd HH:mm:ss.SSS");
    EXPECT_EQ(formatter.stringFromDate(date), "2001-01-01 03:04:05.678");
    // The formatter has no locale or zone of its own, so it follows at once: five hours earlier,
    // and still the year before.
    use("en_US", "America/New_York");
    EXPECT_EQ(formatter.stringFromDate(date), "2000-12-31 22:04:05.678");
    EXPECT_NEAR(*formatter.dateFromString("2000-12-31 22:04:05.678") - date, 0, 1e-6);
    // There is no month 13, and it isn't carried over into the next year.
    EXPECT_FALSE(formatter.dateFromString("2000-13-31 22:04:05.678"));

    use("en_US");
    // "j" asks for the hour as the locale prefers it, with 12 or 24 hours.
    EXPECT_EQ(NSDateFormatter::dateFormatFromTemplate("jm"), "h:mm a");
    EXPECT_EQ(NSDateFormatter::dateFormatFromTemplate("jm", NSLocale("de_DE")), "HH:mm");
    // Setting a style replaces the pattern from above; with no style for the time either, nothing
    // is left to write.
    formatter.setDateStyle(NSDateFormatter::NoStyle);
    EXPECT_EQ(formatter.stringFromDate(date), "");
    formatter.setTimeStyle(NSDateFormatter::ShortStyle);
    EXPECT_EQ(formatter.stringFromDate(date), "3:04 AM");
    formatter.setDateStyle(NSDateFormatter::MediumStyle);
    EXPECT_EQ(formatter.stringFromDate(date), "Jan 1, 2001, 3:04 AM");
    // The pattern of a style is worked out anew for the new locale, while the styles stay.
    formatter.setLocale(NSLocale("de_DE"));
    EXPECT_EQ(formatter.stringFromDate(date), "01.01.2001, 03:04");
}

TEST(DateFormatterThreads, OneFormatterForAllWhileTheUserTravels) {
    RealWorld world;
    auto formatter = make<NSDateFormatter>();
    formatter->setDateFormat("HH:mm");
    std::atomic<int> done = 0, wrong = 0;
    for (int i = 0; i < 200; ++i)
        world.phone.global->async([&, i] {
            // Jobs 0 and 100 switch to Zurich, 50 and 150 back to UTC, while the other jobs are
            // formatting.
            if (i % 50 == 0) currentRegion() = Region{.timeZone = i % 100 ? "UTC" : "Europe/Zurich"};
            const std::string text = formatter->stringFromDate(Date());
            // Midnight in UTC is 01:00 in Zurich in winter. Any other text would mean that a
            // change of region came through half done. Failures are counted before done, so wrong
            // is final once done reaches 200.
            if (text != "00:00" && text != "01:00") ++wrong;
            ++done;
        });
    EXPECT_TRUE(world.runUntil([&] { return done == 200; }));
    EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace dulm
