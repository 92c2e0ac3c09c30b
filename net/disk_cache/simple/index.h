#pragma once
#include <unordered_set>

#include "net/base/net_errors.h"
#include "net/disk_cache/simple/index_file.h"
#include "net/runtime/timer.h"
#include "net/runtime/weak_ptr.h"

namespace net {

class SimpleIndexDelegate {
public:
    virtual ~SimpleIndexDelegate() = default;
    /// Must lead to `Remove` for each of them.
    virtual void DoomEntries(std::vector<uint64_t> entry_hashes, CompletionCallback callback) = 0;
};

/// The table of a cache's entries by the hashes of their keys: tells what exists without a look at the disk, and has the longest unused
/// ones doomed when all together become too large. It saves itself when it hasn't changed for a while.
///
/// Until its file is loaded it only knows what has happened since the start, and lets everything pass for existing. Lives on the network
/// thread.
class SimpleIndex {
public:
    SimpleIndex(SimpleIndexDelegate* delegate, HistogramGroup histograms, std::unique_ptr<SimpleIndexFile> file);
    ~SimpleIndex();  // whoever waits hears ERR_ABORTED

    void Initialize(Time folder_last_modified);
    void SetMaxSize(uint64_t bytes);  // 0 changes nothing
    uint64_t max_size() const { return max_size_; }
    bool initialized() const { return initialized_; }
    int ExecuteWhenReady(CompletionCallback callback);  // always later

    void Insert(uint64_t entry_hash);  // before any of its files exists
    void Remove(uint64_t entry_hash);
    bool Has(uint64_t entry_hash) const;
    bool TouchIfPresent(uint64_t entry_hash);
    bool UpdateEntrySize(uint64_t entry_hash, int64_t size);

    /// The end doesn't belong to the span; a null one means that there is none. Times are known in whole seconds: at the beginning, one
    /// too many may be found.
    std::vector<uint64_t> HashesUsedBetween(Time initial, Time end) const;
    std::vector<uint64_t> AllHashes() const { return HashesUsedBetween({}, {}); }
    size_t EntryCount() const { return entries_.size(); }

    void WriteToDisk();

private:
    void MergeInitializingSet(IndexLoadResult loaded);
    void PostponeWritingToDisk();
    void EvictIfNeeded();
    std::vector<uint64_t> SelectForEviction(uint64_t bytes, uint64_t& evicted) const;
    void OnEvictionDone(int result);
    void RecordSize(std::string_view name, uint64_t bytes) const;

    SimpleIndexDelegate* const delegate_;
    const HistogramGroup histograms_;
    const std::unique_ptr<SimpleIndexFile> index_file_;
    EntrySet entries_;
    uint64_t cache_size_ = 0;  // of all entries
    uint64_t max_size_ = 0;
    uint64_t high_watermark_ = 0, low_watermark_ = 0;  // where eviction begins and ends
    bool eviction_in_progress_ = false;
    TimeTicks eviction_start_;
    bool initialized_ = false;
    std::unordered_set<uint64_t> removed_entries_;  // until then
    std::vector<CompletionCallback> waiting_;
    TimeTicks last_write_;
    OneShotTimer write_timer_, load_timer_;
    WeakPtrMaker<SimpleIndex> weak_{this};
};

}  // namespace net
