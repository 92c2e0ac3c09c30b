/*
 * Runs the suites that all caches share and adds what is peculiar to this one: the bytes of its
 * files, answers given before the disk has its say, and entries that share file names. Many tests
 * close an entry or the cache, let the tasks run, change or delete files by hand and look at what
 * is accepted afterwards. The literal file name belongs to the key "abc". Three tests repeat
 * random or timed steps for many seeds and compare the outcome with a simple rule.
 */
#include "net/disk_cache/simple/simple_backend.h"

#include "net/disk_cache/testing/file_cache_suite.h"
#include "net/runtime/testing/recorded_samples.h"
#include "platform/base/encoding.h"
#include "platform/storage/testing/limits.h"

namespace net {
namespace {

// Only the first one tells of success before it has written.
INSTANTIATE_TEST_SUITE_P(Simple, AnyCache,
                         testing::Values(CacheUnderTest{CacheType::kHttp, SimpleCacheMaker()},
                                         CacheUnderTest{CacheType::kMedia, SimpleCacheMaker()}));
INSTANTIATE_TEST_SUITE_P(Simple, AnyFileCache, testing::Values(SimpleCacheMaker()));

struct SimpleCacheWorld : CacheWorld {
    explicit SimpleCacheWorld(uint64_t seed = 1, CacheType type = CacheType::kHttp)
        : CacheWorld({type, {}, 20 << 20}, SimpleCacheMaker(), seed) {
        run(1s);  // until its table is loaded
    }
    // Only complete after the entry is closed and the tasks have run.
    std::string Hex(const std::string& file) const { return dulm::lowercaseHex(files.Read("cache/" + file)); }
};

/// Byte for byte what caches already hold.
TEST(SimpleCache, KeepsEntriesInFilesOfTheirOwn) {
    SimpleCacheWorld world;
    auto entry = world.Create("abc");
    // The streams are written in mixed order, yet stream 1 comes first in the file and stream 0
    // behind it. Stream 2 has a file of its own, and so have the sparse data.
    world.Write(*entry, 1, 0, "bo");
    world.Write(*entry, 0, 0, "headers", true);
    world.Write(*entry, 2, 0, "x");
    world.Write(*entry, 1, 2, "dy");
    // This offset needs more than 32 bits. The file stays small all the same, because a sparse
    // range is stored right behind its record and not at its offset.
    world.WriteSparse(*entry, int64_t(1) << 33, "far");
    entry.reset();
    world.run(1s);
    // 24 bytes, the last of which are padding, and then the key. Both ordinary files begin with
    // it.
    const std::string header = "305c72a71b6dfbfc05000000030000008a19bed200000000616263";
    EXPECT_EQ(world.Hex("6a810647363e99a9_0"), header + "626f6479d8410d97456ffaf401000000b20ba8db0400000000000000" +
                                                   "68656164657273d8410d97456ffaf401000000854f03f70700000000000000");
    EXPECT_EQ(world.Hex("6a810647363e99a9_1"), header + "78d8410d97456ffaf4010000008316dc8c0100000000000000");
    EXPECT_EQ(world.Hex("6a810647363e99a9_s"),
              "305c72a71b6dfbfc06000000030000008a19bed2000000006162636b67536501bf97eb"
              "000000000200000003000000000000007624f67100000000666172");

    // An empty stream 2 loses its file when the entry is opened the next time.
    world.Write(*world.Open("abc"), 2, 0, "", true);
    world.run(1s);
    EXPECT_TRUE(PathExists(world.files.Path("cache/6a810647363e99a9_1")));
    entry = world.Open("abc");
    EXPECT_FALSE(PathExists(world.files.Path("cache/6a810647363e99a9_1")));
    EXPECT_EQ(world.Read(*entry, 1), "body");
    EXPECT_EQ(world.ReadSparse(*entry, int64_t(1) << 33, 10), "far");
    // The file of stream 2 is gone by now and has to be made again. The three bytes before the new
    // one read as zeros.
    EXPECT_EQ(world.Write(*entry, 2, 3, "y"), 1);
    EXPECT_EQ(world.Read(*entry, 2), std::string("\0\0\0y", 4));
}

TEST(SimpleCache, NoticesWhatWasChanged) {
    SimpleCacheWorld world;
    // Writes "12345678" in two halves, in the order of the offsets given.
    const auto write = [&](int first, int second) {
        const auto entry = world.Create("abc");
        ASSERT_TRUE(entry);
        for (const int offset : {first, second})
            EXPECT_EQ(world.Write(*entry, 1, offset, std::string("12345678").substr(size_t(offset), 4)), 4);
    };
    const auto damage = [&] {
        world.run(1s);
        // 24 bytes of header, 3 of key and 5 of the body lie before this one, so the "6" becomes
        // "!".
        File(world.files.Path("cache/6a810647363e99a9_0"), FileFlagOpen | FileFlagWrite).Write(24 + 3 + 5, "!", 1);
    };
    write(0, 4);
    damage();
    {
        const auto entry = world.Open("abc");
        // The first half is handed out, since the checksum can only be compared once the end of
        // the stream is reached.
        EXPECT_EQ(world.Read(*entry, 1, 0, 4), "1234");
        EXPECT_EQ(world.Read(*entry, 1, 4), "ERR_CACHE_CHECKSUM_MISMATCH");
        EXPECT_EQ(world.Read(*entry, 1), "ERR_FAILED");  // from then on
        // The mismatch has doomed the entry, so its key is free although somebody still has it
        // open.
        EXPECT_FALSE(world.Open("abc"));
        write(0, 4);  // another entry, while that one is still open
    }
    world.run(1s);
    EXPECT_EQ(world.Read(*world.Open("abc"), 1), "12345678");

    world.Doom("abc");
    // The second half goes first, and a running checksum can't be continued that way. The same
    // damage now stays unnoticed.
    write(4, 0);  // there is no checksum of what isn't written in order
    damage();
    EXPECT_EQ(world.Read(*world.Open("abc"), 1), "12345!78");
}

/// The caller has his answer before the disk has.
TEST(SimpleCache, IsOptimisticAboutTheDisk) {
    SimpleCacheWorld world;
    const auto ignore = [](auto&&...) {};
    const auto buffer = std::make_shared<StringIOBuffer>("body");
    const FilePath file = world.files.Path("cache/6a810647363e99a9_0");
    auto created = world.cache->CreateEntry("abc", ignore);
    EXPECT_EQ(created.result, OK);
    // Success was reported from the table alone, which knew of no such entry; the file isn't made
    // until the tasks run.
    EXPECT_FALSE(PathExists(file));
    EXPECT_EQ(created.entry->WriteData(1, 0, buffer, 4, ignore, false), ERR_IO_PENDING);  // something waits already
    world.run(1s);
    EXPECT_EQ(created.entry->WriteData(1, 4, buffer, 4, ignore, false), 4);
    // The write above has already returned 4, so the caller may reuse his buffer. Reading
    // "bodybody" shows that the cache had taken its own copy.
    std::memcpy(buffer->data(), "????", 4);
    EXPECT_EQ(world.Read(*created.entry, 1), "bodybody");
    EXPECT_EQ(world.cache->CreateEntry("abc", ignore).result, ERR_IO_PENDING);  // it is known that there is one

    // When the disk fails, later operations do, and the key is free again.
    world.Doom("abc");
    // The table has no such entry, but a file is in the way. Creation is reported as OK and then
    // fails on the disk.
    world.files.Write("cache/6a810647363e99a9_0", "something else");
    created = world.cache->CreateEntry("abc", ignore);
    EXPECT_EQ(created.result, OK);
    // The first operation that has to wait for the disk learns of the failure, and so do those
    // after it.
    EXPECT_EQ(world.Write(*created.entry, 1, 0, "body"), ERR_FAILED);
    EXPECT_EQ(world.ReadSparse(*created.entry, 0, 1), "ERR_FAILED");
    created.entry.reset();
    EXPECT_FALSE(world.Open("abc"));
    // What stood in the way has been cleared by now, so the key works as usual.
    EXPECT_EQ(world.Write(*world.Create("abc"), 1, 0, "body"), 4);
}

/// As a process leaves it that is killed before it closes the entry.
TEST(SimpleCache, TakesNoEntryThatIsHalfNew) {
    SimpleCacheWorld world;
    const char* file = "cache/6a810647363e99a9_0";
    world.Write(*world.Create("abc"), 1, 0, "an old body");
    world.run(1s);
    auto entry = world.Open("abc");
    // Shorter than the old body, so the file now begins with new bytes while the rest is still
    // old.
    world.Write(*entry, 1, 0, "a new");
    world.run(1s);
    // Copied before the entry is closed, because closing writes the records that make the file
    // valid again. Putting the copy back afterwards gives the state after a kill.
    const std::string left = world.files.Read(file);
    entry.reset();
    world.run(1s);
    world.files.Write(file, left);
    EXPECT_FALSE(world.Open("abc"));
}

/// What couldn't be created has nothing to do with the files that others find under its key.
TEST(SimpleCache, KeepsAFailedCreationAwayFromWhatExists) {
    SimpleCacheWorld world;
    world.Write(*world.Create("abc"), 1, 0, "old");
    world.run(1s);
    // A fresh cache doesn't know its entries yet and so can't tell that "abc" exists. That makes
    // the optimistic creation possible.
    world.ReopenCache();
    const auto created = world.cache->CreateEntry("abc", [](auto&&...) {});
    EXPECT_EQ(created.result, OK);  // its table isn't loaded yet
    const auto existing = world.Open("abc");
    ASSERT_TRUE(existing);
    EXPECT_EQ(world.Write(*created.entry, 1, 0, "new"), ERR_FAILED);
    // Both entries have the same hash and file names. Dooming the failed one must not delete the
    // files of the other.
    created.entry->Doom();
    EXPECT_EQ(world.Read(*existing, 1), "old");
    EXPECT_TRUE(world.Open("abc"));
}

TEST(SimpleCache, LetsTheNextOneBeginAfterAFailedCreation) {
    SimpleCacheWorld world;
    CacheEntryResult created;
    {
        // Ten bytes are fewer than the header needs, so creation fails in the middle of writing
        // it. The limit ends with the block, before the next attempt.
        const dulm::LimitedFileSize limit(10);
        created = world.cache->CreateEntry("abc", [](auto&&...) {});
        EXPECT_EQ(world.Write(*created.entry, 1, 0, "body"), ERR_FAILED);
    }
    // The failed entry is still held by the test. If it kept its hold on the folder, the new cache
    // would never begin and the creation below would not be answered.
    world.ReopenCache();  // while somebody still has it
    EXPECT_TRUE(world.Create("abc"));
}

TEST(SimpleCache, CreatesWhatCouldNotBeOpened) {
    SimpleCacheWorld world;
    world.Write(*world.Create("abc"), 1, 0, "old");
    world.run(1s);
    world.files.Write("cache/6a810647363e99a9_0", "damaged");
    std::vector<int> opened;
    const auto note = [&](const CacheEntryResult& result) { opened.push_back(result.result); };
    // All three operations are called before any task runs, so they queue up on one entry. The
    // first fails on the damaged file, the second creates a new one, and the third opens that.
    world.cache->OpenEntry("abc", note);
    std::unique_ptr<CacheEntry> created;
    world.cache->CreateEntry("abc", [&](CacheEntryResult result) { created = std::move(result.entry); });
    world.cache->OpenEntry("abc", note);
    world.run(1s);
    // The order matters as well: the failed opening has to be answered first.
    EXPECT_EQ(opened, (std::vector<int>{ERR_FAILED, OK}));
    ASSERT_TRUE(created);
    EXPECT_EQ(world.Write(*created, 1, 0, "new"), 3);
    EXPECT_EQ(world.Read(*world.Open("abc"), 1), "new");
}

/// As when the program is killed while it deletes one.
TEST(SimpleCache, TakesNothingFromAHalfDeletedEntry) {
    SimpleCacheWorld world;
    if (const auto old = world.Create("abc"); true) {
        world.Write(*old, 2, 0, "old");
        world.WriteSparse(*old, 0, "old");
    }
    world.run(1s);
    // Only the main file is missing; those of stream 2 and of the sparse data remain. The next
    // entry of this key must not take them for its own.
    DeleteCacheFile(world.files.Path("cache/6a810647363e99a9_0"));
    world.Write(*world.Create("abc"), 1, 0, "new");
    world.run(1s);
    const auto entry = world.Open("abc");
    ASSERT_TRUE(entry);
    EXPECT_EQ(world.Read(*entry, 2), "");
    EXPECT_EQ(world.ReadSparse(*entry, 0, 10), "");
}

/// A file with holes is as large as it likes.
TEST(SimpleCache, ReadsNoEndlessKey) {
    SimpleCacheWorld world;
    StatisticsRecorder::Initialize();
    world.Create("abc");
    world.run(1s);
    {
        File file(world.files.Path("cache/6a810647363e99a9_0"), FileFlagOpen | FileFlagWrite);
        // The length of the key follows the magic and the version. It now claims almost 4 GB.
        file.Write(12, "\xff\xff\xff\xff", 4);
        // The file has to be larger than the key claims to be, or its size alone would give the
        // lie away. The hole takes no space on the disk.
        ASSERT_TRUE(file.SetLength(int64_t(5) << 30));
    }
    EXPECT_FALSE(world.Open("abc"));
    // The failure is also counted, once and with a result of its own.
    EXPECT_EQ(RecordedSamples("SimpleCache.Http.SyncOpenResult"), (CountsByBucket{{5, 1}}));
}

TEST(SimpleCache, WaitsForTheOneBeforeItInTheFolder) {
    for (int seed = 0; seed < dulm::seeds(30); seed++) {
        SimpleCacheWorld world{uint64_t(seed)};
        const auto body = std::make_shared<StringIOBuffer>(std::string(30'000, 'x'));
        const auto held = world.Create("held");
        // Three writes of 30,000 bytes are under way when the cache is destroyed, and nobody waits
        // for them.
        for (int i = 0; i < 3; i++)
            held->WriteData(
                1, i * body->size(), body, body->size(), [](int) {}, false);
        world.cache.reset();
        // This cache queues for the folder and is destroyed at the end of the statement. Its place
        // must not block the one behind it.
        SimpleCacheMaker()(world.settings)->Init([](int) {});  // and is gone again
        world.OpenCache();
        const auto again = world.Open("held");
        ASSERT_TRUE(again) << seed;
        // Compared as a truth value, so a failure doesn't print 90,000 characters.
        EXPECT_TRUE(world.Read(*again, 1) == std::string(90'000, 'x'));
    }
}

/// Whoever creates an entry writes the same number everywhere. Nobody waits for anybody, and nobody finds two numbers.
TEST(SimpleCache, KeepsEntriesOfOneKeyApart) {
    for (int seed = 0; seed < dulm::seeds(150); seed++) {
        SCOPED_TRACE(seed);
        // Odd seeds take the type that tells of success early, even ones the type that waits for
        // the disk.
        SimpleCacheWorld world(uint64_t(seed), seed % 2 ? CacheType::kHttp : CacheType::kMedia);
        std::minstd_rand random(uint32_t(seed + 1));
        const auto chance = [&](size_t one_of) { return random() / 7 % one_of; };
        int number = 10'000;
        std::vector<std::shared_ptr<CacheEntry>> held;
        const auto keep_or_close = [&](const std::shared_ptr<CacheEntry>& entry) {
            if (chance(2)) held.push_back(entry);
        };
        // Serves both for the result returned and as the callback. A pending result isn't OK and
        // is ignored, and the same function is then called again with the final one.
        const auto fill = [&](CacheEntryResult created) {
            if (created.result != OK) return;
            const std::shared_ptr<CacheEntry> entry = std::move(created.entry);
            // Numbers begin at 10,000 and rise by one for each entry made, at most one per step,
            // so they always have five digits, as the reads below expect.
            const auto text = std::make_shared<StringIOBuffer>(std::to_string(number++));
            for (int stream = 0; stream < 3; stream++)
                entry->WriteData(
                    stream, 0, text, 5, [](int) {}, false);
            entry->WriteSparseData(0, text, 5, [](int) {});
            keep_or_close(entry);
        };
        const auto compare = [&](CacheEntryResult opened) {
            if (opened.result != OK) return;
            const std::shared_ptr<CacheEntry> entry = std::move(opened.entry);
            // Shared by the four reads, which may finish after this function has returned. A
            // second member would mean that the entry has mixed the data of two creations.
            const auto found = std::make_shared<std::set<std::string>>();
            // The fourth round reads the sparse data.
            for (int stream = 0; stream < 4; stream++) {
                const auto buffer = std::make_shared<IOBuffer>(5);
                const auto add = [=](int result) {
                    if (result > 0) found->insert(CacheWorld::Text(*buffer, result));  // a doomed entry can do less
                    EXPECT_LE(found->size(), 1u);
                };
                const int result = stream < 3 ? entry->ReadData(stream, 0, buffer, 5, add) : entry->ReadSparseData(0, buffer, 5, add);
                if (result != ERR_IO_PENDING) add(result);
            }
            keep_or_close(entry);
        };
        const auto iterator = world.cache->CreateIterator();
        for (int step = 0; step < 100; step++) {
            const std::string key(1, char('a' + chance(2)));
            switch (chance(7)) {
                case 0:
                case 1:
                    fill(world.cache->CreateEntry(key, fill));
                    break;
                case 2:
                case 3:
                    compare(world.cache->OpenEntry(key, compare));
                    break;
                case 4:
                    world.cache->DoomEntry(key, [](int) {});
                    break;
                case 5:
                    iterator->OpenNextEntry(compare);
                    break;
                case 6:
                    if (!held.empty()) held.erase(held.begin() + long(chance(held.size())));
                    break;
            }
            // Tasks get a turn after about a third of the steps, so operations meet entries in all
            // stages of their work.
            if (chance(3) == 0) world.run(0s);
        }
        held.clear();
        world.run(1s);
        // Once everything is closed and settled, an entry that is left must be whole: the same
        // five bytes in all streams and in the sparse data. After that the key must be usable
        // again.
        for (const std::string key : {"a", "b"}) {
            if (const auto entry = world.Open(key)) {
                ASSERT_EQ(world.Read(*entry, 0).size(), 5u);
                for (const int stream : {1, 2}) ASSERT_EQ(world.Read(*entry, stream), world.Read(*entry, 0));
                ASSERT_EQ(world.ReadSparse(*entry, 0, 9), world.Read(*entry, 0));
                ASSERT_EQ(world.Doom(key), OK);
            }
            const auto entry = world.Create(key);
            ASSERT_TRUE(entry);
            ASSERT_EQ(world.Write(*entry, 1, 0, "fresh"), 5);
            ASSERT_EQ(world.Read(*entry, 1), "fresh");
        }
    }
}

/// What is written over and between earlier ranges, as a plain array would keep it.
TEST(SimpleCache, KnowsWhichSparseBytesItHas) {
    constexpr int kEnd = 200;
    for (int seed = 0; seed < dulm::seeds(100); seed++) {
        SCOPED_TRACE(seed);
        SimpleCacheWorld world{uint64_t(seed)};
        std::minstd_rand random(uint32_t(seed + 1));
        const auto chance = [&](size_t one_of) { return int(random() / 7 % one_of); };
        // A zero stands for a byte that was never written. The data are letters, so the two can't
        // be confused.
        std::string expected(kEnd, '\0');
        auto entry = world.Create("a");
        for (int step = 0; step < 40; step++) {
            // The offset is at most 159 and the length at most 39, so a range ends before 200. A
            // length of 0 occurs, too.
            const int offset = chance(kEnd - 40), length = chance(40);
            const std::string bytes(size_t(length), char('a' + step % 26));
            ASSERT_EQ(world.WriteSparse(*entry, offset, bytes), length);
            expected.replace(size_t(offset), size_t(length), bytes);
            // After reopening, the ranges are known only from the file, so this checks what was
            // stored and not just what was in memory.
            if (chance(5) == 0) {
                entry.reset();
                entry = world.Open("a");
                ASSERT_TRUE(entry);
            }
            const int from = chance(kEnd), count = chance(size_t(kEnd - from) + 1);
            const std::string part = expected.substr(size_t(from), size_t(count));
            // A read stops at the first gap. If the range begins with one, nothing is read.
            ASSERT_EQ(world.ReadSparse(*entry, from, count), part.substr(0, part.find('\0')));
            // Finds the first run of written bytes as the cache should report it. For a part of
            // two gaps, "ab" and another gap, first is 2 and available is 2. Without any data,
            // first is the whole length and available 0, and the start is then expected to be that
            // of the question.
            const size_t first = std::min(part.find_first_not_of('\0'), part.size());
            const size_t available = std::min(part.find('\0', first), part.size()) - first;
            ASSERT_EQ(world.AvailableRange(*entry, from, count), std::pair(from + int64_t(available ? first : 0), int(available)));
        }
    }
}

TEST(SimpleCache, BeginsAnewWhenSparseDataBecomesTooLarge) {
    SimpleCacheWorld world;
    auto entry = world.Create("a");
    const std::string bytes(1 << 20, 'x');
    for (int i = 0; i < 3; i++) ASSERT_EQ(world.WriteSparse(*entry, int64_t(i) << 20, bytes), 1 << 20);  // a tenth of the cache is 2 MB
    entry.reset();
    entry = world.Open("a");
    // The third megabyte would have gone beyond the limit, so the first two were dropped. What
    // remains begins at 2 MB and is 1 MB long.
    EXPECT_EQ(world.AvailableRange(*entry, 0, 5 << 20), std::pair(int64_t(2 << 20), 1 << 20));
}

/// Both have the same names for their files.
TEST(SimpleCache, KeepsADoomedEntryAwayFromTheNextOne) {
    SimpleCacheWorld world;
    auto old = world.Create("abc");
    world.Write(*old, 1, 0, "old");
    world.Doom("abc");
    world.Write(*world.Create("abc"), 1, 0, "new");
    world.run(1s);
    // The old entry gets an error after the new one has been written. Its failure must stay its
    // own.
    if (const dulm::LimitedFileSize limit(100); true) {
        world.Write(*old, 1, 0, std::string(1'000, 'x'));
        EXPECT_EQ(world.Read(*old, 1), "ERR_FAILED");
    }
    old.reset();
    world.run(1s);
    // Neither the error nor the closing of the doomed entry may take the new one, which has the
    // same hash, out of the table.
    EXPECT_EQ(world.cache->GetEntryCount(), 1);

    old = world.Open("abc");
    ASSERT_TRUE(old);
    EXPECT_EQ(world.Read(*old, 1), "new");
    world.Doom("abc");
    const auto next = world.Create("abc");
    // The doomed entry had no sparse file yet. Making one now would use a name that belongs to the
    // next entry, so the write is refused.
    EXPECT_EQ(world.WriteSparse(*old, 0, "old"), ERR_CACHE_WRITE_FAILURE);
    EXPECT_EQ(world.WriteSparse(*next, 0, "new"), 3);
    EXPECT_EQ(world.ReadSparse(*next, 0, 10), "new");
}

TEST(SimpleCache, MeasuresHowHeadersGrow) {
    SimpleCacheWorld world;
    StatisticsRecorder::Initialize();
    const auto entry = world.Create("abc");
    // The first write, growth, the same size and shrinking fall into four different buckets. From
    // 300 to 450 is an increase of 50 percent, from 450 to 45 a decrease of 90.
    for (const size_t size : {300, 450, 450, 45}) world.Write(*entry, 0, 0, std::string(size, 'x'), true);
    // Doesn't replace the headers as a whole, so it has the fifth bucket to itself and adds no
    // percentage.
    world.Write(*entry, 0, 5, "x");
    EXPECT_EQ(RecordedSamples("SimpleCache.Http.HeaderSizeChange"), (CountsByBucket{{0, 1}, {1, 1}, {2, 1}, {3, 1}, {4, 1}}));
    EXPECT_EQ(RecordedSamples("SimpleCache.Http.HeaderSizeIncreasePercentage"), (CountsByBucket{{50, 1}}));
    EXPECT_EQ(RecordedSamples("SimpleCache.Http.HeaderSizeDecreasePercentage"), (CountsByBucket{{90, 1}}));
}

}  // namespace
}  // namespace net
