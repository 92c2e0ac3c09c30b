#include "platform/calendar/event_store.h"

#include <gmock/gmock.h>

#include "platform/base/text.h"
#include "platform/calendar/calendar_file.h"
#include "platform/dispatch/testing/patience.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_manager.h"
#include "platform/text/calendar.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

using testing::ElementsAreArray;

struct EventStoreTest : testing::Test {
    SimulatedWorld world;
    EventStoreTest() {
        currentRegion() = Region{.timeZone = "America/New_York"};
        Permissions::current().setStatus(Permissions::Calendar, Permissions::Authorized);
    }
    void keep(const std::string& text) {
        ASSERT_TRUE(NSFileManager::defaultManager().makeFolder(EKEventStore::folder()));
        ASSERT_TRUE(NSFileManager::defaultManager().write(Data(text), EKEventStore::folder() + "/Home.ics"));
    }
    void keepEvent(const std::string& lines) { keep("BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:a\n" + lines + "\nEND:VEVENT\nEND:VCALENDAR\n"); }
    static Date march(int day) { return NSCalendar::currentCalendar().dateFromComponents({.year = 2021, .month = 3, .day = day}); }
    /// Clocks change on the 14th.
    static std::vector<EKEvent> events() { return *make<EKEventStore>()->eventsMatching(march(13), march(16)); }
    static std::vector<std::string> times() {
        std::vector<std::string> all;
        for (const EKEvent& event : events()) {
            const auto from = NSCalendar::currentCalendar().components(event.startDate),
                       to = NSCalendar::currentCalendar().components(event.endDate);
            all.push_back(format("%d.%02d-%d.%02d", from.day, from.hour, to.day, to.hour));
        }
        return all;
    }
};

TEST_F(EventStoreTest, GivesEachTimeInThePeriodOnThePhonesClock) {
    const struct {
        std::string lines;
        std::vector<std::string> times;
    } cases[] = {
        {"DTSTART:20210313T150000Z\nDTEND:20210313T160000Z", {"13.10-13.11"}},
        {"DTSTART:20210313T030000Z\nDTEND:20210313T050000Z", {}},  // ends as the period begins
        {"DTSTART:20210313T030000Z\nDURATION:PT3H", {"12.22-13.01"}},
        {"DTSTART:20210313T090000", {"13.09-13.09"}},
        {"DTSTART;VALUE=DATE:20210314", {"14.00-15.00"}},
        {"DTSTART;VALUE=DATE:20210316\nDTEND;VALUE=DATE:20210317", {}},
        {"DTSTART;VALUE=DATE:20210310\nDTEND;VALUE=DATE:20210314", {"10.00-14.00"}},
        {"DTSTART;VALUE=DATE:19900315\nRRULE:FREQ=YEARLY", {"15.00-16.00"}},
        {"DTSTART:20200101T090000\nDURATION:PT1H\nRRULE:FREQ=DAILY\nEXDATE:20210314T090000", {"13.09-13.10", "15.09-15.10"}},
        {"DTSTART;TZID=Europe/Zurich:20200101T150000\nDURATION:PT1H\nRRULE:FREQ=DAILY;INTERVAL=1",
         {"13.09-13.10", "14.10-14.11", "15.10-15.11"}},
        {"DTSTART:20210313T090000\nRRULE:FREQ=DAILY;COUNT=2\nEND:VEVENT\nBEGIN:VEVENT\nUID:a\nRECURRENCE-ID:20210314T090000\nDTSTART:"
         "20210314T170000",
         {"13.09-13.09", "14.17-14.17"}},
        {"DTSTART:20210313T090000\nSTATUS:CANCELLED", {}},
        {"DTSTART:nonsense\nRRULE:FREQ=NEVER", {}},
        {"DTSTART:20210313T090000\nRRULE:FREQ=DAILY;UNTIL=20210314", {"13.09-13.09", "14.09-14.09"}},
        {"DTSTART;TZID=America/Los_Angeles:20210313T200000\nRRULE:FREQ=DAILY;UNTIL=20210314", {"13.23-13.23", "14.23-14.23"}},
        {"DTSTART;TZID=Europe/Zurich:20200101T150000\nRDATE;TZID=Europe/Zurich:20210313T150000", {"13.09-13.09"}},
        {"DTSTART:20201031T220000\nDTEND:20201101T060000\nRRULE:FREQ=DAILY", {"12.22-13.06", "13.22-14.06", "14.22-15.06", "15.22-16.06"}},
        {"DTSTART:20210314T023000\nDURATION:PT10M", {"14.03-14.03"}},
        {"DTSTART:20210313T220000\nDURATION:PT10H\nRRULE:FREQ=DAILY;COUNT=2", {"13.22-14.09", "14.22-15.08"}},
        {"DTSTART:20210313T220000\nDURATION:P1DT1H", {"13.22-14.23"}},
        {"DTSTART;TZID=Europe/Zurich:20210313T150000\nRRULE:FREQ=DAILY;COUNT=2\nEND:VEVENT\n"
         "BEGIN:VEVENT\nUID:a\nRECURRENCE-ID;TZID=Europe/Zurich:20210314T150000\nSTATUS:CANCELLED",
         {"13.09-13.09"}},
        {"DTSTART:19900101T090000\nRRULE:FREQ=SECONDLY;COUNT=2000000000", {}},  // would be counted for an hour
        {"DTSTART:20210313T090000\nRRULE:FREQ=MINUTELY;BYMONTH=2;BYMONTHDAY=30", {"13.09-13.09"}},
    };
    for (const auto& one : cases) {
        keepEvent(one.lines);
        EXPECT_THAT(times(), ElementsAreArray(one.times)) << one.lines;
    }
}

std::string describedZone(const std::string& name, const std::string& winter, const std::string& summer) {
    return "\nEND:VEVENT\nBEGIN:VTIMEZONE\nTZID:" + name + "\nBEGIN:STANDARD\nTZOFFSETFROM:-0400\nTZOFFSETTO:-0500\n" + winter +
           "\nEND:STANDARD\nBEGIN:DAYLIGHT\nTZOFFSETFROM:-0500\nTZOFFSETTO:-0400\n" + summer +
           "\nEND:DAYLIGHT\nEND:VTIMEZONE\nBEGIN:VEVENT\nDTSTART:19900101";
}

TEST_F(EventStoreTest, UnderstandsWhatOtherProgramsMean) {
    const std::string alsoMoved = "\nEND:VEVENT\nBEGIN:VEVENT\nUID:a\nDTSTART:20210314T170000\nRECURRENCE-ID";
    const struct {
        std::string lines;
        std::vector<std::string> times;
    } cases[] = {
        // Exceptions and last times in another form than the first time's
        {"DTSTART;VALUE=DATE:20210313\nRRULE:FREQ=DAILY\nEXDATE;TZID=Europe/Zurich:20210314T000000", {"13.00-14.00", "15.00-16.00"}},
        {"DTSTART;VALUE=DATE:20210313\nRRULE:FREQ=DAILY;UNTIL=20210313T230000Z", {"13.00-14.00", "14.00-15.00"}},
        {"DTSTART;VALUE=DATE:20210313\nRRULE:FREQ=DAILY;UNTIL=20210314T000000Z", {"13.00-14.00", "14.00-15.00"}},
        {"DTSTART;TZID=America/New_York:20210313T200000\nRRULE:FREQ=DAILY\nEXDATE;VALUE=DATE:20210314", {"13.20-13.20", "15.20-15.20"}},
        {"DTSTART;TZID=America/New_York:20210313T200000\nRRULE:FREQ=DAILY\nEXDATE:20210315T000000Z", {"13.20-13.20", "15.20-15.20"}},
        {"DTSTART;TZID=America/New_York:20210313T200000\nRRULE:FREQ=DAILY;UNTIL=20210314T010000Z", {"13.20-13.20"}},
        {"DTSTART:20210313T200000\nRRULE:FREQ=DAILY;COUNT=2" + alsoMoved + ";VALUE=DATE:20210314", {"13.20-13.20", "14.17-14.17"}},
        // Moved times that carry the series' rule, and a series that claims to be a moved time
        {"DTSTART:20210313T200000\nRRULE:FREQ=DAILY;COUNT=2" + alsoMoved + ":20210314T200000\nRRULE:FREQ=DAILY",
         {"13.20-13.20", "14.17-14.17"}},
        {"RECURRENCE-ID:19700101T000000Z\nDTSTART:20210301T090000\nRRULE:FREQ=WEEKLY", {"15.09-15.09"}},
        // A first time that doesn't fit the rule
        {"DTSTART:20210313T090000\nRRULE:FREQ=WEEKLY;BYDAY=MO", {"13.09-13.09", "15.09-15.09"}},
        {"DTSTART:20210313T090000\nRRULE:FREQ=WEEKLY;BYDAY=MO\nEXDATE:20210313T090000", {"15.09-15.09"}},
        {"DTSTART:20210313T090000\nRRULE:FREQ=WEEKLY;BYDAY=MO;UNTIL=20210312T090000", {}},
        // Periods as extra times, one of them the first
        {"DTSTART;TZID=Europe/Zurich:20210313T150000\nDURATION:PT1H\nRDATE;VALUE=PERIOD;TZID=Europe/Zurich:20210313T150000/PT1H,"
         "20210315T150000/20210315T160000",
         {"13.09-13.10", "15.10-15.11"}},
        // Names of time zones, and what files say of them
        {"DTSTART;TZID=W. Europe Standard Time:20210313T150000", {"13.09-13.09"}},
        {"DTSTART;TZID=:20210313T090000", {"13.09-13.09"}},
        {"DTSTART;TZID=Pacific:20210313T090000", {"13.09-13.09"}},
        {"DTSTART;TZID=/mozilla.org/20050126_1/Europe/Zurich:20210313T150000", {"13.09-13.09"}},
        {"DTSTART;TZID=America/New_York:20210315T090000" +
             describedZone("America/New_York", "DTSTART:20201101T020000", "DTSTART:20200308T020000"),
         {"15.09-15.09"}},
        {"DTSTART;TZID=EST:20210313T090000\nRRULE:FREQ=DAILY" +
             describedZone("EST", "DTSTART:19701101T020000\nRRULE:FREQ=YEARLY;BYMONTH=11;BYDAY=1SU",
                           "DTSTART:20070311T020000\nRRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=2SU"),
         {"13.09-13.09", "14.09-14.09", "15.09-15.09"}},
        {"DTSTART:20210314T080000\nRRULE:FREQ=DAILY;COUNT=3;BYHOUR=8,20", {"14.08-14.08", "14.20-14.20", "15.08-15.08"}},
    };
    for (const auto& one : cases) {
        keepEvent(one.lines);
        EXPECT_THAT(times(), ElementsAreArray(one.times)) << one.lines;
    }
}

TEST_F(EventStoreTest, NoFileKeepsThePhoneBusy) {
    const std::string time = "DTSTART;TZID=EST:20210313T090000", winter = "DTSTART:20201101T020000";
    std::string manyTimes = time, manyEvents = time;
    for (int i = 0; i < 100'000; ++i) manyTimes += format("\nRDATE:%04d0101T%02d%02d00", 1900 + i / 1440, i / 60 % 24, i % 60);
    for (int i = 0; i < 1'000; ++i)
        manyEvents += "\nRRULE:FREQ=YEARLY;COUNT=9;BYMONTH=2;BYMONTHDAY=30\nEND:VEVENT\nBEGIN:VEVENT\nDTSTART:19000101";
    for (const std::string& lines : {time + describedZone("EST", winter + "\nRRULE:FREQ=SECONDLY", "DTSTART:20200308T020000"),
                                     time + describedZone("EST", winter, "DTSTART:20200308T020000\nRDATE;TZID=EST:20200309T020000"),
                                     time + "\nRRULE:RSCALE=CHINESE;FREQ=YEARLY;BYMONTH=1;BYDAY=6MO",
                                     time + "\nRRULE:FREQ=DAILY;BYMINUTE=0,1,2,3,4;BYSECOND=0,1,2,3,4",
                                     time + "\nRRULE:FREQ=YEARLY;INTERVAL=32767;BYMONTHDAY=31;BYMONTH=2", manyTimes, manyEvents}) {
        keepEvent(lines);
        EXPECT_EQ(events().size(), 1u) << lines.substr(0, 300);
    }
    std::string chainOfZones = "DTSTART;TZID=Z0:20210313T090000";
    for (int i = 0; i < 40'000; ++i)
        chainOfZones += describedZone(format("Z%d", i), format("DTSTART;TZID=;TZID=Z%d:20201101T020000", i + 1), "DTSTART:20200308T020000");
    keepEvent(chainOfZones);
    EXPECT_EQ(events().size(), 1u);
    keep("BEGIN:VCALENDAR\n" + replaceAll(std::string(500'000, 'x'), "x", "BEGIN:VEVENT\n") +
         replaceAll(std::string(500'000, 'x'), "x", "END:VEVENT\n"));
    EXPECT_TRUE(events().empty());
}

TEST_F(EventStoreTest, TellsWhatAnEventIsAboutOnlyWithPermission) {
    keepEvent("DTSTART:20210313T090000\nSUMMARY:Tea\\, cake\nLOCATION:Café\nATTENDEE;CN=Mira:mailto:m@x.test\nATTENDEE:mailto:o@x.test");
    const EKEvent event = events().at(0);
    EXPECT_EQ(event.title, "Tea, cake");
    EXPECT_EQ(event.location, "Café");
    EXPECT_EQ(event.notes, std::nullopt);
    EXPECT_EQ(event.calendarTitle, "Home");
    EXPECT_THAT(event.attendees, testing::ElementsAre("Mira", "o@x.test"));

    Permissions::current().setStatus(Permissions::Calendar, Permissions::Denied);
    EXPECT_TRUE(events().empty());
}

TEST_F(EventStoreTest, ReadsFilesAsOtherProgramsWriteThem) {
    const auto calendar = [](const std::string& before, const std::string& lines) {
        return "BEGIN:VCALENDAR\r\n" + before + "BEGIN:VEVENT\r\n" + lines + "\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n";
    };
    const std::string zone =
        "BEGIN:VTIMEZONE\r\nTZID:Far West\r\nBEGIN:STANDARD\r\nDTSTART:16010101T020000\r\nTZOFFSETFROM:-0800\r\nTZOFFSETTO:-0800\r\n"
        "END:STANDARD\r\nEND:VTIMEZONE\r\n";
    const std::string file = "\xef\xbb\xbf" + calendar("", "DTSTART:20210313T090000\r\nSUMMARY:Caf\xe9") +
                             calendar(zone, "DTSTART;TZID=\"Far West\":20210313T090000");
    for (const char* lineEnd : {"\r\r\n", " \n", "\r\n"}) {
        keep(replaceAll(file, "\r\n", lineEnd));
        EXPECT_THAT(times(), testing::ElementsAre("13.09-13.09", "13.12-13.12")) << testing::PrintToString(lineEnd);
    }
    auto& files = NSFileManager::defaultManager();
    ASSERT_TRUE(files.move(EKEventStore::folder() + "/Home.ics", EKEventStore::folder() + "/HOME.ICS"));
    ASSERT_TRUE(files.makeFolder(EKEventStore::folder() + "/.#an editor's lock.ics"));
    ASSERT_THAT(times(), testing::ElementsAre("13.09-13.09", "13.12-13.12"));
    EXPECT_EQ(events()[0].title, "Café");
}

TEST_F(EventStoreTest, AFileCostsLittleMoreThanItsLength) {
    const std::string notes(10 << 20, 'n');
    std::string zones;
    for (int i = 0; i < 40'000; ++i)
        zones += format("\nEND:VEVENT\nBEGIN:VEVENT\nDTSTART;TZID=%@%d:20200101T090000", std::string(150, '/'), i);
    const std::string describedZones =
        "\nEND:VEVENT" + replaceAll(std::string(300'000, 'x'), "x", "\nBEGIN:VTIMEZONE\nTZID:a\nEND:VTIMEZONE") + "\nBEGIN:VEVENT";
    for (const std::string& lines :
         {"\nDESCRIPTION:" + notes, replaceAll(std::string(3'000'000, 'x'), "x", "\nX:1"), zones, describedZones}) {
        keepEvent("DTSTART:20210313T090000" + lines);
        const std::clock_t before = std::clock();
        const auto found = events();
        EXPECT_LT(double(std::clock() - before) / CLOCKS_PER_SEC, 4 * patienceWithCheckers) << lines.substr(0, 300);
        ASSERT_EQ(found.size(), 1u);
        EXPECT_TRUE(!found[0].notes || found[0].notes == notes);
    }
}

TEST_F(EventStoreTest, FindsWhatReachesIntoThePeriodFromAnyDistance) {
    std::string calendar = "BEGIN:VCALENDAR\n";
    for (const char* times : {"DTSTART:19990101T090000\nDTEND:19990101T100000", "DTSTART:20210101T090000\nDTEND:20210313T100000",
                              "DTSTART:20210101T090000\nDURATION:P80D", "DTSTART:20200313T110000\nRRULE:FREQ=YEARLY",
                              "DTSTART:20990101T090000\nRDATE:20210314T120000", "DTSTART: 20210314T130000", "DTSTART:2021-03-14T14:00:00",
                              "DTSTART:20210315T230000\nDTEND:20210401T100000", "DTSTART:20210401T090000\nDTEND:20210401T100000"})
        calendar += format("BEGIN:VEVENT\n%@\nEND:VEVENT\n", times);
    keep(calendar + "END:VCALENDAR\n");
    EXPECT_THAT(times(),
                ElementsAreArray({"1.09-13.10", "1.09-22.09", "13.11-13.11", "14.12-14.12", "14.13-14.13", "14.14-14.14", "15.23-1.10"}));
}

TEST_F(EventStoreTest, AFileThatIsNoCalendarHasNoEvents) {
    keep("\xff\xfe BEGIN:VEVENT");
    EXPECT_TRUE(events().empty());
}

TEST(CalendarFile, SaysWhyItsEventsDontShow) {
    const auto faultOfFile = [](const std::string& text) {
        ForeignLines lines(text);
        return CalendarFile(lines, "", Date::since1970(0), Date::since1970(86400)).fault;
    };
    const auto faultOf = [&](const std::string& times) {
        std::string events;
        for (const std::string& time : split(times, " ")) events += "BEGIN:VEVENT\n" + time + "\nEND:VEVENT\n";
        return faultOfFile("BEGIN:VCALENDAR\n" + events + "END:VCALENDAR\n");
    };
    EXPECT_EQ(faultOf("DTSTART:20210313T090000 DTSTART;VALUE=DATE:20210313"), "");
    EXPECT_EQ(faultOf("DTSTART:20210313T090000 DTSTART:noon SUMMARY:Tea"), "2 of its events have no time that can be read");
    EXPECT_EQ(faultOf("DTSTART;TZID=Mars/Base:20210313T090000\nRRULE:FREQ=DAILY;BYEASTER=1 DTSTART;TZID=Mars/Base:20210313"),
              "1 of its rules can't be read: what repeats by them shows once; "
              "1 of its time zones are unknown: times there count as the phone's own");
    const std::string costly = "DTSTART:16000101\nRRULE:FREQ=DAILY;COUNT=9;BYMONTH=2;BYMONTHDAY=30 ";
    EXPECT_EQ(faultOf(replaceAll(std::string(200, 'x'), "x", costly) + "DTSTART:20210313"),
              "it repeats too much: some of its events show once");
    for (const char* text : {"", "no", "BEGIN:VEVENT\nEND:VEVENT\n"}) EXPECT_EQ(faultOfFile(text), "holds no calendar") << text;
}

}  // namespace
}  // namespace dulm
