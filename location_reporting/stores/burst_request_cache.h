#pragma once
#include "location_reporting/records/burst_request.h"
#include "location_reporting/stores/persistent_cache.h"

namespace dulm {

/// The burst requests that are active, kept from one launch to the next. May be used on any thread; the first use waits for the file.
class ULRBurstRequestCache : public ULRPersistentCache {
public:
    explicit ULRBurstRequestCache(Setup setup) : ULRPersistentCache(std::move(setup)) {}

    std::optional<ULRBurstRequests> burstRequests();
    void setBurstRequests(std::optional<ULRBurstRequests> requests);  // none deletes the file; an empty set is written

private:
    void didMake() override;
    void priorCacheContent(const Value& content, const NSError& error) override;
    Value cacheContent() override { return burstRequests_ ? Value(burstRequests_->array()) : Value(); }
    void clearCacheContent() override { burstRequests_.reset(); }
    void refuseCacheFile(const char* why);

    std::optional<ULRBurstRequests> burstRequests_;
};

}  // namespace dulm
