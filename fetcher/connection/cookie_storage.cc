/*
 * Keeps cookies in one list under one lock and picks those that fit a request by path, security
 * and host. Reading and storing both drop expired cookies first.
 */
#include "fetcher/connection/cookie_storage.h"

#include "net/url/qurl.h"

namespace dulm {

static bool servesHost(std::string domain, const std::string& host) {
    domain = lowercaseAscii(domain);
    // Accepts localhost.local too, which the comparison of endings below would refuse.
    if (host == "localhost") return domain == "localhost" || domain == "localhost.local";
    if (!domain.starts_with('.')) domain.insert(0, 1, '.');  // else "bank.test" would serve "evilbank.test"
    return !host.empty() && ("." + host).ends_with(domain);
}

std::vector<NSHTTPCookie> BVKCookieStorage::cookiesForURL(const NSURL& url) {
    const net::QURL canonical = net::QURL::FromText(url.absoluteString());  // cookies have their hosts and paths from there
    const std::string host(canonical.Part(net::kHost)), path(canonical.Part(net::kPath));
    const bool isSecure = equalIgnoringAsciiCase(url.scheme(), "https");
    std::vector<NSHTTPCookie> found;
    std::lock_guard guard(lock_);
    removeExpiredCookies();
    for (auto& cookie : cookies_) {
        const bool servesPath = cookie.path() == "/" || path.starts_with(cookie.path());
        // A secure cookie is given out for https only.
        if (servesPath && (isSecure || !cookie.isSecure()) && servesHost(cookie.domain(), host)) found.push_back(cookie);
    }
    return found;
}

void BVKCookieStorage::setCookies(const std::vector<NSHTTPCookie>& cookies) {
    std::lock_guard guard(lock_);
    removeExpiredCookies();
    for (auto& cookie : cookies) {
        // Takes the lock again on the same thread, so lock_ has to be recursive. Without this step
        // a namesake would stay beside the new cookie.
        deleteCookie(cookie);
        if (!cookie.hasExpired()) addNewestCookie(cookies_, cookie);
    }
}

void BVKCookieStorage::deleteCookie(const NSHTTPCookie& cookie) {
    std::lock_guard guard(lock_);
    std::erase_if(cookies_, [&](auto& one) { return one.isNamesakeOf(cookie); });
}

void BVKCookieStorage::removeAllCookies() {
    std::lock_guard guard(lock_);
    cookies_.clear();
}

void BVKCookieStorage::removeExpiredCookies() {
    std::erase_if(cookies_, [](auto& cookie) { return cookie.hasExpired(); });
}

}  // namespace dulm
