#pragma once
#include <vector>

#include "net/disk_cache/blockfile/cache_file.h"

namespace net {

/// Hands out cells in the block files of a cache, and takes them back. A file grows when it is short of blocks; a full one gets a
/// successor, which goes again when it is empty. A header that a crash left half changed is mended when its file is opened. Lives on the
/// cache thread.
class BlockFiles {
public:
    explicit BlockFiles(const FilePath& folder) : path_(folder) {}

    /// The four primary files. `create_files` puts empty ones in their place.
    bool BlockFilesInit(bool create_files);
    void ReleaseBlockFiles();

    /// None when the disk is full.
    CellAddress CreateBlock(BlockFileType type, int block_count);
    void DeleteBlock(CellAddress address, bool deep);  // deep: overwrites it with zeros

    /// The file that holds a cell; null when there can't be such a cell, for an address may come from a damaged record.
    std::shared_ptr<MappedCacheFile> FileForAddress(CellAddress address);

    void ReportBlockUsage();

private:
    std::shared_ptr<MappedCacheFile> FileByNumber(int number);
    std::shared_ptr<MappedCacheFile> MapBlockFile(int number);
    FilePath BlockFileName(int number) const;
    bool WriteNewBlockFile(int number, BlockFileType type, bool force);

    std::shared_ptr<MappedCacheFile> GetFileForNewBlock(BlockFileType type, int block_count);
    std::shared_ptr<MappedCacheFile> ChainSuccessor(BlockFileType type, MappedCacheFile& file);
    bool PruneEmptyChainFiles(BlockFileType type);
    /// Calls `visit` with the files of one type until it answers false. Damaged links may lead anywhere, also in a circle.
    template <class Visit>
    void VisitChain(BlockFileType type, Visit visit);

    const FilePath path_;
    bool is_initialised_ = false;
    std::vector<std::shared_ptr<MappedCacheFile>> block_files_;  // by number; null until one is needed
};

// What happens in the header of one file.

/// The first of so many free blocks in a row, which are then in use; or -1.
int CreateMapBlock(BlockFileHeader& header, int size);
/// False, and nothing done, when not all of them are in use.
bool FreeMapBlock(BlockFileHeader& header, int first_block, int size);
bool CountersValid(const BlockFileHeader& header);
void RecountFreeRuns(BlockFileHeader& header);
bool RepairBlockFileHeader(MappedCacheFile& file);

}  // namespace net
