/*
 * Answers requests for pictures from a disk cache or, failing that, by a download, and calls back
 * on the thread that asked. A request is put in a list and then goes through jobs on one serial
 * queue: look in the cache, download, check, store, deliver. The list, under its lock, decides how
 * a request ends: whoever takes it out, delivery or cancelling, is the one to end it, so a handler
 * is called at most once.
 */
#include "platform_utils/images/network_image_fetcher.h"

#include "platform/dispatch/with_answer.h"
#include "platform/storage/file_manager.h"
#include "platform_utils/images/image_download.h"

namespace dulm {

namespace {
struct ImageFetcherQueue : NSObject {
    const QueueRef queue = Queue::serial("VRNNetworkImageFetcher");
};
}  // namespace

struct VRNNetworkImageFetcher::Fetch : NSObject {
    std::shared_ptr<VRNNetworkImageFetcher> imageFetcher;
    NSURL url;
    std::shared_ptr<BVKSessionFetcher> download;
    // Taken when the fetch is made, which happens in fetchImageURL on the caller's own thread.
    std::shared_ptr<Thread> thread = strong(&Thread::current());
    std::shared_ptr<NSObject> owner;
    Handler handler;

    /// On the thread that asked: a view, and what its handler holds, must die there.
    void end(std::function<void(const Handler&)> lastWord = {}) {
        thread->loop().perform(weakly(this, [this, lastWord = std::move(lastWord)] {
            Process::current().letGo(this);
            // Owner and handler move into locals, so both die here on the asking thread, the
            // handler first. A last reference to the fetch that is dropped on the queue later then
            // has nothing of the caller's left to destroy.
            const auto ownerUntilTheEnd = std::move(owner);
            const Handler called = std::exchange(handler, nullptr);
            if (lastWord && called) lastWord(called);
        }));
    }
};

QueueRef VRNNetworkImageFetcher::sharedDispatchQueue() { return shared<ImageFetcherQueue>().queue; }

void VRNNetworkImageFetcher::dispatchSync(const Job& job) {
    // A serial queue that waits for a job of its own never gets to that job.
    if (sharedDispatchQueue()->isCurrent()) fail("the image fetchers' queue would wait for itself");
    sharedDispatchQueue()->sync(job);
}

VRNNetworkImageFetcher::VRNNetworkImageFetcher(const std::string& cacheName, std::shared_ptr<BVKSessionFetcherService> service)
    : cache(VRNPersistentCache::sharedCacheWithName(cacheName)),
      fetcherService(service ? std::move(service) : make<BVKSessionFetcherService>()),
      imageClass([](const Data& data) { return UIImage::imageWithData(data).valueOr(nullptr); }) {}

// The cache

std::optional<Data> VRNNetworkImageFetcher::cachedData(const NSURL& url) {
    return cache && url ? cache->cachedDataForKey(url.absoluteString()) : std::nullopt;
}

std::shared_ptr<UIImage> VRNNetworkImageFetcher::imageOf(const Data& data) const {
    return resultOf([&] { return imageClass(data); }).valueOr(nullptr);
}

std::shared_ptr<UIImage> VRNNetworkImageFetcher::cachedImageForURL(const NSURL& url) {
    std::shared_ptr<UIImage> image;
    dispatchSync([&] {
        // Decoding is done inside the job too, so the caller waits for the disk and for the
        // decoder.
        if (const auto data = cachedData(url)) image = imageOf(*data);
    });
    return image;
}

int64_t VRNNetworkImageFetcher::cachedFetchedLengthForURL(const NSURL& url) {
    std::optional<Data> data;
    dispatchSync([&] { data = cachedData(url); });
    // An entry of no bytes gives 0, which is why a missing one needs -1.
    return data ? int64_t(data->size()) : -1;
}

// A fetch, from beginning to end

bool VRNNetworkImageFetcher::fetchImageURL(const NSURL& url, std::shared_ptr<NSObject> owner, Handler handler) {
    return fetchImageURL(url, std::move(owner), nullptr, std::move(handler));
}

bool VRNNetworkImageFetcher::fetchImageURL(const NSURL& url, std::shared_ptr<NSObject> owner,
                                           std::shared_ptr<BVKFetcherAuthorizationProtocol> authorizer, Handler handler) {
    const auto fetch = make<Fetch>();
    // Keeps this object alive as long as the fetch, since the jobs and the download's callback use
    // a plain this.
    fetch->imageFetcher = strong(this);
    fetch->url = url;
    fetch->owner = std::move(owner);
    fetch->handler = std::move(handler);
    fetch->download = fetcherService->fetcherWithURL(url);
    fetch->download->setAuthorizer(std::move(authorizer));
    fetch->download->setRetryEnabled(retryEnabled);
    // The list has only plain pointers, so the process must hold the fetch before it goes in
    // there.
    Process::current().hold(fetch);

    // The lock covers both the list and the queueing. Cancelling queues its stop under the same
    // lock, so that stop always comes behind beginFetch and can't be overtaken by the start of the
    // download.
    std::lock_guard guard(lock_);
    inProgress_.push_back(fetch.get());
    dispatchAsync([this, fetch] { beginFetch(fetch); });
    return true;
}

void VRNNetworkImageFetcher::beginFetch(const FetchRef& fetch) {
    // Cancelled while it waited for its turn: neither the disk nor the network is bothered.
    if (!isInProgress(fetch)) return;
    const auto kept = cachedData(fetch->url);
    // Kept bytes that no longer decode count as missing; the download that follows stores its own
    // bytes under the same key.
    if (auto image = kept ? imageOf(*kept) : nullptr) return deliver(fetch, std::move(image), {});
    // The fetch owns the download, so a strong reference in its callback could close a ring. An
    // answer that comes after the fetch has died is dropped.
    beginImageDownload(fetch->download, [this, weakFetch = std::weak_ptr(fetch)](auto& data, auto& error) {
        if (const auto alive = weakFetch.lock()) finishFetch(alive, data, error);
    });
}

static bool hasMarkers(std::string_view bytes, std::string_view first, std::string_view last) {
    // Both markers are two bytes long, so with at least four bytes they can't overlap.
    return bytes.size() > 3 && bytes.starts_with(first) && bytes.ends_with(last);
}

// The file's name in the URL picks the markers, not the bytes. Decoders may accept a picture that
// was cut short, and a missing end marker shows that.
static bool arrivedWhole(const Data& data, const NSURL& url) {
    const std::string type = pathExtension(url.path());
    if (type == "png") return hasMarkers(data.view(), "\x89\x50", "\x60\x82");
    if (type == "jpg" || type == "jpeg") return hasMarkers(data.view(), "\xff\xd8", "\xff\xd9");
    return true;
}

void VRNNetworkImageFetcher::finishFetch(const FetchRef& fetch, const std::optional<Data>& data, const NSError& error) {
    // An error wins even when there are bytes with it.
    if (!data || error) return deliver(fetch, nullptr, error);
    auto image = !shouldValidateImageData || arrivedWhole(*data, fetch->url) ? imageOf(*data) : nullptr;
    if (!image) return deliver(fetch, nullptr, NSError("NSCocoaErrorDomain", notAnImageError));
    // Stored only after decoding, so that bytes which make no picture don't reach the disk. A
    // fetch cancelled in the meantime still stores its bytes, as only deliver looks at the list
    // again.
    if (cache) cache->storeCachedData(data, fetch->url.absoluteString());
    deliver(fetch, std::move(image), {});
}

void VRNNetworkImageFetcher::deliver(const FetchRef& fetch, std::shared_ptr<UIImage> image, const NSError& error) {
    std::lock_guard guard(lock_);
    // Nothing erased means that cancelling came first, and the result is dropped.
    if (std::erase(inProgress_, fetch.get())) fetch->end([image = std::move(image), error](auto& handler) { handler(image, error); });
}

void VRNNetworkImageFetcher::cancelAllFetchesForOwner(const NSObject* owner) {
    if (Process::current().isEnding()) return;  // its fetches are being released, and their owners with them
    std::lock_guard guard(lock_);
    // Goes through a copy because the loop erases from the list. The pointers stay valid and the
    // owners readable: a fetch loses both only in end(), after it has left the list.
    for (Fetch* fetch : std::vector(inProgress_)) {
        if (fetch->owner.get() != owner) continue;
        std::erase(inProgress_, fetch);
        // The job holds the download itself, as the fetch may be gone by the time it runs.
        dispatchAsync([download = fetch->download] { download->stopFetching(); });
        fetch->end();
    }
}

bool VRNNetworkImageFetcher::isInProgress(const FetchRef& fetch) {
    std::lock_guard guard(lock_);
    return std::find(inProgress_.begin(), inProgress_.end(), fetch.get()) != inProgress_.end();
}

size_t VRNNetworkImageFetcher::fetchesInProgress() {
    std::lock_guard guard(lock_);
    return inProgress_.size();
}

}  // namespace dulm
