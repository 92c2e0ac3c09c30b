/*
 * Sorts addresses by host, scheme and path, follows the search site's redirect links, and builds
 * links into other applications. A redirect runs from isQuembaRedirectUrl through the "url" or "q"
 * parameter and constructURL to mayBeFollowed, and a link that fails on the way comes out as an
 * empty URL. quembaRedirectRequest and isRedirectToSRP both start from that result, so a rule
 * changed there changes both.
 */
#include "foundation/web/url_classification.h"

#include "foundation/categories/device_metrics.h"
#include "foundation/config/hosts.h"
#include "foundation/web/url_manipulation.h"
#include "net/url/percent_escape.h"
#include "platform/system/application.h"
#include "platform/text/date_formatter.h"
#include "platform/text/regular_expression.h"

namespace dulm {

constexpr std::string_view socialHosts[] = {hosts::social, hosts::socialService, hosts::socialTrial};
constexpr std::string_view outsideVideoSites[] = {"dailymotion.com", "imdb.com", "metacafe.com", "vimeo.com"};
constexpr double usualLength = 1800;  // seconds of an event

// Fits ".com", ".co.uk" and ".de": in ".co.uk" the first group takes "co" and the second ".uk"; in
// ".de" the first stays empty and the second takes "de".
constexpr const char* countryEnding = R"(\.(com?)?(\.?[a-z]{1,2})?)";

static bool isOneOf(std::string_view host, std::span<const std::string_view> hosts) {
    return std::find(hosts.begin(), hosts.end(), host) != hosts.end();
}

static bool matches(std::string_view text, const NSRegularExpression& pattern) { return pattern.firstMatchInString(text).has_value(); }

// A match may lie anywhere in a text, so the pattern is tied to both ends: without "$",
// "quemba.com.evil.org" would pass because of its beginning.
static NSRegularExpression hostPattern(const std::string& pattern) {
    return NSRegularExpression("^" + pattern + "$", NSRegularExpressionCaseInsensitive);
}

// The dot before both sides lets the domain itself and its subdomains match, but not a longer name
// that merely ends in the same letters. Only the host is lowercased, so hosts::domain must be in
// lower case already.
bool isMakersHost(std::string_view host) { return ("." + lowercaseAscii(host)).ends_with("." + std::string(hosts::domain)); }

// Kinds of pages

bool hasQuembaHost(const NSURL& url) {
    static const auto pattern = hostPattern(R"((www\.|\.)?quemba)" + std::string(countryEnding));
    return url.host() == hosts::search || url.host() == hosts::domain || matches(url.host(), pattern);
}

bool hasStroviaHost(const NSURL& url) {
    static const auto pattern = hostPattern(R"((www\.|m\.|\.)?strovia)" + std::string(countryEnding));
    return matches(url.host(), pattern);
}

bool hasDebugQuembaHost(const NSURL& url) {
    return std::any_of(std::begin(hosts::trialDomains), std::end(hosts::trialDomains),
                       [&](std::string_view domain) { return url.host().find(domain) != std::string_view::npos; });
}

bool isStroViaEmbeddedVideo(const NSURL& url) { return hasStroviaHost(url) && url.path().starts_with("/embed"); }

bool isAutoplayWhitelistedPage(const NSURL& url) {
    if (hasStroviaHost(url)) return queryValueWithKey(url, "autoplay") == "1";
    const std::string_view host = url.host();
    return isOneOf(host.starts_with("www.") ? host.substr(4) : host, outsideVideoSites);
}

bool isQuembaSearchResultPage(const NSURL& url) {
    static const NSRegularExpression search("^/((s|search|home)/?)?$", NSRegularExpressionCaseInsensitive);
    static const NSRegularExpression mobile("^/(m|mobile)(/search|/products|/products/detail)?(/)?([#?]+.*)?$",
                                            NSRegularExpressionCaseInsensitive);
    const std::string path = url.path();
    // A bare "/" is a results page only with a fragment: "/#q=a" counts and "/" alone doesn't,
    // although the first pattern fits the path of both.
    if (!hasQuembaHost(url) || path.empty() || (path.size() == 1 && url.fragment().empty())) return false;
    return matches(path, search) || matches(path, mobile);
}

bool isQuembaLoginURL(const NSURL& url) {
    return url.scheme() == "https" &&
           ((url.host() == hosts::search && url.path().starts_with("/accounts/login")) || url.host() == hosts::accounts);
}

bool isQuembaSetPrefsLink(const NSURL& url) {
    static const NSRegularExpression pattern(R"(^https?://.*\.quemba\.com?(\.?[a-z]{1,2})?/preferences?.*$)",
                                             NSRegularExpressionCaseInsensitive);
    return matches(url.absoluteString(), pattern);
}

bool isQuembaSupportURL(const NSURL& url) {
    static const auto numberedClient = hostPattern(R"(clients\d\.quemba\.com?(\.?[a-z]{1,2})?)");
    const std::string_view host = url.host();
    const std::string path = url.path();
    if (host.empty()) return false;
    // Other sites may have such paths too, so they count only together with the search site's
    // host: "quemba.de/blank.html" passes, "other.de/blank.html" doesn't.
    const bool isPartOfSearchSite =
        path.starts_with("/blocked") || path.starts_with("/blank.html") || path.starts_with("/feedback/submit_frame");
    return isQuembaLoginURL(url) || (path.find("/_/") != std::string::npos && isOneOf(host, socialHosts)) ||
           (host == hosts::mobileSearch && path.starts_with("/app/notifications")) || (isPartOfSearchSite && hasQuembaHost(url)) ||
           host == hosts::content || matches(host, numberedClient) || isQuembaSetPrefsLink(url);
}

static bool isWebPage(const NSURL& url) {
    return equalIgnoringAsciiCase(url.scheme(), "http") || equalIgnoringAsciiCase(url.scheme(), "https");
}

bool isWebLink(const NSURL& url) {
    constexpr std::string_view schemes[] = {"http", "https", "data", "file"};
    return isOneOf(url.scheme(), schemes);
}

bool isAppStorePage(const NSURL& url) { return url.host().starts_with("itunes.") || url.host() == hosts::appStore; }

// Redirects

bool isQuembaRedirectUrl(const NSURL& url) { return url.path() == "/url" && hasQuembaHost(url); }

/// Anybody can write such a link, so it must not lead to a file, to a script or to data that passes for a page.
static bool mayBeFollowed(const NSURL& target) {
    // A web page needs no further question. Data and file addresses are refused before the system
    // is asked, so an application that could open them makes no difference.
    if (isWebPage(target)) return true;
    return !isDataURL(target) && !target.isFileURL() && UIApplication::sharedApplication().canOpenURL(target.absoluteString());
}

NSURL redirectURL(const NSURL& url) {
    if (!isQuembaRedirectUrl(url)) return NSURL();
    // A "url" parameter wins over "q" even when it is empty; constructURL then gives an empty URL.
    const auto target = queryValueWithKey(url, "url");
    const NSURL page = constructURL(url, target ? *target : queryValueWithKey(url, "q").value_or(""));
    return mayBeFollowed(page) ? page : NSURL();
}

bool isRedirectToSRP(const NSURL& url) { return isQuembaSearchResultPage(redirectURL(url)); }

NSURL constructURL(const NSURL& url, std::string_view text) {
    if (text.empty()) return NSURL();
    // A scheme or a host makes the text an address of its own: "//a.b/c" has only a host and takes
    // the scheme of the page. Anything else is put behind the page's scheme, host and port, not
    // behind its path: "two words" on "quemba.com:81/url" becomes "quemba.com:81/two%20words".
    if (const NSURL whole = NSURL::fromString(text); !whole.scheme().empty() || !whole.host().empty()) return url.resolve(text);
    return NSURL::fromString(bxr_baseURL(url).absoluteString() + (text.starts_with('/') ? "" : "/") + net::PercentEscapeForURL(text));
}

std::shared_ptr<NSMutableURLRequest> quembaRedirectRequest(const NSURL& url) {
    const NSURL target = redirectURL(url);
    if (!target) return nullptr;
    auto request = make<NSMutableURLRequest>(target);
    if (!isWebPage(target)) return request;  // for another application
    // With a value in "q" the Referer is the whole redirect link, otherwise just scheme and host;
    // an empty "q" counts as none.
    const bool hasQuery = !queryValueWithKey(url, "q").value_or("").empty();
    request->setValue(hasQuery ? url.absoluteString() : format("%@://%@/", url.scheme(), url.host()), "Referer");
    return request;
}

// Links into other applications

static std::string machineDate(Date date) {
    // The fixed locale keeps the region's digits and calendar out of the text. The formatter gets
    // no time zone and the text names none.
    NSDateFormatter formatter;
    formatter.setLocale(NSLocale("en_US_POSIX"));
    formatter.setDateFormat("yyyyMMdd'T'HHmmss");
    return formatter.stringFromDate(date);
}

NSURL urlForCalendarEvent(const CalendarEvent& event) {
    Dictionary parameters;
    if (event.title) parameters["text"] = *event.title;
    if (event.location) parameters["location"] = *event.location;
    if (!event.attendeeEmails.empty()) parameters["add"] = join(event.attendeeEmails, ", ");
    if (event.details) parameters["details"] = *event.details;
    // An end without a start is dropped. A start at 10:00 without an end gives an event until
    // 10:30, as usualLength adds 1800 seconds.
    if (event.startDate)
        parameters["dates"] = machineDate(*event.startDate) + "/" + machineDate(event.endDate.value_or(*event.startDate + usualLength));
    return bxr_URLByAppendingQueryParameterDictionary(
        NSURL::fromString(hosts::https(hosts::calendar, DeviceIsPhone() ? "/m/event/template" : "/event/template")), parameters);
}

NSURL urlForWalletPayment() { return NSURL::fromString("comquembawallet:///fundstransfer/p2p/send"); }

}  // namespace dulm
