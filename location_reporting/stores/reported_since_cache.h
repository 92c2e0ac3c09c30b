#pragma once
#include "location_reporting/stores/persistent_cache.h"

namespace dulm {

/// Since when this application has been reporting each of its accounts without a break, kept over launches. May be used on any thread; the
/// first use waits for the file.
class ULRReportedSinceCache : public ULRPersistentCache {
public:
    using Dates = std::map<std::string, Date>;  // by the accounts' cache identifiers
    explicit ULRReportedSinceCache(Setup setup) : ULRPersistentCache(std::move(setup)) {}

    Dates dates();
    /// Exactly these are reported from now on. Whoever is new begins now.
    void setReported(const std::set<std::string>& cacheIdentifiers);

private:
    void priorCacheContent(const Value& content, const NSError& error) override;
    Value cacheContent() override;
    void clearCacheContent() override { dates_.clear(); }
    void failedToWriteCacheContent(const NSError& error) override;

    Dates dates_;
    bool wasSet_ = false;  // a file that is read only afterwards is out of date
};

}  // namespace dulm
