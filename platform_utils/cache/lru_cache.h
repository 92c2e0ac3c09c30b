#pragma once
#include <list>

#include "platform/dispatch/process.h"
#include "platform_utils/cache/cache.h"

namespace dulm {

/// Keeps so many things in memory; the one that hasn't been used for the longest time goes first. A memory warning empties it, unless it
/// is large: then 40 stay. May be used on any thread.
class VRNLRUCache : public NSObject, public VRNCache {
public:
    explicit VRNLRUCache(uint64_t cacheSize = 40) : cacheSize_(cacheSize) {}

    Value objectForKey(const std::string& key) override;
    void setObject(const Value& object, const std::string& key) override;  // raises for null
    void removeObjectForKey(const std::string& key) override;
    void removeAllObjects() override { keepNewest(0); }
    std::vector<std::string> allKeys() const override;
    uint64_t cacheSize() const override { return cacheSize_; }
    uint64_t count() const override;
    std::string description() const override;

protected:
    void didMake() override;

private:
    using Entries = std::list<std::pair<std::string, Value>>;
    void lowMemoryWarningReceived();
    void keepNewest(uint64_t count);

    const uint64_t cacheSize_;
    mutable Lock lock_;
    Entries entries_;  // the most recently used last
    std::map<std::string, Entries::iterator> places_;
};

}  // namespace dulm
