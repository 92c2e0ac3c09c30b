#include "platform/calendar/calendar_file.h"

#include <map>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/calendar/wall_clock.h"
#include "platform/text/foreign_text.h"

namespace dulm {

namespace {

using namespace std::chrono;

constexpr Effort mostEffort = 20'000'000, effortToReadARule = 500;
constexpr int deepestNesting = 100;
constexpr size_t mostUnknownZones = 1000;  // looking for one that there isn't takes longest
constexpr Seconds longestEvent = days(36525);

// The parts of a file

std::optional<std::string> textOrNone(const char* text) { return text && *text ? std::optional(textFromUtf8OrLatin1(text)) : std::nullopt; }

std::vector<icalcomponent*> partsOf(icalcomponent* whole, icalcomponent_kind kind) {
    std::vector<icalcomponent*> all;
    for (auto* one = icalcomponent_get_first_component(whole, kind); one; one = icalcomponent_get_next_component(whole, kind))
        all.push_back(one);
    return all;
}

std::vector<icalproperty*> propertiesOf(icalcomponent* component, icalproperty_kind kind) {
    std::vector<icalproperty*> all;
    for (auto* one = icalcomponent_get_first_property(component, kind); one; one = icalcomponent_get_next_property(component, kind))
        all.push_back(one);
    return all;
}

icalproperty* propertyOf(icalcomponent* component, icalproperty_kind kind) { return icalcomponent_get_first_property(component, kind); }

using Component = std::unique_ptr<icalcomponent, void (*)(icalcomponent*)>;

bool isOfInterest(const std::string& name) {
    static const std::set<std::string> all = {
        "begin", "end",     "dtstart",  "dtend",       "duration", "rrule",  "exrule", "rdate",      "exdate",       "recurrence-id",
        "uid",   "summary", "location", "description", "attendee", "status", "tzid",   "tzoffsetto", "tzoffsetfrom", "x-wr-calname"};
    return all.contains(name);
}

/// The library reads folded lines in a time that grows with their square, and frees what it knows as time zones so, too. It frees nested
/// parts by calling itself, and needs hundreds of bytes for a line and thousands for a rule.
std::vector<Component> componentsOf(ForeignLines& file, Effort& effort) {
    const std::unique_ptr<icalparser, void (*)(icalparser*)> parser(icalparser_new(), icalparser_free);
    std::vector<Component> components;
    int nesting = 0;
    for (std::string line; nesting < deepestNesting && file.append(line); line.clear()) {
        while (file.appendFolded(line)) {}
        const std::string name = lowercaseAscii(line.substr(0, line.find_first_of(";:")));
        nesting += name == "begin" ? 1 : name == "end" ? -1 : 0;
        if (equalIgnoringAsciiCase(trim(line), "BEGIN:VTIMEZONE")) line = "BEGIN:X-VTIMEZONE";
        const bool isRule = name == "rrule" || name == "exrule";
        if (isOfInterest(name) && (!isRule || (effort -= effortToReadARule) > 0))
            if (icalcomponent* whole = icalparser_add_line(parser.get(), line.data())) components.emplace_back(whole, icalcomponent_free);
    }
    return components;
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

std::string identifierOf(icalcomponent* event) { return textOrNone(icalcomponent_get_uid(event)).value_or(""); }

EKEvent withoutTimes(icalcomponent* component) {
    EKEvent event;
    event.title = textOrNone(icalcomponent_get_summary(component)).value_or("");
    event.eventIdentifier = textOrNone(icalcomponent_get_uid(component)).value_or(event.title);
    event.location = textOrNone(icalcomponent_get_location(component));
    event.notes = textOrNone(icalcomponent_get_description(component));
    for (icalproperty* attendee : propertiesOf(component, ICAL_ATTENDEE_PROPERTY)) event.attendees.push_back(nameOfAttendee(attendee));
    return event;
}

Effort effortToCopy(const EKEvent& event) {
    size_t bytes = sizeof event + event.title.size() + event.location.value_or("").size() + event.notes.value_or("").size();
    for (const std::string& name : event.attendees) bytes += sizeof name + name.size();
    return Effort(bytes / 8);
}

// Times

std::optional<WallTime> wallTimeOf(const icaltimetype& time) {
    if (time.month < 1 || time.month > 12 || std::min({time.year, time.day, time.hour, time.minute, time.second}) < 0) return std::nullopt;
    return local_days(year(time.year) / time.month / 1) + days(time.day - 1) + hours(time.hour) + minutes(time.minute) +
           Seconds(time.second);
}

struct WrittenTime {
    WallTime time;
    bool isDay;
    const WallClock* clock;  // none: that of the series
};

/// What is given by its length takes its hours also where the clock changes meanwhile; days, and what is given by its end, go by the clock.
struct Length {
    Seconds onTheClock{}, exact{};
};

struct Faults {
    size_t timelessEvents = 0, unreadRules = 0, unknownZones = 0;
};

/// One of the calendars in a file.
class CalendarReader {
public:
    CalendarReader(icalcomponent* calendar, Date start, Date end, Effort& effort, Faults& faults)
        : calendar_(calendar), start_(start), end_(end), effort_(effort), faults_(faults) {
        for (icalcomponent* zone : partsOf(calendar, ICAL_X_COMPONENT))
            if (icalproperty* name = propertyOf(zone, ICAL_TZID_PROPERTY))
                describedZones_.emplace(textOrNone(icalproperty_get_tzid(name)).value_or(""), zone);
    }

    void addEvents(const std::string& title, std::vector<EKEvent>& found) {
        const auto components = partsOf(calendar_, ICAL_VEVENT_COMPONENT);
        for (icalcomponent* event : components) {
            icalproperty* original = propertyOf(event, ICAL_RECURRENCEID_PROPERTY);
            if (!original) seriesInFile_.insert(identifierOf(event));
            if (const auto time = timeIn(original)) movedTimes_[identifierOf(event)].push_back(*time);
        }
        for (icalcomponent* event : components) addTimesOf(event, title, found);
    }

private:
    void addTimesOf(icalcomponent* component, const std::string& title, std::vector<EKEvent>& found) {
        const auto first = timeIn(propertyOf(component, ICAL_DTSTART_PROPERTY));
        if (!first) return void(++faults_.timelessEvents);
        if (icalcomponent_get_status(component) == ICAL_STATUS_CANCELLED) return;
        const WallClock& clock = first->clock ? *first->clock : phonesClock_;
        const Series series = eventSeries(component, *first, clock);
        const Length length = lengthOf(component, series, clock);
        const WallTime earliest = wallTime(start_) - days(1) - length.onTheClock - length.exact;
        const auto times = series.timesBetween(earliest, wallTime(end_) + days(1), effort_);
        if (times.empty()) return;

        EKEvent event = withoutTimes(component);
        event.calendarTitle = title;
        event.allDay = series.takesWholeDays;
        const Effort effortToRepeat = effortToCopy(event);
        bool isRepeated = false;
        for (const WallTime time : times) {
            event.startDate = clock.momentOf(time);
            const Date end = clock.momentOf(time + length.onTheClock) + double(length.exact.count());
            event.endDate = std::max(event.startDate, end);  // clocks may leap over it
            if (event.startDate >= end_ || (event.endDate <= start_ && event.startDate < start_)) continue;
            if (isRepeated && (effort_ -= effortToRepeat) <= 0) return;
            found.push_back(event);
            isRepeated = true;
        }
    }

    /// A single time that was moved has an entry of its own, in some files with the series' rule. In others the series itself claims to be
    /// a moved time.
    Series eventSeries(icalcomponent* event, const WrittenTime& first, const WallClock& clock) {
        const std::string identifier = identifierOf(event);
        const bool isMovedTime = propertyOf(event, ICAL_RECURRENCEID_PROPERTY);
        if (isMovedTime && seriesInFile_.contains(identifier)) return {.first = first.time, .takesWholeDays = first.isDay};
        Series series = seriesOf(event, first, clock);
        const auto moved = movedTimes_.find(identifier);
        if (isMovedTime || moved == movedTimes_.end()) return series;
        for (const WrittenTime& time : moved->second)
            if (--effort_ > 0) series.exceptions.insert(timeInSeries(time, series, clock));
        return series;
    }

    Length lengthOf(icalcomponent* event, const Series& series, const WallClock& clock) {
        Length length;
        if (const auto end = timeIn(propertyOf(event, ICAL_DTEND_PROPERTY))) {
            length.onTheClock = (end->isDay ? end->time : timeInSeries(*end, series, clock)) - series.first;
        } else if (icalproperty* written = propertyOf(event, ICAL_DURATION_PROPERTY)) {
            const icaldurationtype duration = icalproperty_get_duration(written);
            if (!duration.is_neg)
                length = {weeks(duration.weeks) + days(duration.days),
                          hours(duration.hours) + minutes(duration.minutes) + Seconds(duration.seconds)};
        }
        for (Seconds* part : {&length.onTheClock, &length.exact}) *part = std::clamp(*part, 0s, longestEvent);
        if (series.takesWholeDays) return {std::max(floor<days>(length.onTheClock + length.exact), days(1))};
        return length;
    }

    // What a series says of its times: an event's, or the changes of a clock in a time zone.

    Series seriesOf(icalcomponent* component, const WrittenTime& first, const WallClock& clock) {
        Series series{.first = first.time, .takesWholeDays = first.isDay};
        const auto timesIn = [&](icalproperty_kind kind) {
            std::set<WallTime> times;
            for (icalproperty* property : propertiesOf(component, kind))
                if (const auto time = timeIn(property)) times.insert(timeInSeries(*time, series, clock));
            return times;
        };
        series.extraTimes = timesIn(ICAL_RDATE_PROPERTY);
        series.exceptions = timesIn(ICAL_EXDATE_PROPERTY);
        series.rules = rulesIn(component, ICAL_RRULE_PROPERTY, series, clock);
        series.exceptionRules = rulesIn(component, ICAL_EXRULE_PROPERTY, series, clock);
        for (icalproperty* error : propertiesOf(component, ICAL_XLICERROR_PROPERTY))
            faults_.unreadRules += std::string_view(icalproperty_get_xlicerror(error)).find(" in RRULE property") != std::string::npos;
        return series;
    }

    std::vector<RecurrenceRule> rulesIn(icalcomponent* component, icalproperty_kind kind, const Series& series, const WallClock& clock) {
        std::vector<RecurrenceRule> rules;
        for (icalproperty* property : propertiesOf(component, kind)) {
            const icalrecurrencetype rule = icalvalue_get_recur(icalproperty_get_value(property));
            if (canReckonWith(rule))
                rules.push_back({rule, lastTimeBy(rule.until, series, clock)});
            else
                ++faults_.unreadRules;
        }
        return rules;
    }

    std::optional<WallTime> lastTimeBy(const icaltimetype& until, const Series& series, const WallClock& clock) const {
        const auto time = wallTimeOf(until);
        if (!time) return std::nullopt;
        if (until.is_date) return *time + days(1) - Seconds(1);
        return timeInSeries({*time, false, icaltime_is_utc(until) ? &utc_ : nullptr}, series, clock);
    }

    /// Programs name the days of a series as moments, and its moments as days.
    WallTime timeInSeries(const WrittenTime& written, const Series& series, const WallClock& clock) const {
        if (series.takesWholeDays) {
            const bool isMidnightSomewhere = written.clock == &utc_ && written.time.time_since_epoch() % 30min == 0s;
            return floor<days>(written.time + (isMidnightSomewhere ? 12h : 0h));
        }
        if (written.isDay) return written.time + (series.first - floor<days>(series.first));
        const bool isOnThisClock = !written.clock || written.clock == &clock || &clock == &phonesClock_;
        return isOnThisClock ? written.time : clock.timeAt(written.clock->momentOf(written.time));
    }

    std::optional<WrittenTime> timeIn(icalproperty* property) {
        if (!property) return std::nullopt;
        icaltimetype written;
        if (icalproperty_isa(property) == ICAL_RDATE_PROPERTY) {
            const icaldatetimeperiodtype time = icalproperty_get_rdate(property);
            written = icaltime_is_null_time(time.time) ? time.period.start : time.time;
        } else {
            written = icalvalue_get_datetime(icalproperty_get_value(property));
        }
        const auto time = wallTimeOf(written);
        if (!time) return std::nullopt;
        icalparameter* zone = icalproperty_get_first_parameter(property, ICAL_TZID_PARAMETER);
        const WallClock* clock = icaltime_is_utc(written)   ? &utc_
                                 : zone && !written.is_date ? &clockIn(textOrNone(icalparameter_get_tzid(zone)).value_or(""))
                                                            : nullptr;
        return WrittenTime{*time, bool(written.is_date), clock};
    }

    // Time zones

    /// A file may describe "America/New_York" by the clock changes of a single year, and "EST" as it likes.
    const WallClock& clockIn(const std::string& zone) {
        const auto [found, isNew] = clocks_.emplace(zone, phonesClock_);
        if (!isNew) return found->second;
        if (faults_.unknownZones >= mostUnknownZones) return ++faults_.unknownZones, found->second;
        auto known = timeZoneOfPlace(zone);
        const auto changes = known ? std::vector<WallClock::Change>() : describedChanges(zone);
        if (!changes.empty()) return found->second = WallClock(changes);
        if (!known) known = NSTimeZone::timeZoneWithName(zone);
        if (!known) ++faults_.unknownZones;
        return known ? found->second = WallClock(*known) : found->second;
    }

    std::vector<WallClock::Change> describedChanges(const std::string& zone) {
        std::vector<WallClock::Change> changes;
        const auto described = describedZones_.find(zone);
        if (described == describedZones_.end()) return changes;
        for (const icalcomponent_kind kind : {ICAL_XSTANDARD_COMPONENT, ICAL_XDAYLIGHT_COMPONENT})
            for (icalcomponent* part : partsOf(described->second, kind)) {
                for (icalproperty* property : propertiesOf(part, ICAL_ANY_PROPERTY))  // else each zone could lean on the next, without end
                    while (icalproperty_get_first_parameter(property, ICAL_TZID_PARAMETER))
                        icalproperty_remove_parameter_by_kind(property, ICAL_TZID_PARAMETER);
                const auto first = timeIn(propertyOf(part, ICAL_DTSTART_PROPERTY));
                icalproperty* to = propertyOf(part, ICAL_TZOFFSETTO_PROPERTY);
                icalproperty* from = propertyOf(part, ICAL_TZOFFSETFROM_PROPERTY);
                if (!first || !to) continue;
                const int after = icalproperty_get_tzoffsetto(to), before = from ? icalproperty_get_tzoffsetfrom(from) : after;
                const WallClock clock(NSTimeZone::timeZoneForSecondsFromGMT(before));
                auto times = seriesOf(part, *first, clock).timesBetween(WallTime(), wallTime(end_), effort_);
                times.insert(first->time);
                for (const WallTime time : times) changes.push_back({time, Seconds(before), Seconds(after)});
            }
        return changes;
    }

    static WallTime wallTime(Date date) { return WallTime(Seconds(int64_t(date.since1970()))); }

    const WallClock utc_{NSTimeZone::utc()}, phonesClock_{NSTimeZone::defaultTimeZone()};
    icalcomponent* const calendar_;
    const Date start_, end_;
    Effort& effort_;
    Faults& faults_;
    std::map<std::string, icalcomponent*> describedZones_;
    std::map<std::string, WallClock> clocks_;
    std::map<std::string, std::vector<WrittenTime>> movedTimes_;
    std::set<std::string> seriesInFile_;
};

std::string textOf(const Faults& faults, bool isTooMuch) {
    std::vector<std::string> all;
    if (faults.timelessEvents > 0) all.push_back(format("%tu of its events have no time that can be read", faults.timelessEvents));
    if (faults.unreadRules > 0)
        all.push_back(format("%tu of its rules can't be read: what repeats by them shows once", faults.unreadRules));
    if (faults.unknownZones > 0)
        all.push_back(format("%tu of its time zones are unknown: times there count as the phone's own", faults.unknownZones));
    if (isTooMuch) all.push_back("it repeats too much: some of its events show once");
    return join(all, "; ");
}

}  // namespace

CalendarFile::CalendarFile(ForeignLines& lines, const std::string& usualTitle, Date start, Date end) {
    Effort effort = mostEffort;
    Faults faults;
    bool isCalendar = false;
    for (const Component& whole : componentsOf(lines, effort)) {
        if (icalcomponent_isa(whole.get()) != ICAL_VCALENDAR_COMPONENT) continue;
        isCalendar = true;
        CalendarReader(whole.get(), start, end, effort, faults).addEvents(nameOfCalendar(whole.get()).value_or(usualTitle), events);
    }
    fault = isCalendar ? textOf(faults, effort <= 0) : "holds no calendar";
}

}  // namespace dulm
