/*
 * Keeps cookies in a list in memory and picks those that fit a URL. One lock guards the list and
 * the accept policy; public methods take it, and the internal helpers expect it to be held.
 * Storing first removes a cookie's namesake, so there is at most one of each. Expired cookies are
 * dropped when several are stored or when a URL's are asked for.
 */
#include "fetcher/session/session_cookie_storage.h"

#include "net/url/qurl.h"
#include "platform/url/session_task.h"

namespace dulm {

bool BVKHostIsLoopback(std::string_view host) { return equalIgnoringAsciiCase(host, "localhost") || host == "::1" || host == "127.0.0.1"; }

std::vector<NSHTTPCookie> BVKSessionCookieStorage::cookies() {
    std::lock_guard guard(lock_);
    return cookies_;
}

void BVKSessionCookieStorage::setCookie(const NSHTTPCookie& cookie) {
    std::lock_guard guard(lock_);
    internalSetCookie(cookie);
}

void BVKSessionCookieStorage::internalSetCookie(const NSHTTPCookie& cookie) {
    if (policy_ == AcceptNever || cookie.name().empty() || cookie.domain().empty() || cookie.path().empty()) return;
    // The old namesake goes even if the new cookie has expired, which is how a server deletes one.
    std::erase_if(cookies_, [&](auto& one) { return one.isNamesakeOf(cookie); });
    if (!cookie.hasExpired()) addNewestCookie(cookies_, cookie);
}

void BVKSessionCookieStorage::setCookies(const std::vector<NSHTTPCookie>& cookies) {
    std::lock_guard guard(lock_);
    removeExpiredCookies();
    for (auto& cookie : cookies) internalSetCookie(cookie);
}

void BVKSessionCookieStorage::setCookies(const std::vector<NSHTTPCookie>& cookies, const NSURL& url, const NSURL& mainDocumentURL) {
    const AcceptPolicy policy = cookieAcceptPolicy();
    // The lock is free again here, as setCookies takes it itself. The policy is looked at once
    // more for each cookie.
    if (policy == AcceptNever) return;
    const std::string_view mainHost = mainDocumentURL.host();
    // An empty main host needs its own test, because every string ends with the empty one.
    if (policy == AcceptOnlyFromMainDocumentDomain && (mainHost.empty() || !url.host().ends_with(mainHost))) return;
    setCookies(cookies);
}

void BVKSessionCookieStorage::storeCookies(const std::vector<NSHTTPCookie>& cookies, const std::shared_ptr<NSURLSessionTask>& task) {
    // No main document is known here, so under AcceptOnlyFromMainDocumentDomain nothing is stored.
    setCookies(cookies, task->currentRequest()->URL, {});
}

void BVKSessionCookieStorage::deleteCookie(const NSHTTPCookie& cookie) {
    std::lock_guard guard(lock_);
    std::erase_if(cookies_, [&](auto& one) { return one.isNamesakeOf(cookie); });
}

std::vector<NSHTTPCookie> BVKSessionCookieStorage::cookiesForURL(const NSURL& url) {
    const net::QURL canonical = net::QURL::FromText(url.absoluteString());  // cookies have their hosts and paths from there
    const std::string host(canonical.Part(net::kHost)), path(canonical.Part(net::kPath));
    const bool isSecure = equalIgnoringAsciiCase(url.scheme(), "https");
    // Both sides get a leading dot, so that "bank.test" serves ".w.bank.test" but not
    // ".evilbank.test". The names of the loopback serve one another and no other host.
    auto servesHost = [&](const std::string& cookieDomain) {
        std::string domain = lowercaseAscii(cookieDomain);
        if (BVKHostIsLoopback(url.host())) return BVKHostIsLoopback(domain) || domain == "[::1]" || domain == "localhost.local";
        if (!domain.starts_with('.')) domain.insert(0, 1, '.');
        return !host.empty() && ("." + host).ends_with(domain);
    };
    std::vector<NSHTTPCookie> found;
    std::lock_guard guard(lock_);
    // Has to come before the loop, which does not look at expiry.
    removeExpiredCookies();
    for (auto& cookie : cookies_) {
        // "/" serves an empty path too, which the comparison of beginnings would refuse.
        const bool servesPath = cookie.path() == "/" || path.starts_with(cookie.path());
        if (servesHost(cookie.domain()) && servesPath && (isSecure || !cookie.isSecure())) found.push_back(cookie);
    }
    return found;
}

void BVKSessionCookieStorage::removeExpiredCookies() {
    std::erase_if(cookies_, [](auto& cookie) { return cookie.hasExpired(); });
}

void BVKSessionCookieStorage::removeAllCookies() {
    std::lock_guard guard(lock_);
    cookies_.clear();
}

NSHTTPCookieStorage::AcceptPolicy BVKSessionCookieStorage::cookieAcceptPolicy() {
    std::lock_guard guard(lock_);
    return policy_;
}

void BVKSessionCookieStorage::setCookieAcceptPolicy(AcceptPolicy policy) {
    std::lock_guard guard(lock_);
    policy_ = policy;
}

}  // namespace dulm
