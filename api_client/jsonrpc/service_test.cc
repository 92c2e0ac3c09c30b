#include <gmock/gmock.h>

#include "api_client/apis/services.h"
#include "api_client/testing/api_world.h"
#include "platform/system/notification_center.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

struct RPCWorld : APIWorld {
    explicit RPCWorld(int seed = 0) : APIWorld(seed) { service->setAuthorizer(fixedAuthorizer()); }
    std::shared_ptr<PWXService> service = make<PWXServiceCalendar>();
    std::shared_ptr<PWXServiceTicket> ticket;

    Outcome<PWXObject> execute(const std::shared_ptr<PWXQueryProtocol>& query) {
        Outcome<PWXObject> outcome;
        ticket = service->executeQuery(query, outcome.completion());
        run(10min);
        EXPECT_EQ(outcome.calls, ticket ? 1 : 0);
        return outcome;
    }
    static std::shared_ptr<PWXQueryCalendar> list(const char* calendar = "primary") {
        return PWXQueryCalendar::queryForEventsListWithCalendarId(calendar);
    }
    /// The calendar "3" has three pages of one event.
    static std::string pageFor(const Value& call) {
        const int64_t page = call["params"]["pageToken"].int64();
        const std::string next = page + 1 < call["params"]["calendarId"].int64() ? std::to_string(page + 1) : "";
        return format(R"({"id": "%@", "result": {"summary": "%d", "items": [{"id": "%d"}], "nextPageToken": "%@"}})", call["id"], page,
                      page, next);
    }
};

TEST(RPCService, SendsACallAndParsesItsResult) {
    RPCWorld world;
    world.alwaysAnswer(typedAnswer("application/json-rpc; charset=utf-8", R"({"result": {"items": [{"summary": "Lunch"}]}})"));
    world.service->setAPIKey("secret-key");
    world.service->setUserAgent("my app");
    world.service->setUrlQueryParameters({{"s", "a b"}});
    world.service->setAdditionalHTTPHeaders({{"X-A", "service"}, {"X-B", "service"}});
    const auto query = world.list();
    query->setSingleEvents(true);
    query->setTimeMin(PWXDateTime::dateTimeWithRFC3339String("2015-01-02T10:20:30+01:00"));
    query->setAdditionalHTTPHeaders({{"X-B", "query"}});
    query->setUrlQueryParameters({{"q", "1"}});
    Outcome<PWXObject> own;
    query->setCompletionBlock(own.completion());
    const auto outcome = world.execute(query);

    EXPECT_EQ(world.network.heard().at(0).url, "https://apis.quemba.test/rpc?prettyPrint=false&q=1&s=a+b");
    const ServerRequest request = world.lastRequest();
    EXPECT_EQ(request.method, "POST");
    EXPECT_EQ(parsedJSON(request.body),
              parsedJSON(R"({"jsonrpc": "2.0", "method": "calendar.events.list", "id": "pwx_1", "apiVersion": "v3",
        "params": {"calendarId": "primary", "singleEvents": true, "timeMin": "2015-01-02T10:20:30+01:00", "key": "secret-key"}})"));
    EXPECT_THAT(request.fields.at("User-Agent"), testing::MatchesRegex("my_app quemba-api-mkvt-client/2\\.0 .* hw/.* \\(gzip\\)"));
    const HTTPHeaderFields expected{{"Accept", "application/json-rpc"},
                                    {"Content-Type", "application/json-rpc; charset=utf-8"},
                                    {"Cache-Control", "no-cache"},
                                    {"Authorization", "Bearer secret-token"},
                                    {"X-A", "service"},
                                    {"X-B", "query"}};
    EXPECT_THAT(request.fields, testing::IsSupersetOf(expected));
    EXPECT_EQ(outcome.as<PWXCalendarEvents>()->items().at(0)->summary(), "Lunch");
    EXPECT_EQ(world.ticket->fetchedObject(), outcome.object);
    EXPECT_EQ(own.object, outcome.object);
    EXPECT_TRUE(query->completionBlock()) << "a copy ran";
    EXPECT_THAT(world.ticket->description(), testing::AllOf(HasSubstr("devKey:"), Not(HasSubstr("secret"))));
}

TEST(RPCService, TheCallObjectHasOnlyWhatThereIs) {
    RPCWorld world;
    const auto service = make<PWXService>();
    const auto body = make<PWXObject>();
    EXPECT_EQ(Value(service->rpcPayloadForMethodNamed("m", {}, body.get(), "i")),
              parsedJSON(R"({"jsonrpc": "2.0", "method": "m", "id": "i"})"));
    service->setAPIKey("service's");
    body->setJSONValue(1, "a");
    EXPECT_EQ(service->rpcPayloadForMethodNamed("m", Dictionary{{"key", "own"}}, body.get(), "i")["params"],
              parsedJSON(R"({"key": "own", "resource": {"a": 1}})"));
}

TEST(RPCService, TellsWhatWentWrong) {
    const struct {
        ServerAnswer answer;
        const char* domain;
        int64_t code;
        Value reason;
    } cases[] = {
        {JSONAnswer(R"({"error": {"code": 404, "message": "Gone"}})", 404), PWXJSONRPCErrorDomain, 404, "(Gone)"},
        {JSONAnswer(R"({"result": null, "error": {"code": -32601}})"), PWXJSONRPCErrorDomain, -32601},
        {JSONAnswer("{}", 403), PWXJSONRPCErrorDomain, 0},
        {typedAnswer("text/html", "<b>Oops", 500), BVKSessionFetcherStatusDomain, 500, "<b>Oops"},
        {JSONAnswer("", 304), BVKSessionFetcherStatusDomain, 304},
        {JSONAnswer("{", 500), "NSCocoaErrorDomain", 3840},
        {JSONAnswer("{"), "NSCocoaErrorDomain", 3840},
        {{.neverAnswers = true}, NSURLErrorDomain, NSURLErrorTimedOut},
        {typedAnswer("text/html", "Please log in to the hotel's network"), "", 0},
        {JSONAnswer("{}"), "", 0},
        {JSONAnswer(R"({"result": "bare"})"), "", 0},
    };
    for (auto& one : cases) {
        SCOPED_TRACE(one.answer.body);
        RPCWorld world;
        world.alwaysAnswer(one.answer);
        const auto outcome = world.execute(world.list());
        EXPECT_FALSE(outcome.object);
        EXPECT_EQ(outcome.error.domain(), one.domain);
        EXPECT_EQ(outcome.error.code(), one.code);
        EXPECT_EQ(propertyIn(outcome.error.userInfo(), NSError::localizedFailureReasonKey), one.reason);
    }
}

TEST(RPCService, BeginsNothingThatCannotBeSent) {
    RPCWorld world;
    const auto twice = world.list(), unwritable = world.list(), upload = world.list();
    unwritable->setQ("\xff");
    upload->setUploadParameters(PWXUploadParameters());  // the service has no URL for it
    const std::shared_ptr<PWXQueryProtocol> queries[] = {make<PWXQuery>(), make<PWXBatchQuery>(), unwritable, upload,
                                                         PWXBatchQuery::batchQueryWithQueries({twice, twice})};
    for (auto& query : queries) {
        world.execute(query);
        EXPECT_FALSE(world.ticket);
        EXPECT_FALSE(PWXService::waitForTicket(world.ticket, 1));
    }
    EXPECT_TRUE(world.network.heard().empty());
}

TEST(RPCService, PlainRequestsCarryTheKeyAndTheRightCondition) {
    const struct {
        const char *method, *ETag;
        std::optional<std::string> ifMatch, ifNoneMatch;
    } cases[] = {{"", "W/1", {}, "W/1"}, {"PUT", "1", "1", {}}, {"delete", "1", "1", {}}, {"PUT", "W/1", {}, {}}, {"POST", "1", {}, {}}};
    RPCWorld world;
    const NSURL url = NSURL::fromString("https://a.test/e");
    for (auto& one : cases) {
        const auto request = world.service->requestForURL(url, one.ETag, one.method);
        EXPECT_EQ(request->valueForHTTPHeaderField("If-Match"), one.ifMatch) << one.method;
        EXPECT_EQ(request->valueForHTTPHeaderField("If-None-Match"), one.ifNoneMatch) << one.method;
    }

    world.service->setAPIKey("k");
    world.service->setIsRESTDataWrapperRequired(true);
    world.alwaysAnswer(JSONAnswer(R"({"data": {"etag": "2"}})"));
    const auto event = PWXObject::objectWithJSON<PWXCalendarEvent>(Dictionary{{"etag", "1"}});
    const auto updated = PWXService::waitForTicket(world.service->fetchObjectByUpdatingObject(event, url, nullptr), 10);
    EXPECT_EQ(std::dynamic_pointer_cast<PWXCalendarEvent>(*updated)->ETag(), "2");
    EXPECT_EQ(world.lastRequest().target, "/e?key=k");
    EXPECT_EQ(world.lastRequest().body, R"({"data":{"etag":"1"}})");
    EXPECT_EQ(world.lastRequest().fields.value("If-Match"), "1");
    EXPECT_TRUE(PWXService::waitForTicket(world.service->fetchPublicObjectWithURL(url, nullptr, nullptr), 10));
    EXPECT_FALSE(world.lastRequest().fields.contains("Authorization"));
}

TEST(RPCService, EachMemberOfABatchHearsItsOwnOutcome) {
    RPCWorld world;
    world.alwaysAnswer(JSONAnswer(R"([{"id": "pwx_2", "error": {"code": 403, "data": [{"reason": "forbidden"}]}}, 7, {"result": {}},
        {"id": "pwx_1", "result": {"summary": "s"}}, {"id": "pwx_3", "result": null}])"));
    const auto batch = PWXBatchQuery::batchQueryWithQueries({world.list(), world.list(), PWXQuery::queryWithMethodName("m"), world.list()});
    Outcome<PWXObject> members[4];
    for (int i = 0; i < 4; ++i) batch->queries()[i]->setCompletionBlock(members[i].completion());
    const auto result = world.execute(batch).as<PWXBatchResult>();

    EXPECT_EQ(parsedJSON(world.lastRequest().body).getIf<Array>()->at(2)["method"], "m");
    EXPECT_EQ(members[0].as<PWXCalendarEvents>()->summary(), "s");
    EXPECT_EQ(PWXErrorObject::underlyingObjectForError(members[1].error)->data().at(0)->reason(), "forbidden");
    EXPECT_TRUE(members[2].calls == 1 && !members[2].object && !members[2].error);
    EXPECT_EQ(members[3].error, NSError(PWXServiceErrorDomain, -3000));
    EXPECT_THAT(result->description(), HasSubstr("(successes:2 failures:1)"));
    EXPECT_FALSE(batch->queries()[0]->completionBlock());

    world.alwaysAnswer(JSONAnswer(R"({"error": {"code": -32700}})"));
    batch->queries()[0]->setCompletionBlock(members[0].completion());
    EXPECT_EQ(world.execute(batch).error.code(), -32700);
    EXPECT_EQ(members[0].error.code(), -32700);
}

TEST(RPCService, FollowsPagesUpToTwentySeven) {
    for (const auto& [calendar, pages] : {std::pair("3", 3u), std::pair("30", 27u)}) {
        RPCWorld world;
        world.answer = [](const ServerRequest& request) { return JSONAnswer(RPCWorld::pageFor(parsedJSON(request.body))); };
        world.service->setShouldFetchNextPages(true);
        const auto events = world.execute(world.list(calendar)).as<PWXCalendarEvents>();
        ASSERT_EQ(events->items().size(), pages);
        for (size_t i = 0; i < pages; ++i) EXPECT_EQ(events->items()[i]->identifier(), std::to_string(i));
        EXPECT_EQ(events->summary(), std::to_string(pages - 1));
        EXPECT_EQ(world.ticket->objectFetcher()->comment(), format("calendar.events.list (page %u)", pages));
    }
}

TEST(RPCService, SignsAllPagesAsTheFirst) {
    RPCWorld world;
    world.answer = [&](const ServerRequest& request) {
        world.service->setAuthorizer(nullptr);  // the account has changed
        return JSONAnswer(RPCWorld::pageFor(parsedJSON(request.body)));
    };
    world.service->setShouldFetchNextPages(true);
    world.execute(world.list("3"));
    ASSERT_EQ(world.network.heard().size(), 3u);
    for (auto& heard : world.network.heard()) EXPECT_EQ(heard.request.fields.value("Authorization"), "Bearer secret-token");
}

TEST(RPCService, APageThatFailsFailsTheListAndMailIsNeverPaged) {
    RPCWorld world;
    world.service->setShouldFetchNextPages(true);
    world.answer = [](const ServerRequest& request) {
        const Value call = parsedJSON(request.body);
        return call["params"]["pageToken"] == "2" ? JSONAnswer("", 500) : JSONAnswer(RPCWorld::pageFor(call));
    };
    const auto outcome = world.execute(world.list("5"));
    EXPECT_TRUE(!outcome.object && outcome.error.code() == 500);

    world.alwaysAnswer(JSONAnswer(R"({"result": {"messages": [{}], "nextPageToken": "1"}})"));
    EXPECT_TRUE(world.execute(PWXQueryZirpo::queryForUsersMessagesList()).object);
    EXPECT_EQ(world.network.heard().size(), 4u);
}

TEST(RPCService, PagesOfABatchAreSentAsTheFirstWas) {
    RPCWorld world;
    world.answer = [](const ServerRequest& request) {
        const Value calls = parsedJSON(request.body);
        std::vector<std::string> answers;
        for (auto& call : *calls.getIf<Array>()) answers.push_back(RPCWorld::pageFor(call));
        return JSONAnswer("[" + join(answers, ",") + "]");
    };
    world.service->setShouldFetchNextPages(true);
    const auto batch = PWXBatchQuery::batchQueryWithQueries({world.list("1"), world.list("3")});
    batch->setShouldSkipAuthorization(true);
    const auto result = world.execute(batch).as<PWXBatchResult>();
    EXPECT_EQ(std::dynamic_pointer_cast<PWXCalendarEvents>(result->success("pwx_1"))->items().size(), 1u);
    EXPECT_EQ(std::dynamic_pointer_cast<PWXCalendarEvents>(result->success("pwx_2"))->items().size(), 3u);
    ASSERT_EQ(world.network.heard().size(), 3u);
    for (auto& heard : world.network.heard()) EXPECT_FALSE(heard.request.fields.contains("Authorization"));
}

TEST(RPCService, TheRetryBlockHasTheLastWord) {
    RPCWorld world;
    world.alwaysAnswer(JSONAnswer("", 503));
    std::vector<bool> suggestions;
    world.service->setRetryEnabled(true);
    world.service->setRetryBlock([&](auto&, bool suggested, auto&) {
        suggestions.push_back(suggested);
        return suggestions.size() < 2;
    });
    EXPECT_EQ(world.execute(world.list()).error.code(), 503);
    EXPECT_THAT(suggestions, ElementsAre(true, true));
    EXPECT_EQ(world.network.heard().size(), 2u);
}

TEST(RPCService, UploadsInChunksAndCanPause) {
    RPCWorld world;
    world.takeUpload(JSONAnswer(R"({"result": {"id": "sent"}})"));
    world.service->setRpcUploadURL(NSURL::fromString("https://a.test/upload"));
    world.service->setServiceUploadChunkSize(1000);
    std::vector<uint64_t> left;
    world.service->setUploadProgressBlock([&](auto&, uint64_t sent, uint64_t total) { left.push_back(total - sent); });
    auto upload = PWXUploadParameters::uploadParametersWithData(Data(std::string(120000, 'm')), "message/rfc822");
    upload.slug = "letter";
    Outcome<PWXObject> outcome;
    const auto ticket =
        world.service->executeQuery(PWXQueryZirpo::queryForUsersMessagesSendWithUploadParameters(upload), outcome.completion());
    world.run(1500ms);
    ticket->pauseUpload();
    world.run(1min);
    EXPECT_TRUE(ticket->isUploadPaused() && outcome.calls == 0);
    ticket->resumeUpload();
    world.run(1min);

    ASSERT_TRUE(outcome.object) << outcome.error.description();
    EXPECT_EQ(outcome.as<PWXZirpoMessage>()->identifier(), "sent");
    EXPECT_EQ(world.uploaded, upload.data->string());
    EXPECT_FALSE(left.empty());
    EXPECT_THAT(left, testing::IsSubsetOf({120000u, 70000u, 20000u, 0u})) << "a chunk's end may overtake its report";
    const auto heard = world.network.heard();
    EXPECT_EQ(heard[0].request.fields.value("Slug"), "letter");
    EXPECT_EQ(parsedJSON(heard[0].request.body)["method"], "zirpo.users.messages.send");
    EXPECT_EQ(heard[1].request.bodySize, 50000);
}

TEST(RPCService, NothingCallsBackAfterACancelAndNothingIsLeft) {
    for (const char* moment : {"", kPWXServiceTicketParsingStartedNotification, kPWXServiceTicketParsingStoppedNotification})
        for (int seed = 0; seed < seeds(10); ++seed) {
            RPCWorld world(seed);
            Outcome<PWXObject> outcome;
            std::weak_ptr<PWXServiceTicket> ticket = world.service->executeQuery(world.list(), outcome.completion());
            if (!*moment) ticket.lock()->cancelTicket();
            NSNotificationCenter::defaultCenter().addObserver(moment, nullptr, nullptr, [&](auto&) { ticket.lock()->cancelTicket(); });
            world.run(1min);
            EXPECT_EQ(outcome.calls, 0) << moment;
            EXPECT_TRUE(ticket.expired());
        }
}

TEST(RPCService, ACancelInsideOneCallbackSilencesTheOthers) {
    for (const bool isBatch : {false, true})
        for (const bool isCanned : {false, true}) {
            RPCWorld world;
            if (isCanned) world.service = PWXService::mockServiceWithFakedObject(nullptr, {});
            const auto first = world.list(), second = world.list();
            Outcome<PWXObject> later;
            first->setCompletionBlock([](auto& ticket, auto&&...) { ticket->cancelTicket(); });
            second->setCompletionBlock(later.completion());
            if (isBatch)
                world.service->executeQuery(PWXBatchQuery::batchQueryWithQueries({first, second}), later.completion());
            else
                world.service->executeQuery(first, later.completion());
            world.run(1min);
            EXPECT_EQ(later.calls, 0) << isBatch << isCanned;
        }
}

TEST(RPCService, ACallWhoseFetcherIsStoppedLetsGoOfItsService) {
    RPCWorld world;
    world.alwaysAnswer({.neverAnswers = true});
    const std::weak_ptr<PWXServiceTicket> ticket = world.service->executeQuery(world.list());
    const auto fetchers = world.service->fetcherService();
    const std::weak_ptr<PWXService> service = std::exchange(world.service, nullptr);
    world.run(1s);
    EXPECT_FALSE(ticket.expired());
    fetchers->stopAllFetchers();
    world.run(1s);
    EXPECT_TRUE(ticket.expired() && service.expired());
}

TEST(RPCService, CallsBackWhereItWasToldEvenIfNobodyHoldsTheService) {
    for (const int status : {200, 500})
        for (const std::string where : {"main", "fetcher's", "delegate"}) {
            RPCWorld world;
            world.alwaysAnswer(JSONAnswer("{}", status));
            const QueueRef queue = where == "main" ? mainQueue() : Queue::serial(where);
            if (where == "delegate") world.service->setDelegateQueue(queue);
            if (where == "fetcher's") world.service->fetcherService()->setCallbackQueue(queue);
            std::atomic<bool> wasThere = false;
            const std::weak_ptr<PWXService> service = world.service;
            std::exchange(world.service, nullptr)->executeQuery(world.list(), [&](auto&&...) { wasThere = queue->isCurrent(); });
            world.run(1min);
            EXPECT_TRUE(wasThere) << where << status;
            EXPECT_TRUE(service.expired());
        }
}

TEST(RPCService, CannedRepliesStayOffTheNetwork) {
    RPCWorld world;
    const auto canned = make<PWXObject>();
    world.service = PWXService::mockServiceWithFakedObject(canned, {});
    world.service->setRpcUploadURL(world.service->rpcURL());
    std::vector<uint64_t> steps;
    world.service->setUploadProgressBlock([&](auto&, uint64_t sent, uint64_t) { steps.push_back(sent); });
    auto upload = PWXUploadParameters::uploadParametersWithData(Data(std::string(10, 'x')), "text/plain");
    upload.shouldSendUploadOnly = true;
    EXPECT_EQ(world.execute(PWXQueryZirpo::queryForUsersMessagesSendWithUploadParameters(upload)).object, canned);
    EXPECT_THAT(steps, ElementsAre(4, 8, 10));

    const auto silent = world.list();
    silent->setTestBlock([](auto&, auto&) {});
    EXPECT_EQ(PWXService::waitForTicket(world.service->executeQuery(silent), 1).error(), NSError(PWXServiceErrorDomain, -3001));
    EXPECT_TRUE(world.network.heard().empty());
}

}  // namespace
}  // namespace dulm
