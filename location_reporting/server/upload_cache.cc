/*
 * Holds the locations that wait for upload in one list in memory and passes that list to the base
 * class as the content of a cache file. What an earlier launch stored is put in front of what has
 * been added since. Reading and removing call for that earlier content first; adding doesn't need
 * it, as new locations go to the end either way.
 */
#include "location_reporting/server/upload_cache.h"

#include "location_reporting/runtime/logger.h"
#include "location_reporting/server/thinning.h"

namespace dulm {

bool ULRContainsLocation(const ULRLocations& locations, const std::shared_ptr<ULRLocation>& location) {
    return std::any_of(locations.begin(), locations.end(), [&](auto& one) { return equal(one, location); });
}

void ULRRemoveLocations(ULRLocations& locations, const ULRLocations& removed) {
    std::erase_if(locations, [&](auto& one) { return ULRContainsLocation(removed, one); });
}

void ULRLocationUploadCache::didMake() {
    ULRPersistentCache::didMake();
    loadPriorCacheInBackground();
}

ULRLocations ULRLocationUploadCache::locations() {
    loadPriorCacheNow();
    std::lock_guard guard(lock_);
    // Thinning depends on the current time, so even a read can change the list. The file is
    // written only if it did.
    if (groom()) saveCacheContent();
    return cachedLocations_;
}

void ULRLocationUploadCache::addLocations(ULRLocations locations) {
    // Unreportable locations are dropped without a word as long as a reportable one is left.
    std::erase_if(locations, [](auto& one) { return !one->reportable(); });
    if (locations.empty()) return ULRLog(ULRLogLevel::Misuse, "%@ requires reportable locations to add.", isa());
    std::lock_guard guard(lock_);
    cachedLocations_.insert(cachedLocations_.end(), locations.begin(), locations.end());
    groom();
    saveCacheContent();
}

void ULRLocationUploadCache::removeLocations(const ULRLocations& locations) {
    if (locations.empty()) return ULRLog(ULRLogLevel::Misuse, "%@ requires locations to remove.", isa());
    // Otherwise a location from an earlier launch could be missed here and come back when
    // priorCacheContent merges the file.
    loadPriorCacheNow();
    std::lock_guard guard(lock_);
    ULRRemoveLocations(cachedLocations_, locations);
    groom();
    saveCacheContent();
}

bool ULRLocationUploadCache::groom() {
    const ULRLocations before = cachedLocations_;
    groomLocations(cachedLocations_, Date::now());
    return !std::equal(before.begin(), before.end(), cachedLocations_.begin(), cachedLocations_.end(),
                       [](auto& a, auto& b) { return equal(a, b); });
}

void ULRLocationUploadCache::priorCacheContent(const Value& content, const NSError&) {
    if (content.isNull()) return;
    auto* stored = content.getIf<Array>();
    if (!stored) return refuseCacheFile("%@ validating cache file locations found no root array.");
    // Gathered apart, so that one bad element refuses the whole file and leaves cachedLocations_
    // as it was.
    ULRLocations prior;
    for (const Value& element : *stored) {
        prior.push_back(element.object<ULRLocation>());
        if (!prior.back()) return refuseCacheFile("%@ validating cache file locations found something other than ULRLocation.");
    }
    // With [a, b] in the file and [c] added since, the list becomes [a, b, c], which keeps the
    // oldest first.
    cachedLocations_.insert(cachedLocations_.begin(), prior.begin(), prior.end());
    if (groom()) saveCacheContent();
}

void ULRLocationUploadCache::refuseCacheFile(const char* why) {
    ULRLogAndTrackError(analyticsManager_.get(), ULRError(ULRErrorCachedUploadsInvalid, format(why, isa())));
    deleteCacheFile();
}

Value ULRLocationUploadCache::cacheContent() {
    // An empty list is stored as null, which priorCacheContent takes as nothing to merge and not
    // as a bad file.
    return cachedLocations_.empty() ? Value() : Value(Array(cachedLocations_.begin(), cachedLocations_.end()));
}

}  // namespace dulm
