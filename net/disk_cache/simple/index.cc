/*
 * Keeps size and last use of each entry in memory and decides when to save and when to evict.
 * Initialize has the saved table loaded elsewhere; MergeInitializingSet then lays the changes made
 * meanwhile over it and lets the waiting callbacks go. Later changes start the save timer, and a
 * new size can also start an eviction, whose victims the delegate dooms and reports back through
 * Remove. Throughout, cache_size_ must equal the sum of the sizes in entries_, so whatever changes
 * one has to change the other.
 */
#include "net/disk_cache/simple/index.h"

#include <algorithm>

namespace net {

using namespace std::chrono_literals;

constexpr Duration kWriteToDiskDelay = 20s;
constexpr Duration kLoadAgainDelay = 1min;
constexpr uint64_t kEvictionMarginDivisor = 20;

SimpleIndex::SimpleIndex(SimpleIndexDelegate* delegate, HistogramGroup histograms, std::unique_ptr<SimpleIndexFile> file)
    : delegate_(delegate), histograms_(std::move(histograms)), index_file_(std::move(file)) {}

SimpleIndex::~SimpleIndex() {
    // They run right here, not as tasks; the list is emptied first, so that none of them can
    // disturb the loop.
    for (const auto& callback : std::exchange(waiting_, {})) callback(ERR_ABORTED);
}

// ---- Loading and saving ----

void SimpleIndex::Initialize(Time folder_last_modified) {
    // Bound to a weak pointer, as the index may be gone when the reply comes.
    index_file_->LoadIndexEntries(folder_last_modified, weak_.GetWeakPtr().Bind([=, this](IndexLoadResult loaded) {
        if (loaded.did_load) return MergeInitializingSet(std::move(loaded));
        // A table that lacks entries would hide them, and be saved for all launches to come.
        load_timer_.Start(kLoadAgainDelay, [=, this] { Initialize(folder_last_modified); });
    }));
}

/// What happened meanwhile is newer than what was loaded.
void SimpleIndex::MergeInitializingSet(IndexLoadResult loaded) {
    // Removals come first, then the live entries. One that was removed and inserted again is no
    // longer in removed_entries_, and survives either way.
    for (const uint64_t entry_hash : std::exchange(removed_entries_, {})) loaded.entries.erase(entry_hash);
    for (const auto& [entry_hash, metadata] : entries_) loaded.entries[entry_hash] = metadata;
    entries_ = std::move(loaded.entries);
    // Counted anew: so far the sum covered only what was touched since the start.
    cache_size_ = 0;
    for (const auto& [entry_hash, metadata] : entries_) cache_size_ += uint64_t(metadata.GetEntrySize());
    // Must precede the calls below: WriteToDisk would do nothing, and ExecuteWhenReady would queue
    // the callbacks again.
    initialized_ = true;
    if (loaded.flush_required) WriteToDisk();

    histograms_.Count("IndexInitializationWaiters", int64_t(waiting_.size()), 0, 100, 20);
    for (auto& callback : std::exchange(waiting_, {})) ExecuteWhenReady(std::move(callback));
}

int SimpleIndex::ExecuteWhenReady(CompletionCallback callback) {
    if (initialized_)
        GetCurrentThreadTaskRunner()->PostTask([callback = std::move(callback)] { callback(OK); });
    else
        waiting_.push_back(std::move(callback));
    return ERR_IO_PENDING;
}

void SimpleIndex::PostponeWritingToDisk() {
    // Each change starts the delay anew, so a burst of them ends in one save. Before loading, a
    // save would replace the full table with a partial one.
    if (initialized_) write_timer_.Start(kWriteToDiskDelay, [this] { WriteToDisk(); });
}

void SimpleIndex::WriteToDisk() {
    if (!initialized_) return;
    histograms_.Count("IndexNumEntriesOnWrite", int64_t(entries_.size()), 0, 100'000);
    const TimeTicks now = TimeTicks::Now();
    if (!last_write_.IsNull()) histograms_.Time("IndexWriteInterval.Foreground", now - last_write_, 10ms, 3min);
    last_write_ = now;
    index_file_->WriteToDisk(entries_, cache_size_, now);
}

// ---- Entries ----

void SimpleIndex::Insert(uint64_t entry_hash) {
    // An entry already there keeps its size and time. A new one has size 0 until UpdateEntrySize,
    // so cache_size_ stays right.
    entries_.try_emplace(entry_hash, Time::Now(), 0);
    index_file_->OnEntryAdded();
    removed_entries_.erase(entry_hash);
    PostponeWritingToDisk();
}

void SimpleIndex::Remove(uint64_t entry_hash) {
    const auto found = entries_.find(entry_hash);
    if (found != entries_.end()) {
        cache_size_ -= uint64_t(found->second.GetEntrySize());
        entries_.erase(found);
    }
    // Noted even if the entry is unknown here, since the file being loaded may list it.
    if (!initialized_) removed_entries_.insert(entry_hash);
    PostponeWritingToDisk();
}

// Before loading, even an entry just removed counts as present.
bool SimpleIndex::Has(uint64_t entry_hash) const { return !initialized_ || entries_.contains(entry_hash); }

bool SimpleIndex::TouchIfPresent(uint64_t entry_hash) {
    const auto found = entries_.find(entry_hash);
    if (found == entries_.end()) return !initialized_;
    found->second.SetLastUsedTime(Time::Now());
    PostponeWritingToDisk();
    return true;
}

bool SimpleIndex::UpdateEntrySize(uint64_t entry_hash, int64_t size) {
    const auto found = entries_.find(entry_hash);
    if (found == entries_.end()) return false;
    EntryMetadata& metadata = found->second;
    cache_size_ -= uint64_t(metadata.GetEntrySize());
    // The size is capped when stored. The sum therefore takes what GetEntrySize gives back, not
    // the argument, or later subtractions wouldn't match.
    metadata.SetEntrySize(uint64_t(std::max<int64_t>(size, 0)));
    cache_size_ += uint64_t(metadata.GetEntrySize());
    PostponeWritingToDisk();
    EvictIfNeeded();
    return true;
}

std::vector<uint64_t> SimpleIndex::HashesUsedBetween(Time initial, Time end) const {
    // A use at 10.7 s is stored as 10 s; a span that begins at 10.5 s finds it only because the
    // search starts at 9.5 s.
    const Time lower = initial.IsNull() ? Time() : initial - 1s;
    const Time upper = end.IsNull() ? Time::Max() : end;
    std::vector<uint64_t> found;
    for (const auto& [entry_hash, metadata] : entries_)
        if (lower <= metadata.GetLastUsedTime() && metadata.GetLastUsedTime() < upper) found.push_back(entry_hash);
    return found;
}

// ---- Eviction ----

void SimpleIndex::SetMaxSize(uint64_t bytes) {
    if (bytes == 0) return;
    // For 100 MB the margin is 5 MB: eviction begins above 95 MB and aims at 90 MB, so that not
    // every small write starts another. Until a size is set both marks are 0, and any data at all
    // would start one.
    const uint64_t margin = bytes / kEvictionMarginDivisor;
    max_size_ = bytes;
    high_watermark_ = bytes - margin;
    low_watermark_ = bytes - 2 * margin;
}

void SimpleIndex::EvictIfNeeded() {
    // The total sinks only as the delegate removes entries; a second round before that would
    // choose the same ones again.
    if (eviction_in_progress_ || cache_size_ <= high_watermark_) return;
    eviction_in_progress_ = true;
    eviction_start_ = TimeTicks::Now();
    RecordSize("Eviction.CacheSizeOnStart2", cache_size_);
    RecordSize("Eviction.MaxCacheSizeOnStart2", max_size_);
    uint64_t evicted = 0;
    auto selected = SelectForEviction(cache_size_ - low_watermark_, evicted);
    histograms_.Count("Eviction.EntryCount", int64_t(selected.size()), 1, 1'000'000);
    histograms_.Time("Eviction.TimeToSelectEntries", TimeTicks::Now() - eviction_start_);
    RecordSize("Eviction.SizeOfEvicted2", evicted);
    delegate_->DoomEntries(std::move(selected), weak_.GetWeakPtr().Bind([this](int result) { OnEvictionDone(result); }));
}

/// The longest unused ones, until they are so large.
std::vector<uint64_t> SimpleIndex::SelectForEviction(uint64_t bytes, uint64_t& evicted) const {
    std::vector<std::pair<Time, uint64_t>> by_age;
    by_age.reserve(entries_.size());
    for (const auto& [entry_hash, metadata] : entries_) by_age.emplace_back(metadata.GetLastUsedTime(), entry_hash);
    // Sorts by time, then by hash where the seconds are equal.
    std::sort(by_age.begin(), by_age.end());
    std::vector<uint64_t> selected;
    // Adds to the caller's count, which must start at 0. The last pick may overshoot: with 6 MB
    // wanted, entries of 4 and 3 MB are both taken.
    for (auto next = by_age.begin(); next != by_age.end() && evicted < bytes; ++next) {
        evicted += uint64_t(entries_.at(next->second).GetEntrySize());
        selected.push_back(next->second);
    }
    return selected;
}

void SimpleIndex::OnEvictionDone(int result) {
    // Cleared after a failure as well, so the next size update can try again.
    eviction_in_progress_ = false;
    histograms_.Boolean("Eviction.Result", result == OK);
    histograms_.Time("Eviction.TimeToDone", TimeTicks::Now() - eviction_start_);
    RecordSize("Eviction.SizeWhenDone2", cache_size_);
}

void SimpleIndex::RecordSize(std::string_view name, uint64_t bytes) const {
    histograms_.Count(name, int64_t(bytes / 1024), 1'000, 500'000);
}

}  // namespace net
