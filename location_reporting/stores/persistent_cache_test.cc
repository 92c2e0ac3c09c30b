/*
 * Checks what the caches keep, lose and report when reads come late, files are damaged, the disk
 * refuses or background time runs out. A change is often made through one cache and looked up
 * through a second that `open` makes for the same identifier, which knows just what the file
 * holds. `plant` and `fileOf` put files in place before a cache reads them. File work runs in the
 * background, so before looking at the disk a test waits for it, lets the world's time run or
 * makes a call that waits for the queue.
 */
#include <gmock/gmock.h>

#include "location_reporting/stores/single_location_cache.h"
#include "location_reporting/testing/list_cache.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/storage/testing/folder.h"

namespace dulm {
using namespace testing;

namespace {

// Sets no lower bound: a location from the future has a negative age and passes too.
struct HourCache : ULRSingleLocationCache {
    explicit HourCache(Setup setup) : ULRSingleLocationCache(std::move(setup)) {}
    double maxAge() const override { return 3600; }
    bool isCacheableSingleLocation(const ULRLocation& location) const override { return -location.timestamp().sinceNow() < maxAge(); }
};

template <class Cache = ListCache>
std::shared_ptr<Cache> open(ReportingWorld& world, const std::string& identifier = "a") {
    return ULRPersistentCache::create<Cache>({identifier, world.observer, world.errors});
}

NSFileManager& files() { return NSFileManager::defaultManager(); }
std::vector<std::string> cacheFiles() { return *files().list(files().cachesFolder()); }
// A failed assertion leaves just this helper, and the test goes on.
void plant(const std::string& name, const Data& bytes) { ASSERT_TRUE(files().write(bytes, pathAppending(files().cachesFolder(), name))); }

// Spells out the two keys, so that renaming them in the cache, which would make existing files
// malformed, shows up here.
Data fileOf(const Value& content, const std::string& identifier = "a") {
    return *NSKeyedArchiver::archivedData(Dictionary{{"cacheIdentifier", identifier}, {"cacheContent", content}});
}

/// Holds the queue of all caches up, as a slow disk does, until the background time has run out over what `meanwhile` asks for.
void loseTheTimeFor(ReportingWorld& world, const Job& meanwhile) {
    struct SlowCache : ListCache {
        using ListCache::ListCache;
        // Called on the shared queue, so the wait holds up the file work of the other caches as
        // well.
        void priorCacheContent(const Value&, const NSError&) override { Semaphore().wait(200s); }
    };
    // The pointer is dropped at once; the outstanding read keeps the cache alive.
    open<SlowCache>(world);
    meanwhile();
    world.runOutOfBackgroundTime();
    // Gives the 200 seconds time to end, for the test allows just one more second for the write
    // that follows.
    world.run(1min);
}

}  // namespace

TEST(PersistentCache, AnAdditionBeforeTheFirstReadLosesNothingWithOrWithoutBackgroundTime) {
    const TemporaryFolder home;
    Array expected;
    for (int seed = 0; seed < seeds(40); ++seed) {
        // The rounds share one home, so the file grows: round 0 leaves {0}, and round 1 adds its 1
        // to a cache that may not have read yet and must end with {0, 1}.
        ReportingWorld world(seed, home.path);
        UIApplication::sharedApplication().grantsBackgroundTime = seed % 2;
        const auto cache = open(world);
        cache->add(seed);
        expected.push_back(seed);
        cache->waitForIOFinished();
        ASSERT_EQ(open(world)->elements(), expected);
        ASSERT_THAT(cache->readOutcomes, ElementsAre(0));
        world.phone.kill();
    }
}

TEST(PersistentCache, DeletesAndReportsADamagedFile) {
    ReportingWorld world;
    // Four files are malformed, each in its own way: empty, no archive, an archive without the two
    // entries, null content. The last is whole but names "b", which gives 1506.
    const std::pair<Data, int64_t> cases[] = {{Data(), 1505},
                                              {Data("no archive"), 1505},
                                              {*NSKeyedArchiver::archivedData(Array{1}), 1505},
                                              {fileOf({}), 1505},
                                              {fileOf(Array{1}, "b"), 1506}};
    for (auto& [bytes, code] : cases) {
        plant("ListCache-a", bytes);
        const auto cache = open(world);
        EXPECT_THAT(cache->elements(), IsEmpty());
        EXPECT_THAT(cache->readOutcomes, ElementsAre(code));
        EXPECT_THAT(cacheFiles(), IsEmpty());
    }
    EXPECT_THAT(world.errors->codes(), ElementsAre(1505, 1505, 1505, 1505, 1506));
}

TEST(PersistentCache, RefusesIdentifiersThatAreNoPartOfAName) {
    ReportingWorld world;
    // The length of 3 keeps the NUL and what follows; the plain literal would end at "a".
    for (const std::string& identifier : {std::string(), std::string("x/../../Preferences"), std::string("a\0b", 3)})
        EXPECT_EQ(open(world, identifier), nullptr);
}

TEST(PersistentCache, ScrubsOnlyItsOwnClassAndTellsThoseAlive) {
    ReportingWorld world;
    const auto kept = open(world, "a"), scrubbed = open(world, "b");
    // Has the prefix but no identifier behind it, so no cache can own it and a scrub passes it
    // over.
    plant("ListCache-", Data("x"));
    open<HourCache>(world, "b")->setLocation(sampleLocation());
    kept->add(1);
    scrubbed->add(2);
    // Waits behind the saves queued above, so "ListCache-b" is written first and then deleted.
    EXPECT_TRUE(ULRPersistentCache::scrubCachesMissingFromCacheIdentifiers(typeid(ListCache), {"a"}));
    EXPECT_THAT(cacheFiles(), ElementsAre("HourCache-b", "ListCache-", "ListCache-a"));
    EXPECT_EQ(kept->elements(), Array{1});
    EXPECT_THAT(scrubbed->elements(), IsEmpty());

    scrubbed->add(2);  // the same as was written last
    // Waits for the save of `scrubbed` too. Its file is back because the scrub made it forget what
    // it had written.
    EXPECT_TRUE(kept->clearCache());
    EXPECT_THAT(cacheFiles(), ElementsAre("HourCache-b", "ListCache-", "ListCache-b"));
    EXPECT_EQ(ULRPersistentCache::clearAllCaches(typeid(ULRPersistentCache)).error().code(), 1);
}

TEST(PersistentCache, WhatIsDoneUnderATestPrefixLeavesTheRealCachesAlone) {
    ReportingWorld world;
    const auto real = open(world);
    real->add(1);
    ULRPersistentCache::setTestCacheFileNamePrefix("Test");
    open(world)->add(2);
    world.run(1s);
    EXPECT_THAT(cacheFiles(), ElementsAre("ListCache-a", "TestListCache-a"));
    // Looks for "TestListCache-" now. `real` is told as well, but its file name lacks that prefix,
    // so it keeps its content.
    EXPECT_TRUE(ULRPersistentCache::clearAllCaches(typeid(ListCache)));
    EXPECT_THAT(cacheFiles(), ElementsAre("ListCache-a"));
    EXPECT_EQ(real->elements(), Array{1});
}

TEST(PersistentCache, AScrubAlsoClearsWhatAFullDiskKeptOutOfTheFile) {
    ReportingWorld world;
    const auto cache = open(world);
    files().setWriteFault([](auto&) { return ENOSPC; });
    cache->add(1);
    cache->waitForIOFinished();
    EXPECT_THAT(cache->writeFailures, ElementsAre(1503));
    files().setWriteFault({});

    // No file is found, so "a" isn't among the spared and the cache drops its 1. Otherwise the
    // last line would find {1, 2}.
    EXPECT_TRUE(ULRPersistentCache::clearAllCaches(typeid(ListCache)));
    cache->add(2);
    cache->waitForIOFinished();
    EXPECT_EQ(open(world)->elements(), Array{2});
}

TEST(PersistentCache, MakesUpForASaveThatLostItsTime) {
    enum Occasion { UserReturns, NextUse, ClearedFirst };
    for (const Occasion occasion : {UserReturns, NextUse, ClearedFirst}) {
        ReportingWorld world;
        const auto cache = open(world);
        loseTheTimeFor(world, [&] {
            cache->add(1);
            EXPECT_FALSE(cache->waitForIOFinishedBeforeDate(Date::now() + 1));
        });
        // The expiry has counted the save off, although nothing was written.
        EXPECT_EQ(cache->outstandingIOCount(), 0);
        EXPECT_THAT(cacheFiles(), IsEmpty());

        // The skipped save is still made up for after this, but by then there is no content left
        // for a file.
        if (occasion == ClearedFirst) { EXPECT_TRUE(ULRPersistentCache::clearAllCaches(typeid(ListCache))); }
        if (occasion == NextUse)
            cache->elements();
        else
            UIApplication::sharedApplication().enterForeground();
        world.run(1s);
        EXPECT_EQ(cacheFiles().size(), occasion == ClearedFirst ? 0u : 1u);
    }
}

TEST(SingleLocationCache, KeepsTheNewestOverARestartUntilItIsTooOld) {
    const TemporaryFolder home;
    {
        ReportingWorld world(1, home.path);
        const auto cache = open<HourCache>(world);
        cache->setLocation(richLocation());
        cache->setLocation(sampleLocation(10));
        world.phone.end();
    }
    ReportingWorld world(1, home.path);
    const auto cache = open<HourCache>(world);
    // Must not displace the location in the file, whichever of the two the cache gets first.
    cache->setLocation(sampleLocation(20));
    EXPECT_TRUE(equal(cache->location(), richLocation()));
    // By now the location is past the 3600 seconds of `maxAge`; its file has to go as well.
    world.run(1h);
    EXPECT_EQ(cache->location(), nullptr);
    cache->waitForIOFinished();
    EXPECT_THAT(cacheFiles(), IsEmpty());
}

TEST(SingleLocationCache, ARemovalBeforeTheFirstReadHolds) {
    for (int seed = 0; seed < seeds(20); ++seed) {
        ReportingWorld world(seed);
        plant("HourCache-a", fileOf(sampleLocation()));
        const auto cache = open<HourCache>(world);
        // The file may not have been read yet, and what it brings later must not undo the removal.
        cache->removeFromCache();
        cache->waitForIOFinished();
        ASSERT_EQ(cache->location(), nullptr);
        ASSERT_THAT(cacheFiles(), IsEmpty());
    }
}

TEST(PersistentCache, KeepsWhatIsOnTheDiskUntilSomethingNewerIs) {
    ReportingWorld world;
    open(world)->add(1);
    world.run(1s);
    files().setReadFault([](auto&) { return EMFILE; });
    files().setWriteFault([](auto&) { return ENOSPC; });
    const auto cache = open(world);
    // Without having read, the cache doesn't write either, or {2} would replace the {1} on the
    // disk.
    cache->add(2);
    cache->waitForIOFinished();
    EXPECT_EQ(cache->elements(), Array{2});
    files().setReadFault({});
    // This use tries the read again, and the prior 1 goes before the added 2.
    EXPECT_EQ(cache->elements(), (Array{1, 2}));
    world.run(2min);
    EXPECT_EQ(open(world)->elements(), Array{1});
    files().setWriteFault({});
    // Leaves room for the retry, which comes a minute after a failure.
    world.run(2min);
    EXPECT_EQ(open(world)->elements(), (Array{1, 2}));
}

TEST(SingleLocationCache, WritesOnlyChangesAndKeepsWhatItCouldNotWrite) {
    ReportingWorld world;
    // A whole archive with the right identifier, but its content is a string. The checks of the
    // base let it pass, hence 1900 and not 1505.
    plant("HourCache-a", fileOf("no location"));
    const auto cache = open<HourCache>(world);
    cache->setLocation(sampleLocation(5));
    cache->waitForIOFinished();

    files().setWriteFault([](auto&) { return ENOSPC; });
    // Equal to what was written last, so no write is tried and the fault isn't met: there is no
    // 1503 yet.
    cache->setLocation(sampleLocation(5));
    cache->waitForIOFinished();
    EXPECT_THAT(world.errors->codes(), ElementsAre(1900));

    cache->setLocation(sampleLocation(4));
    cache->waitForIOFinished();
    EXPECT_THAT(world.errors->codes(), ElementsAre(1900, 1503));
    EXPECT_TRUE(equal(cache->location(), sampleLocation(4)));
    EXPECT_TRUE(equal(open<HourCache>(world)->location(), sampleLocation(5)));
}

}  // namespace dulm
