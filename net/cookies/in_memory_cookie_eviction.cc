// Of the in-memory cookie store, what deletes cookies, keeps them within their limits, and counts them.
#include <algorithm>
#include <tuple>

#include "net/cookies/in_memory_cookie_store.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

// The gap between the limit and what is kept saves work: a key cut to 150 can take 30 more cookies
// before it is sorted again.
constexpr size_t kMostForKey = 180, kKeptForKey = 150, kMostInAll = 3300, kKeptInAll = 3000;
// Indexed by priority. 30 + 50 + 70 must equal kKeptForKey, or the last round of EvictFromKey
// would not end at that number.
constexpr size_t kPriorityQuotas[] = {30, 50, 70};          // low, medium, high: together what is kept for a key
constexpr Duration kSafeAge = std::chrono::hours(24 * 30);  // whoever was read since stays when only the whole store is too large
constexpr Duration kStatisticsInterval = std::chrono::minutes(10);

static const HistogramSite kEvictedLastAccess = HistogramSite::Counts("Cookie.EvictedLastAccessMinutes", 1, 10 * 365 * 24 * 60);
static const HistogramSite kCookieCount = HistogramSite::Counts("Cookie.Count", 1, 4000);
static const HistogramSite kDomainCount = HistogramSite::Counts("Cookie.DomainCount", 1, 4000);
static const HistogramSite kKeyCount = HistogramSite::Counts("Cookie.Etldp1Count", 1, 4000);
static const HistogramSite kDomainsPerKey = HistogramSite::Counts("Cookie.DomainPerEtldp1Count", 1, 4000);

// Deleting

template <class Matches>
int InMemoryCookieStore::RemoveWhere(Position first, Position last, DeletionCause cause, Matches matches) {
    int removed = 0;
    while (first != last) {
        if (matches(first->second)) {
            first = InternalDeleteCookie(first, true, cause);
            ++removed;
        } else {
            ++first;
        }
    }
    return removed;
}

// The beginning belongs to the range, the end does not. A null end means no upper limit.
static bool WasCreatedInRange(const CanonicalCookie& cookie, Time begin, Time end) {
    return cookie.creation_time >= begin && (end.IsNull() || cookie.creation_time < end);
}

int InMemoryCookieStore::RemoveNamedCookie(const QURL& url, const std::string& name) {
    if (!AcceptsScheme(url)) return 0;
    int removed = 0;
    // Several cookies can share the name under different paths or domains; each that goes to the
    // URL is removed. Deleting one leaves the other collected positions valid.
    for (const Position& at : CollectCookiesForURL(url, CookieAccessOptions::Everything(), true)) {
        if (at->second.name != name) continue;
        InternalDeleteCookie(at, true, DeletionCause::kExplicit);
        ++removed;
    }
    return removed;
}

int InMemoryCookieStore::RemoveCreatedInRange(Time begin, Time end) {
    return RemoveWhere(cookies_.begin(), cookies_.end(), DeletionCause::kExplicit,
                       [&](const CanonicalCookie& cookie) { return WasCreatedInRange(cookie, begin, end); });
}

// Removes only cookies bound to this very host. A domain cookie carries a leading dot, so for
// "w.bank.com" a cookie of ".w.bank.com" or ".bank.com" stays.
int InMemoryCookieStore::RemoveHostCookiesCreatedInRange(Time begin, Time end, const QURL& url) {
    if (!AcceptsScheme(url)) return 0;
    const std::string host(url.Part(kHost));
    const auto [first, last] = cookies_.equal_range(KeyForDomain(host));
    return RemoveWhere(first, last, DeletionCause::kExplicit, [&](const CanonicalCookie& cookie) {
        return cookie.domain == host && !host.starts_with('.') && WasCreatedInRange(cookie, begin, end);
    });
}

// Observers hear of these as expired, not as explicitly deleted.
int InMemoryCookieStore::RemoveSessionOnlyCookies() {
    return RemoveWhere(cookies_.begin(), cookies_.end(), DeletionCause::kExpired,
                       [](const CanonicalCookie& cookie) { return !cookie.IsPersistent(); });
}

// Deletes what has expired by now and returns the positions of the rest in map order. An expiry
// equal to now counts as expired, the same limit that SetParsedCookie applies to a new cookie.
InMemoryCookieStore::Candidates InMemoryCookieStore::RemoveExpired(Time now, Position first, Position last) {
    Candidates left;
    while (first != last) {
        if (first->second.IsPersistent() && first->second.expiry_time <= now)
            first = InternalDeleteCookie(first, true, DeletionCause::kExpired);
        else
            left.push_back(first++);
    }
    return left;
}

// Evicting

template <class Position>
static bool LastAccessOrder(const Position& a, const Position& b) {
    // Creation time settles equal access times, the older cookie going first.
    return std::tie(a->second.last_access_time, a->second.creation_time) < std::tie(b->second.last_access_time, b->second.creation_time);
}

// Enforces the limit for one key, then the one for the whole store. Expired cookies go first, and
// if that brings the number back within the limit, nothing else is evicted.
void InMemoryCookieStore::GarbageCollect(Time now, const std::string& key) {
    const Time safe_date = Time::Now() - kSafeAge;
    if (cookies_.count(key) > kMostForKey) {
        const auto [first, last] = cookies_.equal_range(key);
        Candidates candidates = RemoveExpired(now, first, last);
        if (candidates.size() > kMostForKey) EvictFromKey(now, safe_date, std::move(candidates));
    }
    // The hint saves a walk through the whole store when no cookie has gone unread long enough to
    // be evicted.
    if (cookies_.size() > kMostInAll && oldest_access_hint_ < safe_date) {
        Candidates candidates = RemoveExpired(now, cookies_.begin(), cookies_.end());
        if (candidates.size() > kMostInAll) EvictFromAll(now, safe_date, std::move(candidates));
    }
}

// In three rounds, for low, medium and high priority. Each evicts from what is left of its own priority and those below it, and keeps as
// many as their quotas add up to.
void InMemoryCookieStore::EvictFromKey(Time now, Time safe_date, Candidates candidates) {
    // Puts the priorities in ascending order, so that each round finds its group as an unbroken
    // run from the front.
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const Position& a, const Position& b) { return a->second.priority < b->second.priority; });
    // Needs at least kKeptForKey candidates, or the unsigned subtraction would wrap. The caller
    // passes more than kMostForKey.
    size_t surplus = candidates.size() - kKeptForKey, kept = 0;
    auto first = candidates.begin();
    for (size_t priority = 0; priority < std::size(kPriorityQuotas) && surplus > 0; ++priority) {
        // Take 40 low and 141 high: the surplus is 31. The first round evicts 10 low ones and
        // keeps 30. The second considers those 30, fewer than its 80, and passes. The third
        // considers all 171 left, keeps 150 and evicts the last 21.
        kept += kPriorityQuotas[priority];
        const auto group_end =
            std::find_if(first, candidates.end(), [&](const Position& at) { return size_t(at->second.priority) > priority; });
        const size_t considered = size_t(group_end - first);
        if (considered <= kept) continue;
        const size_t evicted = std::min(surplus, considered - kept);
        surplus -= evicted;
        const auto evicted_end = first + ptrdiff_t(evicted);
        // Only the cookies about to go need to be in order; those that stay may lie in any order
        // within their group.
        std::partial_sort(first, evicted_end, group_end, LastAccessOrder<Position>);
        // Both parts are evicted; the split only decides which cause is recorded. It relies on the
        // access order made just before.
        const auto in_use =
            std::partition_point(first, evicted_end, [&](const Position& at) { return at->second.last_access_time < safe_date; });
        EvictRange(now, DeletionCause::kEvictedUnusedForLong, first, in_use);
        EvictRange(now, DeletionCause::kEvictedStillInUse, in_use, evicted_end);
        // What is left of this group stays in front of the next priority, so the next round
        // considers both together.
        first = evicted_end;
    }
}

void InMemoryCookieStore::EvictFromAll(Time now, Time safe_date, Candidates candidates) {
    // Needs more than kKeptInAll candidates, which the caller's check against kMostInAll ensures.
    const auto surplus_end = candidates.end() - kKeptInAll;
    // Sorts one more than the surplus, so that in_use points to a sorted cookie even when the
    // whole surplus is old enough to go.
    std::partial_sort(candidates.begin(), surplus_end + 1, candidates.end(), LastAccessOrder<Position>);
    const auto in_use =
        std::partition_point(candidates.begin(), surplus_end, [&](const Position& at) { return at->second.last_access_time < safe_date; });
    // The first cookie that stays has the oldest access left. If it was read recently, later
    // collections skip the whole store until that access is past the safe age.
    oldest_access_hint_ = (*in_use)->second.last_access_time;
    // Cookies read within the safe age stay, so the store may remain above its limit.
    EvictRange(now, DeletionCause::kEvictedFromAll, candidates.begin(), in_use);
}

void InMemoryCookieStore::EvictRange(Time now, DeletionCause cause, Candidates::iterator first, Candidates::iterator last) {
    for (; first != last; ++first) {
        kEvictedLastAccess.Add((now - (*first)->second.last_access_time).InMinutes());
        InternalDeleteCookie(*first, true, cause);
    }
}

// Counting

void InMemoryCookieStore::RecordStatsIfDue(Time now) {
    if (now - last_stats_time_ <= kStatisticsInterval) return;
    last_stats_time_ = now;
    kCookieCount.Add(int64_t(cookies_.size()));
    // Goes from key to key, counting cookies by domain within each. A key with two cookies for
    // "w.bank.com" and one for ".bank.com" adds 2 and 1 to the domain counts, 3 to the key count
    // and 2 to the domains per key.
    for (auto at = cookies_.begin(); at != cookies_.end();) {
        const auto key_end = cookies_.upper_bound(at->first);
        std::map<std::string, int> counts;
        for (; at != key_end; ++at) ++counts[at->second.domain];
        int64_t in_key = 0;
        for (const auto& [domain, count] : counts) {
            kDomainCount.Add(count);
            in_key += count;
        }
        kKeyCount.Add(in_key);
        kDomainsPerKey.Add(int64_t(counts.size()));
    }
}

}  // namespace net
