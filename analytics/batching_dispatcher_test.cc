/*
 * Runs the dispatcher against simulated services, with a clock that moves when the test runs the
 * world, so hours and days pass at once. Most tests queue hits through a tracker, let time go by
 * or ask for a dispatch, and compare what the service received with what is still stored. Later
 * tests launch, end and kill whole processes that share a home folder, to see what survives on
 * disk. The last ones repeat random lives and random thread orders over many seeds, and name the
 * seed that failed.
 */
#include <gmock/gmock.h>

#include "analytics/properties_store.h"
#include "analytics/testing/analytics_world.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/testing/limits.h"

namespace dulm {
namespace {

using namespace testing;
using enum DZWDispatchResult;
using services::Fault;

struct Dispatcher : Test, AnalyticsWorld {
    std::vector<DZWDispatchResult> results;
    void askOnce() {
        library.dispatchWithCompletionHandler([this](DZWDispatchResult result) {
            EXPECT_TRUE(isMainThread());
            results.push_back(result);
        });
    }
    // Cuts each URL at its query, because a GET carries the hit there and would never equal a
    // plain address.
    std::vector<std::string> requests() {
        std::vector<std::string> all;
        for (auto& heard : network.heard()) all.push_back(heard.request.method + " " + heard.url.substr(0, heard.url.find('?')));
        return all;
    }
};

// A lone short hit goes as a GET, a lone one of 2500 characters as a POST that is not compressed,
// and several together as a gzip batch.
TEST_F(Dispatcher, ChoosesTheRequestByCountSizeAndTransport) {
    sendEvents(1);
    deliver();
    tracker->send(event(std::string(2500, 'x')));
    deliver();
    for (const char* secure : {"0", "1", "0", "1"})
        tracker->send(DZWDictionaryBuilder().setAll(event(secure)).set(secure, "useSecure").build());
    // A batch has one transport, which the oldest hit decides. Of 0, 1, 0, 1 the first request
    // takes both insecure hits, and the secure ones wait for the second, hence the changed order.
    EXPECT_THAT(deliver(), ElementsAre("0", "0", "1", "1"));
    const DZWBatchingDispatcher::Settings usual;
    EXPECT_THAT(requests(), ElementsAre("GET " + usual.httpsURL, "POST " + usual.httpsURL, "POST " + usual.httpBatchURL,
                                        "POST " + usual.httpsBatchURL));
    EXPECT_EQ(network.heard()[1].request.fields.value("Content-Encoding"), std::nullopt);
    EXPECT_EQ(network.heard()[2].request.fields.value("Content-Encoding"), "gzip");
}

// The texts alone grow from 16 * 150 = 2400 to 16 * 329 = 5264 characters, and the other fields
// come on top. Going up one character at a time meets the limit exactly as well as just below and
// above it. A hit that no longer fits has to go with a later request.
TEST_F(Dispatcher, LosesNoHitWhateverItsLength) {
    for (size_t length = 150; length < 330; ++length) {  // sixteen hits cross the limit of one body somewhere here
        for (int i = 0; i < 16; ++i) tracker->send(event(std::string(length, 'x')));
        ASSERT_EQ(deliver().size(), 16u) << length;
        world.run(40s);
    }
}

// The run of 30 days equals the maxHitAge of 2592000 seconds, and 9000 characters exceed the
// maxHitSize of 8192. The 25 old hits are more than the 20 that one dispatch takes, so a full load
// of expired hits must not keep the fresh one from being found.
TEST_F(Dispatcher, DropsWhatIsTooOldOrTooLong) {
    sendEvents(25);
    world.run(30 * 24h);
    tracker->send(event(std::string(9000, 'x')));
    tracker->send(event("fresh"));
    EXPECT_THAT(deliver(), ElementsAre("fresh"));
    EXPECT_EQ(requests().size(), 1u);
    EXPECT_EQ(storedHits(), 0);
}

// The hit is stored with a time of one minute after the start of 1970. Taken literally, its age
// after the clock is set would be decades, and it would be dropped as too old.
TEST_F(Dispatcher, WhatAPhoneStoresBeforeItsClockIsSetCountsAsNew) {
    const Date now = Date::now();
    world.engine.setWallClock(Date::since1970(60));
    sendEvents(1);
    world.run(1s);
    world.engine.setWallClock(now);
    const auto waited = deliver("qt");  // in milliseconds
    ASSERT_EQ(waited.size(), 1u);
    // The leading zero lets an empty field count as 0 where stod would throw, and leaves a number
    // as it is: "01234" is 1234.
    EXPECT_LT(std::stod("0" + waited[0]), 60'000);
}

TEST_F(Dispatcher, SendsOneByOneForAnHourAfterABatchWasRefused) {
    service()->takesBatches = false;
    sendEvents(3);
    askOnce();
    world.run(1s);
    EXPECT_THAT(results, ElementsAre(Error));
    // The refused batch has stayed in the store, so the same three hits now arrive in their old
    // order, one request each.
    EXPECT_THAT(deliver(), ElementsAre("0", "1", "2"));
    EXPECT_THAT(requests(), ElementsAre(EndsWith("/batch"), EndsWith("/collect"), EndsWith("/collect"), EndsWith("/collect")));
    world.run(1h);
    sendEvents(2);
    deliver();
    EXPECT_THAT(requests().back(), EndsWith("/batch"));
}

// The two faults are used up in order: the first request gets no answer and leaves 2 hits, the
// second gets status 500 and leaves 0. An answer with an error status therefore still counts as
// Good.
TEST_F(Dispatcher, AnyOtherAnswerDeletesTheHitsAndNoAnswerKeepsThem) {
    service()->misbehave({.kind = Fault::Ignore});
    service()->misbehave({.kind = Fault::Refuse, .status = 500});
    sendEvents(2);
    for (const int64_t left : {2, 0}) {
        askOnce();
        world.run(2min);
        EXPECT_EQ(storedHits(), left);
    }
    EXPECT_THAT(results, ElementsAre(Error, Good));
}

TEST_F(Dispatcher, EachRequestKeepsItsOwnHandler) {
    service()->misbehave({.kind = Fault::Delay});
    sendEvents(2);
    library.setDispatchInterval(20);
    askOnce();
    library.dispatch();
    // The first request is still under way, so this call gets NoData at once and its result comes
    // before the Good of the first. The dispatch in between must not replace the waiting handler.
    askOnce();
    world.run(1min);
    EXPECT_THAT(results, ElementsAre(NoData, Good));
    // Asking with a handler has switched off the interval of 20 that was set before.
    EXPECT_EQ(library.dispatchInterval(), -1);
}

// The hits are on disk before the limit makes further writing fail. In the hour that follows, the
// timer of 120 seconds could fire about 30 times, and each time a hit whose deletion had failed
// would go out again.
TEST_F(Dispatcher, SendsNothingTwiceBecauseTheDiskIsFull) {
    library.setDispatchInterval(120);
    sendEvents(3);
    world.run(1s);
    const LimitedFileSize full(0);
    world.run(1h);
    EXPECT_EQ(service()->hits.size(), 3u);
    EXPECT_EQ(storedHits(), 0);
}

TEST_F(Dispatcher, KeepsHitsWhileOffline) {
    library.setDispatchInterval(120);
    PhoneNetwork::current().setFlags(0);
    sendEvents(45);
    world.run(1h);
    EXPECT_THAT(requests(), IsEmpty());
    PhoneNetwork::current().setFlags(kSCNetworkReachabilityFlagsReachable);
    // The timer starts anew when the network returns, so a full interval passes first: nothing has
    // left after 119 seconds. Two seconds later all 45 are gone, which takes at least three
    // requests of up to 20, so these follow each other without waiting for the timer.
    world.run(119s);
    EXPECT_EQ(storedHits(), 45);
    world.run(2s);
    EXPECT_EQ(service()->hits.size(), 45u);
    EXPECT_EQ(storedHits(), 0);
}

TEST_F(Dispatcher, AsksAHostThatFailsLessAndLessOften) {
    library.setDispatchInterval(20);
    network.failOn("https://", NSURLErrorTimedOut);
    sendEvents(1);
    world.run(12h);
    // At a steady 20 seconds, 12 hours would give 2160 requests. The pause has to grow, but must
    // also stay within about half an hour, since 31 minutes are enough for the hit to leave once
    // the host answers.
    EXPECT_LT(requests().size(), 40U);
    ScriptedServer& mended = reach(services);
    world.run(31min);
    EXPECT_EQ(storedHits(), 0);

    mended.failOn("https://", NSURLErrorTimedOut);
    sendEvents(1);
    world.run(1h);
    reach(services);
    // Losing the network and getting it back ends the long pause. After that the usual interval of
    // 20 seconds applies, and 21 are enough.
    for (const uint32_t flags : {0U, uint32_t(kSCNetworkReachabilityFlagsReachable)}) {
        PhoneNetwork::current().setFlags(flags);
        world.run(21s);
    }
    EXPECT_EQ(storedHits(), 0) << "on another network";
}

// Hits stored before opting out are deleted and those sent during it are not stored. The late
// answer belongs to a hit that is already gone, and must not take the new hit with it.
TEST_F(Dispatcher, OptingOutDeletesAndDrops) {
    service()->misbehave({.kind = Fault::Delay});
    sendEvents(1);
    deliver();
    sendEvents(3);
    library.setOptOut(true);
    sendEvents(1);
    EXPECT_EQ(storedHits(), 0);
    library.setOptOut(false);
    tracker->send(event("afterwards"));  // the answer to the first request is still to come
    world.run(1min);
    EXPECT_THAT(deliver(), ElementsAre("afterwards"));
}

// The hits are still deleted as if they had been sent; otherwise the store would keep growing
// during a dry run.
TEST_F(Dispatcher, ADryRunNeverTouchesTheNetwork) {
    library.setDryRun(true);
    sendEvents(30);
    deliver();
    EXPECT_EQ(storedHits(), 0);
    EXPECT_THAT(requests(), IsEmpty());
}

TEST_F(Dispatcher, AnotherKindOfConnectionGetsTheRequestsAndTheDryRunAlsoAfterAReset) {
    // This connection never answers and ignores being cancelled, so the dispatcher has to let go
    // of the request by itself when the library is reset.
    struct Silent : NSObject, DZWConnection {
        void cancel() override {}
    };
    std::vector<std::string> told;
    const auto connect = [&](auto request, auto, auto) {
        told.push_back(request->HTTPMethod);
        return make<Silent>();
    };
    library.setDryRun(true);
    // The new class is told the current mode as soon as it is set, hence "dry" before the change
    // to "real".
    library.setUrlConnectionClass({connect, [&](bool dry) { told.push_back(dry ? "dry" : "real"); }});
    library.setDryRun(false);
    // The first round sends one hit as a GET. The second shows that the class outlives the reset,
    // and with more than one hit waiting it gets a POST.
    for (const int count : {1, 2}) {
        tracker = library.trackerWithTrackingId("QA-1-1");
        sendEvents(count);
        deliver();
        library.reset();
    }
    EXPECT_THAT(told, ElementsAre("dry", "real", "GET", "POST"));
    EXPECT_THAT(requests(), IsEmpty());
}

TEST_F(Dispatcher, AResetAnswersWhoeverWaitsForARequest) {
    service()->misbehave({.kind = Fault::Ignore});
    sendEvents(1);
    tracker = nullptr;  // with it goes the last owner of the dispatcher
    askOnce();
    world.run(1s);
    library.reset();
    // Runs on for two minutes so that a second call of the handler would show up in the results.
    world.run(2min);
    EXPECT_THAT(results, ElementsAre(Error));
}

TEST_F(Dispatcher, WritesTheHitsOfOneMomentInOneGo) {
    const auto writes = [](const char* file) {  // as the file itself counts them
        // An SQLite file keeps a change counter in bytes 24 to 27 of its header, highest byte
        // first, so byte 27 moves by one with each write transaction.
        const Data head = *NSFileManager::defaultManager().read(DZWDataStore::databaseFullPath(file));
        return uint8_t(head.view()[27]);
    };
    sendEvents(1);
    world.run(2s);
    const int hits = writes(DZWDataStore::fileName), numbers = writes(DZWAnalyticsPropertiesStore::fileName);
    // Twenty hits arrive within half a second, yet each of the two files may change only once.
    for (int i = 0; i < 5; ++i) {
        sendEvents(4);
        world.run(100ms);
    }
    world.run(1s);
    EXPECT_EQ(writes(DZWDataStore::fileName), hits + 1);
    EXPECT_EQ(writes(DZWAnalyticsPropertiesStore::fileName), numbers + 1);
}

TEST_F(Dispatcher, KeepsTheHitsOfAFileThatSomebodyElseHasLocked) {
    sendEvents(3);
    world.run(1s);
    ASSERT_EQ(storedHits(), 3);
    const auto other = *BVKSQLiteDatabase::databaseWithPath(DZWDataStore::databaseFullPath(DZWDataStore::fileName));
    ASSERT_EQ(other->executeSQL("BEGIN EXCLUSIVE"), SQLiteOk);
    // A locked file has to give no count at all. Were it taken for an empty or damaged one, the
    // hits could be replaced by a new store.
    EXPECT_FALSE(make<DZWDataStore>()->hitCount());
    ASSERT_TRUE(other->rollback());
    EXPECT_EQ(*make<DZWDataStore>()->hitCount(), 3);
}

TEST_F(Dispatcher, OddTextsCostNoHit) {
    tracker->set("&sf", "100");
    // The length is given for the first text because a plain literal would end at its zero byte.
    // Each byte that is not valid UTF-8 becomes one U+FFFD: the cut-off sequence of two bytes
    // gives two of them.
    for (const std::string& odd : {std::string("a\0b", 3), std::string("\xff\xfe"), std::string("x\xe2\x82"), std::string("a\nb")}) {
        tracker->set("&cid", "c" + odd);
        tracker->send(event("e" + odd));
    }
    EXPECT_THAT(deliver(), ElementsAre("ea\uFFFDb", "e\uFFFD\uFFFD", "ex\uFFFD\uFFFD", "ea\nb"));
}

// Nobody calls dispatch here: the first request gets no answer, and the usual interval has to
// bring the next attempt within three minutes.
TEST(DispatcherAtLaunch, TriesAgainWhenItsFirstAttemptFails) {
    services::Services services;
    SimulatedWorld world;
    reach(services);
    services.get<services::AnalyticsService>()->misbehave({.kind = Fault::Ignore});
    DZW::sharedInstance().trackerWithTrackingId("QA-1-1")->send(AnalyticsWorld::event("early"));
    world.run(3min);
    EXPECT_EQ(services.get<services::AnalyticsService>()->hits.size(), 1u);
}

TEST(DispatcherAtTheEnd, KeepsWhatWasSaidLastAndGivesNoNumberTwice) {
    for (const bool isKilled : {false, true}) {
        services::Services services;
        SimulatedWorld world;
        const TemporaryFolder home;
        const auto start = [&](const char* action, bool sends) {
            return Process::launch(world.engine, "another phone", [&, action, sends] {
                NSFileManager::defaultManager().setHomeFolder(home.path);
                reach(services);
                DZW::sharedInstance().setDispatchInterval(-1);
                DZW::sharedInstance().trackerWithTrackingId("QA-1-1")->send(AnalyticsWorld::event(action));
                if (sends) DZW::sharedInstance().dispatch();
            });
        };
        const auto service = [&] { return services.get<services::AnalyticsService>(); };
        service()->misbehave({.kind = Fault::Ignore});
        // The phone that will be killed dispatches, so its hit has to be on disk by the time the
        // request is out. The other one sends nothing, and its hit has to be written when the
        // process ends.
        auto phone = start("first", isKilled);
        world.run(100ms);
        isKilled ? phone->kill() : phone->end();
        phone = nullptr;
        service()->behave();
        phone = start("second", true);
        world.run(2s);  // by then it has sent them
        std::vector<std::string> seen;
        for (auto& hit : service()->hits) seen.push_back(hit["ea"] + " " + hit["_s"]);
        EXPECT_THAT(seen, ElementsAre("first 0", "second 1")) << (isKilled ? "killed" : "ended");
    }
}

/// A phone that is killed again and again, at any point of its work, on a network that comes, goes and fails.
class StormyLife {
public:
    explicit StormyLife(int seed) : world_(seed) {}
    std::set<std::string> stored, answered;

    void liveAndBeKilled() {
        const auto phone = launch([this] {
            for (int i = 0; i < 12; ++i) {
                // The counter belongs to the whole life and not to one process, so a name is never
                // used again after a kill.
                Process::current().global->after(1s * randomBelow(60), [this, name = std::to_string(++names_)] { act(name); });
                mainQueue()->after(1s * randomBelow(60), [] { PhoneNetwork::current().setFlags(randomBelow(3) ? 2 : 0); });
            }
            Process::current().global->after(1s * randomBelow(60), [] { Process::current().kill(); });
        });
        // The kill comes before the sixtieth second, so after 61 the process is gone and the next
        // may open the same folder.
        world_.run(61s);
    }
    void liveInCalm() {
        stormy_ = false;
        const auto phone = launch([] {});
        world_.run(2min);
    }

private:
    std::unique_ptr<Process> launch(Job job) {
        return Process::launch(world_.engine, "phone", [this, job] {
            NSFileManager::defaultManager().setHomeFolder(home_.path);
            ScriptedServer::install().on("https://", [this](const ServerRequest& request) { return answer(request); });
            DZW::sharedInstance().setDispatchInterval(5);
            job();
        });
    }

    void act(const std::string& name) {
        DZW& library = DZW::sharedInstance();
        const auto tracker = library.trackerWithTrackingId("QA-1-1");
        tracker->send(AnalyticsWorld::event(name));
        if (randomBelow(3) == 0) library.dispatch();
        Semaphore().wait(1100ms);  // by then it is written
        std::lock_guard guard(lock_);
        // Counts a hit as stored only when the process has outlived the wait; one that was cut off
        // before it was written may be lost.
        if (!Process::currentIsKilled()) stored.insert(name);
    }

    ServerAnswer answer(const ServerRequest& request) {
        const ServerAnswer failures[] = {{.neverAnswers = true}, {.hangsUp = true}, {.status = 502}};
        const bool isBatch = request.method == "POST";
        // A GET never meets 502 here, because for a single hit that is an answer and deletes it,
        // while a batch stays stored.
        if (stormy_ && randomBelow(2)) return failures[randomBelow(isBatch ? 3 : 2)];
        ServerAnswer answer = services_.answer(request);
        // Noted before the delay, during which the phone may be killed. It then sends the hit
        // again, which a set does not mind.
        for (auto& hit : services_.get<services::AnalyticsService>()->hits) answered.insert(hit["ea"]);
        answer.delay = 1s * randomBelow(8);
        return answer;
    }

    TemporaryFolder home_;
    services::Services services_;
    SimulatedWorld world_;
    bool stormy_ = true;
    int names_ = 0;
    Lock lock_;  // guards what is stored: several threads act
};

TEST(DispatcherOverSeeds, NoStoredHitIsLostToKillsOrTheNetwork) {
    size_t stored = 0;
    for (int seed = 0; seed < seeds(100); ++seed) {
        StormyLife life(seed);
        for (int run = 0; run < 4; ++run) life.liveAndBeKilled();
        life.liveInCalm();
        ASSERT_TRUE(std::includes(life.answered.begin(), life.answered.end(), life.stored.begin(), life.stored.end())) << "seed " << seed;
        stored += life.stored.size();
    }
    // Makes sure the seeds have tested something: on average more than 5 of at most 4 * 12 = 48
    // hits must count as stored.
    EXPECT_GT(stored, 5u * seeds(100));
}

TEST(DispatcherOverSeeds, NoOrderOfCallersDeadlocks) {
    for (int seed = 0; seed < seeds(200); ++seed) {
        AnalyticsWorld phone(seed);
        DZW& library = phone.library;
        // Answers at once on the thread that asks, the hardest case for locks that are held while
        // asking.
        ADClient::install({.determineAppInstallationAttribution = [](auto answer) { answer(true); }});  // calls back into the library
        const Job calls[] = {
            [&] { phone.sendEvents(2); },
            [&] { phone.tracker->get("&cid"); },
            [&] { library.clientId(); },
            [&] { library.trackerWithTrackingId("QA-1-2")->send(phone.event("other")); },
            [&] { library.dispatch(); },
            [&] { library.setOptOut(seed % 4 == 1); },
            [&] {
                // Even seeds reset, while seeds 1, 5, 9 and so on opt out, so the two never meet
                // in one run.
                if (seed % 2 == 0) library.reset();
            },
            [&] { library.defaultTracker(); },
        };
        const auto callers = make<Group>();
        for (const auto& call : calls) callers->async(Process::current().global, call);
        ASSERT_TRUE(callers->wait(1s)) << "seed " << seed;
        phone.world.run(1s);
        library.setOptOut(false);
        // Takes a new tracker, since the reset may have closed the dispatcher behind the earlier
        // ones.
        library.trackerWithTrackingId("QA-1-3")->send(phone.event("last"));
        ASSERT_THAT(phone.deliver(), Contains("last")) << "seed " << seed;
    }
}

}  // namespace
}  // namespace dulm
