/*
 * Runs the dispatcher and its store in a TagWorld, where run() lets time pass and pixels() lists
 * the hits that arrived. Most tests send a few hits, make the server, network, clock or file
 * misbehave, and then check what arrived, in which order and after how long. The 1 second before
 * the first dispatch, the 120 between dispatches and the 120 of pause after a failure explain most
 * of the times used.
 */
#include <gmock/gmock.h>

#include "tag_manager/testing/tag_world.h"

namespace dulm {

namespace {

using services::TagPixels;

struct TagHits : testing::Test {
    TagWorld world;

    void send(int count = 1) {
        // Numbered from 0 in each call, so that a test can tell which hit arrived.
        for (int i = 0; i < count; ++i) TAGDispatcher::instance().sendHitToUrl(world.pixelUrl(format("?n=%d", i)));
    }
    size_t arrived() { return world.pixels().getIf<Array>()->size(); }
    // Gathers every answer in a list, so that a completion called twice would show.
    std::vector<TAGDispatchResult> dispatchOne() {
        std::vector<TAGDispatchResult> results;
        TAGDispatcher::instance().dispatchWithCallback([&](TAGDispatchResult result) { results.push_back(result); });
        world.run(1s);
        return results;
    }
    std::string stored(TAGDataProvider& store) {
        std::string urls;
        store.fetchHitsWithLimit(0, [&](const auto& hits) {
            for (const auto& hit : hits) urls += hit.dispatchURL;
        });
        world.run(1s);
        return urls;
    }
};

TEST_F(TagHits, OneThatLeadsNowhereHoldsNoOtherBack) {
    // The four are older than the good hit and so go before it in the same pass; each must fail
    // and let the next one start.
    for (const char* url : {"", "no url", "file:///dev/zero", "mailto:a@b"}) TAGDispatcher::instance().sendHitToUrl(url);
    send();
    world.run(3s);
    EXPECT_EQ(arrived(), 1u);
    EXPECT_EQ(world.log->count("Failed to send hit"), 4);
}

TEST_F(TagHits, AnAnswerThatIsCutOffStillCounts) {
    TAGDispatcher::instance().setDispatchInterval(0s);
    // 3,000,000 bytes are more than the 1,048,576 that are read, so the request is cut off; the
    // status came before and makes it Good.
    world.network->on(world.pixelUrl(), [](auto&) { return ServerAnswer{.body = std::string(3'000'000, 'x')}; });
    send();
    EXPECT_THAT(dispatchOne(), testing::ElementsAre(TAGDispatchResult::Good));
}

TEST_F(TagHits, GoOutOneAtATimeFortyAPassAndSixtyInABurst) {
    // The limiter takes 60 and refuses the last; the first pass then sends 40.
    send(61);
    world.run(3s);
    EXPECT_EQ(arrived(), 40u);
    // The 3 seconds have earned one more hit, so one of these two is taken: 60 + 1 = 61, of which
    // the second pass sends the remaining 21.
    send(2);
    world.run(2min);
    EXPECT_EQ(arrived(), 61u);
    EXPECT_EQ(world.network->atOnce(), 1);
    EXPECT_EQ(world.pixels().getIf<Array>()->at(59)["n"], "59");
    EXPECT_THAT(*world.network->heard().at(0).request.fields.value("User-Agent"),
                testing::StartsWith("QuembaTagManager/3.13 (iPhone; U; CPU iPhone OS 8.4 like Mac OS X; en"));
}

TEST_F(TagHits, AFailedHitIsTriedAgainByItselfUntilItGoesOrFourHoursHavePassed) {
    world.services->get<TagPixels>()->misbehave({.times = 3});
    send();
    world.run(15min);
    EXPECT_EQ(arrived(), 1u);

    // More failures than four hours have room for, so this hit can only end by being given up.
    world.services->get<TagPixels>()->misbehave({.times = 1000});
    send();
    world.run(10h);
    const auto heard = world.network->heard();
    for (size_t i = 1; i < heard.size(); ++i) EXPECT_GE(heard[i].at - heard[i - 1].at, 120s);
    // The first hit took requests 0 to 3, three failures and a success, so 4 is the second hit's
    // first. Its last must come between 14,400 and 14,700 seconds later.
    EXPECT_NEAR(seconds(heard.back().at - heard.at(4).at), 14'400 + 150, 150);
}

TEST_F(TagHits, AFailedHitNeedntWaitForTheDateOfAClockThatWasAhead) {
    world.services->get<TagPixels>()->misbehave({.times = 2});
    send();
    world.run(5s);
    // The noted failure now lies some 116 days ahead; waiting for that date would keep the hit far
    // beyond the 15 minutes.
    world.setClock(Date::now() - 1e7);
    world.run(15min);
    EXPECT_EQ(arrived(), 1u);
}

TEST_F(TagHits, WhatAPhoneStoresBeforeItsClockIsSetIsNotTooOld) {
    const Date now = Date::now();
    world.services->get<TagPixels>()->misbehave({.times = 2});
    // A minute after 1970, so both the hit's timestamp and its first failure are dates of an unset
    // clock.
    world.setClock(Date::since1970(60));
    send();
    world.run(5s);
    world.setClock(now);
    // Storing this one trims the table with the right clock, which is when the first would go if
    // its age were believed.
    send();
    world.run(15min);
    EXPECT_EQ(arrived(), 2u);
}

TEST_F(TagHits, AreKeptAgainOnceTheirFileCanBeOpened) {
    const auto other = *BVKSQLiteDatabase::databaseWithPath(pathAppending(NSFileManager::defaultManager().libraryFolder(), "BVK.sql"));
    // Another connection's exclusive lock keeps the store from opening its file, until the
    // rollback lets a retry through.
    ASSERT_EQ(other->executeSQL("BEGIN EXCLUSIVE"), SQLiteOk);
    const auto store = make<TAGDataProvider>();
    EXPECT_EQ(stored(*store), "");
    ASSERT_TRUE(other->rollback());
    world.run(1min);
    store->addHitWithURLString("kept");
    EXPECT_EQ(stored(*store), "kept");
}

TEST_F(TagHits, ADispatchWithACompletionSendsOneHit) {
    using enum TAGDispatchResult;
    TAGDispatcher::instance().setDispatchInterval(0s);
    world.services->get<TagPixels>()->misbehave({.status = 500});
    send(2);
    world.run(1h);
    // The older hit, n=0, gets the 500 and has to pause, so the next call sends n=1.
    EXPECT_THAT(dispatchOne(), testing::ElementsAre(Error));
    EXPECT_THAT(dispatchOne(), testing::ElementsAre(Good));
    world.run(115s);
    // About 117 seconds after the failure n=0 isn't due yet; 4 seconds later it is.
    EXPECT_THAT(dispatchOne(), testing::ElementsAre(NoData));
    world.run(3s);
    world.services->get<TagPixels>()->misbehave({.kind = services::Fault::Delay});
    TAGDispatcher::instance().dispatch();
    // The delayed request is still under way, so nothing more is fetched.
    EXPECT_THAT(dispatchOne(), testing::ElementsAre(NoData));
    world.run(10s);
    EXPECT_EQ(world.pixels().description(), "({n = 1}, {n = 0})");
}

TEST_F(TagHits, WaitForTheNetworkAlsoOverARestartAndFollowANewInterval) {
    // One hit is stored in each launch, so both arriving shows that the first outlived the
    // restart.
    for (int launch = 0; launch < 2; ++launch) {
        world.relaunch();
        PhoneNetwork::current().setFlags(0);
        send();
        world.run(5h);
    }
    EXPECT_TRUE(world.network->heard().empty());
    PhoneNetwork::current().setFlags(kSCNetworkReachabilityFlagsReachable);
    world.run(1s);
    TAGDispatcher::instance().setDispatchInterval(30s);
    world.run(31s);
    EXPECT_EQ(arrived(), 2u);
}

TEST_F(TagHits, OneThatIsNoAddressHoldsNobodyUp) {
    // Stored before the wrapper is set, so these two go out bare and fail.
    for (const char* url : {"", "no address"}) TAGDispatcher::instance().sendHitToUrl(url);
    TAGDispatcher::instance().setWrapper({{world.pixelUrl(), "to"}});
    TAGDispatcher::instance().sendHitToUrl("x://y?a=1&b");
    world.run(2s);
    EXPECT_EQ(world.pixels().description(), "({to = x://y?a=1&b})");
    EXPECT_EQ(world.log->count("Failed to send hit"), 2);
}

TEST_F(TagHits, TheStoreDropsTheOldestAndTheTooOld) {
    const auto store = make<TAGDataProvider>(3, 1h);
    for (const char* url : {"a", "b", "c", "d"}) store->addHitWithURLString(url);
    EXPECT_EQ(stored(*store), "bcd");
    // They are too old now but still there, as only a save trims; storing "e" brings one about.
    world.run(1h);
    EXPECT_EQ(stored(*store), "bcd");
    store->addHitWithURLString("e");
    EXPECT_EQ(stored(*store), "e");
}

TEST_F(TagHits, AStoreOfTheVersionBeforeKeepsItsHits) {
    const std::string path = pathAppending(NSFileManager::defaultManager().libraryFolder(), "BVK.sql");
    {
        // A table with two columns only; the store has to open it with all of its own and keep the
        // row.
        const auto before =
            SQLiteTables::open(path, {{"TAGHit", {{"dispatchURL", SQLiteTables::Text}, {"timestamp", SQLiteTables::Time}}}});
        ASSERT_TRUE((*before)->insert("TAGHit", {{"dispatchURL", world.pixelUrl()}, {"timestamp", Date::now()}}));
        ASSERT_TRUE((*before)->save());
    }
    TAGDispatcher::instance();
    world.run(2s);
    EXPECT_EQ(arrived(), 1u);
}

}  // namespace

}  // namespace dulm
