/*
 * Checks which cookies the jar hands out for a URL, in what order, and when it drops or refuses
 * them. Each test fills a new jar inside a simulated world, whose clock decides about expiry, and
 * compares the request header or the names that come out.
 */
#include "fetcher/session/session_cookie_storage.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace dulm {
namespace {

// Expects properties that make a valid cookie, since the result is dereferenced unchecked.
NSHTTPCookie cookie(const std::string& name, const std::string& domain, const std::string& path = "/", Dictionary more = {}) {
    more.insert({{NSHTTPCookieName, name}, {NSHTTPCookieValue, "1"}, {NSHTTPCookieDomain, domain}, {NSHTTPCookiePath, path}});
    return *NSHTTPCookie::fromProperties(more);
}

TEST(SessionCookieStorage, GivesEachServerItsOwn) {
    SimulatedWorld world;
    auto jar = make<BVKSessionCookieStorage>();
    jar->setCookies({cookie("bank", "bank.test"), cookie("dot", ".Bank.test", "/pri"),
                     cookie("safe", "bank.test", "/", {{NSHTTPCookieSecure, "TRUE"}}), cookie("local", "127.0.0.1")});
    const std::pair<const char*, const char*> cases[] = {
        {"http://bank.test/", "bank=1"},         {"http://w.bank.test/private", "bank=1; dot=1"},
        {"HTTPS://BANK.test", "bank=1; safe=1"}, {"https://evilbank.test/", ""},
        {"http://localhost/", "local=1"},        {"file:///x", ""}};
    for (auto& [url, expected] : cases) EXPECT_EQ(NSHTTPCookie::requestHeader(jar->cookiesForURL(NSURL::fromString(url))), expected) << url;
}

TEST(SessionCookieStorage, WhatAServerSetsComesBackToIt) {
    SimulatedWorld world;
    for (const char* text : {"http://bank.test/private/", "http://bank.test/a%20b/c", "http://[::1]:8080/", "http://localhost/x"}) {
        auto jar = make<BVKSessionCookieStorage>();
        const NSURL url = NSURL::fromString(text);
        const std::string folder(url.absoluteString(), url.absoluteString().find('/', 7));
        jar->setCookie(*NSHTTPCookie::fromSetCookie(url, "a=b; path=" + folder));
        EXPECT_EQ(NSHTTPCookie::requestHeader(jar->cookiesForURL(url)), "a=b") << text;
    }
}

TEST(SessionCookieStorage, ASiteCannotMakeEveryRequestLong) {
    SimulatedWorld world;
    auto jar = make<BVKSessionCookieStorage>();
    // The cookies alternate between two domains that both serve the host asked for, so the bound
    // must hold for the two together. The newest has to survive and come last.
    for (int i = 0; i < 2000; ++i) jar->setCookie(cookie("c" + std::to_string(i), i % 2 ? "a.bank.test" : "bank.test"));
    const auto sent = jar->cookiesForURL(NSURL::fromString("http://a.bank.test/"));
    EXPECT_LE(sent.size(), 180U);
    EXPECT_EQ(sent.back().name(), "c1999");
}

TEST(SessionCookieStorage, ANamesakeReplacesOrRemoves) {
    SimulatedWorld world;
    auto jar = make<BVKSessionCookieStorage>();
    auto names = [&] {
        std::string all;
        for (auto& one : jar->cookies()) all += one.name();
        return all;
    };
    jar->setCookies({cookie("a", "x.test"), cookie("b", "x.test"), cookie("a", "x.test")});
    // The second "a" has replaced the first and stands at the end.
    EXPECT_EQ(names(), "ba");
    jar->setCookie(cookie("b", "x.test", "/", {{NSHTTPCookieExpires, Date::now() - 1}}));
    EXPECT_EQ(names(), "a");
    jar->setCookie(cookie("c", "x.test", "/", {{NSHTTPCookieExpires, Date::now() + 10}}));
    world.run(20s);
    // "c" expired ten seconds ago but is still listed, because nobody has asked for a URL's
    // cookies since. The next line does, and so removes it.
    EXPECT_EQ(names(), "ac");
    EXPECT_EQ(jar->cookiesForURL(NSURL::fromString("http://x.test/")).size(), 1);
    EXPECT_EQ(names(), "a");

    jar->setCookieAcceptPolicy(NSHTTPCookieStorage::AcceptOnlyFromMainDocumentDomain);
    const NSURL url = NSURL::fromString("http://x.test/");
    // Without a main document "d" is refused, and "e" because its main document has another host.
    // "f" alone gets in.
    jar->setCookies({cookie("d", "x.test")}, url, {});
    jar->setCookies({cookie("e", "x.test")}, url, NSURL::fromString("http://other.test/"));
    jar->setCookies({cookie("f", "x.test")}, url, url);
    EXPECT_EQ(names(), "af");
    jar->deleteCookie(cookie("a", "x.test"));
    // This policy keeps new cookies out but leaves those already stored.
    jar->setCookieAcceptPolicy(NSHTTPCookieStorage::AcceptNever);
    jar->setCookie(cookie("g", "x.test"));
    EXPECT_EQ(names(), "f");
}

}  // namespace
}  // namespace dulm
