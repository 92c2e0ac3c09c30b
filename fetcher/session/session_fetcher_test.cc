#include "fetcher/session/session_fetcher.h"

#include <gmock/gmock.h>

#include "fetcher/session/fetcher_service.h"
#include "fetcher/testing/begin_and_stop.h"
#include "fetcher/testing/outcome.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/notification_center.h"
#include "platform/url/server/http_server.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct FetcherFixture {
    SimulatedWorld world;
    ScriptedServer& servers = ScriptedServer::install();

    std::shared_ptr<Outcome> begin(const std::shared_ptr<BVKSessionFetcher>& fetcher) { return beginFetch(fetcher); }
    Outcome fetch(const std::shared_ptr<BVKSessionFetcher>& fetcher, Duration atMost = 3600s) {
        return finishFetch(world, fetcher, atMost);
    }
    std::vector<double> waits() {  // between the requests that the servers heard, in seconds
        std::vector<double> all;
        const auto heard = servers.heard();
        for (size_t i = 1; i < heard.size(); ++i) all.push_back(seconds(heard[i].at - heard[i - 1].at));
        return all;
    }
    std::string notifications;
    NSNotificationCenter::Token listenTo(const std::shared_ptr<BVKSessionFetcher>& fetcher) {
        return NSNotificationCenter::defaultCenter().addObserver({}, fetcher, nullptr, [this](auto& notification) {
            notifications += notification.name.substr(sizeof("kBVKSessionFetcher") - 1, notification.name.size() - 30) + " ";
        });
    }
};

ServerAnswer ok(const std::string& body = "fine") { return {.body = body}; }

TEST(SessionFetcher, FetchesFromARealServer) {
    RealWorld world;
    auto server = make<HTTPServer>([](auto& request) { return ServerAnswer{.body = request.method + " " + request.body}; });
    auto service = make<BVKSessionFetcherService>();
    std::vector<std::string> answers;
    for (int i = 0; i < 20; ++i) {
        auto fetcher = service->fetcherWithURLString(server->url("/"));
        fetcher->setBodyData(Data("body " + std::to_string(i % 2)));
        fetcher->beginFetchWithCompletionHandler([&](auto& data, auto&) { answers.push_back(data.value_or(Data()).string()); });
    }
    EXPECT_TRUE(world.runUntil([&] { return answers.size() == 20; }));
    EXPECT_EQ(std::count(answers.begin(), answers.end(), "POST body 1"), 10);
    EXPECT_LT(server->connections(), 20);  // they are used again
}

TEST(SessionFetcher, WhatAServiceSetsForOneSpeaksForNobodyElse) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.fields = {{"Set-Cookie", "SID=ada"}}}));
    const auto service = make<BVKSessionFetcherService>();
    for (int i = 0; i < 2; ++i) {
        f.fetch(service->fetcherWithURLString("https://quemba.test/"));
        f.fetch(BVKSessionFetcher::fetcherWithURLString("https://quemba.test/"));
    }
    for (const auto& heard : f.servers.heard()) EXPECT_EQ(heard.request.fields.value("Cookie"), std::nullopt);
}

TEST(SessionFetcher, SaysWhatWentWrong) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.status = 404, .body = "gone"}));
    const Outcome missing = f.fetch(BVKSessionFetcher::fetcherWithURLString("https://quemba.test/x"));
    EXPECT_EQ(missing.error, NSError(BVKSessionFetcherStatusDomain, 404, {{"data", Data(std::string("gone"))}}));
    EXPECT_EQ(missing.text(), "gone");

    const Outcome nothing = f.fetch(make<BVKSessionFetcher>());
    EXPECT_EQ(nothing.error, NSError(BVKSessionFetcherErrorDomain, -1, {{NSURLErrorFailingURLStringErrorKey, "(missing URL)"}}));

    f.servers.failOn("https://lost.test/", NSURLErrorNetworkConnectionLost);
    EXPECT_EQ(f.fetch(BVKSessionFetcher::fetcherWithURLString("https://lost.test/")).error.code(), NSURLErrorNetworkConnectionLost);

    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/x");
    fetcher->setBodyFileURL(NSURL::fileURL("/nowhere"));
    EXPECT_EQ(f.fetch(fetcher).error.domain(), "NSCocoaErrorDomain");
}

TEST(SessionFetcher, ASecondBeginIsRefusedAndTheFirstGoesOn) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.body = "fine", .delay = 2s}));
    auto service = make<BVKSessionFetcherService>();
    auto fetcher = service->fetcherWithURLString("https://quemba.test/");
    const auto first = f.begin(fetcher);
    f.world.run(1s);
    const auto second = f.begin(fetcher);
    f.world.run(500ms);
    EXPECT_EQ(second->error.code(), BVKSessionFetcherErrorCannotBegin);
    EXPECT_EQ(service->numberOfRunningFetchers(), 1);
    f.world.run(1s);
    EXPECT_EQ(first->text(), "fine");
    EXPECT_EQ(service->numberOfFetchers(), 0);
}

TEST(SessionFetcher, AStoppedFetchIsSilent) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.body = "fine", .delay = 2s}));
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    const auto token = f.listenTo(fetcher);
    const auto outcome = f.begin(fetcher);
    f.world.run(1s);
    EXPECT_TRUE(fetcher->isFetching());
    fetcher->stopFetching();
    f.world.run(5s);
    EXPECT_EQ(outcome->calls, 0);
    EXPECT_FALSE(fetcher->isFetching());
    EXPECT_EQ(f.notifications, "Started Stopped ");
    const std::weak_ptr<BVKSessionFetcher> gone = fetcher;
    fetcher = nullptr;
    NSNotificationCenter::defaultCenter().removeObserver(token.get());
    EXPECT_TRUE(gone.expired());
}

// Trying again

TEST(SessionFetcher, WaitsLongerBeforeEachRetry) {
    FetcherFixture f;
    int requests = 0;
    f.servers.on("https://quemba.test/", [&](auto&) { return ++requests <= 5 ? ServerAnswer{.status = 502} : ok(); });
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    const auto token = f.listenTo(fetcher);
    fetcher->setRetryEnabled(true);
    fetcher->setMinRetryInterval(1.5);
    EXPECT_EQ(f.fetch(fetcher).text(), "fine");
    EXPECT_THAT(f.waits(), ElementsAre(1.5, 3, 6, 12, 24));
    EXPECT_EQ(f.notifications.substr(0, 60), "Started RetryDelayStarted Stopped RetryDelayStopped Started ");
}

TEST(SessionFetcher, GivesUpInTheEnd) {
    struct {
        const char* what;
        bool hasBody;
        const char* retryAfter;
        size_t retries;
    } cases[] = {{"GET", false, "", 6},
                 {"POST", true, "", 9},
                 {"asked for no wait at all", false, "0", 6},
                 {"asked for a date in the past", false, "Mon, 05 Jan 2015 10:00:00 GMT", 6},
                 {"asked to come back at once, for ever", false, "1", 180},
                 {"asked for more than the ceiling", false, "100", 1},
                 {"asked for more than anybody waits", false, "3600", 0}};
    for (auto& c : cases) {
        FetcherFixture f;
        ServerAnswer busy{.status = 503};
        if (*c.retryAfter) busy.fields.emplace_back("retry-after", c.retryAfter);
        f.servers.on("https://quemba.test/", always(busy));
        auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        if (c.hasBody) fetcher->setBodyData(Data(std::string("x")));
        fetcher->setRetryEnabled(true);
        fetcher->setMinRetryInterval(1.5);
        const NSError error = f.fetch(fetcher).error;
        EXPECT_EQ(f.waits().size(), c.retries) << c.what;
        EXPECT_EQ(error.code(), 503) << c.what;
        EXPECT_EQ(Value(error.userInfo())[kBVKSessionFetcherNumberOfRetriesDoneKey].int64(), c.retries) << c.what;
    }
}

TEST(SessionFetcher, WaitsAsLongAsTheServerAsks) {
    const std::vector<std::pair<std::string, std::string>> ways[] = {
        {{"Retry-After", "5"}},
        {{"Date", "Sun, 06 Nov 1994 08:49:37 GMT"}, {"Retry-After", "Sun, 06 Nov 1994 08:49:42 GMT"}},  // our clock is ahead
    };
    for (auto& fields : ways) {
        FetcherFixture f;
        int requests = 0;
        f.servers.on("https://quemba.test/", [&](auto&) { return ++requests <= 2 ? ServerAnswer{.status = 503, .fields = fields} : ok(); });
        auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        fetcher->setRetryEnabled(true);
        EXPECT_EQ(f.fetch(fetcher).text(), "fine");
        EXPECT_THAT(f.waits(), ElementsAre(5, 5));
    }
}

TEST(SessionFetcher, TheCallerHasTheLastWordOnARetry) {
    struct {
        bool isEnabled;
        int status;
        bool answer;
        size_t requests;
        std::string asked;
    } cases[] = {{true, 404, true, 2, "no 404 "}, {true, 503, false, 1, "yes 503 "}, {false, 503, true, 1, ""}};
    for (auto& c : cases) {
        FetcherFixture f;
        int requests = 0;
        f.servers.on("https://quemba.test/", [&](auto&) { return ++requests == 1 ? ServerAnswer{.status = c.status} : ok(); });
        auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        std::string asked;
        fetcher->setRetryEnabled(c.isEnabled);
        fetcher->setRetryBlock([&](bool willRetry, auto& error, auto response) {
            asked += (willRetry ? "yes " : "no ") + std::to_string(error.code()) + " ";
            response(c.answer);
        });
        f.fetch(fetcher);
        EXPECT_EQ(f.servers.heard().size(), c.requests) << c.status;
        EXPECT_EQ(asked, c.asked) << c.status;
    }
}

TEST(SessionFetcher, StoppingWhileItWaitsEndsIt) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.status = 503}));
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    const auto token = f.listenTo(fetcher);
    fetcher->setRetryEnabled(true);
    const auto outcome = f.begin(fetcher);
    f.world.run(500ms);
    EXPECT_TRUE(fetcher->isFetching());
    fetcher->stopFetching();
    f.world.run(60s);
    EXPECT_EQ(outcome->calls, 0);
    EXPECT_EQ(f.servers.heard().size(), 1);
    EXPECT_EQ(f.notifications, "Started RetryDelayStarted Stopped RetryDelayStopped ");
}

// Who signs, and for whom

TEST(SessionFetcher, FreshCredentialsAreTriedOnce) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/",
                 [](auto& request) { return request.fields.value("Authorization") == "Bearer 2" ? ok() : ServerAnswer{.status = 401}; });
    auto signer = make<Signer>();
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setAuthorizer(signer);
    EXPECT_EQ(f.fetch(fetcher).text(), "fine");

    f.servers.on("https://quemba.test/", always({.status = 401}));
    fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setAuthorizer(signer);
    EXPECT_EQ(f.fetch(fetcher).error.code(), 401);
    EXPECT_EQ(signer->refreshes, 2);

    signer->isBroken = true;
    fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setAuthorizer(signer);
    EXPECT_EQ(f.fetch(fetcher).error, NSError("signer", 7));
    EXPECT_EQ(f.servers.heard().size(), 4);
}

TEST(SessionFetcher, CredentialsStayWithTheServerTheyWereMeantFor) {
    struct {
        const char* location;
        const char* reached;
        bool goesAlong;
    } cases[] = {{"/there", "https://quemba.test/there", true},
                 {"http://quemba.test/there", "https://quemba.test/there", true},  // never back to a connection that others can read
                 {"https://evilquemba.test/there", "https://evilquemba.test/there", false},
                 {"https://quemba.test:444/there", "https://quemba.test:444/there", false}};
    for (auto& c : cases) {
        FetcherFixture f;
        f.servers.on("https://quemba.test/", always({.status = 302, .fields = {{"Location", c.location}}}));
        f.servers.on(c.reached, always({.status = 401}));
        auto signer = make<Signer>();
        auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        fetcher->setAuthorizer(signer);
        fetcher->mutableRequest()->setValue("by=hand", "Cookie");
        fetcher->mutableRequest()->setValue("yes", "X-Other");
        EXPECT_EQ(f.fetch(fetcher).error.code(), 401);
        const auto heard = f.servers.heard();
        EXPECT_EQ(heard[1].url, c.reached);
        EXPECT_EQ(heard[1].request.fields.contains("Authorization"), c.goesAlong) << c.location;
        EXPECT_EQ(heard[1].request.fields.contains("Cookie"), c.goesAlong) << c.location;
        EXPECT_TRUE(heard[1].request.fields.contains("X-Other"));
        EXPECT_EQ(heard.size(), c.goesAlong ? 3 : 2) << "signed again only for its own server: " << c.location;
    }
}

TEST(SessionFetcher, TheCallerDecidesAboutRedirectsAndResponses) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.status = 302, .fields = {{"Location", "/there"}}, .body = "moved"}));
    f.servers.on("https://quemba.test/there", always(ok()));
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setWillRedirectBlock([](auto&, auto&, auto& completion) { completion(nullptr); });
    const Outcome refused = f.fetch(fetcher);
    EXPECT_EQ(refused.error.code(), 302);
    EXPECT_EQ(refused.text(), "moved");
    EXPECT_EQ(fetcher->mutableRequest()->URL.absoluteString(), "https://quemba.test/");

    fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/there");
    fetcher->setDidReceiveResponseBlock([](auto&, auto& completion) { completion(NSURLSessionResponseCancel); });
    EXPECT_EQ(f.fetch(fetcher).error.code(), NSURLErrorCancelled);
}

TEST(SessionFetcher, ServersAreTrustedAfterACheck) {
    for (const bool isValid : {true, false}) {
        FetcherFixture f;
        f.servers.on("https://quemba.test/", always(ok()));
        f.servers.showCertificate("https://quemba.test/", isValid ? kSecTrustResultUnspecified : kSecTrustResultRecoverableTrustFailure);
        auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        EXPECT_EQ(f.fetch(fetcher).error.code(), isValid ? 0 : int64_t(NSURLErrorCancelled));
        fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        fetcher->setAllowInvalidServerCertificates(true);
        EXPECT_EQ(f.fetch(fetcher).text(), "fine");
    }
}

// Stopped at any moment

template <class W>
void beginAndStop(W& world, const std::string& url, int rounds) {
    const auto service = make<BVKSessionFetcherService>();
    service->setMaxRunningFetchersPerHost(2);
    service->setRetryEnabled(true);
    service->setMinRetryInterval(0.0001);
    const auto signer = make<Signer>();
    beginAndStop(world, rounds, [&](int i) {
        const auto fetcher = i % 3 ? service->fetcherWithURLString(url) : BVKSessionFetcher::fetcherWithURLString(url);
        fetcher->setAuthorizer(signer);
        fetcher->setBodyData(Data(std::string("x")));
        if (i % 4 == 0)
            fetcher->setTestBlock([](auto&, auto& answer) { answer(nullptr, {}, NSError(BVKSessionFetcherStatusDomain, 401)); });
        return fetcher;
    });
    EXPECT_EQ(service->numberOfFetchers(), 0);
}

TEST(SessionFetcher, MayBeStoppedWhileAnotherThreadBeginsIt) {
    for (int seed = 0; seed < seeds(200); ++seed) {
        SimulatedWorld world(seed);
        ScriptedServer::install().on("https://quemba.test/", always({.status = 401}));
        beginAndStop(world, "https://quemba.test/", 12);
    }
    RealWorld world;
    const auto server = make<HTTPServer>([](auto&) { return ServerAnswer{.status = 401}; });
    beginAndStop(world, server->url("/"), 2000);
}

// Bodies

TEST(SessionFetcher, AFileChangesOnlyWhenAllOfTheNewOneHasCome) {
    FetcherFixture f;
    auto& files = NSFileManager::defaultManager();
    const std::string path = pathAppending(files.documentsFolder(), "new folder/words");
    auto fetchTo = [&](const std::string& url, const std::string& to) {
        auto fetcher = BVKSessionFetcher::fetcherWithURLString(url);
        fetcher->setDestinationFileURL(NSURL::fileURL(to));
        return f.fetch(fetcher);
    };
    auto content = [&] { return files.read(path).valueOr(Data(std::string("(none)"))).string(); };
    f.servers.on("https://quemba.test/", always(ok("new words")));
    const Outcome fetched = fetchTo("https://quemba.test/", path);
    EXPECT_FALSE(fetched.error);
    EXPECT_EQ(fetched.text(), "(none)");
    EXPECT_EQ(content(), "new words");

    f.servers.on("https://quemba.test/broken", always({.body = "half of them", .breaksOffAfter = 4}));
    EXPECT_EQ(fetchTo("https://quemba.test/broken", path).error.code(), NSURLErrorNetworkConnectionLost);
    EXPECT_EQ(content(), "new words");
    EXPECT_TRUE(fetchTo("https://quemba.test/", path + "/below a file").error);
    EXPECT_EQ(content(), "new words");

    EXPECT_FALSE(fetchTo("data:,told%20at%20once", path).error);
    EXPECT_EQ(content(), "told at once");
    for (const int status : {304, 404, 503}) {
        f.servers.on("https://quemba.test/other", always({.status = status, .body = "sorry"}));
        EXPECT_EQ(fetchTo("https://quemba.test/other", path).error.code(), status);
        EXPECT_EQ(content(), "told at once");
    }
}

TEST(SessionFetcher, AFailedDownloadLeavesAPartOnlyForWhoeverCanGoOnWithIt) {
    for (const bool isWanted : {false, true}) {
        FetcherFixture f;
        f.servers.on("https://quemba.test/", always({.fields = {{"ETag", "\"1\""}}, .body = "half a song", .breaksOffAfter = 5}));
        auto& files = NSFileManager::defaultManager();
        auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        fetcher->setDestinationFileURL(NSURL::fileURL(pathAppending(files.documentsFolder(), "song")));
        fetcher->setRetryEnabled(true);
        if (isWanted) fetcher->setResumeDataBlock([](auto&) {});
        EXPECT_EQ(f.fetch(fetcher).error.code(), NSURLErrorNetworkConnectionLost);
        EXPECT_GT(f.servers.heard().size(), 4);
        EXPECT_EQ(files.list(files.temporaryFolder())->size(), isWanted ? 1 : 0);
    }
}

TEST(SessionFetcher, AFileIsSentWithoutSayingHow) {
    FetcherFixture f;
    auto& files = NSFileManager::defaultManager();
    const std::string path = pathAppending(files.documentsFolder(), "words");
    EXPECT_TRUE(files.write(Data(std::string("all the words")), path));
    f.servers.on("https://quemba.test/", always(ok()));
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setBodyFileURL(NSURL::fileURL(path));
    f.fetch(fetcher);
    EXPECT_EQ(f.servers.heard()[0].request.method, "POST");
    EXPECT_EQ(f.servers.heard()[0].request.body, "all the words");
}

TEST(SessionFetcher, ReportsBytesAsTheyMove) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.bodySize = 40000}));
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    int64_t sent = 0, received = 0, accumulated = 0;
    fetcher->setBodyStreamProvider([](auto answer) { answer(NSInputStream::fromData(Data(std::string(1000, 'b')))); });
    fetcher->setSendProgressBlock([&](int64_t now, int64_t, int64_t) { sent += now; });
    fetcher->setReceivedProgressBlock([&](int64_t, int64_t total) { received = total; });
    EXPECT_EQ(f.fetch(fetcher).data->size(), 40000);
    EXPECT_EQ(sent, 1000);
    EXPECT_EQ(received, 40000);
    EXPECT_EQ(f.servers.heard()[0].request.method, "POST");

    fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setAccumulateDataBlock([&](auto& data) { accumulated += int64_t(data->size()); });
    EXPECT_EQ(f.fetch(fetcher).text(), "(none)");
    EXPECT_EQ(accumulated, 40000);
}

TEST(SessionFetcher, APasswordIsOnlyForTheServerThatWasAsked) {
    for (const char* location : {"/there", "https://evilquemba.test/there"}) {
        FetcherFixture f;
        f.servers.on("https://", [](auto& request) {
            return request.fields.contains("Authorization")
                       ? ok()
                       : ServerAnswer{.status = 401, .fields = {{"WWW-Authenticate", "Basic realm=\"x\""}}};
        });
        f.servers.on("https://quemba.test/start", always({.status = 302, .fields = {{"Location", location}}}));
        auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/start");
        fetcher->setCredential(make<NSURLCredential>("me", "hunter2"));
        EXPECT_EQ(f.fetch(fetcher).error.code(), *location == '/' ? 0 : 401) << location;
    }
}

TEST(SessionFetcher, AnOldAnswerDoesNotDecideAboutANewTry) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.status = 503}));
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setRetryEnabled(true);
    const auto outcome = f.begin(fetcher);
    f.world.run(500ms);
    f.servers.failOn("https://quemba.test/", NSURLErrorNotConnectedToInternet);
    f.world.run(100s);
    EXPECT_EQ(f.servers.heard().size(), 2) << "being offline is no reason to try again";
    EXPECT_EQ(outcome->error.code(), NSURLErrorNotConnectedToInternet);
}

TEST(SessionFetcher, NothingIsLeftOfAFetchThatIsOver) {
    const std::pair<const char*, std::function<void(FetcherFixture&, const std::shared_ptr<BVKSessionFetcher>&)>> cases[] = {
        {"stopped while a failure arrives",
         [](auto& f, auto& fetcher) {
             f.servers.on("https://quemba.test/", always({.status = 503, .bodySize = 100, .breaksOffAfter = 10, .staysSilent = true}));
             fetcher->setRetryEnabled(true);
             f.begin(fetcher);
             f.world.run(1s);
             fetcher->stopFetching();
         }},
        {"answered by a test",
         [](auto& f, auto& fetcher) {
             fetcher->setTestBlock([](auto&, auto& answer) { answer(nullptr, Data(std::string("x")), {}); });
             EXPECT_EQ(f.fetch(fetcher).text(), "x");
         }},
        {"never begun", [](auto& f, auto& fetcher) {
             fetcher->setDownloadResumeData(Data(std::string("not from here")));
             EXPECT_EQ(f.fetch(fetcher).error.code(), BVKSessionFetcherErrorNoTask);
         }}};
    for (auto& [what, run] : cases) {
        FetcherFixture f;
        auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
        run(f, fetcher);
        f.world.run(10s);
        EXPECT_FALSE(fetcher->isFetching()) << what;
        const std::weak_ptr<BVKSessionFetcher> gone = fetcher;
        fetcher = nullptr;
        EXPECT_TRUE(gone.expired()) << what;
    }
}

TEST(SessionFetcher, ADownloadGoesOnWhereItWasAfterTheServerWasBusy) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.fields = {{"ETag", "\"1\""}}, .body = "half a song", .breaksOffAfter = 5}));
    const NSURL song = NSURL::fileURL(pathAppending(NSFileManager::defaultManager().documentsFolder(), "song"));
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setDestinationFileURL(song);
    std::optional<Data> resumeData;
    fetcher->setResumeDataBlock([&](auto& data) { resumeData = data; });
    f.fetch(fetcher);
    ASSERT_TRUE(resumeData);

    int requests = 0;
    f.servers.on("https://quemba.test/", [&](auto& request) {
        if (++requests == 1) return ServerAnswer{.status = 503, .body = "busy"};
        EXPECT_EQ(request.fields.value("Range"), "bytes=5-");
        return ServerAnswer{.status = 206, .fields = {{"ETag", "\"1\""}}, .body = "a song"};
    });
    fetcher = BVKSessionFetcher::fetcherWithDownloadResumeData(*resumeData);
    fetcher->setDestinationFileURL(song);
    fetcher->setRetryEnabled(true);
    EXPECT_FALSE(f.fetch(fetcher).error);
    EXPECT_EQ(NSFileManager::defaultManager().read(song.path()).valueOr({}).view(), "half a song");
}

// Simulated answers

TEST(SessionFetcher, ATestAnswersInPlaceOfTheNetwork) {
    FetcherFixture f;
    auto url = NSURL::fromString("https://quemba.test/");
    auto fetcher = BVKSessionFetcher::fetcherWithURL(url);
    std::string progress;
    fetcher->setReceivedProgressBlock([&](int64_t now, int64_t total) { progress += format("(%lld, %lld)", now, total); });
    fetcher->setTestBlock([&](auto&, auto& answer) { answer(make<NSHTTPURLResponse>(url, 200), Data(std::string("abc")), {}); });
    EXPECT_EQ(f.fetch(fetcher).text(), "abc");
    EXPECT_EQ(progress, "(2, 2)(1, 3)");

    int tries = 0;
    BVKSessionFetcher::setGlobalTestBlock([&](auto&, auto& answer) {
        ++tries == 1 ? answer(make<NSHTTPURLResponse>(url, 503), {}, NSError(BVKSessionFetcherStatusDomain, 503)) : answer(nullptr, {}, {});
    });
    f.servers.on("https://quemba.test/", always(ok("from the network")));
    fetcher = BVKSessionFetcher::fetcherWithURL(url);
    fetcher->setRetryEnabled(true);
    EXPECT_EQ(f.fetch(fetcher).text(), "from the network");
    EXPECT_EQ(tries, 2);
}

TEST(SessionFetcher, SomebodyMayWaitForIt) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.body = "fine", .delay = 2s}));
    auto fetcher = BVKSessionFetcher::fetcherWithURLString("https://quemba.test/");
    const auto outcome = f.begin(fetcher);
    EXPECT_FALSE(fetcher->waitForCompletionWithTimeout(0.5));
    EXPECT_TRUE(fetcher->waitForCompletionWithTimeout(5));
    EXPECT_EQ(outcome->calls, 1);
}

// In the background

TEST(SessionFetcher, AnIdentifierCarriesWhatTheNextProgramHasToKnow) {
    FetcherFixture f;
    auto fetcher = make<BVKSessionFetcher>();
    const std::string plain = fetcher->createSessionIdentifierWithMetadata();
    EXPECT_EQ(plain.size(), std::string("com.quemba.BVKSessionFetcher_").size() + 36);

    fetcher->setSessionUserInfo({{"song", "7"}});
    fetcher->setDestinationFileURL(NSURL::fileURL("/tmp/a b"));
    const std::string identifier = fetcher->createSessionIdentifierWithMetadata({{"_destURL", "not this"}});
    auto restored = BVKSessionFetcher::fetcherWithSessionIdentifier(identifier);
    EXPECT_EQ(restored, BVKSessionFetcher::fetcherWithSessionIdentifier(identifier));
    EXPECT_EQ(restored->sessionUserInfo(), (Dictionary{{"song", "7"}}));
    EXPECT_EQ(restored->destinationFileURL().path(), "/tmp/a b");
    EXPECT_EQ(BVKSessionFetcher::fetcherWithSessionIdentifier("somebody else's"), nullptr);
}

TEST(SessionFetcher, ABackgroundFetchWithoutItsTaskEnds) {
    FetcherFixture f;
    const std::string identifier = std::string(BVKSessionFetcherErrorDomain) + "_0";
    NSUserDefaults::standardUserDefaults().setObject(Array{identifier}, "com.quemba.BVKSessionFetcher.downloads");
    const auto restored = BVKSessionFetcher::fetchersForBackgroundSessions();
    ASSERT_EQ(restored.size(), 1);
    Outcome outcome;
    restored[0]->setCompletionHandler([&](auto&, auto& error) { outcome.error = error; });
    f.world.run(2s);
    EXPECT_EQ(outcome.error.code(), BVKSessionFetcherErrorBackgroundTaskLost);
    EXPECT_THAT(BVKSessionFetcher::activePersistedBackgroundSessions(), IsEmpty());
}

TEST(SessionFetcher, HoldsABackgroundTaskWhileItFetches) {
    FetcherFixture f;
    f.servers.on("https://quemba.test/", always({.body = "fine", .delay = 2s}));
    auto& application = UIApplication::sharedApplication();
    const auto fetch = f.begin(BVKSessionFetcher::fetcherWithURLString("https://quemba.test/"));
    f.world.run(1s);
    EXPECT_EQ(application.backgroundTasks(), 1);
    f.world.run(2s);
    EXPECT_EQ(application.backgroundTasks(), 0);
}

}  // namespace
}  // namespace dulm
