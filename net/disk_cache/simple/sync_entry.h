#pragma once
#include <span>

#include "net/disk_cache/histogram_group.h"
#include "net/disk_cache/simple/sparse_file.h"

namespace net {

struct SimpleOpenCreateResult;

/// The end record that a stream gets when its entry closes.
struct StreamCrcRecord {
    int stream;
    bool has_crc;
    uint32_t crc;
};

/// The half of an entry that works on its files. It blocks, so workers run it: on any thread, one call at a time. The entry's other half
/// (SimpleEntryImpl) keeps the times and sizes, which are brought up to date here, and all of stream 0.
///
/// What fails takes the entry's files along, so that nobody finds half of one, and its key is free again.
class SimpleSyncEntry {
public:
    SimpleSyncEntry(HistogramGroup histograms, FilePath folder, uint64_t entry_hash, std::string key = {});

    // `had_index` only tells how the cache knew of the entry.
    static SimpleOpenCreateResult SyncOpenEntry(const HistogramGroup& histograms, const FilePath& folder, uint64_t entry_hash,
                                                bool had_index);
    static SimpleOpenCreateResult SyncCreateEntry(const HistogramGroup& histograms, const FilePath& folder, const std::string& key,
                                                  uint64_t entry_hash, bool had_index);

    /// ERR_FILE_NOT_FOUND if there is no such entry.
    static int SyncDoomEntry(const FilePath& folder, uint64_t entry_hash);
    static int SyncDoomEntrySet(const std::vector<uint64_t>& entry_hashes, const FilePath& folder);
    /// The same for this one, which goes on with files that nobody finds any more.
    int SyncDoom();

    const std::string& key() const { return key_; }

    // Of streams 1 and 2.
    int SyncReadData(int stream, int offset, char* buffer, int length, uint32_t& crc, SimpleEntryInfo& info);
    int SyncWriteData(int stream, int offset, const char* data, int length, bool truncate, SimpleEntryInfo& info);
    /// Whether the stream, read to its end, is what was written.
    int SyncCheckStreamEnd(int stream, uint32_t expected_crc, const SimpleEntryInfo& info);

    int SyncReadSparseData(int64_t offset, char* buffer, int length, SimpleEntryInfo& info);
    int SyncWriteSparseData(int64_t offset, const char* data, int length, uint64_t maximum_size, SimpleEntryInfo& info);
    CacheEntry::AvailableRange SyncGetAvailableRange(int64_t offset, int length) { return sparse_file_->GetAvailableRange(offset, length); }

    /// Nothing else may follow.
    void SyncCloseEntry(const SimpleEntryInfo& info, const std::vector<StreamCrcRecord>& records, const std::string& stream_0);

private:
    enum class OpenResult : int;

    int LoadEntryFiles(bool had_index, SimpleOpenCreateResult& out);
    bool OpenStreamFiles(bool had_index);
    void TakeTimesAndSizes(SimpleEntryInfo& info, int64_t (&file_sizes)[kStreamFileCount]);
    int LoadStreamFile(int file, int64_t file_size, bool had_index, SimpleOpenCreateResult& out);
    int LoadStream0(int64_t file_size, SimpleOpenCreateResult& out);
    int StartEntryFiles(bool had_index, SimpleEntryInfo& info);
    bool WriteFileHeader(File& file);
    int ReadStreamEndRecord(int stream, const SimpleEntryInfo& info, StreamEndRecord& record);
    bool WriteStreamEnds(const SimpleEntryInfo& info, const std::vector<StreamCrcRecord>& records, const std::string& stream_0);
    void RecordLastClusters(const SimpleEntryInfo& info);

    /// Unless they are gone already: another entry may have files of the same names by now.
    void DeleteFiles();
    /// Deletes the files and gives the error.
    int Fail(int error);
    int FailToOpen(bool had_index, OpenResult reason);
    int FailToWrite(int reason);
    void RecordWithIndex(const std::string& name, int sample, int boundary, bool had_index) const;
    FilePath StreamFilePath(int file) const { return folder_.AppendPathComponent(SimpleCacheFilenameForStream(entry_hash_, file)); }
    int64_t KeyLength() const { return int64_t(key_.size()); }

    const HistogramGroup histograms_;
    const FilePath folder_;
    const uint64_t entry_hash_;
    std::string key_;
    File files_[kStreamFileCount];                 // the second one is missing while stream 2 is empty
    std::optional<SimpleSparseFile> sparse_file_;  // once the key is known
    bool is_deleted_ = false;
    bool files_created_ = false;  // by this object
};

struct SimpleOpenCreateResult {
    int result = ERR_FAILED;
    std::shared_ptr<SimpleSyncEntry> sync_entry = nullptr;  // if the result is OK
    SimpleEntryInfo info = {};
    std::string stream_0_data = {};
    uint32_t stream_0_crc = 0;
};

}  // namespace net
