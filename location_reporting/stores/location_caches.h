#pragma once
#include "location_reporting/stores/single_location_cache.h"

namespace dulm {

// The single locations that the library remembers. Each has a class of its own, because its file is named after that. For any thread.

/// Takes what lies in the past, by less than two days.
class ULRRecentLocationCache : public ULRSingleLocationCache {
public:
    explicit ULRRecentLocationCache(Setup setup) : ULRSingleLocationCache(std::move(setup)) {}
    double maxAge() const override { return 172'800; }
    bool isCacheableSingleLocation(const ULRLocation& location) const override {
        const double age = -location.timestamp().sinceNow();
        return age > 0 && age < maxAge();
    }
};

/// What the server last heard of one account; good for a day.
class ULRLastReportedLocationCache : public ULRRecentLocationCache {
public:
    using ULRRecentLocationCache::ULRRecentLocationCache;
    double maxAge() const override { return 86'400; }
    bool isCacheableSingleLocation(const ULRLocation& location) const override {
        return location.reportable() && ULRRecentLocationCache::isCacheableSingleLocation(location);
    }
};

/// Where the last significant change was.
class ULRLastSLCLocationCache : public ULRRecentLocationCache {
public:
    using ULRRecentLocationCache::ULRRecentLocationCache;
};

/// Around which the ring of trigger regions was placed.
class ULRTriggerRegionCreateLocationCache : public ULRRecentLocationCache {
public:
    using ULRRecentLocationCache::ULRRecentLocationCache;
};

/// The arrival that was reported last, and whose departure is still to come.
class ULRLastVisitArrivalCache : public ULRRecentLocationCache {
public:
    using ULRRecentLocationCache::ULRRecentLocationCache;
};

}  // namespace dulm
