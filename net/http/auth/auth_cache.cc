#include "net/http/auth/auth_cache.h"

#include <algorithm>

#include "net/runtime/logging.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/runtime/strings.h"

namespace net {

static constexpr size_t kMostRealms = 10, kMostPathsOfRealm = 10;

const HistogramSite kRealmLookupPosition = HistogramSite::Counts("Net.HttpAuthCacheLookupPosition", 1, 100, 50);
const HistogramSite kPathLookupPosition = HistogramSite::Counts("Net.HttpAuthCacheLookupByPathPosition", 1, 100, 50);
const HistogramSite kEvictedCreation =
    HistogramSite::Times("Net.HttpAuthCacheAddEvictedCreation", std::chrono::milliseconds(1), std::chrono::hours(1), 50);
const HistogramSite kEvictedLastUse =
    HistogramSite::Times("Net.HttpAuthCacheAddEvictedLastUse", std::chrono::milliseconds(1), std::chrono::hours(1), 50);
const HistogramSite kRealmEvicted = HistogramSite::Boolean("Net.HttpAuthCacheAddEvicted");
const HistogramSite kPathEvicted = HistogramSite::Boolean("Net.HttpAuthCacheAddPathEvicted");

// Up to its last slash. A proxy has no path, and no directory.
static std::string_view ParentDirectoryOf(std::string_view path) {
    const size_t slash = path.rfind('/');
    return slash == path.npos ? path : path.substr(0, slash + 1);
}

static bool PathEncloses(std::string_view container, std::string_view path) {
    return container.empty() ? path.empty() : StartsWithText(path, container);
}

void HttpAuthCacheEntry::AddProtectedPath(std::string_view path) {
    const std::string directory(ParentDirectoryOf(path));
    if (std::any_of(paths.begin(), paths.end(), [&](const std::string& one) { return PathEncloses(one, directory); })) return;
    std::erase_if(paths, [&](const std::string& one) { return PathEncloses(directory, one); });
    const bool is_full = paths.size() >= kMostPathsOfRealm;
    if (is_full) {
        LogWarning("Num path entries for " + origin.SpecOrEmpty() + " has grown too large -- evicting");
        paths.pop_back();
    }
    kPathEvicted.Add(is_full);
    paths.insert(paths.begin(), directory);
}

HttpAuthCacheEntry* HttpAuthCache::LookupByRealm(const QURL& origin, std::string_view realm, AuthScheme scheme) {
    int position = 0;
    for (HttpAuthCacheEntry& entry : entries_) {
        position++;
        if (entry.origin != origin || entry.realm != realm || entry.scheme != scheme) continue;
        entry.last_use_time = TimeTicks::Now();
        kRealmLookupPosition.Add(position);
        return &entry;
    }
    kRealmLookupPosition.Add(0);
    return nullptr;
}

HttpAuthCacheEntry* HttpAuthCache::LookupByPath(const QURL& origin, std::string_view path) {
    const std::string_view directory = ParentDirectoryOf(path);
    HttpAuthCacheEntry* nearest = nullptr;
    size_t longest = 0;
    int position = 0, nearest_position = 0;
    for (HttpAuthCacheEntry& entry : entries_) {
        position++;
        if (entry.origin != origin) continue;
        const auto enclosing =
            std::find_if(entry.paths.begin(), entry.paths.end(), [&](const std::string& one) { return PathEncloses(one, directory); });
        if (enclosing == entry.paths.end() || (nearest && enclosing->size() <= longest)) continue;
        nearest = &entry;
        nearest_position = position;
        longest = enclosing->size();
    }
    if (nearest) nearest->last_use_time = TimeTicks::Now();
    kPathLookupPosition.Add(nearest_position);
    return nearest;
}

HttpAuthCacheEntry& HttpAuthCache::Add(const QURL& origin, const std::string& realm, AuthScheme scheme, const std::string& challenge,
                                       const AuthCredentials& credentials, std::string_view path) {
    const TimeTicks now = TimeTicks::Now();
    HttpAuthCacheEntry* entry = LookupByRealm(origin, realm, scheme);
    if (!entry) {
        const bool is_full = entries_.size() >= kMostRealms;
        if (is_full) {
            LogWarning("Num auth cache entries reached limit -- evicting");
            kEvictedCreation.AddTime(now - entries_.back().creation_time);
            kEvictedLastUse.AddTime(now - entries_.back().last_use_time);
            entries_.pop_back();
        }
        kRealmEvicted.Add(is_full);
        entry = &entries_.emplace_front(HttpAuthCacheEntry{.origin = origin, .realm = realm, .scheme = scheme, .creation_time = now});
    }
    entry->challenge = challenge;
    entry->credentials = credentials;
    entry->nonce_count = 1;
    entry->AddProtectedPath(path);
    entry->last_use_time = now;
    return *entry;
}

bool HttpAuthCache::Remove(const QURL& origin, std::string_view realm, AuthScheme scheme, const AuthCredentials& credentials) {
    const auto found = std::find_if(entries_.begin(), entries_.end(), [&](const HttpAuthCacheEntry& entry) {
        return entry.origin == origin && entry.realm == realm && entry.scheme == scheme;
    });
    if (found == entries_.end() || found->credentials != credentials) return false;
    entries_.erase(found);
    return true;
}

bool HttpAuthCache::RefreshStaleChallenge(const QURL& origin, std::string_view realm, AuthScheme scheme, const std::string& challenge) {
    HttpAuthCacheEntry* const entry = LookupByRealm(origin, realm, scheme);
    if (!entry) return false;
    entry->challenge = challenge;
    entry->nonce_count = 1;
    return true;
}

}  // namespace net
