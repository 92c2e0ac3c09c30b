#pragma once
#include <atomic>
#include <unordered_map>

#include "net/disk_cache/histogram_group.h"
#include "net/runtime/files/file_path.h"
#include "net/runtime/pickle.h"
#include "net/runtime/task_runner.h"

namespace net {

/// What is known of an entry without looking at its files. There may be very many, so it is small.
class EntryMetadata {
public:
    EntryMetadata() = default;
    EntryMetadata(Time last_used, uint64_t size) {
        SetLastUsedTime(last_used);
        SetEntrySize(size);
    }
    Time GetLastUsedTime() const;     // in whole seconds; null if it isn't known
    void SetLastUsedTime(Time time);  // the nearest that can be stored
    int64_t GetEntrySize() const { return entry_size_; }
    void SetEntrySize(uint64_t size);  // the same

private:
    uint32_t last_used_seconds_ = 0;  // since 1970
    int32_t entry_size_ = 0;
};

/// By the hashes of their keys.
using EntrySet = std::unordered_map<uint64_t, EntryMetadata>;

struct IndexLoadResult {
    bool did_load = false;
    EntrySet entries = {};
    bool flush_required = false;  // they were gathered from the folder
};

/// Keeps the table of all entries in a file. Saves run on the cache thread, loads on workers; everything is called on the network thread.
///
/// The file tells when the cache's folder was last changed. A folder that has changed since has other entries, and is searched for them.
class SimpleIndexFile {
public:
    SimpleIndexFile(std::shared_ptr<TaskRunner> cache_thread, std::shared_ptr<TaskRunner> worker_pool, HistogramGroup histograms,
                    FilePath folder);

    void LoadIndexEntries(Time folder_last_modified, std::function<void(IndexLoadResult)> reply);
    void WriteToDisk(const EntrySet& entries, uint64_t cache_size, TimeTicks began);
    /// Until the next save, no file of the index may pass for a complete one.
    void OnEntryAdded() { ++*added_entries_; }

private:
    const std::shared_ptr<TaskRunner> cache_thread_, worker_pool_;
    const HistogramGroup histograms_;
    const FilePath folder_;
    const std::shared_ptr<std::atomic<uint32_t>> added_entries_ = std::make_shared<std::atomic<uint32_t>>(0);
};

FilePath SimpleIndexPath(const FilePath& folder);

}  // namespace net
