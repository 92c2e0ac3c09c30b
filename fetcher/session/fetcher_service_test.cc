/*
 * Runs the fetcher service against scripted servers in a simulated world and checks when fetches
 * start, wait, finish, stop and give up their session. Most tests go through one fixture: it
 * begins fetches, lets simulated time pass, then compares the one string to which the completion
 * handlers have added their results. The order of texts in that string is thus the order of
 * completion. Two tests race calls on the global queue over many seeds, and a last one checks the
 * texts of the user agent.
 */
#include "fetcher/session/fetcher_service.h"

#include <gmock/gmock.h>

#include "fetcher/session/user_agent.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/notification_center.h"
#include "platform/url/testing/scripted_server.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

// A request is answered after one second with its own target as the body, so "/a" comes back as
// "/a" and goes into done as "a". A failure goes in as its code in brackets. The handlers keep a
// pointer to the fixture, which therefore has to outlive the fetches.
struct ServiceFixture {
    SimulatedWorld world;
    ScriptedServer& servers = ScriptedServer::install();
    std::shared_ptr<BVKSessionFetcherService> service = make<BVKSessionFetcherService>();
    std::string done;

    ServiceFixture() {
        for (const char* host : {"https://quemba.test/", "https://other.test/"})
            servers.on(host, [](auto& request) { return ServerAnswer{.body = request.target, .delay = 1s}; });
    }
    std::shared_ptr<BVKSessionFetcher> begin(const std::string& url, int64_t priority = 0) {
        auto fetcher = service->fetcherWithURLString(url);
        fetcher->setServicePriority(priority);
        fetcher->beginFetchWithCompletionHandler(
            [this](auto& data, auto& error) { done += data ? data->string().substr(1) : format("(%lld)", error.code()); });
        return fetcher;
    }
};

TEST(FetcherService, AFetchBegunRightAfterStoppingAllCompletes) {
    ServiceFixture f;
    f.begin("https://quemba.test/before");
    f.service->stopAllFetchers();
    f.begin("https://quemba.test/after");
    // Ten seconds are far more than the one second of an answer, so a fetch missing from done by
    // then was not merely late.
    f.world.run(10s);
    EXPECT_THAT(f.done, testing::AllOf(testing::HasSubstr("after"), Not(testing::HasSubstr("before"))));
}

// Ten fetches fill the places of the host, so "late", "a" and "b" have to wait. The other host has
// places of its own, and the priority INT64_MIN passes the limit: 10 + 1 + 1 = 12 requests are
// under way at once. Lower numbers go first, and equal ones in the order of their beginning, so
// "a" and "b" with 3 come before "late" with 5.
TEST(FetcherService, LetsTenFetchFromOneHostAndThenTheMostUrgent) {
    ServiceFixture f;
    for (int i = 0; i < 10; ++i) f.begin("https://quemba.test/" + std::to_string(i));
    const auto late = f.begin("https://quemba.test/late", 5);
    f.begin("https://quemba.test/a", 3);
    f.begin("https://quemba.test/b", 3);
    f.begin("https://other.test/other");
    f.begin("https://quemba.test/now", INT64_MIN);
    EXPECT_EQ(f.service->numberOfDelayedFetchers(), 3);
    // A fetcher that waits for a place counts as fetching already.
    EXPECT_TRUE(late->isFetching());
    f.world.run(500ms);
    EXPECT_EQ(f.servers.atOnce(), 12);
    f.world.run(10s);
    EXPECT_EQ(f.done, "0123456789othernowablate");
    EXPECT_EQ(f.service->numberOfFetchers(), 0);
    EXPECT_THAT(f.service->runningFetchersByHost(), IsEmpty());
}

// Of twelve fetches ten reach the server and two wait. Stopping must drop both kinds without
// calling a handler. Still ten requests heard after ten more seconds show that the freed places
// did not let the waiting ones start.
TEST(FetcherService, StopsAllAtOnce) {
    ServiceFixture f;
    for (int i = 0; i < 12; ++i) f.begin("https://quemba.test/" + std::to_string(i));
    f.world.run(500ms);
    f.service->stopAllFetchers();
    EXPECT_EQ(f.service->numberOfFetchers(), 0);
    f.world.run(10s);
    EXPECT_EQ(f.done, "");
    EXPECT_EQ(f.servers.heard().size(), 10);
    f.begin("https://quemba.test/after");
    f.world.run(10s);
    EXPECT_EQ(f.done, "after");
}

// The idle time counts anew from the latest fetch. The first fetches end at 1 s and the third at
// 51 s, so at 100 s the session has been idle for 49 s and is still there. At 120 s it has been
// idle for 69 s and is gone, with one notification.
TEST(FetcherService, SharesOneSessionAndGivesItUpWhenIdle) {
    ServiceFixture f;
    int ended = 0;
    const auto token = NSNotificationCenter::defaultCenter().addObserver(kBVKSessionFetcherServiceSessionBecameInvalidNotification, nullptr,
                                                                         nullptr, [&](auto&) { ++ended; });
    const auto first = f.begin("https://quemba.test/1");
    const auto session = f.service->session();
    EXPECT_EQ(f.begin("https://other.test/2")->session(), session);
    f.world.run(50s);
    f.begin("https://quemba.test/3");
    f.world.run(50s);
    EXPECT_EQ(f.service->session(), session) << "somebody has used it in the meantime";
    f.world.run(20s);
    EXPECT_EQ(f.service->session(), nullptr);
    EXPECT_EQ(ended, 1);
    f.begin("https://quemba.test/4");
    EXPECT_THAT(f.service->session(), Not(session));

    // Fetch 4 is still under way here. The service lets go of the shared session at once, yet both
    // 4 and 5 have to complete.
    f.service->setReuseSession(false);
    EXPECT_EQ(f.service->session(), nullptr);
    f.begin("https://quemba.test/5");
    f.world.run(5s);
    EXPECT_EQ(f.done, "12345");
}

// All ten places go to fetches that get a 503 and wait at least five seconds for their next try.
// Meanwhile "other" must get through, although the ten still count as running.
TEST(FetcherService, WhoWaitsForAnotherTryLeavesItsPlaceToOthers) {
    ServiceFixture f;
    int failures = 10;
    f.servers.on("https://quemba.test/", [&](auto& request) {
        // The counter goes down for pictures alone, because the comparison of the target comes
        // first. The ten first tries fail, and the ten second ones find it at zero or below.
        const bool fails = request.target == "/picture" && failures-- > 0;
        return ServerAnswer{.status = fails ? 503 : 200, .body = request.target + " "};
    });
    f.service->setRetryEnabled(true);
    f.service->setMinRetryInterval(5);
    for (int i = 0; i < 10; ++i) f.begin("https://quemba.test/picture");
    f.begin("https://quemba.test/other");
    f.world.run(1s);
    EXPECT_EQ(f.done, "other ");
    EXPECT_EQ(f.service->numberOfRunningFetchers(), 10);
    f.world.run(5s);
    // The sizes suffice here: 6 + 10 * 8 = 86 characters mean that each picture has arrived once.
    EXPECT_EQ(f.done.size(), std::string("other ").size() + 10 * std::string("picture ").size());
    EXPECT_EQ(f.service->numberOfFetchers(), 0);

    // Also one at a time: in the order of their beginning, but for the one that failed.
    f.done = "";
    // Twenty requests have brought the counter down to -10, so it needs a new value to make one
    // more fail.
    failures = 1;
    f.service->setMaxRunningFetchersPerHost(1);
    for (const char* name : {"picture", "a", "b"}) f.begin(std::string("https://quemba.test/") + name);
    f.world.run(1s);
    EXPECT_EQ(f.done, "a b ");
    f.world.run(5s);
    EXPECT_EQ(f.done, "a b picture ");
}

/// Whoever makes the session may need the service's lock, and whoever replaces it waits for him.
TEST(FetcherService, FetchersBeginOnManyThreadsWhileTheSessionIsReplaced) {
    // The seed is printed with a failure, so that the same run can be repeated.
    for (uint64_t seed = 1; seed <= 50; ++seed) {
        SimulatedWorld world(seed);
        ScriptedServer::install().on("https://quemba.test/", [](auto&) { return ServerAnswer{}; });
        auto service = make<BVKSessionFetcherService>();
        service->setMaxRunningFetchersPerHost(0);
        std::atomic<int> done = 0;
        for (int i = 0; i < 8; ++i) {
            Process::current().global->async([&, i] {
                // Blocks 2 and 5 replace the session and the other six fetch, hence the 6 expected
                // below. The index is captured by value, since the blocks may run when the loop
                // has moved on.
                if (i % 3 == 2) return service->resetSession();
                auto fetcher = service->fetcherWithURLString("https://quemba.test/");
                if (i == 0) fetcher->createSessionIdentifierWithMetadata();  // turns out to fetch in the background
                // An error adds 100, so a sum of 6 can come from six successes alone.
                fetcher->beginFetchWithCompletionHandler([&](auto&, auto& error) { done += error ? 100 : 1; });
            });
        }
        world.run(10s);
        ASSERT_EQ(done, 6) << seed;
    }
}

// Beginning and stopping are put on the global queue together, so the stop may come in the middle
// of the beginning. The answer takes 30 s and the world runs for one, so a fetch that had missed
// its stop would still be under way at the checks.
TEST(FetcherService, AStopCountsAlsoWhileTheFetchBegins) {
    for (int seed = 1; seed <= seeds(200); ++seed) {
        SimulatedWorld world(seed);
        ScriptedServer::install().on("https://quemba.test/", [](auto&) { return ServerAnswer{.delay = 30s}; });
        auto service = make<BVKSessionFetcherService>();
        auto fetcher = service->fetcherWithURLString("https://quemba.test/");
        Process::current().global->async([fetcher] { fetcher->beginFetchWithCompletionHandler(nullptr); });
        Process::current().global->async([fetcher] { fetcher->stopFetching(); });
        world.run(1s);
        ASSERT_FALSE(fetcher->isFetching()) << seed;
        ASSERT_EQ(service->numberOfFetchers(), 0) << seed;
    }
}

// The task is made on the session directly, so the dispatcher gets its events without knowing a
// fetcher for it. It has to cancel such a task rather than let it run on.
TEST(FetcherService, ATaskWithoutItsFetcherIsEnded) {
    ServiceFixture f;
    auto dispatcher = make<BVKSessionFetcherSessionDelegateDispatcher>(f.service, 0);
    auto session = make<NSURLSession>(NSURLSessionConfiguration::ephemeralSessionConfiguration(), dispatcher, mainQueue());
    auto task = session->dataTaskWithRequest(make<NSMutableURLRequest>(NSURL::fromString("https://quemba.test/")));
    task->resume();
    f.world.run(5s);
    EXPECT_EQ(task->error().code(), NSURLErrorCancelled);
}

// Each fetcher is held in a different state when the process dies: one waits for its next try
// after a 503, one for an answer that never comes, and one for the only place of its host. The
// weak pointers live outside the block, so that they can be checked after service and world are
// gone.
TEST(FetcherService, ItsFetchersAreReleasedWhenTheProcessIsKilled) {
    std::vector<std::weak_ptr<BVKSessionFetcher>> watched;
    {
        SimulatedWorld world;
        ScriptedServer& servers = ScriptedServer::install();
        servers.on("https://busy.test/", [](auto&) { return ServerAnswer{.status = 503}; });
        servers.on("https://slow.test/", [](auto&) { return ServerAnswer{.neverAnswers = true}; });
        const auto service = make<BVKSessionFetcherService>();
        service->setMaxRunningFetchersPerHost(1);
        for (auto* url : {"https://busy.test/", "https://slow.test/", "https://slow.test/delayed"}) {
            // This reference ends with each turn of the loop, so whatever keeps a fetcher alive
            // afterwards lies in the service or in the world.
            const auto fetcher = service->fetcherWithURLString(url);
            fetcher->setRetryEnabled(true);
            fetcher->beginFetchWithCompletionHandler([](auto&, auto&) {});
            watched.push_back(fetcher);
        }
        world.run(500ms);
        world.phone.kill();
    }
    for (size_t i = 0; i < watched.size(); ++i) EXPECT_TRUE(watched[i].expired()) << i;
}

// Half a second in, both requests are still unanswered. Their handlers have to be called with
// NSURLErrorCancelled, which is -999, and not be left waiting for ever.
TEST(FetcherService, ASessionThatEndsTakesItsFetchesAlong) {
    ServiceFixture f;
    f.begin("https://quemba.test/1");
    f.begin("https://quemba.test/2");
    f.world.run(500ms);
    f.service->session()->invalidateAndCancel();
    f.world.run(5s);
    EXPECT_EQ(f.done, "(-999)(-999)");
}

// The faked body starts with a slash because the fixture's handler cuts off the first character.
// Waiting for the first mock before making the second one fixes the order in done.
TEST(FetcherService, MocksAnswerWithoutANetwork) {
    ServiceFixture f;
    f.service = BVKSessionFetcherService::mockFetcherServiceWithFakedData(Data(std::string("/fake")), {});
    f.begin("https://quemba.test/");
    EXPECT_TRUE(f.service->waitForCompletionOfAllFetchersWithTimeout(1));
    f.service = BVKSessionFetcherService::mockFetcherServiceWithFakedData({}, NSError("x", 500));
    f.begin("https://quemba.test/");
    f.world.run(1s);
    EXPECT_EQ(f.done, "fake(500)");
    EXPECT_THAT(f.servers.heard(), IsEmpty());
}

// Blanks and commas become underscores, while brackets, slashes and line ends vanish, so the slash
// before the version stays the only one in a token. With an empty short version the bundle version
// takes its place, and a declared BVKUserAgentID goes before the bundle's identifier.
TEST(UserAgent, NamesProgramAndPhone) {
    SimulatedWorld world;
    EXPECT_EQ(CleanUserAgentToken("My App, (beta)/2\xc2\xa0\n"), "My_App__beta2");
    EXPECT_EQ(StandardUserAgent(), "com.quemba.dulm/1.6.10 iPhone/8.4 hw/iPhone7_2");
    NSBundle bundle;
    bundle.shortVersion = "";
    bundle.bundleVersion = "7 b";
    EXPECT_EQ(UserAgentAppToken(bundle), "com.quemba.dulm/7_b");
    bundle.declarations["BVKUserAgentID"] = "Dulm, tried";
    EXPECT_EQ(UserAgentAppToken(bundle), "Dulm__tried/7_b");
}

}  // namespace
}  // namespace dulm
