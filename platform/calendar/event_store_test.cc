#include "platform/calendar/event_store.h"

#include <gmock/gmock.h>

#include "platform/base/text.h"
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
    keep("\xef\xbb\xbf" + calendar("", "DTSTART:20210313T090000\r\nSUMMARY:Caf\xe9") +
         calendar(zone, "DTSTART;TZID=\"Far West\":20210313T090000"));
    auto& files = NSFileManager::defaultManager();
    ASSERT_TRUE(files.move(EKEventStore::folder() + "/Home.ics", EKEventStore::folder() + "/HOME.ICS"));
    ASSERT_TRUE(files.makeFolder(EKEventStore::folder() + "/.#an editor's lock.ics"));
    ASSERT_THAT(times(), testing::ElementsAre("13.09-13.09", "13.12-13.12"));
    EXPECT_EQ(events()[0].title, "Café");
}

TEST_F(EventStoreTest, ALongLineCostsNoMoreThanManyShortOnes) {
    const std::string notes(10 << 20, 'n');
    keepEvent("DTSTART:20210313T090000\nDESCRIPTION:" + notes);
    const std::clock_t before = std::clock();
    EXPECT_TRUE(events().at(0).notes == notes);
    EXPECT_LT(double(std::clock() - before) / CLOCKS_PER_SEC, 4);
}

TEST_F(EventStoreTest, AFileThatIsNoCalendarHasNoEvents) {
    keep("\xff\xfe BEGIN:VEVENT");
    EXPECT_TRUE(events().empty());
}

TEST(CalendarFile, SaysWhyItsEventsDontShow) {
    const auto faultOf = [](const std::string& times) {
        std::string events;
        for (const std::string& time : split(times, " ")) events += "BEGIN:VEVENT\n" + time + "\nEND:VEVENT\n";
        return faultOfCalendarFile(Data("BEGIN:VCALENDAR\n" + events + "END:VCALENDAR\n"));
    };
    EXPECT_EQ(faultOf("DTSTART:20210313T090000 DTSTART;VALUE=DATE:20210313"), "");
    EXPECT_EQ(faultOf("DTSTART:20210313T090000 DTSTART:noon SUMMARY:Tea"), "2 of its events have no time that can be read");
    for (const char* text : {"", "no", "BEGIN:VEVENT\nEND:VEVENT\n"})
        EXPECT_EQ(faultOfCalendarFile(Data(std::string(text))), "holds no calendar") << text;
}

}  // namespace
}  // namespace dulm
