// The aim: a reply's objects, with every field read, cost at most twice what its JSON alone costs.
#include <benchmark/benchmark.h>

#include "api_client/apis/calendar.api.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/json.h"

namespace dulm {
namespace {

std::string replyOfAThousandEvents() {
    std::vector<std::string> events;
    for (int i = 0; i < 1000; ++i)
        events.push_back(format(
            R"({"kind":"calendar#event","etag":"\"28%d\"","id":"event%d","status":"confirmed","sequence":2,"iCalUID":"event%d@example.test",)"
            R"("htmlLink":"https://calendar.example.test/event?eid=%d","created":"2015-01-02T10:20:30.000Z","updated":"2015-01-03T10:20:30.250Z",)"
            R"("summary":"Weekly planning with the team","description":"Bring last week's figures and the open questions.","location":"Room 4",)"
            R"("creator":{"email":"ada@example.test","displayName":"Ada"},"organizer":{"email":"ada@example.test","self":true},)"
            R"("start":{"dateTime":"2015-06-03T09:00:00+02:00","timeZone":"Europe/Zurich"},"end":{"dateTime":"2015-06-03T10:00:00+02:00"},)"
            R"("attendees":[{"email":"ada@example.test","self":true,"responseStatus":"accepted"},)"
            R"({"email":"ben@example.test","displayName":"Ben","optional":true,"responseStatus":"needsAction"}],)"
            R"("reminders":{"useDefault":false,"overrides":[{"method":"popup","minutes":10}]}})",
            i, i, i, i));
    return R"({"kind":"calendar#events","items":[)" + join(events, ",") + "]}";
}

// Calls the getters from left to right through a fold over the comma operator, and hands each
// result to DoNotOptimize so that the compiler can't drop the read. A null pointer is skipped,
// which allows for parts that an event lacks, as these lack originalStartTime.
template <class Object, class... Getters>
void readFields(const Object& object, Getters... getters) {
    if (object) (benchmark::DoNotOptimize(((*object).*getters)()), ...);
}

// A template because creators, organizers and attendees need not share a class; each has to offer
// these four getters.
template <class Person>
void readPerson(const std::shared_ptr<Person>& person) {
    readFields(person, &Person::displayName, &Person::email, &Person::identifier, &Person::selfProperty);
}

// The event must not be null: creator() and the calls after it go straight through the pointer.
void readEvent(const std::shared_ptr<PWXCalendarEvent>& event) {
    using E = PWXCalendarEvent;
    using A = PWXCalendarEventAttendee;
    using T = PWXCalendarEventDateTime;
    readFields(event, &E::anyoneCanAddSelf, &E::attachments, &E::attendeesOmitted, &E::colorId, &E::created, &E::descriptionProperty,
               &E::endTimeUnspecified, &E::ETag, &E::extendedProperties, &E::gadget, &E::guestsCanInviteOthers, &E::guestsCanModify,
               &E::guestsCanSeeOtherGuests, &E::conferenceLink, &E::htmlLink, &E::iCalUID, &E::identifier, &E::kind, &E::location,
               &E::locked, &E::privateCopy, &E::recurrence, &E::recurringEventId, &E::sequence, &E::source, &E::status, &E::summary,
               &E::transparency, &E::updated, &E::visibility);
    readPerson(event->creator());
    readPerson(event->organizer());
    for (auto& time : {event->start(), event->end(), event->originalStartTime()}) readFields(time, &T::date, &T::dateTime, &T::timeZone);
    for (auto& attendee : event->attendees()) {
        readPerson(attendee);
        readFields(attendee, &A::additionalGuests, &A::comment, &A::optional, &A::organizer, &A::resource, &A::responseStatus);
    }
    // The loop over the overrides has no null check of its own, so the reply must give its events
    // a "reminders" object.
    const auto reminders = event->reminders();
    readFields(reminders, &PWXCalendarEventReminders::useDefault);
    for (auto& one : reminders->overrides()) readFields(one, &PWXCalendarEventReminder::method, &PWXCalendarEventReminder::minutes);
}

void parsingAlone(benchmark::State& state) {
    RealWorld world;
    // Made before the timed loop, so that its cost isn't counted.
    const std::string reply = replyOfAThousandEvents();
    for (auto _ : state) benchmark::DoNotOptimize(valueFromJson(reply));
}
BENCHMARK(parsingAlone)->Unit(benchmark::kMillisecond);

void parsingAndReadingEveryField(benchmark::State& state) {
    RealWorld world;
    const std::string reply = replyOfAThousandEvents();
    for (auto _ : state) {
        // Parses again in each pass, so the time includes the work that parsingAlone measures, and
        // also the release of the objects at the end of the pass. With no default class given, the
        // reply's kind must lead to PWXCalendarEvents, or the cast in the next line gives null.
        const auto result = PWXObject::objectForJSON(*valueFromJson(reply), nullptr, nullptr);
        for (auto& event : std::dynamic_pointer_cast<PWXCalendarEvents>(result)->items()) readEvent(event);
    }
}
BENCHMARK(parsingAndReadingEveryField)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace dulm
