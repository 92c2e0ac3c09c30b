#pragma once
#include "foundation/async/pending_call.h"
#include "platform/base/result.h"
#include "platform/base/retry.h"
#include "watch_link/transport/connection_listener.h"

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
/// account changes. It looks anew when a day begins, when the phone's clock, zone or calendars change, and when the user or the watch comes
/// back. Lives on the main thread.
class BXECalendarSource : public NSObject, public BXRConnectionListener {
public:
    void fetchCalendarEventsIfNecessary();  // when it is the chosen one and a watch is paired; until it works
    void onPeerConnected() override;

protected:
    using Events = std::vector<WatchEvent>;
    using Fetched = std::function<void(const Result<Events>&)>;  // on the main queue
    BXECalendarSource(CalendarChoice choice, const char* area) : choice_(choice), area_(area) {}
    void didMake() override;
    virtual void fetch(Date start, Date end, Fetched fetched) = 0;
    void fetchAfter(const char* notification);
    void startAfresh();
    void takeEventsBack() const;
    void takeBackWhatIsOver() const;

private:
    void send(const Result<Events>& events);

    const CalendarChoice choice_;
    const std::string area_;
    uint64_t fetches_ = 0;  // only the last one's answer counts
    std::optional<Date> lastFetch_;
    PendingCall afterConnection_;
    Retry retry_{{10s, 5min}};  // the next event may be near
};

/// The calendars on the phone.
class BXEAppleCalendarController : public BXECalendarSource {
public:
    BXEAppleCalendarController() : BXECalendarSource(CalendarChoice::Phone, "/calendar/phone/") {}

private:
    void didMake() override;
    void fetch(Date start, Date end, Fetched fetched) override;
};

/// The current account's calendar, which is looked at every half an hour, too. The guest has no events.
class BXECalendarController : public BXECalendarSource {
public:
    BXECalendarController() : BXECalendarSource(CalendarChoice::Account, "/calendar/account/") {}

private:
    void didMake() override;
    void fetch(Date start, Date end, Fetched fetched) override;
    void lookAgainLater();

    PendingCall nextLook_;
};

}  // namespace dulm
