#pragma once
#include <unordered_map>

#include "net/disk_cache/blockfile/block_files.h"
#include "net/disk_cache/blockfile/cache_stats.h"
#include "net/disk_cache/blockfile/entry_impl.h"
#include "net/disk_cache/blockfile/eviction.h"
#include "net/disk_cache/disk_cache.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/timer.h"

namespace net {

/// Why the cache gave something up; "DiskCache.0.Error" counts them.
enum BackendError : int {
    kNoBackendError = 0,
    kErrorIndexCheck = -1,
    kErrorInvalidEntry = -6,
    kErrorInvalidAddress = -7,
    kErrorBrokenLists = -8,
    kErrorReadFailure = -10,
    kErrorNotClosed = -11,
    kErrorStorage = -12,
    kErrorAllDoomed = -14,
    kErrorEmptyCache = -15,
};

/// What tests choose for themselves.
struct BlockFileOptions {
    uint32_t mask = 0;                     // of the hash table's slots; 0: all of them
    std::optional<bool> ranks_by_reuse{};  // else only the HTTP cache does
    bool delays_trimming = true;           // while it is busy, or has just started
    bool buffers_writes = true;            // beyond the first 16 kB of a stream
};

/// A walk from the newest entry to the oldest, over all lists.
struct EnumerationPosition {
    bool has_begun = false;
    int64_t last_time = INT64_MAX;
    struct Next {
        std::shared_ptr<RankingsNode> node;
        int64_t used_time = 0;  // then; if it has changed since, the place in the list is lost
    } next[kListsWithData];
};

/// The block-file cache itself, on the cache thread; BlockFileBackend is its face on the network thread.
///
/// The index leads from the hash of a key to a chain of entries. Whatever is found broken on the way is cut out of its chain; a broken list
/// or a store that fails where nothing may be lost gives up the whole cache: once no entry is in use, it begins anew, empty.
class BackendImpl : public std::enable_shared_from_this<BackendImpl>, private MessageLoop::DestructionObserver {
public:
    BackendImpl(const CacheBackendSettings& settings, const BlockFileOptions& options);
    static int32_t CappedMaxBytes(int32_t max_bytes);

    int GetEntryCount() const { return visible_entries_; }  // on any thread

    int SyncInit();
    /// Entries that are still held can do nothing any more. It comes by itself when the thread ends.
    void Shutdown();

    // ---- What its users ask for; null when there is no entry ----

    EntryRef OpenEntryByKey(const std::string& key);
    EntryRef CreateEntryByKey(const std::string& key);
    EntryRef NextEnumeratedEntry(EnumerationPosition& position);
    int CacheThreadDoom(const std::string& key);
    int CacheThreadDoomAll();
    int CacheThreadDoomBetween(Time initial, Time end);
    void CacheThreadExternalHit(const std::string& key);
    void GetStats(std::vector<std::pair<std::string, std::string>>& items) const;

    // ---- For its entries, lists and eviction ----

    bool IsDisabled() const;
    bool IsReadOnly() const { return settings_.type == CacheType::kApplication; }
    bool RanksByReuse() const { return ranks_by_reuse_; }
    const std::shared_ptr<TaskRunner>& cache_thread() const { return settings_.cache_thread; }
    Rankings& rankings() { return rankings_; }
    FileIOController& file_io() { return file_io_; }
    const CacheHistograms& histograms() const { return histograms_; }
    IndexFileHeader& header() { return *header_; }
    uint32_t TableSize() const { return mask_ + 1; }
    int32_t max_size() const { return max_size_; }
    int32_t CurrentRunId() const { return header_->run_id; }
    bool UnderLoad() const;
    void CriticalError(BackendError error);

    EntryRef EntryFromRankings(RankingsNode& node, int list);
    EntryImpl* FindOpenEntry(const RankingsNode& node) const;
    void UnlinkAndDoom(EntryImpl& entry);
    void ForgetDeletedEntry(EntryImpl& entry);
    void ForgetOpenEntry(CellAddress address) { open_entries_.erase(address.value()); }
    void OnEntryReleased();
    void RefreshRank(EntryImpl& entry, bool modified);
    void RelinkRecoveredEntry(RankingsNode& node);
    void PublishEntryCount();

    // Storage of any size, in a cell or a file of its own.
    int32_t StreamSizeLimit() const;
    CellAddress AllocateStorage(int64_t size);
    void DeleteStorage(CellAddress address);
    std::shared_ptr<CacheFile> FileForCell(CellAddress address);
    bool HasExternalFile(CellAddress address, int64_t size) const;  // with so many bytes
    std::shared_ptr<MappedCacheFile> BlockFileFor(CellAddress address);
    void DeleteBlock(CellAddress address);

    void AdjustStoredBytes(int64_t old_size, int64_t new_size);
    void NoteOversizedRequest(int64_t size) { stats_.MoveSizeBucket(0, size); }
    bool ReserveBufferBytes(int64_t current, int64_t wanted);
    void ReleaseBufferBytes(int64_t count) { buffer_bytes_ -= count; }
    void IncrementPendingIO() { ++pending_io_; }
    void DecrementPendingIO() { --pending_io_; }
    void AddTransferredBytes(int64_t count) { interval_bytes_ += count; }

    void OnStatsEvent(CacheStats::Counter counter) { stats_.OnStatsEvent(counter); }
    bool ReportDue();
    void ReportFirstFill();

private:
    struct ChainPlace {
        EntryRef entry;   // the one that was wanted
        EntryRef parent;  // the one before it, or the last; null: the slot in the table
        bool is_readable = true;
    };

    void WillDestroyCurrentLoop() override { Shutdown(); }
    int OpenIndexFile(bool& is_new);
    bool CreateIndexFile(File& file);
    bool CheckIndexFile();
    bool CheckExperiment(bool is_new);
    void ChooseMaxSize(int32_t table_length);
    void RecordError(BackendError error) const { histograms_.Error("Error", -error); }
    void CloseForRestart();
    void RebuildCache(bool is_broken);
    void PostRebuild();

    Ordered<CellAddress>& Slot(uint32_t hash) { return header_->Table()[hash & mask_]; }
    ChainPlace MatchEntry(uint32_t hash, const std::function<bool(EntryImpl&)>& is_wanted);
    ChainPlace MatchEntry(const std::string& key, uint32_t hash);
    void SetLink(uint32_t hash, const EntryRef& parent, CellAddress address);
    EntryRef NewEntry(CellAddress address, BackendError& error);
    EntryRef ReviveEntry(const EntryRef& entry);
    void DiscardInvalidEntry(EntryImpl& entry);
    void ChangeEntryCount(int difference);
    void TrimIfFull();
    std::shared_ptr<RankingsNode> FirstNotNewerThan(int64_t time, int list);

    FilePath ExternalFileName(CellAddress address) const;
    CellAddress NewExternalFile();

    bool LoadStats();
    void SaveStats();
    void ReportSizes();
    void ReportUsage();
    void ReportListSizes(const std::string& prefix) const;
    void OnTimerTick();
    void RecordOpen(bool is_hit, TimeTicks began) const;
    int64_t HoursOfUse() const { return stats_.CounterValue(CacheStats::kTimer) / 120; }

    std::shared_ptr<BackendImpl> until_shutdown_;  // keeps this alive
    CacheBackendSettings settings_;
    const BlockFileOptions options_;
    const CacheHistograms histograms_;

    std::shared_ptr<MappedCacheFile> index_;
    IndexFileHeader* header_ = nullptr;  // in the index
    BlockFiles block_files_;
    Rankings rankings_{*this};
    Eviction eviction_{*this};
    FileIOController file_io_;
    std::unordered_map<uint32_t, std::shared_ptr<EntryImpl>> open_entries_;  // by their address

    uint32_t mask_ = 0;
    int32_t max_size_ = 0;
    bool ranks_by_reuse_ = false;
    bool is_initialised_ = false, has_started_before_ = false, is_disabled_ = true;
    std::atomic<int> visible_entries_ = 0;

    // How busy it is
    int pending_io_ = 0;
    int64_t buffer_bytes_ = 0;
    int max_refs_ = 0;
    int interval_entries_ = 0;
    int64_t interval_bytes_ = 0;
    bool has_user_load_ = false;
    int up_ticks_ = 0;

    CacheStats stats_;
    std::optional<bool> is_report_due_;
    bool is_first_tick_ = true;
    std::unique_ptr<RepeatingTimer> timer_;
};

}  // namespace net
