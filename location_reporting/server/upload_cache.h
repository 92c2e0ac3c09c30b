#pragma once
#include "location_reporting/records/location.h"
#include "location_reporting/stores/persistent_cache.h"

namespace dulm {

/// The locations of one account that the server hasn't accepted yet, kept over launches. Every change thins them out (`thinning.h`). May be
/// used on any thread.
class ULRLocationUploadCache : public ULRPersistentCache {
public:
    explicit ULRLocationUploadCache(Setup setup) : ULRPersistentCache(std::move(setup)) {}

    ULRLocations locations();  // the oldest first
    void addLocations(ULRLocations locations);
    void removeLocations(const ULRLocations& locations);  // all that equal one of them

private:
    void didMake() override;
    bool groom();  // whether it changed anything

    void priorCacheContent(const Value& content, const NSError& error) override;
    Value cacheContent() override;
    void clearCacheContent() override { cachedLocations_.clear(); }
    void refuseCacheFile(const char* why);

    ULRLocations cachedLocations_;
};

/// Whether the list holds an equal one.
bool ULRContainsLocation(const ULRLocations& locations, const std::shared_ptr<ULRLocation>& location);
void ULRRemoveLocations(ULRLocations& locations, const ULRLocations& removed);

}  // namespace dulm
