/*
 * Hands out transactions and decides for them who may open, make, write, read or doom which entry
 * of the back end. A transaction gets the back end, then an entry by OpenEntry or CreateEntry,
 * then its place there by AddTransactionToEntry, and leaves by DoneWithEntry. StartOperation lets
 * one open, create or doom run for a key at a time, with the others noted in pending_operations_;
 * an entry's pending_queue holds those who wait for their turn with it. What can't be settled at
 * once returns ERR_IO_PENDING and is answered later by OnAnswer. Callbacks hold weak pointers,
 * since an answer may destroy a transaction or the cache itself.
 */
#include "net/http/cache/http_cache.h"

#include "net/base/upload_data_stream.h"
#include "net/http/cache/active_entry.h"
#include "net/http/cache/disk_based_cert_cache.h"
#include "net/http/cache/disk_cache_based_quic_server_info.h"
#include "net/http/cache/http_cache_transaction.h"
#include "net/http/session/http_network_session.h"
#include "net/runtime/metrics/field_trial.h"

namespace net {

constexpr Duration kPauseAfterFailure = std::chrono::minutes(1);  // until somebody has made room on the disk

HttpCache::HttpCache(std::unique_ptr<HttpTransactionFactoryBase> network, std::unique_ptr<CacheBackendFactory> backend_factory,
                     NetLog* net_log)
    : network_(std::move(network)), net_log_(net_log), backend_factory_(std::move(backend_factory)) {
    if (HttpNetworkSession* const session = Session())
        session->quic_stream_source().OfferServerInfoProvider([cache = weak_.GetWeakPtr()](const QuicServerIdentity& server) {
            return cache ? std::make_unique<DiskCacheBasedQuicServerInfo>(server, cache) : nullptr;
        });
}

// Transactions may still hold entries now. With the weak pointers gone, ~ActiveEntry no longer
// reaches for active_entries_.
HttpCache::~HttpCache() { weak_.InvalidateWeakPtrs(); }

int HttpCache::CreateTransaction(PriorityLevel priority, std::unique_ptr<HttpTransactionBase>& transaction) {
    ObtainBackend(nullptr);  // so that it is there in time
    transaction = std::make_unique<Transaction>(priority, weak_.GetWeakPtr());
    return OK;
}

// The method isn't part of the key, so a HEAD finds what a GET has stored. An upload with
// identifier 7 puts "7/" in front of the URL; identifier 0 counts as no upload.
std::string HttpCache::GenerateCacheKey(const HttpRequestInfo& request) {
    std::string key = request.url.SpecWithoutCredentialsAndRef();
    if (request.upload_data_stream && request.upload_data_stream->Identifier() != 0)
        key.insert(0, std::to_string(request.upload_data_stream->Identifier()) + "/");
    return key;
}

bool HttpCache::ParseResponseInfo(std::string_view bytes, HttpResponseInfo& response, bool& is_truncated) {
    return response.InitFromPickle(Pickle::ReadOnly(bytes), is_truncated);
}

// ---- The back end

int HttpCache::ObtainBackend(CompletionCallback callback) {
    if (backend_) return OK;
    if (!is_building_backend_) {
        // After a failure at 12:00:00 a call at 12:00:30 gets ERR_FAILED at once, and one at
        // 12:01:00 starts a new try.
        if (!backend_factory_ || TimeTicks::Now() < next_try_) return ERR_FAILED;
        // Set before the factory is called, so that whoever asks meanwhile joins backend_waiters_
        // and no second back end is begun.
        is_building_backend_ = true;
        CacheBackendResult made = backend_factory_->CreateBackend(
            net_log_, weak_.GetWeakPtr().Bind([this](CacheBackendResult later) { OnBackendCreated(std::move(later)); }));
        const int result = made.result;
        if (result != ERR_IO_PENDING) {
            OnBackendCreated(std::move(made));
            return result;
        }
    }
    if (callback) backend_waiters_.push_back(std::move(callback));
    return ERR_IO_PENDING;
}

void HttpCache::OnBackendCreated(CacheBackendResult made) {
    is_building_backend_ = false;
    if ((backend_ = std::move(made.backend)))
        backend_factory_ = nullptr;
    else
        next_try_ = TimeTicks::Now() + kPauseAfterFailure;
    if (backend_ && FieldTrialFindGroupName("CertCacheTrial") == "ExperimentGroup")
        cert_cache_ = std::make_unique<DiskBasedCertCache>(*backend_);
    AnswerBackendWaiter(made.result);
}

/// Each in a task of its own, for it may do much, or destroy the cache.
void HttpCache::AnswerBackendWaiter(int result) {
    if (backend_waiters_.empty()) return;
    const CompletionCallback callback = std::move(backend_waiters_.front());
    backend_waiters_.pop_front();
    // Posted before the callback runs, since afterwards this object may be gone. Of three waiters
    // the first is answered here and the others in one further task each, with the same result.
    if (!backend_waiters_.empty())
        GetCurrentThreadTaskRunner()->PostTask(weak_.GetWeakPtr().Bind([this, result] { AnswerBackendWaiter(result); }));
    callback(result);
}

int HttpCache::GetBackendForTransaction(Transaction& transaction) {
    return ObtainBackend([waiter = transaction.GetWeakPtr()](int result) {
        if (waiter) waiter->OnAnswer(result);
    });
}

// ---- Finding, making and dooming entries

HttpCache::ActiveEntry::~ActiveEntry() {
    // A doomed entry has left the map already, and its key may belong to a newer entry, which must
    // stay.
    if (cache && !is_doomed) cache->active_entries_.erase(key);
}

// The map doesn't own entries; they live as long as a transaction or a posted task holds them. An
// expired one counts as none.
HttpCache::ActiveEntryRef HttpCache::FindActiveEntry(const std::string& key) const {
    const auto found = active_entries_.find(key);
    return found == active_entries_.end() ? nullptr : found->second.lock();
}

HttpCache::ActiveEntryRef HttpCache::ActivateEntry(const std::string& key, std::unique_ptr<CacheEntry> disk_entry) {
    if (!disk_entry) return nullptr;
    auto entry = std::make_shared<ActiveEntry>(weak_.GetWeakPtr(), key, std::move(disk_entry));
    active_entries_[key] = entry;
    return entry;
}

int HttpCache::OpenEntry(Transaction& transaction, ActiveEntryRef& entry) {
    if (transaction.generation() != generation_) return ERR_CACHE_OPEN_FAILURE;
    if ((entry = FindActiveEntry(transaction.key()))) return OK;
    CacheEntryResult opened = StartOperation(transaction.key(), {Operation::kOpen, transaction.GetWeakPtr()});
    entry = ActivateEntry(transaction.key(), std::move(opened.entry));
    return opened.result;
}

int HttpCache::CreateEntry(Transaction& transaction, ActiveEntryRef& entry) {
    if (transaction.generation() != generation_) return ERR_CACHE_CREATE_FAILURE;
    if (FindActiveEntry(transaction.key())) return ERR_CACHE_RACE;
    CacheEntryResult created = StartOperation(transaction.key(), {Operation::kCreate, transaction.GetWeakPtr()});
    entry = ActivateEntry(transaction.key(), std::move(created.entry));
    return created.result;
}

int HttpCache::DoomEntry(const std::string& key, Transaction* transaction) {
    // An active entry is doomed on the spot, without StartOperation. Otherwise the back end is
    // asked, and a doom without a transaction is marked so that it is repeated if it had to wait
    // behind another operation.
    if (const auto active = FindActiveEntry(key)) {
        Doom(*active);
        return OK;
    }
    if (!transaction) return StartOperation(key, {Operation::kDoom, {}, true}).result;
    return StartOperation(key, {Operation::kDoom, transaction->GetWeakPtr()}).result;
}

void HttpCache::DoomEntryForUrl(const QURL& url) {
    HttpRequestInfo request;
    request.url = url;
    request.method = "GET";
    if (backend_) DoomEntry(GenerateCacheKey(request));
}

void HttpCache::Doom(ActiveEntry& entry) {
    if (std::exchange(entry.is_doomed, true)) return;
    // Out of the map first: the next request for the key gets a new entry, while those who hold
    // this one can finish with it.
    active_entries_.erase(entry.key);
    entry.disk_entry->Doom();
}

int HttpCache::DoomAllEntries(CompletionCallback callback) {
    ++generation_;
    // The map is emptied before the loop, so the erase in Doom finds nothing there and can't
    // disturb the iteration.
    for (const auto& [key, active] : std::exchange(active_entries_, {}))
        if (const auto entry = active.lock()) Doom(*entry);
    return backend_->DoomAllEntries(std::move(callback));
}

CacheEntryResult HttpCache::StartOperation(const std::string& key, Wish wish) {
    const auto [pending, is_first] = pending_operations_.try_emplace(key, PendingOperation{wish, {}});
    if (!is_first) {
        pending->second.later.push_back(wish);
        return {ERR_IO_PENDING};
    }
    const CacheEntryCallback callback =
        weak_.GetWeakPtr().Bind([this, key](CacheEntryResult done) { OnOperationDone(key, std::move(done)); });
    CacheEntryResult done{OK};
    if (wish.operation == Operation::kOpen)
        done = backend_->OpenEntry(key, callback);
    else if (wish.operation == Operation::kCreate)
        done = backend_->CreateEntry(key, callback);
    else
        done.result = backend_->DoomEntry(key, [callback](int result) { callback({result}); });
    // What is settled at once must leave the map here, for OnOperationDone is meant for pending
    // results and counts on finding its key.
    if (done.result != ERR_IO_PENDING) pending_operations_.erase(key);
    return done;
}

void HttpCache::OnOperationDone(std::string key, CacheEntryResult done) {
    // Taken out before anyone is answered, so that an answer which asks for the same key starts a
    // new operation.
    PendingOperation pending = std::move(pending_operations_.extract(key).mapped());
    const Operation operation = pending.first.operation;
    const WeakPtr<Transaction>& waiter = pending.first.transaction;
    ActiveEntryRef entry;
    if (waiter && waiter->generation() == generation_)
        entry = ActivateEntry(key, std::move(done.entry));
    else if (operation == Operation::kCreate && done.entry)
        done.entry->Doom();  // nobody will fill it
    // True also after a successful doom: its own waiter still gets OK, but those behind it get
    // ERR_CACHE_RACE.
    const bool fail = done.result == OK && !entry;
    done.entry = nullptr;

    const WeakPtr<HttpCache> self = weak_.GetWeakPtr();
    if (waiter) waiter->OnAnswer(fail && operation != Operation::kDoom ? int(ERR_CACHE_RACE) : done.result, entry);
    if (self) AnswerLaterWishes(key, operation, done.result, fail, std::move(pending.later));
}

/// Those who can't share the outcome of the first begin again.
void HttpCache::AnswerLaterWishes(const std::string& key, Operation first, int result, bool fail, std::list<Wish> wishes) {
    const WeakPtr<HttpCache> self = weak_.GetWeakPtr();
    for (const Wish& wish : wishes) {
        if (!self) return;
        ActiveEntryRef entry = FindActiveEntry(key);
        const bool creates = wish.operation == Operation::kCreate;
        // Once set, fail holds for all who come after. After a successful create, the wishes open,
        // create, doom, open get OK, ERR_CACHE_CREATE_FAILURE, ERR_CACHE_RACE and ERR_CACHE_RACE.
        // After a failed open, another open shares its error and a create gets ERR_CACHE_RACE.
        if (wish.operation == Operation::kDoom || (result == OK && !entry)) fail = true;
        if (result != OK && creates != (first == Operation::kCreate)) fail = true;
        int answer = result;
        if (fail)
            answer = ERR_CACHE_RACE;
        else if (creates && result == OK)
            answer = ERR_CACHE_CREATE_FAILURE;
        if (wish.is_for_nobody)
            DoomEntry(key);
        else if (wish.transaction)
            wish.transaction->OnAnswer(answer, answer == OK ? std::move(entry) : nullptr);
    }
}

// ---- Sharing them

int HttpCache::AddTransactionToEntry(const ActiveEntryRef& entry, Transaction& transaction) {
    // While a task for the queue is under way nobody is let in, so newcomers can't overtake the
    // one whose turn it is.
    if (!entry->writer && !entry->will_process_pending_queue) {
        if (!transaction.MayWrite()) {
            entry->readers++;
            ProcessPendingQueue(entry);
            return OK;
        }
        if (entry->readers == 0) {
            entry->writer = &transaction;
            return OK;
        }
    }
    entry->pending_queue.push_back(transaction.GetWeakPtr());
    return ERR_IO_PENDING;
}

void HttpCache::ProcessPendingQueue(const ActiveEntryRef& entry) {
    if (entry->pending_queue.empty() || std::exchange(entry->will_process_pending_queue, true)) return;
    GetCurrentThreadTaskRunner()->PostTask(weak_.GetWeakPtr().Bind([this, entry] { OnProcessPendingQueue(entry); }));
}

void HttpCache::OnProcessPendingQueue(const ActiveEntryRef& entry) {
    // Cleared first, for AddTransactionToEntry below turns everybody away while it is set.
    entry->will_process_pending_queue = false;
    if (entry->is_doomed) {  // they look for another
        for (const WeakPtr<Transaction>& waiter : std::exchange(entry->pending_queue, {}))
            if (waiter) waiter->OnAnswer(ERR_CACHE_RACE);
        return;
    }
    entry->pending_queue.remove_if([](const WeakPtr<Transaction>& waiter) { return !waiter; });
    if (entry->pending_queue.empty()) return;
    // Those who are gone were removed above, so the front is alive. A writer that must wait also
    // holds back those behind it in the queue.
    const WeakPtr<Transaction> next = entry->pending_queue.front();
    if (next->MayWrite() && entry->readers > 0) return;  // the last of them comes back here
    entry->pending_queue.pop_front();
    const int result = AddTransactionToEntry(entry, *next);
    if (result != ERR_IO_PENDING) next->OnAnswer(result);
}

void HttpCache::DoneWithEntry(const ActiveEntryRef& entry, Transaction& transaction, bool success) {
    // Only for those who were let in: whoever isn't the writer counts as a reader. Without success
    // a writer's entry is doomed; for a reader it makes no difference.
    if (entry->writer == &transaction) {
        entry->writer = nullptr;
        if (!success) Doom(*entry);
    } else {
        entry->readers--;
    }
    ProcessPendingQueue(entry);
}

void HttpCache::ConvertWriterToReader(const ActiveEntryRef& entry) {
    entry->writer = nullptr;
    entry->readers++;
    ProcessPendingQueue(entry);
}

// Whoever waits behind a writer shows how far that writer is, such as waiting for the response.
LoadState HttpCache::PendingLoadState(const Transaction& transaction) const {
    const auto entry = FindActiveEntry(transaction.key());
    return entry && entry->writer ? entry->writer->LoadStateAsWriter() : LoadState::WAITING_FOR_CACHE;
}

}  // namespace net
