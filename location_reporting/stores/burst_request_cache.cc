#include "location_reporting/stores/burst_request_cache.h"

namespace dulm {

void ULRBurstRequestCache::didMake() {
    ULRPersistentCache::didMake();
    loadPriorCacheInBackground();
}

std::optional<ULRBurstRequests> ULRBurstRequestCache::burstRequests() {
    loadPriorCacheNow();
    std::lock_guard guard(lock_);
    return burstRequests_;
}

void ULRBurstRequestCache::setBurstRequests(std::optional<ULRBurstRequests> requests) {
    loadPriorCacheNow();  // or what the file holds would replace these
    std::lock_guard guard(lock_);
    burstRequests_ = std::move(requests);
    saveCacheContent();
}

void ULRBurstRequestCache::priorCacheContent(const Value& content, const NSError&) {
    if (content.isNull()) return;
    auto* stored = content.getIf<Array>();
    if (!stored) return refuseCacheFile("%@ validating burst request cache found invalid container.");
    for (const Value& member : *stored)
        if (!member.object<ULRBurstRequest>()) return refuseCacheFile("%@ validating burst request cache found invalid request.");
    burstRequests_ = ULRBurstRequests::fromArray(content);
}

void ULRBurstRequestCache::refuseCacheFile(const char* why) {
    ULRLogAndTrackError(analyticsManager_.get(), ULRError(ULRErrorCachedBurstsInvalid, format(why, isa())));
    deleteCacheFile();
}

}  // namespace dulm
