/*
 * Runs the life of one cache entry on the cache thread: its record and rankings node are made or
 * loaded, its data goes through three streams or a sparse control, and in the end all of it is
 * saved or freed. Users share an EntryRef; when the last one goes, EndOfUse brings Close to the
 * cache thread. The node's `in_use_run` tells a later opening whether the entry was closed well. A
 * stored record has to pass CheckRecord before LoadRankingsNode, CheckRecordData or GetKey may
 * rely on its fields. Once Abandon has cleared `backend_`, reads and writes return ERR_UNEXPECTED.
 */
#include "net/disk_cache/blockfile/entry_impl.h"

#include "net/disk_cache/blockfile/backend_impl.h"
#include "net/disk_cache/blockfile/sparse_control.h"
#include "net/disk_cache/net_log_parameters.h"

namespace net {

// The node starts without a file or an address, so `*node_` can be used before InitNewEntry or
// LoadRankingsNode puts a real one in its place.
EntryImpl::EntryImpl(BackendImpl& backend, CellAddress address)
    : backend_(&backend),
      record_(backend.BlockFileFor(address), address),
      node_(std::make_shared<RankingsNode>(nullptr, CellAddress())),
      streams_{EntryStream(*this, 0), EntryStream(*this, 1), EntryStream(*this, 2)} {}

EntryImpl::~EntryImpl() = default;

// Gives the turn to those waiting, one at a time, until one keeps it. A closure that hands its
// turn back at once may lead here again; that inner call returns, so a long queue doesn't deepen
// the stack. The object must outlive the closures it runs.
void Turns::BeginWaiting() {
    if (std::exchange(is_beginning_, true)) return;  // the loop below goes on
    while (!is_taken_ && !waiting_.empty()) {
        is_taken_ = true;
        const Closure begin = std::move(waiting_.front());
        waiting_.pop_front();
        begin();
    }
    is_beginning_ = false;
}

// ---- Use ----

/// What the last EntryRef does. It also owns the entry, which thus outlives its own closing.
struct EntryImpl::EndOfUse {
    std::shared_ptr<EntryImpl> entry;
    // Held here because the entry's `backend_` may be null by the time the last user goes.
    std::shared_ptr<TaskRunner> cache_thread;

    void operator()(EntryImpl*) {
        // The task alone holds the entry once it runs: this thread mustn't be the one that frees it.
        const auto handed_over = std::make_shared<std::shared_ptr<EntryImpl>>(std::move(entry));
        // Copies of the closure share one pointer, and running it empties that pointer. A copy
        // left on the posting thread thus owns nothing, and the entry can be freed as soon as
        // Close returns.
        const Closure close = [handed_over] { std::exchange(*handed_over, nullptr)->Close(); };
        if (cache_thread->RunsTasksOnCurrentThread() || !cache_thread->PostTask(close)) close();  // there may be no such thread any more
    }
};

// `user_` is weak, so all users share one count and EndOfUse runs once when it reaches zero. A Ref
// taken between that and the posted Close starts a new count, and Close then leaves the entry
// alone.
EntryRef EntryImpl::Ref() {
    EntryRef ref = user_.lock();
    if (!ref) user_ = ref = EntryRef(this, EndOfUse{shared_from_this(), backend_->cache_thread()});
    return ref;
}

void EntryImpl::Publish() {
    for (int i = 0; i < kStreamCount; ++i) facts_.stream_sizes[i] = streams_[size_t(i)].Size();
    facts_.last_used = (*node_)->used_time;
    facts_.last_modified = (*node_)->modified_time;
    facts_.has_sparse_control = sparse_ != nullptr;
}

void EntryImpl::RecordTotalTime(TimeTicks began) const {
    if (backend_) backend_->histograms().Time("TotalIOTime", began);
}

void EntryImpl::Close() {
    // Somebody may have opened it again before this came to the cache thread.
    if (!backend_ || !user_.expired() || is_closing_) return;
    // Never reset here, so a Close reached again through the steps below does nothing.
    is_closing_ = true;
    // Abandon clears `backend_`, but OnEntryReleased still has to be called after it.
    BackendImpl& backend = *backend_;
    sparse_ = nullptr;  // which writes its maps
    backend.ForgetOpenEntry(address());
    if (is_doomed_)
        FreeEntryStorage(true);
    else if (!backend.IsDisabled())
        SaveAndMarkClosed();
    net_log_.LogEnd(NetLogEventType::DISK_CACHE_ENTRY_IMPL);
    Abandon();
    backend.OnEntryReleased();
}

void EntryImpl::SaveAndMarkClosed() {
    net_log_.LogEvent(NetLogEventType::ENTRY_CLOSE);
    // `|=` saves each stream even after one has failed. The record follows, since it holds the
    // streams' sizes and cells, and the mark of a good close comes last: a crash before it leaves
    // the entry dirty.
    for (EntryStream& stream : streams_) is_damaged_ |= !stream.Save();
    is_damaged_ |= !record_.StoreIfModified();
    if (is_damaged_) {
        // A mark that is neither 0 nor the current run makes LoadRankingsNode find the entry
        // dirty, even within this run. Run 7 stores 6; run 1 must store -1, as 0 would mean a good
        // close.
        const int32_t run_id = backend_->CurrentRunId();
        SetDirtyId(run_id == 1 ? -1 : run_id - 1);
    } else if (!is_dirty_ && (*node_)->in_use_run != 0) {
        SetDirtyId(0);
    }
    node_->StoreIfModified();
}

void EntryImpl::Abandon() {
    sparse_ = nullptr;
    for (EntryStream& stream : streams_) stream.DropBuffer();
    backend_ = nullptr;
}

// ---- Making and opening ----

bool EntryImpl::InitNewEntry(CellAddress rankings_cell, const std::string& key, uint32_t hash) {
    // The key is copied without its final zero, which CheckRecordData looks for, so the record has
    // to be cleared first. Four blocks have room for 928 characters: a key of 927 and the zero.
    record_.Clear();
    node_ = backend_->rankings().MakeNode(rankings_cell);
    (*node_)->entry_cell = address();
    (*node_)->in_use_run = backend_->CurrentRunId();
    record_->rankings_cell = rankings_cell;
    record_->key_hash = hash;
    record_->created = Time::Now().InMicroseconds();
    record_->key_length = int32_t(key.size());
    if (key.size() <= kLongestInlineKey) {
        key.copy(InlineKey(), key.size());
    } else {
        const int64_t size = int64_t(key.size()) + 1;  // with the zero that ends it
        const CellAddress cell = backend_->AllocateStorage(size);
        const auto file = backend_->FileForCell(cell);
        // Set before the write can fail, so that FreeKey finds the cell.
        record_->key_cell = cell;
        if (!file || !file->Write(key.c_str(), size, cell.DataOffset())) return false;
        long_key_ = key;
    }
    backend_->histograms().Count("KeySize", int64_t(key.size()));
    return true;
}

void EntryImpl::FreeKey() {
    const CellAddress cell = record_->key_cell;
    if (cell.IsSet()) backend_->DeleteStorage(cell);
}

// False only when the node can't be loaded. Other trouble sets `is_dirty_` and still returns true,
// so callers must look at both.
bool EntryImpl::LoadRankingsNode() {
    const Rankings& rankings = backend_->rankings();
    const auto node = backend_->rankings().Load(record_->rankings_cell);
    if (!node) return false;
    const RankingsRecord& record = **node;
    const bool is_of_another = record.entry_cell.IsSet() && record.entry_cell != address();
    if (!rankings.CheckNode(*node, false) || is_of_another) {
        is_dirty_ = true;  // with a node of its own, so that it leaves this one alone
        return true;
    }
    node_ = node;
    if (!record.entry_cell.IsSet()) {
        is_dirty_ = true;
        (*node_)->entry_cell = address();
    }
    const int32_t run_id = backend_->CurrentRunId();
    // In run 13 a mark of 12 means that run 12 never closed the entry, while 13 is this run's own.
    // Run 0 can't be told from a good close, so there every entry counts as dirty.
    if ((record.in_use_run != 0 && record.in_use_run != run_id) || run_id == 0) is_dirty_ = true;
    return true;
}

void EntryImpl::StartNetLog(NetLog* net_log, bool created) {
    net_log_ = BoundNetLog::Create(net_log, NetLogSourceType::DISK_CACHE_ENTRY);
    net_log_.LogBeginWithParameters(NetLogEventType::DISK_CACHE_ENTRY_IMPL,
                                    [&](NetLogDetailLevel) { return DiskCacheEntryCreationParams(GetKey(), created); });
}

/// Whether the record can be read at all.
bool EntryImpl::CheckRecord() const {
    const EntryRecord& record = *record_.operator->();
    const bool has_long_key = record.key_length > kLongestInlineKey;
    const CellAddress key = record.key_cell;
    // The block count must match, or the inline key would be read past the record: 500 characters
    // need 3 blocks. With its zero, a key of 16,383 just fills the largest block cell, so 16,384
    // must be external.
    return record_.HashMatches() && record.rankings_cell.IsValidForRankings() && record.key_length > 0 && record.reuse_count >= 0 &&
           record.refetch_count >= 0 && (!record.chain_next.value() || record.chain_next.IsValidForEntry()) &&
           record.entry_state >= kStateLive && record.entry_state <= kStateDoomed && key.IsValid() && key.IsSet() == has_long_key &&
           (!has_long_key || key.IsExternal() == (record.key_length >= kLargestBlockCell)) &&
           BlocksForKey(record.key_length) == address().BlockCount();
}

// Size 0 goes only with an address of 0. 300 bytes need at least two blocks of 256; 16,385 need an
// external file.
static bool IsPlausibleStorage(int32_t size, CellAddress cell) {
    if (size <= 0 || !cell.IsValid()) return size == 0 && !cell.value();
    return size <= kLargestBlockCell ? cell.IsBlockCell() && size <= cell.CellSize() : cell.IsExternal();
}

bool EntryImpl::CheckRecordData() {
    if (!record_->key_cell.IsSet() && InlineKey()[record_->key_length] != 0) return false;
    for (int i = 0; i < kStreamCount; ++i) {
        const CellAddress cell = record_->stream_cells[i];
        const int32_t size = record_->stream_sizes[i];
        if (!IsPlausibleStorage(size, cell) || (cell.IsExternal() && !backend_->HasExternalFile(cell, size))) return false;
    }
    return record_->key_hash == SuperFastHash(GetKey());
}

/// What its streams claim isn't theirs, perhaps.
void EntryImpl::RepairForDeletion() {
    is_dirty_ = true;
    for (int i = 0; i < kStreamCount; ++i) {
        // FreeEntryStorage would otherwise give back cells on the word of a damaged record. Only
        // size and address are compared here, not who owns the cell.
        if (IsPlausibleStorage(record_->stream_sizes[i], record_->stream_cells[i])) continue;
        record_->stream_sizes[i] = 0;
        record_->stream_cells[i] = CellAddress();
    }
    record_.Store();
}

// ---- Its record ----

std::string EntryImpl::GetKey() {
    const int32_t length = record_->key_length;
    if (length <= kLongestInlineKey) return {InlineKey(), size_t(length)};
    if (!long_key_.empty()) return long_key_;
    const CellAddress cell = record_->key_cell;
    const auto file = backend_ ? backend_->FileForCell(cell) : nullptr;
    if (!file) return "";
    const int64_t room = cell.IsExternal() ? file->GetLength() : cell.CellSize();
    // An external file must have exactly the key and its zero; a cell may have room to spare, as
    // with 1001 bytes in 1024. Failure gives an empty key and isn't remembered, so the next call
    // tries again.
    if (cell.IsExternal() ? room != int64_t(length) + 1 : room <= length) return "";
    std::string key(size_t(length), '\0');
    if (file->Read(key.data(), length, cell.DataOffset())) long_key_ = key;
    return long_key_;
}

bool EntryImpl::MatchesKey(const std::string& key, uint32_t hash) {
    return record_->key_hash == hash && record_->key_length == int64_t(key.size()) && GetKey() == key;
}

// Stored at once, because other entries are reached through this link; AddEntryFlags can wait for
// the close.
bool EntryImpl::SetChainNext(CellAddress address) {
    record_->chain_next = address;
    return record_.Store();
}

void EntryImpl::AddEntryFlags(uint32_t flags) {
    record_->entry_flags |= flags;
    record_.MarkModified();
}

void EntryImpl::SetDirtyId(int32_t run_id) {
    (*node_)->in_use_run = run_id;
    node_->Store();
}

bool EntryImpl::MarkInUse() {
    // A mark that is already there stays, whichever run set it.
    if (backend_->IsReadOnly() || (*node_)->in_use_run != 0) return true;
    (*node_)->in_use_run = backend_->CurrentRunId();
    return node_->Store();
}

void EntryImpl::UpdateRank(bool modified) {
    if (is_doomed_)
        Rankings::TouchTimes(*node_, modified);
    else
        backend_->RefreshRank(*this, modified);
}

// ---- Deleting ----

void EntryImpl::DoomOnCacheThread() {
    if (is_doomed_ || !backend_) return;
    // Marked before it is unlinked, so that a crash in between leaves it dirty. Its storage stays
    // until Close, for those still using it.
    SetDirtyId(backend_->CurrentRunId());
    backend_->UnlinkAndDoom(*this);
}

void EntryImpl::MarkDoomed() {
    net_log_.LogEvent(NetLogEventType::ENTRY_DOOM);
    if ((*node_)->in_use_run == 0) SetDirtyId(backend_->CurrentRunId());
    is_doomed_ = true;
}

// Without `everything` only the data goes, and record, key and node remain. Children are deleted
// while this entry still has its streams. The record's block is given back after the last use of
// the record's fields, as the cell may then be handed out again.
void EntryImpl::FreeEntryStorage(bool everything) {
    if (record_->entry_flags & kSparseParentFlag) SparseControl::DeleteChildren(*this);
    if (streams_[0].Size()) backend_->histograms().Count("DeleteHeader", streams_[0].Size());
    if (streams_[1].Size()) backend_->histograms().Count("DeleteData", streams_[1].Size());
    for (EntryStream& stream : streams_) {
        stream.FreeStorage();
        stream.DropBuffer();
    }
    if (!everything) return;

    backend_->ForgetDeletedEntry(*this);
    FreeKey();
    backend_->AdjustStoredBytes(record_->key_length, 0);
    backend_->DeleteBlock(address());
    if (!NodeDetached()) backend_->rankings().DeleteNode(*node_);
}

// ---- Data ----

int EntryImpl::LogResult(NetLogEventType type, int result) const {
    // A pending operation gets its end in the log from LoggedCompletion.
    if (result != ERR_IO_PENDING)
        net_log_.LogEndWithParameters(type, [&](NetLogDetailLevel) { return EntryTransferResultParameters(result); });
    return result;
}

CompletionCallback EntryImpl::LoggedCompletion(NetLogEventType type, const CompletionCallback& callback) {
    if (!callback) return nullptr;
    return [this, type, callback](int result) { callback(LogResult(type, result)); };  // TrackIO keeps this alive
}

// The Ref keeps Close from acting until the I/O is done. The result must be called exactly once,
// or the count of pending I/O stays wrong; `on_failure` runs before the caller hears of the error.
CompletionCallback EntryImpl::TrackIO(CompletionCallback callback, void (*on_failure)(EntryImpl&)) {
    backend_->IncrementPendingIO();
    return [entry = Ref(), callback = std::move(callback), on_failure, began = TimeTicks::Now()](int result) {
        BackendImpl& backend = entry->backend();
        backend.DecrementPendingIO();
        backend.histograms().Time("AsyncIOTime", began);
        if (result < 0) on_failure(*entry);
        callback(result);
    };
}

int EntryImpl::CacheThreadRead(int stream, int32_t offset, const Buffer& buffer, int32_t length, const CompletionCallback& callback) {
    if (stream < 0 || stream >= kStreamCount) return ERR_INVALID_ARGUMENT;
    if (!backend_) return ERR_UNEXPECTED;
    constexpr auto type = NetLogEventType::ENTRY_READ_DATA;
    net_log_.LogBeginWithParameters(type, [&](NetLogDetailLevel) { return EntryTransferParameters(stream, offset, length); });
    return LogResult(type, streams_[size_t(stream)].Read(offset, buffer, length, LoggedCompletion(type, callback)));
}

int EntryImpl::CacheThreadWrite(int stream, int32_t offset, const Buffer& buffer, int32_t length, const CompletionCallback& callback,
                                bool truncate) {
    if (stream < 0 || stream >= kStreamCount) return ERR_INVALID_ARGUMENT;
    if (!backend_) return ERR_UNEXPECTED;
    constexpr auto type = NetLogEventType::ENTRY_WRITE_DATA;
    net_log_.LogBeginWithParameters(type, [&](NetLogDetailLevel) { return EntryTransferParameters(stream, offset, length, truncate); });
    return LogResult(type, streams_[size_t(stream)].Write(offset, buffer, length, LoggedCompletion(type, callback), truncate));
}

int EntryImpl::EnsureSparseControl() {
    if (!backend_) return ERR_UNEXPECTED;
    if (sparse_) return OK;
    auto sparse = std::make_unique<SparseControl>(*this);
    const int result = sparse->Init();
    // Kept only after a good Init, so a failed one is tried again at the next call.
    if (result == OK) sparse_ = std::move(sparse);
    return result;
}

int EntryImpl::CacheThreadSparseTransfer(bool is_write, int64_t offset, const Buffer& buffer, int32_t length,
                                         const CompletionCallback& callback) {
    const TimeTicks began = TimeTicks::Now();
    int result = EnsureSparseControl();
    if (result != OK) return result;
    result = sparse_->BeginSparseOperation(is_write ? SparseControl::kWrite : SparseControl::kRead, offset, buffer, length, callback);
    // For a pending operation this is the time to start it, not to finish it.
    backend_->histograms().Time(is_write ? "SparseWriteTime" : "SparseReadTime", began);
    return result;
}

int EntryImpl::CacheThreadAvailableRange(int64_t offset, int32_t length, int64_t& start) {
    const int result = EnsureSparseControl();
    return result == OK ? sparse_->FindAvailableRange(offset, length, start) : result;
}

void EntryImpl::CacheThreadCancelSparse() {
    if (sparse_) sparse_->RequestAbort();
}

int EntryImpl::CacheThreadSparseReady(const CompletionCallback& callback) { return sparse_ ? sparse_->WaitForAbort(callback) : OK; }

}  // namespace net
