#pragma once
#include "net/http/cache/http_cache.h"

namespace net {

/// What lies in which stream of an entry. Metadata is what others store beside the response.
enum CacheEntryStream { kResponseInfoStream, kBodyStream, kMetadataStream };

/// An open entry and who uses it. It closes with the last of those, who hold it together.
struct HttpCache::ActiveEntry {
    ActiveEntry(WeakPtr<HttpCache> cache, std::string key, std::unique_ptr<CacheEntry> disk_entry)
        : cache(std::move(cache)), key(std::move(key)), disk_entry(std::move(disk_entry)) {}
    ~ActiveEntry();

    const WeakPtr<HttpCache> cache;
    const std::string key;
    const std::unique_ptr<CacheEntry> disk_entry;
    Transaction* writer = nullptr;
    int readers = 0;
    std::list<WeakPtr<Transaction>> pending_queue;
    bool will_process_pending_queue = false;  // a task is posted
    bool is_doomed = false;
};

}  // namespace net
