/*
 * Chooses where the watch's calendar comes from and waits until the watch itself lists the right
 * events. Both stops write the same preference and then ask the watch again and again, as the
 * change has to travel there first. The second expects the phone's events to give way to the
 * account's.
 */
#include "foundation/config/user_preferences.h"
#include "phone_sources/calendar_controller.h"
#include "platform/base/text.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

// The texts in one line, parted by commas; empty if the watch reports no such list.
static std::string listedOnWatch(const char* what) {
    const Value report = askWatch("organiser");
    std::vector<std::string> texts;
    if (const auto* all = report[what].getIf<Array>())
        for (const Value& one : *all) texts.push_back(one.string());
    return join(texts, ", ");
}

// Looks for a part of the joined line, so a longer title that contains the text counts too.
static bool watchLists(const char* what, const char* text) { return listedOnWatch(what).find(text) != std::string::npos; }

static void chooseCalendar(CalendarChoice choice) {
    BXRUserPreferences::defaultUserPreferences().setValue(int(choice), kJEUPrefTessalineCalendarNotifications);
}

Seen phoneSources() {
    chooseCalendar(CalendarChoice::Phone);
    if (!waitUntil([] { return watchLists("events", "Water the plants"); })) return wentWrong("the phone's events didn't reach the watch");
    if (!waitUntil([] { return watchLists("people", "Mira"); })) return wentWrong("the phone's contacts didn't reach the watch");
    return format("the watch has %@, and knows %@", listedOnWatch("events"), listedOnWatch("people"));
}

Seen calendar() {
    chooseCalendar(CalendarChoice::Account);
    // The old event must be gone as well, or a watch that shows both calendars would pass.
    if (!waitUntil([] { return watchLists("events", "Bike to work") && !watchLists("events", "Water the plants"); }))
        return wentWrong("the account's events didn't take the place of the phone's");
    return "with the account's calendar chosen, the watch has " + listedOnWatch("events");
}

}  // namespace dulm::tour
