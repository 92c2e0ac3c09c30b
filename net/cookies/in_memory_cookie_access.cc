// Of the in-memory cookie store, what sets and reads cookies. No cookie's value ever reaches the log.
#include <algorithm>

#include "net/cookies/cookie_rules.h"
#include "net/cookies/in_memory_cookie_store.h"
#include "net/runtime/metrics/histogram_site.h"

namespace net {

constexpr LogSeverity kVerboseAccess = LogSeverity(-7);
constexpr Duration kTouchInterval = std::chrono::minutes(1);
// 5,256,000, counting years of 365 days, which fits an int32_t.
constexpr int32_t kTenYearsInMinutes = 10 * 365 * 24 * 60;

static const HistogramSite kExpirationDuration = HistogramSite::Counts("Cookie.ExpirationDurationMinutes", 1, kTenYearsInMinutes);
static const HistogramSite kBetweenAccess = HistogramSite::Counts("Cookie.BetweenAccessIntervalMinutes", 1, kTenYearsInMinutes);

// Longer paths come first, and among equally long ones the older cookie. A cookie for "/a/b" thus
// precedes one for "/a", whenever each was set.
static bool CookieLineOrder(const CanonicalCookie& a, const CanonicalCookie& b) {
    return a.path.size() != b.path.size() ? a.path.size() > b.path.size() : a.creation_time < b.creation_time;
}

// Copies the cookies out of the map, so that the result stays valid when the map changes or the
// lock is let go.
template <class Positions>
static std::vector<CanonicalCookie> CopiesInLineOrder(const Positions& positions) {
    std::vector<CanonicalCookie> cookies;
    for (const auto& position : positions) cookies.push_back(position->second);
    std::sort(cookies.begin(), cookies.end(), CookieLineOrder);
    return cookies;
}

// Returns false for a scheme that is not accepted, a line that gives no cookie, or a cookie that
// may not be set from this URL.
bool InMemoryCookieStore::SetCookie(const QURL& url, const std::string& line, const CookieAccessOptions& options) {
    if (!AcceptsScheme(url)) return false;
    // Recorded so that the next cookie gets a later creation time. Loading tells records apart by
    // that time.
    latest_issued_time_ = NextUniqueTime();
    auto cookie = CanonicalCookie::Create(url, line, latest_issued_time_, options);
    if (cookie && !url.IsSecureScheme() && IsForSecureOrigins(*cookie)) return false;
    if (cookie) return SetParsedCookie(std::move(*cookie), options);
    LogRecord(kVerboseAccess) << "WARNING: Failed to allocate CanonicalCookie";
    return false;
}

/// One that is secure, or would get in the way of one that is.
bool InMemoryCookieStore::IsForSecureOrigins(const CanonicalCookie& cookie) {
    // Equivalent cookies share a key, and so do those of a host and its parent domains, so this
    // one range holds every cookie that could be in the way.
    const auto [first, last] = cookies_.equal_range(KeyForDomain(cookie.domain));
    return cookie.secure || std::any_of(first, last, [&](const auto& entry) {
               const CanonicalCookie& other = entry.second;
               return other.secure && other.name == cookie.name &&
                      CookieDisplacesSecureOne(cookie.domain, cookie.path, other.domain, other.path);
           });
}

// Stores a finished cookie in place of its equivalent, or only removes that one if the new cookie
// has already expired. Returns false only when an http-only cookie had to be left alone.
bool InMemoryCookieStore::SetParsedCookie(CanonicalCookie cookie, const CookieAccessOptions& options) {
    const std::string key = KeyForDomain(cookie.domain);
    const Time now = cookie.creation_time;
    // The limit itself counts as expired: "max-age=0" makes the expiry equal to the creation time,
    // so the cookie is not stored.
    const bool already_expired = cookie.IsPersistent() && now >= cookie.expiry_time;
    // Has to come before the insertion, since the map would accept a second equivalent cookie
    // beside the first.
    if (EvictEquivalentCookie(key, cookie, options.exclude_http_only, already_expired)) {
        LogRecord(kVerboseAccess) << "SetCookie() not clobbering httponly cookie";
        return false;
    }
    LogRecord(kVerboseAccess) << "SetCookie() key: " << key << " cc: " << cookie.DescribeForLog();
    if (already_expired) {  // the way in which servers delete one
        LogRecord(kVerboseAccess) << "SetCookie() not storing already expired cookie.";
    } else {
        if (cookie.IsPersistent()) kExpirationDuration.Add((cookie.expiry_time - now).InMinutes());
        InternalInsertCookie(key, std::move(cookie), true);
    }
    // Runs after the insertion, so the new cookie counts towards the limits and can itself be
    // among the candidates.
    GarbageCollect(now, key);
    return true;
}

// True when the cookie may not take the place of another.
bool InMemoryCookieStore::EvictEquivalentCookie(const std::string& key, const CanonicalCookie& cookie, bool skip_http_only,
                                                bool already_expired) {
    bool found = false, skipped = false;
    // Goes on after a match, so that a second one is noticed. There is no step in the loop head
    // because a deletion already returns the next position.
    for (auto [at, end] = cookies_.equal_range(key); at != end;) {
        if (CanonicalCookieOrder(at->second, cookie) != 0) {
            ++at;
            continue;
        }
        Check(!found, "!found_equivalent_cookie. Duplicate equivalent cookies found, cookie store is corrupted");
        found = true;
        // With skip_http_only set, an http-only cookie stays, and the caller must then drop the
        // new one.
        skipped = skip_http_only && at->second.http_only;
        if (skipped)
            ++at;
        else
            at = InternalDeleteCookie(at, true, already_expired ? DeletionCause::kExpiredOverwrite : DeletionCause::kOverwritten);
    }
    return skipped;
}

std::string InMemoryCookieStore::GetCookies(const QURL& url, const CookieAccessOptions& options) {
    if (!AcceptsScheme(url)) return {};
    std::string line;
    for (const CanonicalCookie& cookie : CopiesInLineOrder(CollectCookiesForURL(url, options, true))) {
        if (!line.empty()) line += "; ";
        // A cookie without a name is sent as its bare value, so one set from "word" comes back as
        // "word", not "=word".
        if (!cookie.name.empty()) line += cookie.name + "=";
        line += cookie.value;
    }
    return line;
}

// Does not touch the cookies, so listing them has no effect on which are evicted first.
std::vector<CanonicalCookie> InMemoryCookieStore::CookieListForURL(const QURL& url) {
    return CopiesInLineOrder(CollectCookiesForURL(url, CookieAccessOptions::Everything(), false));
}

std::vector<CanonicalCookie> InMemoryCookieStore::AllCookies() {
    // Listing also deletes whatever has expired.
    return CopiesInLineOrder(RemoveExpired(Time::Now(), cookies_.begin(), cookies_.end()));
}

// Finds the cookies that go to a URL, deleting the expired ones of its key on the way. The
// positions returned stay valid until their own cookie is deleted, so a caller may delete them one
// by one.
InMemoryCookieStore::Candidates InMemoryCookieStore::CollectCookiesForURL(const QURL& url, const CookieAccessOptions& options, bool touch) {
    // Not recorded as issued, since only creation times need to be unique.
    const Time now = NextUniqueTime();
    RecordStatsIfDue(now);
    const auto [first, last] = cookies_.equal_range(KeyForDomain(std::string(url.Part(kHost))));
    Candidates found = RemoveExpired(now, first, last);
    std::erase_if(found, [&](Position at) { return !at->second.AppliesToURL(url, options); });
    if (touch)
        for (const Position& at : found) TouchCookie(at->second, now);
    return found;
}

void InMemoryCookieStore::TouchCookie(CanonicalCookie& cookie, Time now) {
    const Duration since_access = now - cookie.last_access_time;
    // Keeps frequent reads from writing to the backing store each time. A cookie read every 30
    // seconds is updated at every second read.
    if (since_access < kTouchInterval) return;
    kBetweenAccess.Add(since_access.InMinutes());
    cookie.last_access_time = now;
    if (IsWrittenThrough(cookie)) backing_store_->SaveAccessTime(cookie);
}

// Makes the store hold the given cookies: deletes those with no counterpart in the list, then sets
// the list if it brings anything new.
bool InMemoryCookieStore::ReplaceWith(std::vector<CanonicalCookie> cookies) {
    const auto before = &CanonicalCookie::SortsBefore, fully_before = &CanonicalCookie::SortsBeforeFully;
    const auto ordered_by = [](auto order) {
        return [order](const CanonicalCookie& a, const CanonicalCookie& b) { return (a.*order)(b); };
    };
    std::vector<CanonicalCookie> old = AllCookies(), gone, added;
    std::sort(old.begin(), old.end(), ordered_by(fully_before));
    std::sort(cookies.begin(), cookies.end(), ordered_by(fully_before));
    // Both lists are sorted by the full order but compared here by the shorter one. That works
    // only while the full order refines the shorter one.
    std::set_difference(old.begin(), old.end(), cookies.begin(), cookies.end(), std::back_inserter(gone), ordered_by(before));
    std::set_difference(cookies.begin(), cookies.end(), old.begin(), old.end(), std::back_inserter(added), ordered_by(fully_before));
    for (const CanonicalCookie& cookie : gone) {
        const auto [first, last] = cookies_.equal_range(KeyForDomain(cookie.domain));
        // The old list holds copies, so the cookie has to be found again in the map.
        const auto at = std::find_if(first, last, [&](const auto& entry) { return CanonicalCookieOrder(entry.second, cookie) == 0; });
        if (at != last) InternalDeleteCookie(at, true, DeletionCause::kExplicit);
    }
    if (added.empty()) return true;
    CookieAccessOptions options;
    // Lets the list replace http-only cookies too.
    options.exclude_http_only = false;
    // Sets the whole list, not just what was added. Each equivalent cookie is overwritten on the
    // way.
    return std::all_of(cookies.begin(), cookies.end(), [&](const CanonicalCookie& cookie) { return SetParsedCookie(cookie, options); });
}

}  // namespace net
