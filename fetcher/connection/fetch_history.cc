/*
 * Lets fetchers ask a server whether a response has changed instead of loading it again.
 * updateRequest adds the stored tag to a GET and reserves the entry; updateFetchHistoryWithRequest
 * takes in the answer, and after a 304 cachedDataForRequest can give the stored body and ends the
 * reservation. Responses lie in one cache under their absolute addresses. Its lock has to be
 * recursive, as some of its methods call others while they hold it.
 */
#include "fetcher/connection/fetch_history.h"

#include <algorithm>

namespace dulm {

constexpr const char* tagHeader = "Etag";

// The cache

static uint64_t sizeOf(const BVKURLCache::Cached& cached) { return cached.data ? cached.data->size() : 0; }

void BVKURLCache::storeCachedResponse(Cached cached, NSURLRequest& request) {
    std::lock_guard guard(lock_);
    // Has to come first: it takes the old body off the total, and emplace below would leave an
    // existing entry as it is.
    removeCachedResponseForRequest(request);
    // A body of exactly the capacity is refused too.
    if (sizeOf(cached) >= memoryCapacity_) return;
    totalDataSize_ += sizeOf(cached);
    responses_.emplace(request.URL.absoluteString(), std::move(cached));
    pruneCacheResponses();
}

std::optional<BVKURLCache::Cached> BVKURLCache::cachedResponseForRequest(NSURLRequest& request) {
    std::lock_guard guard(lock_);
    const auto found = responses_.find(request.URL.absoluteString());
    if (found == responses_.end()) return {};
    found->second.useDate = Date::now();
    return found->second;
}

void BVKURLCache::reserve(NSURLRequest& request, bool isReserved) {
    std::lock_guard guard(lock_);
    const auto found = responses_.find(request.URL.absoluteString());
    if (found != responses_.end()) found->second.reservationDate = isReserved ? std::optional(Date::now()) : std::nullopt;
}

void BVKURLCache::removeCachedResponseForRequest(NSURLRequest& request) {
    std::lock_guard guard(lock_);
    const auto found = responses_.find(request.URL.absoluteString());
    if (found == responses_.end()) return;
    totalDataSize_ -= sizeOf(found->second);
    responses_.erase(found);
}

void BVKURLCache::removeAllCachedResponses() {
    std::lock_guard guard(lock_);
    responses_.clear();
    totalDataSize_ = 0;
}

void BVKURLCache::pruneCacheResponses() {
    if (totalDataSize_ <= memoryCapacity_) return;
    std::vector<std::pair<Date, std::string>> oldestFirst;
    for (auto& [url, cached] : responses_) oldestFirst.emplace_back(cached.useDate, url);
    std::sort(oldestFirst.begin(), oldestFirst.end());
    // With a capacity of 100, bodies of 60 and 50 make 110; if the first was unused for longer, it
    // goes and 50 remain. Recently reserved entries are passed over, so the total may stay above
    // the capacity.
    for (auto& [date, url] : oldestFirst) {
        const auto one = responses_.find(url);
        if (!isTimeAgain(one->second.reservationDate, reservationInterval_)) continue;  // a request for it is under way
        totalDataSize_ -= sizeOf(one->second);
        responses_.erase(one);
        if (totalDataSize_ <= memoryCapacity_) return;
    }
}

uint64_t BVKURLCache::memoryCapacity() {
    std::lock_guard guard(lock_);
    return memoryCapacity_;
}

void BVKURLCache::setMemoryCapacity(uint64_t bytes) {
    std::lock_guard guard(lock_);
    memoryCapacity_ = bytes;
    pruneCacheResponses();
}

void BVKURLCache::setReservationInterval(double seconds) {
    std::lock_guard guard(lock_);
    reservationInterval_ = seconds;
}

uint64_t BVKURLCache::totalDataSize() {
    std::lock_guard guard(lock_);
    return totalDataSize_;
}

// The history

BVKHTTPFetchHistory::BVKHTTPFetchHistory(uint64_t memoryCapacity, bool shouldCacheETaggedData)
    : cache_(make<BVKURLCache>(memoryCapacity)),
      shouldRememberETags_(shouldCacheETaggedData),
      shouldCacheETaggedData_(shouldCacheETaggedData) {}

void BVKHTTPFetchHistory::updateRequest(NSMutableURLRequest& request, bool isHTTPGet) {
    if (!shouldRememberETags_) return;
    request.cachePolicy = NSMutableURLRequest::ReloadIgnoringLocalCacheData;
    if (!isHTTPGet) return;
    if (request.valueForHTTPHeaderField("If-None-Match"))
        return cache_->removeCachedResponseForRequest(request);  // the caller checks by himself
    const auto cached = cache_->cachedResponseForRequest(request);
    const auto tag = cached ? cached->response->allHeaderFields.value(tagHeader) : std::nullopt;
    if (!tag) return;
    // A 304 brings no body, so the stored one must survive pruning until the answer is here.
    cache_->reserve(request, true);
    request.setValue(tag, "If-None-Match");
}

void BVKHTTPFetchHistory::updateFetchHistoryWithRequest(NSURLRequest& request, const std::shared_ptr<NSURLResponse>& response,
                                                        const std::optional<Data>& data) {
    const auto answer = std::dynamic_pointer_cast<NSHTTPURLResponse>(response);
    // A 304 confirms the entry, which stays as it is; other HTTP answers replace or remove it.
    if (!shouldRememberETags_ || !answer || answer->statusCode == 304) return;
    // When bodies are not cached, the response with its tag is stored alone and counts as 0 bytes.
    if (answer->statusCode < 300 && answer->allHeaderFields.value(tagHeader))
        cache_->storeCachedResponse({answer, shouldCacheETaggedData_ ? data : std::nullopt}, request);
    else
        cache_->removeCachedResponseForRequest(request);
}

std::optional<Data> BVKHTTPFetchHistory::cachedDataForRequest(NSURLRequest& request) {
    const auto cached = cache_->cachedResponseForRequest(request);
    // The result is already held above, so the entry may be pruned again.
    cache_->reserve(request, false);
    return cached ? cached->data : std::nullopt;
}

void BVKHTTPFetchHistory::setShouldRememberETags(bool remember) {
    // exchange gives the former value, so only a change from on to off clears the cache.
    if (shouldRememberETags_.exchange(remember) && !remember) clearETaggedDataCache();
}

void BVKHTTPFetchHistory::setShouldCacheETaggedData(bool cache) {
    if (shouldCacheETaggedData_.exchange(cache) && !cache) clearETaggedDataCache();
    // Bodies are of use only with their tags, so the tags have to be remembered too. Switching
    // bodies off leaves that on, but forgets the tags known so far.
    if (cache) setShouldRememberETags(true);
}

}  // namespace dulm
