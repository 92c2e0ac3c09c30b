/*
 * Tests a cache that lives in memory and one that also keeps its entries on disk, both on a
 * simulated phone. Opening a second cache on the same folder shows what a new start of the program
 * would find, as opposed to what the first one holds in memory. The later tests kill the phone at
 * a chosen write, let writes fail, damage files or run merges side by side. They then check that
 * the list, the data files and the reported sizes still agree.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "foundation/logging/testing/recorded_log.h"
#include "platform/dispatch/testing/world.h"
#include "platform/storage/property_list.h"
#include "platform/system/application.h"
#include "platform_utils/cache/lru_cache.h"
#include "platform_utils/cache/persistent_cache.h"

namespace dulm {
namespace {

using Keys = std::vector<std::string>;
using testing::HasSubstr;

// Many tests fill an entry with the first letter of its key, so that data found under the wrong
// key shows.
Data bytes(size_t count, char byte = 'x') { return Data(std::string(count, byte)); }

TEST(LRUCache, DropsWhatWasNotUsedForTheLongestTime) {
    SimulatedWorld world;
    const auto cache = make<VRNLRUCache>(3);
    // "c" is set twice but takes one place, so the cache is exactly full.
    for (const char* key : {"a", "b", "c", "c"}) cache->setObject(key, key);
    EXPECT_EQ(cache->objectForKey("a"), Value("a"));
    EXPECT_TRUE(cache->objectForKey("z").isNull());
    // "a" was just read, which leaves "b" as the one unused for longest; it makes room for "d".
    cache->setObject(4, "d");
    EXPECT_EQ(cache->allKeys(), (Keys{"a", "c", "d"}));
    EXPECT_THAT(cache->description(), testing::EndsWith(" 3/3"));
}

TEST(LRUCache, AMemoryWarningEmptiesAllButLargeOnes) {
    SimulatedWorld world;
    const auto small = make<VRNLRUCache>(100), large = make<VRNLRUCache>(200);
    // 101 entries: one too many for the small cache, about half of what the large one can hold.
    for (int i = 0; i <= 100; ++i)
        for (auto& cache : {small, large}) cache->setObject(i, std::to_string(i));
    UIApplication::sharedApplication().receiveMemoryWarning();
    EXPECT_EQ(small->count(), 0u);
    // The newest 40 stay, 61 to 100, so "61" is the oldest that can still be found.
    EXPECT_EQ(large->count(), 40u);
    EXPECT_EQ(large->objectForKey("61"), Value(61));
}

// Members are made in this order: the world before the file manager is asked for, and the log
// before the cache, so that it also records what the cache says while opening.
struct PersistentCache : testing::Test {
    SimulatedWorld world;
    NSFileManager& files = NSFileManager::defaultManager();
    const std::shared_ptr<RecordedLog> log = RecordedLog::install();
    const std::shared_ptr<VRNPersistentCache> cache = VRNPersistentCache::sharedCacheWithName("test");
    const std::string folder = VRNPersistentCache::persistentCachePathWithName("test");

    /// What a program would find that started now.
    std::shared_ptr<VRNPersistentCache> reopened() { return make<VRNPersistentCache>(folder); }
    Keys dataFiles() {
        Keys names = *files.list(folder);
        // What remains are the files with the entries' bytes; these two hold the cache's own
        // records.
        std::erase_if(names, [](auto& name) { return name == "metadata" || name == "capacity"; });
        return names;
    }
    void writeList(const char* name, const Dictionary& list) {
        ASSERT_TRUE(files.write(*propertyListFromValue(list, PropertyListFormat::Xml), pathAppending(folder, name)));
    }
};

TEST_F(PersistentCache, SavesItsListFifteenSecondsAfterAChangeOrWhenTheApplicationLeaves) {
    // "size" and "fileName" clash with fields of the cache's own record. There the true size 3 and
    // the real file name must win, while "colour" is kept.
    cache->storeCachedData(bytes(3), "a", {{"colour", "red"}, {"size", 99}, {"fileName", "x"}});
    world.run(14s);
    // One second before the list is saved, a new start finds nothing; two seconds later it finds
    // the entry.
    EXPECT_EQ(reopened()->count(), 0u);
    world.run(2s);
    EXPECT_EQ(reopened()->cachedDataForKey("a"), bytes(3));
    EXPECT_TRUE(files.read(folder + "/metadata")->view().starts_with("<?xml"));
    const Value record = dictionaryFromFile(folder + "/metadata")->at("a");
    EXPECT_EQ(record, Value(Dictionary{{"key", "a"},
                                       {"size", 3},
                                       {"lastAccess", 1},
                                       {"lastAccessTime", record["lastAccessTime"]},
                                       {"fileName", dataFiles().at(0)},
                                       {"colour", "red"}}));
    EXPECT_THAT(dataFiles().at(0), testing::MatchesRegex("[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}"));

    cache->storeCachedData(bytes(4), "a");
    // The new bytes go to a file of their own. The old file stays as long as the saved list names
    // it, so that a kill at this point loses nothing.
    EXPECT_EQ(dataFiles().size(), 2u);
    // Saves the list without waiting for the fifteen seconds, after which the old file can go.
    UIApplication::sharedApplication().enterBackground();
    EXPECT_EQ(dataFiles().size(), 1u);
    EXPECT_EQ(reopened()->cachedDataForKey("a"), bytes(4));
}

TEST_F(PersistentCache, WhatWasRemovedLeavesTheDiskOnceThatLetsIt) {
    cache->storeCachedData(bytes(4), "a");
    world.run(1min);
    // The list can't be saved now, so the removal can't reach the disk.
    files.setWriteFault([](auto&) { return ENOSPC; });
    cache->removeAllCachedData();
    world.run(5min);
    files.setWriteFault(nullptr);
    // No further call is made on the cache: it has to try again by itself.
    world.run(2min);
    EXPECT_EQ(reopened()->count(), 0u);
    EXPECT_EQ(dataFiles().size(), 0u);
}

TEST_F(PersistentCache, TheEntryThatCrossesTheBudgetLeavesWithAllOlderOnes) {
    // Policy 0 goes by the last access, policy 1 by the order of storing.
    for (const uint64_t policy : {0, 1}) {
        cache->removeAllCachedData();
        cache->setDiskCapacity(1000);
        cache->setRetentionPolicy(policy);
        cache->storeCachedData(bytes(10), "tiny");
        cache->storeCachedData(bytes(300), "a");
        cache->storeCachedData(bytes(400), "b");
        cache->cachedDataForKey("a");
        // The sum is now 1,310. Counted from the newest, policy 0 keeps "c" and "a" (900) and
        // crosses the budget at "b"; policy 1 keeps "c" and "b" (exactly 1,000) and crosses it at
        // "a". "tiny" leaves both times, although under policy 0 its 10 bytes would still fit.
        cache->storeCachedData(bytes(600), "c");
        EXPECT_EQ(cache->allKeys(), policy ? (Keys{"b", "c"}) : (Keys{"a", "c"}));
        EXPECT_EQ(cache->currentDiskUsage(), policy ? 1000u : 900u);
    }
    // Larger than the whole budget, so it isn't kept. The earlier "c" is gone as well, and "b" is
    // not pushed out for it.
    cache->storeCachedData(bytes(1001), "c");
    EXPECT_EQ(cache->allKeys(), Keys{"b"});
}

TEST_F(PersistentCache, WhatLiesOnlyOnTheDiskCountsWhenMemoryIsPruned) {
    cache->setMemoryCapacity(100);
    cache->storeCachedData(bytes(40), "old");
    cache->storeCachedData(bytes(40), "new");
    // Too large for memory, so it goes to disk alone and memory stays at 40 + 40.
    cache->storeCachedData(bytes(500), "large");
    EXPECT_EQ(cache->currentMemoryUsage(), 80u);
    // 80 + 30 crosses the limit of 100. Counted from the newest, "large" uses up the budget right
    // after "next", so "new" and "old" leave memory although they stay on disk.
    cache->storeCachedData(bytes(30), "next");
    EXPECT_EQ(cache->currentMemoryUsage(), 30u);
    // Read from disk and taken back into memory: 30 + 40 = 70.
    EXPECT_EQ(cache->cachedDataForKey("old"), bytes(40));
    EXPECT_EQ(cache->currentMemoryUsage(), 70u);
}

TEST_F(PersistentCache, WhatLiesOnlyInMemoryGoesWithIt) {
    cache->setMemoryCapacity(100);
    cache->setDiskCapacity(10);
    // 50 bytes fit the memory limit but not the disk limit of 10, so this entry has no file.
    cache->storeCachedData(bytes(50), "memory");
    cache->storeCachedData(bytes(5), "both");
    cache->saveMetaDataToDiskIfNeeded();
    EXPECT_EQ(reopened()->allKeys(), Keys{"both"});
    // The two limits, 100 + 10, are saved along with the entries.
    EXPECT_EQ(reopened()->cacheSize(), 110u);
    UIApplication::sharedApplication().receiveMemoryWarning();
    EXPECT_EQ(cache->allKeys(), Keys{"both"});
}

TEST_F(PersistentCache, EntriesExpireAfterTheirLastAccess) {
    cache->setTimeToLive(60);
    cache->storeCachedData(bytes(1), "read");
    cache->storeCachedData(bytes(1), "unread");
    world.run(59s);
    // This read at second 59 starts the 60 seconds of "read" anew.
    EXPECT_TRUE(cache->cachedDataForKey("read"));
    world.run(1s);
    // Exactly 60 seconds after it was stored counts as expired.
    EXPECT_FALSE(cache->cachedDataForKey("unread"));
    EXPECT_EQ(cache->allKeys(), Keys{"read"});
    world.run(59s);
    // "read" was last used 60 seconds ago, and storing something else is enough to drop it.
    cache->storeCachedData(bytes(2), "new");
    EXPECT_EQ(cache->allKeys(), Keys{"new"});
}

/// Every entry that the folder's list names is there, with the bytes of its key. Answers how many there are.
size_t expectWhole(const std::string& folder) {
    // A fresh cache has to rely on what is on the disk.
    const auto found = make<VRNPersistentCache>(folder);
    const Keys keys = found->allKeys();
    uint64_t sum = 0;
    for (auto& key : keys) {
        // A listed entry without data becomes empty here and fails the size check below.
        const Data data = found->cachedDataForKey(key).value_or(Data());
        EXPECT_TRUE(data.size() > 0 && data == bytes(data.size(), key[0])) << key;
        sum += data.size();
    }
    EXPECT_EQ(found->currentDiskUsage(), sum);
    return keys.size();
}

TEST(PersistentCaches, AreWholeAtWhateverWriteTheProgramIsKilled) {
    bool wasKilled = true;
    size_t entriesFound = 0;
    // Each round kills the program one write later than the one before. The loop ends with the
    // first round that gets through with fewer writes than that.
    for (int lastWrite = 1; wasKilled; ++lastWrite) {
        SCOPED_TRACE(lastWrite);
        const std::string home = makeTemporaryFolder();
        {
            // The inner block ends this world before the next one opens the same home folder.
            int writes = 0;
            SimulatedWorld world;
            NSFileManager::defaultManager().setHomeFolder(home);
            const auto first = VRNPersistentCache::sharedCacheWithName("1"), second = VRNPersistentCache::sharedCacheWithName("2");
            NSFileManager::defaultManager().setWriteFault([&](auto&) {
                if (++writes == lastWrite) world.phone.kill();
                return 0;
            });
            // Room for two entries of 40 bytes, so the third key pushes one out and removals are
            // among the writes too.
            first->setDiskCapacity(100);
            // "a" comes twice to cover replacing, and the last key has characters that XML must
            // escape and one outside ASCII.
            for (const char* key : {"a", "b", "a", "c&<é"}) {
                first->storeCachedData(bytes(40, key[0]), key);
                second->storeCachedData(bytes(10, key[0]), key);
                world.run(20s);
            }
            first->mergeCache(*second);
            first->removeAllCachedData();
            wasKilled = writes >= lastWrite;
        }
        SimulatedWorld world;
        NSFileManager::defaultManager().setHomeFolder(home);
        for (const char* name : {"1", "2"}) entriesFound += expectWhole(VRNPersistentCache::persistentCachePathWithName(name));
        EXPECT_TRUE(NSFileManager::defaultManager().remove(home));
    }
    // Guards against passing because nothing was ever saved.
    EXPECT_GT(entriesFound, 20u);
}

TEST(PersistentCaches, KeepToTheirLimitHoweverOftenTheProgramIsKilled) {
    const std::string home = makeTemporaryFolder();
    for (int kill = 0; kill < 5; ++kill) {
        SimulatedWorld world;
        NSFileManager::defaultManager().setHomeFolder(home);
        const auto cache = VRNPersistentCache::sharedCacheWithName("test");
        cache->setDiskCapacity(100);
        uint64_t size = 0;
        const std::string folder = VRNPersistentCache::persistentCachePathWithName("test");
        // Adds up the data files themselves, since the cache's own count would not show files that
        // its list doesn't name.
        for (auto& name : *NSFileManager::defaultManager().list(folder))
            if (name != "metadata" && name != "capacity") size += NSFileManager::defaultManager().read(pathAppending(folder, name))->size();
        EXPECT_EQ(size, cache->currentDiskUsage());
        // The 40 bytes saved in the first run are there in each later one. Files of "a" and "b"
        // from a killed run must be gone after opening, or the sum would grow from run to run.
        EXPECT_EQ(size, kill == 0 ? 0u : 40u);
        if (kill == 0) cache->storeCachedData(bytes(40), "kept");
        // Long enough for the list with "kept" to be saved.
        world.run(20s);
        for (const char* key : {"a", "b"}) cache->storeCachedData(bytes(30), key);
        // Comes before the list is saved, so the files just written are named nowhere.
        world.phone.kill();
    }
    EXPECT_TRUE(std::filesystem::remove_all(home));
}

TEST_F(PersistentCache, IsWholeWhateverWriteFails) {
    auto& engine = Process::current().engine;
    size_t looks = 0;
    const auto look = [&] { looks += expectWhole(folder); };
    cache->setDiskCapacity(300);
    // About one write in three fails as if the disk were full.
    files.setWriteFault([&](auto&) { return engine.random() % 3 ? 0 : ENOSPC; });
    for (int step = 0; step < 300; ++step) {
        const char name = char('a' + engine.random() % 6);
        // Six keys with up to 120 bytes each against a limit of 300, so entries are both replaced
        // and pushed out.
        cache->storeCachedData(bytes(1 + engine.random() % 120, name), {name});
        look();
        if (step % 50 == 0) cache->removeAllCachedData();
        if (step % 3 == 0) cache->saveMetaDataToDiskIfNeeded();
        look();
    }
    // Makes sure that the checks had entries to look at.
    EXPECT_GT(looks, 300u);

    files.setWriteFault(nullptr);
    cache->saveMetaDataToDiskIfNeeded();
    // Once writes succeed again, one save must also clear away the files left by failed steps.
    EXPECT_EQ(dataFiles().size(), reopened()->count());
    EXPECT_EQ(reopened()->currentDiskUsage(), cache->currentDiskUsage());
}

TEST_F(PersistentCache, AnEntryWhoseFileIsLostOrCutIsDropped) {
    cache->storeCachedData(bytes(10), "a");
    cache->storeCachedData(bytes(10), "b");
    // The file names don't tell which key they belong to, so one file is removed, the other cut
    // from 10 bytes to 4, and both keys are expected to fail.
    const Keys names = dataFiles();
    ASSERT_TRUE(files.remove(pathAppending(folder, names[0])));
    ASSERT_TRUE(files.write(bytes(4), pathAppending(folder, names[1])));
    EXPECT_FALSE(cache->cachedDataForKey("a") || cache->cachedDataForKey("b"));
    EXPECT_EQ(cache->currentDiskUsage(), 0u);
    EXPECT_THAT(log->lines(), testing::Contains("E Failed to read data file for key a!"));
}

TEST_F(PersistentCache, WhatCannotBeReadForAMomentIsThereAfterwards) {
    for (const char* key : {"a", "b"}) cache->storeCachedData(bytes(10, *key), key);
    cache->saveMetaDataToDiskIfNeeded();
    const auto whileUnreadable = [&](const std::string& name, const Job& act) {
        const std::string file = pathAppending(folder, name), aside = folder + "/../aside";
        // A folder in the file's place can't be read as a file, yet the name still exists. This
        // differs from a lost file, whose entry is dropped.
        ASSERT_TRUE(files.move(file, aside) && files.makeFolder(file));
        act();
        ASSERT_TRUE(files.remove(file) && files.move(aside, file));
    };
    // With one data file out of reach, exactly one of the two keys can be read.
    for (auto& name : dataFiles())
        whileUnreadable(name, [&] { EXPECT_NE(bool(cache->cachedDataForKey("a")), bool(cache->cachedDataForKey("b"))); });
    EXPECT_EQ(cache->allKeys(), (Keys{"a", "b"}));

    std::shared_ptr<VRNPersistentCache> next;
    whileUnreadable("metadata", [&] {
        // Opened without being able to read the list, this cache must not take the folder for
        // empty and write over what was there.
        next = reopened();
        next->storeCachedData(bytes(5), "b");
        next->saveMetaDataToDiskIfNeeded();
    });
    // With the list back in place, "a" is found again, while the "b" stored meanwhile wins over
    // the older one.
    EXPECT_EQ(next->cachedDataForKey("a"), bytes(10, 'a'));
    next->saveMetaDataToDiskIfNeeded();
    EXPECT_EQ(reopened()->cachedDataForKey("a"), bytes(10, 'a'));
    EXPECT_EQ(reopened()->cachedDataForKey("b"), bytes(5));
}

TEST_F(PersistentCache, ADamagedListLeadsNowhereElse) {
    // Exists with the right size, so the name pointing out of the folder is the one reason to
    // refuse it.
    ASSERT_TRUE(files.write(bytes(1), folder + "/../other"));
    ASSERT_TRUE(files.write(bytes(1), folder + "/AB"));
    const auto record = [](const char* file, uint64_t access) {
        return Dictionary{{"fileName", file}, {"size", 1}, {"lastAccess", access}, {"lastAccessTime", Date::now()}};
    };
    // "text" has no record at all, and the access number of "last" is the largest there is, with
    // no higher one for later entries.
    writeList("metadata", {{"outside", record("../other", 1)}, {"text", "x"}, {"last", record("AB", UINT64_MAX)}});
    writeList("capacity", {{"disk", 2}});
    const auto found = reopened();
    EXPECT_EQ(found->allKeys(), Keys{"last"});
    found->storeCachedData(bytes(1), "new");
    found->storeCachedData(bytes(1), "newer");
    // Room for two bytes, so the oldest has to go. That must be "last", despite its number, and
    // not one of the new entries.
    EXPECT_EQ(found->allKeys(), (Keys{"new", "newer"}));
}

TEST_F(PersistentCache, WithoutAFolderItLivesInMemory) {
    EXPECT_FALSE(VRNPersistentCache::sharedCacheWithName(""));
    // The disk limit starts at 100 * 1,024 * 1,024 bytes.
    EXPECT_EQ(make<VRNPersistentCache>(uint64_t(5))->diskCapacity(), 104'857'600u);
    // The folder isn't there, so the cache says so in the log and keeps entries in memory.
    const auto diskless = make<VRNPersistentCache>(folder + "/missing");
    EXPECT_THAT(log->lines().at(0), HasSubstr("diskless mode"));
    diskless->setMemoryCapacity(10);
    diskless->setObject(bytes(3), "a");
    EXPECT_EQ(diskless->objectForKey("a"), Value(bytes(3)));
}

TEST(PersistentCaches, MergedIntoEachOtherAtOnceLoseNothing) {
    // The seed varies the order in which the simulated jobs run.
    for (int seed = 0; seed < seeds(30); ++seed) {
        SimulatedWorld world(seed);
        const auto first = VRNPersistentCache::sharedCacheWithName("1"), second = VRNPersistentCache::sharedCacheWithName("2");
        first->storeCachedData(bytes(1), "a");
        first->storeCachedData(bytes(2), "both");
        second->storeCachedData(bytes(2), "both");
        Process::current().global->async([&] { first->mergeCache(*second); });
        // The two merges go in opposite directions, so neither may hold its own cache while it
        // waits for the other.
        Process::current().global->async([&] { second->mergeCache(*first); });
        Process::current().global->async([&] { second->storeCachedData(bytes(4), "b"); });
        world.run(1s);
        // Whichever way the entries went before, this brings them together in the first cache.
        first->mergeCache(*second);
        const auto found = make<VRNPersistentCache>(VRNPersistentCache::persistentCachePathWithName("1"));
        // 1 for "a", 2 for "both", counted once, and 4 for "b".
        EXPECT_EQ(found->currentDiskUsage(), 7u) << seed;
        EXPECT_EQ(found->cachedDataForKey("b"), bytes(4));
        // A merge moves the entries, so the second cache ends up empty.
        EXPECT_EQ(second->count() + second->currentDiskUsage(), 0u);
    }
}

}  // namespace
}  // namespace dulm
