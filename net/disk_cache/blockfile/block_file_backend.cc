/*
 * Carries requests from the network thread to the cache thread and brings their results back.
 * CacheThreadCalls tracks a request as an operation and posts its work; the entry, the iterator
 * and the backend wrap their methods into such work. What an opening finds travels in a shared
 * OpenedEntry and becomes a BlockFileEntry on delivery. Reads and writes publish the entry's facts
 * before they report, and the plain getters read just those facts. The backend holds the
 * operations, while entries and iterators refer to them weakly, so their calls fail once it is
 * gone.
 */
#include "net/disk_cache/blockfile/block_file_backend.h"

#include "net/disk_cache/blockfile/sparse_control.h"

namespace net {
namespace {

/// How the network thread has the cache thread do something: calls run there in their order, and their results come back here.
class CacheThreadCalls {
public:
    using Operation = std::shared_ptr<InFlightIOController::BackgroundIO>;

    CacheThreadCalls(std::shared_ptr<TaskRunner> cache_thread, const std::shared_ptr<InFlightIOController>& operations)
        : cache_thread_(std::move(cache_thread)), operations_(operations) {}

    const std::shared_ptr<TaskRunner>& cache_thread() const { return cache_thread_; }

    /// `work` reports, at once or later. False once the cache is gone.
    bool Post(std::function<void(const Operation&)> work, CompletionCallback deliver) const {
        // Entries and iterators can outlive the backend. Nothing is posted then and deliver is
        // never called, so whoever called Post has to return an error itself.
        const auto operations = operations_.lock();
        if (!operations) return false;
        const auto operation = operations->TrackOperation(std::move(deliver));
        // A refused task is still reported, through the copy of operation kept here: the caller
        // gets ERR_UNEXPECTED by its callback, and Post counts as having succeeded.
        if (!cache_thread_->PostTask([operation, work = std::move(work)] { work(operation); })) operation->Report(ERR_UNEXPECTED);
        return true;
    }

private:
    const std::shared_ptr<TaskRunner> cache_thread_;
    const std::weak_ptr<InFlightIOController> operations_;  // the cache's
};

/// A caller's hold on an entry.
class BlockFileEntry : public CacheEntry {
public:
    BlockFileEntry(EntryRef entry, std::string key, const CacheThreadCalls& calls)
        : entry_(std::move(entry)), key_(std::move(key)), calls_(calls) {}

    void Doom() override {
        // No operation is tracked, so nobody hears of a result. The captured reference keeps the
        // entry until the task has run, even if this handle is gone by then.
        calls_.cache_thread()->PostTask([entry = entry_] { entry->DoomOnCacheThread(); });
    }

    std::string GetKey() const override { return key_; }
    Time GetLastUsed() const override { return Time::FromMicroseconds(entry_->facts().last_used); }
    Time GetLastModified() const override { return Time::FromMicroseconds(entry_->facts().last_modified); }
    int GetDataSize(int stream) const override {
        // The size as last published; a write still in the queue doesn't show in it. A stream out
        // of range has size 0.
        return stream >= 0 && stream < kStreamCount ? entry_->facts().stream_sizes[stream].load() : 0;
    }

    int ReadData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
        if (stream < 0 || stream >= kStreamCount) return ERR_INVALID_ARGUMENT;
        // Comes before the check for a negative length, so an offset of -1 gives 0 whatever the
        // length, while WriteData refuses it. These answers are returned at once, without the
        // callback.
        if (length == 0 || offset < 0) return 0;
        if (length < 0) return ERR_INVALID_ARGUMENT;
        return PostInTurn(
            stream, [=](EntryImpl& entry, const auto& on_done) { return entry.CacheThreadRead(stream, offset, buffer, length, on_done); },
            std::move(callback));
    }

    int WriteData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback,
                  bool truncate) override {
        // Unlike in ReadData, a length of 0 goes on to the cache thread, as the request also
        // carries truncate.
        if (stream < 0 || stream >= kStreamCount || offset < 0 || length < 0) return ERR_INVALID_ARGUMENT;
        return PostInTurn(
            stream,
            [=](EntryImpl& entry, const auto& on_done) {
                return entry.CacheThreadWrite(stream, offset, buffer, length, on_done, truncate);
            },
            std::move(callback));
    }

    int ReadSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
        return PostSparse(
            [=](EntryImpl& entry, const auto& on_done) { return entry.CacheThreadSparseTransfer(false, offset, buffer, length, on_done); },
            std::move(callback));
    }

    int WriteSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
        return PostSparse(
            [=](EntryImpl& entry, const auto& on_done) { return entry.CacheThreadSparseTransfer(true, offset, buffer, length, on_done); },
            std::move(callback));
    }

    AvailableRange GetAvailableRange(int64_t offset, int length, RangeCallback callback) override {
        // The int result has room only for what was found, so the start of the range comes back in
        // this shared value: the cache thread is done with it before it reports, and the callback
        // reads it afterwards.
        const auto start = std::make_shared<int64_t>(offset);
        const int result =
            PostSparse([=](EntryImpl& entry, const auto&) { return entry.CacheThreadAvailableRange(offset, length, *start); },
                       [start, callback = std::move(callback)](int found) {
                           callback({found, *start});
                       });
        return {result, offset};
    }

    bool CanBeSparse() const override {
        const auto& facts = entry_->facts();
        return facts.has_sparse_control || SparseControl::MayHoldSparse(facts.stream_sizes[1], facts.stream_sizes[2]);
    }

    void CancelSparseIO() override {
        calls_.cache_thread()->PostTask([entry = entry_] { entry->CacheThreadCancelSparse(); });
    }

    int ReadyForSparseIO(CompletionCallback callback) override {
        // If this handle has never begun a sparse call and the entry shows no sparse control,
        // there is nothing to wait for, and OK is returned without the callback. The flag is
        // needed beside the facts, because these lag behind calls that are still queued.
        if (!was_used_as_sparse_ && !entry_->facts().has_sparse_control) return OK;
        return PostSparse([](EntryImpl& entry, const auto& on_done) { return entry.CacheThreadSparseReady(on_done); }, std::move(callback));
    }

private:
    using Work = std::function<int(EntryImpl& entry, const CompletionCallback& on_done)>;

    // `work` either returns its final result, which is passed on here, or returns ERR_IO_PENDING
    // and calls on_done itself later; doing both would report twice. Publishing in between shows
    // what has changed already while the rest is pending.
    static void Run(const EntryRef& entry, const Work& work, const CompletionCallback& on_done) {
        const int result = work(*entry, on_done);
        entry->Publish();
        if (result != ERR_IO_PENDING) on_done(result);
    }

    // Publishes before it reports, so that a caller who asks for GetDataSize in its callback finds
    // the size its own write has left. The captured entry stays alive until the result is in.
    static CompletionCallback PublishAndReport(const EntryRef& entry, const CacheThreadCalls::Operation& operation) {
        return [entry, operation](int result) {
            entry->Publish();
            entry->RecordTotalTime(operation->began());
            operation->Report(result);
        };
    }

    int PostSparse(Work work, CompletionCallback callback) {
        was_used_as_sparse_ = true;
        // Sparse calls take no turn with those of a stream: they start as soon as the cache thread
        // comes to them.
        const auto run = [entry = entry_, work = std::move(work)](const auto& operation) {
            Run(entry, work, PublishAndReport(entry, operation));
        };
        return calls_.Post(run, std::move(callback)) ? ERR_IO_PENDING : ERR_UNEXPECTED;
    }

    /// After everything that was asked of this stream before.
    int PostInTurn(int stream, Work work, CompletionCallback callback) {
        const auto run = [stream, entry = entry_, work = std::move(work)](const auto& operation) {
            // This refers to something of the entry's, so each closure below that uses it also
            // holds the entry.
            Turns& turns = entry->turns(stream);
            turns.Take([=, &turns, report = PublishAndReport(entry, operation)] {
                // The turn ends only after the final result is reported, so a read asked for
                // behind a pending write starts once that write is done. Were on_done never
                // called, the stream's later requests would wait for good.
                Run(entry, work, [entry, report, &turns](int result) {
                    report(result);
                    turns.End();
                });
            });
        };
        return calls_.Post(run, std::move(callback)) ? ERR_IO_PENDING : ERR_UNEXPECTED;
    }

    const EntryRef entry_;  // only its facts are for this thread
    const std::string key_;
    const CacheThreadCalls calls_;
    bool was_used_as_sparse_ = false;
};

/// An entry on its way from the cache thread to whoever asked for it. When nobody takes it, it is closed.
struct OpenedEntry {
    EntryRef entry;
    std::string key;
};

// Runs `open` on the cache thread and hands its find over in a shared box. The key is copied
// there, so that GetKey can answer later without touching the entry, and the facts are published
// before anyone can read them. A null entry is delivered as ERR_FAILED; if the call can't be
// posted, ERR_FAILED is returned instead and the callback isn't called.
CacheEntryResult PostOpening(const CacheThreadCalls& calls, std::function<EntryRef()> open, CacheEntryCallback callback) {
    const auto opened = std::make_shared<OpenedEntry>();
    const auto run = [opened, open = std::move(open)](const auto& operation) {
        opened->entry = open();
        if (opened->entry) {
            opened->key = opened->entry->GetKey();
            opened->entry->Publish();
        }
        operation->Report(opened->entry ? OK : ERR_FAILED);
    };
    const auto deliver = [calls, opened, callback = std::move(callback)](int result) {
        if (result != OK) return callback({result});
        // Moved out of the box, so the new handle alone carries this reference on.
        callback({OK, std::make_unique<BlockFileEntry>(std::move(opened->entry), opened->key, calls)});
    };
    return {calls.Post(run, deliver) ? ERR_IO_PENDING : ERR_FAILED};
}

// Hands the same position to the cache thread for each step. The cache is held weakly, so a walk
// doesn't keep it alive and yields ERR_FAILED once it is gone. A step under way shares the
// position, so the iterator may be destroyed before it ends.
class BlockFileIterator : public CacheIterator {
public:
    BlockFileIterator(const std::shared_ptr<BackendImpl>& impl, const CacheThreadCalls& calls)
        : impl_(impl),
          calls_(calls),
          position_(new EnumerationPosition, [cache_thread = calls.cache_thread()](EnumerationPosition* position) {
              cache_thread->PostTask([owned = std::shared_ptr<EnumerationPosition>(position)] {});  // what it holds belongs there
          }) {}

    CacheEntryResult OpenNextEntry(CacheEntryCallback callback) override {
        const auto open = [weak = impl_, position = position_]() -> EntryRef {
            const auto impl = weak.lock();
            return impl ? impl->NextEnumeratedEntry(*position) : nullptr;
        };
        return PostOpening(calls_, open, std::move(callback));
    }

private:
    const std::weak_ptr<BackendImpl> impl_;
    const CacheThreadCalls calls_;
    const std::shared_ptr<EnumerationPosition> position_;
};

/// False when the thread has ended, or ends before it comes to this.
bool CallOnCacheThreadAndWait(TaskRunner& cache_thread, const Closure& work) {
    // Waiting here for a task on this same thread would never end, so the work is run directly.
    if (cache_thread.RunsTasksOnCurrentThread()) {
        work();
        return true;
    }
    struct Call {
        bool has_run = false;
        SignalEvent is_over{SignalEvent::kManual};
    };
    const auto call = std::make_shared<Call>();
    // Signals when the posted closure is destroyed, whether it has run or was dropped. It must be
    // moved into the task: a copy left in this function would hold the signal back, and Wait would
    // block for good.
    std::shared_ptr<void> task(nullptr, [call](void*) { call->is_over.Signal(); });  // however it goes
    cache_thread.PostTask([call, work, task = std::move(task)] {
        work();
        call->has_run = true;
    });
    call->is_over.Wait();
    // Set before the closure is destroyed and so before the signal, which settles its value by
    // now.
    return call->has_run;
}

}  // namespace

BlockFileBackend::BlockFileBackend(const CacheBackendSettings& settings, const BlockFileOptions& options)
    : type_(settings.type), cache_thread_(settings.cache_thread), impl_(std::make_shared<BackendImpl>(settings, options)) {}

BlockFileBackend::~BlockFileBackend() {
    operations_->AbandonPendingIO();  // what they have opened is closed before the cache is
    try {
        // The wait makes sure that Shutdown is over when the destructor returns, unless the cache
        // thread has ended already.
        CallOnCacheThreadAndWait(*cache_thread_, [impl = impl_] { impl->Shutdown(); });
    } catch (const dulm::Ended&) {}  // as the thread ends with the process, it does that by itself
}

int BlockFileBackend::Post(std::function<int(BackendImpl&)> work, CompletionCallback callback) {
    const auto run = [impl = impl_, work = std::move(work)](const auto& operation) { operation->Report(work(*impl)); };
    // The result can be ignored: this object itself holds operations_, so they are there for as
    // long as it can be called.
    CacheThreadCalls(cache_thread_, operations_).Post(run, std::move(callback));
    return ERR_IO_PENDING;
}

int BlockFileBackend::Init(CompletionCallback callback) {
    // Goes through the same queue as the other calls, so an OpenEntry made right after it, without
    // waiting for the callback, runs once SyncInit is done.
    return Post([](BackendImpl& impl) { return impl.SyncInit(); }, std::move(callback));
}

CacheEntryResult BlockFileBackend::OpenEntry(const std::string& key, CacheEntryCallback callback) {
    return PostOpening(
        {cache_thread_, operations_}, [impl = impl_, key] { return impl->OpenEntryByKey(key); }, std::move(callback));
}

CacheEntryResult BlockFileBackend::CreateEntry(const std::string& key, CacheEntryCallback callback) {
    return PostOpening(
        {cache_thread_, operations_}, [impl = impl_, key] { return impl->CreateEntryByKey(key); }, std::move(callback));
}

int BlockFileBackend::DoomEntry(const std::string& key, CompletionCallback callback) {
    return Post([key](BackendImpl& impl) { return impl.CacheThreadDoom(key); }, std::move(callback));
}

int BlockFileBackend::DoomAllEntries(CompletionCallback callback) {
    return Post([](BackendImpl& impl) { return impl.CacheThreadDoomAll(); }, std::move(callback));
}

int BlockFileBackend::DoomEntriesBetween(Time initial, Time end, CompletionCallback callback) {
    return Post([=](BackendImpl& impl) { return impl.CacheThreadDoomBetween(initial, end); }, std::move(callback));
}

int BlockFileBackend::DoomEntriesSince(Time initial, CompletionCallback callback) {
    return DoomEntriesBetween(initial, Time(), std::move(callback));
}

std::unique_ptr<CacheIterator> BlockFileBackend::CreateIterator() {
    return std::make_unique<BlockFileIterator>(impl_, CacheThreadCalls(cache_thread_, operations_));
}

void BlockFileBackend::GetStats(std::vector<std::pair<std::string, std::string>>& stats) {
    const auto items = std::make_shared<std::vector<std::pair<std::string, std::string>>>();
    // Blocks the calling thread until the cache thread has answered. If that thread has ended,
    // `stats` is left as it was.
    if (CallOnCacheThreadAndWait(*cache_thread_, [impl = impl_, items] { impl->GetStats(*items); }))
        stats.insert(stats.end(), items->begin(), items->end());
}

void BlockFileBackend::OnExternalCacheHit(const std::string& key) {
    cache_thread_->PostTask([impl = impl_, key] { impl->CacheThreadExternalHit(key); });
}

FileCacheBackendMaker BlockFileCacheMaker(const BlockFileOptions& options) {
    // The maker keeps a copy of the options, so the caller's own may be gone by the time a cache
    // is made.
    return [options](const CacheBackendSettings& settings) { return std::make_unique<BlockFileBackend>(settings, options); };
}

}  // namespace net
