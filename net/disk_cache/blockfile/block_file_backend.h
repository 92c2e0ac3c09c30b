#pragma once
#include "net/disk_cache/blockfile/backend_impl.h"
#include "net/disk_cache/blockfile/in_flight_io.h"
#include "net/disk_cache/disk_cache.h"

namespace net {

/// A cache whose small entries share a few files, which makes them cheap: the one for HTTP. It works on the cache thread and answers with
/// ERR_IO_PENDING always, or nearly. What was written is safe once its entry is closed; an entry that was open when the program was killed
/// is gone. Its destructor waits for the cache thread.
class BlockFileBackend : public FileCacheBackend {
public:
    explicit BlockFileBackend(const CacheBackendSettings& settings, const BlockFileOptions& options = {});
    ~BlockFileBackend() override;

    int Init(CompletionCallback callback) override;

    CacheType GetCacheType() const override { return type_; }
    int GetEntryCount() const override { return impl_->GetEntryCount(); }
    CacheEntryResult OpenEntry(const std::string& key, CacheEntryCallback callback) override;
    CacheEntryResult CreateEntry(const std::string& key, CacheEntryCallback callback) override;
    int DoomEntry(const std::string& key, CompletionCallback callback) override;
    int DoomAllEntries(CompletionCallback callback) override;
    int DoomEntriesBetween(Time initial, Time end, CompletionCallback callback) override;
    int DoomEntriesSince(Time initial, CompletionCallback callback) override;
    std::unique_ptr<CacheIterator> CreateIterator() override;
    void GetStats(std::vector<std::pair<std::string, std::string>>& stats) override;  // waits for the cache thread
    void OnExternalCacheHit(const std::string& key) override;

private:
    int Post(std::function<int(BackendImpl&)> work, CompletionCallback callback);

    const CacheType type_;
    const std::shared_ptr<TaskRunner> cache_thread_;
    const std::shared_ptr<BackendImpl> impl_;  // whose member functions belong to the cache thread
    const std::shared_ptr<InFlightIOController> operations_ = std::make_shared<InFlightIOController>();
};

/// For a DefaultCacheBackendFactory.
FileCacheBackendMaker BlockFileCacheMaker(const BlockFileOptions& options = {});

}  // namespace net
