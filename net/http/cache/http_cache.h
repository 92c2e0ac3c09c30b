#pragma once
#include <list>
#include <unordered_map>

#include "net/disk_cache/disk_cache.h"
#include "net/http/session/http_transaction.h"
#include "net/runtime/weak_ptr.h"

namespace net {

class DiskBasedCertCache;

/// Stands in front of the network and answers what it has kept: whoever makes requests takes it as his transaction factory. Lives on the
/// network thread. Transactions may outlive it, but only fail then.
///
///     HttpCache cache(std::make_unique<NetworkTransactionFactory>(session),
///                     std::make_unique<DefaultCacheBackendFactory>(CacheBackendSettings{CacheType::kMemory}), net_log);
///     cache.CreateTransaction(LOW, transaction);
///
/// For each key there is one entry at a time, with one transaction that may write, or any number that read it. The others wait for their
/// turn. A writer that fails leaves no entry, and those who waited begin again.
class HttpCache : public HttpTransactionFactoryBase {
public:
    HttpCache(std::unique_ptr<HttpTransactionFactoryBase> network, std::unique_ptr<CacheBackendFactory> backend_factory,
              NetLog* net_log = nullptr);
    ~HttpCache() override;

    int CreateTransaction(PriorityLevel priority, std::unique_ptr<HttpTransactionBase>& transaction) override;
    HttpNetworkSession* Session() override { return network_->Session(); }

    /// Where the entries lie; for others who keep something there. The first who needs it has it made.
    int ObtainBackend(CompletionCallback callback);
    CacheBackend* CurrentBackend() const { return backend_.get(); }  // null until it is made, and when that failed
    /// Once there is a back end. What has been asked for before is neither kept nor given to others, also if it comes later.
    int DoomAllEntries(CompletionCallback callback);

    static std::string GenerateCacheKey(const HttpRequestInfo& request);
    /// What stands in an entry's stream 0.
    static bool ParseResponseInfo(std::string_view bytes, HttpResponseInfo& response, bool& is_truncated);

private:
    class Transaction;
    struct ActiveEntry;
    using ActiveEntryRef = std::shared_ptr<ActiveEntry>;
    enum class Operation { kOpen, kCreate, kDoom };
    struct Wish {
        Operation operation;
        WeakPtr<Transaction> transaction;
        bool is_for_nobody = false;  // so nobody would ask again
    };
    struct PendingOperation {
        Wish first;             // what the back end is doing
        std::list<Wish> later;  // for the same key
    };

    void OnBackendCreated(CacheBackendResult made);
    void AnswerBackendWaiter(int result);

    // For transactions. What is ERR_IO_PENDING comes back by their `OnAnswer`.
    int GetBackendForTransaction(Transaction& transaction);
    int OpenEntry(Transaction& transaction, ActiveEntryRef& entry);
    int CreateEntry(Transaction& transaction, ActiveEntryRef& entry);
    int DoomEntry(const std::string& key, Transaction* transaction = nullptr);  // null: nobody waits for it
    void DoomEntryForUrl(const QURL& url);
    int AddTransactionToEntry(const ActiveEntryRef& entry, Transaction& transaction);
    void DoneWithEntry(const ActiveEntryRef& entry, Transaction& transaction, bool success);
    void ConvertWriterToReader(const ActiveEntryRef& entry);
    LoadState PendingLoadState(const Transaction& transaction) const;

    ActiveEntryRef FindActiveEntry(const std::string& key) const;
    ActiveEntryRef ActivateEntry(const std::string& key, std::unique_ptr<CacheEntry> disk_entry);
    CacheEntryResult StartOperation(const std::string& key, Wish wish);
    void OnOperationDone(std::string key, CacheEntryResult done);
    void AnswerLaterWishes(const std::string& key, Operation first, int result, bool fail, std::list<Wish> wishes);
    void Doom(ActiveEntry& entry);
    void ProcessPendingQueue(const ActiveEntryRef& entry);
    void OnProcessPendingQueue(const ActiveEntryRef& entry);

    const std::shared_ptr<HttpTransactionFactoryBase> network_;
    NetLog* const net_log_;

    std::unique_ptr<CacheBackendFactory> backend_factory_;  // until it has made one
    TimeTicks next_try_;
    bool is_building_backend_ = false;
    std::list<CompletionCallback> backend_waiters_;
    std::unique_ptr<CacheBackend> backend_;
    std::unique_ptr<DiskBasedCertCache> cert_cache_;  // null unless an experiment asks for it

    std::unordered_map<std::string, std::weak_ptr<ActiveEntry>> active_entries_;  // but for doomed ones
    std::unordered_map<std::string, PendingOperation> pending_operations_;
    int generation_ = 0;  // of transactions: the next one begins when all entries are doomed
    WeakPtrMaker<HttpCache> weak_{this};
};

}  // namespace net
