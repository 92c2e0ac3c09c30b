/*
 * Derives a cookie's domain, path and end from the attributes of its line, and later tests hosts
 * and paths against them. The leading dot carries the main distinction: CookieDomainFor puts it
 * before a domain that was asked for, and CookieDomainMatches lets only a dotted domain reach
 * subdomains. The functions keep no state, and a refusal or an unreadable value comes back as an
 * empty or null result.
 */
#include "net/cookies/cookie_rules.h"

#include <cstdio>

#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "net/runtime/strings.h"
#include "net/url/url_canon.h"

namespace net {

std::string RegistrableDomainForScheme(std::string_view scheme, std::string_view host) {
    // For web schemes, private registries count as public suffixes too, so two customers of one
    // such registry share nothing. With other schemes a host has only itself in common with
    // others. The dot is dropped there so that ".x" and "x" compare equal.
    if (scheme == "http" || scheme == "https" || scheme == "ws" || scheme == "wss")
        return GetRegistrableDomainOfHost(host, PrivateRegistryFilter::kInclude);
    return std::string(host.substr(host.starts_with('.') ? 1 : 0));
}

std::optional<std::string> CookieDomainFor(const QURL& url, std::string_view attribute) {
    const std::string host(url.Part(kHost));
    // A cookie without the attribute stays with this one host and gets no dot. An address may name
    // itself but no wider domain, as it has no subdomains.
    if (attribute.empty() || (url.HostIsIPLiteral() && attribute == host)) return host;
    HostCanonInfo info;
    std::string domain = CanonicalizeHostName(attribute, info);
    if (domain.empty()) return {};
    if (domain[0] != '.') domain.insert(0, 1, '.');
    const std::string shared = RegistrableDomainForScheme(url.Part(kScheme), host);
    // An empty result means that the host has no registrable domain, so it can't share cookies. A
    // wish for ".com" from w.bank.com fails too, since the two results differ.
    if (shared.empty() || shared != RegistrableDomainForScheme(url.Part(kScheme), domain)) return {};
    // Siblings pass the check above but not this one: a.bank.com may not set cookies for
    // b.bank.com. The host must be the domain without its dot, or end in the domain with it, which
    // keeps evilbank.com out of ".bank.com".
    const bool isHostsOwn = host.size() < domain.size() ? domain.substr(1) == host : host.ends_with(domain);
    return isHostsOwn ? std::optional(domain) : std::nullopt;
}

std::string CookiePathFromAttribute(const QURL& url, std::string_view attribute) {
    if (attribute.starts_with('/')) return std::string(attribute);
    const std::string_view path = url.Part(kPath);
    const size_t slash = path.rfind('/');
    // Cuts off the last segment: "/a/b" gives "/a". For "/a" the only slash is the first, and the
    // result is "/".
    return slash == std::string_view::npos || slash == 0 ? "/" : std::string(path.substr(0, slash));
}

// Looks for a digit after white space and one sign before converting, so that text without a
// number is told apart from a real 0. The caller then goes on to the expiry date.
static std::optional<int64_t> LeadingSeconds(std::string_view text) {
    const size_t digits = text.find_first_not_of(kAsciiWhitespace);
    if (digits == std::string_view::npos) return {};
    const size_t signs = text[digits] == '-' || text[digits] == '+' ? 1 : 0;
    const std::string_view number = text.substr(digits + signs);
    if (number.empty() || number[0] < '0' || number[0] > '9') return {};
    return dulm::integerFromText(text);
}

Time CookieExpiryFromLine(const ParsedCookieLine& line, Time now, Time server_time) {
    if (line.HasAttribute(CookieAttribute::kMaxAge)) {
        if (auto seconds = LeadingSeconds(line.AttributeValue(CookieAttribute::kMaxAge))) {
            int64_t microseconds = 0;  // an age beyond all time is for ever
            // 10^13 seconds would be 10^19 microseconds, more than 64 bits with a sign can hold. A
            // negative overflow becomes a time long past that still isn't null, as null would make
            // it a session cookie.
            if (__builtin_mul_overflow(*seconds, int64_t(1000000), &microseconds))
                return *seconds > 0 ? Time::Max() : Time::FromMicroseconds(1);
            return now + Duration::Microseconds(microseconds);
        }
    }
    if (line.HasAttribute(CookieAttribute::kExpires)) {
        const Time date = ParseCookieDate(line.AttributeValue(CookieAttribute::kExpires));
        // Moves the date by the difference between the clocks: if the server says 12:00 when it is
        // 12:10 here, an expiry of 12:30 becomes 12:40.
        if (!date.IsNull()) return date + (now - server_time);
    }
    return {};
}

// Takes each part from the first token that fits it and skips the rest, such as weekdays and
// zones. The colon is no delimiter, so a time stays one token.
Time ParseCookieDate(std::string_view text) {
    constexpr std::string_view delimiters = "\t !\"#$%&'()*+,-./;<=>?@[\\]^_`{|}~";
    constexpr std::string_view months = "janfebmaraprmayjunjulaugsepoctnovdec";
    std::optional<int> day, month, year;
    std::optional<Time::CalendarFields> time;
    TextTokenizer tokens(text, delimiters);
    while (tokens.Next()) {
        const std::string token(tokens.Token());
        if (token[0] < '0' || token[0] > '9') {
            if (month || token.size() < 3) continue;
            // Steps through the names three letters at a time, so that letters across two names,
            // such as "anf", never match. "Nov" is found at i = 10 and gives 11.
            for (size_t i = 0; i < 12 && !month; ++i)
                if (EqualsIgnoringAsciiCase(token.substr(0, 3), months.substr(i * 3, 3))) month = int(i) + 1;
        } else if (token.find(':') != std::string::npos) {
            unsigned hour = 0, minute = 0, second = 0;
            if (time || std::sscanf(token.c_str(), "%2u:%2u:%2u", &hour, &minute, &second) != 3) continue;
            time.emplace();
            time->hour = int(hour);
            time->minute = int(minute);
            time->second = int(second);
        } else if (!day && token.size() <= 2) {
            day = int(dulm::integerFromText(token));
        } else if (!year && token.size() <= 5) {
            // The day is taken first, so in "06-Nov-94" the second short number lands here as the
            // year.
            year = int(dulm::integerFromText(token));
        }
    }
    if (!day || !month || !year || !time) return {};
    // Two-digit years run from 1969 to 2068: 94 becomes 1994 and 68 becomes 2068.
    if (*year >= 69 && *year <= 99) *year += 1900;
    if (*year >= 0 && *year <= 68) *year += 2000;
    const bool isDate = *day >= 1 && *day <= 31 && *year >= 1601 && *year <= 30827;
    if (!isDate || time->hour > 23 || time->minute > 59 || time->second > 59) return {};
    time->day_of_month = *day;
    time->month = *month;
    time->year = *year;
    return Time::FromCalendarFields(*time, false);
}

bool CookieDomainMatches(std::string_view domain, std::string_view host) {
    if (domain == host) return true;
    return domain.starts_with('.') && (domain.substr(1) == host || (host.size() > domain.size() && host.ends_with(domain)));
}

bool CookieDisplacesSecureOne(std::string_view domain, std::string_view path, std::string_view secure_domain,
                              std::string_view secure_path) {
    const auto lies_within = [](std::string_view inner, std::string_view outer) {
        const auto host_of = [](std::string_view any) { return any.substr(any.starts_with('.') ? 1 : 0); };
        return CookieDomainMatches("." + std::string(host_of(outer)), host_of(inner));
    };
    // The domains overlap if either lies within the other, with dots ignored. The paths count one
    // way only: a new cookie at "/a/b" displaces a secure one at "/a", but not the reverse.
    return CookiePathMatches(secure_path, path) && (lies_within(domain, secure_domain) || lies_within(secure_domain, domain));
}

bool CookiePathMatches(std::string_view cookie_path, std::string_view url_path) {
    if (cookie_path.empty() || !url_path.starts_with(cookie_path)) return false;
    // The prefix must end at a segment: "/a" covers "/a/b" but not "/ab". The index is in range,
    // because equal sizes are dealt with first.
    return url_path.size() == cookie_path.size() || cookie_path.ends_with('/') || url_path[cookie_path.size()] == '/';
}

}  // namespace net
