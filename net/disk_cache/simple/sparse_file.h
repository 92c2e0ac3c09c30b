#pragma once
#include <map>
#include <optional>

#include "net/disk_cache/disk_cache.h"
#include "net/disk_cache/simple/entry_format.h"
#include "net/runtime/files/file.h"

namespace net {

/// The file of an entry's sparse data: ranges in the order in which they were added. It blocks. A failure may leave a write half done.
class SimpleSparseFile {
public:
    SimpleSparseFile(FilePath path, std::string key) : path_(std::move(path)), key_(std::move(key)) {}

    /// Reads where everything is. Gives the size of all ranges; 0 if there is no such file, and nothing if it is damaged.
    std::optional<int32_t> OpenSparseFile();
    bool IsOpen() const { return file_.HasDescriptor(); }
    bool MakeSparseFile();
    void Close() { file_.Close(); }

    int Read(int64_t offset, char* buffer, int length);  // to the first gap
    /// All ranges go first when the sparse data would become larger than allowed.
    int Write(int64_t offset, const char* data, int length, uint64_t maximum_size, int32_t& sparse_size);
    CacheEntry::AvailableRange GetAvailableRange(int64_t offset, int length);

private:
    struct SparseRangeInfo {
        int64_t offset, length;
        uint32_t crc;
        int64_t file_offset;  // of its data; its header lies before that
        int64_t End() const { return offset + length; }
    };
    using Ranges = std::map<int64_t, SparseRangeInfo>;

    std::optional<int32_t> LoadSparseRanges();
    bool ResetSparseFile();
    bool WriteRangeHeader(const SparseRangeInfo& range);
    bool ReadRangeData(const SparseRangeInfo& range, int64_t offset, char* buffer, int length);
    bool OverwriteRangeData(SparseRangeInfo& range, int64_t offset, std::string_view bytes);
    bool AppendRange(int64_t offset, std::string_view bytes);
    /// The range that holds this place, or else the first one after it.
    Ranges::iterator FirstRangeEndingAfter(int64_t offset);

    int64_t FirstRangeOffset() const { return int64_t(sizeof(EntryFileHeader) + key_.size()); }

    const FilePath path_;
    const std::string key_;
    File file_;
    Ranges sparse_ranges_;            // by their offsets
    int64_t sparse_tail_offset_ = 0;  // in the file, for the next one
};

}  // namespace net
