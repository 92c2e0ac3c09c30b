// Whatever a server says to either client, single or batch: every completion is called once, and every field of the result can be
// read. And any text can be read as a date-time.
#include "api_client/apis/services.h"
#include "api_client/common/json_values.h"
#include "api_client/rest/service.h"
#include "api_client/testing/api_world.h"
#include "api_client/testing/notes.api.h"

using namespace dulm;

namespace {

/// Turns the input into choices, so that most replies are nearly right.
struct Choices {
    std::string_view rest;

    // Uses up one byte per choice: byte 7 among 4 gives 3. Once the input is empty every choice is
    // 0, which is why the first alternative in each list below should be a harmless one. The count
    // must not be 0.
    size_t below(size_t count) { return rest.empty() ? 0 : uint8_t(std::exchange(rest, rest.substr(1)).front()) % count; }
    template <class T>
    T oneOf(std::initializer_list<T> all) {
        return all.begin()[below(all.size())];
    }
    std::string bytes() {
        const size_t count = below(24);
        // May ask for more than is left and then takes the remainder.
        return std::string(std::exchange(rest, rest.substr(std::min(count, rest.size()))).substr(0, count));
    }
    std::string requestID() { return oneOf({"pwx_1", "pwx_2", "pwxd_1", "pwxd_2", ""}); }

    std::string json(int depth = 0) {
        // From depth 6 on only the two plain forms are left, which bounds the recursion. Above
        // that, form 2 is an array and forms 3 to 5 are objects.
        const size_t form = below(depth < 6 ? 6 : 2);
        if (form == 0) return oneOf({"{}", "null", "7", "-1e99", "true", "\"t\"", "\"1.5\"", "\"2015-01-02T10:20:30-00:00\""});
        if (form == 1)
            return '"' + std::string(oneOf({"calendar#event", "calendar#events", "api#channel", "notes#drawing", "pwx_1"})) + '"';
        std::vector<std::string> members(below(4) + 1);
        for (auto& member : members) {
            const char* key = oneOf({"result", "items", "notes", "nextPageToken", "kind", "id", "error", "code", "message", "data", "start",
                                     "dateTime", "attendees", "parent", "extra", "edited"});
            // Keys are drawn independently, so an object may have the same key twice.
            member = form == 2 ? json(depth + 1) : format("\"%@\":%@", key, json(depth + 1));
        }
        return format(form == 2 ? "[%@]" : "{%@}", join(members, ","));
    }
    // Depth 6 makes the kind a plain value, never a nested one.
    std::string page() { return format(R"({"nextPageToken":"t","items":%@,"notes":%@,"kind":%@})", json(), json(), json(6)); }
    std::string result() { return below(2) ? page() : json(); }
    // Listing "result" twice makes errors the rarer case.
    std::string answer() { return format(R"({"id":"%@","%@":%@})", requestID(), oneOf({"result", "result", "error"}), result()); }
    std::string part() {
        const std::string head = below(4) ? oneOf({"HTTP/1.1 200 OK", "HTTP/1.1 204 No\r\nA: b", "HTTP/1.1 500", ""}) : bytes();
        // The "B" in the delimiter has to match the boundary that reply() declares for forms 3 and
        // 4.
        return format("\r\n--B\r\nContent-ID: response-%@\r\n\r\n%@\r\n\r\n%@", requestID(), head, below(4) ? result() : bytes());
    }

    ServerAnswer reply() {
        const int status = oneOf({200, 200, 200, 200, 204, 304, 401, 503});
        const size_t form = below(7);
        if (form == 0) return JSONAnswer(result(), status);
        if (form == 1) return JSONAnswer(answer(), status);
        if (form == 2) return JSONAnswer(format("[%@,%@,%@]", answer(), answer(), json()), status);
        if (form <= 4) return typedAnswer("multipart/mixed; boundary=B", part() + part() + "\r\n--B--\r\n", status);
        const char* type = oneOf({"application/json", "multipart/mixed; boundary=-", "multipart/mixed; boundary=", "text/html"});
        // Form 6 sends all remaining input as the body without using it up, so later replies draw
        // on the same bytes.
        return typedAnswer(type, form == 5 ? bytes() : std::string(rest), status);
    }
};

void readEverything(const Value& value) {
    if (auto* array = value.getIf<Array>())
        for (auto& one : *array) readEverything(one);
    const auto object = value.object<APIObject>();
    if (!object) return;
    // Taken before any getter runs, so that the comparison at the end notices a getter that writes
    // to the JSON.
    const Value before = object->JSON();
    for (auto& property : object->apiClass().allDeclaredProperties()) readEverything(object->valueForKey(property));
    for (auto& other : object->additionalProperties()) readEverything(other.second);
    // Goes through the typed accessors as well, down to turning the start's date-time into a date.
    if (const auto events = value.object<PWXCalendarEvents>())
        for (auto& event : events->items())
            if (const auto start = event->start(); start && start->dateTime()) start->dateTime()->date();
    // The text is dropped; the call stands before the comparison so that it is covered by it too.
    object->description();
    if (object->JSON() != before) fail("reading changed an object");
}

template <class Batch, class Service, class MakeQuery>
void callAndCount(APIWorld& world, Service& service, bool isBatch, MakeQuery makeQuery) {
    // The first two count the completions of the queries themselves, the third the one passed to
    // executeQuery.
    int calls[3] = {};
    auto counting = [&](int which) {
        return [&calls, which](auto&, auto& object, auto&) {
            ++calls[which];
            readEverything(object);
        };
    };
    // Built for a single call too, which then executes only the first member; the second one's
    // completion must stay at 0 calls.
    const auto batch = Batch::batchQueryWithQueries({makeQuery(), makeQuery()});
    for (int i : {0, 1}) batch->queries()[i]->setCompletionBlock(counting(i));
    // Lets a "nextPageToken" in a reply lead to further requests, so that merging pages is tried
    // as well.
    service.setShouldFetchNextPages(true);
    service.setAuthorizer(fixedAuthorizer());
    if (isBatch)
        service.executeQuery(batch, counting(2));
    else
        service.executeQuery(batch->queries()[0], counting(2));
    world.run(1h);
    if (calls[0] != 1 || calls[1] != int(isBatch) || calls[2] != 1) fail("a completion wasn't called exactly once");
    if (UIApplication::sharedApplication().backgroundTasks()) fail("a background task was left");
}

template <class DateTime>
void readDateTime(const std::string& text) {
    const auto value = DateTime::dateTimeWithRFC3339String(text);
    // Called only to see that it copes with any text; the date isn't compared with anything.
    value.date();
    if (value.milliseconds() < 0 || value.milliseconds() > 999) fail("a fraction that is none: " + text);
    // What the value writes must be readable again, though the two values needn't be equal.
    DateTime::dateTimeWithRFC3339String(value.RFC3339String());
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(bytes), size);
    Choices choices{input};
    APIWorld world(int(choices.below(256)));
    // Each reply uses up at least one byte while there are any. After that it is "{}" with status
    // 200, which has no next page, so the paging comes to an end.
    world.answer = [&](auto&) { return choices.reply(); };
    // 0 and 1 call the calendar service, 2 and 3 the notes service; the odd ones send a batch.
    const size_t call = choices.below(4);
    if (call < 2) {
        callAndCount<PWXBatchQuery>(world, *make<PWXServiceCalendar>(), call % 2,
                                    [] { return PWXQueryCalendar::queryForEventsListWithCalendarId("c"); });
    } else {
        const auto service = make<PWXDService>(notesClassesByKind());
        service->setRootURLString("https://a.test/");
        callAndCount<PWXDBatchQuery>(world, *service, call % 2, [] { return NotesQuery::queryForList("f"); });
    }

    std::string few;
    // Maps each byte to one of 14 characters that occur in date-times, so byte 10 and byte 24 both
    // give "T". Random bytes would seldom get past the first digits.
    for (const uint8_t byte : input.substr(0, 48)) few += "00199995-:T.+Z"[byte % 14];
    // The prefixes are valid beginnings, which takes the parser on to the month or to the seconds,
    // fraction and offset.
    for (const std::string& text : {std::string(input), few, "2015-" + few, "2015-01-02T10:20:" + few}) {
        readDateTime<PWXDateTime>(text);
        readDateTime<PWXDDateTime>(text);
    }
    // The decoded data is dropped, as the call only has to return for any input.
    DataFromWebSafeBase64String(input);
    return 0;
}
