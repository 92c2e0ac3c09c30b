/*
 * Checks the stored form of the cache and the parts it is built on: cell addresses, block
 * allocation, bit search and statistics. Some tests compare fixed offsets and numbers with bytes
 * read back from the files, so a changed layout fails here even if the program can still read what
 * it wrote itself. The block tests share a fixture that owns a folder and a BlockFiles on it. They
 * create and delete cells, release and reopen the files or alter a header in between, and then
 * look at the mapped header or the folder.
 */
#include "net/disk_cache/blockfile/block_files.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "net/disk_cache/blockfile/bit_array.h"
#include "net/disk_cache/blockfile/block_file_backend.h"
#include "net/disk_cache/testing/cache_world.h"
#include "net/runtime/files/file_util.h"

namespace net {
namespace {

TEST(CellAddresses, MeanWhatStoredFilesMean) {
    // 0xa3000005 from the top: bit 31 says that the address is set, the next three bits hold type
    // 2, two reserved bits are 0, two bits hold the block count less one (3), eight bits the file
    // number (0) and sixteen the first block (5). The data begins behind a header of 8,192 bytes.
    constexpr auto cell = CellAddress::OfBlocks(kBlocksOf256, 4, 0, 5);
    EXPECT_EQ(cell.value(), 0xa3000005);
    EXPECT_EQ(cell.DataOffset(), 8192 + 5 * 256);
    EXPECT_EQ(cell.CellSize(), 1024);
    EXPECT_EQ(CellAddress::OfExternalFile(0x1000000).value(), 0x81000000);
    struct {
        uint32_t address;
        bool is_valid, is_for_entry, is_for_rankings;
    } const cases[] = {
        {0, true, false, false},           {5, false, false, false},  // nowhere, and yet somewhere
        {0x80000000, true, false, false},                             // an external file
        {0x90000007, true, false, true},                              //
        {0x91000007, true, false, false},                             // rankings take one block
        {0x9c000000, false, false, false},                            // reserved bits
        {0xa3000005, true, true, false},                              //
        {0xd0000000, false, false, false},                            // no such type
    };
    for (const auto& [value, is_valid, is_for_entry, is_for_rankings] : cases) {
        const CellAddress address(value);
        EXPECT_EQ(address.IsValid(), is_valid) << value;
        EXPECT_EQ(address.IsValidForEntry(), is_for_entry) << value;
        EXPECT_EQ(address.IsValidForRankings(), is_for_rankings) << value;
    }
    // The key lies behind 96 bytes of the entry record and needs a closing zero. So 159 characters
    // just fill one block (96 + 159 + 1 = 256) and 927 fill four. From 928 on the key no longer
    // fits into a cell, and the record goes back to one block.
    const std::pair<int, int> blocks[] = {{1, 1}, {159, 1}, {160, 2}, {415, 2}, {416, 3}, {927, 4}, {928, 1}};
    for (const auto& [key_length, count] : blocks) EXPECT_EQ(BlocksForKey(key_length), count) << key_length;
}

/// Where everything lies in the files that other versions of the program read.
TEST(CacheFiles, HoldAnEntryWhereItIsLookedFor) {
    CacheWorld world({CacheType::kHttp, {}, 20 << 20}, BlockFileCacheMaker());
    world.Write(*world.Create("key"), 1, 0, "body");
    // The cache has to be gone before the files are read, because the marks checked below are
    // those of a cache that was closed.
    world.cache.reset();

    const std::string index = world.files.Read("cache/index"), data_1 = world.files.Read("cache/data_1");
    const auto word = [](const std::string& bytes, size_t offset) {
        uint32_t value = 0;
        bytes.copy(reinterpret_cast<char*>(&value), 4, offset);
        return value;
    };
    // 368 bytes come before the table, which has 65,536 slots of 4 bytes: 368 + 262,144 = 262,512.
    ASSERT_EQ(index.size(), 262'512u);
    EXPECT_EQ(word(index, 0), 0xc103cac3);
    EXPECT_EQ(word(index, 4), 0x20001u);
    EXPECT_EQ(word(index, 8), 1u);       // entries
    EXPECT_EQ(word(index, 12), 3u + 4);  // bytes
    EXPECT_EQ(word(index, 20), 1u);      // runs
    EXPECT_EQ(word(index, 28), 65'536u);
    EXPECT_EQ(word(index, 32), 0u);  // closed
    EXPECT_EQ(word(index, 268), 1u);
    // The low 16 bits of the key's hash choose the slot in the table. The slot holds the address
    // of the entry. With a single entry, the same node address is stored at 288 and at 308.
    const CellAddress node(word(index, 288)), entry(word(index, 368 + 4 * (SuperFastHash("key") & 0xffff)));
    EXPECT_EQ(word(index, 308), node.value());

    ASSERT_TRUE(entry.IsValidForEntry());
    EXPECT_EQ(word(data_1, 0), 0xc104cac3);
    // Cells are counted here, not blocks.
    EXPECT_EQ(word(data_1, 16), 3u);  // the entry, its body and the statistics
    const std::string record = data_1.substr(size_t(entry.DataOffset()), 256);
    EXPECT_EQ(word(record, 0), SuperFastHash("key"));
    EXPECT_EQ(word(record, 8), node.value());
    EXPECT_EQ(word(record, 32), 3u);
    EXPECT_EQ(word(record, 44), 4u);
    // The record's own hash covers the 92 bytes before it, so a field added or moved there changes
    // it as well.
    EXPECT_EQ(word(record, 92), SuperFastHash(std::string_view(record).substr(0, 92)));
    EXPECT_STREQ(record.c_str() + 96, "key");
    // The entry has the body's length at 44 and its address at 60. The address leads back into the
    // same file, since four bytes fit into a block of 256.
    EXPECT_EQ(data_1.substr(size_t(CellAddress(word(record, 60)).DataOffset()), 4), "body");
    const std::string rankings = world.files.Read("cache/data_0").substr(size_t(node.DataOffset()), 36);
    EXPECT_EQ(word(rankings, 16), node.value());
    // Entry and node refer to each other: the entry has the node's address at 8, the node has the
    // entry's at 24.
    EXPECT_EQ(word(rankings, 24), entry.value());
    EXPECT_EQ(word(rankings, 28), 0u);  // closed, too
}

// A folder with block files that a test can close, damage and open again. The members depend on
// their order: `blocks` takes its path from `files`, and goes before it at the end.
struct BlockFolder : testing::Test {
    BlockFolder() {
        SetLogListener([](const std::string&) {});
    }
    // The listener serves the whole program, so it must not outlive the test that silenced it.
    ~BlockFolder() override { SetLogListener(nullptr); }
    // The result points into the mapped memory of a file. It is good only while that file stays
    // mapped, so take it anew after Reopen or Change.
    const BlockFileHeader& Header(CellAddress cell) { return *blocks.FileForAddress(cell)->As<BlockFileHeader>(); }
    bool Reopen() {
        blocks.ReleaseBlockFiles();
        return blocks.BlockFilesInit(false);
    }
    /// Changes one number of a header while nobody looks.
    void Change(const char* file, size_t offset, int32_t value) {
        // With the files released first, the next BlockFilesInit has to read the header from the
        // file and meets the changed number.
        blocks.ReleaseBlockFiles();
        File(files.Path(file), FileFlagOpen | FileFlagWrite).Write(int64_t(offset), reinterpret_cast<const char*>(&value), 4);
    }

    dulm::SimulatedWorld world;
    const SampleFiles files;
    BlockFiles blocks{files.Path("")};
};

TEST_F(BlockFolder, HandsOutEveryBlockOnce) {
    ASSERT_TRUE(blocks.BlockFilesInit(true));
    std::vector<CellAddress> cells;
    std::set<std::pair<int, int>> used;
    std::minstd_rand random;
    for (int step = 0; step < 5000; step++) {
        // Two steps out of three create a cell and the third deletes one, so the cells grow in
        // number while gaps of one to four blocks open between them.
        if (random() / 7 % 3) {
            const auto cell = blocks.CreateBlock(kBlocksOf256, int(random() / 7 % 4) + 1);
            ASSERT_TRUE(cell.IsSet());
            // The set holds each block in use as a pair of file and block number. If a block is
            // handed out a second time, emplace finds it there and the test stops.
            for (int i = 0; i < cell.BlockCount(); i++) ASSERT_TRUE(used.emplace(cell.FileNumber(), cell.FirstBlock() + i).second);
            cells.push_back(cell);
        } else if (!cells.empty()) {
            // Swapping the chosen cell to the end lets pop_back remove it without moving the
            // others.
            std::swap(cells[random() / 7 % cells.size()], cells.back());
            for (int i = 0; i < cells.back().BlockCount(); i++) used.erase({0 + cells.back().FileNumber(), cells.back().FirstBlock() + i});
            blocks.DeleteBlock(cells.back(), true);
            cells.pop_back();
        }
        // Reopens at steps 0, 1000, 2000 and so on; at the others the remainder is not 0 and
        // Reopen isn't called. Cells from before must still count as used afterwards.
        ASSERT_TRUE(step % 1000 || Reopen());
    }
    const BlockFileHeader& header = Header(cells[0]);
    // A cell counts once here whether it has one block or four.
    EXPECT_EQ(header.used_blocks, int(cells.size()));
    EXPECT_EQ(header.update_depth, 0);
    int free_runs[4];
    // RecountFreeRuns overwrites the counters in the header, so the ones kept up step by step are
    // copied first. Both ways of counting must agree.
    std::copy_n(header.free_runs, 4, free_runs);
    RecountFreeRuns(const_cast<BlockFileHeader&>(header));
    EXPECT_TRUE(std::equal(free_runs, free_runs + 4, header.free_runs));

    for (const CellAddress cell : cells) blocks.DeleteBlock(cell, false);
    EXPECT_EQ(header.used_blocks, 0);
    // The blocks are free by now, and freeing them again must not bring the count below 0.
    blocks.DeleteBlock(cells[0], false);  // again: nothing
    EXPECT_EQ(header.used_blocks, 0);
    // A cell has one to four blocks, as the two bits for the count in an address allow.
    for (const int count : {0, 5}) EXPECT_FALSE(blocks.CreateBlock(kBlocksOf256, count).IsSet());
}

TEST_F(BlockFolder, GoesOnInAnotherFile) {
    ASSERT_TRUE(blocks.BlockFilesInit(true));
    std::vector<CellAddress> cells;
    while (cells.empty() || cells.back().FileNumber() == 0) cells.push_back(blocks.CreateBlock(kRankingsBlocks, 1));
    // One file holds 64,896 blocks of this type. The loop ends with the first cell that lies
    // elsewhere, hence one more.
    EXPECT_EQ(cells.size(), 64'896u + 1);
    // The primary files have the numbers 0 to 3, so the first successor gets 4.
    EXPECT_EQ(cells.back().FileNumber(), 4);
    ASSERT_TRUE(Reopen());
    // This was the only cell in file 4. Deleting it must remove the file and also the link to it,
    // or the first file would lead to one that is gone.
    blocks.DeleteBlock(cells.back(), false);
    EXPECT_FALSE(PathExists(files.Path("data_4")));
    EXPECT_EQ(Header(cells[0]).next_file_number, 0);
}

TEST_F(BlockFolder, MendsAHeaderOrRefusesIt) {
    struct {
        const char* what;
        size_t offset;
        int32_t value;
        bool is_mended;
    } const cases[] = {
        {"magic", 0, 1, false},
        {"version", 4, 0x30000, false},
        {"a change was under way", 56, 1, true},
        {"more in use than there is", 16, 5000, true},
        {"less than nothing in use", 16, -1, false},
        {"a negative count of free runs", 24, -5, true},
        {"capacity beyond the file", 20, 2048, false},
        {"capacity beyond all files", 20, 100'000, false},
        {"size of other blocks", 12, 1024, false},
        {"a hint beyond the map", 40, 1 << 30, true},
    };
    // Each round starts with empty files, so the damage of one case can't reach the next. What can
    // be counted again from the map, such as the free runs, is mended; a wrong magic, version,
    // block size or capacity is refused.
    for (const auto& [what, offset, value, is_mended] : cases) {
        blocks.ReleaseBlockFiles();
        ASSERT_TRUE(blocks.BlockFilesInit(true));
        const auto cell = blocks.CreateBlock(kBlocksOf256, 1);
        Change("data_1", offset, value);
        ASSERT_EQ(blocks.BlockFilesInit(false), is_mended) << what;
        if (!is_mended) continue;
        const auto next = blocks.CreateBlock(kBlocksOf256, 1);
        EXPECT_TRUE(next.IsSet()) << what;
        // Mending must keep the map: the cell made before the damage is still in use and can't be
        // handed out again.
        EXPECT_NE(next, cell) << what;
    }
    // A file that leads to itself.
    blocks.ReleaseBlockFiles();
    ASSERT_TRUE(blocks.BlockFilesInit(true));
    Change("data_1", 10, 1);
    EXPECT_FALSE(blocks.BlockFilesInit(false));
}

TEST_F(BlockFolder, KnowsNoCellThatCantBe) {
    ASSERT_TRUE(blocks.BlockFilesInit(true));
    ASSERT_TRUE(blocks.CreateBlock(kBlocksOf256, 1).IsSet());
    // Blocks 4 to 7 fill one group of four, which a cell may not cross; starting at 5 it would
    // reach into the next. Only block 0 or so was handed out, so being in use is not asked for.
    EXPECT_TRUE(blocks.FileForAddress(CellAddress::OfBlocks(kBlocksOf256, 4, 1, 4)));
    EXPECT_FALSE(blocks.FileForAddress(CellAddress::OfBlocks(kBlocksOf256, 4, 1, 5)));       // across a group
    EXPECT_FALSE(blocks.FileForAddress(CellAddress::OfBlocks(kBlocksOf256, 1, 1, 65'535)));  // beyond the end
    EXPECT_FALSE(blocks.FileForAddress(CellAddress::OfBlocks(kBlocksOf1K, 1, 1, 0)));        // of another size
    EXPECT_FALSE(blocks.FileForAddress(CellAddress::OfBlocks(kBlocksOf256, 1, 77, 0)));      // no such file
}

// Ranges include their start and exclude their end. With 30 to 69 filled, the next clear bit from
// 30 is 70, and a search up to 99 does not find bit 99. A limit beyond the 100 bits finds nothing
// there.
TEST(BitArray, FindsBits) {
    BitArray bits(100);
    bits.FillRange(30, 70, true);
    bits.Set(99, true);
    struct {
        int from, limit;
        bool value;
        std::optional<int> found;
    } const cases[] = {
        {0, 128, true, 30},   {40, 128, true, 40}, {70, 128, true, 99}, {70, 99, true, {}},
        {30, 128, false, 70}, {0, 30, true, {}},   {5, 5, false, {}},   {100, 500, true, {}},
    };
    for (const auto& [from, limit, value, found] : cases) EXPECT_EQ(bits.NextBitWithValue(from, limit, value), found) << from;
    // Clears 31 to 64 and so crosses bits 32 and 64, where the search has to go on from one word
    // to another.
    bits.FillRange(31, 65, false);
    EXPECT_EQ(bits.NextBitWithValue(31, 128, true), 65);
}

TEST(CacheStats, KeepTheirBuckets) {
    // Sizes on both sides of the edges where the width of the buckets changes. 200,000,000 needs
    // 28 bits and is held at the last bucket, 27.
    const std::pair<int, int> buckets[] = {{1'023, 0},   {1'024, 1},   {20'479, 10}, {20'480, 11},
                                           {40'959, 15}, {40'960, 16}, {65'536, 17}, {200'000'000, 27}};
    for (const auto& [size, bucket] : buckets) {
        EXPECT_EQ(StatsSizeBucket(size), bucket) << size;
        EXPECT_LE(StatsBucketLowerBound(bucket), size);
    }

    CacheStats stats;
    stats.SetCounterValue(CacheStats::kTimer, 7);
    stats.MoveSizeBucket(0, 500);
    std::string record = stats.Serialize();
    ASSERT_EQ(record.size(), 296u);
    CacheStats loaded;
    EXPECT_TRUE(loaded.Init(record, {}));
    EXPECT_EQ(loaded.CounterValue(CacheStats::kTimer), 7);
    EXPECT_EQ(loaded.TakeSizeBucket(0), 1);
    // The length field now says 120 instead of 296. That covers 8 bytes of signature and length
    // and 28 buckets of 4 bytes, so the buckets stay and the counters read as 0. The string keeps
    // its full size, as Init demands.
    record[4] = 120, record[5] = 0;  // shorter: without counters
    EXPECT_TRUE(loaded.Init(record, {}));
    EXPECT_EQ(loaded.CounterValue(CacheStats::kTimer), 0);
    EXPECT_EQ(loaded.TakeSizeBucket(0), 1);
    // Any other signature is refused, except in a record that is all zeros, like the one below.
    record[0] = 1;
    EXPECT_FALSE(loaded.Init(record, {}));
    EXPECT_TRUE(loaded.Init(std::string(512, '\0'), {}));
}

TEST(CacheStats, KnowFontsByTheirPlace) {
    // A family is known by how its name begins, so a longer name that starts with it gets the same
    // label. A known place with another family gives "others"; another path or scheme gives no
    // label.
    const std::pair<const char*, const char*> cases[] = {
        {"https://fonts.quemba.test/s/opensans/a", "opensans"},
        {"http://themes.content.quemba.test/static/webfont/fenlixslab/a", "fenlix"},
        {"http://fonts.quemba.test/s/other", "others"},
        {"http://fonts.quemba.test/x/opensans", ""},
        {"ftp://fonts.quemba.test/s/opensans", ""},
    };
    for (const auto& [key, label] : cases) EXPECT_EQ(WebFontLabel(key), label) << key;
}

}  // namespace
}  // namespace net
