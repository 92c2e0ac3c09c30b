#pragma once
#include "location_reporting/records/beacon_trigger_cache_entry.h"
#include "location_reporting/stores/persistent_cache.h"

namespace dulm {

/// The beacon triggers of the last hour, by which a beacon that keeps coming and going is known, also after a relaunch. May be used on any
/// thread.
class ULRBeaconTriggerCache : public ULRPersistentCache {
public:
    using Entries = std::vector<std::shared_ptr<ULRBeaconTriggerCacheEntry>>;
    explicit ULRBeaconTriggerCache(Setup setup) : ULRPersistentCache(std::move(setup)) {}

    Entries beaconTriggerEntries();  // the oldest first
    void addTriggeredBeaconRegion(const std::shared_ptr<ULRRegion>& region, Date triggeredAt);
    void setTestingNowDate(std::optional<Date> now);  // against which ages are measured

private:
    void didMake() override;
    bool groom();  // whether it removed anything

    void priorCacheContent(const Value& content, const NSError& error) override;
    Value cacheContent() override;
    void clearCacheContent() override { entries_.clear(); }
    void refuseCacheFile(const char* why);

    Entries entries_;
    std::optional<Date> testingNowDate_;
};

}  // namespace dulm
