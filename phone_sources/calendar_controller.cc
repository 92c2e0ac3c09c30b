/*
 * Two calendar sources share one base, which decides when to fetch and what becomes of the answer,
 * while each source only knows how to get its events. A notification, a connected watch, a retry
 * or the account's half-hour timer leads to fetchCalendarEventsIfNecessary, which calls the
 * source's fetch; the answer goes through send to mirrorItems, under the source's own area.
 * fetches_ numbers the requests, so that a late answer can't overwrite a newer state. A failed
 * fetch leaves the watch's events in place, except those that have ended, and is tried again.
 */
#include "phone_sources/calendar_controller.h"

#include "accounts/current_account_manager.h"
#include "api_client/apis/services.h"
#include "foundation/categories/calendar_days.h"
#include "foundation/config/flags.h"
#include "foundation/config/reachability.h"
#include "foundation/config/user_preferences.h"
#include "foundation/logging/log.h"
#include "platform/base/encoding.h"
#include "platform/calendar/event_store.h"
#include "platform/dispatch/with_answer.h"
#include "platform/storage/folder_watch.h"
#include "platform/system/application.h"
#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "platform/system/security.h"
#include "watch_link/bluetooth/pairing_manager.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/wearable_service.h"

namespace dulm {

// Eight bytes of the hash make 16 hexadecimal digits in the item's name.
constexpr size_t eventNameBytes = 8;
constexpr double secondsBetweenConnections = 60;
constexpr double secondsBetweenLooks = 1800;
// Local times run from UTC-12 to UTC+14, which are 26 hours apart.
constexpr double secondsBetweenFarthestZones = 26 * 3600.0;

void BXECalendarSource::didMake() {
    // A source hears of the new choice whether it was chosen or not: the one that lost it takes
    // its events back, the other fetches.
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUPrefDidChangeNotification, nullptr, [this](const NSNotification& change) {
        if (Value(change.userInfo)[kJEUPref] == kJEUPrefTessalineCalendarNotifications)
            mainQueue()->async(weakly(this, [this] { startAfresh(); }));
    });
    // A retry waits only after a failed fetch. The network's return then saves the rest of that
    // wait, which may be minutes, and causes no fetch at other times.
    NSNotificationCenter::defaultCenter().addObserver(this, kVRNReachabilityChangedNotification, nullptr, [this](auto&) {
        if (retry_.isWaiting()) fetchCalendarEventsIfNecessary();
    });
    fetchAfter(UIApplicationSignificantTimeChangeNotification);
    fetchAfter(UIApplicationWillEnterForegroundNotification);
    auto& link = BXRWearableService::sharedInstance();
    link.attachToEveryLink(this, [this, &link] { link.addConnectionListenerForMainQueue(strong(this)); });
}

void BXECalendarSource::fetchAfter(const char* notification) {
    NSNotificationCenter::defaultCenter().addObserver(this, notification, nullptr, [this](auto&) { fetchCalendarEventsIfNecessary(); });
}

/// At the edge of its reach, a watch does so all the time.
void BXECalendarSource::onPeerConnected() {
    // If the last fetch was 20 seconds ago, the next one waits the full 60 from now, not the
    // missing 40.
    const double delay = isTimeAgain(lastFetch_, secondsBetweenConnections) ? 0 : secondsBetweenConnections;
    afterConnection_.schedule(delay, weakly(this, [this] { fetchCalendarEventsIfNecessary(); }));
}

void BXECalendarSource::takeEventsBack() const { mirrorItems(area_, {}); }

/// A service may refuse an account for days.
void BXECalendarSource::takeBackWhatIsOver() const {
    // A failed fetch doesn't reach mirrorItems, so ended events are found here by the end stored
    // in their own bundles. An event that ends exactly now counts as over.
    const auto data = BXRWearableService::sharedInstance().dataService();
    if (!data) return;
    std::vector<std::string> over;
    for (const auto& record : data->itemsOf({area_})) {
        const auto event = record->dataItem()->dataBundle();
        if (event && valueInBundle(*event, "end")->valueLong() <= timestampMsecValue(Date::now()))
            over.push_back(record->dataItem()->path());
    }
    (void)data->deleteDataItemsWithAppKey(*appKeyProtoForHomeApp(), over);  // what the disk refuses goes with the next try
}

void BXECalendarSource::startAfresh() {
    // Raised here too, because fetchCalendarEventsIfNecessary may return before it counts.
    // Otherwise an answer still under way for the former account could put its events back after
    // they were taken.
    ++fetches_;
    retry_.stop();
    takeEventsBack();
    fetchCalendarEventsIfNecessary();
}

void BXECalendarSource::fetchCalendarEventsIfNecessary() {
    if (!BXRPairingManager::isPairedToTessalineDevice()) return;
    const int64_t chosen = BXRUserPreferences::defaultUserPreferences().valueForKey(kJEUPrefTessalineCalendarNotifications).int64();
    if (chosen != int64_t(choice_)) return takeEventsBack();  // the program may have ended before it heard of the choice
    const Date now = Date::now();
    lastFetch_ = now;
    // The length is that of this very day, 23 or 25 hours when the clocks change by one, so the
    // sum is the next midnight. At 15:00 the window runs from 15:00 to 24:00.
    const auto today = NSCalendar::currentCalendar().rangeOfUnit(NSCalendarUnitDay, now);
    // The number is taken before fetch runs, so a source may answer at once, as the account's does
    // when nobody is signed in.
    fetch(now, today.start + today.length, weakly(this, [this, number = ++fetches_](const Result<Events>& events) {
              if (number == fetches_) send(events);
          }));
}

/// Identifiers are other people's texts, and an event that repeats has one for all its times.
static std::string itemNameOfEvent(const WatchEvent& event) {
    // The start tells the times of a repeated event apart. A changed title keeps the name and so
    // replaces the item's content; a moved start gives a new name, and mirrorItems deletes the
    // item under the old one.
    return lowercaseHex(sha1(format("%@ %lld", event.identifier, timestampMsecValue(event.start))).substr(0, eventNameBytes));
}

// takeBackWhatIsOver reads "end" back in milliseconds, so its name and unit must stay the same in
// both places.
static Data payloadOfEvent(const WatchEvent& event) {
    const auto bundle = make<BFZDataBundle>();
    for (const auto& field : {BXRDataBundleUtil::buildStringFieldWithName("title", event.title),
                              BXRDataBundleUtil::buildLongFieldWithName("start", timestampMsecValue(event.start)),
                              BXRDataBundleUtil::buildLongFieldWithName("end", timestampMsecValue(event.end)),
                              BXRDataBundleUtil::buildBooleanFieldWithName("all_day", event.allDay),
                              BXRDataBundleUtil::buildStringFieldWithName("place", event.place)})
        bundle->fieldArray().add(field);
    return bundle->data();
}

void BXECalendarSource::send(const Result<Events>& events) {
    if (!events) {
        logError("The watch keeps the events that it has in %@: %@", area_, events.error().localizedDescription());
        takeBackWhatIsOver();
        return retry_.later(mainQueue(), weakly(this, [this] { fetchCalendarEventsIfNecessary(); }));
    }
    retry_.stop();
    // Events with the same identifier and start share a name, and the later one in the list wins.
    // An empty list is a valid answer and clears the area.
    std::map<std::string, Data> payloads;
    for (const WatchEvent& event : *events) payloads[itemNameOfEvent(event)] = payloadOfEvent(event);
    mirrorItems(area_, payloads);
}

// The phone's calendars

void BXEAppleCalendarController::didMake() {
    BXECalendarSource::didMake();
    fetchAfter(EKEventStoreChangedNotification);
}

static Result<std::vector<WatchEvent>> eventsOnThePhone(Date start, Date end) {
    const auto stored = make<EKEventStore>()->eventsMatching(start, end);
    if (!stored) return stored.error();
    std::vector<WatchEvent> events;
    // The fields go in by position, so this order must follow WatchEvent: identifier, title,
    // place, start, end, whole day.
    for (const EKEvent& event : *stored)
        events.push_back({event.eventIdentifier, event.title, event.location.value_or(""), event.startDate, event.endDate, event.allDay});
    return events;
}

void BXEAppleCalendarController::fetch(Date start, Date end, Fetched fetched) {
    EKEventStore::requestAccess([=](bool) {  // without it there are no events
        queueForUsersFiles()->async(withAnswer([=] { return eventsOnThePhone(start, end); }, fetched));
    });
}

// The account's calendar

void BXECalendarController::didMake() {
    BXECalendarSource::didMake();
    // A plain fetch wouldn't do: the former account's events must go at once, even if the new
    // account's answer is slow or fails.
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) { startAfresh(); });
}

/// A whole day begins at the phone's midnight.
static std::optional<Date> momentOf(const std::shared_ptr<PWXCalendarEventDateTime>& time) {
    // An exact moment comes first. A bare date such as 3 May becomes 3 May, 00:00 in the phone's
    // zone, read as Gregorian whatever calendar the user has set. With neither there is no moment,
    // and the caller decides what that means.
    if (!time) return std::nullopt;
    if (const auto moment = time->dateTime()) return moment->date();
    const auto day = time->date();
    if (!day) return std::nullopt;
    const ClockFields& fields = day->dateComponents();
    return NSCalendar::gregorian(NSTimeZone::defaultTimeZone())
        .dateFromComponents({.year = fields.year.value_or(1), .month = fields.month.value_or(1), .day = fields.day.value_or(1)});
}

static std::vector<WatchEvent> eventsOfReply(PWXCalendarEvents& reply, Date from, Date to) {
    std::vector<WatchEvent> events;
    for (const auto& event : reply.items()) {
        const auto start = event ? momentOf(event->start()) : std::nullopt;
        if (!start || event->status() == "cancelled") continue;
        const Date end = momentOf(event->end()).value_or(*start);
        // Keeps what overlaps the window. From 15:00 to midnight, a meeting from 14:00 to 15:00 is
        // dropped, one from 14:30 to 15:30 stays, and one that starts at midnight is left to the
        // next day.
        if (end <= from || *start >= to) continue;
        // start() can't be null here, since momentOf got a moment out of it.
        events.push_back({.identifier = event->identifier().value_or(""),
                          .title = event->summary().value_or(""),
                          .place = event->location().value_or(""),
                          .start = *start,
                          .end = end,
                          .allDay = !event->start()->dateTime()});
    }
    return events;
}

/// Events change without a word, and so does the user's password: who has lost the account elsewhere wants nothing of it on the watch.
void BXECalendarController::lookAgainLater() {
    // Each fetch for an account sets the next look, even if its query fails. The chain ends when
    // the watch is away, the account is gone or another calendar is chosen; the next trigger that
    // gets as far as the query begins it anew.
    nextLook_.schedule(secondsBetweenLooks, weakly(this, [this] {
                           const bool isConnected = BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateConnected;
                           if (isConnected) fetchCalendarEventsIfNecessary();  // else the watch's return leads to it
                       }));
}

void BXECalendarController::fetch(Date start, Date end, Fetched fetched) {
    const auto account = JEUAccount::currentAccount();
    // No account is an answer and not an error: the empty list makes send clear the area and stop
    // the retry.
    if (!account) return fetched(Events());
    lookAgainLater();
    const auto service = make<PWXServiceCalendar>();
    service->setAPIKey(BXRFlags::flags().calendarAPIKey());
    service->setAuthorizer(account->authorization());
    service->setShouldFetchNextPages(true);

    const auto query = PWXQueryCalendar::queryForEventsListWithCalendarId("primary");
    query->setAdditionalHTTPHeaders({{"X-Ios-Bundle-Identifier", NSBundle::mainBundle().bundleIdentifier}});
    // A whole day means its date, wherever the phone is. The service counts it by the calendar's zone, so it is asked for more.
    query->setTimeMin(PWXDateTime::dateTimeWithDate(start - secondsBetweenFarthestZones, NSTimeZone::defaultTimeZone()));
    // With 26 hours more on either side, tomorrow's events may come back too. eventsOfReply drops
    // them by the unwidened start and end, which the closure below has copied.
    query->setTimeMax(PWXDateTime::dateTimeWithDate(end + secondsBetweenFarthestZones, NSTimeZone::defaultTimeZone()));
    query->setSingleEvents(true);
    query->setOrderBy("startTime");
    service->executeQuery(query, [=](const auto&, const auto& object, const NSError& error) {
        if (error) return fetched(error);
        if (const auto reply = std::dynamic_pointer_cast<PWXCalendarEvents>(object)) return fetched(eventsOfReply(*reply, start, end));
        // An error makes send keep the events and try again, whereas an empty list would clear the
        // watch.
        fetched(NSError("BXECalendarController", 0, {{NSError::localizedDescriptionKey, "The reply is no list of events."}}));
    });
}

}  // namespace dulm
