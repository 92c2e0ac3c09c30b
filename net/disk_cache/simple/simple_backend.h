#pragma once
#include <unordered_map>

#include "net/disk_cache/simple/index.h"
#include "net/disk_cache/simple/simple_entry.h"

namespace net {

/// A cache that has a few files for each entry, and keeps a table of all entries in memory: what isn't there costs no look at the disk,
/// and entries don't wait for each other. What was written is safe once its entry is closed; an entry that was being written when the
/// program was killed is gone.
///
/// It answers before its table is loaded. When it is destroyed, its entries finish their work by themselves, as long as the thread has its
/// message loop; the next cache in the same folder waits for them.
class SimpleBackendImpl : public FileCacheBackend, private SimpleIndexDelegate {
public:
    explicit SimpleBackendImpl(const CacheBackendSettings& settings);
    ~SimpleBackendImpl() override;
    int Init(CompletionCallback callback) override;

    CacheType GetCacheType() const override { return CacheType::kHttp; }  // whatever it was made for
    int GetEntryCount() const override { return int(index_->EntryCount()); }
    CacheEntryResult OpenEntry(const std::string& key, CacheEntryCallback callback) override;
    CacheEntryResult CreateEntry(const std::string& key, CacheEntryCallback callback) override;
    int DoomEntry(const std::string& key, CompletionCallback callback) override;
    int DoomAllEntries(CompletionCallback callback) override { return DoomEntriesBetween({}, {}, std::move(callback)); }
    int DoomEntriesBetween(Time initial, Time end, CompletionCallback callback) override;
    int DoomEntriesSince(Time initial, CompletionCallback callback) override {
        return DoomEntriesBetween(initial, {}, std::move(callback));
    }
    std::unique_ptr<CacheIterator> CreateIterator() override;
    void GetStats(std::vector<std::pair<std::string, std::string>>& stats) override;
    void OnExternalCacheHit(const std::string& key) override;

    // For entries and iterators.
    SimpleIndex& index() const { return *index_; }
    int64_t MaxEntryFileSize() const { return int64_t(index_->max_size() / 8); }  // of one stream
    /// Until the end, other operations on entries of this hash wait.
    void NoteDoomStarted(uint64_t entry_hash) { entries_pending_doom_.try_emplace(entry_hash); }
    void NoteDoomFinished(uint64_t entry_hash);
    CacheEntryResult OpenEntryByHash(uint64_t entry_hash, CacheEntryCallback callback);

private:
    friend SimpleEntryImpl;  // which takes over how the cache works
    struct DirectoryCheckResult {
        int result = ERR_FAILED;
        Time last_modified = {};
        uint64_t maximum_size = 0;
    };

    static DirectoryCheckResult PrepareCacheDirectory(const FilePath& path, int32_t suggested_maximum);
    void OnCacheDirectoryReady(const CompletionCallback& callback, const DirectoryCheckResult& checked);
    void RecordDescriptorLimits() const;

    void DoomOtherKey(uint64_t entry_hash, const std::string& key);
    std::shared_ptr<SimpleEntryImpl> FindOrCreateActiveEntry(uint64_t entry_hash, const std::string* key);
    /// Whether the operation has to wait for a doom.
    bool Defer(uint64_t entry_hash, Closure operation);
    int DoomEntryByHash(uint64_t entry_hash, CompletionCallback callback);
    void DoomEntries(std::vector<uint64_t> entry_hashes, CompletionCallback callback) override;
    void OnMassDoomDone(const std::vector<uint64_t>& entry_hashes, const CompletionCallback& callback, int result);

    const CacheBackendSettings settings_;
    const HistogramGroup histograms_;
    std::shared_ptr<TaskRunner> worker_pool_;
    std::shared_ptr<FolderHold> folder_hold_;
    std::unique_ptr<SimpleIndex> index_;
    std::unordered_map<uint64_t, SimpleEntryImpl*> active_entries_;            // by the hash of the key; each takes itself out
    std::unordered_map<uint64_t, std::vector<Closure>> entries_pending_doom_;  // with what waits for that
    WeakPtrMaker<SimpleBackendImpl> weak_{this};
};

/// For a DefaultCacheBackendFactory.
FileCacheBackendMaker SimpleCacheMaker();

}  // namespace net
