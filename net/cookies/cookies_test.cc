/*
 * Checks cookie handling from the raw line up: taking a line apart, choosing the domain, reading
 * dates, then building whole cookies and asking which URLs they go to. The cases are mainly tables
 * of input and expected outcome, and a failing row prints its input. Times are passed in rather
 * than read from the clock, so expiries can be compared exactly. No store is built here.
 */
#include <gtest/gtest.h>

#include "net/cookies/canonical_cookie.h"
#include "net/cookies/cookie_rules.h"
#include "net/cookies/cookie_store.h"

namespace net {
namespace {

// Writes a parsed line as one string, so that a table row can state its whole outcome. An
// attribute that is present without a value still shows its label, so "Secure" gives " secure=".
std::string PairsOf(const std::string& line) {
    const ParsedCookieLine parsed(line);
    if (!parsed.HasPairs()) return "none";
    std::string text = parsed.Name() + "|" + parsed.Value();
    for (auto [attribute, name] : {std::pair(CookieAttribute::kPath, " path="), std::pair(CookieAttribute::kMaxAge, " age="),
                                   std::pair(CookieAttribute::kSecure, " secure=")})
        if (parsed.HasAttribute(attribute)) text += name + parsed.AttributeValue(attribute);
    return text;
}

TEST(ParsedCookieLine, TakesALineApart) {
    // Sixteen pieces, counting "a=b". A seventeenth is ignored, so the row that appends a path
    // with a control character still expects "a|b", though such a character in an earlier piece
    // refuses the line.
    const std::string sixteen = "a=b;1;2;3;4;5;6;7;8;9;10;11;12;13;14;15";
    // Of two paths the last counts. CR, LF and NUL end the line, so a path after them is not seen;
    // the NUL row passes a length because a plain literal would stop there. The two long rows
    // straddle the limit of 4096 bytes: 2 + 4094 is taken, 2 + 4095 is refused.
    const std::pair<std::string, std::string> cases[] = {
        {"a=b; Path=/x; path=/y", "a|b path=/y"},
        {" a\t= b c \t; Secure", "a|b c secure="},
        {"a=b=c; max-age", "a|b=c age="},
        {"word", "|word"},
        {"=word", "|word"},
        {"\"a\"=\"b\"", "\"a\"|\"b\""},
        {"", "none"},
        {"=", "none"},
        {";", "none"},
        {"a=b\r\n; path=/x", "a|b"},
        {std::string("a=b\0; path=/x", 14), "a|b"},
        {"a=b\tc", "none"},
        {"a=b; x=\x01", "none"},
        {sixteen + ";path=\x01", "a|b"},
        {"a=" + std::string(4094, 'b'), "a|" + std::string(4094, 'b')},
        {"a=" + std::string(4095, 'b'), "none"},
    };
    for (auto& [line, expected] : cases) EXPECT_EQ(PairsOf(line), expected) << line;
    EXPECT_EQ(ParsedCookieLine("a=b; priority=HIGH").PriorityLevel(), CookiePriorityLevel::kHigh);
    // An unknown priority counts as medium.
    EXPECT_EQ(ParsedCookieLine("a=b; priority=urgent").PriorityLevel(), CookiePriorityLevel::kMedium);
}

TEST(CookieRules, ADomainMustBeTheHostsOwn) {
    // Without an attribute the cookie keeps the bare host; with one, the domain gets a leading
    // dot. An empty optional means refusal: a public suffix such as "co.uk", a subdomain of the
    // host, or a match that does not begin at a dot. An IP address may only name itself, and gets
    // no dot.
    struct {
        const char *url, *attribute;
        std::optional<std::string> domain;
    } cases[] = {
        {"http://w.bank.com/", "", "w.bank.com"},
        {"http://w.bank.com/", "bank.com", ".bank.com"},
        {"http://w.bank.com/", ".BANK.com", ".bank.com"},
        {"http://bank.com/", ".bank.com", ".bank.com"},
        {"http://w.bank.com/", "other.com", {}},
        {"http://w.bank.com/", "com", {}},
        {"http://w.bank.co.uk/", "co.uk", {}},
        {"http://bank.com/", "w.bank.com", {}},
        {"http://evilbank.com/", "bank.com", {}},
        {"http://10.0.0.1/", "10.0.0.1", "10.0.0.1"},
        {"http://10.0.0.1/", "0.0.1", {}},
        {"http://localhost/", "localhost", {}},
    };
    for (auto& c : cases) EXPECT_EQ(CookieDomainFor(QURL::FromText(c.url), c.attribute), c.domain) << c.url << " " << c.attribute;
}

TEST(CookieRules, DatesComeInManyForms) {
    const int64_t date = 784111777;  // the standard's own example
    // A date without a year or a time, or with a field out of range, is expected as 0.
    const std::pair<const char*, int64_t> cases[] = {{"Sun, 06 Nov 1994 08:49:37 GMT", date},
                                                     {"Sunday, 06-Nov-94 08:49:37 GMT", date},
                                                     {"Sun Nov  6 08:49:37 1994", date},
                                                     {"6 november 94 8:49:37", date},
                                                     {"06 Nov 08:49:37", 0},
                                                     {"06 Nov 1994", 0},
                                                     {"32 Nov 1994 08:49:37", 0},
                                                     {"06 Nov 1994 24:00:00", 0},
                                                     {"", 0}};
    for (auto& [text, expected] : cases) EXPECT_EQ(ParseCookieDate(text).ToUnixSeconds(), expected) << text;
    // Two-digit years turn over between 68 and 69.
    EXPECT_EQ(ParseCookieDate("1 Jan 68 00:00:00").ToCalendarFields(false).year, 2068);
    EXPECT_EQ(ParseCookieDate("1 Jan 69 00:00:00").ToCalendarFields(false).year, 1969);
}

TEST(CanonicalCookie, LivesAsLongAsItsServerSays) {
    const Time now = Time::FromUnixSeconds(784111777);
    const QURL url = QURL::FromText("https://w.bank.com/a/b/c.html");
    // A null time means a session cookie. Ages too large to represent are held at Time::Max(). An
    // age that is no number leaves the decision to "expires", here 60 seconds after now.
    const std::pair<const char*, Time> cases[] = {
        {"a=b", Time()},
        {"a=b; max-age=60", now + std::chrono::seconds(60)},
        {"a=b; max-age=0", now},
        {"a=b; max-age=-1", now - std::chrono::seconds(1)},
        {"a=b; max-age=99999999999999999999999", Time::Max()},
        {"a=b; max-age=9999999999999999", Time::Max()},
        {"a=b; max-age=soon; expires=Sun, 06 Nov 1994 08:50:37 GMT", now + std::chrono::seconds(60)}};
    for (auto& [line, expiry] : cases) EXPECT_EQ(CanonicalCookie::Create(url, line, now, {})->expiry_time, expiry) << line;

    CookieAccessOptions slow;
    // The server's clock is an hour behind, so a date equal to our now still lies an hour ahead
    // for the server.
    slow.server_time = now - std::chrono::hours(1);
    EXPECT_EQ(CanonicalCookie::Create(url, "a=b; expires=Sun, 06 Nov 1994 08:49:37 GMT", now, slow)->expiry_time,
              now + std::chrono::hours(1));
}

TEST(CanonicalCookie, GoesOnlyWhereItBelongs) {
    CookieAccessOptions all;
    all.exclude_http_only = false;
    struct {
        const char *line, *url;
        bool applies;
    } cases[] = {
        {"a=b", "https://w.bank.com/a/b", true},
        {"a=b", "https://w.bank.com/a/bc", false},
        {"a=b", "https://x.w.bank.com/a/b", false},
        {"a=b; path=here", "https://w.bank.com/a/b/d", true},
        {"a=b; domain=bank.com; path=/", "https://bank.com/", true},
        {"a=b; domain=bank.com; path=/", "https://evilbank.com/", false},
        {"a=b; path=/x/", "https://w.bank.com/x/y", true},
        {"a=b; secure; path=/", "http://w.bank.com/", false},
        {"a=b; secure; path=/", "wss://w.bank.com/", true},
        {"a=b; first-party-only; path=/", "https://w.bank.com/", false},
    };
    // Gives the default path "/a/b", which covers "/a/b/d" but not "/a/bc". A path without a
    // leading slash, like "here", falls back to it.
    const QURL setting = QURL::FromText("https://w.bank.com/a/b/c.html");
    for (auto& c : cases) {
        const auto cookie = CanonicalCookie::Create(setting, c.line, Time::UnixEpoch(), all);
        EXPECT_EQ(cookie->AppliesToURL(QURL::FromText(c.url), all), c.applies) << c.line << " " << c.url;
    }
    // Default options shut out http-only cookies, both when setting and when sending.
    EXPECT_FALSE(CanonicalCookie::Create(setting, "a=b; httponly", Time(), {}));
    const auto secret = CanonicalCookie::Create(setting, "login=hunter2; httponly", Time(), all);
    EXPECT_FALSE(secret->AppliesToURL(QURL::FromText("https://w.bank.com/a/b"), {}));
    // The log tells the length of the value, not the value.
    EXPECT_EQ(secret->DescribeForLog(), "name: login value: (7 bytes) domain: w.bank.com path: /a/b creation: 0");
}

}  // namespace
}  // namespace net
