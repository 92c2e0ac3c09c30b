#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "net/cookies/parsed_cookie.h"
#include "net/runtime/time.h"
#include "net/url/qurl.h"

// Where a cookie belongs and how long it lives. A cookie for one host alone has that host as its domain; one for a whole
// domain has "." before it.

namespace net {

/// The domain of a cookie set by this URL; none when the URL may not set cookies there. Nobody may set one for a whole
/// public suffix.
std::optional<std::string> CookieDomainFor(const QURL& url, std::string_view attribute);
/// What two hosts must have in common to share a cookie.
std::string RegistrableDomainForScheme(std::string_view scheme, std::string_view host);
std::string CookiePathFromAttribute(const QURL& url, std::string_view attribute);

/// Null for a cookie that lives as long as the session. The server's time corrects its dates.
Time CookieExpiryFromLine(const ParsedCookieLine& line, Time now, Time server_time);
/// Reads the many ways in which servers write dates; null when a part is missing.
Time ParseCookieDate(std::string_view text);

bool CookieDomainMatches(std::string_view domain, std::string_view host);
bool CookiePathMatches(std::string_view cookie_path, std::string_view url_path);
/// Whether a cookie that was set over plain http would replace this secure one of its name, or be taken for it by the server.
bool CookieDisplacesSecureOne(std::string_view domain, std::string_view path, std::string_view secure_domain, std::string_view secure_path);

}  // namespace net
