#pragma once
#include "platform/url/cookie.h"

namespace dulm {

/// "localhost", "127.0.0.1" and "::1".
bool BVKHostIsLoopback(std::string_view host);

/// A jar that keeps its cookies to itself and in memory. Its rules are looser than the platform's: a cookie always serves
/// the hosts below its domain, and paths are compared letter by letter.
class BVKSessionCookieStorage : public NSHTTPCookieStorage {
public:
    std::vector<NSHTTPCookie> cookies() override;  // expired ones too, until somebody asks for a URL's
    void setCookie(const NSHTTPCookie& cookie) override;
    void setCookies(const std::vector<NSHTTPCookie>& cookies);
    void setCookies(const std::vector<NSHTTPCookie>& cookies, const NSURL& url, const NSURL& mainDocumentURL) override;
    void storeCookies(const std::vector<NSHTTPCookie>& cookies, const std::shared_ptr<NSURLSessionTask>& task) override;
    void deleteCookie(const NSHTTPCookie& cookie) override;
    std::vector<NSHTTPCookie> cookiesForURL(const NSURL& url) override;  // in the order of storing
    void removeAllCookies();
    AcceptPolicy cookieAcceptPolicy() override;
    void setCookieAcceptPolicy(AcceptPolicy policy) override;

private:
    void internalSetCookie(const NSHTTPCookie& cookie);  // these two under the lock
    void removeExpiredCookies();

    Lock lock_;
    std::vector<NSHTTPCookie> cookies_;
    AcceptPolicy policy_ = AcceptAlways;
};

}  // namespace dulm
