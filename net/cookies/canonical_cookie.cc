/*
 * Turns a "Set-Cookie" line and the URL that sent it into a CanonicalCookie, decides which
 * requests that cookie goes along with, and puts cookies in order. Create and the matching methods
 * leave the rules for domain, path and expiry to cookie_rules, so that what is stored and what is
 * matched later follow the same conventions. No function here changes a cookie once it is made.
 */
#include "net/cookies/canonical_cookie.h"

#include <tuple>

#include "net/cookies/cookie_rules.h"
#include "net/runtime/logging.h"

namespace net {

constexpr LogSeverity kVerbose = LogSeverity(-7);

std::optional<CanonicalCookie> CanonicalCookie::Create(const QURL& url, std::string_view line, Time creation_time,
                                                       const CookieAccessOptions& options) {
    const ParsedCookieLine parsed(line);
    if (!parsed.HasPairs()) {
        LogRecord(kVerbose) << "WARNING: Couldn't parse cookie";
        return {};
    }
    if (options.exclude_http_only && parsed.HasAttribute(CookieAttribute::kHttpOnly)) {
        LogRecord(kVerbose) << "Create() is not creating a httponly cookie";
        return {};
    }
    // A missing attribute reads as an empty one, and the rules for domain and path then fall back
    // to what the URL gives.
    auto valueOf = [&](CookieAttribute attribute) { return parsed.HasAttribute(attribute) ? parsed.AttributeValue(attribute) : ""; };
    const auto domain = CookieDomainFor(url, valueOf(CookieAttribute::kDomain));
    if (!domain) return {};
    // Without a server time the two clocks count as equal, and the expiry date is taken as
    // written.
    const Time server_time = options.server_time.IsNull() ? creation_time : options.server_time;
    return CanonicalCookie{
        .source = CookieSourceOfURL(url),
        .name = parsed.Name(),
        .value = parsed.Value(),
        .domain = *domain,
        .path = CookiePathFromAttribute(url, valueOf(CookieAttribute::kPath)),
        .creation_time = creation_time,
        .expiry_time = CookieExpiryFromLine(parsed, creation_time, server_time),
        .last_access_time = creation_time,
        .secure = parsed.HasAttribute(CookieAttribute::kSecure),
        .http_only = parsed.HasAttribute(CookieAttribute::kHttpOnly),
        .first_party_only = parsed.HasAttribute(CookieAttribute::kFirstPartyOnly),
        .priority = parsed.PriorityLevel(),
    };
}

bool CanonicalCookie::MatchesDomain(std::string_view host) const { return CookieDomainMatches(domain, host); }
bool CanonicalCookie::MatchesPath(std::string_view url_path) const { return CookiePathMatches(path, url_path); }

// Every condition must hold. The last one concerns only first-party cookies: the caller either
// asks for them outright or names a first party of the same origin as the URL.
bool CanonicalCookie::AppliesToURL(const QURL& url, const CookieAccessOptions& options) const {
    if (options.exclude_http_only && http_only) return false;
    if (secure && !url.IsSecureScheme()) return false;
    if (!MatchesDomain(url.Part(kHost)) || !MatchesPath(url.Part(kPath))) return false;
    return !first_party_only || options.include_first_party_only || options.first_party_url.OriginOnly() == url.OriginOnly();
}

int CanonicalCookieOrder(const CanonicalCookie& a, const CanonicalCookie& b) {
    // The domain is compared as text, so "a.test" and ".a.test" are two cookies that live side by
    // side. std::tie compares by reference and copies no strings.
    const auto order = std::tie(a.name, a.domain, a.path) <=> std::tie(b.name, b.domain, b.path);
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

bool CanonicalCookie::SortsBefore(const CanonicalCookie& other) const { return CanonicalCookieOrder(*this, other) < 0; }

bool CanonicalCookie::SortsBeforeFully(const CanonicalCookie& other) const {
    auto key = [](const CanonicalCookie& c) {
        // Name, domain and path come first, so this order refines SortsBefore. The flags are
        // negated because false sorts before true: of two cookies otherwise alike, the secure one
        // comes first. The inner tuple holds references into the cookies, which outlive the
        // comparison.
        return std::tuple(std::tie(c.name, c.domain, c.path, c.value, c.creation_time, c.expiry_time, c.last_access_time), !c.secure,
                          !c.http_only, c.priority);
    };
    return key(*this) < key(other);
}

std::string CanonicalCookie::DescribeForLog() const {
    return "name: " + name + " value: (" + std::to_string(value.size()) + " bytes) domain: " + domain + " path: " + path +
           " creation: " + std::to_string(creation_time.ToUnixSeconds());
}

}  // namespace net
