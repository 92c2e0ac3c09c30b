#pragma once
#include "location_reporting/records/location.h"
#include "location_reporting/stores/persistent_cache.h"

namespace dulm {

/// Remembers the newest location that it was given, from one launch to the next, for as long as its subclass finds that worth it. Begins
/// to read its file when it is made. May be used on any thread.
class ULRSingleLocationCache : public ULRPersistentCache {
public:
    std::shared_ptr<ULRLocation> location();  // null when there is none, or it has grown too old
    /// One that is older than the held one is ignored; one that isn't cacheable empties the cache.
    void setLocation(const std::shared_ptr<ULRLocation>& location);
    void removeFromCache();

    virtual double maxAge() const = 0;  // seconds
    virtual bool isCacheableSingleLocation(const ULRLocation& location) const = 0;

protected:
    explicit ULRSingleLocationCache(Setup setup) : ULRPersistentCache(std::move(setup)) {}
    void didMake() override;

private:
    void priorCacheContent(const Value& content, const NSError& error) override;
    Value cacheContent() override { return location_; }
    void clearCacheContent() override { location_ = nullptr; }

    std::shared_ptr<ULRLocation> location_;
    bool wasEmptied_ = false;  // so that a file which is read only afterwards doesn't bring its location back
};

}  // namespace dulm
