#pragma once
#include <atomic>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string_view>
#include <type_traits>

#include "net/runtime/strings.h"

// What the files of a block-file cache hold, byte for byte. "index" is a hash table of chains of entries; data_0 and the like are block
// files, full of small cells; whatever is too large for a cell has a file "f_000001" of its own. Numbers are little-endian.

namespace net {

/// A field of a file that is mapped into memory. A crash may come between any two stores, so each is made by itself and in its turn.
template <class T>
class Ordered {
public:
    constexpr Ordered(T value = {}) : value_(value) {}
    Ordered(const Ordered&) = default;
    operator T() const { return value_; }
    Ordered& operator=(T value) {
        std::atomic_ref<T>(value_).store(value, std::memory_order_release);
        return *this;
    }
    Ordered& operator=(const Ordered& other) { return *this = T(other); }
    Ordered& operator+=(T value) { return *this = value_ + value; }
    Ordered& operator-=(T value) { return *this = value_ - value; }

private:
    T value_;
};

enum BlockFileType : uint32_t { kExternalFile, kRankingsBlocks, kBlocksOf256, kBlocksOf1K, kBlocksOf4K };
constexpr int kPrimaryBlockFiles = 4;  // data_0 to data_3, one for each type of blocks
constexpr int kBlockSizes[] = {0, 36, 256, 1024, 4096, 8, 104, 48};
constexpr int kMostBlocksInCell = 4;
constexpr int kLargestBlockCell = kMostBlocksInCell * 4096;
constexpr int kBlockFileHeaderSize = 8192;

/// Which blocks hold so many bytes best; an external file for what they can't hold.
constexpr BlockFileType BlockFileTypeForSize(int64_t size) {
    if (size < 1024) return kBlocksOf256;
    if (size < 4096) return kBlocksOf1K;
    return size <= kLargestBlockCell ? kBlocksOf4K : kExternalFile;
}

/// Where something is stored: in up to four neighbouring blocks of a block file, in an external file, or nowhere.
class CellAddress {
public:
    constexpr CellAddress() = default;
    constexpr explicit CellAddress(uint32_t value) : value_(value) {}
    static constexpr CellAddress OfBlocks(BlockFileType type, int block_count, int file_number, int first_block) {
        return CellAddress(kSet | uint32_t(type) << 28 | uint32_t(block_count - 1) << 24 | uint32_t(file_number & 0xff) << 16 |
                           uint32_t(first_block & 0xffff));
    }
    static constexpr int kLastExternalFile = 0x0fffffff;
    static constexpr CellAddress OfExternalFile(int number) { return CellAddress(kSet | uint32_t(number)); }

    constexpr uint32_t value() const { return value_; }
    constexpr bool IsSet() const { return value_ & kSet; }
    constexpr BlockFileType Type() const { return BlockFileType(value_ >> 28 & 7); }
    constexpr bool IsExternal() const { return IsSet() && Type() == kExternalFile; }
    constexpr bool IsBlockCell() const { return IsSet() && Type() != kExternalFile; }

    constexpr int ExternalFileNumber() const { return int(value_ & kLastExternalFile); }
    constexpr int FileNumber() const { return int(value_ >> 16 & 0xff); }
    constexpr int FirstBlock() const { return int(value_ & 0xffff); }
    constexpr int BlockCount() const { return int(value_ >> 24 & 3) + 1; }
    constexpr int BlockSize() const { return kBlockSizes[Type()]; }
    constexpr int CellSize() const { return BlockCount() * BlockSize(); }
    /// Of the first byte, in its file.
    constexpr int DataOffset() const { return IsBlockCell() ? kBlockFileHeaderSize + FirstBlock() * BlockSize() : 0; }

    // What the address itself can tell; whether there is such a cell, BlockFiles knows.
    constexpr bool IsValid() const {
        if (!IsSet()) return value_ == 0;
        return Type() <= kBlocksOf4K && (IsExternal() || !HasReservedBits());
    }
    constexpr bool IsValidForEntry() const { return IsSet() && Type() == kBlocksOf256 && !HasReservedBits(); }
    constexpr bool IsValidForRankings() const { return IsSet() && Type() == kRankingsBlocks && !HasReservedBits() && BlockCount() == 1; }

    friend constexpr auto operator<=>(CellAddress, CellAddress) = default;

private:
    static constexpr uint32_t kSet = 0x80000000;
    constexpr bool HasReservedBits() const { return value_ & 0x0c000000; }
    uint32_t value_ = 0;
};

// ---- The index ----

/// Its fifth list holds entries without their data, remembered in case they are fetched again.
enum RankingsList : int { kNoUse, kLowUse, kHighUse, kReservedList, kDeleted, kRankingsListCount };
constexpr int kListsWithData = 3;

/// The heads and tails of the lists, and the one change of a list that is under way, so that it can be finished after a crash.
struct EvictionControl {
    enum Operation : int32_t { kNone, kInsert, kRemove };

    uint32_t reserved[2];
    Ordered<int32_t> full_flag;  // once the cache has been full
    Ordered<int32_t> list_sizes[kRankingsListCount];
    Ordered<CellAddress> list_heads[kRankingsListCount];
    Ordered<CellAddress> list_tails[kRankingsListCount];
    Ordered<CellAddress> pending_node;
    Ordered<int32_t> pending_operation;
    Ordered<int32_t> pending_list;
    uint32_t reserved_too[7];
};

/// The table's slots follow it.
struct IndexFileHeader {
    static constexpr uint32_t kMagic = 0xc103cac3;
    static constexpr uint32_t kVersion = 0x20000, kVersionWithListSizes = 0x20001;

    Ordered<uint32_t> magic;
    Ordered<uint32_t> version;
    Ordered<int32_t> entry_count;
    Ordered<int32_t> stored_bytes;
    Ordered<int32_t> last_external_file;
    Ordered<int32_t> run_id;
    Ordered<CellAddress> stats_cell;
    Ordered<int32_t> table_length;
    Ordered<int32_t> open_flag;
    Ordered<int32_t> experiment_id;
    Ordered<int64_t> creation_time;
    uint32_t reserved[52];
    EvictionControl eviction;

    Ordered<CellAddress>* Table() { return reinterpret_cast<Ordered<CellAddress>*>(this + 1); }
};
constexpr int kSmallestTable = 65536, kLargestTable = 1048576;
constexpr int64_t IndexFileSize(int64_t table_length) { return int64_t(sizeof(IndexFileHeader)) + table_length * 4; }

static_assert(sizeof(IndexFileHeader) == 368 && offsetof(IndexFileHeader, creation_time) == 40);
static_assert(offsetof(IndexFileHeader, eviction) == 256 && offsetof(EvictionControl, pending_node) == 72);

// ---- Block files ----

/// Blocks are handed out in groups of four, one half-byte of the bitmap each.
struct BlockFileHeader {
    static constexpr uint32_t kMagic = 0xc104cac3;
    static constexpr uint32_t kVersion = 0x20000;
    static constexpr int kMostBlocks = (kBlockFileHeaderSize - 80) * 8;

    Ordered<uint32_t> magic;
    Ordered<uint32_t> version;
    Ordered<int16_t> file_number;
    Ordered<int16_t> next_file_number;  // of the same type; 0 for none
    Ordered<int32_t> block_size;
    Ordered<int32_t> used_blocks;  // cells, in truth: each counts once, however many blocks it has
    Ordered<int32_t> capacity_blocks;
    Ordered<int32_t> free_runs[kMostBlocksInCell];  // groups by the number of free blocks at their end, less 1
    Ordered<int32_t> run_hints[kMostBlocksInCell];  // the word of the bitmap where the last one was found
    Ordered<int32_t> update_depth;                  // not 0: a change is under way
    int32_t reserved[5];
    Ordered<uint32_t> allocation_bitmap[kMostBlocks / 32];
};
static_assert(sizeof(BlockFileHeader) == kBlockFileHeaderSize && offsetof(BlockFileHeader, allocation_bitmap) == 80);

// ---- Records ----

constexpr int kStreamCount = 3;

enum EntryState : int32_t { kStateLive, kStateEvicted, kStateDoomed };  // evicted: only the record is left
enum EntryFlags : uint32_t { kSparseParentFlag = 1, kSparseChildFlag = 2 };

#pragma pack(push, 4)

/// In one to four blocks of 256 bytes: the key runs on into the others.
struct EntryRecord {
    uint32_t key_hash;
    CellAddress chain_next;
    CellAddress rankings_cell;
    int32_t reuse_count;
    int32_t refetch_count;
    int32_t entry_state;
    int64_t created;
    int32_t key_length;
    CellAddress key_cell;  // of a long key
    int32_t stream_sizes[4];
    CellAddress stream_cells[4];
    uint32_t entry_flags;
    uint32_t reserved[4];
    uint32_t record_hash;
    char inline_key[160];
};
static_assert(sizeof(EntryRecord) == 256 && offsetof(EntryRecord, record_hash) == 92);

/// An entry's place in its list. The head's `prev_node` and the tail's `next_node` lead to themselves.
struct RankingsRecord {
    int64_t used_time;
    int64_t modified_time;
    CellAddress next_node;  // towards the tail
    CellAddress prev_node;
    CellAddress entry_cell;
    int32_t in_use_run;  // the run that has the entry open; 0 when it was closed well
    uint32_t record_hash;
};
static_assert(sizeof(RankingsRecord) == 36 && offsetof(RankingsRecord, record_hash) == 32);

#pragma pack(pop)

/// Over all that comes before it. 0 stands for none.
template <class Record>
uint32_t RecordHash(const Record& record) {
    return SuperFastHash({reinterpret_cast<const char*>(&record), offsetof(Record, record_hash)});
}

constexpr int kLongestInlineKey = 927;

/// How many blocks the record of an entry with such a key has.
constexpr int BlocksForKey(int64_t key_length) {
    if (key_length < 160 || key_length > kLongestInlineKey) return 1;
    return int(key_length - 160) / 256 + 2;
}

}  // namespace net
