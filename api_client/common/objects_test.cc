/*
 * Checks how model objects and queries of both clients behave on top of their JSON: typed reading,
 * writing through children, the choice of a class by kind, lists, patches, equality, archives and
 * copies. The tests parse a small JSON text into an object, use its accessors and compare the
 * resulting JSON with a parsed text. `rpc` makes objects of the one client and `note` those of the
 * other, whose classes come from a resolver. The fixture is built anew for each test, and with it
 * the simulated world.
 */
#include <gmock/gmock.h>

#include "api_client/apis/services.h"
#include "api_client/testing/api_world.h"
#include "api_client/testing/notes.api.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::EndsWith;

struct Objects : testing::Test {
    SimulatedWorld world;
    template <class T>
    std::shared_ptr<T> rpc(const char* json) {
        return PWXObject::objectWithJSON<T>(parsedJSON(json));
    }
    std::shared_ptr<Note> note(const char* json) {
        return PWXDObject::objectWithJSON<Note>(parsedJSON(json), make<PWXDObjectClassResolver>(notesClassesByKind()));
    }
};

// The JSON is compared last, after `start` and `attendees` have been turned into objects inside
// it. It must still come out as plain values, with "7" as a text and the lower-case "t" and "z"
// untouched.
TEST_F(Objects, FieldsUseTheirKeysAndReadingChangesNothing) {
    const char* json = R"({"id": "e1", "etag": "t", "description": "d", "sequence": "7", "recurrence": ["a", "b"],
        "start": {"date": "2015-01-02"}, "updated": "2015-01-02t10:20:30.000z", "attendees": [{"self": true}, {}]})";
    const auto event = rpc<PWXCalendarEvent>(json);
    EXPECT_EQ(event->identifier(), "e1");
    EXPECT_EQ(event->ETag(), "t");
    EXPECT_EQ(event->descriptionProperty(), "d");
    EXPECT_EQ(event->sequence(), Number(7));
    EXPECT_THAT(event->recurrence(), ElementsAre("a", "b"));
    EXPECT_FALSE(event->start()->date()->hasTime());
    EXPECT_FALSE(event->start()->dateTime());
    EXPECT_TRUE(event->updated()->isUniversalTime());
    EXPECT_TRUE(event->attendees().at(0)->selfProperty()->boolean());
    EXPECT_EQ(event->JSON(), parsedJSON(json));
}

// Children are shared, not copied, so the expected JSON shows what was written through them after
// they had been read or set.
TEST_F(Objects, AChildWritesIntoItsParent) {
    const auto event = rpc<PWXCalendarEvent>(R"({"start": {"timeZone": "UTC"}, "attendees": [{"email": "a"}], "summary": "s"})");
    EXPECT_EQ(event->start(), event->start());
    // Setting none removes the key, and the emptied dictionary stays as "start": {}.
    event->start()->setTimeZone(std::nullopt);
    // `attendees()` returns a new vector, but its pointers lead to the objects in the event's
    // JSON, so the write isn't lost with the vector.
    event->attendees()[0]->setOptional(true);
    const auto reminder = make<PWXCalendarEventReminder>();
    event->setReminders(make<PWXCalendarEventReminders>());
    event->reminders()->setOverrides({reminder});
    // Set after the reminder went into the list: the event holds the object itself and shows the
    // 10.
    reminder->setMinutes(10);
    // Has to be made before the next line changes the summary. The copy is deep: it keeps "s" and
    // the 10 minutes while the original moves on to "shared" and 20.
    const auto copy = copyOf(event);
    // An object of another class over the same storage, so its summary is the event's summary.
    PWXObject::objectWithJSONOf<PWXCalendarCalendar>(*event)->setSummary("shared");

    EXPECT_EQ(event->JSON(), parsedJSON(R"({"start": {}, "attendees": [{"email": "a", "optional": true}], "summary": "shared",
        "reminders": {"overrides": [{"minutes": 10}]}})"));
    reminder->setMinutes(20);
    EXPECT_EQ(copy->reminders()->overrides()[0]->minutes(), Number(10));
    EXPECT_EQ(copy->summary(), "s");
}

// The text says no more than "+09:00". That the date-time read back equals the one with the named
// zone shows that the object was stored, and that it turns into text when the JSON is asked for.
TEST_F(Objects, ADateTimeThatWasSetKeepsItsZone) {
    const auto time = PWXDateTime::dateTimeWithDate(Date::since1970(0), NSTimeZone::timeZoneWithName("Asia/Tokyo"));
    const auto event = make<PWXCalendarEvent>();
    event->setCreated(time);
    EXPECT_EQ(event->created(), time);
    EXPECT_EQ(event->JSON(), parsedJSON(R"({"created": "1970-01-01T09:00:00+09:00"})"));
}

// Numbers are taken from texts as well as from JSON numbers. The largest unsigned 64-bit value
// shows that the way there doesn't lead through a double, which would round it.
TEST_F(Objects, ScalarsAlsoComeAsTexts) {
    const auto one = note(R"({"size": "-5", "version": "18446744073709551615", "weight": "0.5", "rank": 2, "count": "1.5", "pinned": 1})");
    EXPECT_EQ(one->size(), -5);
    EXPECT_EQ(one->version(), UINT64_MAX);
    EXPECT_EQ(one->weight(), 0.5f);
    EXPECT_EQ(one->rank(), 2.0);
    EXPECT_EQ(one->count(), Number(1.5));
    EXPECT_TRUE(one->pinned());
}

TEST_F(Objects, WhatHasTheWrongTypeReadsAsAbsent) {
    const auto one =
        note(R"({"text": 5, "size": {}, "count": [], "edited": 3, "parent": "p", "pinnedBy": null, "reminders": [1, "2015-01-02"]})");
    EXPECT_FALSE(one->text() || one->size() || one->count() || one->edited() || one->parent() || one->pinnedBy());
    // The 1 is no date and is left out of the vector, so positions here may differ from those in
    // the JSON.
    EXPECT_EQ(one->reminders().size(), 1u);
    // Both `pinnedBy` and `extra` read as absent through a field; a null and a missing key differ
    // just here.
    EXPECT_TRUE(one->JSONValueForKey("pinnedBy").value().isNull());
    EXPECT_FALSE(one->JSONValueForKey("extra").has_value());
}

// A known kind beats the declared class, an unknown or missing kind falls back to it, and with
// neither there is no object.
TEST_F(Objects, AKindChoosesTheClass) {
    auto classOf = [](const char* json, const APIClass* declared, Surrogates surrogates = {}) {
        const auto object = PWXObject::objectForJSON(parsedJSON(json), declared, std::make_shared<Surrogates>(surrogates));
        return object ? object->isa().name() : "none";
    };
    EXPECT_EQ(classOf(R"({"kind": "api#channel"})", nullptr), "PWXCalendarChannel");
    EXPECT_EQ(classOf(R"({"kind": "calendar#event"})", &PWXCalendarAcl::classTable), "PWXCalendarEvent");
    EXPECT_EQ(classOf(R"({"kind": "mine"})", &PWXCalendarAcl::classTable), "PWXCalendarAcl");
    EXPECT_EQ(classOf("{}", &PWXCalendarAcl::classTable), "PWXCalendarAcl");
    EXPECT_EQ(classOf("{}", nullptr), "none");
    // The registration changes what "mine" means, so the check that this kind is unknown has to
    // come before it.
    PWXObject::registerObjectClassForKind(PWXZirpoDraft::classTable, "mine");
    EXPECT_EQ(classOf(R"({"kind": "mine"})", nullptr), "PWXZirpoDraft");
    // Surrogates are applied after the kind has chosen: "mine" leads to the draft class, and that
    // is replaced by the label class.
    EXPECT_EQ(classOf(R"({"kind": "mine"})", nullptr, {{&PWXZirpoDraft::classTable, &PWXZirpoLabel::classTable}}), "PWXZirpoLabel");

    // The same kind makes a `Drawing` of `parent` but leaves `pinnedBy` an `Author`. `extra` holds
    // an array, whose dictionaries become objects by their kinds.
    const auto one =
        note(R"({"parent": {"kind": "notes#drawing"}, "pinnedBy": {"kind": "notes#drawing"}, "extra": [{"kind": "notes#note"}]})");
    EXPECT_EQ(one->parent()->isa().name(), "Drawing");
    EXPECT_EQ(one->valueForKey("pinnedBy").object<NSObject>()->isa().name(), "Author");
    EXPECT_TRUE(one->extra().getIf<Array>()->at(0).object<Note>());
}

// `read` casts to the field's class without a check, so an object of the claimed class would be
// used as something it isn't.
TEST_F(Objects, AFieldHasItsDeclaredClassWhateverKindTheServerClaims) {
    const auto event = rpc<PWXCalendarEvent>(R"({"creator": {"kind": "calendar#acl", "email": "a"}})");
    EXPECT_EQ(event->creator()->email(), "a");
    event->creator()->setEmail("b");
    EXPECT_EQ(event->JSON()["creator"]["email"], "b");
}

TEST_F(Objects, OpenMaps) {
    const auto colors = rpc<PWXCalendarColors>(R"({"calendar": {"1": {"background": "#fff"}}, "new": {"a": 1}})");
    EXPECT_EQ(colors->calendar()->additionalPropertyForName("1")->background(), "#fff");
    EXPECT_TRUE(colors->calendar()->additionalProperties().at("1").object<PWXCalendarColorDefinition>());
    EXPECT_THAT(colors->additionalJSONKeys(), ElementsAre("new"));
    // The "?" marks a key that the class doesn't declare.
    EXPECT_THAT(colors->description(), EndsWith("{calendar:{1} new?:{a}}"));
}

TEST_F(Objects, Lists) {
    const auto events = rpc<PWXCalendarEvents>(R"({"items": [{"id": "a", "start": {"timeZone": "z"}}, {"id": null}, {"id": "a"}]})");
    // Two items have the ID "a"; the first one is found, and the null ID between them does no
    // harm.
    EXPECT_EQ(events->itemForIdentifier("a"), events->itemAtIndex(0));
    EXPECT_EQ(events->itemAtIndex(2), events->items().at(2));
    EXPECT_FALSE(events->itemAtIndex(3));
    // A null value matches items without the key path: the second and third have no `start`.
    EXPECT_EQ(objectsFromArray(events->items(), Value(), "start.timeZone").size(), 2u);
    EXPECT_EQ(firstObjectFromArray(events->items(), "z", "start.timeZone"), events->items()[0]);
    EXPECT_EQ(rpc<PWXResultArray>(R"([{"id": "m"}])")->itemsWithItemClass<PWXZirpoMessage>().at(0)->identifier(), "m");

    // Here a bad index raises, where `itemAtIndex` gives null. The message tells a list that was
    // never set from one that is too short.
    const auto notes = make<NoteList>();
    EXPECT_THAT([&] { notes->objectAtIndexedSubscript(1); },
                testing::ThrowsMessage<NSException>(EndsWith("index 1 beyond bounds (NoteList property \"notes\" is nil)")));
    notes->setNotes({make<Note>()});
    EXPECT_TRUE(notes->objectAtIndexedSubscript(0));
    EXPECT_THROW(notes->objectAtIndexedSubscript(1), NSException);
}

// A patch leaves out what is equal, has null for what is gone and goes down into dictionaries, so
// `d` keeps just its `y`. An array that differs is taken whole.
TEST_F(Objects, PatchesAndFieldLists) {
    const auto before = note(R"({"a": 1, "c": 3, "d": {"x": 1, "y": 2}, "e": [1]})");
    const auto after = note(R"({"a": 1, "b": 2, "d": {"x": 1, "y": 3}, "e": [1, 2]})");
    EXPECT_EQ(patchObjectFromOriginal(after, *before)->JSON(), parsedJSON(R"({"b": 2, "c": null, "d": {"y": 3}, "e": [1, 2]})"));
    EXPECT_FALSE(patchObjectFromOriginal(after, *after));
    // Names are sorted ignoring case. A dictionary's members are joined by "/", those of an
    // array's objects stand in parentheses, and an empty array or a null isn't listed.
    EXPECT_EQ(note(R"({"a": 1, "B": {"c": 1, "d": "t"}, "e": [{"f": 1}], "g": [], "h": null, "i": [1]})")->fieldsDescription(),
              "a,B/c,B/d,e(f),i");
}

TEST_F(Objects, EqualityAndArchives) {
    const char* json = R"({"id": "m", "payload": {"parts": [{"parts": [{"partId": "deep"}]}]}, "raw": null})";
    const auto message = rpc<PWXZirpoMessage>(json);
    EXPECT_EQ(message->payload()->parts()[0]->parts()[0]->partId(), "deep");
    // By now one side holds objects where the other still has plain dictionaries, and they must be
    // equal all the same. The base class equals the message class here, a sibling class doesn't.
    EXPECT_TRUE(equal(message, rpc<PWXObject>(json)));
    EXPECT_FALSE(equal(message, rpc<PWXZirpoThread>(json)));
    EXPECT_FALSE(equal(message, make<PWXZirpoMessage>()));

    APIObject::allowInArchives(PWXZirpoMessage::classTable);
    EXPECT_TRUE(equal(NSKeyedUnarchiver::unarchivedObject(*NSKeyedArchiver::archivedData(message))->object<PWXZirpoMessage>(), message));
}

TEST_F(Objects, QueriesTakeIDsAndSoDoTheirCopies) {
    const auto query = PWXQueryZirpo::queryForUsersMessagesGet();
    query->setIdentifier("m");
    const auto copy = std::dynamic_pointer_cast<PWXQueryZirpo>(query->copy());
    query->setIdentifier("changed");
    EXPECT_EQ(copy->requestID(), "pwx_1");
    EXPECT_EQ(copy->JSON(), parsedJSON(R"({"id": "m"})"));
    EXPECT_EQ(PWXQuery::nextRequestID(), "pwx_3");
    EXPECT_THAT(copy->description(), EndsWith("{method:zirpo.users.messages.get params:(id)}"));
    // The other client counts its requests on its own, so it begins at 1 after several IDs were
    // given out above.
    EXPECT_EQ(NotesQuery::queryForList("f")->requestID(), "pwxd_1");

    EXPECT_FALSE(PWXQuery::queryWithMethodName(""));
    EXPECT_FALSE(PWXDQuery::queryWithPathURITemplate("", "GET", {}));
    // Without its body object there is no query, but missing IDs just leave the JSON unset, hence
    // the null below.
    EXPECT_FALSE(PWXQueryCalendar::queryForEventsInsertWithObject(nullptr, "primary"));
    EXPECT_TRUE(PWXQueryCalendar::queryForEventsGetWithCalendarId(std::nullopt, std::nullopt)->JSON().isNull());
}

}  // namespace
}  // namespace dulm
