/*
 * Hands out and takes back cells of one to four adjoining blocks in mapped files, whose headers
 * hold a bitmap of the blocks in use and counts of the free runs. Each block type has a primary
 * file, numbered type - 1, and next_file_number chains further files to it. CreateBlock gets a
 * file from GetFileForNewBlock and marks the cell with CreateMapBlock; DeleteBlock finds the file
 * by address, clears the bits with FreeMapBlock and prunes the chain. Both do nothing until
 * BlockFilesInit has succeeded. The free-run counts follow from the bitmap, so RecountFreeRuns can
 * rebuild them.
 */
#include "net/disk_cache/blockfile/block_files.h"

#include <bit>

#include "net/runtime/files/file_util.h"
#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

// A multiple of 32, because WordsInUse rounds down and would leave the blocks of a partial word
// unused. One step adds 32 words, or 256 groups of four.
constexpr int kGrowthStep = 1024;  // blocks
constexpr int kLastFileNumber = 255;
constexpr int kAlmostFull = BlockFileHeader::kMostBlocks / 10;  // free blocks, at which a file that has a successor is passed over
constexpr int kMostFixAttempts = 10;
// Has to lie above kMostFixAttempts, so that ExtendBlockFile doesn't try the repair again.
constexpr int kBeyondRepair = 100;
constexpr int kBlocksPerWord = 32;
constexpr int64_t kLargestRankingsFile = kBlockFileHeaderSize + int64_t(BlockFileHeader::kMostBlocks) * kBlockSizes[kRankingsBlocks];

const HistogramSite kCreateBlockTime = HistogramSite::Times("DiskCache.CreateBlock");
const HistogramSite kDeleteBlockTime = HistogramSite::Times("DiskCache.DeleteBlock");
const HistogramSite kGetFileForNewBlockTime = HistogramSite::Times("DiskCache.GetFileForNewBlock");
const HistogramSite kChainFileDeletion = HistogramSite::Counts("DiskCache.DeleteFailed2");
const HistogramSite kBlocksInUse[] = {HistogramSite::Counts("DiskCache.Blocks_0"), HistogramSite::Counts("DiskCache.Blocks_1"),
                                      HistogramSite::Counts("DiskCache.Blocks_2"), HistogramSite::Counts("DiskCache.Blocks_3")};
const HistogramSite kBlockLoad[] = {
    HistogramSite::Linear("DiskCache.BlockLoad_0", 1, 101, 102), HistogramSite::Linear("DiskCache.BlockLoad_1", 1, 101, 102),
    HistogramSite::Linear("DiskCache.BlockLoad_2", 1, 101, 102), HistogramSite::Linear("DiskCache.BlockLoad_3", 1, 101, 102)};

// ---- One header ----

namespace {

/// Around every change of a header: a crash in between leaves `update_depth` for the next run to find.
class HeaderChange {
public:
    // Counts up and down instead of setting a flag, so a mark such as kBeyondRepair outlasts the
    // change.
    explicit HeaderChange(BlockFileHeader& header) : header_(header) { header_.update_depth += 1; }
    ~HeaderChange() { header_.update_depth -= 1; }

private:
    BlockFileHeader& header_;
};

struct HeaderOperationTime {
    const HistogramSite& site;
    const TimeTicks began = TimeTicks::Now();
    ~HeaderOperationTime() { site.AddTime(TimeTicks::Now() - began); }
};

}  // namespace

/// How many blocks are free at the high end of a group: only those can be handed out.
static int FreeBlocksAtEnd(uint32_t group) { return kMostBlocksInCell - std::bit_width(group & 0xf); }

static int WordsInUse(const BlockFileHeader& header) { return header.capacity_blocks / kBlocksPerWord; }

// Blocks behind one in use are not included, as they can't be handed out. A negative count makes
// the result 0, and the sum is taken in 64 bits and capped because the counts come from a file.
static int FreeBlockCount(const BlockFileHeader& header) {
    int64_t count = 0;
    for (int i = 0; i < kMostBlocksInCell; ++i) {
        if (header.free_runs[i] < 0) return 0;
        count += int64_t(header.free_runs[i]) * (i + 1);
    }
    return int(std::min<int64_t>(count, INT32_MAX));
}

// A longer run will do as well, since CreateMapBlock splits it.
static bool HasRun(const BlockFileHeader& header, int block_count) {
    for (int i = block_count - 1; i < kMostBlocksInCell; ++i)
        if (header.free_runs[i] > 0) return true;
    return false;
}

static bool NeedsGrowth(const BlockFileHeader& header, int block_count) {
    const bool is_nearly_full = header.next_file_number != 0 && FreeBlockCount(header) < kAlmostFull;
    return is_nearly_full || !HasRun(header, block_count);
}

// The sum may stay below the capacity, because used_blocks goes up by one for each cell, whatever
// its size. A group with one cell of three blocks has 1 used and 1 free out of 4.
bool CountersValid(const BlockFileHeader& header) {
    if (header.capacity_blocks < 0 || header.capacity_blocks > BlockFileHeader::kMostBlocks || header.used_blocks < 0) return false;
    return int64_t(header.used_blocks) + FreeBlockCount(header) <= header.capacity_blocks;
}

// The capacity must have been checked, as it sets how far the bitmap is read. Groups with nothing
// free at their end land in free_runs[0] of the local array, which the header has no place for.
void RecountFreeRuns(BlockFileHeader& header) {
    for (auto& hint : header.run_hints) hint = 0;
    int free_runs[kMostBlocksInCell + 1] = {};
    for (int word = 0; word < WordsInUse(header); ++word)
        for (int shift = 0; shift < kBlocksPerWord; shift += 4) ++free_runs[FreeBlocksAtEnd(header.allocation_bitmap[word] >> shift)];
    for (int i = 0; i < kMostBlocksInCell; ++i) header.free_runs[i] = free_runs[i + 1];
}

int CreateMapBlock(BlockFileHeader& header, int size) {
    // Takes the shortest run that is long enough, which spares the longer ones for larger cells.
    int target = size;
    while (target <= kMostBlocksInCell && header.free_runs[target - 1] <= 0) ++target;
    if (target > kMostBlocksInCell) return -1;

    const HeaderOperationTime time{kCreateBlockTime};
    const int words = WordsInUse(header);
    // Starts where a run of this length was last taken and goes round once. A hint outside the
    // words in use is put back to 0.
    int word = header.run_hints[target - 1];
    for (int visited = 0; visited < words; ++visited, ++word) {
        if (word < 0 || word >= words) word = 0;
        const uint32_t bits = header.allocation_bitmap[word];
        for (int shift = 0; shift < kBlocksPerWord; shift += 4) {
            if (FreeBlocksAtEnd(bits >> shift) != target) continue;
            // Example: for 2 blocks, with only runs of 3 free, a group 0001 at shift 8 gives first
            // = 8 + 4 - 3 = 9. Bits 9 and 10 are set, the group becomes 0111, and one run of 3
            // turns into one run of 1. In word 2 the block returned is 73.
            const int first = shift + kMostBlocksInCell - target;
            const HeaderChange change(header);
            header.used_blocks += 1;  // first, so that it is never too small
            header.allocation_bitmap[word] = bits | ((1u << size) - 1) << first;
            header.run_hints[target - 1] = word;
            header.free_runs[target - 1] -= 1;
            if (target > size) header.free_runs[target - size - 1] += 1;
            return word * kBlocksPerWord + first;
        }
    }
    // The counts promised a run that the bitmap doesn't have. Recounting puts them right for the
    // next call, while this one fails.
    LogError("Failing CreateMapBlock");
    RecountFreeRuns(header);
    return -1;
}

// The cell must lie within one group of four, which FileForAddress has checked. If any of its
// blocks is already free, nothing changes and the result is false.
bool FreeMapBlock(BlockFileHeader& header, int first_block, int size) {
    const HeaderOperationTime time{kDeleteBlockTime};
    auto& word = header.allocation_bitmap[first_block / kBlocksPerWord];
    const int shift = first_block % kBlocksPerWord;
    const uint32_t run = ((1u << size) - 1) << shift;
    if ((word & run) != run) return false;

    const int group_shift = shift / 4 * 4;
    // Example: freeing the middle two blocks of 0111 leaves 0001, so the free end grows from 1 to
    // 3: free_runs[0] loses one and free_runs[2] gains one. A group that had no free end was in no
    // count, so then there is nothing to take away.
    const int free_before = FreeBlocksAtEnd(word >> group_shift), free_after = FreeBlocksAtEnd((word & ~run) >> group_shift);
    const HeaderChange change(header);
    word = word & ~run;
    if (free_after != free_before) {  // else it stays out of reach, behind a block in use
        if (free_before) header.free_runs[free_before - 1] -= 1;
        header.free_runs[free_after - 1] += 1;
    }
    // Stops at 0, because CountersValid and the repair both refuse a negative count.
    if (header.used_blocks > 0) header.used_blocks -= 1;
    return true;
}

// Rebuilds the counters from the bitmap, which it takes as it is. The size checks come first,
// since the arithmetic and the recount below depend on them.
bool RepairBlockFileHeader(MappedCacheFile& file) {
    BlockFileHeader& header = *file.As<BlockFileHeader>();
    const int64_t length = file.GetLength(), block_size = header.block_size;
    if (length < kBlockFileHeaderSize || length > INT32_MAX || block_size < 36 || block_size > 4096 || header.used_blocks < 0) return false;

    header.update_depth = 1;  // and so it stays when this fails
    if (header.capacity_blocks < 0 || header.capacity_blocks > BlockFileHeader::kMostBlocks) return false;
    const int64_t expected = block_size * header.capacity_blocks + kBlockFileHeaderSize;
    if (length != expected) {  // in order only when it grew and the header doesn't know yet
        // ExtendBlockFile lengthens the file before it raises the capacity, and does so when no
        // run is long enough. A longer file is therefore believed only while no group is counted
        // as wholly free.
        if (length < expected || header.free_runs[3] || length > block_size * BlockFileHeader::kMostBlocks + kBlockFileHeaderSize) {
            LogError("Unexpected file size");
            return false;
        }
        header.capacity_blocks = int((length - kBlockFileHeaderSize) / block_size);
    }

    RecountFreeRuns(header);
    // Each cell takes at least one block, so there can't be more cells than blocks that aren't
    // free: with 1,024 blocks and 1,000 free, at most 24.
    header.used_blocks = std::min<int>(header.used_blocks, header.capacity_blocks - FreeBlockCount(header));
    if (!CountersValid(header)) return false;
    header.update_depth = 0;
    return true;
}

static bool ExtendBlockFile(MappedCacheFile& file) {
    BlockFileHeader& header = *file.As<BlockFileHeader>();
    const int capacity = header.capacity_blocks;
    if (capacity >= BlockFileHeader::kMostBlocks) return false;
    const int new_capacity = std::min(capacity + kGrowthStep, BlockFileHeader::kMostBlocks);
    // The file grows before the header says so. The other way round, a crash in between would
    // leave a capacity beyond the end of the file, which the repair refuses.
    if (file.Grow(kBlockFileHeaderSize + int64_t(new_capacity) * header.block_size)) {
        const HeaderChange change(header);
        // Can be set instead of added to, because a file that lacks a run for any size of cell has
        // no wholly free group either.
        header.free_runs[3] = (new_capacity - capacity) / kMostBlocksInCell;
        header.capacity_blocks = new_capacity;
        return true;
    }
    if (header.update_depth < kMostFixAttempts && !RepairBlockFileHeader(file)) {
        header.update_depth = kBeyondRepair;
        return false;
    }
    // The repair may have found that the file was already longer than its header said, and then
    // there is room after all.
    return header.capacity_blocks >= new_capacity;
}

// ---- Opening and closing ----

FilePath BlockFiles::BlockFileName(int number) const { return path_.AppendPathComponent("data_" + std::to_string(number)); }

// With create_files the primary files are written anew, whatever they held. A primary file that
// can't be mapped, has the wrong block size or leads to a bad chain makes the whole call fail, and
// the object stays uninitialised.
bool BlockFiles::BlockFilesInit(bool create_files) {
    if (is_initialised_) return false;
    block_files_.assign(kPrimaryBlockFiles, nullptr);
    for (int number = 0; number < kPrimaryBlockFiles; ++number) {
        const auto type = BlockFileType(number + 1);
        if (create_files && !WriteNewBlockFile(number, type, true)) return false;
        const auto file = MapBlockFile(number);
        if (!file || file->As<BlockFileHeader>()->block_size != kBlockSizes[type] || !PruneEmptyChainFiles(type)) return false;
    }
    return is_initialised_ = true;
}

// Drops only the references held here: a mapping lives on while a caller still has its shared_ptr.
void BlockFiles::ReleaseBlockFiles() {
    is_initialised_ = false;
    block_files_.clear();
}

// Writes a header with a capacity of 0, so the first cell asked for makes the file grow. Without
// force it fails if the file exists, which is how ChainSuccessor finds an unused number.
bool BlockFiles::WriteNewBlockFile(int number, BlockFileType type, bool force) {
    File file(BlockFileName(number), (force ? FileFlagCreateAlways : FileFlagCreate) | FileFlagWrite | FileFlagExclusiveWrite);
    if (!file.HasDescriptor()) return false;
    BlockFileHeader header{};
    header.magic = BlockFileHeader::kMagic;
    header.version = BlockFileHeader::kVersion;
    header.file_number = int16_t(number);
    header.block_size = kBlockSizes[type];
    return file.Write(0, reinterpret_cast<const char*>(&header), sizeof header) == sizeof header;
}

// Read from the file because MapBlockFile must know the size before it maps anything. A failed
// read leaves 0, which isn't taken for a rankings file.
static int32_t BlockSizeOf(const FilePath& path) {
    int32_t size = 0;
    File(path, FileFlagOpen | FileFlagRead).Read(offsetof(BlockFileHeader, block_size), reinterpret_cast<char*>(&size), sizeof size);
    return size;
}

std::shared_ptr<MappedCacheFile> BlockFiles::MapBlockFile(int number) {
    const FilePath path = BlockFileName(number);
    const auto fail = [&](const char* what) {
        LogError(what + path.value());
        return nullptr;
    };
    int64_t length = 0;
    if (GetFileSize(path, length) && length < kBlockFileHeaderSize) return fail("File too small ");
    auto file = std::make_shared<MappedCacheFile>();
    const bool holds_rankings = BlockSizeOf(path) == kBlockSizes[kRankingsBlocks];
    const bool is_open = holds_rankings ? file->InitWithRoom(path, kLargestRankingsFile) : file->Init(path, kBlockFileHeaderSize);
    if (!is_open) return fail("Failed to open ");

    BlockFileHeader& header = *file->As<BlockFileHeader>();
    if (header.magic != BlockFileHeader::kMagic || header.version != BlockFileHeader::kVersion || header.file_number != number)
        return fail("Invalid file version or magic ");
    // Either a change was cut off or the counters contradict each other. The length is checked
    // afterwards, as the repair may have raised the capacity.
    if ((header.update_depth != 0 || !CountersValid(header)) && !RepairBlockFileHeader(*file)) return fail("Unable to fix block file ");
    if (file->GetLength() < int64_t(header.capacity_blocks) * header.block_size + kBlockFileHeaderSize) return fail("File too small ");
    if (number == 0 && !file->ReadThrough()) return nullptr;

    if (number >= int(block_files_.size())) block_files_.resize(size_t(number) + 1);
    // Entered only after every check has passed, so a file that was refused is tried again at the
    // next request.
    return block_files_[size_t(number)] = file;
}

std::shared_ptr<MappedCacheFile> BlockFiles::FileByNumber(int number) {
    if (number < 0 || number > kLastFileNumber) return nullptr;
    if (number < int(block_files_.size()) && block_files_[size_t(number)]) return block_files_[size_t(number)];
    return MapBlockFile(number);
}

std::shared_ptr<MappedCacheFile> BlockFiles::FileForAddress(CellAddress address) {
    if (!is_initialised_ || !address.IsBlockCell() || !address.IsValid()) return nullptr;
    const auto file = FileByNumber(address.FileNumber());
    if (!file) return nullptr;
    const BlockFileHeader& header = *file->As<BlockFileHeader>();
    // A cell of 3 blocks from block 6 gives 2 + 3 = 5 and is refused. FreeMapBlock relies on this,
    // as it works on a single group within a single word.
    const bool is_in_one_group = address.FirstBlock() % kMostBlocksInCell + address.BlockCount() <= kMostBlocksInCell;
    const bool is_in_file = address.FirstBlock() + address.BlockCount() <= header.capacity_blocks;
    return header.block_size == address.BlockSize() && is_in_one_group && is_in_file ? file : nullptr;
}

// ---- Chains of files ----

template <class Visit>
void BlockFiles::VisitChain(BlockFileType type, Visit visit) {
    int number = type - 1;
    // The limit on steps ends the walk even if damaged headers link the files in a circle.
    for (int steps = 0; steps <= kLastFileNumber; ++steps) {
        const auto file = FileByNumber(number);
        if (!file || !visit(*file)) return;
        number = file->As<BlockFileHeader>()->next_file_number;
        if (number == 0) return;
    }
}

static bool IsSuccessorOfType(const std::shared_ptr<MappedCacheFile>& file, BlockFileType type) {
    return file && file->As<BlockFileHeader>()->block_size == kBlockSizes[type];
}

std::shared_ptr<MappedCacheFile> BlockFiles::ChainSuccessor(BlockFileType type, MappedCacheFile& file) {
    BlockFileHeader& header = *file.As<BlockFileHeader>();
    if (header.next_file_number == 0) {
        // The numbers above the primary files are shared by the chains of all types, so the first
        // one free is taken. The new file is written before it is linked, so that a link never
        // precedes its file.
        int number = kPrimaryBlockFiles;
        while (number <= kLastFileNumber && !WriteNewBlockFile(number, type, false)) ++number;
        if (number > kLastFileNumber) return nullptr;
        const HeaderChange change(header);
        header.next_file_number = int16_t(number);
    }
    auto successor = FileByNumber(header.next_file_number);
    return IsSuccessorOfType(successor, type) ? successor : nullptr;
}

std::shared_ptr<MappedCacheFile> BlockFiles::GetFileForNewBlock(BlockFileType type, int block_count) {
    const HeaderOperationTime time{kGetFileForNewBlockTime};
    auto file = FileByNumber(type - 1);
    for (int steps = 0; file && steps <= kLastFileNumber; ++steps) {
        const BlockFileHeader& header = *file->As<BlockFileHeader>();
        if (!NeedsGrowth(header, block_count)) return file;
        // A file grows to its full size before it gets a successor. If it can't grow, the request
        // fails and the chain isn't followed any further.
        if (header.capacity_blocks != BlockFileHeader::kMostBlocks) return ExtendBlockFile(*file) ? file : nullptr;
        file = ChainSuccessor(type, *file);
    }
    return nullptr;
}

bool BlockFiles::PruneEmptyChainFiles(BlockFileType type) {
    auto current = FileByNumber(type - 1);
    for (int steps = 0; current && steps <= kLastFileNumber; ++steps) {
        BlockFileHeader& header = *current->As<BlockFileHeader>();
        const int next_number = header.next_file_number;
        if (next_number == 0) return true;
        // A link to a primary file is refused, since it would join the chains of two types or
        // close a circle.
        const auto next = next_number >= kPrimaryBlockFiles ? FileByNumber(next_number) : nullptr;
        if (!IsSuccessorOfType(next, type)) return false;
        const BlockFileHeader& next_header = *next->As<BlockFileHeader>();
        const auto is_free = [](uint32_t word) { return word == 0; };
        // Both must agree that the file is empty, because the count alone may be wrong after a
        // crash.
        if (next_header.used_blocks != 0 ||
            !std::all_of(std::begin(next_header.allocation_bitmap), std::end(next_header.allocation_bitmap), is_free)) {
            current = next;
            continue;
        }
        // Unlinked before it is deleted, so a crash in between leaves a stray file and not a link
        // to a missing one. The loop stays at current, whose new successor may be empty too.
        header.next_file_number = next_header.next_file_number;
        block_files_[size_t(next_number)] = nullptr;
        const bool is_deleted = DeleteCacheFile(BlockFileName(next_number));
        kChainFileDeletion.Add(!is_deleted);
        if (!is_deleted) LogError("Failed to delete " + BlockFileName(next_number).value() + " from the cache.");
    }
    return false;
}

// ---- Cells ----

CellAddress BlockFiles::CreateBlock(BlockFileType type, int block_count) {
    if (!is_initialised_ || type < kRankingsBlocks || type > kBlocksOf4K || block_count < 1 || block_count > kMostBlocksInCell) return {};
    const auto file = GetFileForNewBlock(type, block_count);
    if (!file) return {};
    BlockFileHeader& header = *file->As<BlockFileHeader>();
    const int first_block = CreateMapBlock(header, block_count);
    return first_block < 0 ? CellAddress() : CellAddress::OfBlocks(type, block_count, header.file_number, first_block);
}

void BlockFiles::DeleteBlock(CellAddress address, bool deep) {
    static const char zeros[kLargestBlockCell] = {};
    const auto file = FileForAddress(address);
    if (!file) return;
    if (deep) file->Write(zeros, address.CellSize(), address.DataOffset());
    BlockFileHeader& header = *file->As<BlockFileHeader>();
    if (!FreeMapBlock(header, address.FirstBlock(), address.BlockCount())) return LogError("A block is freed that isn't in use");
    // Goes through the chain from its primary file, because the predecessor's link has to change.
    // The primary file itself stays, even when empty.
    if (header.used_blocks == 0) PruneEmptyChainFiles(address.Type());
}

void BlockFiles::ReportBlockUsage() {
    for (int i = 0; i < kPrimaryBlockFiles; ++i) {
        int64_t used = 0, total = 0;
        VisitChain(BlockFileType(i + 1), [&](MappedCacheFile& file) {
            const BlockFileHeader& header = *file.As<BlockFileHeader>();
            // Counts as used whatever can't be handed out: a group 0100 has one block in use but
            // counts as three. With 768 of 1,024 blocks used in this sense, the load is 75.
            used += header.capacity_blocks - FreeBlockCount(header);
            total += header.capacity_blocks;
            return true;
        });
        kBlocksInUse[i].Add(used);
        kBlockLoad[i].Add(total ? used * 100 / total : 0);
    }
}

}  // namespace net
