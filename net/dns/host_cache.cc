/*
 * Keeps the results of lookups, failures included, until they expire, and holds no more than
 * `max_entries_` of them. `Lookup` drops an expired entry when it comes across it; `Set` calls
 * `Compact` when a new key needs room. The caller passes in the time.
 */
#include "net/dns/host_cache.h"

#include "net/runtime/metrics/field_trial.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/numbers.h"

namespace net {
namespace {

constexpr size_t kUsualHostCacheEntries = 100, kMostHostCacheEntries = 1 << 20;

HistogramSite CacheTimes(const char* name) { return HistogramSite::Times(name, std::chrono::seconds(1), std::chrono::hours(24), 100); }
const HistogramSite kCacheExpiredOnGet = CacheTimes("DNS.CacheExpiredOnGet");
const HistogramSite kCacheExpired = CacheTimes("DNS.CacheExpired");
const HistogramSite kCacheEvicted = CacheTimes("DNS.CacheEvicted");

}  // namespace

std::unique_ptr<HostCache> HostCache::CreateDefaultCache() {
    uint64_t entries = 0;
    ParseUInt64(FieldTrialFindGroupName("HostCacheSize"), entries);  // the number may have a remark behind it
    // A number of 0 or above 1048576 gives the usual 100.
    return std::make_unique<HostCache>(entries >= 1 && entries <= kMostHostCacheEntries ? entries : kUsualHostCacheEntries);
}

const HostCacheEntry* HostCache::Lookup(const HostResolverKey& key, TimeTicks now) {
    const auto found = entries_.find(key);
    if (found == entries_.end()) return nullptr;
    const Stored& stored = found->second;
    // An entry is already expired at the very moment of its expiration. The pointer leads into the
    // cache, so use it before the next call that can change the cache.
    if (now < stored.expiration) return &stored.entry;
    kCacheExpiredOnGet.AddTime(now - stored.expiration);
    entries_.erase(found);
    return nullptr;
}

void HostCache::Set(const HostResolverKey& key, HostCacheEntry entry, TimeTicks now, Duration lifetime) {
    // Without this, `Compact` would go on to evict the first entry of an empty cache.
    if (max_entries_ == 0) return;
    // Replacing the entry of a known key doesn't make the cache grow, so nothing has to go.
    if (entries_.size() == max_entries_ && !entries_.contains(key)) Compact(now);
    entries_[key] = {std::move(entry), now + lifetime};
}

void HostCache::Compact(TimeTicks now) {
    std::erase_if(entries_, [&](const auto& keyed) {
        const TimeTicks expiration = keyed.second.expiration;
        if (expiration <= now) kCacheExpired.AddTime(now - expiration);
        return expiration <= now;
    });
    // With 100 entries allowed and three expired, 97 are left and nothing live is lost. If none
    // had expired, the first in the container's order goes, whatever its age.
    if (entries_.size() < max_entries_) return;
    kCacheEvicted.AddTime(entries_.begin()->second.expiration - now);
    entries_.erase(entries_.begin());
}

// Expired entries that nobody has looked up since are listed too.
ArrayValue HostCache::DescribeEntries() const {
    ArrayValue list;
    for (const auto& [key, stored] : entries_) {
        DictValue entry;
        entry.Set("hostname", key.hostname);
        entry.Set("address_family", int32_t(key.address_family));
        entry.Set("expiration", NetLog::TickCountToString(stored.expiration));
        if (stored.entry.error != OK) {
            entry.Set("error", stored.entry.error);
        } else {
            ArrayValue addresses;
            for (const IPAndPort& address : stored.entry.addresses) addresses.push_back(address.AddressText());
            entry.Set("addresses", std::move(addresses));
        }
        list.emplace_back(std::move(entry));
    }
    return list;
}

}  // namespace net
