/*
 * Saves the index to a file in a folder of its own and gets it back at the next start. To save,
 * the table is packed on the caller's thread; the cache thread adds the folder's time and a
 * checksum, writes a temporary file and renames it. Loading runs on a worker: the file counts only
 * if it is intact and its stored folder time is no older than the folder. Otherwise the table is
 * rebuilt from the names and sizes of the entry files, which takes longer but needs no index.
 */
#include "net/disk_cache/simple/index_file.h"

#include <algorithm>

#include "net/disk_cache/simple/entry_format.h"
#include "net/disk_cache/simple/record_io.h"
#include "net/runtime/files/directory_enumerator.h"
#include "net/runtime/files/file_util.h"

namespace net {
namespace {

constexpr uint64_t kSimpleIndexMagic = 0x656e74657220796f;
// Must change with the layout: a file with another version is deleted and the index rebuilt.
constexpr uint32_t kSimpleIndexVersion = 6;
constexpr uint64_t kMaxEntriesInIndex = 100'000'000;
// Hash, time and size, 8 bytes each, as BuildIndexPickle writes them.
constexpr size_t kBytesPerEntry = 24;
constexpr size_t kExtraSizeForMerge = 512;  // entries that are added while it is loaded

// A subfolder, because files made or renamed in it leave the modification time of the cache folder
// alone, and that time tells whether the index is current.
FilePath IndexFolder(const FilePath& folder) { return folder.AppendPathComponent("index-dir"); }

struct IndexMetadata {
    uint64_t magic = 0;
    uint32_t version = 0;
    uint64_t entry_count = 0;
    uint64_t cache_size = 0;
};

// ---- Saving ----

/// Its header has room for a checksum, and the time of the folder is still to come.
Pickle BuildIndexPickle(const EntrySet& entries, uint64_t cache_size) {
    // Two fields: the pickle's own payload size, then the checksum. ParseIndexFile reads the
    // values below in the same order.
    Pickle pickle(2 * sizeof(uint32_t));
    pickle.WriteUInt64(kSimpleIndexMagic);
    pickle.WriteUInt32(kSimpleIndexVersion);
    pickle.WriteUInt64(entries.size());
    pickle.WriteUInt64(cache_size);
    for (const auto& [entry_hash, metadata] : entries) {
        pickle.WriteUInt64(entry_hash);
        pickle.WriteInt64(metadata.GetLastUsedTime().InMicroseconds());
        pickle.WriteUInt64(uint64_t(metadata.GetEntrySize()));
    }
    return pickle;
}

/// When the folder was changed for the last time; earlier if more changes could follow that nobody can tell from that one, since the
/// disk's clock is slow. `new_file` was made just now.
bool GetProvenFolderTime(const FilePath& folder, const File& new_file, Time& time) {
    FileInfo folder_facts, file_facts;
    if (!GetFileInfo(folder, folder_facts) || !new_file.GetInfo(file_facts)) return false;
    time = folder_facts.last_modified;
    // With folder and file both at 1000, another change in the same tick would leave the folder at
    // 1000, so 999 is stored and the next load rebuilds. With the folder at 990, a later change
    // shows by itself.
    if (time >= file_facts.last_modified) time = time - Duration::Microseconds(1);
    return true;
}

/// Whether the new file took the place of the old one.
bool WriteIndexOnCacheThread(const FilePath& folder, Pickle& pickle, const std::function<bool()>& is_complete) {
    const FilePath index_folder = IndexFolder(folder), temporary_path = index_folder.AppendPathComponent("temp-index");
    // Done before the folder's time is read, since making the subfolder changes that time.
    if (!DirectoryExists(index_folder) && !CreateDirectoryPath(index_folder)) {
        LogError("Could not create a directory to hold the index file");
        return false;
    }
    DeleteCacheFile(temporary_path);  // one may be left of a save that was cut short
    File file(temporary_path, FileFlagCreate | FileFlagWrite);
    Time folder_time;
    if (file.HasDescriptor() && !GetProvenFolderTime(folder, file, folder_time)) {
        LogError("Could obtain information about cache age");
        return false;
    }
    // Asked after the folder's time was read: an entry is announced before its files exist, so one
    // whose files already show in that time is noticed here. The table lacks it, and the 0 makes
    // the next load rebuild.
    pickle.WriteInt64(is_complete() ? folder_time.InMicroseconds() : 0);
    // Only now, as the checksum covers the folder's time too.
    const uint32_t crc = ContinueCrc(0, pickle.Payload());
    std::string_view(reinterpret_cast<const char*>(&crc), sizeof crc).copy(pickle.HeaderFields().data(), sizeof crc);
    if (!file.HasDescriptor() || !WriteAll(file, 0, pickle.Bytes())) {
        LogError("Failed to write the temporary index file");
        DeleteCacheFile(temporary_path);
        return false;
    }
    file.Close();
    // The rename puts a complete file in place of the old one; a save that fails earlier leaves
    // the old one as it was.
    return ReplaceFilePath(temporary_path, SimpleIndexPath(folder), nullptr);
}

// ---- Loading ----

/// False when the file is damaged.
bool ReadEntries(PickleReader& reader, uint64_t count, EntrySet& entries) {
    // The caller has checked the count against the file's size, so a damaged one can't reserve
    // memory without bounds.
    entries.reserve(count + kExtraSizeForMerge);
    // A repeated hash doesn't raise the size. The loop then reads on into the folder's time, runs
    // out of data and rejects a file of the usual length.
    while (entries.size() < count) {
        uint64_t entry_hash, size;
        int64_t last_used;
        if (!(reader.ReadUInt64(entry_hash) && reader.ReadInt64(last_used) && reader.ReadUInt64(size)) || size > INT32_MAX) {
            LogWarning("Invalid EntryMetadata in Simple Index file.");
            return false;
        }
        entries.emplace(entry_hash, EntryMetadata(Time::FromMicroseconds(last_used), size));
    }
    return true;
}

IndexLoadResult ParseIndexFile(std::string_view bytes, Time& last_seen) {
    const Pickle pickle = Pickle::ReadOnly(bytes);
    if (pickle.Bytes().empty()) {
        LogWarning("Corrupt Simple Index File.");
        return {};
    }
    uint32_t crc = 0;
    // Skips the payload size, behind which the checksum was put when saving.
    bytes.substr(sizeof(uint32_t)).copy(reinterpret_cast<char*>(&crc), sizeof crc);
    if (crc != ContinueCrc(0, pickle.Payload())) {
        LogWarning("Invalid CRC in Simple Index file.");
        return {};
    }
    PickleReader reader(pickle);
    IndexMetadata metadata;
    const bool has_metadata = reader.ReadUInt64(metadata.magic) && reader.ReadUInt32(metadata.version) &&
                              reader.ReadUInt64(metadata.entry_count) && reader.ReadUInt64(metadata.cache_size);
    // No file can hold more entries than its payload has room for. 100 entries make 28 + 2400 + 8
    // = 2436 bytes, which allows a count of up to 101.
    const uint64_t most_entries = std::min(kMaxEntriesInIndex, pickle.Payload().size() / kBytesPerEntry);
    if (!has_metadata || metadata.magic != kSimpleIndexMagic || metadata.version != kSimpleIndexVersion ||
        metadata.entry_count > most_entries) {
        LogError("Invalid index_metadata on Simple Cache Index.");
        return {};
    }
    IndexLoadResult loaded;
    int64_t folder_time;
    // The folder's time comes last, behind all entries; without it the file is as useless as a
    // damaged one.
    if (!ReadEntries(reader, metadata.entry_count, loaded.entries) || !reader.ReadInt64(folder_time)) return {};
    last_seen = Time::FromMicroseconds(folder_time);
    loaded.did_load = true;
    return loaded;
}

/// A file that can't be used goes.
IndexLoadResult ReadIndexFile(const FilePath& path, Time& last_seen) {
    File file(path, FileFlagOpen | FileFlagRead);
    if (!file.HasDescriptor()) return {};
    IndexLoadResult loaded;
    MappedFile mapped;
    if (mapped.Initialize(std::move(file))) loaded = ParseIndexFile(mapped.Bytes(), last_seen);
    if (!loaded.did_load) DeleteCacheFile(path);
    return loaded;
}

void AddEntryFileToSet(EntrySet& entries, const DirectoryEntryInfo& file, const FilePath& path) {
    const std::string& name = file.name.value();
    constexpr size_t kDigits = 16;
    // This also passes over the index's own folder, which the enumeration lists as well.
    if (name.size() != kDigits + 2) return;  // "_0", "_1" or "_s" follows
    uint64_t entry_hash;
    if (!EntryHashFromFileName(std::string_view(name).substr(0, kDigits), entry_hash)) {
        LogWarning("Invalid entry hash key filename while restoring index from disk: " + name);
        return;
    }
    if (file.mode == 0) return LogError("Could not get file info for " + path.value());
    const Time last_used = file.last_accessed.IsNull() ? file.last_modified : file.last_accessed;
    // The files of an entry share one record: 5000 bytes in "_0" and 3000 in "_1" add up to 8000.
    // The time is that of whichever file came first.
    EntryMetadata& metadata = entries.emplace(entry_hash, EntryMetadata(last_used, 0)).first->second;
    metadata.SetEntrySize(uint64_t(metadata.GetEntrySize()) + uint64_t(file.size));
}

IndexLoadResult RebuildIndexFromDirectory(const FilePath& folder) {
    LogRecord(LogSeverity(-1)) << "Simple Cache Index is being restored from disk.";
    // Goes first, so that a rebuild cut short leaves no outdated index behind.
    DeleteCacheFile(SimpleIndexPath(folder));
    // The flush has the index saved as soon as it is merged, which spares the next start this
    // work.
    IndexLoadResult restored{.did_load = true, .flush_required = true};
    DirectoryEnumerator files(folder, false, DirectoryEnumerator::kFiles | DirectoryEnumerator::kFolders);
    FilePath path = files.Next();
    // An unreadable folder must not pass for an empty one: without did_load, SimpleIndex tries
    // again later. A folder that is really empty gives a valid empty table.
    if (path.empty() && files.HasMissedAnything()) {
        LogRecord(kLogError).WithSystemError(errno) << "opendir " << folder.value();
        LogError("Could not reconstruct index from disk");
        return {};
    }
    for (; !path.empty(); path = files.Next()) AddEntryFileToSet(restored.entries, files.GetInfo(), path);
    return restored;
}

void RecordFileState(const HistogramGroup& histograms, int state) { histograms.Enumeration("IndexFileStateOnLoad", state, 4); }
void RecordMethod(const HistogramGroup& histograms, int method) { histograms.Enumeration("IndexInitializeMethod", method, 3); }

IndexLoadResult LoadIndexOnWorker(const HistogramGroup& histograms, Time folder_last_modified, const FilePath& folder) {
    const FilePath index_path = SimpleIndexPath(folder);
    Time last_seen;
    IndexLoadResult loaded = ReadIndexFile(index_path, last_seen);
    const bool existed = PathExists(index_path);
    if (loaded.did_load && last_seen >= folder_last_modified) {
        FileInfo folder_facts, index_facts;
        GetFileInfo(folder, folder_facts);
        // Matters to the histogram alone; the file has already been accepted by the time the
        // caller gave.
        const bool is_younger = GetFileInfo(index_path, index_facts) && index_facts.last_modified >= folder_facts.last_modified;
        RecordFileState(histograms, is_younger ? 2 : 3);
        RecordMethod(histograms, 1);
        return loaded;
    }
    if (loaded.did_load || existed) RecordFileState(histograms, loaded.did_load ? 1 : 0);

    const TimeTicks began = TimeTicks::Now();
    loaded = RebuildIndexFromDirectory(folder);
    histograms.Time("IndexRestoreTime", TimeTicks::Now() - began, std::chrono::milliseconds(10), std::chrono::minutes(3));
    const auto count = int64_t(loaded.entries.size());
    histograms.Count("IndexEntriesRestored", count, 1, 1'000'000);
    RecordMethod(histograms, existed ? 0 : 2);
    if (!existed) histograms.Count("IndexCreatedEntryCount", count, 1, 1'000'000);
    return loaded;
}

}  // namespace

// ---- EntryMetadata ----

Time EntryMetadata::GetLastUsedTime() const {
    return last_used_seconds_ == 0 ? Time() : Time::UnixEpoch() + std::chrono::seconds(last_used_seconds_);
}

void EntryMetadata::SetLastUsedTime(Time time) {
    constexpr int64_t kFirst = 1, kLast = UINT32_MAX - 1;  // 0 is no time
    // Fractions of a second are lost here. A time at or before the epoch becomes 1, as 0 would
    // read back as no time at all.
    last_used_seconds_ = time.IsNull() ? 0 : uint32_t(std::clamp((time - Time::UnixEpoch()).InSeconds(), kFirst, kLast));
}

// An entry of 3 GB counts as 2147483647 bytes instead of turning negative.
void EntryMetadata::SetEntrySize(uint64_t size) { entry_size_ = int32_t(std::min<uint64_t>(size, INT32_MAX)); }

// ---- SimpleIndexFile ----

FilePath SimpleIndexPath(const FilePath& folder) { return IndexFolder(folder).AppendPathComponent("the-real-index"); }

SimpleIndexFile::SimpleIndexFile(std::shared_ptr<TaskRunner> cache_thread, std::shared_ptr<TaskRunner> worker_pool,
                                 HistogramGroup histograms, FilePath folder)
    : cache_thread_(std::move(cache_thread)),
      worker_pool_(std::move(worker_pool)),
      histograms_(std::move(histograms)),
      folder_(std::move(folder)) {}

void SimpleIndexFile::LoadIndexEntries(Time folder_last_modified, std::function<void(IndexLoadResult)> reply) {
    // Shared by both tasks: the worker fills it, and the reply, which runs after that, moves it
    // out, so no lock is needed. Histograms and folder are copied, since this object may be gone
    // by then.
    const auto loaded = std::make_shared<IndexLoadResult>();
    worker_pool_->PostTaskAndReply(
        [=, histograms = histograms_, folder = folder_] { *loaded = LoadIndexOnWorker(histograms, folder_last_modified, folder); },
        [=] { reply(std::move(*loaded)); });
}

void SimpleIndexFile::WriteToDisk(const EntrySet& entries, uint64_t cache_size, TimeTicks began) {
    // The count is taken now, together with the table, and compared on the cache thread; a
    // difference means that entries have come since.
    const auto is_complete = [added = added_entries_, before = added_entries_->load()] { return *added == before; };
    // Packed before the task is posted, because the caller's table may change as soon as this
    // returns. The lambda is mutable since the folder's time is still appended to the pickle.
    cache_thread_->PostTask([=, histograms = histograms_, folder = folder_, pickle = BuildIndexPickle(entries, cache_size)]() mutable {
        if (WriteIndexOnCacheThread(folder, pickle, is_complete))
            histograms.Time("IndexWriteToDiskTime.Foreground", TimeTicks::Now() - began);
    });
}

}  // namespace net
