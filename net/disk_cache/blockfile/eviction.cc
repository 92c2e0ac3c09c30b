#include "net/disk_cache/blockfile/eviction.h"

#include "net/disk_cache/blockfile/backend_impl.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

constexpr int64_t kCleanUpMargin = 1 << 20;
constexpr int64_t kFallingBehind = 20 << 20;  // so far over its size, the cache is trimmed however busy it is
constexpr int kMostTrimDelays = 60;
constexpr Duration kTrimDelay = std::chrono::seconds(1);
constexpr int kMostInSlice = 20;
constexpr Duration kLongestSlice = std::chrono::milliseconds(20);
constexpr int kHighReuse = 10;
constexpr int kTargetHours = 168;  // that an entry may lie in the first list; twice as long in each further one

const HistogramSite kTrimDelays = HistogramSite::Counts("DiskCache.TrimDelays");

struct Eviction::Slice {
    const bool is_emptying;
    const TimeTicks began = TimeTicks::Now();
    int evicted = 0;

    bool IsOver() const { return !is_emptying && (evicted > kMostInSlice || TimeTicks::Now() - began > kLongestSlice); }
};

static int ListForEntry(EntryImpl& entry) {
    const int reuse_count = entry.record()->reuse_count;
    if (reuse_count == 0) return kNoUse;
    return reuse_count < kHighReuse ? kLowUse : kHighUse;
}

EvictionControl& Eviction::control() const { return backend_.header().eviction; }

void Eviction::Init() {
    Stop();
    max_size_ = std::max<int64_t>(backend_.max_size() - kCleanUpMargin, 0);
    trim_delays_ = 0;
    is_first_trim_ = true;
    is_trimming_ = is_trim_posted_ = is_delay_pending_ = false;
}

void Eviction::Stop() {
    is_trimming_ = true;
    weak_.InvalidateWeakPtrs();
}

void Eviction::Post(void (Eviction::*function)(), Duration delay) {
    GetCurrentThreadTaskRunner()->PostDelayedTask(weak_.GetWeakPtr().Bind([this, function] { (this->*function)(); }), delay);
}

// ---- Trimming ----

void Eviction::TrimSoon() {
    if (!std::exchange(is_trim_posted_, true)) Post(&Eviction::TrimCache);
}

void Eviction::TrimCache() {
    is_trim_posted_ = false;
    if (backend_.IsDisabled() || is_trimming_) return;
    if (!TrimIsDue()) return PostDelayedTrim();

    is_trimming_ = true;
    const bool ranks_by_reuse = backend_.RanksByReuse();
    Slice slice{false};
    TrimList(ranks_by_reuse ? PickList() : kNoUse, max_size_, slice);
    if (ranks_by_reuse && DeletedListOverLimit()) Post(&Eviction::TrimDeletedSoon);
    backend_.histograms().Time(ranks_by_reuse ? "TotalTrimTimeV2" : "TotalTrimTimeV1", slice.began);
    backend_.histograms().Count(ranks_by_reuse ? "TrimItemsV2" : "TrimItemsV1", slice.evicted);
    is_trimming_ = false;
}

void Eviction::TrimAll() {
    if (backend_.IsDisabled() || is_trimming_) return;
    is_trimming_ = true;
    const bool ranks_by_reuse = backend_.RanksByReuse();
    Slice slice{true};
    for (int list = 0; list < (ranks_by_reuse ? kListsWithData : 1); ++list) TrimList(list, -1, slice);
    if (ranks_by_reuse) TrimDeleted(true);
    backend_.histograms().Time(ranks_by_reuse ? "TotalClearTimeV2" : "TotalClearTimeV1", slice.began);
    backend_.histograms().Count(ranks_by_reuse ? "TrimItemsV2" : "TrimItemsV1", slice.evicted);
    is_trimming_ = false;
}

/// Gives the node, and moves on to the one that was used after it. That may have been broken, and have gone with the last one: then the
/// walk begins anew.
std::shared_ptr<RankingsNode> Eviction::TakeNext(std::shared_ptr<RankingsNode>& next, int list) {
    if (next && !Rankings::IsOnList(*next)) next = backend_.rankings().StepNewer(nullptr, list);
    return next ? std::exchange(next, backend_.rankings().StepNewer(next.get(), list)) : nullptr;
}

/// From the oldest on. An entry in use stays, unless all have to go.
void Eviction::TrimList(int list, int64_t target, Slice& slice) {
    auto next = backend_.rankings().StepNewer(nullptr, list);
    while (slice.is_emptying || backend_.header().stored_bytes > target) {
        const auto node = TakeNext(next, list);
        if (!node) return;
        if ((slice.is_emptying || !backend_.FindOpenEntry(*node)) && EvictOne(*node, slice.is_emptying, list)) ++slice.evicted;
        if (backend_.IsDisabled()) return;
        if (slice.IsOver()) return TrimSoon();
    }
}

bool Eviction::TrimIsDue() {
    if (backend_.header().stored_bytes <= max_size_ + kFallingBehind && trim_delays_ < kMostTrimDelays && backend_.UnderLoad())
        return false;
    kTrimDelays.Add(trim_delays_);
    trim_delays_ = 0;
    return true;
}

void Eviction::PostDelayedTrim() {
    if (std::exchange(is_delay_pending_, true)) return;
    ++trim_delays_;
    Post(&Eviction::RunDelayedTrim, kTrimDelay);
}

void Eviction::RunDelayedTrim() {
    is_delay_pending_ = false;
    if (!backend_.IsDisabled()) TrimCache();
}

static bool OlderThanTarget(const std::shared_ptr<RankingsNode>& node, int list) {
    if (!node) return false;
    const Time used = Time::FromMicroseconds((*node)->used_time);
    return (Time::Now() - used).InHours() > kTargetHours << list;
}

int Eviction::PickList() {
    std::shared_ptr<RankingsNode> oldest[kListsWithData];
    int chosen = -1;
    for (int list = 0; list < kListsWithData; ++list) {
        oldest[list] = backend_.rankings().StepNewer(nullptr, list);
        if (OlderThanTarget(oldest[list], list)) chosen = list;
    }
    return chosen >= 0 ? chosen : PickListBySize(oldest);
}

int Eviction::PickListBySize(const std::shared_ptr<RankingsNode> (&oldest)[kListsWithData]) const {
    const auto& sizes = control().list_sizes;
    const int data_entries = backend_.header().entry_count - sizes[kDeleted];
    if (sizes[kNoUse] > data_entries / 3) return kNoUse;
    const int list = sizes[kLowUse] > data_entries / 3 ? kLowUse : kHighUse;
    return !OlderThanTarget(oldest[list], kNoUse) && sizes[kNoUse] > data_entries / 10 ? kNoUse : list;
}

bool Eviction::EvictOne(RankingsNode& node, bool is_emptying, int list) {
    const EntryRef entry = backend_.EntryFromRankings(node, list);
    if (!entry) return false;
    RecordWebFontUse(entry->GetKey(), "Evict", entry->record()->reuse_count, Time::FromMicroseconds(entry->record()->created));
    NoteEvictionForReports(*entry);
    if (is_emptying || !backend_.RanksByReuse()) {
        entry->DoomOnCacheThread();
    } else {
        entry->FreeEntryStorage(false);
        backend_.rankings().Remove(entry->node(), ListForEntry(*entry));
        entry->record()->entry_state = kStateEvicted;
        entry->record().Store();
        if (!backend_.IsDisabled()) backend_.rankings().Insert(entry->node(), true, kDeleted);
    }
    if (!is_emptying) backend_.OnStatsEvent(CacheStats::kTrimEntry);
    return true;
}

// ---- What is left of evicted entries ----

void Eviction::TrimDeletedSoon() { TrimDeleted(false); }

void Eviction::TrimDeleted(bool is_emptying) {
    if (backend_.IsDisabled()) return;
    const TimeTicks began = TimeTicks::Now();
    int removed = 0;
    auto next = backend_.rankings().StepNewer(nullptr, kDeleted);
    while (is_emptying || (removed < kMostInSlice && TimeTicks::Now() - began < kLongestSlice)) {
        const auto node = TakeNext(next, kDeleted);
        if (!node) break;
        if (PurgeDeletedRecord(*node)) ++removed;
        if (backend_.IsDisabled()) return;
    }
    if (removed && !is_emptying && DeletedListOverLimit()) Post(&Eviction::TrimDeletedSoon);
    backend_.histograms().Time("TotalTrimDeletedTime", began);
    backend_.histograms().Count("TrimDeletedItems", removed);
}

bool Eviction::PurgeDeletedRecord(RankingsNode& node) {
    const EntryRef entry = backend_.EntryFromRankings(node, kDeleted);
    if (!entry) return false;
    const bool is_new = entry->record()->entry_state != kStateDoomed;
    entry->record()->entry_state = kStateDoomed;
    entry->DoomOnCacheThread();
    return is_new;
}

bool Eviction::DeletedListOverLimit() const {
    const int64_t entries = backend_.header().entry_count, load = entries * 100 / backend_.TableSize();
    return control().list_sizes[kDeleted] > (load < 25 ? entries * 2 / 5 : entries / 4);
}

// ---- Which list an entry is on ----

void Eviction::UpdateRank(EntryImpl& entry, bool modified) {
    backend_.rankings().UpdateRank(entry.node(), modified, backend_.RanksByReuse() ? ListForEntry(entry) : kNoUse);
}

void Eviction::NoteOpened(EntryImpl& entry) {
    int32_t& reuse_count = entry.record()->reuse_count;
    if (!backend_.RanksByReuse() || reuse_count == INT32_MAX) return;
    const int old_list = ListForEntry(entry);
    ++reuse_count;
    entry.record().MarkModified();
    if (ListForEntry(entry) == old_list) return;
    backend_.rankings().Remove(entry.node(), old_list);
    if (!backend_.IsDisabled()) backend_.rankings().Insert(entry.node(), false, ListForEntry(entry));
    entry.record().Store();
}

void Eviction::NoteCreated(EntryImpl& entry) {
    EntryRecord& record = *entry.record();
    if (backend_.RanksByReuse() && record.entry_state == kStateEvicted) {  // it is back
        const bool was_refetched_often = record.refetch_count == INT32_MAX || ++record.refetch_count > kHighReuse;
        if (was_refetched_often && record.reuse_count < kHighReuse)
            record.reuse_count = kHighReuse;
        else if (record.reuse_count < INT32_MAX)
            ++record.reuse_count;
        record.entry_state = kStateLive;
        entry.record().Store();
        backend_.rankings().Remove(entry.node(), kDeleted);
        if (backend_.IsDisabled()) return;
    }
    backend_.rankings().Insert(entry.node(), true, backend_.RanksByReuse() ? ListForEntry(entry) : kNoUse);
}

void Eviction::NoteDoomed(EntryImpl& entry) {
    if (!backend_.RanksByReuse()) {
        if (!entry.NodeDetached()) backend_.rankings().Remove(entry.node(), kNoUse);
        return;
    }
    if (entry.record()->entry_state != kStateLive) return;
    if (!entry.NodeDetached()) backend_.rankings().Remove(entry.node(), ListForEntry(entry));
    entry.record()->entry_state = kStateDoomed;
    entry.record().Store();
    if (!entry.NodeDetached() && !backend_.IsDisabled()) backend_.rankings().Insert(entry.node(), true, kDeleted);
}

void Eviction::NoteDestroyed(EntryImpl& entry) {
    if (backend_.RanksByReuse() && !entry.NodeDetached()) backend_.rankings().Remove(entry.node(), kDeleted);
}

// ---- Reports ----

void Eviction::NoteEvictionForReports(EntryImpl& entry) {
    if (!std::exchange(is_first_trim_, false)) return;
    if (backend_.ReportDue()) {
        backend_.histograms().Count("TrimAge", (Time::Now() - entry.LastUsed()).InHours(), CacheHistograms::kTenThousand);
        RecordListAges();
    }
    if (control().full_flag) return;
    control().full_flag = 1;
    auto& creation_time = backend_.header().creation_time;
    if (creation_time != 0)
        backend_.ReportFirstFill();
    else  // an old file: as old as the field is
        creation_time = Time::FromCalendarFields({.year = 2009, .month = 3, .day_of_month = 1}, true).InMicroseconds();
}

void Eviction::RecordListAges() {
    if (!backend_.RanksByReuse()) return;
    constexpr std::pair<int, const char*> lists[] = {
        {kNoUse, "NoUseAge"}, {kLowUse, "LowUseAge"}, {kHighUse, "HighUseAge"}, {kDeleted, "DeletedAge"}};
    for (const auto& [list, name] : lists)
        if (const auto oldest = backend_.rankings().StepNewer(nullptr, list)) {
            const Time used = Time::FromMicroseconds((*oldest)->used_time);
            backend_.histograms().Count(name, (Time::Now() - used).InHours(), CacheHistograms::kTenThousand);
        }
}

}  // namespace net
