#pragma once
#include <optional>
#include <string>

#include "net/cookies/parsed_cookie.h"
#include "net/runtime/time.h"
#include "net/url/qurl.h"

namespace net {

/// Who asks for cookies, and which of them he may see.
struct CookieAccessOptions {
    bool exclude_http_only = true;
    bool include_first_party_only = false;
    QURL first_party_url;
    Time server_time;                       // of the response: corrects the dates of a server whose clock is wrong
    std::optional<uint64_t> times_emptied;  // the store's, as the request went out: one that was emptied since refuses its cookies

    static CookieAccessOptions Everything() { return {.exclude_http_only = false, .include_first_party_only = true}; }
};

/// A cookie as the network stack keeps it.
struct CanonicalCookie {
    std::string source;  // where it came from: see CookieSourceOfURL
    std::string name, value;
    std::string domain;  // a host, or "." and a domain
    std::string path;
    Time creation_time, expiry_time, last_access_time;  // no expiry: it ends with the session
    bool secure = false, http_only = false, first_party_only = false;
    CookiePriorityLevel priority = CookiePriorityLevel::kMedium;

    /// From a "Set-Cookie" line; none when the URL may not set it.
    static std::optional<CanonicalCookie> Create(const QURL& url, std::string_view line, Time creation_time,
                                                 const CookieAccessOptions& options);

    bool IsPersistent() const { return !expiry_time.IsNull(); }
    bool MatchesDomain(std::string_view host) const;
    bool MatchesPath(std::string_view url_path) const;
    /// Whether it goes along with a request.
    bool AppliesToURL(const QURL& url, const CookieAccessOptions& options) const;

    bool SortsBefore(const CanonicalCookie& other) const;
    bool SortsBeforeFully(const CanonicalCookie& other) const;
    std::string DescribeForLog() const;  // without the value, which may be somebody's login
};

/// By name, domain and path. 0 means that one replaces the other.
int CanonicalCookieOrder(const CanonicalCookie& a, const CanonicalCookie& b);

}  // namespace net
