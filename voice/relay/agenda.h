#pragma once
#include "messages/actions/calendar.proto.h"
#include "platform/calendar/event_store.h"

namespace dulm {

// "What's on tomorrow?", answered from the phone's own calendars.

/// By their start. Where more match than the query allows, the earliest. Reads the whole calendar, so not for the main thread.
Result<std::vector<std::shared_ptr<OBRAgendaItem>>> agendaItemsMatchingCalendarQuery(const EKEventStore& store,
                                                                                     const OBRCalendarQuery& query);
std::shared_ptr<OBRAgendaItem> agendaItemWithEKEvent(const EKEvent& event);

}  // namespace dulm
