#pragma once
#include "platform/base/result.h"
#include "platform/system/permissions.h"

namespace dulm {

/// One time that something takes place: an event that repeats is many of these.
struct EKEvent {
    std::string eventIdentifier;  // the same for all times of one event
    std::string title, calendarTitle;
    std::optional<std::string> location, notes;
    Date startDate, endDate;  // whole days begin and end at the phone's midnight
    bool allDay = false;
    std::vector<std::string> attendees;  // their names
};

/// Posted on the main thread once somebody has changed the files. From the first EKEventStore on.
inline constexpr const char* EKEventStoreChangedNotification = "EKEventStoreChangedNotification";

inline bool startsEarlier(const EKEvent& a, const EKEvent& b) { return a.startDate < b.startDate; }

/// The phone's calendars: the iCalendar files "*.ics" in its folder. Nothing in them repeats by the hour, minute or second: such an event
/// takes place once. May be used on any thread.
class EKEventStore : public NSObject {
public:
    EKEventStore();
    static std::string folder();
    static Permissions::Status authorizationStatus() { return Permissions::current().status(Permissions::Calendar); }
    static void requestAccess(std::function<void(bool granted)> answered) {
        Permissions::current().request(Permissions::Calendar, answered);
    }

    /// The events that reach into that period, of which four years count at most; in the order of the files, not of time. None without
    /// permission. What can't be read at the moment is an error, not fewer events.
    Result<std::vector<EKEvent>> eventsMatching(Date start, Date end) const;
};

}  // namespace dulm
