#pragma once
#include "platform/calendar/event_store.h"
#include "platform/text/foreign_text.h"

namespace dulm {

/// What somebody else's iCalendar file says of a period. Nothing in such a file may cost much more than its length.
struct CalendarFile {
    std::vector<EKEvent> events;
    std::string fault;  // why events don't show, or not when they should; empty where all do

    CalendarFile(ForeignLines& lines, const std::string& usualTitle, Date start, Date end);
};

}  // namespace dulm
