/*
 * Runs a disk cache around a memory-mapped index, whose header holds the counters and whose table
 * holds one chain of entries per slot. A key's hash picks the slot, MatchEntry walks the chain,
 * and NewEntry turns each address into an EntryImpl that its users share through open_entries_.
 * Creating, dooming and ranking change the chain, the eviction lists and the counters together.
 * SyncInit must succeed before other calls are of use, and Shutdown ends what it began. After a
 * critical error the methods give up early, and the cache is built anew once no entry is open.
 */
#include "net/disk_cache/blockfile/backend_impl.h"

#include <unordered_set>

#include "net/disk_cache/cache_util.h"
#include "net/runtime/files/file_util.h"
#include "net/runtime/metrics/field_trial.h"
#include "net/runtime/system.h"
#include "platform/base/format.h"

namespace net {

// Even with the tolerated excess added this gives 2016621362, which is below INT32_MAX and so
// within what the 32-bit stored_bytes can hold.
constexpr int32_t kLargestMaxSize = 1932735282;
constexpr int32_t kBytesPerSlot = 3662;          // that a table is made for
constexpr int64_t kToleratedExcess = 80 << 20;   // over the maximum, at the start
constexpr int64_t kTrimAtOnceExcess = 20 << 20;  // over the maximum, while the program starts
constexpr int kTicksBeforeTrimming = 10;         // the program has just started, and has better things to do
constexpr int kPendingIOLoad = 5;
constexpr int64_t kLargestBufferBudget = 30 << 20;
constexpr auto kTickInterval = std::chrono::seconds(30);

// These numbers are kept in the header of the index file, so a value that is in use must not get
// another meaning.
enum ExperimentId : int32_t { kNoExperiment = 0, kDiscardedExperiment = 3, kOtherDiscardedExperiment = 4, kControlGroup = 15 };

BackendImpl::BackendImpl(const CacheBackendSettings& settings, const BlockFileOptions& options)
    : settings_(settings),
      options_(options),
      histograms_(int(settings.type)),
      block_files_(settings.path),
      max_size_(CappedMaxBytes(settings.max_bytes)) {}

// A negative wish becomes 0, which ChooseMaxSize takes as "not chosen yet"; 2000000000 becomes
// kLargestMaxSize.
int32_t BackendImpl::CappedMaxBytes(int32_t max_bytes) { return std::clamp(max_bytes, 0, kLargestMaxSize); }

/// A process that was killed leaves everything as it is.
bool BackendImpl::IsDisabled() const { return is_disabled_ || dulm::Process::currentIsKilled(); }

// ---- Beginning and end ----

int BackendImpl::SyncInit() {
    if (is_initialised_) return ERR_FAILED;
    // The cache holds a reference to itself from here until Shutdown, so it must be owned by a
    // shared_ptr. RebuildCache comes through here again with the reference still set, and then the
    // observer isn't added a second time.
    if (!until_shutdown_) {
        until_shutdown_ = shared_from_this();
        MessageLoop::ForCurrentThread()->AddDestructionObserver(this);
    }
    bool is_new = false;
    if (const int result = OpenIndexFile(is_new); result != OK) {
        RecordError(kErrorStorage);
        return result;
    }
    // False when RebuildCache starts the cache again. An empty or unclosed cache is then no news,
    // and the timer is already running.
    const bool is_first_start = !std::exchange(has_started_before_, true);
    pending_io_ = max_refs_ = interval_entries_ = 0;
    interval_bytes_ = 0;
    is_initialised_ = true;
    ranks_by_reuse_ = options_.ranks_by_reuse.value_or(settings_.type == CacheType::kHttp);

    if (header_->experiment_id != kNoExperiment && settings_.type != CacheType::kHttp) return ERR_FAILED;
    if (!CheckIndexFile()) {
        RecordError(kErrorIndexCheck);
        return ERR_FAILED;
    }
    if (is_first_start && (is_new || header_->entry_count == 0)) RecordError(kErrorEmptyCache);
    if (settings_.type == CacheType::kHttp && !CheckExperiment(is_new)) return ERR_FAILED;

    // A run never gets the number 0: after -1 comes 1. The sum is made unsigned so that 2147483647
    // goes on to -2147483648 without signed overflow.
    header_->run_id = header_->run_id == -1 ? 1 : int32_t(uint32_t(header_->run_id) + 1);
    // A flag that is still 1 means that the last run ended without Shutdown or CloseForRestart. It
    // has to be read before it is raised for this run.
    const bool was_closed = header_->open_flag == 0;
    header_->open_flag = 1;
    if (!block_files_.BlockFilesInit(is_new)) return ERR_FAILED;

    is_disabled_ = false;
    eviction_.Init();
    if (!LoadStats()) {
        is_disabled_ = true;
        return ERR_FAILED;
    }
    rankings_.Init(&header_->eviction, ranks_by_reuse_);
    if (!was_closed)
        RecordError(kErrorNotClosed);
    else if (is_first_start)
        RecordError(kNoBackendError);
    PublishEntryCount();
    if (is_first_start) {
        timer_ = std::make_unique<RepeatingTimer>();
        timer_->Start(kTickInterval, [this] { OnTimerTick(); });
    }
    return is_disabled_ ? ERR_FAILED : OK;
}

int BackendImpl::OpenIndexFile(bool& is_new) {
    if (!CreateDirectoryPath(settings_.path)) return ERR_FAILED;
    const FilePath path = settings_.path.AppendPathComponent("index");
    {
        // This file is closed at the end of the block, before the index is mapped by its path. The
        // length is checked here against the smallest and largest table; whether it fits the table
        // it claims to have is seen in CheckIndexFile.
        File file(path, FileFlagRead | FileFlagWrite | FileFlagOpenAlways | FileFlagExclusiveWrite);
        is_new = file.created();
        if (file.error_details() == FileErrorTooManyOpened) return ERR_INSUFFICIENT_RESOURCES;
        if (!file.HasDescriptor() || (is_new && !CreateIndexFile(file))) return ERR_FAILED;
        if (file.GetLength() < IndexFileSize(kSmallestTable) || file.GetLength() > IndexFileSize(kLargestTable)) {
            LogError("Corrupt Index file");
            return ERR_FAILED;
        }
    }
    index_ = std::make_shared<MappedCacheFile>();
    if (!index_->Init(path)) {
        LogError("Unable to map Index file");
        return ERR_FAILED;
    }
    header_ = index_->As<IndexFileHeader>();
    return OK;
}

static int TableLengthForSize(int32_t size) {
    int length = kSmallestTable;
    // Doubles the table for each limit that the size exceeds, at most four times: 200000000 keeps
    // the smallest table, 300000000 gets twice and 500000000 four times its length. The limit is
    // 64 bits wide because its last doubling gives 3840000000.
    for (int64_t limit = 240000000; size > limit && limit <= 1920000000; limit *= 2) length *= 2;
    return length;
}

bool BackendImpl::CreateIndexFile(File& file) {
    // The table's length follows from the maximum size, so that is chosen first. The 0 says that
    // no index is mapped yet, which keeps ChooseMaxSize away from header_.
    ChooseMaxSize(0);
    IndexFileHeader header{};
    header.magic = IndexFileHeader::kMagic;
    header.version = IndexFileHeader::kVersion;
    header.table_length = TableLengthForSize(max_size_);
    header.creation_time = Time::Now().InMicroseconds();
    // Just the header is written; the table comes from extending the file. It has to read as
    // zeros, since a slot of 0 is an empty chain.
    return file.Write(0, reinterpret_cast<const char*>(&header), sizeof header) == sizeof header &&
           file.SetLength(IndexFileSize(header.table_length));
}

/// The maximum is chosen once; `table_length` is that of a table that exists.
void BackendImpl::ChooseMaxSize(int32_t table_length) {
    if (max_size_) return;
    int64_t available = FreeDiskBytes(settings_.path);
    // What the cache itself has stored counts as available, or a full cache would get a smaller
    // maximum at each start. The header isn't fully checked at this point, so a negative number is
    // taken as 0. A negative amount of free space means that it is unknown, and is passed on as it
    // is.
    if (available >= 0 && table_length) available += std::max<int32_t>(header_->stored_bytes, 0);
    max_size_ = PreferredCacheSize(available);
    // An existing table isn't enlarged, so the maximum is held to what it was made for: 65536
    // slots allow 65536 * 3662 = 239992832 bytes.
    if (available >= 0 && table_length) max_size_ = int32_t(std::min<int64_t>(max_size_, int64_t(table_length) * kBytesPerSlot));
}

bool BackendImpl::CheckIndexFile() {
    const auto fail = [](const char* what) {
        LogError(what);
        return false;
    };
    const uint32_t version = header_->version;
    // When ranking by reuse, the upper 16 bits of the version have to match and the lower ones may
    // differ. Otherwise kVersion alone is accepted.
    const bool is_known_version =
        version == IndexFileHeader::kVersion || (ranks_by_reuse_ && version >> 16 == IndexFileHeader::kVersion >> 16);
    if (header_->magic != IndexFileHeader::kMagic || !is_known_version) return fail("Invalid file version or magic");
    // A file without list sizes is converted once: its entries are all counted to the kNoUse list,
    // and the new version keeps this from being done again.
    if (ranks_by_reuse_ && version == IndexFileHeader::kVersion) {
        header_->eviction.list_sizes[kNoUse] = header_->entry_count;
        header_->version = IndexFileHeader::kVersionWithListSizes;
    }
    const int32_t table_length = header_->table_length;
    if (table_length == 0) return fail("Invalid table size");
    // A table longer than the mapped view would let Slot reach beyond the mapping. The length of 1
    // that CriticalError leaves behind fails here too, as it is no multiple of the smallest table.
    if (table_length < 0 || table_length % kSmallestTable || index_->view_size() < IndexFileSize(table_length))
        return fail("Corrupt Index file");
    ChooseMaxSize(table_length);
    const bool is_bounded = max_size_ < 0x7affffff;
    if (header_->stored_bytes < 0 || (is_bounded && header_->stored_bytes > max_size_ + kToleratedExcess))
        return fail("Invalid cache (current) size");
    if (header_->entry_count < 0) return fail("Invalid number of entries");
    mask_ = options_.mask ? options_.mask : uint32_t(table_length) - 1;
    return index_->ReadThrough();
}

bool BackendImpl::CheckExperiment(bool is_new) {
    // A reference into the mapped header, so what is assigned below ends up in the file. In the
    // control group a new cache gets the mark, while an older one is accepted only if it already
    // has it. Outside the group a leftover mark is cleared and the cache is used as usual.
    auto& id = header_->experiment_id;
    if (id == kDiscardedExperiment || id == kOtherDiscardedExperiment) return false;
    const bool is_control_group = FieldTrialFindGroupName("SimpleCacheTrial") == "ExperimentControl";
    if (is_control_group && !is_new) return id == kControlGroup;
    id = is_control_group ? kControlGroup : kNoExperiment;
    return true;
}

void BackendImpl::Shutdown() {
    // Takes the reference out of the member, so that a second call returns at once, and holds it
    // until the end of this method, as it may be the last one.
    const auto self = std::exchange(until_shutdown_, nullptr);
    if (!self) return;
    if (MessageLoop* loop = MessageLoop::ForCurrentThread()) loop->RemoveDestructionObserver(this);
    eviction_.Stop();
    timer_ = nullptr;
    // Also when nobody waits for it: a write that came later might hit a cell that belongs to somebody else by then.
    file_io_.AwaitPendingIO();
    // Each entry is held by a copy and taken from the map before it is abandoned, and begin() is
    // read anew each time. The loop thus doesn't depend on what Abandon does to the map.
    while (!open_entries_.empty()) {
        const auto entry = open_entries_.begin()->second;
        open_entries_.erase(open_entries_.begin());
        entry->Abandon();
    }
    // Has to happen while the index is still mapped. A disabled cache keeps its open flag, so its
    // end doesn't pass for a proper one.
    if (is_initialised_ && header_ && !IsDisabled()) {
        SaveStats();
        header_->open_flag = 0;
    }
    is_disabled_ = true;
    eviction_.Stop();  // once more: what was closed just now may have posted a task
    block_files_.ReleaseBlockFiles();
    // The rankings were given a pointer into the header, so they are reset before the mapping is
    // let go.
    rankings_.Reset();
    header_ = nullptr;
    index_ = nullptr;
    visible_entries_ = 0;
}

void BackendImpl::CriticalError(BackendError error) {
    LogError("Critical error found " + std::to_string(error));
    if (IsDisabled()) return;
    OnStatsEvent(CacheStats::kFatalError);
    RecordError(error);
    header_->table_length = 1;  // nobody opens it any more
    is_disabled_ = true;
    PublishEntryCount();
    // While entries are open the rebuild has to wait; OnEntryReleased posts it when the last one
    // is gone.
    if (open_entries_.empty()) PostRebuild();
}

void BackendImpl::PostRebuild() {
    // Posted rather than done here, because callers further up may still be using the header and
    // the index. By the time the task runs, the cache may be gone, shut down (header_ is null) or
    // already rebuilt (no longer disabled), and then nothing happens.
    GetCurrentThreadTaskRunner()->PostTask([weak = weak_from_this()] {
        const auto self = weak.lock();
        if (self && self->header_ && self->is_disabled_) self->RebuildCache(true);
    });
}

// Unlike Shutdown this neither waits for I/O nor abandons entries, so it must run when none is
// open. The reference to itself and the timer stay, as the cache goes on living.
void BackendImpl::CloseForRestart() {
    eviction_.Stop();
    is_disabled_ = true;
    if (header_) header_->open_flag = 0;
    rankings_.Reset();
    block_files_.ReleaseBlockFiles();
    header_ = nullptr;
    index_ = nullptr;
    is_initialised_ = false;
}

void BackendImpl::RebuildCache(bool is_broken) {
    constexpr CacheStats::Counter kept[] = {CacheStats::kFatalError, CacheStats::kDoomCache, CacheStats::kDoomRecentEntries,
                                            CacheStats::kLastReport};
    // SyncInit loads the statistics of the new, empty cache over stats_, so the counters worth
    // keeping are copied first and put back after it. If it fails, the cache stays disabled.
    const CacheStats old_stats = stats_;
    CloseForRestart();
    if (is_broken)
        DelayedCacheCleanup(settings_.path);
    else
        DeleteCache(settings_.path, false);
    if (SyncInit() != OK) return;
    for (const auto counter : kept) stats_.SetCounterValue(counter, old_stats.CounterValue(counter));
}

// ---- Chains ----

void BackendImpl::SetLink(uint32_t hash, const EntryRef& parent, CellAddress address) {
    if (!parent)
        Slot(hash) = address;
    else if (!parent->SetChainNext(address))
        CriticalError(kErrorStorage);  // else it would lead to a cell that is somebody else's one day
}

/// Walks along a chain, and cuts out what is broken.
BackendImpl::ChainPlace BackendImpl::MatchEntry(uint32_t hash, const std::function<bool(EntryImpl&)>& is_wanted) {
    ChainPlace place;
    CellAddress address = Slot(hash);
    std::unordered_set<uint32_t> visited;
    while (address.value() && !IsDisabled()) {
        // If A leads to B and B back to A, the second visit to A gives B an empty link. B is then
        // the end of the chain, and a new entry can be added behind it.
        if (!visited.insert(address.value()).second) {  // the chain leads back to itself
            SetLink(hash, place.parent, CellAddress());
            break;
        }
        BackendError error;
        const EntryRef entry = NewEntry(address, error);
        if (!entry || entry->IsDirty()) {
            // With A, B, C and a dirty B, A is linked to C. If B can't be read at all, its
            // successor is unknown and the chain ends at A. The walk then starts again from the
            // slot, since discarding may have changed the chain; visited has to be emptied, or A
            // would look like a loop.
            SetLink(hash, place.parent, entry ? entry->ChainNext() : CellAddress());
            if (entry) DiscardInvalidEntry(*entry);
            place = {};
            visited.clear();
            if (!IsDisabled()) address = Slot(hash);
            continue;
        }
        if (is_wanted(*entry)) {
            if (!entry->MarkInUse()) return {.is_readable = false};
            place.entry = entry;
            return place;
        }
        place.parent = entry;
        address = entry->ChainNext();
    }
    // Tells "not found" from "couldn't look": CreateEntryByKey must not add an entry in the second
    // case. After a full walk without a match, parent is the last entry, or null for an empty
    // chain.
    place.is_readable = !IsDisabled();
    return place;
}

BackendImpl::ChainPlace BackendImpl::MatchEntry(const std::string& key, uint32_t hash) {
    return MatchEntry(hash, [&](EntryImpl& entry) { return entry.MatchesKey(key, hash); });
}

EntryRef BackendImpl::NewEntry(CellAddress address, BackendError& error) {
    error = kNoBackendError;
    // An address has one EntryImpl at a time. Users of the same entry share it, and UnlinkAndDoom
    // relies on this when it compares entries by pointer.
    const auto open = open_entries_.find(address.value());
    if (open != open_entries_.end()) return open->second->Ref();
    if (!address.IsValidForEntry()) {
        LogWarning("Wrong entry address.");
        error = kErrorInvalidAddress;
        return nullptr;
    }
    const TimeTicks began = TimeTicks::Now();
    const auto entry = std::make_shared<EntryImpl>(*this, address);
    error = entry->record().Load() ? kNoBackendError : kErrorReadFailure;
    if (UnderLoad()) histograms_.Time("LoadTime", began);
    if (!error && !entry->CheckRecord()) {
        LogWarning("Messed up entry found.");
        error = kErrorInvalidEntry;
    }
    if (!error && !entry->LoadRankingsNode()) error = kErrorReadFailure;
    if (error) return nullptr;
    // A sound record with damaged data isn't an error: the entry is made fit for deletion and
    // returned, so that it can be removed in the usual way.
    if (!entry->CheckRecordData()) {
        LogWarning("Messed up entry found.");
        entry->RepairForDeletion();
    }
    open_entries_[address.value()] = entry;
    max_refs_ = std::max(max_refs_, int(open_entries_.size()));
    entry->StartNetLog(settings_.net_log, false);
    return entry->Ref();
}

static uint32_t HashOfKey(const std::string& key) { return key.size() > INT32_MAX ? 0 : SuperFastHash(key); }

EntryRef BackendImpl::OpenEntryByKey(const std::string& key) {
    if (IsDisabled()) return nullptr;
    const TimeTicks began = TimeTicks::Now();
    EntryRef entry = MatchEntry(key, HashOfKey(key)).entry;
    // An evicted entry can still be in its chain. For opening it counts as a miss, while
    // CreateEntryByKey can revive it.
    if (entry && entry->record()->entry_state != kStateLive) {
        RecordWebFontEvent(key, kWebFontEvicted);
        entry = nullptr;
    } else if (!entry) {
        RecordWebFontEvent(key, kWebFontMiss);
    }
    RecordOpen(entry != nullptr, began);
    if (!entry) {
        OnStatsEvent(CacheStats::kOpenMiss);
        return nullptr;
    }
    eviction_.NoteOpened(*entry);
    ++interval_entries_;
    OnStatsEvent(CacheStats::kOpenHit);
    RecordWebFontUse(key, "Hit", entry->record()->reuse_count, Time::FromMicroseconds(entry->record()->created));
    RecordWebFontEvent(key, kWebFontHit);
    return IsDisabled() ? nullptr : entry;
}

EntryRef BackendImpl::CreateEntryByKey(const std::string& key) {
    if (IsDisabled() || key.empty() || key.size() >= INT32_MAX) return nullptr;
    const TimeTicks began = TimeTicks::Now();
    const uint32_t hash = HashOfKey(key);
    const ChainPlace place = MatchEntry(key, hash);
    if (!place.is_readable) return nullptr;
    if (place.entry) return ReviveEntry(place.entry);

    const CellAddress address = block_files_.CreateBlock(kBlocksOf256, BlocksForKey(int64_t(key.size())));
    const CellAddress rankings_cell = address.IsSet() ? block_files_.CreateBlock(kRankingsBlocks, 1) : CellAddress();
    const auto entry = rankings_cell.IsSet() ? std::make_shared<EntryImpl>(*this, address) : nullptr;
    // On failure the key's storage and both cells are given back. Nothing else needs undoing, as
    // neither the chain nor the counters know the entry yet.
    if (!entry || !entry->InitNewEntry(rankings_cell, key, hash) || !entry->StoreRecords()) {
        if (entry) entry->FreeKey();
        DeleteBlock(rankings_cell);
        DeleteBlock(address);
        LogError("Create entry failed " + key.substr(0, key.find('?')));  // what follows may be secret
        OnStatsEvent(CacheStats::kCreateError);
        return nullptr;
    }
    open_entries_[address.value()] = entry;
    max_refs_ = std::max(max_refs_, int(open_entries_.size()));
    const EntryRef ref = entry->Ref();
    entry->StartNetLog(settings_.net_log, true);
    AdjustStoredBytes(0, int64_t(key.size()));
    ChangeEntryCount(1);
    ++interval_entries_;
    // Comes after StoreRecords, so that the chain doesn't lead to a cell without a record. The
    // entry goes to the end of the chain, or into the slot if there is no parent.
    SetLink(hash, place.parent, address);
    eviction_.NoteCreated(*entry);
    OnStatsEvent(CacheStats::kCreateHit);
    histograms_.Time("CreateTime", began);
    return IsDisabled() ? nullptr : ref;
}

EntryRef BackendImpl::ReviveEntry(const EntryRef& entry) {
    if (entry->record()->entry_state == kStateLive) {
        OnStatsEvent(CacheStats::kCreateMiss);
        return nullptr;
    }
    if (entry->record()->entry_state != kStateEvicted) {  // a doomed one is in no chain, unless something is damaged
        entry->DoomOnCacheThread();
        return nullptr;
    }
    eviction_.NoteCreated(*entry);
    ++interval_entries_;
    OnStatsEvent(CacheStats::kResurrectHit);
    return IsDisabled() ? nullptr : entry;
}

void BackendImpl::UnlinkAndDoom(EntryImpl& entry) {
    if (IsDisabled()) return;
    const uint32_t hash = entry.record()->key_hash;
    // Searches by identity, since the parent is needed to cut the entry out. If the entry is
    // dirty, MatchEntry itself cuts and dooms it on the way; then place.entry is null and neither
    // step below is done twice.
    const ChainPlace place = MatchEntry(hash, [&](EntryImpl& other) { return &other == &entry; });
    if (!entry.IsDoomed()) {
        eviction_.NoteDoomed(entry);
        entry.MarkDoomed();
        // When ranking by reuse, the count falls later, in ForgetDeletedEntry. Until then
        // PublishEntryCount subtracts the deleted list: of 10 entries with 2 on it, 8 are visible.
        if (!ranks_by_reuse_) ChangeEntryCount(-1);
        OnStatsEvent(CacheStats::kDoomEntry);
    }
    if (place.entry && !IsDisabled()) SetLink(hash, place.parent, entry.ChainNext());
}

/// One that is in no chain any more.
void BackendImpl::DiscardInvalidEntry(EntryImpl& entry) {
    if (IsDisabled() || entry.IsDoomed()) return;
    LogWarning("Destroying invalid entry.");
    entry.SetDirtyId(CurrentRunId());
    eviction_.NoteDoomed(entry);
    entry.MarkDoomed();
    if (!ranks_by_reuse_) ChangeEntryCount(-1);
    OnStatsEvent(CacheStats::kInvalidEntry);
}

void BackendImpl::ForgetDeletedEntry(EntryImpl& entry) {
    if (!ranks_by_reuse_ || IsDisabled()) return;
    eviction_.NoteDestroyed(entry);
    ChangeEntryCount(-1);
}

void BackendImpl::RelinkRecoveredEntry(RankingsNode& node) {
    BackendError error;
    const EntryRef entry = NewEntry(node->entry_cell, error);
    // The entry is put back only as the head of an empty chain; a slot that is in use is left
    // alone.
    if (entry && !CellAddress(Slot(entry->record()->key_hash)).IsSet()) Slot(entry->record()->key_hash) = entry->address();
}

void BackendImpl::OnEntryReleased() {
    if (is_disabled_) {
        if (open_entries_.empty()) PostRebuild();
        return;
    }
    TrimIfFull();
}

void BackendImpl::TrimIfFull() {
    const int64_t excess = int64_t(header_->stored_bytes) - max_size_;
    // Early in the program's life an excess of 5 MiB may wait, while one of 25 MiB is trimmed at
    // once. Ten ticks of 30 seconds make five minutes.
    const bool may_wait = options_.delays_trimming && up_ticks_ <= kTicksBeforeTrimming && excess <= kTrimAtOnceExcess;
    if (excess > 0 && !IsReadOnly() && !may_wait) eviction_.TrimSoon();
}

void BackendImpl::ChangeEntryCount(int difference) {
    header_->entry_count = std::max(header_->entry_count + difference, 0);
    PublishEntryCount();
}

void BackendImpl::PublishEntryCount() {
    visible_entries_ = is_disabled_ ? 0 : std::max(header_->entry_count - header_->eviction.list_sizes[kDeleted], 0);
}

// ---- Many entries at once ----

EntryImpl* BackendImpl::FindOpenEntry(const RankingsNode& node) const {
    const auto found = open_entries_.find(CellAddress(node->entry_cell).value());
    return found != open_entries_.end() && &found->second->node() == &node ? found->second.get() : nullptr;
}

EntryRef BackendImpl::EntryFromRankings(RankingsNode& node, int list) {
    if (IsDisabled()) return nullptr;
    BackendError error;
    EntryRef entry = NewEntry(node->entry_cell, error);
    if (!entry || &entry->node() != &node) {
        // The node leads to an entry that can't be loaded or that has another node, so it leaves
        // the list. After a read failure its cell is kept, because the unreadable entry may still
        // refer to it.
        rankings_.Remove(node, list);
        if (entry || error == kErrorInvalidAddress) rankings_.DeleteNode(node);  // it's nobody's
        return nullptr;
    }
    if (entry->IsDirty()) {
        UnlinkAndDoom(*entry);
        return nullptr;
    }
    return entry->MarkInUse() ? entry : nullptr;
}

std::shared_ptr<RankingsNode> BackendImpl::FirstNotNewerThan(int64_t time, int list) {
    // Starts at the newest node of the list. With used times 90, 70, 50 and a time of 70 it
    // returns the second, and null if all are newer.
    auto node = rankings_.StepOlder(nullptr, list);
    while (node && (*node)->used_time > time) node = rankings_.StepOlder(node.get(), list);
    return node;
}

EntryRef BackendImpl::NextEnumeratedEntry(EnumerationPosition& position) {
    const int lists = ranks_by_reuse_ ? kListsWithData : 1;
    while (!IsDisabled()) {
        int newest = -1;
        // Merges the lists, each ordered from new to old: if their next nodes were used at 90, 70
        // and 80, the first is taken, and on a tie the earlier list wins. Between two calls a node
        // may have left its list or been used again; that list's place is then found anew from the
        // last time given out.
        for (int list = 0; list < lists; ++list) {
            auto& next = position.next[list];
            const bool is_lost = next.node && (!Rankings::IsOnList(*next.node) || (*next.node)->used_time != next.used_time);
            if (is_lost || !position.has_begun) next.node = FirstNotNewerThan(position.last_time, list);
            if (!next.node) continue;
            next.used_time = (*next.node)->used_time;
            if (newest < 0 || next.used_time > position.next[newest].used_time) newest = list;
        }
        position.has_begun = true;
        if (newest < 0 || IsDisabled()) break;

        // The next one is found now: the caller may doom this one.
        auto& next = position.next[newest];
        position.last_time = next.used_time;
        const auto node = std::exchange(next.node, rankings_.StepOlder(next.node.get(), newest));
        if (next.node) next.used_time = (*next.node)->used_time;
        // An entry that can't be used is skipped, and the loop goes on to the next one.
        if (auto entry = EntryFromRankings(*node, newest)) return entry;
    }
    return nullptr;
}

int BackendImpl::CacheThreadDoom(const std::string& key) {
    const EntryRef entry = OpenEntryByKey(key);
    if (!entry) return ERR_FAILED;
    entry->DoomOnCacheThread();
    return OK;
}

int BackendImpl::CacheThreadDoomAll() {
    if (IsDisabled()) return ERR_FAILED;
    RecordError(kErrorAllDoomed);
    OnStatsEvent(CacheStats::kDoomCache);
    // Rebuilding removes the files, which is possible only while no entry uses them. Otherwise the
    // eviction empties the cache.
    if (open_entries_.empty())
        RebuildCache(false);
    else
        eviction_.TrimAll();
    return IsDisabled() ? ERR_FAILED : OK;
}

int BackendImpl::CacheThreadDoomBetween(Time initial, Time end) {
    if (IsDisabled()) return ERR_FAILED;
    if (end.IsNull()) OnStatsEvent(CacheStats::kDoomRecentEntries);
    EnumerationPosition position;
    while (const EntryRef entry = NextEnumeratedEntry(position)) {
        const Time last_used = entry->LastUsed();
        // Entries come newest first, so the first one older than initial ends the search. The end
        // itself is excluded, and a null end sets no limit: from 50 to 80, with entries used at
        // 90, 70, 50 and 40, those at 70 and 50 are doomed.
        if (last_used < initial) break;
        if (end.IsNull() || last_used < end) entry->DoomOnCacheThread();
    }
    return IsDisabled() ? ERR_FAILED : OK;
}

void BackendImpl::CacheThreadExternalHit(const std::string& key) {
    if (IsDisabled()) return;
    const EntryRef entry = MatchEntry(key, HashOfKey(key)).entry;
    // A cache ranked by change ignores plain reads in RefreshRank, so there the hit is passed as a
    // modification. No open is counted, as the entry is matched directly.
    if (entry && entry->record()->entry_state == kStateLive) RefreshRank(*entry, settings_.type == CacheType::kRankedByChange);
}

void BackendImpl::RefreshRank(EntryImpl& entry, bool modified) {
    if (IsDisabled() || IsReadOnly() || (settings_.type == CacheType::kRankedByChange && !modified)) return;
    eviction_.UpdateRank(entry, modified);
}

// ---- Storage ----

int32_t BackendImpl::StreamSizeLimit() const { return settings_.type == CacheType::kOneLargeStream ? max_size_ : max_size_ / 8; }

std::shared_ptr<MappedCacheFile> BackendImpl::BlockFileFor(CellAddress address) {
    return IsDisabled() ? nullptr : block_files_.FileForAddress(address);
}

void BackendImpl::DeleteBlock(CellAddress address) {
    if (!IsDisabled()) block_files_.DeleteBlock(address, true);
}

std::shared_ptr<CacheFile> BackendImpl::FileForCell(CellAddress address) {
    if (!address.IsExternal()) return BlockFileFor(address);
    auto file = std::make_shared<CacheFile>();
    return !IsDisabled() && file->Init(ExternalFileName(address)) ? file : nullptr;
}

bool BackendImpl::HasExternalFile(CellAddress address, int64_t size) const {
    int64_t file_size = 0;
    return GetFileSize(ExternalFileName(address), file_size) && file_size >= size;
}

CellAddress BackendImpl::AllocateStorage(int64_t size) {
    if (IsDisabled()) return {};
    const BlockFileType type = BlockFileTypeForSize(size);
    if (type == kExternalFile) return size <= StreamSizeLimit() ? NewExternalFile() : CellAddress();
    const int block_size = kBlockSizes[type];
    // Rounds up to whole blocks: 600 bytes in blocks of 256 take (600 + 255) / 256 = 3. Even size
    // 0 gets one block, as an address has to point to something.
    return block_files_.CreateBlock(type, std::max(1, int((size + block_size - 1) / block_size)));
}

void BackendImpl::DeleteStorage(CellAddress address) {
    if (!address.IsExternal()) return DeleteBlock(address);
    if (IsDisabled()) return;
    const FilePath path = ExternalFileName(address);
    const bool is_deleted = DeleteCacheFile(path);
    histograms_.Count("DeleteFailed", !is_deleted);
    if (!is_deleted) LogError("Failed to delete " + path.value() + " from the cache.");
}

FilePath BackendImpl::ExternalFileName(CellAddress address) const {
    return settings_.path.AppendPathComponent(dulm::format("f_%06x", address.ExternalFileNumber()));
}

CellAddress BackendImpl::NewExternalFile() {
    int number = header_->last_external_file;
    for (int attempts = 0; attempts < CellAddress::kLastExternalFile; ++attempts) {
        // Goes on from the last number used and starts again at 1 after the largest. Opening with
        // FileFlagCreate claims the number: after 5 it tries 6, and if that file exists, 7. Any
        // other error ends the search.
        number = number < 0 || number >= CellAddress::kLastExternalFile ? 1 : number + 1;
        const auto address = CellAddress::OfExternalFile(number);
        const File file(ExternalFileName(address), FileFlagRead | FileFlagWrite | FileFlagCreate | FileFlagExclusiveWrite);
        if (file.HasDescriptor()) {
            header_->last_external_file = number;
            return address;
        }
        if (file.error_details() != FileErrorExists) {
            LogError("Unable to create file: " + std::to_string(file.error_details()));
            if (file.error_details() == FileErrorNotFound) CriticalError(kErrorStorage);  // somebody has deleted the folder
            break;
        }
    }
    return {};
}

void BackendImpl::AdjustStoredBytes(int64_t old_size, int64_t new_size) {
    if (old_size == new_size || IsDisabled()) return;
    const int64_t stored = header_->stored_bytes + new_size - old_size;
    // The sum is made in 64 bits and kept within the field's range: 100 stored bytes less 300 give
    // 0 and not -200, which CheckIndexFile would refuse at the next start.
    header_->stored_bytes = int32_t(std::clamp<int64_t>(stored, 0, INT32_MAX));
    stats_.MoveSizeBucket(old_size, new_size);
}

static int64_t BufferBudget() {
    static const int64_t budget = [] {
        // A fiftieth of the memory, at most 30 MiB: 1 GiB gives 21474836 bytes. If the amount of
        // memory is unknown and comes as 0, the upper limit is used. It is worked out once for the
        // process.
        const auto share = int64_t(PhysicalMemoryBytes() / 50);
        return share > 0 ? std::min(share, kLargestBufferBudget) : kLargestBufferBudget;
    }();
    return budget;
}

bool BackendImpl::ReserveBufferBytes(int64_t current, int64_t wanted) {
    // Only the difference is charged, so a smaller wanted gives bytes back. With a budget of 1000
    // and 900 in use, growing from 100 to 250 would make 1050; it is refused and nothing changes.
    if (!options_.buffers_writes || buffer_bytes_ + wanted - current > BufferBudget()) return false;
    buffer_bytes_ += wanted - current;
    histograms_.Count("BufferBytes", buffer_bytes_ / 1024, 50000000);
    return true;
}

bool BackendImpl::UnderLoad() const {
    histograms_.Count("PendingIO", pending_io_);
    return options_.delays_trimming && (pending_io_ > kPendingIOLoad || has_user_load_);
}

}  // namespace net
