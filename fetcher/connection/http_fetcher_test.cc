#include "fetcher/connection/http_fetcher.h"

#include <gmock/gmock.h>

#include "fetcher/connection/http_fetcher_log.h"
#include "fetcher/connection/http_fetcher_service.h"
#include "fetcher/mime/gather_input_stream.h"
#include "fetcher/testing/begin_and_stop.h"
#include "fetcher/testing/outcome.h"
#include "platform/system/notification_center.h"
#include "platform/url/server/http_server.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

struct ConnectionFixture {
    SimulatedWorld world;
    ScriptedServer& servers = ScriptedServer::install();

    Outcome fetch(const std::string& url) { return finishFetch(world, BVKHTTPFetcher::fetcherWithURLString(url)); }
    std::vector<std::string> heard(const char* field) {
        std::vector<std::string> values;
        for (auto& one : servers.heard()) values.push_back(one.request.fields.value(field).value_or("-"));
        return values;
    }
    std::vector<double> waits() {
        std::vector<double> all;
        const auto heard = servers.heard();
        for (size_t i = 1; i < heard.size(); ++i) all.push_back(seconds(heard[i].at - heard[i - 1].at));
        return all;
    }
};

TEST(HTTPFetcher, FetchesFromARealServer) {
    RealWorld world;
    auto server = make<HTTPServer>([](auto& request) { return ServerAnswer{.body = request.method + " " + request.body}; });
    std::string here, there;
    auto first = BVKHTTPFetcher::fetcherWithURLString(server->url("/"));
    first->beginFetchWithCompletionHandler([&](auto& data, auto&) { here = data.value_or(Data()).string(); });
    auto second = BVKHTTPFetcher::fetcherWithURLString(server->url("/"));
    second->setBodyData(Data(std::string("body")));
    Process::current().global->async([&] {  // heard on the main thread, since this one turns no loop
        second->beginFetchWithCompletionHandler([&](auto& data, auto&) {
            livesOn(mainQueue());
            there = data.value_or(Data()).string();
        });
    });
    EXPECT_TRUE(world.runUntil([&] { return !here.empty() && !there.empty(); }));
    EXPECT_EQ(here + there, "GET POST body");
}

TEST(HTTPFetcher, SaysWhatWentWrong) {
    ConnectionFixture f;
    f.servers.on("https://quemba.test/", always({.status = 404, .body = "gone"}));
    f.servers.on("https://quemba.test/locked", always({.status = 401, .fields = {{"WWW-Authenticate", "Basic realm=\"x\""}}}));
    f.servers.failOn("https://lost.test/", NSURLErrorNetworkConnectionLost);
    const Outcome missing = f.fetch("https://quemba.test/x");
    EXPECT_EQ(missing.error, NSError(BVKHTTPFetcherStatusDomain, 404, {{"data", Data(std::string("gone"))}}));
    EXPECT_EQ(missing.text(), "gone");
    EXPECT_EQ(f.fetch("").error, NSError(BVKHTTPFetcherErrorDomain, -1));
    EXPECT_EQ(f.fetch("https://lost.test/").error.code(), NSURLErrorNetworkConnectionLost);
    const Outcome refused = f.fetch("https://quemba.test/locked");
    EXPECT_EQ(refused.error.domain(), BVKHTTPFetcherErrorDomain);
    EXPECT_EQ(refused.error.code(), BVKHTTPFetcherErrorChallengeRefused);
    auto withPassword = BVKHTTPFetcher::fetcherWithURLString("https://quemba.test/locked");
    withPassword->setCredential(make<NSURLCredential>("me", "xyzzy"));
    EXPECT_EQ(finishFetch(f.world, withPassword).calls, 1);
    EXPECT_THAT(f.heard("Authorization"), testing::Contains("Basic me:xyzzy").Times(3));
}

TEST(HTTPFetcher, ASecondBeginIsRefusedAndAStopIsSilent) {
    ConnectionFixture f;
    f.servers.on("https://quemba.test/", always({.body = "fine", .delay = 2s}));
    auto fetcher = BVKHTTPFetcher::fetcherWithURLString("https://quemba.test/");
    std::string notifications;
    const auto token = NSNotificationCenter::defaultCenter().addObserver(
        {}, fetcher, nullptr, [&](auto& notification) { notifications += notification.name.substr(15, 7) + " "; });
    const auto first = beginFetch(fetcher);
    EXPECT_EQ(finishFetch(f.world, fetcher, 1s).error.code(), BVKHTTPFetcherErrorCannotBegin);
    f.world.run(2s);
    EXPECT_EQ(first->text(), "fine");
    EXPECT_EQ(notifications, "Started Stopped Complet ");
    const auto stopped = beginFetch(fetcher);
    f.world.run(1s);
    fetcher->stopFetching();
    fetcher->stopFetching();
    f.world.run(5s);
    EXPECT_EQ(stopped->calls, 0);
    EXPECT_EQ(notifications, "Started Stopped Complet Started Stopped ");
    NSNotificationCenter::defaultCenter().removeObserver(token.get());
}

TEST(HTTPFetcher, DownloadsToAFileAndKeepsTheOldOneUntilThen) {
    ConnectionFixture f;
    auto& files = NSFileManager::defaultManager();
    const std::string path = pathAppending(files.documentsFolder(), "song");
    ASSERT_TRUE(files.write(Data(std::string("old")), path));
    auto download = [&](ServerAnswer answer) {
        f.servers.on("https://quemba.test/", always(answer));
        auto fetcher = BVKHTTPFetcher::fetcherWithURLString("https://quemba.test/");
        fetcher->setDownloadPath(path);
        const NSError error = finishFetch(f.world, fetcher).error;
        EXPECT_EQ(files.list(files.temporaryFolder())->size(), 0);
        return format("%lld %@", error ? error.code() : 0, files.read(path).valueOr(Data()).string());
    };
    EXPECT_EQ(download({.status = 500, .body = "no"}), "500 old");
    EXPECT_EQ(download({.body = "half of it", .breaksOffAfter = 4}), "-1005 old");
    EXPECT_EQ(download({.body = "new"}), "0 new");
    files.setWriteFault([](auto& written) { return written.find("bvkhttpfetcher_") == std::string::npos ? 0 : ENOSPC; });
    EXPECT_EQ(download({.body = "newer"}), "-4 new");
}

TEST(HTTPFetcher, ARedirectTakesNoSecretsAlong) {
    ConnectionFixture f;
    f.servers.on("http://quemba.test/",
                 always({.status = 302, .fields = {{"Location", "https://quemba.test/a"}, {"Set-Cookie", "SID=1"}}}));
    f.servers.on("https://quemba.test/a", always({.status = 302, .fields = {{"Location", "http://evil.test/b"}}}));
    f.servers.on("https://evil.test/b", always({.body = "fine"}));
    auto fetcher = BVKHTTPFetcher::fetcherWithURLString("http://quemba.test/");
    fetcher->mutableRequest()->setValue("Bearer xyzzy", "Authorization");
    fetcher->mutableRequest()->setValue("own=1", "Cookie");
    EXPECT_EQ(finishFetch(f.world, fetcher).text(), "fine");  // and "https" never becomes "http" again
    EXPECT_THAT(f.heard("Authorization"), ElementsAre("Bearer xyzzy", "Bearer xyzzy", "-"));
    EXPECT_THAT(f.heard("Cookie"), ElementsAre("own=1", "own=1", "-"));
}

// Trying again

TEST(HTTPFetcher, TriesAgainWithLongerWaits) {
    const struct {
        const char* what;
        int status;
        bool hasBody, isEnabled;
        std::vector<double> waits;
    } cases[]{
        {"a GET", 503, false, true, {1.5, 3, 6, 12, 24, 48}},
        {"a POST", 504, true, true, {1.5, 3, 6, 12, 24, 48, 96, 192, 384}},
        {"another proxy's fault", 502, false, true, {}},
        {"not enabled", 503, false, false, {}},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.what);
        ConnectionFixture f;
        f.servers.on("https://quemba.test/", always({.status = c.status}));
        auto fetcher = BVKHTTPFetcher::fetcherWithURLString("https://quemba.test/");
        fetcher->setRetryEnabled(c.isEnabled);
        fetcher->setMinRetryInterval(1.5);
        if (c.hasBody) fetcher->setBodyData(Data(std::string("body")));
        const Outcome outcome = finishFetch(f.world, fetcher);
        EXPECT_EQ(outcome.calls, 1);
        EXPECT_EQ(outcome.error.code(), c.status);
        EXPECT_THAT(f.waits(), testing::Pointwise(testing::DoubleNear(0.01), c.waits));
    }
}

TEST(HTTPFetcher, TriesAgainAlsoWhenTheClockIsSetMeanwhile) {
    ConnectionFixture f;
    int requests = 0;
    f.servers.on("https://quemba.test/", [&](auto&) {
        f.world.engine.setWallClock(f.world.engine.wallClock() + 86400);
        return ServerAnswer{.status = ++requests == 1 ? 503 : 200};
    });
    auto fetcher = BVKHTTPFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setRetryEnabled(true);
    EXPECT_EQ(finishFetch(f.world, fetcher).error.code(), 0);
}

TEST(HTTPFetcher, IsReleasedWhenItsProcessIsKilled) {
    const std::pair<const char*, ServerAnswer> moments[] = {
        {"waiting to retry", {.status = 503}},
        {"waiting for the answer", {.neverAnswers = true}},
    };
    for (const auto& [moment, answer] : moments) {
        for (const bool hasService : {false, true}) {
            std::weak_ptr<BVKHTTPFetcher> watched;
            {
                ConnectionFixture f;
                f.servers.on("https://a.test/", always(answer));
                const auto fetcher = hasService ? make<BVKHTTPFetcherService>()->fetcherWithURLString("https://a.test/")
                                                : BVKHTTPFetcher::fetcherWithURLString("https://a.test/");
                fetcher->setRetryEnabled(true);
                fetcher->beginFetchWithCompletionHandler([](auto&, auto&) {});
                f.world.run(500ms);
                ASSERT_TRUE(fetcher->isFetching());
                watched = fetcher;
                f.world.phone.kill();
            }
            EXPECT_TRUE(watched.expired()) << moment << (hasService ? ", with a service" : "");
        }
    }
}

TEST(HTTPFetcher, SendsAStreamAgainOnlyWhenItCan) {
    for (const bool canRewind : {false, true}) {
        ConnectionFixture f;
        int requests = 0;
        f.servers.on("https://quemba.test/",
                     [&](auto& request) { return ServerAnswer{.status = ++requests == 1 ? 503 : 200, .body = request.body}; });
        auto fetcher = BVKHTTPFetcher::fetcherWithURLString("https://quemba.test/");
        const Data body(std::string("body"));
        fetcher->setPostStream(canRewind ? make<BVKGatherInputStream>(std::vector{body}) : NSInputStream::fromData(body));
        fetcher->setRetryEnabled(true);
        const Outcome outcome = finishFetch(f.world, fetcher);
        EXPECT_EQ(outcome.error.code(), canRewind ? 0 : 503);
        EXPECT_EQ(outcome.text(), "body");
    }
}

struct DistantSigner : NSObject, BVKFetcherAuthorizationProtocol {
    int signatures = 0;
    void authorizeRequest(const Request& request, std::function<void(const NSError&)> didFinish) override {
        Process::current().global->async([this, request, didFinish] {  // wherever that is
            request->setValue("Bearer " + std::to_string(++signatures), "Authorization");
            didFinish({});
        });
    }
    void stopAuthorization() override {}
    void stopAuthorizationForRequest(const Request&) override {}
    bool isAuthorizingRequest(const Request&) override { return false; }
    bool isAuthorizedRequest(const Request& request) override { return request->valueForHTTPHeaderField("Authorization").has_value(); }
    std::string userEmail() override { return ""; }
    bool primeForRefresh() override { return true; }
};

TEST(HTTPFetcher, SignsAgainOnceAfterARefusal) {
    ConnectionFixture f;
    f.servers.on("https://quemba.test/", always({.status = 401}));
    auto fetcher = BVKHTTPFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setAuthorizer(make<DistantSigner>());
    EXPECT_EQ(finishFetch(f.world, fetcher).error.code(), 401);
    EXPECT_THAT(f.heard("Authorization"), ElementsAre("Bearer 1", "Bearer 2"));
}

template <class W>
void beginAndStopConnections(W& world, const std::string& url, int rounds) {
    const auto service = make<BVKHTTPFetcherService>();
    service->setMaxRunningFetchersPerHost(2);
    service->setAuthorizer(make<Signer>());
    beginAndStop(world, rounds, [&](int) {
        const auto fetcher = service->fetcherWithRequest(make<NSMutableURLRequest>(NSURL::fromString(url)));
        fetcher->setMinRetryInterval(0.0001);
        return fetcher;
    });
    EXPECT_EQ(service->numberOfFetchers(), 0);
}

TEST(HTTPFetcher, MayBeStoppedWhileAnotherThreadBeginsIt) {
    for (int seed = 0; seed < seeds(200); ++seed) {
        SimulatedWorld world(seed);
        ScriptedServer::install().on("https://quemba.test/", always({.status = 401}));
        beginAndStopConnections(world, "https://quemba.test/", 12);
    }
    RealWorld world;
    const auto server = make<HTTPServer>([](auto&) { return ServerAnswer{.status = 401}; });
    beginAndStopConnections(world, server->url("/"), 2000);
}

// What fetchers learn for each other

TEST(HTTPFetcher, KnowsWhatHasNotChanged) {
    for (const bool keepsBodies : {false, true}) {
        for (const bool toFile : {false, true}) {
            SCOPED_TRACE(format("%d %d", keepsBodies, toFile));
            ConnectionFixture f;
            int failures = 1;
            f.servers.on("https://quemba.test/", [&](auto& request) {
                if (!request.fields.value("If-None-Match")) return ServerAnswer{.fields = {{"ETag", "\"7\""}}, .body = "words"};
                return failures-- > 0 ? ServerAnswer{.breaksOffAfter = 0} : ServerAnswer{.status = 304};
            });
            auto service = make<BVKHTTPFetcherService>();
            service->fetchHistory().setShouldRememberETags(true);
            service->fetchHistory().setShouldCacheETaggedData(keepsBodies);
            EXPECT_EQ(finishFetch(f.world, service->fetcherWithURLString("https://quemba.test/")).text(), "words");
            auto fetcher = service->fetcherWithURLString("https://quemba.test/");
            fetcher->setRetryEnabled(true);
            const std::string path = pathAppending(NSFileManager::defaultManager().documentsFolder(), "words");
            if (toFile) fetcher->setDownloadPath(path);
            const Outcome second = finishFetch(f.world, fetcher);
            EXPECT_THAT(f.heard("If-None-Match"), ElementsAre("-", "\"7\"", "\"7\""));
            EXPECT_EQ(second.error.code(), keepsBodies ? 0 : 304);
            if (keepsBodies) {
                EXPECT_EQ(toFile ? NSFileManager::defaultManager().read(path).valueOr(Data()).view() : second.data->view(), "words");
            }
        }
    }
}

TEST(URLCache, ForgetsTheLeastUsedButNotWhatIsReserved) {
    SimulatedWorld world;
    auto cache = make<BVKURLCache>(100);
    const auto request = [](const std::string& name) {
        return make<NSMutableURLRequest>(NSURL::fromString("https://quemba.test/" + name));
    };
    const auto store = [&](const std::string& name, size_t size) {
        cache->storeCachedResponse({make<NSHTTPURLResponse>(request(name)->URL, 200), Data(std::string(size, 'x'))}, *request(name));
        world.run(1s);
    };
    store("a", 40);
    store("b", 40);
    cache->reserve(*request("a"), true);
    store("c", 40);
    EXPECT_TRUE(cache->cachedResponseForRequest(*request("a")));
    EXPECT_FALSE(cache->cachedResponseForRequest(*request("b")));
    store("a", 100);  // too large: the old one has gone all the same
    EXPECT_FALSE(cache->cachedResponseForRequest(*request("a")));
    EXPECT_EQ(cache->totalDataSize(), 40);
    cache->reserve(*request("c"), true);
    world.run(61s);
    cache->setMemoryCapacity(30);
    EXPECT_EQ(cache->totalDataSize(), 0);
}

TEST(HTTPFetcher, KeepsNoCookies) {
    ConnectionFixture f;
    f.servers.on("https://quemba.test/", always({.fields = {{"Set-Cookie", "SID=1"}}}));
    for (int i = 0; i < 2; ++i) finishFetch(f.world, BVKHTTPFetcher::fetcherWithURLString("https://quemba.test/"));
    EXPECT_THAT(f.heard("Cookie"), ElementsAre("-", "-"));
}

// The service

TEST(HTTPFetcherService, LetsSoManyFetchFromOneHost) {
    ConnectionFixture f;
    f.servers.on("https://", always({.delay = 1s}));
    auto service = make<BVKHTTPFetcherService>();
    service->setMaxRunningFetchersPerHost(2);
    std::string order;
    const auto add = [&](const std::string& host, int64_t priority, const std::string& name) {
        auto fetcher = service->fetcherWithURLString("https://" + host + "/" + name);
        fetcher->setServicePriority(priority);
        fetcher->beginFetchWithCompletionHandler([&order, name](auto&, auto&) { order += name; });
        return fetcher;
    };
    add("a.test", 0, "a"), add("a.test", 0, "b");
    add("a.test", 5, "f"), add("a.test", 1, "d"), add("a.test", 1, "e");
    add("b.test", 0, "c");
    add("a.test", INT64_MIN, "!");
    const auto stopped = add("a.test", 0, "x");
    EXPECT_EQ(service->numberOfDelayedFetchers(), 4);
    EXPECT_EQ(service->issuedFetchersWithRequestURL(NSURL::fromString("https://a.test/x")).size(), 1);
    stopped->stopFetching();
    EXPECT_TRUE(service->waitForCompletionOfAllFetchersWithTimeout(60));
    EXPECT_EQ(order, "abc!def");

    for (int i = 0; i < 5; ++i) add("a.test", 0, "z");
    const size_t before = f.servers.heard().size();
    service->stopAllFetchers();
    f.world.run(10s);
    EXPECT_EQ(order, "abc!def");
    EXPECT_LE(f.servers.heard().size(), before + 2);
    EXPECT_EQ(service->numberOfFetchers(), 0);
}

TEST(HTTPFetcherLog, HasASwitchAndWordsOfItsOwn) {
    ConnectionFixture f;
    f.servers.on("https://quemba.test/", always({.status = 302, .fields = {{"Location", "https://other.test/"}}}));
    f.servers.on("https://other.test/", always({.status = 404, .body = "token=xyzzy"}));
    auto& log = shared<BVKHTTPFetcherLog>();
    log.setLoggingDateStamp("today");
    f.fetch("https://quemba.test/");
    EXPECT_FALSE(NSFileManager::defaultManager().exists(log.loggingDirectory() + "/dulm_log_today"));
    log.setLoggingEnabled(true);
    auto fetcher = BVKHTTPFetcher::fetcherWithURLString("https://quemba.test/");
    fetcher->setComment("");
    fetcher->setPostStream(make<BVKGatherInputStream>(std::vector{Data(std::string("client_secret=xyzzy"))}));
    finishFetch(f.world, fetcher);
    EXPECT_THAT(fetcher->log(), HasSubstr("Redirected from quemba.test\nRequest: POST https://other.test/\n"));
    EXPECT_THAT(fetcher->log(), HasSubstr("Response body: (11 bytes)\ntoken=_snip_\n"));
    const auto read = [&](const char* name) {
        return NSFileManager::defaultManager().read(pathAppending(log.logDirectoryForCurrentRun(), name)).valueOr(Data()).string();
    };
    EXPECT_THAT(read("httpfetcher_2.txt"), HasSubstr("\nclient_secret=_snip_\n"));
    EXPECT_THAT(read(BVKFetchLog::htmlFileName), HasSubstr("status <FONT COLOR='#FF00FF'>404 &nbsp;&#x2691;</FONT>"));
    EXPECT_THAT(read(BVKFetchLog::htmlFileName) + read("httpfetcher_1.txt"), Not(HasSubstr("xyzzy")));
}

}  // namespace
}  // namespace dulm
