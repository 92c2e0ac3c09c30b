#include "location_reporting/stores/single_location_cache.h"

#include "location_reporting/runtime/logger.h"

namespace dulm {

void ULRSingleLocationCache::didMake() {
    ULRPersistentCache::didMake();
    loadPriorCacheInBackground();
}

std::shared_ptr<ULRLocation> ULRSingleLocationCache::location() {
    loadPriorCacheNow();
    std::lock_guard guard(lock_);
    if (location_ && !isCacheableSingleLocation(*location_)) removeFromCache();
    return location_;
}

void ULRSingleLocationCache::setLocation(const std::shared_ptr<ULRLocation>& location) {
    if (!location || !location->reportable()) ULRLog(ULRLogLevel::Misuse, "%@ requires a valid reportable location.", isa());
    std::lock_guard guard(lock_);
    if (!location || !isCacheableSingleLocation(*location)) return removeFromCache();
    if (location_ && location->timestamp() < location_->timestamp()) return;
    location_ = location;
    saveCacheContent();
}

void ULRSingleLocationCache::removeFromCache() {
    std::lock_guard guard(lock_);
    location_ = nullptr;
    wasEmptied_ = true;
    saveCacheContent();
}

void ULRSingleLocationCache::priorCacheContent(const Value& content, const NSError&) {
    if (content.isNull() || wasEmptied_) return;
    const auto prior = content.object<ULRLocation>();
    if (!prior) {
        const std::string text = format("%@ validating cache file last reported location found something other than ULRLocation.", isa());
        ULRLogAndTrackError(analyticsManager_.get(), ULRError(ULRErrorCachedLocationInvalid, text));
    }
    if (!prior || !isCacheableSingleLocation(*prior))
        deleteCacheFile();
    else if (!location_ || prior->timestamp() > location_->timestamp())
        location_ = prior;
}

}  // namespace dulm
