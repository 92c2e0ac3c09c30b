/*
 * Puts the block file cache through the shared suites in several setups, then through tests of its
 * own: what eviction keeps, how the cache recovers from failed writes, damaged files and a killed
 * program, and how sparse entries behave. All but one of these use the BlockFileCache fixture,
 * whose CacheWorld creates, opens, reads and writes entries, while Stat asks the running cache for
 * a named figure. Where an outcome needs time, world.run lets it pass first.
 */
#include "net/disk_cache/blockfile/block_file_backend.h"

#include "net/disk_cache/testing/file_cache_suite.h"

namespace net {
namespace {

// The last one has all its entries in two chains.
INSTANTIATE_TEST_SUITE_P(BlockFile, AnyCache,
                         testing::Values(CacheUnderTest{CacheType::kHttp, BlockFileCacheMaker()},
                                         CacheUnderTest{CacheType::kMedia, BlockFileCacheMaker()},
                                         CacheUnderTest{CacheType::kHttp, BlockFileCacheMaker({.mask = 1, .buffers_writes = false})}));
INSTANTIATE_TEST_SUITE_P(BlockFile, AnyFileCache, testing::Values(BlockFileCacheMaker({.mask = 3})));

struct BlockFileCache : testing::Test {
    // Gives -1 when no statistic has that name. Base 0 lets stoll take hexadecimal with its 0x as
    // well as decimal.
    int64_t Stat(const std::string& name) {
        std::vector<std::pair<std::string, std::string>> stats;
        world.cache->GetStats(stats);
        for (const auto& [key, value] : stats)
            if (key == name) return std::stoll(value, nullptr, 0);
        return -1;
    }
    CacheWorld world{{CacheType::kHttp, {}, 4 << 20}, BlockFileCacheMaker({.delays_trimming = false})};
};

TEST_F(BlockFileCache, KeepsWhatIsUsedAgainAndAgain) {
    const std::string body(100'000, 'x');
    world.Write(*world.Create("often"), 1, 0, body);
    for (int i = 0; i < 10; i++) ASSERT_TRUE(world.Open("often"));
    // The limit of 4 << 20 is 4,194,304 bytes, room for 41 of these bodies, while 200 pass
    // through. The oldest entry has to survive through its ten earlier uses.
    for (int i = 0; i < 200; i++) {
        world.Write(*world.Create("once" + std::to_string(i)), 1, 0, body);
        world.run(1s);
    }
    EXPECT_TRUE(world.Open("often"));
    EXPECT_TRUE(world.Open("once199"));
    EXPECT_LE(Stat("Current size"), 4 << 20);

    // It is remembered what was evicted.
    int evicted = 199;
    while (world.Open("once" + std::to_string(evicted))) evicted--;
    // With room for 41 bodies, one of them that of the oldest entry, the newest one evicted should
    // be once159 or later. The bound of 100 leaves slack for that.
    ASSERT_GT(evicted, 100);
    const auto back = world.Create("once" + std::to_string(evicted));
    ASSERT_TRUE(back);
    EXPECT_EQ(Stat("Resurrect hit"), 1);
    // The key is remembered but not the body, so the entry comes back empty.
    EXPECT_EQ(back->GetDataSize(1), 0);
}

TEST_F(BlockFileCache, BeginsAnewAsSoonAsItCan) {
    world.Write(*world.Create("a"), 1, 0, "old");
    world.run(1s);
    {
        // Ends with this block: dooming has to fail under the limit, and the cache has to recover
        // without being asked a second time.
        const dulm::LimitedFileSize limit{100};
        EXPECT_EQ(Await(world, [&](auto callback) { return world.cache->DoomAllEntries(callback); }), ERR_FAILED);
    }
    world.run(1min);
    EXPECT_FALSE(world.Open("a"));
    EXPECT_TRUE(world.Create("a"));
}

TEST_F(BlockFileCache, BeginsAnewWhenSomebodyHasDeletedItsFolder) {
    const std::string body(50'000, 'x');
    DeleteCache(world.files.Path("cache"), true);
    for (const char* key : {"a", "b"}) {
        world.Write(*world.Create(key), 1, 0, body);
        // Gives the cache time to begin again. Only b, written after the first of these minutes,
        // is asked for below, since a may be lost with the old folder.
        world.run(1min);
    }
    const auto entry = world.Open("b");
    ASSERT_TRUE(entry);
    EXPECT_EQ(world.Read(*entry, 1), body);
}

TEST_F(BlockFileCache, LacksWhatIsNoLongerInItsFile) {
    for (const char* key : {"a", "b"}) world.Write(*world.Create(key), 1, 0, std::string(50'000, 'x'));
    world.run(1s);
    // Each body of 50,000 bytes has a file of its own. One is deleted and the other cut short, and
    // neither entry may open with only part of its body.
    EXPECT_TRUE(DeleteFilePath(world.files.Path("cache/f_000001"), false));
    EXPECT_TRUE(File(world.files.Path("cache/f_000002"), FileFlagOpen | FileFlagWrite).SetLength(20'000));  // as after a flat battery
    for (const char* key : {"a", "b"}) {
        EXPECT_FALSE(world.Open(key));
        EXPECT_TRUE(world.Create(key));
    }
}

/// Whoever asks for that must be able to rely on it, also after a crash that has left broken entries among the good ones.
TEST(CrowdedBlockFileCache, LosesEverythingWhenToldTo) {
    CacheWorld world{{CacheType::kHttp, {}, 4 << 20}, BlockFileCacheMaker({.mask = 1})};
    std::vector<std::unique_ptr<CacheEntry>> open;
    for (int i = 0; i < 40; i++) {
        auto entry = world.Create(std::to_string(i));
        // Keeps 0, 1, 6, 7 and so on up to 37 open, 14 of the 40, so that pairs of broken entries
        // come between good ones.
        if (i % 6 < 2) open.push_back(std::move(entry));
    }
    world.run(1s);
    // Comes before the entries are released, or they would be closed in good order and none would
    // be broken.
    world.phone->kill();
    open.clear();
    world.KillAndRestart();

    const auto in_use = world.Create("in use");
    EXPECT_EQ(Await(world, [&](auto callback) { return world.cache->DoomAllEntries(callback); }), OK);
    for (int i = 0; i < 40; i++) EXPECT_FALSE(world.Open(std::to_string(i))) << i;
}

TEST_F(BlockFileCache, SparseEntryTakesItsChildrenAlong) {
    auto entry = world.Create("a");
    // The offsets lie 1 GiB apart, the last at 4 GiB, hence the 64-bit cast. Each write gets a
    // child, and with the parent that makes the 6 entries counted below.
    for (int i = 0; i < 5; i++) EXPECT_EQ(world.WriteSparse(*entry, int64_t(i) << 30, "bytes"), 5);
    entry.reset();
    EXPECT_EQ(Stat("Entries"), 6);
    EXPECT_EQ(world.Doom("a"), OK);
    world.run(1s);
    EXPECT_EQ(Stat("Entries"), 0);
    EXPECT_EQ(Stat("Current size"), 0);
}

TEST_F(BlockFileCache, KnowsWhatCantBeSparse) {
    const auto plain = world.Create("a");
    world.Write(*plain, 1, 0, "body");
    EXPECT_FALSE(plain->CanBeSparse());
    EXPECT_EQ(world.WriteSparse(*plain, 0, "x"), ERR_CACHE_OPERATION_NOT_SUPPORTED);
    const auto sparse = world.Create("b");
    constexpr int64_t kEnd = int64_t(1) << 36;
    // The last byte below 64 GiB is refused, while an offset 1 MiB below that end is still taken.
    EXPECT_EQ(world.WriteSparse(*sparse, kEnd - 1, "x"), ERR_CACHE_OPERATION_NOT_SUPPORTED);
    EXPECT_EQ(world.WriteSparse(*sparse, kEnd - (1 << 20), "x"), 1);
}

/// The end of one block and the beginning of the next are known, and nothing in between.
TEST_F(BlockFileCache, FindsWhatLiesBehindAnIncompleteBlock) {
    const auto entry = world.Create("a");
    world.WriteSparse(*entry, 4'096, std::string(1'024, 'x'));
    world.WriteSparse(*entry, 0, std::string(1'100, 'x'));
    using Range = std::pair<int64_t, int>;
    EXPECT_EQ(world.AvailableRange(*entry, 0, 10'000), Range(0, 1'100));
    EXPECT_EQ(world.AvailableRange(*entry, 1'050, 10'000), Range(1'050, 50));
    EXPECT_EQ(world.AvailableRange(*entry, 1'500, 10'000), Range(4'096, 1'024));
    // Bytes 1,500 to 2,499 hold nothing and end before the data at 4,096, so the answer is the
    // offset asked for, with length 0.
    EXPECT_EQ(world.AvailableRange(*entry, 1'500, 1'000), Range(1'500, 0));
}

TEST_F(BlockFileCache, EndsASparseOperationEarly) {
    auto entry = world.Create("a");
    ASSERT_EQ(world.WriteSparse(*entry, 0, std::string(300'000, 'x')), 300'000);
    entry.reset();
    world.ReopenCache();
    const auto again = world.Open("a");
    int result = 0;
    std::string order;
    const auto buffer = std::make_shared<IOBuffer>(300'000);
    again->ReadSparseData(0, buffer, 300'000, [&](int count) { order += "read ", result = count; });
    again->CancelSparseIO();
    // The cancelled read is still under way, so this has to wait, and its callback must come after
    // that of the read.
    const int ready = again->ReadyForSparseIO([&](int) { order += "ready"; });
    world.run(1s);
    EXPECT_EQ(ready, ERR_IO_PENDING);
    EXPECT_EQ(order, "read ready");
    EXPECT_EQ(result, 300'000);  // what was under way
    EXPECT_EQ(world.ReadSparse(*again, 0, 10), "xxxxxxxxxx");
}

}  // namespace
}  // namespace net
