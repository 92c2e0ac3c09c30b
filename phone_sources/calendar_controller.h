#pragma once
#include "platform/base/result.h"

namespace dulm {

/// The values of `kJEUPrefTessalineCalendarNotifications`.
enum class CalendarChoice { Phone = 0, Account = 1, None = 2 };

/// What the watch is told of an event.
struct WatchEvent {
    std::string identifier, title, place;
    Date start, end;
    bool allDay = false;
};

/// Keeps the events from now to midnight on the watch while the user has chosen this calendar, and takes them back when the choice or the
/// account changes. Lives on the main thread.
class BXECalendarSource : public NSObject {
public:
    void fetchCalendarEventsIfNecessary();  // when it is the chosen one and a watch is paired

protected:
    using Events = std::vector<WatchEvent>;
    using Fetched = std::function<void(const Result<Events>&)>;  // on the main queue
    BXECalendarSource(CalendarChoice choice, const char* area) : choice_(choice), area_(area) {}
    void didMake() override;
    virtual void fetch(Date start, Date end, Fetched fetched) = 0;
    void startAfresh();
    void takeEventsBack() const;

private:
    void send(const Result<Events>& events) const;

    const CalendarChoice choice_;
    const std::string area_;
    uint64_t fetches_ = 0;  // only the last one's answer counts
};

/// The calendars on the phone.
class BXEAppleCalendarController : public BXECalendarSource {
public:
    BXEAppleCalendarController() : BXECalendarSource(CalendarChoice::Phone, "/calendar/phone/") {}

private:
    void fetch(Date start, Date end, Fetched fetched) override;
};

/// The current account's calendar. The guest has no events.
class BXECalendarController : public BXECalendarSource {
public:
    BXECalendarController() : BXECalendarSource(CalendarChoice::Account, "/calendar/account/") {}

private:
    void didMake() override;
    void fetch(Date start, Date end, Fetched fetched) override;
};

}  // namespace dulm
