#pragma once
#include <list>

#include "platform/dispatch/process.h"
#include "platform/url/request.h"

namespace dulm {

/// A response as it may be kept.
struct NSCachedURLResponse {
    std::shared_ptr<NSURLResponse> response;
    Data data;
};

/// Responses kept in memory, the last used ones longest. May be used on any thread; a class of one's own may stand in for
/// it.
class NSURLCache : public NSObject {
public:
    explicit NSURLCache(size_t memoryCapacity = 4 << 20) : memoryCapacity_(memoryCapacity) {}
    static std::shared_ptr<NSURLCache> sharedURLCache();
    static void setSharedURLCache(std::shared_ptr<NSURLCache> cache);

    virtual std::optional<NSCachedURLResponse> cachedResponseForRequest(const std::shared_ptr<NSURLRequest>& request);
    virtual void storeCachedResponse(const NSCachedURLResponse& cached, const std::shared_ptr<NSURLRequest>& request);
    virtual void removeCachedResponseForRequest(const std::shared_ptr<NSURLRequest>& request);
    virtual void removeAllCachedResponses();

    /// Whether anybody but the one who asked may see the response, and whether it can be of use again.
    static bool mayKeep(NSURLRequest& request, const NSHTTPURLResponse& response);
    /// Whether its server has said that it still holds.
    static bool isFresh(const NSCachedURLResponse& cached);

private:
    struct Entry {
        std::string url;
        NSCachedURLResponse cached;
        size_t size;
    };
    void remove(const std::string& url);  // under the lock
    const size_t memoryCapacity_;
    Lock lock_;
    std::list<Entry> entries_;  // the last used one first
    size_t size_ = 0;
};

}  // namespace dulm
