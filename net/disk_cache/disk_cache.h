#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "net/base/io_buffer.h"
#include "net/base/net_errors.h"
#include "net/runtime/files/file_path.h"
#include "net/runtime/time.h"

// What every cache can do: one that keeps files, or one in memory. All of it lives on the network thread, whatever threads a cache
// works on behind it.
//
// An operation that takes a callback gives its result at once and never calls back, or answers ERR_IO_PENDING and calls back once, later.
// Whatever it makes comes with the result: a caller that is gone by then has nothing to clean up. Once the cache itself is destroyed,
// nobody is called back.

namespace net {

class NetLog;
class TaskRunner;

/// What is kept under one key: three streams of bytes, and a space of 64-bit offsets that may have gaps. An entry that is sparse uses its
/// streams for that, so take the one or the other.
///
/// This is a caller's own hold on it; destroying it closes it. Operations still under way then end and call back all the same. It may
/// outlive its cache, but can do little then.
class CacheEntry {
public:
    static constexpr int kStreamCount = 3;

    virtual ~CacheEntry() = default;

    /// Nobody finds it any more, and another can be made under its key. Its bytes go once nobody holds it.
    virtual void Doom() = 0;

    virtual std::string GetKey() const = 0;
    virtual Time GetLastUsed() const = 0;      // read or written
    virtual Time GetLastModified() const = 0;  // written
    virtual int GetDataSize(int stream) const = 0;

    // They give the number of bytes. Operations on one stream take effect in the order of their calls.
    virtual int ReadData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) = 0;
    /// A gap before the offset is filled with zeros. With `truncate` the stream ends after what is written, else it only grows.
    virtual int WriteData(int stream, int offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback,
                          bool truncate) = 0;

    // An entry that can't be sparse answers ERR_CACHE_OPERATION_NOT_SUPPORTED. One of these operations at a time.
    virtual int ReadSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) = 0;  // to a gap
    virtual int WriteSparseData(int64_t offset, std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) = 0;

    /// The first bytes within a range that are there without a gap.
    struct AvailableRange {
        int result;  // how many; 0: none
        int64_t start = 0;
    };
    using RangeCallback = std::function<void(AvailableRange)>;
    virtual AvailableRange GetAvailableRange(int64_t offset, int length, RangeCallback callback) = 0;

    virtual bool CanBeSparse() const = 0;  // true if it is sparse already
    /// The operation under way ends early. Until ReadyForSparseIO says OK, no other may begin.
    virtual void CancelSparseIO() = 0;
    virtual int ReadyForSparseIO(CompletionCallback callback) = 0;
};

/// An entry, if the result is OK.
struct CacheEntryResult {
    int result;
    std::unique_ptr<CacheEntry> entry = nullptr;
};
using CacheEntryCallback = std::function<void(CacheEntryResult)>;

/// Walks through the entries of a cache, which may change meanwhile. Opening them doesn't count as use.
class CacheIterator {
public:
    virtual ~CacheIterator() = default;
    virtual CacheEntryResult OpenNextEntry(CacheEntryCallback callback) = 0;  // an error at the end, and when the cache is gone
};

/// What a cache is for. The numbers name its histograms.
enum class CacheType : int32_t {
    kHttp = 0,
    kMemory = 1,
    kMedia = 2,
    kApplication = 3,
    kRankedByChange = 4,  // an entry that is only read becomes no younger by that
    kOneLargeStream = 5,  // a single stream may take all the space, not only an eighth of it
};

class CacheBackend {
public:
    virtual ~CacheBackend() = default;

    virtual CacheType GetCacheType() const = 0;
    virtual int GetEntryCount() const = 0;

    virtual CacheEntryResult OpenEntry(const std::string& key, CacheEntryCallback callback) = 0;    // one that exists
    virtual CacheEntryResult CreateEntry(const std::string& key, CacheEntryCallback callback) = 0;  // one that doesn't

    virtual int DoomEntry(const std::string& key, CompletionCallback callback) = 0;
    virtual int DoomAllEntries(CompletionCallback callback) = 0;
    // By their last use. The end doesn't belong to the span; a null one means that there is none.
    virtual int DoomEntriesBetween(Time initial, Time end, CompletionCallback callback) = 0;
    virtual int DoomEntriesSince(Time initial, CompletionCallback callback) = 0;

    virtual std::unique_ptr<CacheIterator> CreateIterator() = 0;
    virtual void GetStats(std::vector<std::pair<std::string, std::string>>& stats) = 0;  // appends names and values
    virtual void OnExternalCacheHit(const std::string& key) = 0;  // counts as use: somebody else has kept the content
};

/// What a cache is made of.
struct CacheBackendSettings {
    CacheType type = CacheType::kHttp;
    FilePath path;
    int32_t max_bytes = 0;                          // 0: the cache chooses
    std::shared_ptr<TaskRunner> cache_thread = {};  // for its files
    NetLog* net_log = nullptr;                      // outlives it
};

/// A cache that keeps files. It answers once `Init` has ended well; after a failure it is destroyed, maybe in the callback.
class FileCacheBackend : public CacheBackend {
public:
    virtual int Init(CompletionCallback callback) = 0;
};

/// How a library of such caches plugs in: it offers one of these, which touches no file yet.
using FileCacheBackendMaker = std::function<std::unique_ptr<FileCacheBackend>(const CacheBackendSettings&)>;

/// A cache, if the result is OK.
struct CacheBackendResult {
    int result;
    std::unique_ptr<CacheBackend> backend = nullptr;
};
using CacheBackendCallback = std::function<void(CacheBackendResult)>;

/// Makes the cache when the first request needs it.
class CacheBackendFactory {
public:
    virtual ~CacheBackendFactory() = default;
    virtual CacheBackendResult CreateBackend(NetLog* net_log, CacheBackendCallback callback) = 0;
};

/// One cache of the type kMemory, at once, or one that keeps files. With `force`, a folder that can't be opened as a cache is moved out of
/// the way, once, and a new one begun in its place. Destroying the factory gives up what it hasn't finished.
class DefaultCacheBackendFactory : public CacheBackendFactory {
public:
    explicit DefaultCacheBackendFactory(CacheBackendSettings settings, FileCacheBackendMaker make = nullptr, bool force = true);
    ~DefaultCacheBackendFactory() override;
    CacheBackendResult CreateBackend(NetLog* net_log, CacheBackendCallback callback) override;

private:
    int Begin();
    bool Retry(int result);
    void OnInitialized(int result);
    CacheBackendResult Finish(int result);

    CacheBackendSettings settings_;
    const FileCacheBackendMaker make_;
    const bool force_;
    bool has_retried_ = false;
    std::unique_ptr<FileCacheBackend> backend_;  // while it starts
    CacheBackendCallback callback_;
};

}  // namespace net
