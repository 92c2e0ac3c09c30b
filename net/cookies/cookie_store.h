#pragma once
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "net/cookies/canonical_cookie.h"

namespace net {

class InMemoryCookieStore;

/// Ends a watch over a cookie when it dies.
class CookieHookSubscription {
public:
    virtual ~CookieHookSubscription() = default;
};

/// Where a request context keeps its cookies. Kept in a shared pointer, which any thread may hold. An answer may come at once or later;
/// without a callback, nobody is told.
class CookieStore {
public:
    using DeleteCallback = std::function<void(int deleted)>;
    using ChangeCallback = std::function<void(const CanonicalCookie& cookie, bool removed)>;

    virtual ~CookieStore() = default;

    virtual void SetCookieFromLine(const QURL& url, const std::string& line, const CookieAccessOptions& options,
                                   std::function<void(bool stored)> done) = 0;
    /// As the value of a "Cookie" header.
    virtual void GetCookiesWithOptions(const QURL& url, const CookieAccessOptions& options,
                                       std::function<void(const std::string& line)> done) = 0;
    virtual void GetCookieListForURL(const QURL& url, std::function<void(const std::vector<CanonicalCookie>& cookies)> done) = 0;

    virtual void DeleteNamedCookie(const QURL& url, const std::string& name, std::function<void()> done) = 0;
    virtual void DeleteCreatedInRange(Time begin, Time end, DeleteCallback done) = 0;
    virtual void DeleteCreatedInRangeForHost(Time begin, Time end, const QURL& url, DeleteCallback done) = 0;
    virtual void DeleteSessionOnlyCookies(DeleteCallback done) = 0;

    /// Changes when the store is emptied for the next user: what answers to earlier requests set isn't for them.
    virtual uint64_t TimesEmptied() const { return 0; }

    virtual InMemoryCookieStore* AsInMemoryCookieStore() = 0;  // null for another kind
    virtual std::unique_ptr<CookieHookSubscription> AddCookieChangedCallback(const QURL& url, const std::string& name,
                                                                             ChangeCallback callback) = 0;
};

}  // namespace net
