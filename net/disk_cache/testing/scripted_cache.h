/*
 * Stands in for a file cache in tests of the code that uses one. Operations that take a callback
 * go by name through Answer, which runs them on a cache in memory, at once or in a posted task, or
 * puts a scripted failure in their place. Entries and iterators are wrapped, so that their
 * operations come back to the same Answer. The script is held by reference and looked up at each
 * call, so a test can change it while the cache is in use.
 */
#pragma once
#include "net/disk_cache/in_memory_backend.h"
#include "net/runtime/task_runner.h"

namespace net {

/// How the caches of a test behave. It outlives them.
struct CacheScript {
    bool answers_late = true;             // as a cache with files would
    // The value is the error to answer, and it applies until the test removes it. Names must match
    // whole: "read 0" leaves stream 1 alone. "doom" covers all four ways of dooming in the cache,
    // "open" also the steps of an iterator, and "ready" works too.
    std::map<std::string, int> failures;  // by operation: "init", "open", "create", "doom", "read 0", "write 1", "sparse"
    // Counts caches, not entries, so a test can see whether another one was made.
    int created = 0;
};

/// Keeps its entries in memory, but does what it is told later, in order, and can be made to fail.
class ScriptedCache : public FileCacheBackend {
public:
    ScriptedCache(CacheScript& script, const CacheBackendSettings& settings)
        : script_(script), memory_(settings.max_bytes, settings.net_log) {
        script.created++;
    }
    // The maker refers to the script as well, so the script has to outlive it too.
    static FileCacheBackendMaker Maker(CacheScript& script) {
        return [&script](const CacheBackendSettings& settings) { return std::make_unique<ScriptedCache>(script, settings); };
    }

    int Init(CompletionCallback callback) override {
        return Answer<int>("init", callback, [] { return OK; });
    }
    CacheType GetCacheType() const override { return CacheType::kHttp; }
    int GetEntryCount() const override { return memory_.GetEntryCount(); }
    CacheEntryResult OpenEntry(const std::string& key, CacheEntryCallback callback) override {
        // The key is captured by value, since the operation may run after the caller's string is
        // gone. The cache in memory gets an empty callback because its return value is taken as
        // the final answer.
        return Answer<CacheEntryResult>("open", callback, [=, this] { return Wrap(memory_.OpenEntry(key, {})); });
    }
    CacheEntryResult CreateEntry(const std::string& key, CacheEntryCallback callback) override {
        return Answer<CacheEntryResult>("create", callback, [=, this] { return Wrap(memory_.CreateEntry(key, {})); });
    }
    int DoomEntry(const std::string& key, CompletionCallback callback) override {
        return Answer<int>("doom", callback, [=, this] { return memory_.DoomEntry(key, {}); });
    }
    int DoomAllEntries(CompletionCallback callback) override {
        return Answer<int>("doom", callback, [=, this] { return memory_.DoomAllEntries({}); });
    }
    int DoomEntriesBetween(Time initial, Time end, CompletionCallback callback) override {
        return Answer<int>("doom", callback, [=, this] { return memory_.DoomEntriesBetween(initial, end, {}); });
    }
    int DoomEntriesSince(Time initial, CompletionCallback callback) override {
        return Answer<int>("doom", callback, [=, this] { return memory_.DoomEntriesSince(initial, {}); });
    }
    std::unique_ptr<CacheIterator> CreateIterator() override {
        return std::make_unique<Iterator>(weak_.GetWeakPtr(), memory_.CreateIterator());
    }
    void GetStats(std::vector<std::pair<std::string, std::string>>&) override {}
    void OnExternalCacheHit(const std::string& key) override { memory_.OnExternalCacheHit(key); }

private:
    // The script is consulted when the call is made, not when the task runs. A scripted failure
    // replaces the operation, so with "doom" set the entry stays as it was. Result must be
    // constructible from a bare error code; a failed open thus carries no entry. When answering
    // late, the operation itself waits in the task, so nothing has changed yet when ERR_IO_PENDING
    // is returned.
    template <class Result>
    Result Answer(const std::string& name, std::function<void(Result)> callback, std::function<Result()> operation) {
        const auto failure = script_.failures.find(name);
        if (failure != script_.failures.end()) operation = [result = failure->second] { return Result{result}; };
        if (!script_.answers_late) return operation();
        // Bound to the weak pointer, because the operation works on this cache's members.
        GetCurrentThreadTaskRunner()->PostTask(weak_.GetWeakPtr().Bind([=] { callback(operation()); }));
        return Result{ERR_IO_PENDING};
    }

    // Doom and the getters go straight to the entry in memory and don't wait for posted tasks.
    // GetDataSize, for example, gives the old size until the task of a late write has run.
    class Entry : public CacheEntry {
    public:
        Entry(WeakPtr<ScriptedCache> cache, std::shared_ptr<CacheEntry> entry) : cache_(std::move(cache)), entry_(std::move(entry)) {}

        void Doom() override { entry_->Doom(); }
        std::string GetKey() const override { return entry_->GetKey(); }
        Time GetLastUsed() const override { return entry_->GetLastUsed(); }
        Time GetLastModified() const override { return entry_->GetLastModified(); }
        int GetDataSize(int stream) const override { return entry_->GetDataSize(stream); }
        int ReadData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
            // The operation holds its own share of the entry in memory, so the caller may drop
            // this wrapper while the task is still waiting.
            return Answer<int>("read " + std::to_string(stream), callback,
                               [=, entry = entry_] { return entry->ReadData(stream, offset, buffer, length, {}); });
        }
        int WriteData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback,
                      bool truncate) override {
            return Answer<int>("write " + std::to_string(stream), callback,
                               [=, entry = entry_] { return entry->WriteData(stream, offset, buffer, length, {}, truncate); });
        }
        int ReadSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
            return Answer<int>("sparse", callback, [=, entry = entry_] { return entry->ReadSparseData(offset, buffer, length, {}); });
        }
        int WriteSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override {
            return Answer<int>("sparse", callback, [=, entry = entry_] { return entry->WriteSparseData(offset, buffer, length, {}); });
        }
        AvailableRange GetAvailableRange(int64_t offset, int length, RangeCallback callback) override {
            return Answer<AvailableRange>("sparse", callback, [=, entry = entry_] { return entry->GetAvailableRange(offset, length, {}); });
        }
        bool CanBeSparse() const override { return entry_->CanBeSparse(); }
        // A sparse operation that has already been posted still runs and answers.
        void CancelSparseIO() override {}
        int ReadyForSparseIO(CompletionCallback callback) override {
            return Answer<int>("ready", callback, [] { return OK; });
        }

    private:
        template <class Result>
        Result Answer(const std::string& name, std::function<void(Result)> callback, std::function<Result()> operation) {
            // Once the cache is gone the error is returned at once, even if the script says to
            // answer late, and the callback isn't called.
            return cache_ ? cache_->Answer<Result>(name, callback, operation) : Result{ERR_UNEXPECTED};
        }
        const WeakPtr<ScriptedCache> cache_;
        const std::shared_ptr<CacheEntry> entry_;
    };

    class Iterator : public CacheIterator {
    public:
        Iterator(WeakPtr<ScriptedCache> cache, std::shared_ptr<CacheIterator> iterator)
            : cache_(std::move(cache)), iterator_(std::move(iterator)) {}
        CacheEntryResult OpenNextEntry(CacheEntryCallback callback) override {
            if (!cache_) return {ERR_FAILED};
            return cache_->Answer<CacheEntryResult>(
                "open", callback, [cache = cache_, iterator = iterator_] { return cache->Wrap(iterator->OpenNextEntry({})); });
        }

    private:
        const WeakPtr<ScriptedCache> cache_;
        const std::shared_ptr<CacheIterator> iterator_;
    };

    // Without an entry the result passes through as it is, error included.
    CacheEntryResult Wrap(CacheEntryResult opened) {
        if (opened.entry) opened.entry = std::make_unique<Entry>(weak_.GetWeakPtr(), std::move(opened.entry));
        return opened;
    }

    CacheScript& script_;
    InMemoryBackend memory_;
    // Declared last and so destroyed first: the weak pointers are dead before memory_ goes.
    WeakPtrMaker<ScriptedCache> weak_{this};
};

}  // namespace net
