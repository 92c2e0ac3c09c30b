/*
 * Checks with parameterised tests that a cache behaves as its callers expect, whatever it keeps
 * its entries in. Each test builds a CacheWorld from the suite's parameter, runs the cache's
 * operations through it and lets time pass there. What comes back is compared with fixed values,
 * with patterns that can be made again from a seed, or with a map kept alongside. Steps that
 * reopen or kill the cache are taken only if keeps_files is set.
 */
#pragma once
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "net/disk_cache/testing/cache_world.h"

// What any cache has to stand. A test of one includes this file and says which:
//
//     INSTANTIATE_TEST_SUITE_P(InMemory, AnyCache, testing::Values(CacheUnderTest{CacheType::kMemory}));

namespace net {

struct CacheUnderTest {
    CacheType type = CacheType::kHttp;
    FileCacheBackendMaker make = nullptr;
    // Follows from `make` unless it is set: CacheUnderTest{CacheType::kMemory} has no maker, so
    // this is false and the steps that need files are left out.
    bool keeps_files = make != nullptr;
};

using namespace std::chrono_literals;

class AnyCache : public testing::TestWithParam<CacheUnderTest> {
protected:
    CacheWorld World(uint64_t seed = 1, int32_t max_bytes = 20 << 20) {
        return CacheWorld({GetParam().type, {}, max_bytes}, GetParam().make, seed);
    }
    // The same length and seed give the same bytes, so a test can make them again instead of
    // keeping them. minstd_rand takes a seed of 0 for 1; adding 1 keeps patterns 0 and 1 apart.
    static std::string Pattern(size_t length, uint32_t seed) {
        std::string bytes(length, 0);
        std::minstd_rand random(seed + 1);
        for (char& byte : bytes) byte = char(random() >> 8);
        return bytes;
    }
};

TEST_P(AnyCache, KeepsOneEntryForEachKey) {
    auto world = World();
    EXPECT_FALSE(world.Open("a"));
    EXPECT_LT(world.Doom("a"), 0);

    auto entry = world.Create("a");
    ASSERT_TRUE(entry);
    EXPECT_EQ(entry->GetKey(), "a");
    EXPECT_FALSE(world.Create("a"));
    EXPECT_EQ(world.Write(*entry, 1, 0, "old"), 3);
    const auto second = world.Open("a");  // both see the same
    ASSERT_TRUE(second);
    EXPECT_EQ(world.Read(*second, 1), "old");
    EXPECT_EQ(world.cache->GetEntryCount(), 1);

    // Dooming frees the key at once, though two holders still have the old entry. From here on
    // there are two entries, and neither may see the other's writes.
    EXPECT_EQ(world.Doom("a"), OK);
    EXPECT_FALSE(world.Open("a"));
    const auto next = world.Create("a");
    ASSERT_TRUE(next);
    EXPECT_EQ(world.Write(*next, 1, 0, "new"), 3);
    EXPECT_EQ(world.Read(*entry, 1), "old");  // as long as somebody holds it
    EXPECT_EQ(world.Write(*entry, 1, 3, "er"), 2);
    EXPECT_EQ(world.Read(*second, 1), "older");
    EXPECT_EQ(world.Read(*next, 1), "new");
}

TEST_P(AnyCache, RefusesWhatMakesNoSense) {
    auto world = World(1, 8 << 20);
    const auto entry = world.Create("a");
    world.Write(*entry, 0, 0, "0123456789");
    const auto buffer = std::make_shared<StringIOBuffer>("abc");
    const auto read = [&](int stream, int offset, int length) {
        return Await(world, [&](auto callback) { return entry->ReadData(stream, offset, buffer, length, callback); });
    };
    const auto write = [&](int stream, int offset, int length) {
        return Await(world, [&](auto callback) { return entry->WriteData(stream, offset, buffer, length, callback, false); });
    };
    EXPECT_EQ(read(3, 0, 1), ERR_INVALID_ARGUMENT);
    EXPECT_EQ(read(-1, 0, 1), ERR_INVALID_ARGUMENT);
    EXPECT_EQ(read(0, 0, -1), ERR_INVALID_ARGUMENT);
    // Offset 10 is the end of the 10 bytes, so nothing is left to read. A negative offset also
    // reads nothing, while for a write it is an error.
    EXPECT_EQ(read(0, 10, 3), 0);
    EXPECT_EQ(read(0, -1, 3), 0);
    EXPECT_EQ(write(3, 0, 1), ERR_INVALID_ARGUMENT);
    EXPECT_EQ(write(0, -1, 1), ERR_INVALID_ARGUMENT);
    EXPECT_EQ(write(0, 0, -1), ERR_INVALID_ARGUMENT);
    // 8 MiB / 8 is 1 << 20, so one byte at that offset ends just past the limit.
    EXPECT_EQ(write(0, 1 << 20, 1), ERR_FAILED);  // a stream takes an eighth of the cache
    // The end, INT32_MAX + 3, doesn't fit an int; it has to be refused, not wrapped to a negative
    // number.
    EXPECT_EQ(write(0, INT32_MAX, 3), ERR_FAILED);
    EXPECT_EQ(entry->GetDataSize(0), 10);
    EXPECT_EQ(entry->GetDataSize(3), 0);
    EXPECT_EQ(entry->GetDataSize(-1), 0);
}

/// Long and short keys and streams, some of them reopened, as a plain map would keep them.
TEST_P(AnyCache, DoesWhatAMapWouldDo) {
    const std::string keys[] = {"a", std::string(159, 'b'), std::string(160, 'c'), std::string(928, 'd'), std::string(20'000, 'e')};
    const int lengths[] = {0, 1, 255, 256, 257, 1'024, 4'097, 16'384, 16'385, 40'000};
    for (int seed = 0; seed < dulm::seeds(20); seed++) {
        SCOPED_TRACE(seed);
        auto world = World(uint64_t(seed));
        std::map<std::string, std::array<std::string, 3>> expected;
        std::map<std::string, std::unique_ptr<CacheEntry>> open;
        std::minstd_rand random(uint32_t(seed + 1));
        const auto chance = [&](size_t one_of) { return random() / 7 % one_of; };
        for (int step = 0; step < 150; step++) {
            const std::string& key = keys[chance(std::size(keys))];
            auto& entry = open[key];
            if (!entry) entry = expected.contains(key) ? world.Open(key) : world.Create(key);
            ASSERT_TRUE(entry);
            auto& streams = expected[key];
            const int stream = int(chance(3));
            if (chance(3)) {
                // Half of the offsets lie between 0 and the stream's end, a quarter are 0, and a
                // quarter come from the lengths and so may leave a gap behind the end.
                const size_t offset = chance(2) ? chance(streams[stream].size() + 1) : chance(2) ? 0 : size_t(lengths[chance(10)]);
                const std::string bytes = Pattern(size_t(lengths[chance(10)]), random());
                const bool truncate = chance(3) == 0;
                ASSERT_EQ(world.Write(*entry, stream, int(offset), bytes, truncate), int(bytes.size()));
                std::string& content = streams[stream];
                // The model of a write: resize() fills a gap with zeros or cuts off the rest. With
                // 10 bytes there, 2 at offset 4 leave 10, or 6 if truncated; an empty write at 256
                // gives 256. It also keeps replace() from throwing, as the offset can't lie past
                // the end any more.
                if (truncate || content.size() < offset + bytes.size()) content.resize(offset + bytes.size());
                content.replace(offset, bytes.size(), bytes);
            }
            ASSERT_EQ(entry->GetDataSize(stream), int(streams[stream].size()));
            ASSERT_TRUE(world.Read(*entry, stream) == streams[stream]);
            if (chance(4) == 0) entry = nullptr;
            if (chance(20) == 0) {
                ASSERT_EQ(world.Doom(key), OK);
                expected.erase(key);
                open.erase(key);
            }
            if (GetParam().keeps_files && chance(30) == 0) {
                open.clear();
                world.ReopenCache();
            }
        }
        world.run(1s);  // it may not have found all of them yet
        ASSERT_EQ(world.cache->GetEntryCount(), int(expected.size()));
    }
}

TEST_P(AnyCache, AWriteOfNothingChangesNothing) {
    auto world = World(1, 8 << 20);
    std::string body(40'000, 'x');
    world.Write(*world.Create("a"), 1, 0, body);
    const auto entry = world.Open("a");
    // 20,000 lies inside the stream, and an empty write must not cut it there. The write after it
    // has to leave the rest alone, too.
    world.Write(*entry, 1, 20'000, "");
    world.Write(*entry, 1, 100, "y");
    body[100] = 'y';
    EXPECT_TRUE(world.Read(*entry, 1) == body);
}

TEST_P(AnyCache, FindsItsEntriesAndDoomsThemByTheirLastUse) {
    auto world = World();
    std::vector<Time> times;
    for (int i = 0; i < 10; i++) {
        world.run(1min);
        times.push_back(Time::Now());
        // Entry i is last used at times[i] or shortly after, a minute before the next one.
        world.Write(*world.Create(std::to_string(i)), 0, 0, "x");
    }
    const auto remaining = [&] {
        std::set<std::string> keys;
        // The walk opens each entry, which must not count as a use: the ranges below go by the
        // times of writing. insert().second is false for a key that comes twice.
        const auto iterator = world.cache->CreateIterator();
        while (const auto entry = world.Next(*iterator)) EXPECT_TRUE(keys.insert(entry->GetKey()).second);
        std::string list;
        for (const std::string& key : keys) list += key;
        return list;
    };
    const auto doom_between = [&](Time initial, Time end) {
        return Await(world, [&](auto callback) { return world.cache->DoomEntriesBetween(initial, end, callback); });
    };
    EXPECT_EQ(remaining(), "0123456789");
    // The end doesn't belong to the range: entries 2 and 3 go, 4 stays.
    EXPECT_EQ(doom_between(times[2], times[4]), OK);
    EXPECT_EQ(remaining(), "01456789");
    EXPECT_EQ(Await(world, [&](auto callback) { return world.cache->DoomEntriesSince(times[8], callback); }), OK);
    EXPECT_EQ(remaining(), "014567");
    // A null end time means no end, so whatever is left from 7 on goes. That is only 7, since 8
    // and 9 are gone.
    EXPECT_EQ(doom_between(times[7], {}), OK);
    EXPECT_EQ(remaining(), "01456");

    const auto iterator = world.cache->CreateIterator();  // entries may go on the way
    for (int i = 0; i < 5; i++) {
        const auto entry = world.Next(*iterator);
        ASSERT_TRUE(entry);
        entry->Doom();
    }
    EXPECT_FALSE(world.Next(*iterator));
    world.Create("again");
    EXPECT_EQ(Await(world, [&](auto callback) { return world.cache->DoomAllEntries(callback); }), OK);
    EXPECT_EQ(remaining(), "");
}

TEST_P(AnyCache, KeepsWhatWasUsedLately) {
    constexpr int32_t kMaxBytes = 4 << 20;
    auto world = World(1, kMaxBytes);
    const auto held = world.Create("held");
    world.Write(*held, 1, 0, Pattern(100'000, 0));
    // With `held` these are 101 * 100,000 = 10,100,000 bytes for a cache of 4,194,304, so more
    // than half have to go.
    for (int i = 1; i <= 100; i++) {
        world.Write(*world.Create(std::to_string(i)), 1, 0, Pattern(100'000, uint32_t(i)));
        world.run(1s);
    }
    world.run(10min);
    int64_t size = 0;
    const auto iterator = world.cache->CreateIterator();
    while (const auto entry = world.Next(*iterator)) size += entry->GetDataSize(1);
    EXPECT_LE(size, kMaxBytes);
    // A cache that threw everything away would pass the test above, so more than a quarter has to
    // be in use.
    EXPECT_GT(size, kMaxBytes / 4);
    EXPECT_FALSE(world.Open("1"));
    const auto last = world.Open("100");
    ASSERT_TRUE(last);
    EXPECT_TRUE(world.Read(*last, 1) == Pattern(100'000, 100));
    EXPECT_TRUE(world.Read(*held, 1) == Pattern(100'000, 0));
}

TEST_P(AnyCache, KeepsPartsOfWhatIsTooLargeForIt) {
    // 1 << 33 doesn't fit 32 bits, so an offset that is cut to an int shows up.
    constexpr int64_t kFar = int64_t(1) << 33;
    auto world = World();
    auto entry = world.Create("a");
    const std::string bytes = Pattern(20'000, 1);
    EXPECT_EQ(world.WriteSparse(*entry, 0, bytes.substr(0, 5'120)), 5'120);  // whole kB: a cache may know only one incomplete one
    EXPECT_EQ(world.WriteSparse(*entry, 10'240, bytes), 20'000);
    EXPECT_EQ(world.WriteSparse(*entry, kFar, bytes), 20'000);
    EXPECT_TRUE(entry->CanBeSparse());
    entry.reset();
    if (GetParam().keeps_files) world.ReopenCache();

    entry = world.Open("a");
    ASSERT_TRUE(entry);
    // Stored are 0 to 5,120, 10,240 to 30,240, and 20,000 bytes from kFar. The answer is the first
    // stored part within the range asked for: 10,000 from 5,120 reach to 15,120 and so find 4,880
    // at 10,240. If there is none, it is the offset asked for and 0.
    struct {
        int64_t offset;
        int length;
        std::pair<int64_t, int> available;
    } const cases[] = {
        {0, 100'000, {0, 5'120}},
        {1'000, 1'000, {1'000, 1'000}},
        {5'120, 5'000, {5'120, 0}},
        {5'120, 10'000, {10'240, 4'880}},
        {20'000, 100'000, {20'000, 10'240}},
        {kFar - 10, 30, {kFar, 20}},
        {kFar + 30'000, 10, {kFar + 30'000, 0}},
    };
    for (const auto& [offset, length, available] : cases) EXPECT_EQ(world.AvailableRange(*entry, offset, length), available) << offset;
    EXPECT_TRUE(world.ReadSparse(*entry, 0, 100'000) == bytes.substr(0, 5'120));
    EXPECT_TRUE(world.ReadSparse(*entry, 10'300, 100'000) == bytes.substr(60));
    EXPECT_TRUE(world.ReadSparse(*entry, kFar + 8'000, 9'000) == bytes.substr(8'000, 9'000));
    EXPECT_EQ(world.ReadSparse(*entry, 6'000, 100), "");
    EXPECT_EQ(world.AvailableRange(*entry, -1, 100).second, ERR_INVALID_ARGUMENT);
    EXPECT_EQ(world.WriteSparse(*entry, -1, "x"), ERR_INVALID_ARGUMENT);
}

TEST_P(AnyCache, NeedsNobodyWhoWaits) {
    for (int seed = 0; seed < dulm::seeds(20); seed++) {
        auto world = World(uint64_t(seed));
        // An entry that is closed while it is written.
        const auto bytes = std::make_shared<StringIOBuffer>(Pattern(30'000, 1));
        int calls = 0, pending = 0;
        const auto count = [&](auto&&...) { calls++; };
        // The entry goes at the end of the statement. A write that was still pending has to call
        // back, and one that was answered at once must not, so `pending` is the number of calls to
        // expect.
        pending += world.Create("a")->WriteData(1, 0, bytes, bytes->size(), count, false) == ERR_IO_PENDING;
        world.run(1min);
        EXPECT_EQ(calls, pending);
        EXPECT_TRUE(world.Read(*world.Open("a"), 1) == Pattern(30'000, 1));

        // One that is opened just before its only holder leaves it.
        auto first = world.Open("a");
        std::unique_ptr<CacheEntry> second;
        first->ReadData(1, 0, std::make_shared<IOBuffer>(10), 10, [](int) {});
        CacheEntryResult at_once = world.cache->OpenEntry("a", [&](CacheEntryResult opened) { second = std::move(opened.entry); });
        if (at_once.result == OK) second = std::move(at_once.entry);
        first.reset();
        world.run(1min);
        ASSERT_TRUE(second);
        EXPECT_TRUE(world.Read(*second, 1) == Pattern(30'000, 1));

        // An entry that outlives its cache, and a cache that goes at any time after it was asked.
        const auto entry = world.Open("a");
        const auto iterator = world.cache->CreateIterator();
        const int is_at_once = entry->ReadData(1, 0, bytes, bytes->size(), count) != ERR_IO_PENDING;
        world.cache->OpenEntry("a", count);
        world.cache->CreateEntry("b", count);
        world.cache->DoomEntry("a", count);
        // Between 0 and 7 turns, depending on the seed, so that the cache goes at different stages
        // of the work.
        for (int i = 0; i < seed % 8; i++) world.run(0s);
        world.cache.reset();
        // What was asked before the cache went may have called back until here, but nothing may do
        // so afterwards.
        const int calls_before = calls;
        world.run(1min);
        EXPECT_EQ(calls, calls_before);
        EXPECT_EQ(iterator->OpenNextEntry(count).result, ERR_FAILED);
        entry->Doom();
        // If the first read was answered at once, any answer will do now. Otherwise it has to be
        // an error below ERR_IO_PENDING, since pending would promise a call that never comes.
        EXPECT_TRUE(is_at_once || entry->ReadData(1, 0, bytes, bytes->size(), count) < ERR_IO_PENDING);
        EXPECT_EQ(entry->GetKey(), "a");
    }
}

TEST_P(AnyCache, OutlivesAProgramThatIsKilled) {
    if (!GetParam().keeps_files) GTEST_SKIP() << "it keeps no files";
    for (int seed = 0; seed < dulm::seeds(50); seed++) {
        SCOPED_TRACE(seed);
        auto world = World(uint64_t(seed));
        for (uint32_t i = 0; i < 10; i++) world.Write(*world.Create("kept" + std::to_string(i)), 1, 0, Pattern(i * 3'000, i));
        world.run(1min);
        // Killed in the middle of its work.
        std::minstd_rand random(uint32_t(seed + 1));
        const auto bytes = std::make_shared<StringIOBuffer>(Pattern(30'000, 1));
        for (int i = 0; i < 10; i++) {
            const auto write = [&](CacheEntryResult made) {
                if (made.entry)
                    made.entry->WriteData(
                        1, 0, bytes, int(random() % 30'000), [](int) {}, false);
            };
            world.cache->CreateEntry("new" + std::to_string(i), write);
            // Only kept0 to kept2 are ever doomed, so kept3 to kept9 have to survive whole.
            world.cache->DoomEntry("kept" + std::to_string(random() % 3), [](int) {});
        }
        // The kill comes after 0 to 1,999 microseconds, at a moment that the seed picks.
        world.run(std::chrono::microseconds(random() % 2'000));
        world.KillAndRestart();

        for (uint32_t i = 3; i < 10; i++) {
            const auto entry = world.Open("kept" + std::to_string(i));
            ASSERT_TRUE(entry) << i;
            EXPECT_TRUE(world.Read(*entry, 1) == Pattern(i * 3'000, i)) << i;
        }
        // new1 may have survived or not, so this result doesn't count. What matters is that a
        // half-written entry doesn't block its key.
        world.Doom("new1");
        const auto entry = world.Create("new1");
        ASSERT_TRUE(entry);
        EXPECT_EQ(world.Write(*entry, 1, 0, "fresh"), 5);
        EXPECT_EQ(world.Read(*entry, 1), "fresh");
    }
}

}  // namespace net
