/*
 * Keeps the streams of one cache entry in files and does the blocking work on them. Opening and
 * creating are static: they build the object, load or start its files, and hand it out in a result
 * with times and sizes. The caller passes that SimpleEntryInfo back into reads, writes and the
 * close, because places in a file are computed from the stream sizes. File 0 holds streams 1 and
 * 0, file 1 holds stream 2, and sparse data has a file of its own. Writing cuts end records off
 * and SyncCloseEntry puts them back, so that call comes last.
 */
#include "net/disk_cache/simple/sync_entry.h"

#include <algorithm>

#include "net/disk_cache/simple/record_io.h"
#include "net/runtime/files/file_util.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

const HistogramSite kDiskOpenLatency = HistogramSite::Times("SimpleCache.DiskOpenLatency");

// What is recorded of each step.
enum class SimpleSyncEntry::OpenResult : int {
    kSuccess,
    kCantOpenFile,
    kCantReadHeader,
    kBadMagicNumber,
    kBadVersion,
    kCantReadKey,
    // 6 is left out, so the names after this one stand for 8 and 9. These numbers are what the
    // histogram gets; moving one would give its samples another meaning.
    kKeyHashMismatch = 7,
    kSparseOpenFailed,
    kBoundary
};
enum CreateFileResult : int { kFileCreated, kCantCreateFile, kCantWriteHeader, kCantWriteKey, kCreateFileBoundary };
enum WriteFileResult : int {
    kFileWritten,
    kCantCutBack,
    kCantWriteData,
    kCantSetLength,
    kLazyFileOfDoomedEntry,
    kCantCreateLazyFile,
    kCantStartLazyFile,
    kWriteFileBoundary
};
enum StreamEndResult : int { kEndIsGood, kCantReadEnd, kBadEndMagic, kWrongCrc, kStreamEndBoundary };

constexpr int kFileErrorBoundary = 17;
constexpr int64_t kClusterSize = 4096;

SimpleSyncEntry::SimpleSyncEntry(HistogramGroup histograms, FilePath folder, uint64_t entry_hash, std::string key)
    : histograms_(std::move(histograms)), folder_(std::move(folder)), entry_hash_(entry_hash), key_(std::move(key)) {}

// ---- Opening ----

SimpleOpenCreateResult SimpleSyncEntry::SyncOpenEntry(const HistogramGroup& histograms, const FilePath& folder, uint64_t entry_hash,
                                                      bool had_index) {
    const TimeTicks began = TimeTicks::Now();
    const auto entry = std::make_shared<SimpleSyncEntry>(histograms, folder, entry_hash);
    SimpleOpenCreateResult opened;
    opened.result = entry->LoadEntryFiles(had_index, opened);
    if (opened.result != OK) {
        entry->DeleteFiles();
        return {opened.result};
    }
    kDiskOpenLatency.AddTime(TimeTicks::Now() - began);
    opened.sync_entry = entry;
    return opened;
}

// File 0 has to be loaded before file 1, whose key is compared with the one that file 0 gave, and
// before the sparse file, which is set up with that key. Errors are only returned here;
// SyncOpenEntry deletes the files.
int SimpleSyncEntry::LoadEntryFiles(bool had_index, SimpleOpenCreateResult& out) {
    if (!OpenStreamFiles(had_index)) return ERR_FAILED;
    int64_t file_sizes[kStreamFileCount] = {};
    TakeTimesAndSizes(out.info, file_sizes);
    for (int file = 0; file < kStreamFileCount; file++) {
        if (!files_[file].HasDescriptor()) continue;
        const int result = LoadStreamFile(file, file_sizes[file], had_index, out);
        if (result != OK) return result;
    }

    sparse_file_.emplace(folder_.AppendPathComponent(SimpleCacheSparseFilename(entry_hash_)), key_);
    const auto sparse_size = sparse_file_->OpenSparseFile();
    if (!sparse_size) return FailToOpen(had_index, OpenResult::kSparseOpenFailed);
    out.info.sparse_data_size = *sparse_size;

    const bool removes_stream_2 = files_[1].HasDescriptor() && out.info.data_size[2] == 0;
    // An empty stream 2 needs no file. It is closed as well as deleted, so that HasDescriptor()
    // tells the next write to create it again.
    if (removes_stream_2) {
        files_[1].Close();
        DeleteCacheFile(StreamFilePath(1));
    }
    histograms_.Boolean("EntryOpenedAndStream2Removed", removes_stream_2);
    RecordWithIndex("SyncOpenResult", int(OpenResult::kSuccess), int(OpenResult::kBoundary), had_index);
    return OK;
}

bool SimpleSyncEntry::OpenStreamFiles(bool had_index) {
    for (int file = 0; file < kStreamFileCount; file++) {
        files_[file].Initialize(StreamFilePath(file), FileFlagOpen | FileFlagRead | FileFlagWrite);
        const FileError error = files_[file].error_details();
        // Stream 2's file may be missing, since only a write creates it. Any other error, or a
        // missing file 0, ends the open.
        if (error == FileOk || (file == 1 && error == FileErrorNotFound)) continue;
        FailToOpen(had_index, OpenResult::kCantOpenFile);
        RecordWithIndex("SyncOpenPlatformFileError", -error, kFileErrorBoundary, had_index);
        return false;
    }
    return true;
}

void SimpleSyncEntry::TakeTimesAndSizes(SimpleEntryInfo& info, int64_t (&file_sizes)[kStreamFileCount]) {
    Duration age = Time::Now() - Time::UnixEpoch();
    for (int file = 0; file < kStreamFileCount; file++) {
        FileInfo facts;
        if (!files_[file].HasDescriptor() || !files_[file].GetInfo(facts)) continue;
        info.last_used = facts.last_accessed;
        info.last_modified = facts.last_modified;
        age = std::min(age, Time::Now() - info.last_modified);
        file_sizes[file] = facts.size;
    }
    histograms_.Count("SyncOpenEntryAge", age.InHours(), 1, 1000);
}

int SimpleSyncEntry::LoadStreamFile(int file, int64_t file_size, bool had_index, SimpleOpenCreateResult& out) {
    EntryFileHeader header;
    if (!ReadRecord(files_[file], 0, header)) return FailToOpen(had_index, OpenResult::kCantReadHeader);
    if (header.magic != kEntryFileMagic) return FailToOpen(had_index, OpenResult::kBadMagicNumber);
    if (header.version != kEntryFileVersion) return FailToOpen(had_index, OpenResult::kBadVersion);
    // Keeps a damaged length from allocating a huge string or reading past the end: in a file with
    // 50 bytes behind its header, a key length of 60 is refused.
    if (header.key_length > std::min<int64_t>(kMaxKeyLength, file_size - int64_t(sizeof header)))
        return FailToOpen(had_index, OpenResult::kCantReadKey);
    std::string key(header.key_length, 0);
    if (!ReadAll(files_[file], sizeof header, key)) return FailToOpen(had_index, OpenResult::kCantReadKey);
    // HeaderForKey gets 0 for the version because only the hash of its result is used. Both files
    // store the key, so a file 1 that belongs to another key shows here.
    if (HeaderForKey(key, 0).key_hash != header.key_hash || (file > 0 && key != key_))
        return FailToOpen(had_index, OpenResult::kKeyHashMismatch);
    key_ = std::move(key);

    if (file == 0) return LoadStream0(file_size, out);
    const int64_t size = SimpleCacheDataSizeFromFileSize(KeyLength(), file_size);
    if (size < 0 || size > INT32_MAX) return ERR_FAILED;
    out.info.data_size[2] = int32_t(size);
    return OK;
}

int SimpleSyncEntry::LoadStream0(int64_t file_size, SimpleOpenCreateResult& out) {
    // File 0 has two end records, so a second one is taken off here. With 300 bytes left for both
    // streams and a last record that says 100, stream 0 gets 100 and stream 1 gets 200.
    const int64_t both_sizes = SimpleCacheDataSizeFromFileSize(KeyLength(), file_size) - int64_t(sizeof(StreamEndRecord));
    if (both_sizes < 0 || both_sizes > INT32_MAX) return ERR_FAILED;
    auto& sizes = out.info.data_size;
    sizes[0] = 0;
    sizes[1] = int32_t(both_sizes);  // for now: the last record lies at the same place either way
    StreamEndRecord record;
    const int result = ReadStreamEndRecord(0, out.info, record);
    if (result != OK) return result;
    // Without this, a damaged record could make the size of stream 1 negative: 300 - 400 = -100.
    if (record.stream_size < 0 || record.stream_size > both_sizes) return ERR_FAILED;
    sizes[0] = record.stream_size;
    sizes[1] = int32_t(both_sizes - record.stream_size);

    out.stream_0_data.resize(size_t(sizes[0]));
    if (!ReadAll(files_[0], out.info.OffsetInFile(KeyLength(), 0, 0), out.stream_0_data)) return ERR_FAILED;
    out.stream_0_crc = ContinueCrc(0, out.stream_0_data);
    const bool is_wrong = record.flags & kStreamEndHasCrc && record.crc != out.stream_0_crc;
    histograms_.Enumeration("SyncCheckEOFResult", is_wrong ? kWrongCrc : kEndIsGood, kStreamEndBoundary);
    return is_wrong ? ERR_FAILED : OK;
}

// Only failures are recorded here. The good result is left to the callers, who still have to
// compare checksums, so that one check doesn't give two samples.
int SimpleSyncEntry::ReadStreamEndRecord(int stream, const SimpleEntryInfo& info, StreamEndRecord& record) {
    const bool is_read = ReadRecord(files_[StreamFileOf(stream)], info.StreamEndOffset(KeyLength(), stream), record);
    if (!is_read || record.magic != kStreamEndMagic) {
        histograms_.Enumeration("SyncCheckEOFResult", is_read ? kBadEndMagic : kCantReadEnd, kStreamEndBoundary);
        return ERR_CACHE_CHECKSUM_READ_FAILURE;
    }
    histograms_.Boolean("SyncCheckEOFHasCrc", record.flags & kStreamEndHasCrc);
    return OK;
}

// ---- Creating ----

/// Those that an entry has only when there is something to put into them.
static void DeleteLazyFiles(const FilePath& folder, uint64_t entry_hash) {
    DeleteCacheFile(folder.AppendPathComponent(SimpleCacheFilenameForStream(entry_hash, 1)));
    DeleteCacheFile(folder.AppendPathComponent(SimpleCacheSparseFilename(entry_hash)));
}

SimpleOpenCreateResult SimpleSyncEntry::SyncCreateEntry(const HistogramGroup& histograms, const FilePath& folder, const std::string& key,
                                                        uint64_t entry_hash, bool had_index) {
    const auto entry = std::make_shared<SimpleSyncEntry>(histograms, folder, entry_hash, key);
    SimpleOpenCreateResult created;
    created.result = entry->StartEntryFiles(had_index, created.info);
    if (created.result == OK) {
        created.sync_entry = entry;
    } else if (created.result != ERR_FILE_EXISTS) {
        // ERR_FILE_EXISTS is left out because the files then belong to the entry that is there
        // already; deleting them would destroy it.
        entry->DeleteFiles();
    }
    return created;
}

int SimpleSyncEntry::StartEntryFiles(bool had_index, SimpleEntryInfo& info) {
    const auto record = [&](int result) { RecordWithIndex("SyncCreateResult", result, kCreateFileBoundary, had_index); };
    // FileFlagCreate fails when the file exists, which makes this the test for an entry with the
    // same hash.
    files_[0].Initialize(StreamFilePath(0), FileFlagCreate | FileFlagRead | FileFlagWrite);
    if (!files_[0].HasDescriptor()) {
        record(kCantCreateFile);
        RecordWithIndex("SyncCreatePlatformFileError", -files_[0].error_details(), kFileErrorBoundary, had_index);
        return ERR_FILE_EXISTS;  // or at least there is nothing to delete
    }
    files_created_ = true;
    // Not before file 0 is created: until then these files could belong to an existing entry.
    DeleteLazyFiles(folder_, entry_hash_);  // left of an entry that was only half deleted, they would become part of this one
    info.last_used = info.last_modified = Time::Now();
    if (!WriteFileHeader(files_[0])) {
        // The length tells how far the writing got. A key that is too long fails before anything
        // is written, so it is recorded as kCantWriteHeader.
        record(files_[0].GetLength() < int64_t(sizeof(EntryFileHeader)) ? kCantWriteHeader : kCantWriteKey);
        return ERR_FAILED;
    }
    // Set before the entry is handed out, because the sparse calls and SyncCloseEntry use it
    // without asking whether it is there.
    sparse_file_.emplace(folder_.AppendPathComponent(SimpleCacheSparseFilename(entry_hash_)), key_);
    record(kFileCreated);
    return OK;
}

bool SimpleSyncEntry::WriteFileHeader(File& file) {
    return key_.size() <= kMaxKeyLength && WriteRecord(file, 0, HeaderForKey(key_, kEntryFileVersion)) &&
           WriteAll(file, sizeof(EntryFileHeader), key_);
}

// ---- Deleting ----

static bool DeleteEntryFiles(const FilePath& folder, uint64_t entry_hash) {
    // File 0 goes first: without it no open succeeds, and lazy files left by an interruption are
    // cleared by the next StartEntryFiles. Only its deletion decides the result.
    const bool is_gone = DeleteCacheFile(folder.AppendPathComponent(SimpleCacheFilenameForStream(entry_hash, 0)));
    DeleteLazyFiles(folder, entry_hash);
    return is_gone;
}

int SimpleSyncEntry::SyncDoomEntry(const FilePath& folder, uint64_t entry_hash) {
    const bool existed = PathExists(folder.AppendPathComponent(SimpleCacheFilenameForStream(entry_hash, 0)));
    if (!DeleteEntryFiles(folder, entry_hash)) return ERR_FAILED;
    return existed ? OK : ERR_FILE_NOT_FOUND;
}

int SimpleSyncEntry::SyncDoomEntrySet(const std::vector<uint64_t>& entry_hashes, const FilePath& folder) {
    int result = OK;
    for (const uint64_t entry_hash : entry_hashes)
        if (!DeleteEntryFiles(folder, entry_hash)) result = ERR_FAILED;
    return result;
}

int SimpleSyncEntry::SyncDoom() {
    // Marked before the attempt, so the names are used for deleting once at most, even if that
    // fails: a later entry with the same hash may own them.
    if (std::exchange(is_deleted_, true)) return OK;
    return DeleteEntryFiles(folder_, entry_hash_) ? OK : ERR_FAILED;
}

void SimpleSyncEntry::DeleteFiles() { SyncDoom(); }

int SimpleSyncEntry::Fail(int error) {
    DeleteFiles();
    return error;
}

// ---- Reading and writing ----

int SimpleSyncEntry::SyncReadData(int stream, int offset, char* buffer, int length, uint32_t& crc, SimpleEntryInfo& info) {
    // Offset and length aren't compared with info.data_size, so the caller has to keep them inside
    // the stream; behind it the file goes on with the end record.
    const int count = files_[StreamFileOf(stream)].Read(info.OffsetInFile(KeyLength(), stream, offset), buffer, length);
    if (count < 0) return Fail(ERR_CACHE_READ_FAILURE);
    if (count > 0) info.last_used = Time::Now();
    crc = ContinueCrc(0, {buffer, size_t(count)});
    return count;
}

int SimpleSyncEntry::SyncWriteData(int stream, int offset, const char* data, int length, bool truncate, SimpleEntryInfo& info) {
    File& file = files_[StreamFileOf(stream)];
    int32_t& size = info.data_size[stream];
    const int end = offset + length;
    const bool is_extending = end > size;
    // Only stream 2 can get here, as file 0 is open from the start. That is why the path below is
    // always that of file 1.
    if (!file.HasDescriptor()) {
        if (is_deleted_) {  // its name may be another entry's by now
            histograms_.Enumeration("SyncWriteResult", kLazyFileOfDoomedEntry, kWriteFileBoundary);
            return ERR_CACHE_WRITE_FAILURE;
        }
        file.Initialize(StreamFilePath(1), FileFlagCreate | FileFlagRead | FileFlagWrite);
        if (!file.HasDescriptor()) return FailToWrite(kCantCreateLazyFile);
        if (!WriteFileHeader(file)) return FailToWrite(kCantStartLazyFile);
    }
    // What lies behind the stream is written again when the entry closes: an entry that is half written when its process dies has no end,
    // and a gap is zeros.
    if (!file.SetLength(info.StreamEndOffset(KeyLength(), stream))) return FailToWrite(kCantCutBack);
    if (length > 0 && !WriteAll(file, info.OffsetInFile(KeyLength(), stream, offset), {data, size_t(length)}))
        return FailToWrite(kCantWriteData);
    // For a stream of 100 bytes, writing 10 at 50 keeps 100, or gives 60 with `truncate`. An empty
    // write at 50 keeps 100, too, while one at 150 extends the stream to 150; as no data was
    // written there, SetLength has to make the room.
    if (!truncate && (length > 0 || !is_extending)) {
        size = std::max(size, end);
    } else {
        size = end;
        if (!file.SetLength(info.FileEndOffset(KeyLength(), StreamFileOf(stream)))) return FailToWrite(kCantSetLength);
    }
    histograms_.Enumeration("SyncWriteResult", kFileWritten, kWriteFileBoundary);
    info.last_used = info.last_modified = Time::Now();
    return length;
}

// `expected_crc` has to cover the whole stream. A record without a checksum passes; any failure
// deletes the entry, so that damaged data isn't found again.
int SimpleSyncEntry::SyncCheckStreamEnd(int stream, uint32_t expected_crc, const SimpleEntryInfo& info) {
    StreamEndRecord record;
    const int result = ReadStreamEndRecord(stream, info, record);
    if (result != OK) return Fail(result);
    const bool is_wrong = record.flags & kStreamEndHasCrc && record.crc != expected_crc;
    histograms_.Enumeration("SyncCheckEOFResult", is_wrong ? kWrongCrc : kEndIsGood, kStreamEndBoundary);
    return is_wrong ? Fail(ERR_CACHE_CHECKSUM_MISMATCH) : OK;
}

int SimpleSyncEntry::SyncReadSparseData(int64_t offset, char* buffer, int length, SimpleEntryInfo& info) {
    const int count = sparse_file_->Read(offset, buffer, length);
    if (count < 0) return Fail(count);
    info.last_used = Time::Now();
    return count;
}

int SimpleSyncEntry::SyncWriteSparseData(int64_t offset, const char* data, int length, uint64_t maximum_size, SimpleEntryInfo& info) {
    if (!sparse_file_->IsOpen() && is_deleted_) return ERR_CACHE_WRITE_FAILURE;  // its name may be another entry's by now
    const int result = sparse_file_->Write(offset, data, length, maximum_size, info.sparse_data_size);
    if (result < 0) return Fail(result);
    info.last_used = info.last_modified = Time::Now();
    return result;
}

// ---- Closing ----

void SimpleSyncEntry::SyncCloseEntry(const SimpleEntryInfo& info, const std::vector<StreamCrcRecord>& records,
                                     const std::string& stream_0) {
    constexpr int kCloseResultBoundary = 7;
    // Even when this fails and the files are deleted, the steps below go on, so that the
    // descriptors are closed.
    if (!WriteStreamEnds(info, records, stream_0)) {
        histograms_.Enumeration("SyncCloseResult", 1, kCloseResultBoundary);
        DeleteFiles();
    }
    // Has to come before the closing, as does the line after it: both ask HasDescriptor().
    RecordLastClusters(info);
    if (files_created_) histograms_.Boolean("EntryCreatedAndStream2Omitted", !files_[1].HasDescriptor());
    for (File& file : files_) file.Close();
    sparse_file_->Close();
    histograms_.Enumeration("SyncCloseResult", 0, kCloseResultBoundary);
}

/// Stream 0 comes with its record: without one, the file has it already. That record is the last: a file that a crash leaves without it
/// isn't taken for an entry.
bool SimpleSyncEntry::WriteStreamEnds(const SimpleEntryInfo& info, const std::vector<StreamCrcRecord>& records,
                                      const std::string& stream_0) {
    // From back to front: a caller who lists stream 0 first gets its record written last.
    for (auto next = records.rbegin(); next != records.rend(); ++next) {
        const auto [stream, has_crc, crc] = *next;
        File& file = files_[StreamFileOf(stream)];
        if (!file.HasDescriptor()) continue;
        const int64_t end = info.StreamEndOffset(KeyLength(), stream);
        // SetLength drops what an earlier, longer stream 0 left behind. info.data_size[0] has to
        // match the length of `stream_0`, as `end` is computed from it.
        if (stream == 0 && !(WriteAll(file, info.OffsetInFile(KeyLength(), 0, 0), stream_0) && file.SetLength(end))) return false;
        const StreamEndRecord record{.flags = has_crc ? kStreamEndHasCrc : 0, .crc = crc, .stream_size = info.data_size[stream]};
        if (!WriteRecord(file, end, record)) return false;
    }
    return true;
}

void SimpleSyncEntry::RecordLastClusters(const SimpleEntryInfo& info) {
    for (int file = 0; file < kStreamFileCount; file++) {
        if (!files_[file].HasDescriptor()) continue;
        // A file of 10,000 bytes has 10,000 % 4,096 = 1,808 in its last cluster and loses 2,288,
        // so the percentage is 228,800 / 12,288 = 18. A full last cluster gives 0 for both.
        const int64_t size = info.FileSize(KeyLength(), file), in_last = size % kClusterSize;
        const int64_t lost = in_last ? kClusterSize - in_last : 0;
        histograms_.Count("LastClusterSize", in_last, 0, kClusterSize + 1);
        histograms_.Enumeration("LastClusterLossPercent", int(lost * 100 / (lost + size)), 101);
    }
}

// ---- Records of what happened ----

int SimpleSyncEntry::FailToOpen(bool had_index, OpenResult reason) {
    // Deletes nothing, unlike FailToWrite: SyncOpenEntry does that for every failed open.
    RecordWithIndex("SyncOpenResult", int(reason), int(OpenResult::kBoundary), had_index);
    return ERR_FAILED;
}

int SimpleSyncEntry::FailToWrite(int reason) {
    histograms_.Enumeration("SyncWriteResult", reason, kWriteFileBoundary);
    return Fail(ERR_CACHE_WRITE_FAILURE);
}

void SimpleSyncEntry::RecordWithIndex(const std::string& name, int sample, int boundary, bool had_index) const {
    // Each sample counts twice, in the total and in the histogram for its case, such as
    // SyncOpenResult_WithIndex.
    histograms_.Enumeration(name, sample, boundary);
    histograms_.Enumeration(name + (had_index ? "_WithIndex" : "_WithoutIndex"), sample, boundary);
}

}  // namespace net
