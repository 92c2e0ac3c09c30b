#include "platform/url/url_cache.h"

#include "net/cookies/cookie_rules.h"

namespace dulm {

namespace {
struct Shared : NSObject {
    Lock lock;
    std::shared_ptr<NSURLCache> cache = make<NSURLCache>();
};
}  // namespace

std::shared_ptr<NSURLCache> NSURLCache::sharedURLCache() {
    auto& place = shared<Shared>();
    std::lock_guard guard(place.lock);
    return place.cache;
}

void NSURLCache::setSharedURLCache(std::shared_ptr<NSURLCache> cache) {
    auto& place = shared<Shared>();
    std::lock_guard guard(place.lock);
    place.cache.swap(cache);
}

static std::string keyOf(NSURLRequest& request) {
    const std::string& url = request.URL.absoluteString();
    return url.substr(0, url.find('#'));
}

std::optional<NSCachedURLResponse> NSURLCache::cachedResponseForRequest(const std::shared_ptr<NSURLRequest>& request) {
    const std::string url = keyOf(*request);
    std::lock_guard guard(lock_);
    const auto found = std::find_if(entries_.begin(), entries_.end(), [&](auto& entry) { return entry.url == url; });
    if (found == entries_.end()) return {};
    entries_.splice(entries_.begin(), entries_, found);
    return found->cached;
}

static size_t sizeOf(const NSCachedURLResponse& cached) {
    constexpr size_t atLeast = 1 << 10;  // what an entry takes, however little it holds
    size_t size = atLeast + cached.data.size();
    if (auto* response = dynamic_cast<const NSHTTPURLResponse*>(cached.response.get()))
        for (auto& [name, value] : response->allHeaderFields) size += name.size() + value.size();
    return size;
}

void NSURLCache::storeCachedResponse(const NSCachedURLResponse& cached, const std::shared_ptr<NSURLRequest>& request) {
    const std::string url = keyOf(*request);
    std::lock_guard guard(lock_);
    remove(url);
    const size_t size = sizeOf(cached);
    if (size > memoryCapacity_) return;
    entries_.push_front({url, cached, size});
    size_ += size;
    while (size_ > memoryCapacity_) remove(entries_.back().url);
}

void NSURLCache::removeCachedResponseForRequest(const std::shared_ptr<NSURLRequest>& request) {
    std::lock_guard guard(lock_);
    remove(keyOf(*request));
}

void NSURLCache::remove(const std::string& url) {
    const auto found = std::find_if(entries_.begin(), entries_.end(), [&](auto& entry) { return entry.url == url; });
    if (found == entries_.end()) return;
    size_ -= found->size;
    entries_.erase(found);
}

void NSURLCache::removeAllCachedResponses() {
    std::lock_guard guard(lock_);
    entries_.clear();
    size_ = 0;
}

/// The value of "max-age=60" among the words of a "Cache-Control", "" of a word without one.
static std::optional<std::string> directive(const NSHTTPURLResponse& response, std::string_view name) {
    for (auto& piece : split(lowercaseAscii(response.allHeaderFields.value("Cache-Control").value_or("")), ",")) {
        const std::string word = trim(piece);
        if (word == name) return "";
        if (word.starts_with(name) && word[name.size()] == '=') return word.substr(name.size() + 1);
    }
    return {};
}

bool NSURLCache::mayKeep(NSURLRequest& request, const NSHTTPURLResponse& response) {
    const std::string vary = lowercaseAscii(response.allHeaderFields.value("Vary").value_or(""));
    const bool isForEverybody = !request.allHTTPHeaderFields.contains("Authorization") && (vary.empty() || vary == "accept-encoding");
    return request.HTTPMethod == "GET" && response.statusCode == 200 && isForEverybody && !directive(response, "no-store");
}

bool NSURLCache::isFresh(const NSCachedURLResponse& cached) {
    auto* response = dynamic_cast<const NSHTTPURLResponse*>(cached.response.get());
    if (!response || directive(*response, "no-cache")) return false;
    auto dateOf = [&](const char* field) { return net::ParseCookieDate(response->allHeaderFields.value(field).value_or("")); };
    const net::Time made = dateOf("Date");
    if (made.IsNull()) return false;
    const double age = -made.ToDate().sinceNow();
    if (auto most = directive(*response, "max-age")) return age >= 0 && age < double(integerFromText(*most));
    const net::Time expires = dateOf("Expires");
    return !expires.IsNull() && age >= 0 && age < expires.ToDate() - made.ToDate();
}

}  // namespace dulm
