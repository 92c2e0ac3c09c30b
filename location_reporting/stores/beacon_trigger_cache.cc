#include "location_reporting/stores/beacon_trigger_cache.h"

namespace dulm {

constexpr double beaconTriggerMaxAgeInSeconds = 3600;

void ULRBeaconTriggerCache::didMake() {
    ULRPersistentCache::didMake();
    loadPriorCacheInBackground();
}

ULRBeaconTriggerCache::Entries ULRBeaconTriggerCache::beaconTriggerEntries() {
    loadPriorCacheNow();
    std::lock_guard guard(lock_);
    if (groom()) saveCacheContent();
    return entries_;
}

void ULRBeaconTriggerCache::addTriggeredBeaconRegion(const std::shared_ptr<ULRRegion>& region, Date triggeredAt) {
    const auto entry = ULRBeaconTriggerCacheEntry::create(region, triggeredAt);
    if (!entry) return;
    std::lock_guard guard(lock_);
    entries_.push_back(entry);
    groom();
    saveCacheContent();
}

void ULRBeaconTriggerCache::setTestingNowDate(std::optional<Date> now) {
    std::lock_guard guard(lock_);
    testingNowDate_ = now;
}

bool ULRBeaconTriggerCache::groom() {
    std::stable_sort(entries_.begin(), entries_.end(), [](auto& a, auto& b) { return a->triggerTimestamp < b->triggerTimestamp; });
    const Date now = testingNowDate_.value_or(Date::now());
    const auto isOutOfTime = [now](auto& entry) {
        const double age = now - entry->triggerTimestamp;
        return age < 0 || age > beaconTriggerMaxAgeInSeconds;
    };
    return std::erase_if(entries_, isOutOfTime) > 0;
}

void ULRBeaconTriggerCache::priorCacheContent(const Value& content, const NSError&) {
    if (content.isNull()) return;
    auto* stored = content.getIf<Array>();
    if (!stored) return refuseCacheFile("%@ validating cache file entries found no root array.");
    Entries prior;
    for (const Value& element : *stored) {
        prior.push_back(element.object<ULRBeaconTriggerCacheEntry>());
        if (!prior.back())
            return refuseCacheFile("%@ validating cache file locations found something other than ULRBeaconTriggerCacheEntry.");
    }
    entries_.insert(entries_.begin(), prior.begin(), prior.end());
    if (groom()) saveCacheContent();
}

void ULRBeaconTriggerCache::refuseCacheFile(const char* why) {
    ULRLogAndTrackError(analyticsManager_.get(), ULRError(ULRErrorCachedBeaconTriggersInvalid, format(why, isa())));
    deleteCacheFile();
}

Value ULRBeaconTriggerCache::cacheContent() { return entries_.empty() ? Value() : Value(Array(entries_.begin(), entries_.end())); }

}  // namespace dulm
