/*
 * Drives PWXDService from executeQuery to the callback against a scripted server, comparing the
 * exact requests sent and the outcomes heard. Most tests script an answer, run a query through
 * RESTWorld::execute and then look at the last request. Targets and bodies are compared as whole
 * strings, so a change in parameter order, escaping or line breaks shows up. The cancellation and
 * lifetime tests repeat over many seeds and look at what is left over: callbacks, background tasks
 * and references to tickets.
 */
#include "api_client/rest/service.h"

#include <gmock/gmock.h>

#include "api_client/testing/api_world.h"
#include "api_client/testing/notes.api.h"
#include "platform/system/notification_center.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Gives each path setting a different text, so that a request's target shows which settings went
// into it.
struct RESTWorld : APIWorld {
    explicit RESTWorld(int seed = 0) : APIWorld(seed) {
        service->setRootURLString("https://a.test/");
        service->setServicePath("v1/");
        service->setBatchPath("batch");
        service->setSimpleUploadPath("simple/");
        service->setResumableUploadPath("resumable/");
        service->setAuthorizer(fixedAuthorizer());
    }
    std::shared_ptr<PWXDService> service = make<PWXDService>(notesClassesByKind());
    // Kept after execute so that a test can inspect it; null when the service refused to begin.
    std::shared_ptr<PWXDServiceTicket> ticket;

    Outcome<PWXDObject> execute(const std::shared_ptr<PWXDQueryProtocol>& query) {
        Outcome<PWXDObject> outcome;
        ticket = service->executeQuery(query, outcome.completion());
        run(2min);
        // The contract in one line: a ticket means exactly one callback, and no ticket means none,
        // not even with an error.
        EXPECT_EQ(outcome.calls, ticket ? 1 : 0);
        EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0u);
        return outcome;
    }
    static std::shared_ptr<NotesQuery> update(std::optional<PWXDUploadParameters> upload = {}, const char* text = "hi") {
        return NotesQuery::queryForUpdate(PWXDObject::objectWithJSON<Note>(Dictionary{{"text", text}}), "n", upload);
    }
    // Builds a multipart reply from pairs of content ID and raw message. An empty ID writes an
    // unrelated header instead, and messages go in untouched, so a test can pass malformed ones.
    static ServerAnswer batchAnswer(const std::vector<std::pair<std::string, std::string>>& parts) {
        std::string body;
        for (auto& [id, message] : parts) body += "\r\n--XYZ\r\n" + (id.empty() ? "A: b" : "Content-ID: " + id) + "\r\n\r\n" + message;
        // The leading space and the capitals are deliberate: the service has to recognise the type
        // regardless.
        return typedAnswer(" Multipart/Mixed; boundary=XYZ", body + "\r\n--XYZ--\r\n");
    }
};

TEST(RESTService, SendsAQueryAndParsesItsResult) {
    RESTWorld world;
    // The second note has a kind, which must make it a Drawing although the list holds notes.
    world.alwaysAnswer(JSONAnswer(R"({"notes": [{"text": "a"}, {"kind": "notes#drawing"}]})"));
    world.service->setAPIKey("k");
    world.service->setPrettyPrintQueryParameterNames({"prettyPrint", "pp"});
    // Each entry tests one rule: Z sorts after tags because case is ignored, pageToken yields to
    // the query's property, own yields to the query's additional parameter, and the empty array
    // leaves no trace.
    world.service->setAdditionalURLQueryParameters({{"Z", true}, {"pageToken", "service's"}, {"own", "service's"}, {"none", Array()}});
    const auto query = NotesQuery::queryForList("my/folder");
    query->setTags({"x y", "z"});
    query->setPageToken("query's");
    query->setAdditionalURLQueryParameters({{"own", 1}});
    std::vector<std::string> order;
    query->setCompletionBlock([&](auto&&...) { order.push_back(format("query's on %@", Queue::current()->label)); });
    // The query's own callback queue must win over the service's, which is the main queue by
    // default.
    query->executionParameters().callbackQueue = Queue::serial("own");
    NSNotificationCenter::defaultCenter().addObserver(std::nullopt, nullptr, nullptr, [&](const NSNotification& notification) {
        // The prefix matches both the Started and the Stopped notification and filters out other
        // names.
        if (notification.name.starts_with("kPWXDServiceTicketSt")) order.push_back(notification.name);
    });
    const auto notes = world.execute(query).as<NoteList>()->notes();

    const ServerRequest request = world.lastRequest();
    // The slash inside the folder name is escaped, so it stays a single path segment. The key
    // follows Z because it is added after the sorting.
    EXPECT_EQ(request.target, "/v1/folders/my%2Ffolder/notes?own=1&pageToken=query%27s&prettyPrint=false&tags=x%20y&tags=z&Z=true&key=k");
    EXPECT_EQ(request.method, "GET");
    EXPECT_EQ(request.fields.value("Content-Type"), "application/json; charset=utf-8");
    EXPECT_EQ(request.fields.value("Authorization"), "Bearer secret-token");
    EXPECT_THAT(request.fields.at("User-Agent"), HasSubstr(" quemba-api-mkvt-client/3.0 "));
    EXPECT_EQ(notes.at(0)->text(), "a");
    EXPECT_EQ(notes.at(1)->isa().name(), "Drawing");
    // The stop is announced only after the callback has run.
    EXPECT_THAT(order, ElementsAre(kPWXDServiceTicketStartedNotification, "query's on own", kPWXDServiceTicketStoppedNotification));
    // The service ran a copy, so the original can be stripped while the call still used its block
    // and its queue.
    EXPECT_TRUE(query->isQueryInvalid() && !query->completionBlock() && !query->hasExecutionParameters());
}

TEST(RESTService, SendsABodyWithItsConditionAndNoTokenWhereThatIsForbidden) {
    RESTWorld world;
    // Works both ways: the body goes out inside "data", and the reply's "data" is unwrapped before
    // parsing.
    world.service->setDataWrapperRequired(true);
    world.service->setExactUserAgent("My QUEMBA-api-mkvt-client");
    world.alwaysAnswer(JSONAnswer(R"({"data": {"text": "stored"}})"));
    const auto query = world.update();
    // The etag has two effects: it stays in the body, and it becomes the If-Match header.
    query->bodyObject()->setJSONValue("7", "etag");
    // The fixture has set an authorizer, so a missing header shows that the query's wish was
    // heeded.
    query->setShouldSkipAuthorization(true);
    EXPECT_EQ(world.execute(query).as<Note>()->text(), "stored");
    EXPECT_EQ(world.lastRequest().body, R"({"data":{"etag":"7","text":"hi"}})");
    EXPECT_EQ(world.lastRequest().fields.value("If-Match"), "7");
    EXPECT_EQ(world.lastRequest().fields.value("User-Agent"), "My QUEMBA-api-mkvt-client");
    EXPECT_FALSE(world.lastRequest().fields.contains("Authorization"));
}

// Contrasts two refusals. A single query whose body fails still gets a ticket and an error,
// whereas a batch that can't be written gets no ticket at all.
TEST(RESTService, SendsNothingWhenTheBodyCannotBeMade) {
    RESTWorld world;
    auto missing = PWXDUploadParameters::uploadParametersWithFileURL(NSURL::fileURL("/no/such/file"), "text/plain");
    missing.shouldUploadWithSingleRequest = true;
    // The byte 0xff can't occur in UTF-8, so the text can't be written as JSON.
    EXPECT_EQ(world.execute(world.update({}, "\xff")).error.code(), 3840);
    EXPECT_EQ(world.execute(world.update(missing)).error.code(), NSFileManager::ReadNoSuchFile);
    const auto twice = world.update();
    // An empty batch, the same query twice, and a sound member beside one whose body fails.
    for (auto& members : {PWXDBatchQuery::Queries{}, {twice, twice}, {twice, world.update({}, "\xff")}}) {
        world.execute(PWXDBatchQuery::batchQueryWithQueries(members));
        EXPECT_FALSE(world.ticket);
        // Without a ticket this returns false at once and doesn't use up the second.
        EXPECT_FALSE(PWXDService::waitForTicket(world.ticket, 1));
    }
    EXPECT_TRUE(world.network.heard().empty());
}

// An error object in the reply outranks the HTTP status: 409 is reported although the status is
// 404. Without one the status itself is the error. Broken JSON in a successful reply is an error
// too, while an empty 204 or an HTML page gives neither object nor error.
TEST(RESTService, TellsWhatWentWrong) {
    const struct {
        ServerAnswer answer;
        const char* domain;
        int64_t code;
    } cases[] = {
        {JSONAnswer(R"({"error": {"code": 409, "details": [{"@type": "t"}]}})", 404), PWXDErrorObjectDomain, 409},
        {JSONAnswer("{}", 403), BVKSessionFetcherStatusDomain, 403},
        {typedAnswer("text/html", "Oops", 500), BVKSessionFetcherStatusDomain, 500},
        {JSONAnswer("{"), "NSCocoaErrorDomain", 3840},
        {JSONAnswer("", 204), "", 0},
        {typedAnswer("text/html", "Welcome"), "", 0},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(one.answer.body);
        RESTWorld world;
        world.alwaysAnswer(one.answer);
        const auto outcome = world.execute(world.update());
        EXPECT_FALSE(outcome.object);
        EXPECT_EQ(outcome.error.domain(), one.domain);
        EXPECT_EQ(outcome.error.code(), one.code);
        // Only the first case carries an error object whose details can be read.
        if (one.code != 409) continue;
        EXPECT_EQ(PWXDErrorObject::underlyingObjectForError(outcome.error)->details().at(0)->type(), "t");
    }
}

TEST(RESTService, UploadsInOneRequestFromAnySource) {
    RESTWorld world;
    const std::string path = pathAppending(NSFileManager::defaultManager().temporaryFolder(), "picture");
    const Data bytes(std::string("pixels"));
    ASSERT_TRUE(NSFileManager::defaultManager().write(bytes, path));
    const auto handle = *NSFileHandle::open(path, NSFileHandle::Open::Reading);
    for (auto upload : {PWXDUploadParameters::uploadParametersWithData(bytes, "image/png"),
                        PWXDUploadParameters::uploadParametersWithFileURL(NSURL::fileURL(path), "image/png"),
                        PWXDUploadParameters::uploadParametersWithFileHandle(handle, "image/png")}) {
        // The same upload is sent twice in each round, so for the file handle the second read must
        // again give all the bytes, wherever the first one stopped.
        upload.shouldUploadWithSingleRequest = true;
        world.execute(world.update(upload));
        EXPECT_EQ(world.lastRequest().target, "/simple/v1/notes/n?uploadType=multipart");
        EXPECT_EQ(world.lastRequest().fields.value("Content-Type"), "multipart/related; boundary=END_OF_PART");
        EXPECT_EQ(world.lastRequest().body,
                  "\r\n--END_OF_PART\r\nContent-Type: application/json; charset=utf-8\r\n\r\n{\"text\":\"hi\"}"
                  "\r\n--END_OF_PART\r\nContent-Type: image/png\r\n\r\npixels\r\n--END_OF_PART--\r\n");

        // Now the note's JSON is left out, and the media becomes the whole body under its own
        // content type.
        upload.shouldSendUploadOnly = true;
        const auto query = world.update(upload);
        // The override drops "simple/", "v1/" and the query's own path at once.
        query->setSimpleUploadPathURITemplateOverride("media/{noteId}");
        world.execute(query);
        EXPECT_EQ(world.lastRequest().target, "/media/n?uploadType=media");
        EXPECT_EQ(world.lastRequest().fields.value("Content-Type"), "image/png");
        EXPECT_EQ(world.lastRequest().body, "pixels");
    }
}

TEST(RESTService, UploadsResumablyAndDownloads) {
    RESTWorld world;
    world.takeUpload(JSONAnswer(R"({"id": "n"})"));
    // 100000 bytes in chunks of 60000 make two chunks, 60000 and 40000. With the request that
    // opens the upload, that gives the three requests expected below.
    world.service->setServiceUploadChunkSize(60000);
    const auto upload = PWXDUploadParameters::uploadParametersWithData(Data(std::string(100000, 'p')), "image/png");
    const auto query = world.update(upload);
    std::vector<uint64_t> left;
    query->executionParameters().uploadProgressBlock = [&](auto&, uint64_t sent, uint64_t total) {
        EXPECT_TRUE(isMainThread());
        left.push_back(total - sent);
    };
    EXPECT_EQ(world.execute(query).as<Note>()->identifier(), "n");
    EXPECT_EQ(world.network.heard().at(0).url, "https://a.test/resumable/v1/notes/n");
    EXPECT_EQ(world.network.heard().size(), 3u);
    EXPECT_EQ(world.uploaded, upload.data->string());
    EXPECT_FALSE(left.empty());
    // What can be left is everything, 40000 after the first chunk, or nothing. A subset is enough
    // because a report may be missed.
    EXPECT_THAT(left, testing::IsSubsetOf({100000u, 40000u, 0u})) << "a chunk's end may overtake its report";

    // Deliberately broken JSON: a download must hand over the bytes unparsed, where an ordinary
    // query would fail with 3840.
    world.alwaysAnswer(JSONAnswer("{not parsed"));
    // Set to show that downloads don't get the parameter; the target below has only alt=media.
    world.service->setPrettyPrintQueryParameterNames({"prettyPrint"});
    const auto download = NotesQuery::queryForList("f");
    download->setDownloadAsDataObjectType("media");
    // Has an effect only together with the download type set above; it puts "download/" in front
    // of the service path.
    download->setUseMediaDownloadService(true);
    EXPECT_EQ(copyOf(world.execute(download).as<PWXDDataObject>())->data().string(), "{not parsed");
    EXPECT_EQ(world.lastRequest().target, "/download/v1/folders/f/notes?alt=media");
}

TEST(RESTService, FollowsPagesUpToTwentySix) {
    RESTWorld world;
    int page = 0;
    // Each answer offers a further page, so only the service's own limit can end the series.
    world.answer = [&](auto&) {
        ++page;
        return JSONAnswer(format(R"({"notes": [{"size": %d}], "nextPageToken": "after%d"})", page, page));
    };
    world.service->setShouldFetchNextPages(true);
    const auto notes = world.execute(NotesQuery::queryForList("f")).as<NoteList>()->notes();
    ASSERT_EQ(notes.size(), 26u);
    for (int i = 0; i < 26; ++i) EXPECT_EQ(notes[i]->size(), i + 1);
    // The first request has no token, so page 26 is the one asked for with the token from page 25.
    EXPECT_EQ(world.lastRequest().target, "/v1/folders/f/notes?pageToken=after25");
    EXPECT_EQ(world.ticket->objectFetcher()->comment(), "notes.list, page 26");

    const auto once = NotesQuery::queryForList("f");
    // The query's setting wins over the service's, so one page is fetched although its answer
    // names another.
    once->executionParameters().shouldFetchNextPages = false;
    EXPECT_EQ(world.execute(once).as<NoteList>()->notes().size(), 1u);
}

TEST(RESTService, ABatchIsOneMultipartRequest) {
    RESTWorld world;
    world.service->setAPIKey("k");
    world.service->setAdditionalURLQueryParameters({{"s", "1"}});
    const auto list = NotesQuery::queryForList("f");
    // In its part the query's Content-Type gives way to application/json, while a-Header is passed
    // on.
    list->setAdditionalHTTPHeaders({{"Content-Type", "text/plain"}, {"a-Header", "1"}});
    world.execute(PWXDBatchQuery::batchQueryWithQueries({list, world.update()}));
    // The service's parameter and the key appear here alone; the request lines inside the parts
    // have neither.
    EXPECT_EQ(world.lastRequest().target, "/batch?s=1&key=k");
    EXPECT_EQ(world.lastRequest().fields.value("Content-Type"), "multipart/mixed; boundary=END_OF_PART");
    // Content IDs count from 1 in the order of the queries. A part without a body states length 0,
    // and {"text":"hi"} is 13 bytes.
    EXPECT_EQ(world.lastRequest().body,
              "\r\n--END_OF_PART\r\nContent-ID: pwxd_1\r\nContent-Transfer-Encoding: binary\r\nContent-Type: application/http\r\n\r\n"
              "GET /v1/folders/f/notes\r\na-Header: 1\r\nContent-Length: 0\r\nContent-Type: application/json\r\n\r\n"
              "\r\n--END_OF_PART\r\nContent-ID: pwxd_2\r\nContent-Transfer-Encoding: binary\r\nContent-Type: application/http\r\n\r\n"
              "PUT /v1/notes/n\r\nContent-Length: 13\r\nContent-Type: application/json\r\n\r\n{\"text\":\"hi\"}\r\n--END_OF_PART--\r\n");
}

TEST(RESTService, EachMemberOfABatchHearsItsOwnOutcome) {
    const struct {
        const char *contentID, *message;
        int64_t code;
        Value detail;
        bool hasObject = false;
    } cases[] = {
        {"response-pwxd_1", "HTTP/1.1 200 OK\r\nA: b\r\nC: d\r\n\r\n{\"text\": \"t\"}", 0, {}, true},
        {"pwxd_1", "HTTP/1.1 200 OK\r\nA: b\r\n\r\n{\"text\": \"t\"}", 0, {}, true},
        {"pwxd_1", "HTTP/1.1 204 No Content\r\n\r\n", 0},
        {"pwxd_1", "HTTP/1.1 200 OK\r\n\r\n{\"error\": {\"code\": 9, \"message\": \"no\"}}", 9, "no"},
        {"pwxd_1", "HTTP/1.1 404 Not Found\r\nA: b\r\n\r\n{}", -3002, "Not Found"},
        {"pwxd_1", "HTTP/1.1 404\r\nA: b\r\n\r\n{}", -3002, "<unknown>"},
        {"pwxd_1", "nonsense\r\n\r\n{}", -3002, "???"},
        {"pwxd_1", "HTTP/1.1 500 Oops\r\n\r\n", -3001},
        {"pwxd_1", "HTTP/1.1 200 OK", -3001},
        {"pwxd_1", "HTTP/1.1 200 OK\r\n\r\n{", 3840},
        {"", "HTTP/1.1 200 OK\r\n\r\n{}", -3000},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(one.message);
        RESTWorld world;
        // The second member's answer comes first, so answers have to be matched by ID and not by
        // position.
        world.alwaysAnswer(world.batchAnswer({{"response-pwxd_2", "HTTP/1.1 200 OK\r\n\r\n{}"}, {one.contentID, one.message}}));
        const auto batch = PWXDBatchQuery::batchQueryWithQueries({world.update(), NotesQuery::queryForList("f")});
        Outcome<PWXDObject> member;
        batch->queries()[0]->setCompletionBlock(member.completion());
        // The neighbour's success must not depend on what happened to the first member.
        EXPECT_EQ(world.execute(batch).as<PWXDBatchResult>()->success("pwxd_2")->isa().name(), "NoteList");
        // The member's own block runs once, in addition to the completion of the batch.
        EXPECT_EQ(member.calls, 1);
        EXPECT_EQ(member.error.code(), one.code);
        EXPECT_EQ(Value(member.error.userInfo())["error"], one.detail);
        EXPECT_EQ(member.as<Note>() != nullptr, one.hasObject);
    }
}

TEST(RESTService, MergesThePagesOfABatchMemberByMember) {
    RESTWorld world;
    const std::string more = "HTTP/1.1 200 OK\r\n\r\n{\"notes\": [{}], \"nextPageToken\": \"t\"}";
    const std::string last = "HTTP/1.1 200 OK\r\n\r\n{\"notes\": [{}]}";
    world.answer = [&](const ServerRequest& request) {
        // The first round carries no token yet: members 1 and 2 are offered another page, and
        // member 3 is finished.
        if (request.body.find("pageToken=t") == std::string::npos)
            return world.batchAnswer({{"pwxd_1", more}, {"pwxd_2", more}, {"pwxd_3", last}});
        // A finished member must not be asked again in the second round.
        EXPECT_THAT(request.body, testing::Not(HasSubstr("pwxd_3")));
        // Member 1 ends well, member 2 fails on its second page, and the unknown ID must be
        // ignored.
        return world.batchAnswer({{"pwxd_1", last}, {"pwxd_2", "HTTP/1.1 500 Oops\r\n\r\n{}"}, {"stranger", last}});
    };
    world.service->setShouldFetchNextPages(true);
    const auto batch = make<PWXDBatchQuery>();
    for (const char* folder : {"a", "b", "c"}) batch->addQuery(NotesQuery::queryForList(folder));
    const auto result = world.execute(batch).as<PWXDBatchResult>();
    // One note from each of the two pages, merged into a single list.
    EXPECT_EQ(std::dynamic_pointer_cast<NoteList>(result->success("pwxd_1"))->notes().size(), 2u);
    // A failure on a later page makes the whole member a failure; its first page isn't reported as
    // a success.
    EXPECT_TRUE(result->failures().contains("pwxd_2") && !result->success("pwxd_2"));
    EXPECT_EQ(std::dynamic_pointer_cast<NoteList>(result->success("pwxd_3"))->notes().size(), 1u);
}

TEST(RESTService, ARetryBlockEnablesRetriesAndIsAskedOnTheCallbackQueue) {
    RESTWorld world;
    world.alwaysAnswer(JSONAnswer("", 503));
    int asked = 0;
    const auto query = world.update();
    // Switched off on purpose: the mere presence of a block must enable retries.
    query->executionParameters().retryEnabled = false;
    // Agrees twice and refuses the third time, which makes three requests. Asked on another thread
    // it would refuse at once, and the count below would be 1.
    query->executionParameters().retryBlock = [&](auto&&...) { return isMainThread() && ++asked < 3; };
    EXPECT_EQ(world.execute(query).error.code(), 503);
    EXPECT_EQ(world.network.heard().size(), 3u);
}

// The seed also picks the notification at which the cancel comes, so the runs spread it over the
// whole life of a call that fetches page after page.
TEST(RESTService, ACancelAtAnyMomentSilencesTheCallAndLeavesNothing) {
    for (int seed = 0; seed < seeds(150); ++seed) {
        RESTWorld world(seed);
        world.alwaysAnswer(JSONAnswer(R"({"notes": [{}], "nextPageToken": "t"})"));
        world.service->setShouldFetchNextPages(true);
        Outcome<PWXDObject> outcome;
        auto ticket = world.service->executeQuery(NotesQuery::queryForList("f"), outcome.completion());
        int notifications = seed;  // of tickets and fetchers: they come all along the way
        // Stays 1 if the call ends before the chosen notification arrives, since an undisturbed
        // call must have called back once.
        int callsAtCancel = 1;
        // Observed on the main queue, where the callbacks run too, so the cancel falls before or
        // after a callback and not beside it.
        NSNotificationCenter::defaultCenter().addObserver(std::nullopt, nullptr, mainQueue(), [&](auto&) {
            if (notifications-- != 0) return;
            ticket->cancelTicket();
            callsAtCancel = outcome.calls;
        });
        world.run(1min);
        // No callback may come after the cancel, whether or not one had come before it.
        EXPECT_EQ(outcome.calls, callsAtCancel) << seed;
        EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0u) << seed;
        // The observer captures the ticket by reference, so the local variable should be the one
        // owner left.
        EXPECT_EQ(ticket.use_count(), 1) << seed;
    }
}

TEST(RESTService, ACancelInsideOneCallbackSilencesTheOthers) {
    RESTWorld world;
    const auto first = world.update(), second = world.update();
    Outcome<PWXDObject> later;
    first->setCompletionBlock([](auto& ticket, auto&&...) { ticket->cancelTicket(); });
    // The second member and the batch report to the same outcome, so a zero there covers both.
    second->setCompletionBlock(later.completion());
    world.service->executeQuery(PWXDBatchQuery::batchQueryWithQueries({first, second}), later.completion());
    world.run(1min);
    EXPECT_EQ(later.calls, 0);
    EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0u);
}

// These uploads aren't marked for a single request, so making the body doesn't touch the media.
// The call gets a ticket, and the missing source has to surface later as an error.
TEST(RESTService, AResumableUploadWithNothingToReadFails) {
    for (auto& upload : {PWXDUploadParameters::uploadParametersWithFileURL(NSURL::fileURL("/no/such/file"), "text/plain"),
                         PWXDUploadParameters::uploadParametersWithFileHandle(nullptr, "text/plain")}) {
        RESTWorld world;
        world.takeUpload(JSONAnswer("{}"));
        EXPECT_TRUE(world.execute(world.update(upload)).error) << upload.fileURL.description();
    }
}

TEST(RESTService, ACallThatNobodyHoldsLastsOverPagesAndChunksButNotBeyondTheProcess) {
    for (int seed = 0; seed < seeds(20); ++seed) {
        // Declared outside the block so that it can be checked once the world is gone.
        std::weak_ptr<PWXDServiceTicket> unanswered;
        {
            RESTWorld world(seed);
            world.takeUpload(JSONAnswer("{}"));
            world.service->setServiceUploadChunkSize(50000);
            world.service->setShouldFetchNextPages(true);
            Outcome<PWXDObject> outcome;
            const auto upload = PWXDUploadParameters::uploadParametersWithData(Data(std::string(60000, 'p')), "image/png");
            // Only a weak reference is kept, so the call has to keep itself alive over both
            // chunks, 50000 and 10000 bytes.
            const std::weak_ptr<PWXDServiceTicket> uploading = world.service->executeQuery(world.update(upload), outcome.completion());
            world.run(1min);
            world.alwaysAnswer(JSONAnswer(R"({"notes": [{}], "nextPageToken": "t"})"));
            const std::weak_ptr<PWXDServiceTicket> paging =
                world.service->executeQuery(NotesQuery::queryForList("f"), outcome.completion());
            world.run(1min);
            EXPECT_EQ(outcome.calls, 2);
            // Having called back, each call must let go of its ticket, or the self-reference would
            // be a leak.
            EXPECT_TRUE(uploading.expired() && paging.expired());

            world.alwaysAnswer({.neverAnswers = true});
            unanswered = world.service->executeQuery(world.update());
            // Gives the request time to get under way, so that the world ends with a call still
            // waiting.
            world.run(1s);
        }
        EXPECT_TRUE(unanswered.expired());
    }
}

TEST(RESTService, ABackgroundTaskCoversTheCallbacks) {
    RESTWorld world;
    bool wasCovered = false;
    // Read inside the callback: the identifier must still be set there, so the background task may
    // end only afterwards.
    world.service->executeQuery(world.update(), [&](auto& ticket, auto&&...) { wasCovered = ticket->backgroundTaskIdentifier(); });
    world.run(1min);
    EXPECT_TRUE(wasCovered);
}

TEST(RESTService, ACannedErrorPassesTheRetryBlock) {
    RESTWorld world;
    const NSError error("Mine", 7);
    // Replaces the fixture's service together with its paths and authorizer; the mock brings its
    // own root URL.
    world.service = PWXDService::mockServiceWithFakedObject(nullptr, error);
    std::vector<bool> suggestions;
    world.service->setRetryBlock([&](auto&, bool suggested, auto&) {
        suggestions.push_back(suggested);
        // Agreeing has no effect on a canned error: the block is asked once, with no retry
        // suggested, and the call still ends with that error.
        return true;
    });
    EXPECT_EQ(world.execute(world.update()).error, error);
    EXPECT_THAT(suggestions, ElementsAre(false));
    EXPECT_TRUE(world.network.heard().empty());
}

}  // namespace
}  // namespace dulm
