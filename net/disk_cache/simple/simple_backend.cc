/*
 * Leads each operation on a key to the one active entry of its hash, and keeps operations waiting
 * while files of that hash are being deleted. Init creates the index at once, waits for its turn
 * in the folder, has the folder checked on the cache thread and then lets the index load. Entries
 * are held by their users; the backend has plain pointers to them, which a token removes when an
 * entry leaves. Deleting many entries goes through the index and one task for the worker pool.
 * Callbacks may destroy the cache, so weak pointers guard what runs after them.
 */
#include "net/disk_cache/simple/simple_backend.h"

#include <sys/resource.h>

#include "net/disk_cache/cache_util.h"
#include "net/disk_cache/simple/version_upgrade.h"
#include "net/runtime/files/file_util.h"
#include "net/runtime/threading/sequenced_worker_pool.h"
#include "platform/dispatch/process.h"

namespace net {
namespace {

/// For the files of all simple caches.
struct SimpleCachePool : dulm::NSObject {
    static constexpr size_t kThreads = 5;
    const std::shared_ptr<SequencedWorkerPool> pool = std::make_shared<SequencedWorkerPool>(kThreads, "SimpleCache");
    // The limits belong to the process and not to a cache, so the first backend records them and
    // the others skip it.
    std::atomic<bool> has_recorded_limits = false;
};

/// Empty for a cache that isn't measured.
std::string HistogramPrefix(CacheType type) {
    switch (type) {
        case CacheType::kHttp:
            return "SimpleCache.Http.";
        case CacheType::kMedia:
            return "SimpleCache.Media.";
        case CacheType::kApplication:
            return "SimpleCache.App.";
        default:
            return "";
    }
}

/// The end of an operation that had to wait, whose caller was told that he would be called back.
void AnswerLate(const CacheEntryCallback& callback, CacheEntryResult made) {
    // An operation that is still pending will call back by itself. One that finished at once only
    // returned its result, and here nobody is left to receive it.
    if (made.result != ERR_IO_PENDING && callback) callback(std::move(made));
}
void AnswerLate(const CompletionCallback& callback, int result) {
    if (result != ERR_IO_PENDING && callback) callback(result);
}

/// To be called so often; then, or at the first error, it calls the other one.
CompletionCallback BarrierCompletion(int expected, CompletionCallback callback) {
    // The count is shared, because the callback is copied to each operation. With 3 expected,
    // three times OK gives 2, 1, 0 and one call; an error in the second sets it to 0 at once, and
    // the third finds nothing to do. The count has to be at least 1, or the callback never runs.
    return [callback = std::move(callback), remaining = std::make_shared<int>(expected)](int result) {
        if (*remaining == 0) return;
        *remaining = result == OK ? *remaining - 1 : 0;
        if (*remaining == 0 && callback) callback(result);
    };
}

/// Through what the cache held when the walk began.
class SimpleBackendIterator : public CacheIterator {
public:
    explicit SimpleBackendIterator(WeakPtr<SimpleBackendImpl> backend) : backend_(std::move(backend)) {}

    CacheEntryResult OpenNextEntry(CacheEntryCallback callback) override {
        if (!backend_) return {ERR_FAILED};
        // The walk needs the table, so it waits until that is loaded. The weak pointer drops the
        // step if the iterator is destroyed in the meantime.
        return {backend_->index().ExecuteWhenReady(
            weak_.GetWeakPtr().Bind([this, callback = std::move(callback)](int result) { ContinueIteration(callback, result); }))};
    }

private:
    void ContinueIteration(const CacheEntryCallback& callback, int result) {
        if (!backend_) return;
        if (result != OK) return callback({result});
        // Taken once, at the first step; later calls go on with what is left. Entries created
        // after that are not visited.
        if (!hashes_to_visit_) hashes_to_visit_ = backend_->index().AllHashes();
        while (!hashes_to_visit_->empty()) {
            const uint64_t entry_hash = hashes_to_visit_->back();
            hashes_to_visit_->pop_back();
            // It may have been deleted since the list was made.
            if (!backend_->index().Has(entry_hash)) continue;
            // Takes over when opening had to wait. An entry that can't be opened doesn't end the
            // walk, which goes on with the next hash.
            const auto go_on = weak_.GetWeakPtr().Bind([this, callback](CacheEntryResult opened) {
                if (opened.result == ERR_FAILED)
                    ContinueIteration(callback, OK);
                else
                    callback(std::move(opened));
            });
            // Results that come at once are handled by the loop and not by go_on, so a row of bad
            // entries doesn't nest calls.
            CacheEntryResult opened = backend_->OpenEntryByHash(entry_hash, go_on);
            if (opened.result == ERR_IO_PENDING) return;
            if (opened.result != ERR_FAILED) return callback(std::move(opened));
        }
        // The end of the walk looks like this to the caller, too.
        callback({ERR_FAILED});
    }

    const WeakPtr<SimpleBackendImpl> backend_;
    std::optional<std::vector<uint64_t>> hashes_to_visit_;
    WeakPtrMaker<SimpleBackendIterator> weak_{this};
};

}  // namespace

// ---- Beginning and end ----

SimpleBackendImpl::SimpleBackendImpl(const CacheBackendSettings& settings)
    : settings_(settings), histograms_(HistogramPrefix(settings.type)) {
    if (!dulm::shared<SimpleCachePool>().has_recorded_limits.exchange(true)) RecordDescriptorLimits();
}

SimpleBackendImpl::~SimpleBackendImpl() {
    // There is no index if Init was never called.
    if (index_) index_->WriteToDisk();
    std::vector<std::shared_ptr<SimpleEntryImpl>> entries;
    // Closing can make entries take themselves out of the map, which would spoil a loop over it.
    // The copies also keep them alive until all have been told.
    for (const auto& [entry_hash, entry] : active_entries_) entries.push_back(entry->shared_from_this());
    for (const auto& entry : entries) entry->OnCacheClosing();
    // From here on, a token that is released leaves the map alone, because its weak pointer is
    // empty.
    weak_.InvalidateWeakPtrs();  // nobody is called back
}

int SimpleBackendImpl::Init(CompletionCallback callback) {
    worker_pool_ = dulm::shared<SimpleCachePool>().pool->GetTaskRunnerWithShutdownMode(ShutdownMode::Continue);
    auto index_file = std::make_unique<SimpleIndexFile>(settings_.cache_thread, worker_pool_, histograms_, settings_.path);
    // The base class is private, so the conversion has to be made here; make_unique has no access
    // to it.
    index_ = std::make_unique<SimpleIndex>(static_cast<SimpleIndexDelegate*>(this), histograms_, std::move(index_file));
    // The callback has its own copy of the histograms and needs nothing from the backend.
    index_->ExecuteWhenReady([histograms = histograms_, began = TimeTicks::Now()](int result) {
        histograms.Time(result == OK ? "CreationToIndex" : "CreationToIndexFail", TimeTicks::Now() - began);
    });
    const auto begin = [this, callback = std::move(callback)] {
        // Filled on the cache thread and read by the reply, which runs after the task. The task
        // itself uses copies and a static method only, so the backend may be gone by then.
        const auto checked = std::make_shared<DirectoryCheckResult>();
        settings_.cache_thread->PostTaskAndReply(
            [=, path = settings_.path, max_bytes = settings_.max_bytes] { *checked = PrepareCacheDirectory(path, max_bytes); },
            weak_.GetWeakPtr().Bind([=, this] { OnCacheDirectoryReady(callback, *checked); }));
    };
    // Another cache may still be finishing its work in this folder, and nothing may be touched
    // before its hold ends. Operations can already be called, since the index exists.
    folder_hold_ = FolderHold::Take(settings_.path, weak_.GetWeakPtr().Bind(begin));
    return ERR_IO_PENDING;
}

SimpleBackendImpl::DirectoryCheckResult SimpleBackendImpl::PrepareCacheDirectory(const FilePath& path, int32_t suggested_maximum) {
    const std::string& shown = path.value();
    const bool exists = PathExists(path) || CreateDirectoryPath(path);
    if (!exists) LogError("Failed to create directory: " + shown);
    if (!exists || !UpgradeCacheDirectory(path)) {
        LogError("Simple Cache Backend: wrong file structure on disk: " + shown);
        return {};
    }
    FileInfo facts;
    // Read after the upgrade, which can itself write to the folder. The index compares this time
    // with the one in its file.
    GetFileInfo(path, facts);
    // Zero means that the caller has no wish; the size then depends on the free space of the disk.
    const int32_t maximum = suggested_maximum ? suggested_maximum : PreferredCacheSize(FreeDiskBytes(path));
    return {OK, facts.last_modified, uint64_t(maximum)};
}

void SimpleBackendImpl::OnCacheDirectoryReady(const CompletionCallback& callback, const DirectoryCheckResult& checked) {
    if (checked.result == OK) {
        index_->SetMaxSize(checked.maximum_size);
        index_->Initialize(checked.last_modified);
    }
    // Comes last, since the caller may destroy the cache in it.
    callback(checked.result);
}

void SimpleBackendImpl::RecordDescriptorLimits() const {
    rlimit limit;
    const bool is_known = getrlimit(RLIMIT_NOFILE, &limit) == 0;
    // 1 says that the limits couldn't be read, 2 that they are known; 3 is the bound of the
    // enumeration.
    histograms_.Enumeration("FileDescriptorLimitStatus", is_known ? 2 : 1, 3);
    if (!is_known) return;
    histograms_.Sparse("FileDescriptorLimitSoft", int64_t(limit.rlim_cur));
    histograms_.Sparse("FileDescriptorLimitHard", int64_t(limit.rlim_max));
}

// ---- Single entries ----

bool SimpleBackendImpl::Defer(uint64_t entry_hash, Closure operation) {
    // The presence of the hash is what counts: a doom that nobody waits for has an empty list
    // here.
    const auto found = entries_pending_doom_.find(entry_hash);
    if (found == entries_pending_doom_.end()) return false;
    found->second.push_back(std::move(operation));
    return true;
}

void SimpleBackendImpl::NoteDoomFinished(uint64_t entry_hash) {
    // Taken out before anything runs, or the operations would find the hash still blocked and
    // queue up again. If one of them starts another doom of this hash, those behind it are
    // deferred anew.
    const auto waiting = entries_pending_doom_.extract(entry_hash);
    if (waiting.empty()) return;
    // Each operation may call back a user who destroys the cache, so this is asked before every
    // one.
    for (const auto alive = weak_.GetWeakPtr(); const Closure& operation : waiting.mapped())
        if (alive) operation();
}

/// Of two keys with one hash, the one that was asked for later stays.
void SimpleBackendImpl::DoomOtherKey(uint64_t entry_hash, const std::string& key) {
    const auto found = active_entries_.find(entry_hash);
    // An entry that was opened by its hash may not know its key yet; it is left alone here. The
    // shared pointer keeps the entry alive should it leave the map during the call.
    if (found != active_entries_.end() && found->second->key().value_or(key) != key) found->second->shared_from_this()->StartDoom(nullptr);
}

/// Without a key, it comes from the entry's files.
std::shared_ptr<SimpleEntryImpl> SimpleBackendImpl::FindOrCreateActiveEntry(uint64_t entry_hash, const std::string* key) {
    // Finds the entry or makes the place for it in one step. A new place holds null until the
    // entry is set below, before anyone else can look.
    const auto [place, is_new] = active_entries_.try_emplace(entry_hash);
    if (!is_new) {
        auto entry = place->second->shared_from_this();
        if (key && !entry->key()) entry->SetEntryKey(*key);
        return entry;
    }
    const auto entry = std::make_shared<SimpleEntryImpl>(*this, entry_hash);
    place->second = entry.get();
    const auto leave = [entry_hash](SimpleBackendImpl* backend) { backend->active_entries_.erase(entry_hash); };
    // A shared pointer runs its deleter even when it holds null. The entry thus leaves the map
    // when it lets go of the token, and the plain pointer there must not be used after that. The
    // weak pointer covers entries that outlive the cache.
    entry->AttachActiveToken(std::shared_ptr<void>(nullptr, [leave, weak = weak_.GetWeakPtr()](void*) {
        if (weak) leave(weak.get());
    }));
    if (key) entry->SetEntryKey(*key);
    return entry;
}

CacheEntryResult SimpleBackendImpl::OpenEntry(const std::string& key, CacheEntryCallback callback) {
    const uint64_t entry_hash = SimpleCacheEntryHashFromKey(key);
    // Before Defer, so that this operation waits if a doom has just begun here.
    DoomOtherKey(entry_hash, key);
    if (Defer(entry_hash, [=, this] { AnswerLate(callback, OpenEntry(key, callback)); })) return {ERR_IO_PENDING};
    const auto on_open_done = weak_.GetWeakPtr().Bind([=, this](CacheEntryResult opened) {
        if (opened.result == OK) {
            // Files are named after the hash, so they can belong to another key with the same one.
            // Such an entry is doomed and the caller is told that there is none.
            const bool is_this_key = opened.entry->GetKey() == key;  // as its files have it
            histograms_.Boolean("KeyMatchedOnOpen", is_this_key);
            if (!is_this_key) {
                opened.entry->Doom();
                opened = {ERR_FAILED};
            }
        }
        if (callback) callback(std::move(opened));
    });
    return FindOrCreateActiveEntry(entry_hash, &key)->StartOpen(on_open_done);
}

CacheEntryResult SimpleBackendImpl::CreateEntry(const std::string& key, CacheEntryCallback callback) {
    const uint64_t entry_hash = SimpleCacheEntryHashFromKey(key);
    DoomOtherKey(entry_hash, key);
    if (Defer(entry_hash, [=, this] { AnswerLate(callback, CreateEntry(key, callback)); })) return {ERR_IO_PENDING};
    return FindOrCreateActiveEntry(entry_hash, &key)->StartCreate(callback);
}

int SimpleBackendImpl::DoomEntry(const std::string& key, CompletionCallback callback) {
    const uint64_t entry_hash = SimpleCacheEntryHashFromKey(key);
    if (Defer(entry_hash, [=, this] { AnswerLate(callback, DoomEntry(key, callback)); })) return ERR_IO_PENDING;
    return FindOrCreateActiveEntry(entry_hash, &key)->StartDoom(callback);
}

CacheEntryResult SimpleBackendImpl::OpenEntryByHash(uint64_t entry_hash, CacheEntryCallback callback) {
    if (Defer(entry_hash, [=, this] { AnswerLate(callback, OpenEntryByHash(entry_hash, callback)); })) return {ERR_IO_PENDING};
    return FindOrCreateActiveEntry(entry_hash, nullptr)->StartOpen(callback);
}

/// That there was none is fine here.
int SimpleBackendImpl::DoomEntryByHash(uint64_t entry_hash, CompletionCallback callback) {
    if (Defer(entry_hash, [=, this] { AnswerLate(callback, DoomEntryByHash(entry_hash, callback)); })) return ERR_IO_PENDING;
    // An entry in use has to do this itself, as it knows its open files. Otherwise the hash is
    // neither active nor blocked, so DoomEntries puts it with the unused ones and doesn't call
    // back into this method.
    const auto found = active_entries_.find(entry_hash);
    if (found != active_entries_.end())
        return found->second->shared_from_this()->StartDoom([=](int result) { callback(result == ERR_FILE_NOT_FOUND ? OK : result); });
    DoomEntries({entry_hash}, callback);
    return ERR_IO_PENDING;
}

// ---- Many entries ----

/// Those that nobody uses go together, the others one by one.
void SimpleBackendImpl::DoomEntries(std::vector<uint64_t> entry_hashes, CompletionCallback callback) {
    // Puts the unused ones first. A hash whose doom is still running counts as in use, because it
    // has to wait.
    const auto in_use = std::partition(entry_hashes.begin(), entry_hashes.end(), [&](uint64_t entry_hash) {
        return !active_entries_.contains(entry_hash) && !entries_pending_doom_.contains(entry_hash);
    });
    const std::vector<uint64_t> individual(in_use, entry_hashes.end());
    entry_hashes.erase(in_use, entry_hashes.end());

    // One for each individual doom and one for the task that deletes the rest: of five hashes with
    // two in use, that makes 3. The task is posted even if its list is empty, so the last count
    // always comes.
    const CompletionCallback barrier = BarrierCompletion(int(individual.size()) + 1, std::move(callback));
    for (const uint64_t entry_hash : individual) {
        AnswerLate(barrier, DoomEntryByHash(entry_hash, barrier));
        index_->Remove(entry_hash);
    }
    for (const uint64_t entry_hash : entry_hashes) {
        // The table forgets the entry at once, while its files still exist. The mark in the next
        // line makes a new entry of this hash wait until they are gone.
        index_->Remove(entry_hash);
        NoteDoomStarted(entry_hash);
    }
    const auto result = std::make_shared<int>();
    const Closure on_done = weak_.GetWeakPtr().Bind([=, this] { OnMassDoomDone(entry_hashes, barrier, *result); });
    // The reply holds the folder even if the cache is destroyed first, so the next cache there
    // can't create files that this task would then delete.
    worker_pool_->PostTaskAndReply([=, folder = settings_.path] { *result = SimpleSyncEntry::SyncDoomEntrySet(entry_hashes, folder); },
                                   [on_done, hold = folder_hold_] { on_done(); });
}

void SimpleBackendImpl::OnMassDoomDone(const std::vector<uint64_t>& entry_hashes, const CompletionCallback& callback, int result) {
    const auto alive = weak_.GetWeakPtr();
    // Waiting operations go ahead of the callback, and either may destroy the cache.
    for (const uint64_t entry_hash : entry_hashes)
        if (alive) NoteDoomFinished(entry_hash);
    if (alive) callback(result);
}

int SimpleBackendImpl::DoomEntriesBetween(Time initial, Time end, CompletionCallback callback) {
    // Only the loaded table knows when entries were used. DoomAllEntries comes this way as well,
    // with two null times for no bounds.
    return index_->ExecuteWhenReady(weak_.GetWeakPtr().Bind([=, this](int result) {
        if (result == OK)
            DoomEntries(index_->HashesUsedBetween(initial, end), callback);
        else if (callback)
            callback(result);
    }));
}

std::unique_ptr<CacheIterator> SimpleBackendImpl::CreateIterator() { return std::make_unique<SimpleBackendIterator>(weak_.GetWeakPtr()); }

void SimpleBackendImpl::GetStats(std::vector<std::pair<std::string, std::string>>& stats) {
    stats.emplace_back("Cache type", "Simple Cache");
}

// Marks the entry as used without opening it, and does nothing if the table doesn't have it.
void SimpleBackendImpl::OnExternalCacheHit(const std::string& key) { index_->TouchIfPresent(SimpleCacheEntryHashFromKey(key)); }

FileCacheBackendMaker SimpleCacheMaker() {
    return [](const CacheBackendSettings& settings) { return std::make_unique<SimpleBackendImpl>(settings); };
}

}  // namespace net
