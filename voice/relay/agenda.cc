/*
 * Answers a calendar question by asking the event store for the period in the query, dropping what
 * doesn't fit, putting the rest in order of their start and turning the first ones into agenda
 * items. A failure of the store goes back to the caller as it is. The conversion of a single event
 * needs nothing of the query, so it can also be called by itself.
 */
#include "voice/relay/agenda.h"

#include <algorithm>

#include "foundation/categories/text_additions.h"
#include "platform/text/time_zone.h"
#include "platform/text/unicode.h"

namespace dulm {

constexpr size_t usualMostAgendaItems = 25;

// A query without content takes every event. Otherwise one mention is enough, in any letter case
// and with or without accents; with titleOnly the other fields aren't looked at.
static bool eventMatchesContent(const EKEvent& event, const OBRCalendarQuery& query) {
    const auto mentionsIt = [&](const std::string& text) {
        return contains(text, query.content(), kCFCompareCaseInsensitive | kCFCompareDiacriticInsensitive);
    };
    if (query.content().empty() || mentionsIt(event.title)) return true;
    if (query.titleOnly()) return false;
    return mentionsIt(event.location.value_or("")) || mentionsIt(event.notes.value_or("")) ||
           std::any_of(event.attendees.begin(), event.attendees.end(), mentionsIt);
}

Result<std::vector<std::shared_ptr<OBRAgendaItem>>> agendaItemsMatchingCalendarQuery(const EKEventStore& store,
                                                                                     const OBRCalendarQuery& query) {
    // The division is between integers, so both ends of the period lose their milliseconds: 1999
    // becomes second 1.
    const auto dateOf = [](int64_t milliseconds) { return Date::since1970(double(milliseconds / 1000)); };
    const Date earliest = dateOf(query.earliestStartTimeMs());
    auto events = store.eventsMatching(earliest, dateOf(query.latestStartTimeMs()));
    if (!events) return events.error();
    // An event that began before the period is dropped even if it is still running then.
    std::erase_if(*events, [&](const EKEvent& event) { return event.startDate < earliest || !eventMatchesContent(event, query); });
    // Sorting must come before the cut, or later events could push out earlier ones. Events with
    // the same start keep the store's order.
    std::stable_sort(events->begin(), events->end(), startsEarlier);
    events->resize(std::min(events->size(), query.hasMaxResults() ? size_t(query.maxResults()) : usualMostAgendaItems));

    std::vector<std::shared_ptr<OBRAgendaItem>> items;
    for (const EKEvent& event : *events) items.push_back(agendaItemWithEKEvent(event));
    return items;
}

static std::shared_ptr<OBRCalendarDateTime> calendarDateTimeFromNSDate(Date date) {
    auto time = make<OBRCalendarDateTime>();
    time->setTimeMs(int64_t(date.since1970() * 1000));
    // The offset is that of the event's own date, not of today, so an event beyond a clock change
    // gets the right one. One hour ahead of GMT gives 3600000.
    time->setOffsetMs(NSTimeZone::defaultTimeZone().secondsFromGMT(date) * 1000);
    time->setTimeUnspecified(false);
    return time;
}

std::shared_ptr<OBRAgendaItem> agendaItemWithEKEvent(const EKEvent& event) {
    auto item = make<OBRAgendaItem>();
    item->setTitle(event.title);
    item->setStartTime(calendarDateTimeFromNSDate(event.startDate));
    item->setEndTime(calendarDateTimeFromNSDate(event.endDate));
    item->setAllDay(event.allDay);
    item->setStatus(OBRAgendaItem_Status::None);
    item->setIcon(OBRAgendaItem_Icon::Calendar);

    const auto details = item->event();
    details->setCalendarName(event.calendarTitle);
    details->setIsTyrakEvent(false);
    if (event.notes) details->setDescription_p(*event.notes);
    if (event.location) {
        details->setLocation(*event.location);
        // The place serves twice, as a detail of the event and as the item's subtitle.
        item->subtitle()->textSegmentArray().add(*event.location);
    }
    if (!event.attendees.empty()) {
        details->setAttendeeArray(event.attendees);
        details->setTotalAttendeeCount(int32_t(event.attendees.size()));
    }
    return item;
}

}  // namespace dulm
