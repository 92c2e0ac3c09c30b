/*
 * Runs the shared factory code against rules and headers given as data and compares the outcome as
 * text. One test rewrites URLs together with their endpoints, the other feeds header values to a
 * real store and reads back its table.
 */
#include "net/http/http_stream_factory.h"

#include <gtest/gtest.h>

namespace net {
namespace {

struct Factory : HttpStreamFactory {
    const HostMappingRules* GetHostMappingRules() const override { return &rules; }
    HostMappingRules rules;
};

TEST(HostMapping, TakesTheFirstRuleThatMatches) {
    Factory factory;
    factory.rules.exclusion_rules = {"safe.*"};
    // Order decides: port 81 is taken by the first rule before the wider "*.test" can match. The
    // last names no port, so the endpoint keeps its own.
    factory.rules.map_rules = {{"*.test:81", "by-port", 0}, {"*.test", "::1", 8080}, {"*", "late"}};
    const auto rewritten = [&](const char* text) {
        const QURL url = QURL::FromText(text);
        HostPortPair endpoint{url.HostWithoutBrackets(), uint16_t(url.PortOrSchemeDefault())};
        const QURL result = factory.RewriteURLForHostMapping(url, endpoint);
        return result.SpecOrEmpty() + " " + endpoint.Text();
    };
    EXPECT_EQ(rewritten("http://a.test:81/p"), "http://by-port:0/p by-port:0");
    // An IPv6 host needs its brackets in the URL, or its colons would run into the port.
    EXPECT_EQ(rewritten("http://a.test/p"), "http://[::1]:8080/p [::1]:8080");
    EXPECT_EQ(rewritten("https://other/p"), "https://late/p late:443");
    // "*.test" would match this host too, but the exclusion comes first.
    EXPECT_EQ(rewritten("http://safe.test/p"), "http://safe.test/p safe.test:80");
}

TEST(AlternateProtocol, IsRememberedOrForgotten) {
    Factory factory;
    factory.rules.map_rules = {{"h", "mapped"}};
    const auto properties = std::make_shared<HttpServerProperties>();
    // A good header leaves two entries, the mapped host's new one and the seeded one of "h"; a bad
    // one leaves none.
    struct {
        std::vector<std::string> values;
        const char* known;
    } cases[] = {
        {{"443:npn-spdy/3.1", "p=0.5"}, "mapped:80 npn-spdy/3.1 :443, p=0.500000;h:80 quic :1, p=1.000000;"},
        {{"443:foo", "80: quic"}, "mapped:80 quic :80, p=1.000000;h:80 quic :1, p=1.000000;"},
        {{"443:foo"}, ""},
        {{"443:npn-spdy/2"}, ""},  // switched off
        {{"443:quic", "p=1.5"}, ""},
        {{"443:quic", "p=nan"}, ""},
        {{"443::quic"}, ""},
        {{"0:quic"}, ""},
        {{"70000:quic"}, ""},
        {{}, ""},
    };
    for (auto& c : cases) {
        // Seeded before each case, so that an empty table proves that something was forgotten.
        properties->SetOneAlternativeService({"h", 80}, {AlternateProtocol::kQUIC, "", 1}, 1);
        factory.ProcessAlternateProtocolHeader(properties, c.values, {"h", 80}, {AlternateProtocol::kSPDY31, AlternateProtocol::kQUIC});
        std::string known;
        // Reading the first entry needs a list that isn't empty, which holds because
        // ReplaceAlternativeServices stores no empty ones.
        for (const auto& [origin, entries] : properties->AlternativeServiceTable()) known += origin.Text() + " " + entries[0].Text() + ";";
        EXPECT_EQ(known, c.known) << testing::PrintToString(c.values);
        // Otherwise the entry for "mapped" would still be there in the next case.
        properties->ClearAll();
    }
}

}  // namespace
}  // namespace net
