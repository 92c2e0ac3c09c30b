#pragma once
#include "platform/dispatch/lock.h"
#include "platform/url/request.h"

namespace dulm {

/// Responses by their addresses, with a limit on the bytes of all bodies. The ones unused for longest go first; one that
/// somebody has reserved stays for a while. May be used on any thread.
class BVKURLCache : public NSObject {
public:
    struct Cached {
        std::shared_ptr<NSHTTPURLResponse> response;
        std::optional<Data> data;
        Date useDate = Date::now();
        std::optional<Date> reservationDate;
    };
    static constexpr uint64_t defaultCapacity = 1 << 20;
    explicit BVKURLCache(uint64_t memoryCapacity = defaultCapacity) : memoryCapacity_(memoryCapacity) {}

    void storeCachedResponse(Cached cached, NSURLRequest& request);         // one too large for the cache removes the old one only
    std::optional<Cached> cachedResponseForRequest(NSURLRequest& request);  // counts as a use
    void reserve(NSURLRequest& request, bool isReserved);
    void removeCachedResponseForRequest(NSURLRequest& request);
    void removeAllCachedResponses();
    uint64_t memoryCapacity();
    void setMemoryCapacity(uint64_t bytes);
    void setReservationInterval(double seconds);
    uint64_t totalDataSize();

private:
    void pruneCacheResponses();  // under the lock
    Lock lock_;
    std::map<std::string, Cached> responses_;
    uint64_t memoryCapacity_, totalDataSize_ = 0;
    double reservationInterval_ = 60;  // seconds
};

/// What the older fetchers learn for each other, when told to: the tags by which servers know that nothing has changed, and the bodies that
/// belong to them. May be used on any thread.
class BVKHTTPFetchHistory : public NSObject {
public:
    explicit BVKHTTPFetchHistory(uint64_t memoryCapacity = BVKURLCache::defaultCapacity, bool shouldCacheETaggedData = false);

    // What fetchers ask and tell.
    void updateRequest(NSMutableURLRequest& request, bool isHTTPGet);
    void updateFetchHistoryWithRequest(NSURLRequest& request, const std::shared_ptr<NSURLResponse>& response,
                                       const std::optional<Data>& data);
    std::optional<Data> cachedDataForRequest(NSURLRequest& request);
    void removeCachedDataForRequest(NSURLRequest& request) { cache_->removeCachedResponseForRequest(request); }

    bool shouldRememberETags() const { return shouldRememberETags_; }
    void setShouldRememberETags(bool remember);
    bool shouldCacheETaggedData() const { return shouldCacheETaggedData_; }
    void setShouldCacheETaggedData(bool cache);  // remembers the tags too
    uint64_t memoryCapacity() { return cache_->memoryCapacity(); }
    void setMemoryCapacity(uint64_t bytes) { cache_->setMemoryCapacity(bytes); }
    void clearETaggedDataCache() { cache_->removeAllCachedResponses(); }

private:
    const std::shared_ptr<BVKURLCache> cache_;
    std::atomic<bool> shouldRememberETags_, shouldCacheETaggedData_;
};

}  // namespace dulm
