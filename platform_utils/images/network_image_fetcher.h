#pragma once
#include "fetcher/session/fetcher_service.h"
#include "platform/graphics/image.h"
#include "platform_utils/cache/persistent_cache.h"

namespace dulm {

/// Gets pictures from the network, and keeps their bytes on the disk for next time.
///
///     fetcher->fetchImageURL(url, strong(this), [this](auto& image, auto& error) { … });
///
/// A fetch keeps its owner alive until it ends, so a view cancels its fetches when it leaves the screen: its destructor would come too
/// late. Set it up first; then any thread that turns its loop may ask, and gets its handlers there. Decoding and the disk are the work of
/// one serial queue that all fetchers share.
class VRNNetworkImageFetcher : public NSObject {
public:
    using Handler = std::function<void(const std::shared_ptr<UIImage>& image, const NSError& error)>;
    static constexpr int64_t notAnImageError = -1017;  // of "NSCocoaErrorDomain"
    static QueueRef sharedDispatchQueue();
    static void dispatchAsync(Job job) { sharedDispatchQueue()->async(std::move(job)); }
    static void dispatchSync(const Job& job);  // never from that queue

    /// Without a name, nothing is kept.
    explicit VRNNetworkImageFetcher(const std::string& cacheName = "", std::shared_ptr<BVKSessionFetcherService> service = nullptr);

    std::shared_ptr<VRNPersistentCache> cache;
    std::shared_ptr<BVKSessionFetcherService> fetcherService;
    std::function<std::shared_ptr<UIImage>(const Data&)> imageClass;  // makes the pictures; null for bytes that are none
    bool shouldValidateImageData = false;  // what is called ".png", ".jpg" or ".jpeg" must begin and end like one
    bool retryEnabled = false;

    // These two wait for the queue.
    std::shared_ptr<UIImage> cachedImageForURL(const NSURL& url);
    int64_t cachedFetchedLengthForURL(const NSURL& url);  // bytes; -1: it isn't there

    /// From the cache if it is there. The owner may be null. Always true.
    bool fetchImageURL(const NSURL& url, std::shared_ptr<NSObject> owner, Handler handler);
    bool fetchImageURL(const NSURL& url, std::shared_ptr<NSObject> owner, std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer,
                       Handler handler);
    /// Null: those without an owner. Their handlers aren't called, but for one that is on its way to its thread already.
    void cancelAllFetchesForOwner(const NSObject* owner);
    size_t fetchesInProgress();

private:
    struct Fetch;
    using FetchRef = std::shared_ptr<Fetch>;
    std::optional<Data> cachedData(const NSURL& url);
    std::shared_ptr<UIImage> imageOf(const Data& data) const;
    void beginFetch(const FetchRef& fetch);
    void finishFetch(const FetchRef& fetch, const std::optional<Data>& data, const NSError& error);
    void deliver(const FetchRef& fetch, std::shared_ptr<UIImage> image, const NSError& error);
    bool isInProgress(const FetchRef& fetch);

    Lock lock_;
    std::vector<Fetch*> inProgress_;  // the process holds each until it has left this list
};

}  // namespace dulm
