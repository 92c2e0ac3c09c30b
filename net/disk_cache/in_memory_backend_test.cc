/*
 * Runs a shared cache suite against the in-memory cache and a scripted one, then tests what is
 * particular to the first: sparse runs, the clash of sparse and plain data, logging and eviction.
 * Those tests work through a CacheWorld with a limit of 10 MiB, which lets one stream hold
 * 1,310,720 bytes.
 */
#include "net/disk_cache/in_memory_backend.h"

#include "net/disk_cache/testing/cache_backend_suite.h"
#include "net/disk_cache/testing/scripted_cache.h"

namespace net {
namespace {

INSTANTIATE_TEST_SUITE_P(InMemory, AnyCache, testing::Values(CacheUnderTest{CacheType::kMemory}));

CacheScript late;
INSTANTIATE_TEST_SUITE_P(Late, AnyCache, testing::Values(CacheUnderTest{CacheType::kHttp, ScriptedCache::Maker(late), false}));

struct InMemory : testing::Test {
    CacheWorld world{{CacheType::kMemory, {}, 10 << 20}, nullptr};
};

TEST_F(InMemory, PieceKeepsOnlyItsLatestRun) {
    const auto entry = world.Create("a");
    world.WriteSparse(*entry, 0, std::string(100, 'x'));
    // Position 10 isn't the old end, 100, so the run starts anew at 10 and is cut off at 20.
    world.WriteSparse(*entry, 10, "0123456789");
    using Range = std::pair<int64_t, int>;
    EXPECT_EQ(world.AvailableRange(*entry, 0, 4096), Range(10, 10));
    EXPECT_EQ(world.AvailableRange(*entry, 0, 5), Range(0, 0));
    world.WriteSparse(*entry, 5'000, "abc");
    // The search passes 4,076 bytes to the end of the first piece, then 904 into the second.
    EXPECT_EQ(world.AvailableRange(*entry, 20, 100'000), Range(5'000, 3));
}

TEST_F(InMemory, EntryIsSparseOrNot) {
    const auto entry = world.Create("a");
    world.Write(*entry, 1, 0, "x");
    EXPECT_EQ(world.WriteSparse(*entry, 0, "x"), ERR_CACHE_OPERATION_NOT_SUPPORTED);
    // The clash with plain data is checked before the arguments, so -1 doesn't give
    // ERR_INVALID_ARGUMENT.
    EXPECT_EQ(world.ReadSparse(*entry, -1, 1), "ERR_CACHE_OPERATION_NOT_SUPPORTED");
    EXPECT_FALSE(entry->CanBeSparse());
}

TEST_F(InMemory, LogTellsWhatIsReadAndWritten) {
    const auto entry = world.Create("a");
    world.Write(*entry, 1, 0, "abc", true);
    world.Read(*entry, 1, 1, 10);
    world.Read(*entry, 3, 0, 10);
    std::string told;
    for (const auto& event : world.log.Entries())
        if (event.type == NetLogEventType::ENTRY_READ_DATA || event.type == NetLogEventType::ENTRY_WRITE_DATA) told += event.parameters;
    EXPECT_EQ(told, R"({"buf_len":3,"index":1,"offset":0,"truncate":true}{"bytes_copied":3})"
                    R"({"buf_len":10,"index":1,"offset":1}{"bytes_copied":2})"
                    R"({"buf_len":10,"index":3,"offset":0}{"net_error":-4})");
}

/// Also when all that could go is the piece that is being written.
TEST_F(InMemory, EvictsPiecesOfAnOpenEntry) {
    const auto entry = world.Create("a");
    const std::string bytes(1 << 20, 'x');
    for (int i = 0; i < 20; i++) ASSERT_EQ(world.WriteSparse(*entry, int64_t(i) << 20, bytes), 1 << 20);
    // Asks from the second piece on, since the first lies in the open entry itself and isn't
    // evicted.
    EXPECT_EQ(world.AvailableRange(*entry, 4'096, 1'000).second, 0);
    EXPECT_GT(world.AvailableRange(*entry, 19 << 20, 1 << 20).second, 0);

    // Held open, these take over 10 MiB with their keys and can't be evicted, so in the last write
    // a piece goes as soon as the next one grows.
    std::vector<std::unique_ptr<CacheEntry>> others;
    for (int i = 0; i < 10; i++) {
        others.push_back(world.Create(std::to_string(i)));
        ASSERT_EQ(world.Write(*others.back(), 0, 0, bytes), 1 << 20);
    }
    EXPECT_EQ(world.WriteSparse(*entry, 5 << 20, bytes), 1 << 20);
}

}  // namespace
}  // namespace net
