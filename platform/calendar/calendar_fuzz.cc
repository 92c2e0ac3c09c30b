// Other people's calendars: whatever such a file says, reading it costs little, and its events lie in the period that was asked for.
#include "platform/base/text.h"
#include "platform/calendar/calendar_file.h"
#include "platform/dispatch/testing/world.h"

using namespace dulm;

/// Random bytes are hardly ever a calendar, so each is also read as a row of pieces that are.
static std::string calendarFrom(std::string_view bytes) {
    static constexpr const char* pieces[] = {"\nBEGIN:VEVENT\nUID:a",
                                             "\nBEGIN:VEVENT\nUID:b",
                                             "\nEND:VEVENT",
                                             "\nBEGIN:VTIMEZONE\nTZID:Z",
                                             "\nEND:VTIMEZONE",
                                             "\nBEGIN:STANDARD",
                                             "\nEND:STANDARD",
                                             "\nBEGIN:DAYLIGHT",
                                             "\nEND:DAYLIGHT",
                                             "\nTZOFFSETFROM:-0400",
                                             "\nTZOFFSETTO:+235959",
                                             "\nTZOFFSETTO:-0500",
                                             "\nDTSTART",
                                             "\nDTEND",
                                             "\nRDATE",
                                             "\nEXDATE",
                                             "\nRECURRENCE-ID",
                                             ";TZID=Z",
                                             ";TZID=Europe/Zurich",
                                             ";TZID=Europe",
                                             ";TZID=",
                                             ";VALUE=DATE",
                                             ":20210313",
                                             ":20210314T023000",
                                             ":20210314T150000Z",
                                             ":00010101T000000",
                                             ":99991231T235959Z",
                                             "\nDURATION:PT25H",
                                             "\nDURATION:P99999999W",
                                             "\nRRULE:FREQ=YEARLY",
                                             "\nRRULE:FREQ=MONTHLY",
                                             "\nRRULE:FREQ=WEEKLY",
                                             "\nRRULE:FREQ=DAILY",
                                             "\nEXRULE:FREQ=DAILY",
                                             ";INTERVAL=2",
                                             ";INTERVAL=32767",
                                             ";COUNT=3",
                                             ";UNTIL=20210315",
                                             ";BYDAY=MO,-1SU,+53SA",
                                             ";BYMONTH=2,3",
                                             ";BYMONTHDAY=30,-31",
                                             ";BYYEARDAY=-366,72",
                                             ";BYWEEKNO=53,-53,11",
                                             ";BYSETPOS=-1,366",
                                             ";BYHOUR=0,23",
                                             ";WKST=SU",
                                             "\nSUMMARY:text",
                                             "\nATTENDEE;CN=name:mailto:a@b.test",
                                             "\n folded",
                                             "\nSTATUS:CANCELLED",
                                             "\nEND:VCALENDAR\nBEGIN:VCALENDAR"};
    static const std::string endless = replaceAll(std::string(10'000, 'x'), "x", "a/");
    std::string calendar = "BEGIN:VCALENDAR";
    for (const char byte : bytes) calendar += byte == '\xff' ? endless : pieces[uint8_t(byte) % std::size(pieces)];
    return calendar + "\nEND:VEVENT\nEND:VCALENDAR\n";
}

static void read(const std::string& text) {
    const Date start = Date::since1970(1615593600), end = start + 4 * 86400;  // the clocks of New York change in between
    ForeignLines lines(text);
    const CalendarFile file(lines, "usual title", start, end);
    for (const EKEvent& event : file.events) {
        if (event.endDate < event.startDate) fail("an event ends before it begins: " + text);
        if (event.startDate >= end || event.endDate < start) fail("an event of another time: " + text);
    }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    static SimulatedWorld& world = *new SimulatedWorld;
    (void)world;
    const std::string_view input(reinterpret_cast<const char*>(bytes), size);
    read(std::string(input));
    read(calendarFrom(input.substr(0, 500)));
    return 0;
}
