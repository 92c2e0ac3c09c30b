/*
 * Checks trackers from outside: tests set parameters and send hits through the library, then look
 * at how many hits are stored or at what the service received. Time passes only where a test calls
 * world.run, so limits and delays can be checked to the second. A stored hit reaches the service
 * after a dispatch, which is why most tests dispatch and run the world for a second before they
 * read service()->hits.
 */
#include <gmock/gmock.h>

#include "analytics/testing/analytics_world.h"
#include "analytics/tracker_impl.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/advertising.h"
#include "platform/system/system_log.h"
#include "platform/system/uncaught_exception.h"

namespace dulm {
namespace {

using namespace testing;
struct Tracker : Test, AnalyticsWorld {};

TEST_F(Tracker, IsKnownByItsTrimmedNameAndTheFirstIsTheDefault) {
    // The name is trimmed before the lookup, and as it is already known, the tracking id "other"
    // is ignored.
    EXPECT_EQ(library.trackerWithName(" QA-1-1\n", "other"), tracker);
    EXPECT_EQ(tracker->get("&tid"), "QA-1-1");
    EXPECT_EQ(library.trackerWithName("  ", "QA-1-2"), nullptr);
    EXPECT_THAT(SystemLog::system().lines().back().message,
                ContainsRegex("ERROR: QuembaAnalytics 3.13 trackerWithName \\(dzw.cc:[0-9]+\\): Nil or empty name"));
    EXPECT_EQ(library.defaultTracker(), tracker);
    library.removeTrackerByName("QA-1-1");
    // Removing the default leaves none; the next tracker to be made takes its place.
    EXPECT_EQ(library.defaultTracker(), nullptr);
    const auto next = library.trackerWithTrackingId("QA-1-3");
    EXPECT_EQ(library.defaultTracker(), next);
}

TEST_F(Tracker, OneThatItsClassRefusesIsNotRegistered) {
    library.setTrackerImplClass([](auto, auto name) { return DZWTrackerImpl::trackerWithDispatcher(nullptr, name); });
    EXPECT_EQ(library.trackerWithTrackingId("QA-1-2"), nullptr);
    library.setTrackerImplClass(DZWTrackerImpl::trackerWithDispatcher);
    // The same id is asked for again: had the refusal been remembered, this would still be null.
    EXPECT_NE(library.trackerWithTrackingId("QA-1-2"), nullptr);
}

TEST_F(Tracker, AHitCarriesWhatWasSetWhenItWasSent) {
    tracker->set("&cid", "");
    tracker->set("&_v", "mine");
    // A null value hides the computed language, so "ul" must be absent from the hit rather than
    // filled in.
    tracker->set("&ul", std::nullopt);
    sendEvents(2);
    // The hits copied their parameters when they were sent, so this mustn't show even though they
    // are dispatched later.
    tracker->set("&cd1", "too late");
    library.dispatch();
    world.run(1s);
    auto hits = service()->hits;
    ASSERT_EQ(hits.size(), 2u);
    // The second hit is examined because its marks cover just its own making, 'y' for the event
    // and 'L' for the send; the marks of the calls to set went out with the first.
    EXPECT_THAT(hits[1],
                IsSupersetOf({Pair("_v", "m3.1"), Pair("_u", ".yL"), Pair("_s", "1"), Pair("sr", "750x1334"), Pair("an", "Dulm")}));
    EXPECT_EQ(hits[1]["cid"], library.clientId());
    EXPECT_EQ(std::stoull(hits[1]["z"]), std::stoull(hits[0]["z"]) + 1);
    for (const char* absent : {"cd1", "ul", "idfa", "ate", "dzwVersion"}) EXPECT_FALSE(hits[1].contains(absent)) << absent;
}

TEST_F(Tracker, LetsSixtyPassAndThenOneInTwoSeconds) {
    sendEvents(61);
    // Sixty hits may go at once, and the 61st is dropped, not queued.
    EXPECT_EQ(storedHits(), 60);
    // An item passes although the allowance is spent.
    tracker->send({{"&t", "item"}});
    EXPECT_EQ(storedHits(), 61);
    // Ten seconds at one hit in two seconds earn five more, so of six events five are stored: 61 +
    // 5 = 66.
    world.run(10s);
    sendEvents(6);
    EXPECT_EQ(storedHits(), 66);
}

TEST_F(Tracker, AScreenViewAdvancesTheCounterOfAll) {
    const auto before = std::stoul(*tracker->get("&a"));
    library.trackerWithTrackingId("QA-1-2")->send(DZWDictionaryBuilder::createScreenView().build());
    sendEvents(1);
    // The screen view went through another tracker, and the event after it doesn't count: the sum
    // is one more, not two.
    EXPECT_EQ(std::stoul(*tracker->get("&a")), before + 1);
}

TEST_F(Tracker, ANewAdvertisingIdentifierIsANewClientInThatVeryHit) {
    tracker->setAllowIDFACollection(true);
    sendEvents(2);
    const auto first = library.clientId();
    ASIdentifierManager::sharedManager().advertisingIdentifier = "ANOTHER";
    sendEvents(1);
    world.run(25h);
    sendEvents(1);
    library.dispatch();
    world.run(1s);
    std::vector<std::string> seen;
    for (auto hit : service()->hits)
        seen.push_back(format("%@ _crc=%@ _s=%@", hit["cid"] == first ? "old" : "new", hit["_crc"], hit["_s"]));
    // The third hit is the first to see the changed identifier: it already has the new client id,
    // counts the change in _crc and starts _s from 0. In the fourth, _crc is back at 0 while _s
    // goes on.
    EXPECT_THAT(seen, ElementsAre("old _crc=0 _s=0", "old _crc=0 _s=1", "new _crc=1 _s=0", "new _crc=0 _s=1"));
}

TEST_F(Tracker, AMissingAdvertisingIdentifierIsNoChange) {
    tracker->setAllowIDFACollection(true);
    sendEvents(1);
    const auto first = library.clientId();
    ASIdentifierManager::sharedManager().advertisingIdentifier = "";
    sendEvents(1);
    EXPECT_THAT(deliver("cid"), ElementsAre(*first, *first));
}

TEST_F(Tracker, TheSampleIsChosenByClientId) {
    // The hash modulo 10000 is 9345, so a rate of 93.45 just leaves this client out and 93.46 just
    // takes it in. A rate that isn't a number, "5x", holds nothing back.
    tracker->set("&cid", "a");  // hashes to 1589345
    for (const char* rate : {"93.45", "93.46", "0", "100.0", "5x"}) {
        tracker->set("&sf", rate);
        sendEvents(1);
    }
    EXPECT_THAT(deliver("sf"), ElementsAre("93.46", "100.0", "5x"));
}

TEST_F(Tracker, AnInstallationFromACampaignIsToldOnce) {
    const Date firstStart = *NSUserDefaults::standardUserDefaults().dateForKey(DZWFirstInitTimeStamp);
    ADClient::install({.lookupAdConversionDetails = [](auto answer) { mainQueue()->async([answer] { answer(Date::now()); }); }});
    world.run(1h);
    sendEvents(2);
    world.run(1s);
    sendEvents(1);
    library.dispatch();
    world.run(1s);
    auto hits = service()->hits;
    // Three events and one hit about the campaign, which comes first and bears the time of the
    // first start in milliseconds, not that of the answer.
    ASSERT_EQ(hits.size(), 4u);
    EXPECT_THAT(hits[0], IsSupersetOf({Pair("t", "data"), Pair("cs", "iAd"), Pair("ni", "1")}));
    EXPECT_EQ(std::stod(hits[0]["ht"]), firstStart.since1970() * 1000);

    world.run(24h);
    library.trackerWithTrackingId("QA-1-2")->send(event("a day later"));
    world.run(1s);
    // Only the event is stored: neither a new day nor another tracker makes the campaign be told
    // again.
    EXPECT_EQ(storedHits(), 1);
}

// A plain function pointer can't capture anything, so the handler counts in a shared object.
struct Crashes : NSObject {
    int heard = 0;
};

TEST_F(Tracker, AnUncaughtExceptionLeavesBeforeTheEarlierHandlerHearsOfIt) {
    const NSUncaughtExceptionHandler earlier = [](const NSException&) { ++shared<Crashes>().heard; };
    NSSetUncaughtExceptionHandler(earlier);
    library.setTrackUncaughtExceptions(true);
    // Switching it on twice mustn't make the library take its own handler for the earlier one, or
    // the last check of the handler would fail.
    library.setTrackUncaughtExceptions(true);
    reportUncaughtException(NSException(NSException::range, "a secret"));
    reportUncaughtException(NSException(NSException::generic, ""));
    // There is no dispatch and no run of the world here: the hit must have left while the
    // exception was being reported. Of the two exceptions only the first is sent and passed on.
    auto hits = service()->hits;
    ASSERT_EQ(hits.size(), 1u);
    // The trace follows the name directly, so the exception's reason doesn't stand between them.
    EXPECT_THAT(hits[0]["exd"], AllOf(StartsWith("NSRangeException\nTrace:\n"), SizeIs(Le(150u))));
    EXPECT_EQ(hits[0]["exf"], "1");
    EXPECT_EQ(shared<Crashes>().heard, 1);
    library.setTrackUncaughtExceptions(false);
    EXPECT_EQ(NSGetUncaughtExceptionHandler(), earlier);
    // The handler belongs to the whole process, so it is taken away before other tests run.
    NSSetUncaughtExceptionHandler(nullptr);
}

TEST_F(Tracker, AResetForgetsHitsAndClient) {
    sendEvents(3);
    const auto before = library.clientId();
    library.reset();
    EXPECT_FALSE(NSFileManager::defaultManager().exists(DZWDataStore::databaseFullPath(DZWDataStore::fileName)));
    sendEvents(1);
    EXPECT_EQ(library.defaultTracker(), nullptr);
    // An event sent after the reset is not stored.
    EXPECT_EQ(storedHits(), 0);
    EXPECT_NE(library.clientId(), before);
}

}  // namespace
}  // namespace dulm
