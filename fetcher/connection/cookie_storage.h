#pragma once
#include "platform/url/cookie.h"

namespace dulm {

/// A jar for the older fetchers, in memory. A cookie serves its domain and all hosts below it. May be used on any thread.
class BVKCookieStorage : public NSObject {
public:
    std::vector<NSHTTPCookie> cookiesForURL(const NSURL& url);  // in the order of storing
    void setCookies(const std::vector<NSHTTPCookie>& cookies);  // one that has expired removes its namesake
    void deleteCookie(const NSHTTPCookie& cookie);
    void removeAllCookies();

private:
    void removeExpiredCookies();  // under the lock
    Lock lock_;
    std::vector<NSHTTPCookie> cookies_;
};

}  // namespace dulm
