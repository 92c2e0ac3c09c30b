#pragma once
#include "location_reporting/stores/persistent_cache.h"

namespace dulm {

/// The smallest cache that adds to what it had: its additions don't wait for the prior content.
class ListCache : public ULRPersistentCache {
public:
    explicit ListCache(Setup setup) : ULRPersistentCache(std::move(setup)) {}

    void add(Value element) {
        std::lock_guard guard(lock_);
        elements_.push_back(std::move(element));
        saveCacheContent();
    }
    Array elements() {
        loadPriorCacheNow();
        std::lock_guard guard(lock_);
        return elements_;
    }

    std::vector<int64_t> readOutcomes, writeFailures;  // the errors' codes; 0 for none

private:
    void didMake() override {
        ULRPersistentCache::didMake();
        loadPriorCacheInBackground();
    }
    void priorCacheContent(const Value& content, const NSError& error) override {
        readOutcomes.push_back(error.code());
        if (auto* prior = content.getIf<Array>()) elements_.insert(elements_.begin(), prior->begin(), prior->end());
    }
    Value cacheContent() override { return elements_.empty() ? Value() : Value(elements_); }
    void failedToWriteCacheContent(const NSError& error) override { writeFailures.push_back(error.code()); }
    void clearCacheContent() override { elements_.clear(); }

    Array elements_;
};

}  // namespace dulm
