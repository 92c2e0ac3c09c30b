#pragma once
#include "net/disk_cache/blockfile/rankings.h"
#include "net/runtime/weak_ptr.h"

namespace net {

class BackendImpl;
class EntryImpl;

/// Keeps the cache within its size, and decides which list each entry is on. An entry that was never used again is evicted first, one that
/// was used ten times last; the HTTP cache remembers what it has evicted, so that what is fetched again counts as used. (Other caches have
/// one list.) It works in short slices, and waits while the cache is busy. Lives on the cache thread.
class Eviction {
public:
    explicit Eviction(BackendImpl& backend) : backend_(backend) {}

    void Init();
    void Stop();

    void TrimSoon();
    void TrimAll();

    void UpdateRank(EntryImpl& entry, bool modified);
    void NoteOpened(EntryImpl& entry);
    void NoteCreated(EntryImpl& entry);
    void NoteDoomed(EntryImpl& entry);
    void NoteDestroyed(EntryImpl& entry);

private:
    struct Slice;
    void TrimCache();
    std::shared_ptr<RankingsNode> TakeNext(std::shared_ptr<RankingsNode>& next, int list);
    void TrimList(int list, int64_t target, Slice& slice);
    bool TrimIsDue();
    void PostDelayedTrim();
    void RunDelayedTrim();
    int PickList();
    int PickListBySize(const std::shared_ptr<RankingsNode> (&oldest)[kListsWithData]) const;
    bool EvictOne(RankingsNode& node, bool is_emptying, int list);

    void TrimDeleted(bool is_emptying);
    void TrimDeletedSoon();
    bool PurgeDeletedRecord(RankingsNode& node);
    bool DeletedListOverLimit() const;

    void NoteEvictionForReports(EntryImpl& entry);
    void RecordListAges();
    EvictionControl& control() const;
    void Post(void (Eviction::*function)(), Duration delay = {});

    BackendImpl& backend_;
    int64_t max_size_ = 0;
    int trim_delays_ = 0;
    bool is_first_trim_ = true, is_trimming_ = false, is_trim_posted_ = false, is_delay_pending_ = false;
    WeakPtrMaker<Eviction> weak_{this};
};

}  // namespace net
