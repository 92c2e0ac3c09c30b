#include "location_reporting/stores/reported_since_cache.h"

namespace dulm {

ULRReportedSinceCache::Dates ULRReportedSinceCache::dates() {
    loadPriorCacheNow();
    std::lock_guard guard(lock_);
    return dates_;
}

void ULRReportedSinceCache::setReported(const std::set<std::string>& cacheIdentifiers) {
    loadPriorCacheNow();
    std::lock_guard guard(lock_);
    wasSet_ = true;
    const Date now = Date::now();
    Dates dates;
    for (auto& identifier : cacheIdentifiers) {
        const auto known = dates_.find(identifier);
        dates[identifier] = known != dates_.end() && known->second <= now ? known->second : now;  // ahead of now: a clock was wrong
    }
    if (std::exchange(dates_, dates) != dates) saveCacheContent();
}

void ULRReportedSinceCache::priorCacheContent(const Value& content, const NSError&) {
    const auto* stored = content.getIf<Dictionary>();
    if (!stored || wasSet_) return;
    for (auto& [identifier, date] : *stored)
        if (const auto* since = date.getIf<Date>()) dates_[identifier] = *since;
}

/// The old file would still name whoever has said no.
void ULRReportedSinceCache::failedToWriteCacheContent(const NSError& error) {
    ULRPersistentCache::failedToWriteCacheContent(error);
    deleteCacheFile();
}

Value ULRReportedSinceCache::cacheContent() { return dates_.empty() ? Value() : Value(Dictionary(dates_.begin(), dates_.end())); }

}  // namespace dulm
