/*
 * Tests the helpers around the caches: the order of use in the memory cache, the values written to
 * the net log, the size and removal of cache folders, and the factory's second try. Most tests
 * walk through a table of inputs with expected results. Those that touch folders work on sample
 * files in a simulated world, where background tasks wait until the test lets time pass.
 */
#include <gtest/gtest.h>

#include "net/disk_cache/cache_util.h"
#include "net/disk_cache/in_memory_rankings.h"
#include "net/disk_cache/net_log_parameters.h"
#include "net/disk_cache/testing/cache_world.h"
#include "net/disk_cache/testing/scripted_cache.h"

namespace net {
namespace {

struct Entry : InMemoryRankings<Entry>::Links {
    char name;
};

TEST(InMemoryRankings, ReadsTheSameFromBothEnds) {
    InMemoryRankings<Entry> rankings;
    Entry entries[] = {{{}, 'a'}, {{}, 'b'}, {{}, 'c'}};
    // A small letter is used, a capital one removed.
    const std::pair<char, std::string> steps[] = {{'A', ""},    {'a', "a"},  {'b', "ba"}, {'C', "ba"}, {'a', "ab"}, {'a', "ab"},
                                                  {'c', "cab"}, {'A', "cb"}, {'C', "b"},  {'B', ""},   {'c', "c"}};
    // All steps work on one list, so each expected order builds on the one before: from "ab",
    // using c gives "cab", and removing a leaves "cb". Removing an entry that isn't in the list,
    // as in the first step, must change nothing.
    for (const auto& [step, order] : steps) {
        if (step >= 'a')
            rankings.MoveToFront(&entries[step - 'a']);
        else
            rankings.Remove(&entries[step - 'A']);
        std::string from_head, from_tail;
        // Null asks for the first entry and comes back after the last, so one variable both starts
        // and ends the walk.
        for (Entry* entry = nullptr; (entry = rankings.NextOrHead(entry));) from_head += entry->name;
        // Each name is put in front, so that the walk from the tail spells the same string as the
        // one from the head. A link broken in one direction only would show here.
        for (Entry* entry = nullptr; (entry = rankings.PreviousOrTail(entry));) from_tail.insert(0, 1, entry->name);
        // Stops at the first wrong order, since the later ones depend on it.
        ASSERT_EQ(from_head, order);
        ASSERT_EQ(from_tail, order);
    }
}

TEST(CacheLogParameters, ShowWhatMatters) {
    // The hash is padded to sixteen characters with the "0x" counted among them: 0xabc gets eleven
    // zeros. Zero has no "0x", and the largest value runs to eighteen characters. An error leaves
    // out the key, and a 64-bit start becomes a string while the length stays a number.
    const std::pair<DictValue, const char*> cases[] = {
        {SimpleEntryConstructionParameters(0xabc), R"({"entry_hash":"0x00000000000abc"})"},
        {SimpleEntryConstructionParameters(0), R"({"entry_hash":"0000000000000000"})"},
        {SimpleEntryConstructionParameters(UINT64_MAX), R"({"entry_hash":"0xffffffffffffffff"})"},
        {SimpleEntryCreationParameters("k", 0), R"({"key":"k","net_error":0})"},
        {SimpleEntryCreationParameters("k", -2), R"({"net_error":-2})"},
        {SparseRangeLogParameters(int64_t(1) << 32, 5), R"({"length":5,"start":"4294967296"})"},
        {SparseRangeLogParameters(1, 0), R"({"net_error":0})"},
    };
    for (const auto& [parameters, expected] : cases) {
        std::string json;
        WriteValueAsJSON(parameters, json);
        EXPECT_EQ(json, expected);
    }
}

TEST(CacheFolder, TakesItsShareOfTheDisk) {
    constexpr int64_t kMiB = 1 << 20;
    // Most pairs sit at a limit, to catch a comparison or a rounding that is off by one. One byte
    // below 2000 MiB, a tenth is rounded down to 209,715,199; at the limit the fixed 200 MiB
    // begin. For 40,000 MiB, one percent would be 400 MiB, and the cap makes it 320.
    const std::pair<int64_t, int32_t> cases[] = {
        {-1, 83'886'080},
        {0, 0},
        {100 * kMiB - 1, 83'886'079},
        {100 * kMiB, 83'886'080},
        {2000 * kMiB - 1, 209'715'199},
        {2000 * kMiB, 209'715'200},
        {20'000 * kMiB, 209'715'200},
        {40'000 * kMiB, 335'544'320},
    };
    for (const auto& [available, size] : cases) EXPECT_EQ(PreferredCacheSize(available), size) << available;
}

struct CacheFolderWorld : dulm::SimulatedWorld, SampleFiles {
    CacheFolderWorld() { loop.Attach(); }
    MessageLoop loop;
};

TEST(CacheFolder, GoesInTheBackground) {
    CacheFolderWorld world;
    world.Write("cache/index");
    world.Write("old_cache_000/index");  // from an earlier run
    // The slash at the end must not spoil the new name. As 000 is taken, the folder goes to 001.
    EXPECT_TRUE(DelayedCacheCleanup(FilePath(world.Path("cache").value() + "/")));
    EXPECT_FALSE(PathExists(world.Path("cache")));
    EXPECT_TRUE(PathExists(world.Path("old_cache_001/index")));
    // Only now does the deletion run, and it takes the leftover 000 along with 001.
    world.run(std::chrono::seconds(1));
    EXPECT_FALSE(PathExists(world.Path("old_cache_000")));
    EXPECT_FALSE(PathExists(world.Path("old_cache_001")));

    world.Write("cache/a/b");
    DeleteCache(world.Path("cache"), false);
    EXPECT_TRUE(PathExists(world.Path("cache")));
    EXPECT_FALSE(PathExists(world.Path("cache/a")));
}

TEST(CacheFolder, IsBegunAnewOnceWhenItIsBroken) {
    for (const bool answers_late : {false, true}) {
        // Without force nothing is retried, and a lack of resources isn't retried even with it.
        const std::tuple<bool, int, bool> cases[] = {
            {false, ERR_FAILED, false}, {true, ERR_FAILED, true}, {true, ERR_INSUFFICIENT_RESOURCES, false}};
        for (const auto& [force, error, begins_anew] : cases) {
            CacheFolderWorld world;
            world.Write("cache/index");
            CacheScript script{answers_late, {{"init", error}}};
            DefaultCacheBackendFactory factory({CacheType::kHttp, world.Path("cache")}, ScriptedCache::Maker(script), force);
            // The error is the same with and without a second try, because the script fails each
            // init; the checks below tell the two apart.
            EXPECT_EQ(Await(world,
                            [&](CompletionCallback callback) {
                                return factory.CreateBackend(nullptr, [=](CacheBackendResult made) { callback(made.result); }).result;
                            }),
                      error);
            EXPECT_EQ(script.created, begins_anew ? 2 : 1);
            // The two values must differ: the folder is gone exactly when it was moved aside for a
            // new beginning.
            EXPECT_NE(PathExists(world.Path("cache")), begins_anew);
        }
    }
}

}  // namespace
}  // namespace net
