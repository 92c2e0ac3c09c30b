/*
 * Starts a cache and, if it is broken, starts it once more in a fresh folder. CreateBackend and
 * OnInitialized are the two ways to the end, for an answer at once and for a late one; both go
 * through Retry and Finish. Until then backend_ holds the cache that is starting, so destroying
 * the factory destroys that too.
 */
#include "net/disk_cache/disk_cache.h"

#include "net/disk_cache/cache_util.h"
#include "net/disk_cache/in_memory_backend.h"
#include "net/runtime/logging.h"

namespace net {

DefaultCacheBackendFactory::DefaultCacheBackendFactory(CacheBackendSettings settings, FileCacheBackendMaker make, bool force)
    : settings_(std::move(settings)), make_(std::move(make)), force_(force) {}

DefaultCacheBackendFactory::~DefaultCacheBackendFactory() = default;

CacheBackendResult DefaultCacheBackendFactory::CreateBackend(NetLog* net_log, CacheBackendCallback callback) {
    settings_.net_log = net_log;
    if (settings_.type == CacheType::kMemory) return {OK, std::make_unique<InMemoryBackend>(settings_.max_bytes, net_log)};
    callback_ = std::move(callback);
    has_retried_ = false;
    const int result = Begin();
    // With a result at once, the stored callback isn't called; the caller gets everything from the
    // return value.
    return result == ERR_IO_PENDING ? CacheBackendResult{result} : Finish(result);
}

int DefaultCacheBackendFactory::Begin() {
    for (;;) {
        backend_ = make_(settings_);
        const int result = backend_->Init([this](int result) { OnInitialized(result); });
        // Goes round at most twice, as Retry agrees only once for each CreateBackend.
        if (result == ERR_IO_PENDING || !Retry(result)) return result;
    }
}

/// Whether there is a fresh folder for another try.
bool DefaultCacheBackendFactory::Retry(int result) {
    const bool is_broken = result != OK && result != ERR_INSUFFICIENT_RESOURCES;  // else it will do as it is, a little later
    // The order matters: the one retry is used up only by a failure that could really lead to one.
    if (!is_broken || !force_ || std::exchange(has_retried_, true)) return false;
    backend_.reset();  // it lets go of its files first
    return DelayedCacheCleanup(settings_.path);
}

void DefaultCacheBackendFactory::OnInitialized(int result) {
    // The second try may end at once or be pending again; in the latter case this method is called
    // another time.
    if (Retry(result)) result = Begin();
    if (result == ERR_IO_PENDING) return;
    // Moved to a local, because the factory and its members may be gone while the callback still
    // runs.
    const auto callback = std::exchange(callback_, nullptr);
    callback(Finish(result));  // which may destroy the factory
}

CacheBackendResult DefaultCacheBackendFactory::Finish(int result) {
    // Taken out of the member, so that a failed cache is destroyed on return.
    auto backend = std::move(backend_);
    if (result == OK) return {OK, std::move(backend)};
    LogError("Unable to create cache");
    return {result};
}

}  // namespace net
