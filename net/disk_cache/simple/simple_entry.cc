/*
 * Runs the operations on a cache entry in the order they were asked for and leaves the blocking
 * file work to a worker pool. Reads and writes come in through a handle, are checked, and mostly
 * wait in pending_operations_. RunNextOperation starts what waits until an operation sets state_
 * to kIoPending; the reply to that work stores the new state, posts the caller's result and starts
 * the next. Stream 0 is held in memory between open and close, while the other streams are written
 * to disk at their turn. A doomed entry leaves the index but can still serve those who hold it.
 */
#include "net/disk_cache/simple/simple_entry.h"

#include <algorithm>

#include "net/disk_cache/net_log_parameters.h"
#include "net/disk_cache/simple/simple_backend.h"
#include "platform/dispatch/process.h"

namespace net {
namespace {

// What is recorded of each read and write.
enum ReadResult : int {
    kReadSuccess,
    kReadInvalidArgument,
    // Answered at once by ReadData, without queuing; kNothingToReadInTurn is the same finding made
    // later, when a queued read gets its turn.
    kNothingToRead,
    kReadBadState,
    kNothingToReadInTurn,
    kSyncReadFailure,
    kSyncChecksumFailure,
    // Passed to the histogram as the limit, so new values must go before it.
    kReadResultBoundary
};
enum WriteResult : int {
    kWriteSuccess,
    kWriteInvalidArgument,
    kOverMaxSize,
    kWriteBadState,
    kSyncWriteFailure,
    kNothingToWrite,
    kWriteResultBoundary
};
enum HeaderSizeChange : int { kHeaderIsNew, kSameHeaderSize, kLargerHeader, kSmallerHeader, kUnexpectedHeaderWrite, kHeaderSizeBoundary };

struct OpenEntries : dulm::NSObject {  // of all simple caches
    // Atomic because the count is shared by all the caches, which need not live on one thread.
    std::atomic<int> count = 0;
};

void AdjustOpenEntryCount(const HistogramGroup& histograms, int change) {
    if (dulm::Process::current().isEnding()) return;
    // The compound assignment on an atomic yields the new total, so the value recorded is the one
    // this very change produced.
    histograms.Count("GlobalOpenEntryCount", dulm::shared<OpenEntries>().count += change, 1, 10'000);
}

bool IsStreamRange(int stream, int length) { return stream >= 0 && stream < CacheEntry::kStreamCount && length >= 0; }
// The last test is written as a subtraction because offset + length could itself overflow; with
// it, later sums such as the one in OpsConflict stay within int64_t.
bool IsSparseRange(int64_t offset, int length) { return offset >= 0 && length >= 0 && offset <= INT64_MAX - length; }

/// A caller's hold on an entry.
class OpenSimpleEntry : public CacheEntry {
public:
    explicit OpenSimpleEntry(std::shared_ptr<SimpleEntryImpl> entry) : entry_(std::move(entry)) {}
    // Destroying the handle is what closes the entry. Each handle was counted in open_count_ when
    // it was made, and this is the one place that gives that count back.
    ~OpenSimpleEntry() override { entry_->Close(); }

    void Doom() override {
        // StartDoom uses backend_ without testing it, so the check has to come first. There is no
        // callback: whoever dooms through the handle is not told when the files are gone.
        if (entry_->IsUsable()) entry_->StartDoom(nullptr);
    }
    std::string GetKey() const override { return entry_->key().value_or(""); }
    Time GetLastUsed() const override { return entry_->info().last_used; }
    Time GetLastModified() const override { return entry_->info().last_modified; }
    // A length of 0 leaves only the stream number to be tested; an unknown stream counts as empty.
    int GetDataSize(int stream) const override { return IsStreamRange(stream, 0) ? entry_->info().data_size[stream] : 0; }

    int ReadData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
        if (!entry_->IsUsable()) return ERR_FAILED;
        return entry_->ReadData(stream, offset, std::move(buffer), length, std::move(callback));
    }
    int WriteData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback,
                  bool truncate) override {
        if (!entry_->IsUsable()) return ERR_FAILED;
        return entry_->WriteData(stream, offset, std::move(buffer), length, std::move(callback), truncate);
    }
    int ReadSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
        if (!entry_->IsUsable()) return ERR_FAILED;
        if (!IsSparseRange(offset, length)) return ERR_INVALID_ARGUMENT;
        return entry_->ReadSparseData(offset, std::move(buffer), length, std::move(callback));
    }
    int WriteSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
        if (!entry_->IsUsable()) return ERR_FAILED;
        if (!IsSparseRange(offset, length)) return ERR_INVALID_ARGUMENT;
        return entry_->WriteSparseData(offset, std::move(buffer), length, std::move(callback));
    }
    AvailableRange GetAvailableRange(int64_t offset, int length, RangeCallback callback) override {
        if (!entry_->IsUsable()) return {ERR_FAILED, offset};
        if (!IsSparseRange(offset, length)) return {ERR_INVALID_ARGUMENT, offset};
        // The second field is only a starting value here. The range that was found reaches the
        // caller through the callback.
        return {entry_->GetAvailableRange(offset, length, std::move(callback)), offset};
    }
    bool CanBeSparse() const override { return true; }
    void CancelSparseIO() override {}
    int ReadyForSparseIO(CompletionCallback) override { return OK; }

private:
    // Shared ownership keeps the entry alive for its holder even after it was doomed and the cache
    // has let go of it.
    const std::shared_ptr<SimpleEntryImpl> entry_;
};

}  // namespace

SimpleEntryImpl::SimpleEntryImpl(SimpleBackendImpl& backend, uint64_t entry_hash)
    : backend_(backend.weak_.GetWeakPtr()),
      folder_hold_(backend.folder_hold_),
      worker_pool_(backend.worker_pool_),
      histograms_(backend.histograms_),
      folder_(backend.settings_.path),
      entry_hash_(entry_hash),
      use_optimistic_operations_(backend.settings_.type == CacheType::kHttp),
      net_log_(BoundNetLog::Create(backend.settings_.net_log, NetLogSourceType::DISK_CACHE_ENTRY)) {
    info_.last_used = info_.last_modified = Time::Now();
    net_log_.LogBeginWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY,
                                    [&](NetLogDetailLevel) { return SimpleEntryConstructionParameters(entry_hash); });
}

SimpleEntryImpl::~SimpleEntryImpl() { Log().LogEnd(NetLogEventType::SIMPLE_CACHE_ENTRY); }

const BoundNetLog& SimpleEntryImpl::Log() const {
    static const BoundNetLog kNone;
    // Asked anew for each event: once the backend is gone, events go to an empty log instead of
    // net_log_.
    return backend_ ? net_log_ : kNone;
}

void SimpleEntryImpl::SetEntryKey(const std::string& key) {
    key_ = key;
    Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_SET_KEY, NetLog::MakeStringParameterCallback("key", &key));
}

// ---- The queue ----

bool OpsConflict(const SimpleEntryOp& a, const SimpleEntryOp& b) {
    // Anything other than a plain or sparse read or write, such as an open, close or doom,
    // conflicts with everything.
    if (!(a.IsRead() || a.IsWrite()) || !(b.IsRead() || b.IsWrite())) return true;
    if (a.IsRead() && b.IsRead()) return false;
    if (a.IsSparse() != b.IsSparse() || a.stream != b.stream) return false;
    // A truncating write reaches to infinity, since it also removes what lies behind it. At offset
    // 100 it thus conflicts with a read at 500.
    const auto end = [](const SimpleEntryOp& op) { return op.truncate ? INT64_MAX : op.offset + op.length; };
    // Ranges are half open: a read of 0 to 100 and a write of 100 to 150 do not conflict, because
    // 100 < 100 is false.
    return a.offset < end(b) && b.offset < end(a);
}

void SimpleEntryImpl::Queue(const SimpleEntryOp& op, Closure run) {
    pending_operations_.emplace_back(op, std::move(run));
    // On an idle entry the operation runs right here, before Queue returns. Results must therefore
    // be posted and not called, or a callback would come before its caller has seen
    // ERR_IO_PENDING.
    RunNextOperation();
}

void SimpleEntryImpl::RunNextOperation() {
    histograms_.Count("EntryOperationsPending", int64_t(pending_operations_.size()), 0, 100, 20);
    // An operation that needs no worker leaves state_ alone and the loop goes on. One that called
    // PostWork ends it, and its reply has to call this method again.
    while (!pending_operations_.empty() && state_ != kIoPending) {
        const auto [op, run] = std::move(pending_operations_.front());
        // Taken off before it runs, because run() can get back in here: a handle that nobody takes
        // is closed within PostEntry, and Close queues an operation.
        pending_operations_.pop_front();
        // Must come before the assignment below, as it compares the new operation with the
        // previous one still in executing_operation_.
        RecordDependency(op);
        executing_operation_ = op;
        run();
    }
}

void SimpleEntryImpl::RecordDependency(const SimpleEntryOp& op) const {
    if (!executing_operation_) return;
    const SimpleEntryOp& before = *executing_operation_;
    const int independent = !OpsConflict(before, op);
    if (op.type == EntryOpType::kRead) {
        // 5 is a read that found the entry idle, 1 one after a read, 2 one after a write it
        // conflicts with, 3 one after an independent write, 4 one after anything else.
        const int kind = op.alone_in_queue ? 5 : before.IsRead() ? 1 : before.IsWrite() ? 2 + independent : 4;
        histograms_.Enumeration("ReadIsParallelizable", kind, 6);
    } else if (op.type == EntryOpType::kWrite) {
        // 0 is an optimistic write. After an optimistic write come 1 and 2, after another write 3
        // and 4, after a read 5 and 6, the higher number being the independent case; 7 is what
        // remains.
        int kind = 7;
        if (op.optimistic)
            kind = 0;
        else if (before.IsRead())
            kind = 5 + independent;
        else if (before.IsWrite())
            kind = (before.optimistic ? 1 : 3) + independent;
        histograms_.Enumeration("WriteDependencyType", kind, 8);
    }
}

template <class Result>
void SimpleEntryImpl::PostWork(std::function<Result()> work, std::function<void(Result)> done, TrackedLocation from) {
    // Stays so until the reply changes it. Each done must therefore set another state or post
    // further work, and then see that RunNextOperation is called, or the queue stands still for
    // good.
    state_ = kIoPending;
    const auto result = std::make_shared<Result>();
    // The work runs on another thread and must not touch members, which is why callers capture
    // copies such as info_ and sync_entry_. Only the reply may use them, and its self keeps the
    // entry alive until then.
    worker_pool_->PostTaskAndReply([result, work = std::move(work)] { *result = work(); },
                                   [result, done = std::move(done), self = shared_from_this()] { done(std::move(*result)); }, from);
}

void SimpleEntryImpl::PostClientCallback(Closure call, TrackedLocation from) {
    GetCurrentThreadTaskRunner()->PostTask(backend_.Bind(std::move(call)), from);
}

void SimpleEntryImpl::PostResult(const CompletionCallback& callback, int result, TrackedLocation from) {
    if (callback) PostClientCallback([=] { callback(result); }, from);
}

// ---- Opening and creating ----

std::unique_ptr<CacheEntry> SimpleEntryImpl::HandEntryToCaller() {
    // Balanced by the Close in the handle's destructor.
    open_count_++;
    return std::make_unique<OpenSimpleEntry>(shared_from_this());
}

/// When nobody takes it, the entry is closed.
void SimpleEntryImpl::PostEntry(const CacheEntryCallback& callback, int result) {
    if (!backend_) return;
    // The closure must be copyable and a result that owns a handle is not, so it sits behind a
    // shared pointer and is moved out when the callback runs. If there is no callback, it dies
    // here and closes the entry.
    const auto made = std::make_shared<CacheEntryResult>(CacheEntryResult{result});
    if (result == OK) made->entry = HandEntryToCaller();
    if (callback) PostClientCallback([=] { callback(std::move(*made)); });
}

CacheEntryResult SimpleEntryImpl::StartOpen(CacheEntryCallback callback) {
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_OPEN_CALL);
    const SimpleIndex& index = backend_->index();
    const bool have_index = index.initialized(), exists = index.Has(entry_hash_);
    // 0 means that the index is not ready, 1 that it is ready without this hash, 2 that it has it.
    histograms_.Enumeration("OpenEntryIndexState", have_index + (have_index && exists), 3);
    if (!exists) {
        Log().LogEventWithErrorParameter(NetLogEventType::SIMPLE_CACHE_ENTRY_OPEN_END, ERR_FAILED);
        return {ERR_FAILED};
    }
    QueueOpen(have_index, callback);
    return {ERR_IO_PENDING};
}

CacheEntryResult SimpleEntryImpl::StartCreate(CacheEntryCallback callback) {
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_CREATE_CALL);
    SimpleIndex& index = backend_->index();
    const bool have_index = index.initialized(), is_known_to_exist = have_index && index.Has(entry_hash_);
    // Success may be promised only if nothing has happened to this entry yet and the index does
    // not know better. An index that is not ready does not forbid it; should the files turn out to
    // exist after all, CreationComplete deals with it.
    const bool optimistic = use_optimistic_operations_ && state_ == kUninitialized && pending_operations_.empty() && !is_known_to_exist;
    CacheEntryResult created{ERR_IO_PENDING};
    if (optimistic) {
        Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_CREATE_OPTIMISTIC);
        // The handle is given out before any file exists. What its holder does next queues behind
        // the create, and the callback is dropped because he has his answer.
        created = {OK, HandEntryToCaller()};
        callback = nullptr;
    }
    QueueCreate(have_index, callback, optimistic);
    return created;
}

void SimpleEntryImpl::QueueOpen(bool have_index, const CacheEntryCallback& callback) {
    Queue({EntryOpType::kOpen}, [=, this] {
        // When an earlier creation failed, this entry has left the cache. Opens and creates still
        // waiting here move to the entry that now stands for the hash, with their callbacks.
        if (const auto successor = Successor()) return successor->QueueOpen(have_index, callback);
        OpenEntryInternal(have_index, callback);
    });
}

void SimpleEntryImpl::QueueCreate(bool have_index, const CacheEntryCallback& callback, bool optimistic) {
    // Done at once and not in turn, so that an open arriving while the create still waits finds
    // the hash in the index and is not refused by StartOpen.
    backend_->index().Insert(entry_hash_);
    Queue({EntryOpType::kCreate}, [=, this] {
        // Never optimistic there: an optimistic create is the first operation of its entry, so one
        // that had to wait has a caller who still expects the callback. The call also puts the
        // hash back into the index if MarkDoomed took it out.
        if (const auto successor = Successor()) return successor->QueueCreate(have_index, callback, false);
        CreateEntryInternal(have_index, callback, optimistic);
    });
}

std::shared_ptr<SimpleEntryImpl> SimpleEntryImpl::Successor() const {
    if (!has_successor_ || !backend_) return nullptr;
    return backend_->FindOrCreateActiveEntry(entry_hash_, key_ ? &*key_ : nullptr);
}

void SimpleEntryImpl::OpenEntryInternal(bool have_index, const CacheEntryCallback& callback) {
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_OPEN_BEGIN);
    // Once it has left the cache, files of these names may be another entry's.
    if (state_ != kUninitialized || doomed_) {
        // An entry that is already open is shared: the caller gets another handle on the same
        // state. One that failed, or was doomed before it was opened, gives ERR_FAILED.
        const int result = state_ == kReady ? OK : ERR_FAILED;
        PostEntry(callback, result);
        Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_OPEN_END,
                                     [&](NetLogDetailLevel) { return SimpleEntryCreationParameters(key_.value_or(""), result); });
        return;
    }
    const auto open = [=, histograms = histograms_, folder = folder_, entry_hash = entry_hash_] {
        return SimpleSyncEntry::SyncOpenEntry(histograms, folder, entry_hash, have_index);
    };
    PostWork<SimpleOpenCreateResult>(open, [=, this, began = TimeTicks::Now()](SimpleOpenCreateResult opened) {
        if (opened.result == OK) {
            // Has to be in place before CreationComplete, which starts the next operation, and
            // that may be a read of stream 0.
            stream_0_data_ = std::move(opened.stream_0_data);
            // The checksum covers the whole stream from the start. If a write to stream 1 later
            // forces a new end record for stream 0, TakeCrcRecords can supply it without another
            // read.
            streams_[0] = {opened.info.data_size[0], opened.stream_0_crc, false, CrcCheckState::kChecked};
        }
        CreationComplete(callback, false, began, std::move(opened), NetLogEventType::SIMPLE_CACHE_ENTRY_OPEN_END);
    });
}

void SimpleEntryImpl::CreateEntryInternal(bool have_index, const CacheEntryCallback& callback, bool optimistic) {
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_CREATE_BEGIN);
    // A create never shares: if the entry is already open, it fails where an open would succeed.
    if (state_ != kUninitialized || doomed_) {
        Log().LogEventWithErrorParameter(NetLogEventType::SIMPLE_CACHE_ENTRY_CREATE_END, ERR_FAILED);
        return PostEntry(callback, ERR_FAILED);
    }
    info_.last_used = info_.last_modified = Time::Now();
    for (StreamState& stream : streams_) stream.have_written = true;  // so that each gets its end record
    const auto create = [=, histograms = histograms_, folder = folder_, key = key_.value_or(""), entry_hash = entry_hash_] {
        return SimpleSyncEntry::SyncCreateEntry(histograms, folder, key, entry_hash, have_index);
    };
    PostWork<SimpleOpenCreateResult>(create, [=, this, began = TimeTicks::Now()](SimpleOpenCreateResult created) {
        CreationComplete(callback, optimistic, began, std::move(created), NetLogEventType::SIMPLE_CACHE_ENTRY_CREATE_END);
    });
}

void SimpleEntryImpl::CreationComplete(const CacheEntryCallback& callback, bool optimistic, TimeTicks began, SimpleOpenCreateResult made,
                                       NetLogEventType end_event) {
    // Common end of opening and creating. The two differ in what was done to the streams before
    // and in the event that is logged.
    histograms_.Boolean("EntryCreationResult", made.result == OK);
    if (made.result != OK) {
        const bool is_taken = made.result == ERR_FILE_EXISTS;
        // A plain create that finds files leaves the entry in the cache, uninitialized, so that a
        // later open can use them. Any other failure puts the entry out of the cache for good.
        if (!doomed_ && (optimistic || !is_taken)) {
            if (is_taken)
                LeaveCache();  // whoever was told of success has nothing to do with those files, also when others open them
            else
                MarkDoomed();
            // From now on, opens and creates waiting in this queue are passed on. Reads and writes
            // of an optimistic creator stay, find state_ not kReady and fail.
            has_successor_ = true;
            folder_hold_.reset();
        }
        Log().LogEventWithErrorParameter(end_event, ERR_FAILED);
        PostEntry(callback, ERR_FAILED);
        ResetToUninitialized();
        return RunNextOperation();
    }
    state_ = kReady;
    sync_entry_ = std::move(made.sync_entry);
    // An entry found by its hash alone learns its key from the file. This comes before
    // ApplyEntryInfo because the disk usage reported there includes the length of the key.
    if (key_ != sync_entry_->key()) SetEntryKey(sync_entry_->key());
    ApplyEntryInfo(made.info);
    histograms_.Time("EntryCreationTime", TimeTicks::Now() - began);
    AdjustOpenEntryCount(histograms_, 1);
    Log().LogEvent(end_event);
    // An optimistic creator already has his handle; another would be made only to be closed again.
    if (!optimistic) PostEntry(callback, OK);
    RunNextOperation();
}

void SimpleEntryImpl::ResetToUninitialized() {
    state_ = kUninitialized;
    // Key, times and doomed_ are kept, so a doomed entry cannot be opened afresh by way of a
    // close.
    for (StreamState& stream : streams_) stream = {};
    std::fill(std::begin(info_.data_size), std::end(info_.data_size), 0);
}

// ---- Closing ----

void SimpleEntryImpl::Close() {
    if (!backend_) return;  // which has seen to it
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_CLOSE_CALL);
    if (--open_count_ > 0) return;
    Queue({EntryOpType::kClose}, [this] {
        // Say the last handle closes while an open is waiting: the count falls to 0, the open runs
        // first and raises it to 1, and this close then does nothing.
        if (open_count_ == 0) CloseInternal();  // else somebody whose turn came before has opened it again
    });
}

void SimpleEntryImpl::OnCacheClosing() {
    Queue({EntryOpType::kClose}, [this] {
        // Closes whether or not handles are still out, since their own Close does nothing once the
        // backend is gone.
        if (sync_entry_)
            CloseInternal();
        else
            folder_hold_.reset();
    });
}

void SimpleEntryImpl::CloseInternal() {
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_CLOSE_BEGIN);
    // Nothing was opened, as after a failed creation, so there is no file work and the close is
    // complete at once.
    if (!sync_entry_) return CloseComplete();
    // Taken now because CloseComplete resets the stream states. An entry in kFailed gets no new
    // end records.
    const auto records = state_ == kReady ? TakeCrcRecords() : std::vector<StreamCrcRecord>();
    for (const StreamState& stream : streams_)
        if (!stream.have_written) histograms_.Enumeration("CheckCRCResult", int(stream.crc_check_state), int(CrcCheckState::kBoundary));
    // Emptying sync_entry_ here leaves the worker as its last user from this side; info_ is copied
    // before the reset sets its sizes to 0.
    const auto close = [=, sync_entry = std::exchange(sync_entry_, nullptr), info = info_, stream_0 = std::move(stream_0_data_)] {
        sync_entry->SyncCloseEntry(info, records, stream_0);
        return true;
    };
    // A string that was moved from has unspecified contents, and the entry may be opened again.
    stream_0_data_.clear();
    PostWork<bool>(close, [this](bool) {
        CloseComplete();
        // An open queued behind the close now finds kUninitialized and reads the files anew.
        RunNextOperation();
    });
}

std::vector<StreamCrcRecord> SimpleEntryImpl::TakeCrcRecords() const {
    std::vector<StreamCrcRecord> records;
    for (int stream = 0; stream < CacheEntry::kStreamCount; stream++) {
        const StreamState& state = streams_[stream];
        if (!state.have_written) continue;
        // A checksum is valid only if it covers the stream to its end. Writes of 0 to 60 and 60 to
        // 100 give crc_end 100 for size 100; with 80 to 100 as the second, crc_end stays 60 and no
        // checksum is recorded. An empty stream counts as covered, with checksum 0.
        const bool has_crc = state.crc_end == info_.data_size[stream];
        records.push_back({stream, has_crc, has_crc && state.crc_end > 0 ? state.crc : 0});
    }
    return records;
}

void SimpleEntryImpl::CloseComplete() {
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_CLOSE_END);
    AdjustOpenEntryCount(histograms_, -1);
    ResetToUninitialized();
    // While the cache lives the entry may be opened again and keeps its hold on the folder.
    if (!backend_) folder_hold_.reset();
}

// ---- Dooming ----

int SimpleEntryImpl::StartDoom(CompletionCallback callback) {
    // The callback is not called in this case; the return value is the whole answer.
    if (doomed_) return OK;
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_DOOM_CALL);
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_DOOM_BEGIN);
    // The entry leaves the cache now, not in turn, so a new request for the hash does not meet one
    // about to vanish. The files follow when the doom gets its turn.
    MarkDoomed();
    backend_->NoteDoomStarted(entry_hash_);
    Queue({EntryOpType::kDoom}, [=, this] { DoomEntryInternal(callback); });
    return ERR_IO_PENDING;
}

/// Only once: by the next time, what the cache knows under this hash may be another entry.
void SimpleEntryImpl::MarkDoomed() {
    if (doomed_) return;
    if (backend_) backend_->index().Remove(entry_hash_);
    LeaveCache();
}

/// Its files, if there are any, stay.
void SimpleEntryImpl::LeaveCache() {
    doomed_ = true;
    active_entry_token_.reset();
}

void SimpleEntryImpl::DoomEntryInternal(const CompletionCallback& callback) {
    // PostWork overwrites state_. Putting the old value back lets those who hold a doomed entry go
    // on reading and writing.
    const EntryState earlier_state = state_;
    const auto doom = [sync_entry = sync_entry_, folder = folder_, entry_hash = entry_hash_] {
        // An open entry is doomed through its own files. Without one, folder and hash are all
        // there is to find them by.
        return sync_entry ? sync_entry->SyncDoom() : SimpleSyncEntry::SyncDoomEntry(folder, entry_hash);
    };
    PostWork<int>(doom, [=, this](int result) {
        state_ = earlier_state;
        folder_hold_.reset();
        Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_DOOM_END);
        // Called directly, since this is already a task of its own. The callback may take the
        // backend away, hence the second test of backend_ below.
        if (callback && backend_) callback(result);
        RunNextOperation();
        if (backend_) backend_->NoteDoomFinished(entry_hash_);
    });
}

// ---- Reading ----

int SimpleEntryImpl::ReadData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_READ_CALL,
                                 [&](NetLogDetailLevel) { return EntryTransferParameters(stream, offset, length); });
    const auto finish = [&](int result, ReadResult recorded) {
        Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_READ_END,
                                     [&](NetLogDetailLevel) { return EntryTransferResultParameters(result); });
        histograms_.Enumeration("ReadResult", recorded, kReadResultBoundary);
        return result;
    };
    if (!IsStreamRange(stream, length)) return finish(ERR_INVALID_ARGUMENT, kReadInvalidArgument);
    // The size can be relied on only while nothing waits, because a queued write might still
    // lengthen the stream. A negative offset reads 0 bytes and is no error.
    if (pending_operations_.empty() && (offset >= info_.data_size[stream] || offset < 0 || length == 0)) return finish(0, kNothingToRead);
    Queue({.type = EntryOpType::kRead, .stream = stream, .offset = offset, .length = length, .alone_in_queue = IsIdle()},
          [=, this] { ReadDataInternal(stream, offset, buffer, length, callback); });
    return ERR_IO_PENDING;
}

void SimpleEntryImpl::ReadDataInternal(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length,
                                       const CompletionCallback& callback) {
    Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_READ_BEGIN,
                                 [&](NetLogDetailLevel) { return EntryTransferParameters(stream, offset, length); });
    if (state_ != kReady) {
        if (callback) histograms_.Enumeration("ReadResult", kReadBadState, kReadResultBoundary);
        Log().LogEventWithErrorParameter(NetLogEventType::SIMPLE_CACHE_ENTRY_READ_END, ERR_FAILED);
        return PostResult(callback, ERR_FAILED);
    }
    const int size = info_.data_size[stream];
    // Tested again, as operations that ran before this one may have changed the size.
    if (offset >= size || offset < 0 || length == 0) {
        histograms_.Enumeration("ReadResult", kNothingToReadInTurn, kReadResultBoundary);
        return PostResult(callback, 0);
    }
    // Reading 50 bytes at offset 80 of a stream of 100 gives 20.
    length = std::min(length, size - offset);
    // Served from memory without a worker, so state_ stays kReady and the loop goes straight on.
    if (stream == 0) return PostResult(callback, ReadStream0(offset, buffer->data(), length));

    TouchInIndex();
    const auto read = [=, sync_entry = sync_entry_, info = info_]() {
        // The worker changes its own copy of the info, which replaces info_ only if the read
        // succeeds.
        WorkResult done{.info = info};
        done.result = sync_entry->SyncReadData(stream, offset, buffer->data(), length, done.crc, done.info);
        return done;
    };
    PostWork<WorkResult>(read, [=, this](const WorkResult& done) { ReadOperationComplete(stream, offset, callback, done); });
}

int SimpleEntryImpl::ReadStream0(int offset, char* buffer, int length) {
    // Relies on the caller having cut offset and length to the size of the stream.
    stream_0_data_.copy(buffer, size_t(length), size_t(offset));
    SimpleEntryInfo info = info_;
    info.last_used = Time::Now();
    ApplyEntryInfo(info);
    histograms_.Enumeration("ReadResult", kReadSuccess, kReadResultBoundary);
    return length;
}

void SimpleEntryImpl::ReadOperationComplete(int stream, int offset, const CompletionCallback& callback, const WorkResult& read) {
    StreamState& state = streams_[stream];
    const int size = info_.data_size[stream];
    if (read.result > 0) {
        if (state.crc_check_state == CrcCheckState::kNeverRead) state.crc_check_state = CrcCheckState::kReadPartly;
        // Reads that follow one another from the front build up the checksum: with size 100,
        // reading 0 to 60 and then 60 to 100 takes crc_end to 100 and starts the check. A read
        // elsewhere leaves it as it is.
        if (offset == state.crc_end) {
            // A failure sets only crc_end back to 0 and leaves the old crc, so a read from the
            // front must start from 0.
            state.crc = ConcatenateCrcs(offset == 0 ? 0 : state.crc, read.crc, read.result);
            state.crc_end += read.result;
            // A written stream is not compared, because its end record is only made when the entry
            // closes.
            if (!state.have_written && state.crc_end == size) return CheckStreamEnd(stream, read.result, callback);
        }
    }
    if (read.result < 0)
        state.crc_end = 0;
    else if (state.crc_check_state == CrcCheckState::kReadPartly && offset + read.result == size)
        state.crc_check_state = CrcCheckState::kReadWithoutCheck;
    FinishRead(callback, read.info, read.result, read.result < 0 ? kSyncReadFailure : kReadSuccess);
}

/// All of it has been read from front to back.
void SimpleEntryImpl::CheckStreamEnd(int stream, int read, const CompletionCallback& callback) {
    Log().LogEvent(NetLogEventType::SIMPLE_CACHE_ENTRY_CHECKSUM_BEGIN);
    streams_[stream].crc_check_state = CrcCheckState::kChecked;
    const auto check = [=, sync_entry = sync_entry_, crc = streams_[stream].crc, info = info_] {
        return sync_entry->SyncCheckStreamEnd(stream, crc, info);
    };
    // state_ has been kIoPending since the read, so nothing gets between it and the check. If the
    // check fails, the caller gets the error in place of the byte count, and the entry is doomed
    // by EntryOperationComplete.
    PostWork<int>(check, [=, this](int result) {
        Log().LogEventWithErrorParameter(NetLogEventType::SIMPLE_CACHE_ENTRY_CHECKSUM_END, result);
        FinishRead(callback, info_, result == OK ? read : result, result == OK ? kReadSuccess : kSyncChecksumFailure);
    });
}

void SimpleEntryImpl::FinishRead(const CompletionCallback& callback, const SimpleEntryInfo& info, int result, int recorded) {
    histograms_.Enumeration("ReadResult", recorded, kReadResultBoundary);
    Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_READ_END,
                                 [&](NetLogDetailLevel) { return EntryTransferResultParameters(result); });
    EntryOperationComplete(callback, info, result);
}

// ---- Writing ----

int SimpleEntryImpl::WriteData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback,
                               bool truncate) {
    Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_WRITE_CALL,
                                 [&](NetLogDetailLevel) { return EntryTransferParameters(stream, offset, length, truncate); });
    const auto fail = [&](int result, WriteResult recorded) {
        Log().LogEventWithErrorParameter(NetLogEventType::SIMPLE_CACHE_ENTRY_WRITE_END, result);
        histograms_.Enumeration("WriteResult2", recorded, kWriteResultBoundary);
        return result;
    };
    // A missing buffer is allowed with length 0, which is how a stream is cut or lengthened
    // without data.
    if (!IsStreamRange(stream, length) || offset < 0 || (length > 0 && !buffer)) return fail(ERR_INVALID_ARGUMENT, kWriteInvalidArgument);
    // Added in 64 bits: 2,000,000,000 + 500,000,000 would overflow an int, but here exceeds
    // INT32_MAX and is refused. The sums of offset and length further on rely on this.
    if (int64_t(offset) + length > std::min<int64_t>(backend_->MaxEntryFileSize(), INT32_MAX)) return fail(ERR_FAILED, kOverMaxSize);
    // Only memory changes, so the full length is returned at once and no callback follows. The
    // bytes reach the disk when the entry closes.
    if (stream == 0 && IsIdle()) return WriteStream0(offset, buffer ? buffer->data() : nullptr, length, truncate);

    // The caller is told of success before the write has happened. If it fails later, he learns of
    // it only because the entry has failed for what comes after.
    const bool optimistic = use_optimistic_operations_ && IsIdle();
    if (optimistic) {  // the caller gets his buffer back at once
        buffer = std::make_shared<StringIOBuffer>(std::string(buffer ? buffer->data() : "", size_t(length)));
        callback = nullptr;
        Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_WRITE_OPTIMISTIC,
                                     [&](NetLogDetailLevel) { return EntryTransferResultParameters(length); });
    }
    Queue(
        {.type = EntryOpType::kWrite, .stream = stream, .offset = offset, .length = length, .truncate = truncate, .optimistic = optimistic},
        [=, this] { WriteDataInternal(stream, offset, buffer, length, callback, truncate); });
    return optimistic ? length : ERR_IO_PENDING;
}

void SimpleEntryImpl::WriteDataInternal(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length,
                                        const CompletionCallback& callback, bool truncate) {
    Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_WRITE_BEGIN,
                                 [&](NetLogDetailLevel) { return EntryTransferParameters(stream, offset, length, truncate); });
    if (state_ != kReady) {
        histograms_.Enumeration("WriteResult2", kWriteBadState, kWriteResultBoundary);
        Log().LogEventWithErrorParameter(NetLogEventType::SIMPLE_CACHE_ENTRY_WRITE_END, ERR_FAILED);
        return PostResult(callback, ERR_FAILED);
    }
    const char* data = buffer ? buffer->data() : "";
    if (stream == 0) return PostResult(callback, WriteStream0(offset, data, length, truncate));
    int32_t& size = info_.data_size[stream];
    // An empty write can still change the size: for a stream of 100, one at offset 150 lengthens
    // it to 150, and a truncating one at 40 cuts it to 40. Only those without effect end here.
    if (length == 0 && (truncate ? offset == size : offset <= size)) {
        histograms_.Enumeration("WriteResult2", kNothingToWrite, kWriteResultBoundary);
        return PostResult(callback, 0);
    }
    TouchInIndex();
    ExtendStreamCrc(stream, offset, {data, size_t(length)});
    // The worker needs the sizes as they are on disk before the write, while info_ takes the new
    // ones at once, so that a ReadData called meanwhile judges by them.
    const SimpleEntryInfo info_before = info_;
    // Writing 20 bytes at offset 50 of 100 leaves the size at 100, or makes it 70 when truncating.
    size = truncate ? offset + length : std::max(size, offset + length);
    info_.last_used = info_.last_modified = Time::Now();
    streams_[stream].have_written = true;
    if (stream == 1) streams_[0].have_written = true;  // it lies behind this one
    const auto write = [=, sync_entry = sync_entry_]() {
        WorkResult done{.info = info_before};
        done.result = sync_entry->SyncWriteData(stream, offset, buffer ? buffer->data() : nullptr, length, truncate, done.info);
        return done;
    };
    PostWork<WorkResult>(write, [=, this](const WorkResult& done) {
        histograms_.Enumeration("WriteResult2", done.result < 0 ? kSyncWriteFailure : kWriteSuccess, kWriteResultBoundary);
        Log().LogEventWithParameters(NetLogEventType::SIMPLE_CACHE_ENTRY_WRITE_END,
                                     [&](NetLogDetailLevel) { return EntryTransferResultParameters(done.result); });
        // What the file now holds is unknown, so the checksum taken in advance no longer counts.
        if (done.result < 0) streams_[stream].crc_end = 0;
        EntryOperationComplete(callback, done.info, done.result);
    });
}

int SimpleEntryImpl::WriteStream0(int offset, const char* data, int length, bool truncate) {
    streams_[0].have_written = true;
    const int old_size = info_.data_size[0];
    // A header is expected to be replaced as a whole; only then are its old and new sizes worth
    // comparing.
    if (offset == 0 && truncate)
        RecordHeaderSize(old_size, length);
    else
        histograms_.Enumeration("HeaderSizeChange", kUnexpectedHeaderWrite, kHeaderSizeBoundary);
    SimpleEntryInfo info = info_;
    info.data_size[0] = truncate ? offset + length : std::max(offset + length, old_size);
    // A gap between the old end and the offset is filled with zero bytes.
    stream_0_data_.resize(size_t(info.data_size[0]));
    // With length 0, data may be null and must not be passed on.
    if (length > 0) stream_0_data_.replace(size_t(offset), size_t(length), data, size_t(length));
    ExtendStreamCrc(0, offset, std::string_view(stream_0_data_).substr(size_t(offset), size_t(length)));
    info.last_used = info.last_modified = Time::Now();
    ApplyEntryInfo(info);
    histograms_.Enumeration("WriteResult2", kWriteSuccess, kWriteResultBoundary);
    return length;
}

void SimpleEntryImpl::RecordHeaderSize(int old_size, int new_size) {
    histograms_.Count("HeaderSize", new_size, 1, 10'000);
    HeaderSizeChange change = old_size == 0 ? kHeaderIsNew : kSameHeaderSize;
    const auto record = [&](HeaderSizeChange kind, const std::string& name) {
        const int64_t difference = std::abs(new_size - old_size);
        histograms_.Count(name + "Absolute", difference, 1, 10'000);
        // Going from 200 to 250 bytes records 50 and 25 percent. old_size cannot be 0 here: the
        // first call tests for it, and in the second it is greater than new_size.
        histograms_.Enumeration(name + "Percentage", int(std::min<int64_t>(difference * 100 / old_size, INT32_MAX)), 101);
        change = kind;
    };
    if (old_size > 0 && new_size > old_size) record(kLargerHeader, "HeaderSizeIncrease");
    if (new_size < old_size) record(kSmallerHeader, "HeaderSizeDecrease");
    histograms_.Enumeration("HeaderSizeChange", change, kHeaderSizeBoundary);
}

void SimpleEntryImpl::ExtendStreamCrc(int stream, int offset, std::string_view bytes) {
    StreamState& state = streams_[stream];
    // With crc_end at 60, 40 bytes at offset 60 take it to 100. Bytes at 30 change what was
    // covered and drop it to 0, after which only a write at 0 starts anew. Bytes at 80 leave it at
    // 60, short of the stream's end.
    if (offset == 0 || offset == state.crc_end) {
        state.crc = ContinueCrc(offset == 0 ? 0 : state.crc, bytes);
        state.crc_end = offset + int(bytes.size());
    } else if (offset < state.crc_end) {
        state.crc_end = 0;
    }
}

// ---- Sparse data ----

int SimpleEntryImpl::ReadSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    Queue({.type = EntryOpType::kReadSparse, .offset = offset, .length = length}, [=, this] {
        RunSparse(
            [=](SimpleSyncEntry& entry, SimpleEntryInfo& info) { return entry.SyncReadSparseData(offset, buffer->data(), length, info); },
            callback);
    });
    return ERR_IO_PENDING;
}

int SimpleEntryImpl::WriteSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) {
    Queue({.type = EntryOpType::kWriteSparse, .offset = offset, .length = length}, [=, this] {
        // Sparse data may take a tenth of the cache, 5,000,000 bytes of 50,000,000. Worked out
        // here, on the entry's own thread, because the worker must not use the backend.
        const uint64_t maximum_size = backend_ ? backend_->index().max_size() / 10 : UINT64_MAX;
        RunSparse([=](SimpleSyncEntry& entry,
                      SimpleEntryInfo& info) { return entry.SyncWriteSparseData(offset, buffer->data(), length, maximum_size, info); },
                  callback);
    });
    return ERR_IO_PENDING;
}

void SimpleEntryImpl::RunSparse(std::function<int(SimpleSyncEntry&, SimpleEntryInfo&)> work, const CompletionCallback& callback) {
    if (!sync_entry_) return PostResult(callback, ERR_FAILED);
    // The work gets the open files and a copy of the info to change, never the entry itself.
    const auto run = [sync_entry = sync_entry_, info = info_, work = std::move(work)] {
        WorkResult done{.info = info};
        done.result = work(*sync_entry, done.info);
        return done;
    };
    PostWork<WorkResult>(run, [=, this](const WorkResult& done) { EntryOperationComplete(callback, done.info, done.result); });
}

int SimpleEntryImpl::GetAvailableRange(int64_t offset, int length, CacheEntry::RangeCallback callback) {
    using Range = CacheEntry::AvailableRange;
    Queue({.type = EntryOpType::kAvailableRange, .offset = offset, .length = length}, [=, this] {
        const auto finish = [=, this](Range found) {
            if (callback) PostClientCallback([=] { callback(found); });
        };
        if (!sync_entry_) return finish({ERR_FAILED, offset});
        PostWork<Range>([=, sync_entry = sync_entry_] { return sync_entry->SyncGetAvailableRange(offset, length); },
                        [=, this](Range found) {
                            finish(found);
                            // The caller is already served with the whole range, so no callback is
                            // passed. The call is still needed to leave kIoPending and start the
                            // next operation, and it dooms the entry on an error.
                            EntryOperationComplete(nullptr, info_, found.result);
                        });
    });
    return ERR_IO_PENDING;
}

// ---- What is known of the entry ----

void SimpleEntryImpl::EntryOperationComplete(const CompletionCallback& callback, const SimpleEntryInfo& info, int result) {
    // A failure on the worker condemns the entry: it leaves the cache, and reads and writes whose
    // turn comes later find state_ not kReady.
    if (result < 0) {
        state_ = kFailed;
        MarkDoomed();
        folder_hold_.reset();  // its files are gone
    } else {
        state_ = kReady;
        ApplyEntryInfo(info);
    }
    // Posted before the next operation starts, so that results come in the order of the
    // operations.
    PostResult(callback, result);
    RunNextOperation();
}

void SimpleEntryImpl::ApplyEntryInfo(const SimpleEntryInfo& info) {
    info_ = info;
    // After a doom the hash may belong to another entry, whose size must not be overwritten.
    if (!doomed_ && backend_) backend_->index().UpdateEntrySize(entry_hash_, EstimatedDiskUsage());
}

void SimpleEntryImpl::TouchInIndex() {
    if (!doomed_ && backend_) backend_->index().TouchIfPresent(entry_hash_);
}

/// One header and key more than there are: the table of entries counts like that.
int64_t SimpleEntryImpl::EstimatedDiskUsage() const {
    int64_t size = info_.sparse_data_size;
    // Every stream is reckoned as a file of its own with the key in it, though stream 0 lies
    // behind stream 1; hence the surplus.
    for (const int32_t stream_size : info_.data_size)
        size += SimpleCacheFileSizeFromDataSize(int64_t(key_.value_or("").size()), stream_size);
    return size;
}

}  // namespace net
