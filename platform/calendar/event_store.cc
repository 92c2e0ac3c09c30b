#include "platform/calendar/event_store.h"

#include <libical/ical.h>

#include <set>

#include "platform/base/format.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/folder_watch.h"
#include "platform/system/notification_center.h"
#include "platform/text/calendar.h"
#include "platform/text/foreign_text.h"

namespace dulm {

namespace {

constexpr double secondsOfDay = 86400, longestPeriod = 4 * 365.25 * secondsOfDay;

std::optional<std::string> textOrNone(const char* text) { return text && *text ? std::optional(textFromUtf8OrLatin1(text)) : std::nullopt; }

std::vector<icalcomponent*> partsOf(icalcomponent* whole, icalcomponent_kind kind) {
    std::vector<icalcomponent*> all;
    for (auto* one = icalcomponent_get_first_component(whole, kind); one; one = icalcomponent_get_next_component(whole, kind))
        all.push_back(one);
    return all;
}

std::vector<icalcomponent*> calendarsOf(icalcomponent* file) {
    return icalcomponent_isa(file) == ICAL_XROOT_COMPONENT ? partsOf(file, ICAL_VCALENDAR_COMPONENT) : std::vector{file};
}

std::vector<icalproperty*> propertiesOf(icalcomponent* component, icalproperty_kind kind) {
    std::vector<icalproperty*> all;
    for (auto* one = icalcomponent_get_first_property(component, kind); one; one = icalcomponent_get_next_property(component, kind))
        all.push_back(one);
    return all;
}

std::optional<std::string> nameOfCalendar(icalcomponent* calendar) {
    for (icalproperty* property : propertiesOf(calendar, ICAL_X_PROPERTY))
        if (textOrNone(icalproperty_get_x_name(property)) == "X-WR-CALNAME") return textOrNone(icalproperty_get_x(property));
    return std::nullopt;
}

std::string nameOfAttendee(icalproperty* attendee) {
    if (icalparameter* name = icalproperty_get_first_parameter(attendee, ICAL_CN_PARAMETER))
        return textOrNone(icalparameter_get_cn(name)).value_or("");
    const std::string address = textOrNone(icalproperty_get_attendee(attendee)).value_or("");
    return address.substr(address.find(':') + 1);
}

EKEvent withoutTimes(icalcomponent* component) {
    EKEvent event;
    event.title = textOrNone(icalcomponent_get_summary(component)).value_or("");
    event.eventIdentifier = textOrNone(icalcomponent_get_uid(component)).value_or(event.title);
    event.location = textOrNone(icalcomponent_get_location(component));
    event.notes = textOrNone(icalcomponent_get_description(component));
    event.allDay = icalcomponent_get_dtstart(component).is_date;
    for (icalproperty* attendee : propertiesOf(component, ICAL_ATTENDEE_PROPERTY)) event.attendees.push_back(nameOfAttendee(attendee));
    return event;
}

icaltimetype icalTimeOf(Date date) { return icaltime_from_timet_with_zone(time_t(date.since1970()), 0, icaltimezone_get_utc_timezone()); }

/// Whole days, and times without a zone, are the same on the wall everywhere. The library counts them as UTC.
Date onThePhonesWall(time_t asIfUTC) {
    const icaltimetype wall = icalTimeOf(Date::since1970(double(asIfUTC)));
    return NSCalendar::gregorian(NSTimeZone::defaultTimeZone())
        .dateFromComponents(
            {.year = wall.year, .month = wall.month, .day = wall.day, .hour = wall.hour, .minute = wall.minute, .second = wall.second});
}

/// The library would count the day on which it has ended, too.
time_t lengthOfWholeDays(icalcomponent* event) {
    const time_t length = icaltime_as_timet(icalcomponent_get_dtend(event)) - icaltime_as_timet(icalcomponent_get_dtstart(event));
    return icaltime_is_null_time(icalcomponent_get_dtend(event)) ? time_t(secondsOfDay) : std::max(length, time_t(secondsOfDay));
}

/// The library steps through every second or minute since the event's first time, and on for centuries where none fits the rule. And where
/// a rule names its last day without a time, it would end as that day begins.
void mendRules(icalcomponent* event) {
    for (const icalproperty_kind kind : {ICAL_RRULE_PROPERTY, ICAL_EXRULE_PROPERTY})
        for (icalproperty* property : propertiesOf(event, kind)) {
            icalrecurrencetype rule = icalvalue_get_recur(icalproperty_get_value(property));
            if (rule.freq < ICAL_DAILY_RECURRENCE) {
                icalcomponent_remove_property(event, property);
                icalproperty_free(property);
            } else if (icaltimetype last = icalcomponent_get_dtstart(event); rule.until.is_date && !last.is_date) {
                std::tie(last.year, last.month, last.day) = std::tie(rule.until.year, rule.until.month, rule.until.day);
                std::tie(last.hour, last.minute, last.second) = std::tuple(23, 59, 59);
                rule.until = last;
                icalvalue_set_recur(icalproperty_get_value(property), rule);
            }
        }
}

/// The library overlooks the zone of an extra time.
void putExtraTimesInUTC(icalcomponent* event) {
    for (icalproperty* extra : propertiesOf(event, ICAL_RDATE_PROPERTY)) {
        if (icaltime_is_null_time(icalproperty_get_rdate(extra).time)) continue;
        const icaltimetype time = icalproperty_get_datetime_with_component(extra, event);
        if (!time.zone || time.is_date) continue;
        icalproperty_set_rdate(extra, {icaltime_convert_to_zone(time, icaltimezone_get_utc_timezone()), icalperiodtype_null_period()});
    }
}

std::vector<icaltime_span> timesOf(icalcomponent* event, Date start, Date end) {
    mendRules(event);
    putExtraTimesInUTC(event);
    std::vector<icaltime_span> times;
    const auto keep = [](icalcomponent*, icaltime_span* time, void* all) { static_cast<decltype(times)*>(all)->push_back(*time); };
    icalcomponent_foreach_recurrence(event, icalTimeOf(start - secondsOfDay), icalTimeOf(end + secondsOfDay), keep, &times);
    return times;
}

/// Single times of repeating events that have an entry of their own.
std::set<std::pair<std::string, time_t>> movedTimes(const std::vector<icalcomponent*>& events) {
    std::set<std::pair<std::string, time_t>> moved;
    for (icalcomponent* event : events)
        for (icalproperty* original : propertiesOf(event, ICAL_RECURRENCEID_PROPERTY)) {
            const icaltimetype time = icalproperty_get_datetime_with_component(original, event);  // the plain getter drops the zone
            moved.emplace(textOrNone(icalcomponent_get_uid(event)).value_or(""), icaltime_as_timet_with_zone(time, time.zone));
        }
    return moved;
}

void addEventsOf(icalcomponent* calendar, const std::string& fileName, Date start, Date end, std::vector<EKEvent>& found) {
    const std::string title = nameOfCalendar(calendar).value_or(fileName.substr(0, fileName.rfind('.')));
    const auto components = partsOf(calendar, ICAL_VEVENT_COMPONENT);
    const auto moved = movedTimes(components);
    for (icalcomponent* component : components) {
        if (icalcomponent_get_status(component) == ICAL_STATUS_CANCELLED) continue;
        EKEvent event = withoutTimes(component);
        event.calendarTitle = title;
        const bool hasZone = !event.allDay && icalcomponent_get_dtstart(component).zone;
        const bool isMovedTime = !icaltime_is_null_time(icalcomponent_get_recurrenceid(component));
        const auto dateOf = [&](time_t time) { return hasZone ? Date::since1970(double(time)) : onThePhonesWall(time); };
        for (const icaltime_span& time : timesOf(component, start, end)) {
            if (!isMovedTime && moved.contains({event.eventIdentifier, time.start})) continue;
            event.startDate = dateOf(time.start);
            event.endDate = dateOf(event.allDay ? time.start + lengthOfWholeDays(component) : std::max(time.start, time.end));
            if (event.startDate < end && (event.endDate > start || event.startDate >= start)) found.push_back(event);
        }
    }
}

/// The library looks for a line's end anew at every 80 bytes of it: long lines are folded.
std::string withoutLongLines(std::string_view text) {
    constexpr size_t longest = 1000;
    std::string folded;
    size_t length = 0;
    for (const char c : text) {
        if (length == longest) {
            folded += "\n ";
            length = 0;
        }
        folded += c;
        length = c == '\n' ? 0 : length + 1;
    }
    return folded;
}

using CalendarFile = std::unique_ptr<icalcomponent, void (*)(icalcomponent*)>;

CalendarFile calendarFileFrom(const Data& bytes) {
    return {icalparser_parse_string(withoutLongLines(withoutByteOrderMark(bytes.view())).c_str()), icalcomponent_free};
}

struct CalendarFolder : NSObject {
    const std::shared_ptr<FolderWatch> watch =
        make<FolderWatch>(EKEventStore::folder(), [] { NSNotificationCenter::defaultCenter().post(EKEventStoreChangedNotification); });
};

}  // namespace

std::string faultOfCalendarFile(const Data& bytes) {
    const CalendarFile file = calendarFileFrom(bytes);
    bool isCalendar = false;
    size_t timeless = 0;
    for (icalcomponent* calendar : file ? calendarsOf(file.get()) : std::vector<icalcomponent*>()) {
        isCalendar |= icalcomponent_isa(calendar) == ICAL_VCALENDAR_COMPONENT;
        for (icalcomponent* event : partsOf(calendar, ICAL_VEVENT_COMPONENT))
            timeless += size_t(icaltime_is_null_time(icalcomponent_get_dtstart(event)));
    }
    if (!isCalendar) return "holds no calendar";
    return timeless > 0 ? format("%tu of its events have no time that can be read", timeless) : "";
}

EKEventStore::EKEventStore() { shared<CalendarFolder>(); }

std::string EKEventStore::folder() { return pathAppending(NSFileManager::defaultManager().homeFolder(), "Calendars"); }

Result<std::vector<EKEvent>> EKEventStore::eventsMatching(Date start, Date end) const {
    std::vector<EKEvent> found;
    if (authorizationStatus() != Permissions::Authorized) return found;
    const auto files = readFilesOfKind(folder(), "ics");
    if (!files) return files.error();
    start = std::clamp(start, Date::since1970(0), Date::distantFuture());
    end = std::clamp(end, start, start + longestPeriod);
    for (const auto& [name, bytes] : *files) {
        const CalendarFile file = calendarFileFrom(bytes);
        if (!file) continue;
        for (icalcomponent* calendar : calendarsOf(file.get())) addEventsOf(calendar, name, start, end, found);
    }
    return found;
}

}  // namespace dulm
