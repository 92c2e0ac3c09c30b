/*
 * Checks the proxy value types without a service: how a server's text is read and written, how a
 * list puts failed proxies last for a time, and how rules pick a list for a URL. Results are
 * mostly compared as PAC text, which shows both the choice and its order. Only the test of failed
 * proxies needs a clock, and it simulates one.
 */
#include <gtest/gtest.h>

#include "net/base/net_errors.h"
#include "net/proxy/proxy_config.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;

ProxyList List(std::string_view text) {
    ProxyList list;
    list.SetFromText(text);
    return list;
}

TEST(ProxyServer, ReadsAndWritesItsTexts) {
    const char* cases[][3] = {
        {" \ta:3128 ", "a:3128", "PROXY a:3128"},
        {"HTTPS://a", "https://a:443", "HTTPS a:443"},
        {"socks://a", "socks5://a:1080", "SOCKS5 a:1080"},
        {"socks4:// a:9", "socks4://a:9", "SOCKS a:9"},
        {"quic://[::1]", "quic://[::1]:443", "QUIC [::1]:443"},
        {"[::1]:8080", "[::1]:8080", "PROXY [::1]:8080"},
        {"direct://", "direct://", "DIRECT"},
    };
    for (const auto& [text, uri, item] : cases) {
        EXPECT_EQ(ProxyServer::FromURI(text).AsURI(), uri);
        EXPECT_EQ(ProxyServer::FromURI(text).AsPacItem(), item);
    }
    for (const char* text :
         {"", "direct://a", "ftp://a", "://a", "a:", ":1", "a:65536", "u@a", "::1", "[a]", "[1.2.3.4]", "[::1", "[", "[::1]x"})
        EXPECT_FALSE(ProxyServer::FromURI(text).IsValid()) << text;
}

TEST(ProxyList, AFailedProxyComesLastForFiveMinutesInclusive) {
    dulm::SimulatedWorld world;
    ProxyResolution result;
    // The empty and the ftp entries are dropped, which leaves direct, a, b. The first fallback
    // removes direct without recording it as bad, the second records a, so one bad proxy remains
    // on file.
    result.SetProxyListText("direct://;a;;ftp://x;b");
    result.SetProxyList(result.proxy_list);
    EXPECT_TRUE(result.FallBack(ERR_FAILED, {}));
    EXPECT_TRUE(result.FallBack(ERR_FAILED, {}));
    EXPECT_EQ(result.PacText(), "PROXY b:80");
    EXPECT_EQ(result.bad_proxies.size(), 1U);
    // Marks c, and a along with it, for one minute. The five minutes that a already has are not
    // cut short, as the check after 5 minutes shows. Until its minute is over, c is missing from
    // the list instead of coming last.
    List("c").MarkFirstBad(&result.bad_proxies, 1min, false, {ProxyServer::FromURI("a")}, ERR_FAILED, {});
    const auto demoted = [&] {
        ProxyList list = List("a;b;c");
        list.DemoteBadProxies(result.bad_proxies);
        return list.PacText();
    };
    EXPECT_EQ(demoted(), "PROXY b:80;PROXY a:80");
    world.run(5min);
    EXPECT_EQ(demoted(), "PROXY b:80;PROXY c:80;PROXY a:80");
    world.run(1ms);
    EXPECT_EQ(demoted(), "PROXY a:80;PROXY b:80;PROXY c:80");
}

struct LocalRule : ProxyBypassRule {
    bool Matches(const QURL& url) const override { return url.MatchesDomain("local"); }
    std::string ToString() const override { return "*.local"; }
};

TEST(ProxyConfig, RulesPickAListAndDescribeThemselves) {
    ProxyConfig config{.rules = {.bypass_list = {{std::make_shared<LocalRule>()}}, .type = ProxyConfig::Rules::PROXY_PER_SCHEME}};
    const auto way = [&](const char* url) {
        ProxyResolution result;
        config.rules.Apply(QURL::FromText(url), &result);
        return result.PacText() + (result.did_bypass_proxy ? "!" : "");
    };
    config.rules.http = List("h");
    // Without a fallback list, wss borrows the one for http, while https goes direct. Once the
    // fallback is set below, it takes precedence for wss.
    EXPECT_EQ(way("wss://a"), "PROXY h:80");
    EXPECT_EQ(way("https://a"), "DIRECT");
    EXPECT_EQ(way("http://a.local"), "DIRECT!");
    const ProxyConfig before = config;
    config.rules.fallback = List("f");
    EXPECT_FALSE(config.Equals(before));
    EXPECT_EQ(way("wss://a") + way("https://a") + way("http://a"), "PROXY f:80PROXY f:80PROXY h:80");
    // Turns the bypass list round: now only hosts that match a rule use the proxy.
    config.rules.reverse_bypass = true;
    EXPECT_EQ(way("http://a") + way("http://a.local"), "DIRECT!PROXY h:80");

    // The login in this URL must not reach the log value.
    config.pac_url = QURL::FromText("http://user:secret@p/s");
    std::string json;
    WriteValueAsJSON(config.ToLogValue(), json);
    EXPECT_EQ(json, R"({"bypass_list":["*.local"],"pac_url":"http://p/s","proxy_per_scheme":{"fallback":["f:80"],"http":["h:80"]},)"
                    R"("reverse_bypass":true,"source":"UNKNOWN"})");
}

}  // namespace
}  // namespace net
