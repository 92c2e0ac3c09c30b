/*
 * Tests the stores for hits and for hit numbers against real SQLite files in a simulated world.
 * The tests write old tables, damage or remove files, or lock them through a second connection,
 * then check what a store still knows. Two outcomes are kept apart throughout: a damaged file is
 * replaced and its data begins anew, while a locked file must keep its data until it can be read
 * again. HitStore covers the limit, old hits and the client id; HitNumbers covers counting per
 * tracking id.
 */
#include <gmock/gmock.h>

#include "analytics/data_store.h"
#include "analytics/properties_store.h"
#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

using namespace testing;

struct HitStore : Test {
    SimulatedWorld world;
    // A limit of 0 stands for no limit. Reading "&ea" also shows that old hits, written with "ea",
    // come back under the newer name.
    static Array actions(DZWDataStore& store) {
        Array all;
        for (auto& hit : *store.fetchHitsWithLimit(0)) all.push_back(hit.parameters["&ea"]);
        return all;
    }
    // Goes past the store and writes with the old model, so the file looks as an earlier version
    // left it.
    static void writeOldHits(std::initializer_list<int> agesInDays) {
        const auto old = *SQLiteTables::open(DZWDataStore::databaseFullPath(DZWDataStore::oldFileName), DZWDataStore::oldModel());
        for (const int days : agesInDays)
            ASSERT_TRUE(old->insert("DZWHit", {{"timestamp", Date::now() - days * 86400},
                                               {"parametersData", Dictionary{{"ea", days}}},
                                               {"dispatchUrl", "http://old.test/"},
                                               {"dzwVersion", "2.0"}}));
        ASSERT_TRUE(old->save());
    }
};

TEST_F(HitStore, DropsTheOldestBeyondItsLimitWhenThereIsSomethingToSave) {
    const auto store = make<DZWDataStore>();
    // Inserted newest first, so dropping by row order would remove the wrong ones. Of 2005 hits
    // the five with dates 0 to 4 must go, which leaves Date(5) as the oldest.
    for (int i = 2004; i >= 0; --i) ASSERT_TRUE(store->addHit({Date(i), {{"&ea", i}}}));
    ASSERT_TRUE(store->save());
    EXPECT_EQ(*store->hitCount(), 2000);
    EXPECT_EQ(store->fetchHitsWithLimit(1)->front().timestamp, Date(5));
    store->maxHitCount = 10;
    ASSERT_TRUE(store->save());
    // Nothing was added since the last save, so the lower limit of 10 isn't applied yet.
    EXPECT_EQ(*store->hitCount(), 2000);
}

TEST_F(HitStore, ServesTheHitsOfAnEarlierVersionFirst) {
    writeOldHits({1, 31, 2});
    const auto store = make<DZWDataStore>();
    ASSERT_TRUE(store->addHit({Date::now() - 9 * 86400, {{"&ea", "new"}}}));
    // Two old hits and the new one: the hit of 31 days is too old to be taken over.
    EXPECT_EQ(*store->hitCount(), 3);
    const auto old = *store->fetchHitsWithLimit(0);
    // The new hit is dated nine days back, before both old ones, and still has to wait until they
    // are gone.
    ASSERT_EQ(old.size(), 2u);
    EXPECT_EQ(old[0].parameters, (Dictionary{{"&ea", 2}, {"useSecure", "0"}, {"dzwVersion", "2.0"}}));
    for (int twice = 0; twice < 2; ++twice) {  // a late answer for old hits must not hit the new row of the same number
        ASSERT_TRUE(store->deleteHitsWithIds({old[0].objectID, old[1].objectID}));
        ASSERT_TRUE(store->save());
        EXPECT_EQ(actions(*store), Array{"new"});
    }
}

TEST_F(HitStore, KeepsItsClientWhenTheHitsAreDamaged) {
    const std::string clientId = make<DZWDataStore>()->clientId();
    world.run(1ms);
    // The length of a UUID as text: 32 digits and 4 hyphens.
    EXPECT_EQ(clientId.size(), 36u);
    // These bytes are no SQLite database, so the hits are lost, but the client id must come
    // through and new hits must be saved.
    ASSERT_TRUE(NSFileManager::defaultManager().write(Data(std::string(999, 'x')), DZWDataStore::databaseFullPath(DZWDataStore::fileName)));
    const auto store = make<DZWDataStore>();
    EXPECT_EQ(store->clientId(), clientId);
    EXPECT_TRUE(store->addHit({Date::now(), {}}));
    EXPECT_TRUE(store->save());
}

TEST_F(HitStore, OpensWithItsClientOnceItsFilesCanBeRead) {
    const std::string clientId = make<DZWDataStore>()->clientId();
    world.run(1ms);
    for (const char* name : {DZWDataStore::fileName, DZWDataStore::oldFileName}) {
        const auto other = *BVKSQLiteDatabase::databaseWithPath(DZWDataStore::databaseFullPath(name));
        // The exclusive lock makes the file unreadable without damaging it. Each of the two files
        // is locked in turn.
        ASSERT_EQ(other->executeSQL("BEGIN EXCLUSIVE"), SQLiteOk);
        const auto store = make<DZWDataStore>();
        EXPECT_FALSE(store->addHit({Date::now(), {}}));
        // While the lock lasts the id may be missing, but a freshly made one would be wrong.
        EXPECT_THAT(store->clientId(), AnyOf(clientId, ""));
        ASSERT_TRUE(other->rollback());
        // The same store object has to recover by itself once the lock is gone and time has
        // passed.
        world.run(61s);
        EXPECT_TRUE(store->addHit({Date::now(), {}}));
        EXPECT_TRUE(store->save());
        EXPECT_EQ(store->clientId(), clientId);
    }
}

struct HitNumbers : Test {
    SimulatedWorld world;
    const std::string path = DZWDataStore::databaseFullPath(DZWAnalyticsPropertiesStore::fileName);
    std::shared_ptr<DZWAnalyticsPropertiesStore> store = make<DZWAnalyticsPropertiesStore>();
    // Saves after each number, so the next call and other connections see it in the file. "none"
    // stands for no number.
    std::string next(const std::string& trackingId, const std::string& clientId = "c") {
        const auto number = store->nextHitNumberForTrackingId(trackingId, clientId);
        EXPECT_TRUE(store->save());
        return number.value_or("none");
    }
    // Works through a connection of its own, so the store learns of the change from the file
    // alone.
    void change(const std::string& sql) const { EXPECT_EQ((*BVKSQLiteDatabase::databaseWithPath(path))->executeSQL(sql), SQLiteOk) << sql; }
};

TEST_F(HitNumbers, BeginAnewForAllWithANewClient) {
    // Braces evaluate from left to right, so the order is fixed. The client "other" restarts the
    // count for "a"; going back to "c" is again a new client, so "b" gets 0 and not 1.
    EXPECT_THAT((std::vector{next("a"), next("a"), next("b"), next("a", "other"), next("b")}), ElementsAre("0", "1", "0", "0", "0"));
    EXPECT_FALSE(store->setCheckedIAdCampaignForTrackingId("unknown"));
    EXPECT_TRUE(store->setCheckedIAdCampaignForTrackingId("b"));
    // Setting the mark must not disturb the count.
    EXPECT_EQ(next("b"), "1");
    EXPECT_FALSE(store->setCheckedIAdCampaignForTrackingId("b"));
}

TEST_F(HitNumbers, EndAtTheLargestNumberAndAtAThousandRows) {
    // The apostrophe would end an SQL string early if it were pasted into the text.
    next("it's");
    // One below the largest signed 32-bit number, so one more number fits and the next is refused.
    change("UPDATE properties SET hit_number = 2147483646");
    EXPECT_EQ(next("it's"), "2147483647");
    EXPECT_EQ(next("it's"), "none");
    // 999 new ids and "it's" make a thousand rows. After that even "1", which has a row, gets no
    // number.
    for (int i = 1; i < 1000; ++i) ASSERT_EQ(next(std::to_string(i)), "0");
    EXPECT_EQ(next("1"), "none");
}

TEST_F(HitNumbers, SurviveWhatHappensToTheirFile) {
    auto& files = NSFileManager::defaultManager();
    // The cases run in turn on one file. An added column does no harm, so "a" goes from 0 to 1; a
    // lost column, foreign bytes or a missing file start it at 0.
    const std::pair<Job, const char*> cases[] = {
        {[&] { change("ALTER TABLE properties ADD COLUMN extra"); }, "1"},
        {[&] { change("ALTER TABLE properties DROP COLUMN checked_iad_campaign"); }, "0"},
        {[&] { (void)files.write(Data(std::string(999, 'x')), path); }, "0"},
        {[&] { (void)files.remove(path); }, "0"},
    };
    next("a");
    for (const auto& [harm, number] : cases) {
        // The store is let go first, so the harm meets a closed file and a new store has to find
        // it.
        store = nullptr;
        harm();
        store = make<DZWAnalyticsPropertiesStore>();
        EXPECT_EQ(next("a"), number);
    }
    ASSERT_TRUE(files.remove(path));
    EXPECT_EQ(next("a"), "0") << "while it was open";

    const auto another = *BVKSQLiteDatabase::databaseWithPath(path);
    another->executeSQL("BEGIN EXCLUSIVE");
    EXPECT_EQ(next("a"), "none") << "it can't be read now";
    another->rollback();
    // Goes on from the 0 given before the lock, which shows that the locked file wasn't replaced.
    EXPECT_EQ(next("a"), "1");
}

TEST_F(HitNumbers, GoOnInTheTableOfAnEarlierVersion) {
    change(
        "CREATE TABLE properties ('tid' TEXT PRIMARY KEY NOT NULL, 'cid' TEXT NOT NULL, 'hit_number' INTEGER NOT NULL, "
        "'last_modified_time_since_1970' REAL NOT NULL, 'checked_iad_campaign' INTEGER NOT NULL)");
    // The client "c" is the one next uses by default; another would restart the count instead of
    // going from 7 to 8.
    change("INSERT INTO properties VALUES ('a', 'c', 7, 0, 1)");
    EXPECT_THAT((std::vector{next("a"), next("b"), next("a")}), ElementsAre("8", "0", "9"));
    EXPECT_FALSE(store->setCheckedIAdCampaignForTrackingId("a"));
}

}  // namespace
}  // namespace dulm
