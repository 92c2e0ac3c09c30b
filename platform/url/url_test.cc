#include "platform/url/url.h"

#include <gtest/gtest.h>

namespace dulm {
namespace {

TEST(URL, KeepsItsTextAndKnowsItsParts) {
    const NSURL url = NSURL::fromString("HTTPS://me:p%40ss@Quemba.test:8443/a%20b/../c/?q=1&r=%2F#end");
    EXPECT_EQ(url.absoluteString(), "HTTPS://me:p%40ss@Quemba.test:8443/a%20b/../c/?q=1&r=%2F#end");
    EXPECT_EQ(url.scheme(), "HTTPS");
    EXPECT_EQ(url.user(), "me");
    EXPECT_EQ(url.password(), "p@ss");
    EXPECT_EQ(url.host(), "Quemba.test");
    EXPECT_EQ(url.port(), 8443);
    EXPECT_EQ(url.path(), "/a b/../c");
    EXPECT_EQ(url.query(), "q=1&r=%2F");
    EXPECT_EQ(url.fragment(), "end");
    EXPECT_EQ(NSURL::fromString("http://[::1]:80/x").host(), "::1");
    EXPECT_EQ(NSURL::fileURL("/tmp/a b").path(), "/tmp/a b");
    EXPECT_EQ(url.withScheme("http").absoluteString().substr(0, 9), "http://me");
}

TEST(URL, IsNoneForTextThatNoAddressMayHold) {
    for (const char* text : {"", "http://quemba.test/a b", "http://quemba.test/\xc3\xa4", "a%2", "a%zz", "a#b#c", "a\nb", "<a>"})
        EXPECT_FALSE(NSURL::fromString(text)) << text;
}

TEST(URL, ResolvesLinks) {
    const NSURL page = NSURL::fromString("http://quemba.test/a/b?c");
    EXPECT_EQ(page.resolve("../d e").absoluteString(), "http://quemba.test/d%20e");
    EXPECT_EQ(page.resolve("//other.test").absoluteString(), "http://other.test/");
    EXPECT_EQ(page.resolve("http:page.html").absoluteString(), "http://quemba.test/a/page.html");
    EXPECT_EQ(page.resolve("HTTP:/page.html#x").absoluteString(), "http://quemba.test/page.html#x");
    EXPECT_EQ(page.resolve("mailto:me@quemba.test").absoluteString(), "mailto:me@quemba.test");
    EXPECT_EQ(page.resolve("http://m\u00fcnchen.test/\u00fc?\xFC").absoluteString(), "http://xn--mnchen-3ya.test/%C3%BC?%FC");
    EXPECT_EQ(page.resolve("HTTPS://Other.test/./x").absoluteString(), "HTTPS://Other.test/./x");
}

}  // namespace
}  // namespace dulm
