/*
 * Drives a location upload server inside a simulated phone, network and location service, and
 * compares what the callback hears, what still waits in an account's cache and what the service
 * has filed. UploadWorld signs in two accounts and builds the server; its report() hands over
 * locations and lets simulated time run until the callback comes. Some tests provoke single
 * failures such as a lost answer or expired background time, while Journey mixes failures at
 * random with restarts and kills and keeps its own books. The settings tests use the same world.
 */
#include "location_reporting/server/server.h"

#include <gmock/gmock.h>

#include "location_reporting/runtime/work_thread.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/storage/json.h"
#include "platform/system/network.h"
#include "simulator/services/location_service.h"
#include "sso/testing/sso_world.h"

namespace dulm {
using namespace testing;
using services::Fault;
using services::sampleUser;
using services::secondUser;

namespace {

/// A phone with two accounts, for both of which the service takes locations.
struct UploadWorld : SSOWorld {
    struct Host : ULRServerDelegate {
        std::shared_ptr<ULRMonitor> monitor() override { return nullptr; }
        std::optional<std::string> connectionDeviceRestrictionForIdentity(ULRConnection&, const ULRIdentity&) override {
            return "noRestriction";
        }
    };
    struct Hits : RecordedErrors, ULRUploadTracker {
        void trackLocationDetectionToReportLatency(double) override { ++locations; }
        void trackLocationReportNetworkLatency(double) override { ++reports; }
        std::atomic<int> locations = 0, reports = 0;
    };
    /// What a callback was told, over all its calls.
    struct Told {
        int calls = 0;
        bool wasPostponed = false;
        std::shared_ptr<ULRWexdalSettings> settings;
        int64_t code = 0;
    };

    explicit UploadWorld(uint64_t seed = Simulation::usualSeed) : SSOWorld(seed) {
        for (auto* user : {&sampleUser(), &secondUser()}) {
            signIn(*user);
            services.get<services::LocationService>()->switchReporting(*user, true);
        }
        launchServer();
    }
    ~UploadWorld() { letGo(); }

    void launchServer() {
        UIApplication::sharedApplication().finishLaunching();
        observer = ULRBackgroundObserver::create(host);
        server = ULRServer::create(host, {observer, service, hits});
    }
    void letGo() {
        server = nullptr;
        observer = nullptr;
    }
    // The objects of the old process go first, then the world restarts, then new ones are built.
    // What the new cache holds has therefore been read back from storage.
    void relaunch() {
        letGo();
        SSOWorld::relaunch();
        launchServer();
    }

    // Makes a new object on each call and looks up the sign-in identity afresh, so a server that
    // finds the same cache again does so by the account and not by the pointer.
    ULRServer::Identity identity(const services::User& user = sampleUser(), std::shared_ptr<ULRWexdalSettings> settings = {}) {
        return ULRIdentity::create({.ssoIdentity = service->identityForUserID(user.id),
                                    .device = ULRDevice::create(user.id == sampleUser().id ? 7 : -8),
                                    .serverSettings = std::move(settings),
                                    .lastModifiedDate = Date::now(),
                                    .lastModifiedLibraryLevel = 1,
                                    .keychainMetadata = {{"level", 1}},
                                    .keychainEntry = {{"acct", user.id}}});
    }
    // Holds told by reference, so told has to outlive the callback. The calls add up, while the
    // other members show the latest call.
    auto heard(Told& told) {
        return [&told](bool wasPostponed, const std::shared_ptr<ULRWexdalSettings>& settings, const NSError& error) {
            told = {told.calls + 1, wasPostponed, settings, error.code()};
        };
    }
    // Pins down that the callback doesn't come before reportLocations returns. Then simulated time
    // runs until it has come, for an hour at most.
    Told report(const ULRLocations& locations, bool immediate = false, const services::User& user = sampleUser()) {
        Told told;
        server->reportLocations(locations, identity(user), immediate, heard(told));
        EXPECT_EQ(told.calls, 0) << "never inside the call";
        phone->run(1h, [&] { return told.calls > 0; });
        return told;
    }
    // Counts what is still in the cache, where arrived() counts what the service has filed. A
    // location whose answer was lost can be in both.
    size_t waiting(const services::User& user = sampleUser()) {
        return (*server->locationUploadCacheForIdentity(*identity(user)))->locations().size();
    }
    size_t arrived(const services::User& user = sampleUser()) {
        return services.get<services::LocationService>()->locationsOf(user).size();
    }
    Value lastParameters() {
        return requestsFor("/rpc").back().body.empty() ? Value() : (*valueFromJson(requestsFor("/rpc").back().body))["params"];
    }

    /// So many metres north of home.
    static std::shared_ptr<ULRLocation> at(double meters, double age = 1) {
        return sampleLocation(age, {47 + ULRLatitudeDegreesFromMeters(meters), 8});
    }

    const std::shared_ptr<Host> host = std::make_shared<Host>();
    const std::shared_ptr<Hits> hits = std::make_shared<Hits>();
    std::shared_ptr<ULRBackgroundObserver> observer;
    std::shared_ptr<ULRServer> server;
};

}  // namespace

// The upload

TEST(LocationUpload, TellsTheServerWhoAsksAndSendsNumbersWhole) {
    // The identity carries no settings, so the last known timestamp goes out as the smallest
    // 64-bit integer, which has to arrive as a whole number.
    UploadWorld world;
    EXPECT_EQ(world.report({world.at(0)}).code, 0);
    const Value params = world.lastParameters();
    EXPECT_EQ(params["settingsLastKnownTimestampMs"], Value(std::numeric_limits<int64_t>::min()));
    EXPECT_EQ(params["deviceTag"], Value(7));
    EXPECT_EQ(params["platform"], Value("iPhone7,2/iPhone OS/8.4/com.quemba.dulm/1.6.10"));
    EXPECT_EQ(params["devicePrettyName"], Value("Phone"));
    EXPECT_EQ(params["deviceRestriction"], Value("noRestriction"));
    EXPECT_EQ(world.arrived(), 1u);
    EXPECT_EQ(world.waiting(), 0u);
    EXPECT_EQ(world.hits->locations + world.hits->reports, 2);
}

TEST(LocationUpload, WaitsUntilThePhoneHasMovedOrTimeHasPassed) {
    // The pairs sit on both sides of a limit. At 9.9 metres from the last upload an hour has to
    // pass, so 3599 seconds wait and 3600 go; at 10.1 metres ten minutes are enough, so 599 wait
    // and 600 go. An immediate report and a visit go after 61 seconds without any movement.
    const struct {
        double meters, secondsLater;
        bool immediate, isSent;
        ULRLocationSource source = ULRLocationSourceLocationUpdate;
    } cases[] = {{9.9, 3599, false, false}, {9.9, 3600, false, true}, {10.1, 599, false, false},
                 {10.1, 600, false, true},  {0, 61, true, true},      {0, 61, false, true, ULRLocationSourceVisitArrival}};
    for (auto& one : cases) {
        UploadWorld world;
        const auto first = world.at(0);
        EXPECT_FALSE(world.report({first}).wasPostponed) << "the first goes at once";
        // The second location is dated secondsLater after the first, which was itself a second
        // old. One second more puts it at least two seconds into the past, so it isn't taken for
        // one from the future.
        world.run(durationFromSeconds(one.secondsLater + 1));
        auto fields = world.at(one.meters)->fields();
        // Dated from the first location and not from now, because the first upload took simulated
        // time too and would blur the step from 3599 to 3600.
        fields.location = make<CLLocation>(fields.location->coordinate, 400, 10, 5, first->timestamp() + one.secondsLater);
        fields.source = one.source;
        const auto told = world.report({ULRLocation::create(fields)}, one.immediate);
        EXPECT_EQ(std::pair(told.wasPostponed, told.code), std::pair(!one.isSent, int64_t(0))) << one.meters << " " << one.secondsLater;
        EXPECT_EQ(world.arrived(), one.isSent ? 2u : 1u);
    }
}

TEST(LocationUpload, IsPostponedWithoutLocationsOrANetwork) {
    UploadWorld world;
    EXPECT_TRUE(world.report({}).wasPostponed);
    // Flags of 0 mean that nothing can be reached, which holds back even an immediate report.
    // Without a value the state is unknown, and the upload is tried.
    PhoneNetwork::current().setFlags(0);
    EXPECT_TRUE(world.report({world.at(0)}, true).wasPostponed);
    EXPECT_EQ(world.arrived(), 0u);
    PhoneNetwork::current().setFlags(std::nullopt);
    EXPECT_FALSE(world.report({world.at(900)}, true).wasPostponed) << "who can't tell tries";
}

TEST(LocationUpload, DoesWithTheLocationsAsTheAnswerSays) {
    // The two arrival counts follow one more attempt in the same process and another after a
    // relaunch. With noData the location stays, isn't sent by the next attempt and arrives after
    // the relaunch, hence 1, 0, 1. Success with a capital is handled like noData, and restricted
    // empties the cache.
    const struct {
        const char* source;
        int64_t code;
        size_t waiting, arrivedNext, arrivedAfterRelaunch;
    } cases[] = {{"success", 0, 0, 0, 0},
                 {"concurrentUpdate", 0, 0, 0, 0},
                 {"restricted", 4004, 0, 0, 0},
                 {"noData", 4003, 1, 0, 1},
                 {"Success", 4003, 1, 0, 1}};
    for (auto& one : cases) {
        UploadWorld world;
        world.services.get<services::LocationService>()->answerWithSource(one.source);
        EXPECT_EQ(world.report({world.at(0)}).code, one.code) << one.source;
        EXPECT_EQ(world.waiting(), one.waiting) << one.source;
        world.services.get<services::LocationService>()->answerWithSource("");
        world.server->reportCachedLocationsForIdentity(world.identity(), true, nullptr);
        world.run(60s);
        EXPECT_EQ(world.arrived(), one.arrivedNext) << one.source;
        world.relaunch();
        world.server->reportCachedLocationsForIdentity(world.identity(), true, nullptr);
        world.run(60s);
        EXPECT_EQ(world.arrived(), one.arrivedAfterRelaunch) << one.source;
    }
}

TEST(LocationUpload, KeepsTheLocationsWhenTheServerFailsOrSomethingElseAnswers) {
    UploadWorld world;
    world.services.get<services::LocationService>()->misbehave({.kind = Fault::Refuse, .status = 404});
    EXPECT_EQ(world.report({world.at(0)}).code, 3002);
    world.network->on("https://apis.quemba.test/rpc", [](auto&) { return services::textAnswer(200, "<html>Please log in", "text/html"); });
    // The page comes with status 200, so 3002 has to stem from its content. This location and the
    // first fall into the same minute, so the cache keeps one of the two.
    EXPECT_EQ(world.report({world.at(500, 0.5)}, true).code, 3002);
    EXPECT_EQ(world.hits->reports, 2) << "a failure takes its time, too";
    services::reach(world.services);
    EXPECT_EQ(world.report({}, true).wasPostponed, true);
    EXPECT_EQ(world.waiting(), 1u) << "one a minute";
}

TEST(LocationUpload, TheServerKnowsABatchAgainWhoseAnswerWasLost) {
    UploadWorld world;
    // The service gets the requests, but three answers are lost, so the phone has to send again.
    // Ages of 300, 200 and 100 seconds are over a minute apart, so thinning keeps all three
    // locations. Five requests and three arrivals mean that no repeat was filed twice.
    world.services.get<services::LocationService>()->misbehave({.kind = Fault::LoseAnswer, .times = 3});
    EXPECT_EQ(world.report({world.at(0, 300)}).code, 3002);
    EXPECT_EQ(world.report({world.at(500, 200)}, true).code, 3002);
    EXPECT_EQ(world.report({world.at(1000, 100)}, true).code, 3002);
    for (int i = 0; i < 2; ++i) world.server->reportCachedLocationsForIdentity(world.identity(), true, nullptr);
    world.run(1min);
    EXPECT_EQ(world.requestsFor("/rpc").size(), 5u);
    EXPECT_EQ(world.arrived(), 3u);
    EXPECT_EQ(world.waiting(), 0u);
}

TEST(LocationUpload, ForgetsAnAccountWhoseFilesWereNotOpenedYet) {
    UploadWorld world;
    PhoneNetwork::current().setFlags(0);
    world.report({world.at(0)});
    world.run(1s);
    world.relaunch();
    // The new server hasn't been asked for this account's cache yet, so clearing has to reach the
    // file itself. The relaunch that follows would bring the location back if just the memory had
    // been emptied.
    world.server->clearLocationCacheForIdentity(*world.identity());
    world.relaunch();
    EXPECT_EQ(world.waiting(), 0u);
}

TEST(LocationUpload, BooksAnAnswerThatComesAfterTheTimeHasRunOut) {
    UploadWorld world;
    // The report starts 20 seconds before background time ends, and the answer takes 50. After 30
    // seconds the callback has come with 3400 and the location still waits; after 90 the late
    // answer has taken it out of the cache, without a second callback.
    world.services.get<services::LocationService>()->misbehave({.kind = Fault::Delay, .delay = 50s});
    UploadWorld::Told told;
    UIApplication::sharedApplication().enterBackground();
    world.run(UIApplication::backgroundTimeLimit - 20s);
    world.server->reportLocations({world.at(0)}, world.identity(), false, world.heard(told));
    world.run(30s);
    EXPECT_EQ(std::pair(told.calls, told.code), std::pair(1, int64_t(3400)));
    EXPECT_EQ(world.waiting(), 1u);
    world.run(60s);
    EXPECT_EQ(told.calls, 1);
    EXPECT_EQ(world.waiting(), 0u);
    EXPECT_EQ(world.arrived(), 1u);
}

TEST(LocationUpload, NeedsAnAccountThatIsSignedIn) {
    UploadWorld world;
    const auto identity = world.identity();
    Heard<> forgotten;
    world.service->forgetIdentity(identity->ssoIdentity, forgotten);
    world.run();
    UploadWorld::Told told;
    world.server->reportLocations({world.at(0)}, identity, true, world.heard(told));
    world.run();
    EXPECT_EQ(std::pair(told.calls, told.code), std::pair(1, int64_t(3002)));
    EXPECT_THAT(world.hits->codes(), ElementsAre(2700, 3002));
}

TEST(LocationUpload, GoesOnForAnAccountThatHasSignedInAgain) {
    UploadWorld world;
    EXPECT_EQ(world.report({world.at(0)}).code, 0);
    Heard<> forgotten;
    world.service->forgetIdentity(world.identity()->ssoIdentity, forgotten);
    world.run();
    world.signIn();
    // report() looks the identity up anew, so this upload runs under the new sign-in. What the
    // server kept from the first upload must not tie it to the forgotten one.
    EXPECT_EQ(world.report({world.at(900)}, true).code, 0);
    EXPECT_EQ(world.arrived(), 2u);
}

TEST(LocationUpload, KeepsLocationsThatThereIsNoTimeToSend) {
    UploadWorld world;
    UIApplication::sharedApplication().grantsBackgroundTime = false;
    // Time that is refused from the start gives 3401, time that runs out on the way 3400. Either
    // way the location stays in the cache.
    EXPECT_EQ(world.report({world.at(0)}).code, 3401);
    EXPECT_EQ(world.waiting(), 1u);
}

TEST(LocationUpload, AnswersAlsoWhenItsThreadCouldNotHearThatTimeRanOut) {
    for (const Duration beforeTheEnd : {0s, 20s}) {  // while it signs in, and while it waits for the server
        UploadWorld world;
        world.services.get<services::LocationService>()->misbehave({.kind = Fault::Ignore, .times = 100});
        const auto thread = ULRWorkThread::create("management", world.observer);
        UIApplication::sharedApplication().enterBackground();
        world.run(UIApplication::backgroundTimeLimit - 30s);
        UploadWorld::Told told;
        thread->performBlock([&] { world.server->reportLocations({world.at(0)}, world.identity(), true, world.heard(told)); });
        world.run(beforeTheEnd);
        // Holds the reporting thread until the main thread has run its loop for 40 seconds. At the
        // report 30 seconds were left, so time runs out while this thread can't take any work: the
        // wait ends 40 or 60 seconds after the report. The callback still has to come once, with
        // 3400.
        thread->performBlock([] { EXPECT_TRUE(ULRThread::mainThread()->performSynchronousBlock([] { RunLoop::current().run(40s); })); });
        world.run(1h);
        EXPECT_EQ(std::pair(told.calls, told.code), std::pair(1, int64_t(3400)));
        thread->stop();
    }
}

// The proof: whatever fails, what has reached the file of an account reaches the server for that account, and not again once that is known.

namespace {

struct Journey : UploadWorld {
    explicit Journey(uint64_t seed) : UploadWorld(seed) { startThread(); }
    ~Journey() { endThread(); }
    void startThread() { thread = ULRWorkThread::create("management", observer); }
    // restart() kills the process before it calls this. A killed process has nothing left to stop
    // in good order, so the thread is just dropped.
    void endThread() {
        if (!Process::currentIsKilled()) thread->stop();
        thread = nullptr;
    }
    static const services::User& user(size_t account) { return services::allUsers()[account]; }

    /// Each lies so far from the others, in place and time, that nothing thins them out.
    std::shared_ptr<ULRLocation> next() {
        // Location 3, for example, lies 3000 metres north and is dated 183 seconds after start. 61
        // seconds are just over the minute that thinning leaves between two, and a kilometre is
        // far beyond its ten metres.
        ++made;
        return at(1000.0 * made, Date::now() - (start + 61 * made));
    }
    // The latitude serves as the name, since a kilometre shifts it by about 90,000 units of E7. As
    // a whole number it can be compared directly with what the service filed.
    static int64_t nameOf(const ULRLocation& location) { return ULRLatitudeE7FromCoordinate(location.coordinate()); }
    std::map<int64_t, int> arrivals(size_t account) {
        std::map<int64_t, int> counts;
        for (auto& one : services.get<services::LocationService>()->locationsOf(user(account)))
            ++counts[one["location"]["latitudeE7"].int64()];
        return counts;
    }

    void reportOne(size_t account, bool immediate) {
        // Shared with the callback, which outlives this function. A second call fails the test; a
        // missing one doesn't, as a kill may prevent it.
        const auto calls = std::make_shared<std::atomic<int>>();
        const auto answered = [calls](bool, auto&, auto&) { EXPECT_EQ(++*calls, 1); };
        // Identity and location are made now, and the block holds on to the present server. If a
        // kill comes before the block runs, the location has not reached a file, so takeStock()
        // doesn't see it and it doesn't count as lost.
        thread->performBlock([=, server = server, who = identity(user(account)), location = next()] {
            server->reportLocations({location}, who, immediate, answered);
        });
    }
    /// What the files hold now, and what they no longer do.
    void takeStock() {
        for (size_t account = 0; account < std::size(filed); ++account) {
            const auto cache = *server->locationUploadCacheForIdentity(*identity(user(account)));
            std::set<int64_t> held;
            for (auto& one : cache->locations()) held.insert(nameOf(*one));
            // Waits for the disk before the names go into filed, because a kill could still undo
            // what is in memory alone.
            cache->waitForIOFinished();
            // Counted after held was read. The other way round a location could arrive and leave
            // the cache in between, and would be booked with 0 arrivals.
            const auto counts = arrivals(account);
            filed[account].insert(held.begin(), held.end());
            // try_emplace keeps the first count. A location that left the cache after one arrival
            // stays booked with 1, so a second arrival shows as a difference at the end.
            for (const int64_t name : filed[account])
                if (!held.contains(name)) booked[account].try_emplace(name, counts.contains(name) ? counts.at(name) : 0);
        }
    }
    void restart(bool killed) {
        if (killed) phone->kill();
        endThread();
        relaunch();
        startThread();
        takeStock();
    }
    /// In the middle of something, most likely.
    void killSoon() {
        reportOne(randomBelow(2), true);
        // The condition comes true at a random check, from the first to the fortieth, so the kill
        // can strike between two pieces of work that belong together.
        phone->run(60s, [jobs = randomBelow(40)]() mutable { return jobs-- == 0; });
        restart(true);
    }
    void doSomething() {
        switch (randomBelow(12)) {
            case 0:
                return killSoon();
            case 1:
                return restart(false);
            case 2:
                return takeStock();
            case 3:
                UIApplication::sharedApplication().enterBackground();
                break;
            case 4:
                UIApplication::sharedApplication().enterForeground();
                break;
            default:
                reportOne(randomBelow(2), randomBelow(2) == 0);
        }
        // About half of the pauses stay under half a second, so the next step can fall into a
        // running upload; the others last up to 200 seconds.
        run(1ms * randomBelow(randomBelow(2) ? 500 : 200'000));
    }

    // Two hours leave room for 118 locations, 61 seconds apart, before one would be dated in the
    // future. A journey makes 62 at most: one a step and two at the end.
    const Date start = Date::now() - 7200;
    int made = 0;
    std::shared_ptr<ULRWorkThread> thread;
    std::set<int64_t> filed[2];        // by account
    std::map<int64_t, int> booked[2];  // how often it had arrived when the file no longer held it
};

}  // namespace

TEST(LocationUpload, LosesNothingAndMixesNothingUpWhateverFails) {
    for (int seed = 0; seed < seeds(15); ++seed) {
        Journey journey(seed);
        journey.services.setFaultsInHundred(30);
        for (int step = 0; step < 60; ++step) journey.doSomething();
        // From here no more faults are mixed in. The restart gives a fresh process, and one
        // immediate report per account pushes out what still waits, with an hour to finish.
        journey.services.setFaultsInHundred(0);
        journey.restart(false);
        for (size_t account = 0; account < 2; ++account) journey.reportOne(account, true);
        journey.run(1h);
        journey.takeStock();

        std::set<int64_t> all;
        for (size_t account = 0; account < 2; ++account) {
            EXPECT_EQ(journey.waiting(Journey::user(account)), 0u);
            const auto counts = journey.arrivals(account);
            for (auto& [name, count] : counts) EXPECT_TRUE(all.insert(name).second) << "in two accounts";
            for (const int64_t name : journey.filed[account]) EXPECT_TRUE(counts.contains(name)) << "lost";
            for (auto& [name, count] : journey.booked[account])
                EXPECT_EQ(counts.contains(name) ? counts.at(name) : 0, count) << "sent again";
        }
        if (HasFailure()) break;
    }
}

// Settings

TEST(LocationSettings, AreJudgedByWhatTheServerSays) {
    using Operation = ULRServer::RequestRef (ULRServer::*)(const ULRServer::Identity&, ULRServer::SettingsCallback);
    const Operation read = &ULRServer::requestServerSettingsForIdentity, on = &ULRServer::enableReportingForIdentity,
                    off = &ULRServer::disableReportingForIdentity, historyOn = &ULRServer::enableHistoryForIdentity,
                    historyOff = &ULRServer::disableHistoryForIdentity, bothOn = &ULRServer::enableHistoryAndReportingForIdentity;
    // The rows share one world and run in order, so each finds the account as the rows before left
    // it. "on, concurrently" gives 0 because reporting was switched on before; the same answer
    // gives 4002 in "on, overtaken", since "off" lies between them. Moving a row can change what
    // it has to expect.
    const struct {
        const char* what;
        Operation operation;
        const char* source;  // none: the service does as it is told
        int64_t code;
        // An error can still bring settings: 4001 and 4002 do, 4000 doesn't. clears tells whether
        // the waiting location is gone afterwards.
        bool hasSettings, clears;
    } cases[] = {
        {"read", read, "", 0, true, false},
        {"read without data", read, "noData", 0, true, false},
        {"read, restricted", read, "restricted", 4001, true, true},
        {"read, unexpected", read, "Success", 4000, false, true},
        {"on", on, "", 0, true, false},
        {"on without data", on, "noData", 4000, false, true},
        {"on, concurrently", on, "concurrentUpdate", 0, true, false},
        {"off", off, "", 0, true, true},
        {"off, restricted", off, "restricted", 0, true, true},
        {"off, concurrently", off, "concurrentUpdate", 0, true, true},
        {"on, overtaken", on, "concurrentUpdate", 4002, true, true},
        {"history on, overtaken", historyOn, "concurrentUpdate", 4002, true, false},
        {"history off, concurrently", historyOff, "concurrentUpdate", 0, true, false},
        {"both on", bothOn, "", 0, true, false},
        {"history off, but the answer is from before", historyOff, "success", 4002, true, false},
        {"both on, concurrently", bothOn, "concurrentUpdate", 0, true, false},
        {"both on, restricted", bothOn, "restricted", 4001, true, true},
    };
    UploadWorld world;
    // Each row adds a location first. Rows that clear nothing leave theirs to the next one, yet
    // the count stays at 1, as locations within a minute are thinned to one.
    for (auto& one : cases) {
        (*world.server->locationUploadCacheForIdentity(*world.identity()))->addLocations({world.at(0)});
        world.services.get<services::LocationService>()->answerWithSource(one.source);
        std::shared_ptr<ULRWexdalSettings> settings;
        // Empty until the callback comes, so a missing callback can't pass for code 0.
        std::optional<int64_t> code;
        (*world.server.*one.operation)(world.identity(), [&](auto& answer, auto& error) {
            settings = answer;
            code = error.code();
        });
        world.run();
        EXPECT_EQ(code, one.code) << one.what;
        EXPECT_EQ(settings != nullptr, one.hasSettings) << one.what;
        EXPECT_EQ(world.waiting(), one.clears ? 0u : 1u) << one.what;
    }
}

TEST(LocationSettings, AreOnlyAskedForWithTimeToHearTheAnswer) {
    UploadWorld world;
    UIApplication::sharedApplication().grantsBackgroundTime = false;
    std::vector<int64_t> codes;
    const auto heard = [&](auto&, auto& error) { codes.push_back(error.code()); };
    world.server->enableReportingForIdentity(world.identity(), heard);
    world.run();
    world.server->enableHistoryAndReportingForIdentity(world.identity(), heard);
    world.run();
    EXPECT_THAT(codes, ElementsAre(3401, 3101)) << "the second tries all the same";
}

TEST(LocationSettings, ListTheOtherDevicesAndSwitchThem) {
    UploadWorld world;
    world.services.get<services::LocationService>()->addDevice(sampleUser(), 99, "Tablet");
    ULRServer::RemoteDevices devices;
    int withSettings = 0;
    const auto heard = [&](auto& settings, auto& answer, auto& error) {
        EXPECT_EQ(error.code(), 0);
        devices = answer;
        // Settings come with an answer from the service and not with a list from memory, so this
        // counts how often the service was really asked. After 61 seconds the remembered list is
        // no longer used.
        withSettings += settings != nullptr;
    };
    const auto ask = [&] {
        devices.clear();
        world.server->requestRemoteDeviceInfoForIdentity(world.identity(), heard);
        world.run();
        ASSERT_EQ(devices.size(), 1u) << "not this phone";
    };
    ask();
    EXPECT_EQ(devices[0]->prettyName(), "Tablet");
    EXPECT_TRUE(devices[0]->isReportingEnabled());
    ask();
    EXPECT_EQ(withSettings, 1) << "the second time from memory";

    world.server->enableReportsForRemoteDevice(false, ULRRemoteDevice::create(devices[0]), world.identity(), heard);
    world.run();
    ask();
    EXPECT_FALSE(devices[0]->isReportingEnabled());
    EXPECT_EQ(withSettings, 2);
    world.run(61s);
    ask();
    EXPECT_EQ(withSettings, 3);
}

TEST(LocationSettings, CanComeFromTheTrialService) {
    UploadWorld world;
    const auto hostAsked = [&](bool staging) {
        world.server->setUseStagingServer(staging);
        world.server->requestServerSettingsForIdentity(world.identity(), nullptr);
        world.run();
        return world.requestsFor("/rpc").back().host;
    };
    EXPECT_EQ(hostAsked(false), hosts::apis);
    EXPECT_EQ(hostAsked(true), hosts::apisTrial);
    EXPECT_EQ(hostAsked(false), hosts::apis);
}

}  // namespace dulm
