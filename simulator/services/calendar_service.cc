/*
 * Answers the calendar's JSON-RPC calls from a fixed table of daily habits; no event is stored,
 * each is worked out for the days asked about. timesBetween walks those days and pairs each
 * fitting habit with its span. plansOf turns the pairs into plans for other code, and listEvents
 * turns them into wire events, which it then pages. Both read the same zone and the same
 * withoutPlans, so they agree on what a user does.
 */
#include "simulator/services/calendar_service.h"

#include "foundation/config/hosts.h"
#include "platform/base/format.h"
#include "platform/text/calendar.h"
#include "platform/text/date_formatter.h"
#include "simulator/services/users.h"

namespace dulm::services {

// The window is also the reach of a list that gives no timeMax, and it bounds the walk over the
// days when a caller asks for years.
constexpr double secondsOfADay = 86400, longestCalendarWindow = 62 * secondsOfADay;
constexpr const char *dayPattern = "yyyy-MM-dd", *momentPattern = "yyyy-MM-dd'T'HH:mm:ssXXXXX";

namespace {

// Whose habit it is comes from a function, called when the habit is looked at, so that the table
// itself can be constexpr.
struct Habit {
    const User& (*whose)();
    const char *identifier, *summary, *location;
    int hour, minute, minutes;  // no minutes: all day
    const char* guest = nullptr;
};

// Keep each user's habits in the order of their clock times: timesBetween doesn't sort, it gives
// them in the order of this table, day after day.
constexpr Habit habits[] = {
    {sampleUser, "bike", "Bike to work", "", 0, 0, 0},
    {sampleUser, "standup", "Stand-up", "Room 4", 9, 30, 15, "okafor@example.test"},
    {sampleUser, "lunch", "Lunch with Mira", "The Green Fork", 12, 30, 60, "mira@example.test"},
    {sampleUser, "run", "Evening run", "Riverside park", 18, 30, 45},
    {secondUser, "sail", "Sail with Olaf", "Harbour pier", 17, 0, 90},
};

/// Dates as the wire has them, in the calendars' zone.
struct WireDates {
    explicit WireDates(const NSTimeZone& zone) : calendar(NSCalendar::gregorian(zone)) { formatter->setTimeZone(zone); }
    // Held by pointer, so that text can set another pattern although it is const. Copies of a
    // WireDates share it.
    const std::shared_ptr<NSDateFormatter> formatter = make<NSDateFormatter>();
    const NSCalendar calendar;

    // The pattern is set on each call because days and moments take turns on one formatter. The
    // POSIX locale keeps the user's language and clock settings out of the wire's text.
    std::string text(Date date, const char* pattern) const {
        formatter->setLocale(NSLocale("en_US_POSIX"));
        formatter->setDateFormat(pattern);
        return formatter->stringFromDate(date);
    }
    // Expects the start of a day. 36 hours later is about noon of the next day, 11:00 or 13:00
    // when the clocks change by an hour, and startOfDay cuts that back to midnight. Adding 24
    // hours could miss the next day, or its start.
    Date dayAfter(Date day) const { return calendar.startOfDay(day + 1.5 * secondsOfADay); }
};

/// To the second. None unless it has a time and a zone.
std::optional<Date> momentOnTheWire(const std::string& text) {
    std::tm parts{};
    const char* rest = strptime(text.c_str(), "%Y-%m-%dT%H:%M:%S", &parts);
    // A fraction of a second is skipped, not rounded.
    if (rest && *rest == '.') rest += std::strspn(rest, ".0123456789");
    if (rest) rest = strptime(rest, "%z", &parts);
    // Text left over after the zone makes the whole moment invalid.
    if (!rest || *rest) return std::nullopt;
    // Read before timegm, which may overwrite the field as it normalizes the parts. For
    // 09:30:00+02:00, timegm takes 09:30 as UTC, and taking off 7200 seconds gives 07:30 UTC.
    const long offset = parts.tm_gmtoff;
    return Date::since1970(double(timegm(&parts) - offset));
}

NSCalendar::Span spanOf(const Habit& habit, Date day, const WireDates& dates) {
    // The length is measured up to the next midnight, as a day may have 23 or 25 hours.
    if (!habit.minutes) return {day, dates.dayAfter(day) - day};
    // Setting the clock time, not adding seconds to midnight, keeps a 9:30 habit at 9:30 on days
    // when the clocks change.
    NSDateComponents start = dates.calendar.components(day);
    start.hour = habit.hour;
    start.minute = habit.minute;
    return {dates.calendar.dateFromComponents(start), habit.minutes * 60.0};
}

Value eventOf(const Habit& habit, NSCalendar::Span span, const std::string& email, const WireDates& dates) {
    auto time = [&](Date date) {
        // An all-day event has dates without times, and its end is the day after, which no longer
        // belongs to it.
        if (!habit.minutes) return Dictionary{{"date", dates.text(date, dayPattern)}};
        return Dictionary{{"dateTime", dates.text(date, momentPattern)}, {"timeZone", dates.calendar.timeZone().name()}};
    };
    const Dictionary self{{"email", email}, {"self", true}};
    Dictionary event{{"kind", "calendar#event"},
                     {"id", format("%@_%@", habit.identifier, dates.text(span.start, "yyyyMMdd"))},
                     {"recurringEventId", habit.identifier},
                     {"status", "confirmed"},
                     {"summary", habit.summary},
                     {"start", time(span.start)},
                     {"end", time(span.start + span.length)},
                     {"creator", self},
                     {"organizer", self},
                     {"reminders", Dictionary{{"useDefault", habit.minutes != 0}}}};
    if (*habit.location) event["location"] = habit.location;
    if (habit.guest)
        event["attendees"] = Array{Dictionary{{"email", email}, {"self", true}, {"responseStatus", "accepted"}},
                                   Dictionary{{"email", habit.guest}, {"responseStatus", "needsAction"}}};
    return event;
}

/// Those that end after the one moment and begin before the other, by their start.
std::vector<std::pair<const Habit*, NSCalendar::Span>> timesBetween(Date from, Date to, const std::string& email, const WireDates& dates) {
    std::vector<std::pair<const Habit*, NSCalendar::Span>> times;
    // The walk starts at midnight of the first day, so that a habit already under way is found.
    // The day before isn't looked at, so a habit has to end by midnight.
    for (Date day = dates.calendar.startOfDay(from); day < std::min(to, from + longestCalendarWindow); day = dates.dayAfter(day))
        for (const Habit& habit : habits) {
            if (habit.whose().email != email) continue;
            const auto span = spanOf(habit, day, dates);
            // Touching isn't overlapping: the stand-up from 9:30 to 9:45 is left out when the
            // window begins at 9:45 or ends at 9:30.
            if (span.start + span.length > from && span.start < to) times.emplace_back(&habit, span);
        }
    return times;
}

Array eventsBetween(Date from, Date to, const std::string& email, const WireDates& dates) {
    Array events;
    for (const auto& [habit, span] : timesBetween(from, to, email, dates)) events.push_back(eventOf(*habit, span, email, dates));
    return events;
}

Dictionary primaryCalendarOf(const std::string& email, const NSTimeZone& zone) {
    return {{"summary", email},
            {"timeZone", zone.name()},
            {"accessRole", "owner"},
            {"defaultReminders", Array{Dictionary{{"method", "popup"}, {"minutes", 10}}}}};
}

}  // namespace

CalendarService::CalendarService(Services& all)
    : JSONRPCService(all, "calendar", {hosts::apis, "calendar.", hosts::https(hosts::apis, "/auth/calendar.readonly")}) {}

std::vector<CalendarService::Plan> CalendarService::plansOf(const std::string& email, Date from, Date to) const {
    std::vector<Plan> plans;
    if (withoutPlans.contains(email)) return plans;
    for (const auto& [habit, span] : timesBetween(from, to, email, WireDates{zone()}))
        plans.push_back({habit->summary, span.start, span.start + span.length});
    return plans;
}

Result<Value> CalendarService::call(const std::string& email, const std::string& method, const Value& params) {
    if (method == "events.list") return listEvents(email, params);
    if (method != "calendarList.list") return unknownMethod();
    Dictionary entry = primaryCalendarOf(email, zone());
    entry.insert({{"kind", "calendar#calendarListEntry"}, {"id", email}, {"primary", true}});
    return Value(Dictionary{{"kind", "calendar#calendarList"}, {"items", Array{entry}}});
}

Result<Value> CalendarService::listEvents(const std::string& email, const Value& params) {
    // A user can read just the one calendar, by its alias or by the user's own address.
    if (params["calendarId"] != "primary" && params["calendarId"] != email) return notFound();
    if (params["orderBy"] == "startTime" && params["singleEvents"] != true) return invalid("orderBy");
    const WireDates dates(zone());
    const auto from = params["timeMin"].isNull() ? dates.calendar.startOfDay(Date::now()) : momentOnTheWire(params["timeMin"].string());
    if (!from) return invalid("timeMin");
    const auto to = params["timeMax"].isNull() ? *from + longestCalendarWindow : momentOnTheWire(params["timeMax"].string());
    // Equal moments pass and find what is under way: 9:40 to 9:40 gives the stand-up.
    if (!to || *to < *from) return invalid("timeMax");

    auto page = pageOf(withoutPlans.contains(email) ? Array() : eventsBetween(*from, *to, email, dates), "items", params);
    if (!page) return page.error();
    page->merge(primaryCalendarOf(email, zone()));
    page->emplace("kind", "calendar#events");
    // Counts each page that is sent; a refused request returns earlier and doesn't count.
    ++listsSent_;
    return Value(*page);
}

}  // namespace dulm::services
