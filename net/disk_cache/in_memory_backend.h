#pragma once
#include <unordered_map>

#include "net/disk_cache/in_memory_entry.h"

namespace net {

/// A cache that forgets everything when it ends. It answers at once. When it gets too large, what was used longest ago goes first, unless
/// somebody has it open.
class InMemoryBackend : public CacheBackend {
public:
    explicit InMemoryBackend(int32_t max_bytes, NetLog* net_log = nullptr);  // 0: a fiftieth of the memory, but at most 50 MiB
    ~InMemoryBackend() override;

    CacheType GetCacheType() const override { return CacheType::kMemory; }
    int GetEntryCount() const override { return int(entries_.size()); }
    CacheEntryResult OpenEntry(const std::string& key, CacheEntryCallback callback) override;
    CacheEntryResult CreateEntry(const std::string& key, CacheEntryCallback callback) override;
    int DoomEntry(const std::string& key, CompletionCallback callback) override;
    int DoomAllEntries(CompletionCallback callback) override;
    int DoomEntriesBetween(Time initial, Time end, CompletionCallback callback) override;
    int DoomEntriesSince(Time initial, CompletionCallback callback) override;
    std::unique_ptr<CacheIterator> CreateIterator() override;
    void GetStats(std::vector<std::pair<std::string, std::string>>&) override {}
    void OnExternalCacheHit(const std::string& key) override;

    // For its entries.
    InMemoryRankings<InMemoryEntry>& rankings() { return rankings_; }
    int LargestStream() const { return max_size_ / 8; }
    void OnSizeChanged(int old_size, int new_size);
    void Doom(InMemoryEntry& entry);

private:
    std::shared_ptr<InMemoryEntry> Find(const std::string& key) const;
    void Evict();

    const int32_t max_size_;
    NetLog* const net_log_;
    int64_t current_size_ = 0;  // with the keys
    InMemoryRankings<InMemoryEntry> rankings_;
    std::unordered_map<std::string, std::shared_ptr<InMemoryEntry>> entries_;
    WeakPtrMaker<InMemoryBackend> weak_{this};
};

}  // namespace net
