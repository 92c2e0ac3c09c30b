#pragma once
#include <map>
#include <memory>

#include "net/dns/host_resolver.h"

namespace net {

/// What makes two questions the same. The name counts as it was given, with its capitals and its last dot.
struct HostResolverKey {
    AddressFamily address_family = FAMILY_UNSPECIFIED;
    HostResolverFlags flags = 0;
    std::string hostname;

    friend auto operator<=>(const HostResolverKey&, const HostResolverKey&) = default;
};

struct HostCacheEntry {
    int error = OK;
    AddressList addresses;
    std::optional<Duration> time_to_live;  // what the name server said; the system's lookups don't tell, and the cache doesn't go by it
};

/// The outcomes of lookups, each for a while. No timer runs: what has expired goes when it is asked for or is in the way. When that
/// doesn't make room, the smallest key goes, whatever its age. Lives on the resolver's thread.
class HostCache {
public:
    explicit HostCache(size_t max_entries) : max_entries_(max_entries) {}  // 0: it keeps nothing
    static std::unique_ptr<HostCache> CreateDefaultCache();

    /// Null, or good until the next call.
    const HostCacheEntry* Lookup(const HostResolverKey& key, TimeTicks now);
    void Set(const HostResolverKey& key, HostCacheEntry entry, TimeTicks now, Duration lifetime);
    void Clear() { entries_.clear(); }

    ArrayValue DescribeEntries() const;  // for those who look for faults
    size_t size() const { return entries_.size(); }
    size_t max_entries() const { return max_entries_; }

private:
    struct Stored {
        HostCacheEntry entry;
        TimeTicks expiration;
    };
    void Compact(TimeTicks now);

    const size_t max_entries_;
    std::map<HostResolverKey, Stored> entries_;
};

}  // namespace net
