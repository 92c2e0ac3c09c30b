/*
 * Checks the header parsers, the state built on them and the packed list. Parser cases are tables
 * of a text and its expected result, with the output examined after a refusal too. The state is
 * tested in a simulated world, where time can be moved on to let entries expire, and with lists
 * made by EncodePreloadList(), so encoder and decoder have to agree. The last test damages such a
 * list and expects the search to come to an end all the same.
 */
#include <gtest/gtest.h>

#include "net/http/transport_security/security_headers.h"
#include "net/http/transport_security/testing/preload_encoder.h"
#include "net/http/transport_security/transport_security_state.h"
#include "platform/dispatch/testing/world.h"

using namespace std::chrono_literals;

namespace net {
namespace {

HashValue Hash(char c) { return {HASH_VALUE_SHA256, std::string(32, c)}; }
// The header form of the digest that Hash() gives for the same character. It ends in a semicolon,
// so pins can be strung together.
std::string Pin(char c) { return "pin-sha256=\"" + dulm::base64FromBytes(std::string(32, c)) + "\"; "; }

TEST(SecurityHeaders, StrictTransportSecurityIsReadAsAWhole) {
    // No duration means that the header is refused. Numbers beyond a year are cut to 8760h, even
    // one too large for 64 bits.
    const std::tuple<const char*, std::optional<Duration>, bool> cases[] = {
        {"max-age=31536000; includeSubDomains", 8760h, true},
        {"MAX-AGE = \"999999999\"", 8760h, false},
        {"max-age=99999999999999999999", 8760h, false},
        {"max-age=0;", 0s, false},
        {"foo=bar; max-age=1;; includeSubDomains", 1s, true},
        {";max-age=1; other=\"a;includeSubDomains\"", 1s, false},
        {"max-age=1 2", {}, false},
        {"max-age=-1", {}, false},
        {"max-age=+1", {}, false},
        {"max-age=12abc", {}, false},
        {"max-age", {}, false},
        {"max-age=", {}, false},
        {"max-age=1; max-age=2", {}, false},
        {"max-age=1; includeSubDomains; includeSubDomains", {}, false},
        {"max-age=1; includeSubDomains=a", {}, false},
        {"includeSubDomains", {}, false},
        {";", {}, false},
        {"", {}, false},
    };
    for (const auto& [text, max_age, include_subdomains] : cases) {
        // The 7 seconds occur in no case, so finding them afterwards shows that a refused header
        // left the result alone.
        StrictTransportSecurity result{7s, false};
        EXPECT_EQ(ParseStrictTransportSecurityHeader(text, result), max_age.has_value()) << text;
        EXPECT_EQ(result.max_age, max_age.value_or(7s)) << text;
        EXPECT_EQ(result.include_subdomains, include_subdomains) << text;
    }
}

TEST(SecurityHeaders, PinsNeedOneKeyInUseAndOneInReserve) {
    // Pins a and b are in use, c and d are not. A valid header therefore mixes the two groups; a
    // with b, or c with d, is refused.
    const HashValueVector chain{Hash('a'), Hash('b')};
    const std::pair<std::string, bool> cases[] = {
        {Pin('a') + Pin('c') + "max-age=10; includeSubDomains", true},
        {"max-age=5; max-age=10; unknown;" + Pin('c') + Pin('b') + "includesubdomains=1", true},
        {Pin('a') + "max-age=10", false},
        {Pin('a') + Pin('b') + "max-age=10", false},
        {Pin('c') + Pin('d') + "max-age=10", false},
        {Pin('a') + Pin('c'), false},
        {Pin('a') + Pin('c') + "max-age=\"10\"", false},
        {Pin('a') + Pin('c') + "max-age=10; pin-sha1=\"" + dulm::base64FromBytes(std::string(19, 'x')) + "\"", false},
        {Pin('a') + Pin('c') + "max-age=10; pin-sha1=" + dulm::base64FromBytes(std::string(20, 'x')), false},
        {Pin('a') + Pin('c') + "max-age=10; pin-sha256=\"?\"", false},
    };
    for (const auto& [text, is_valid] : cases) {
        PublicKeyPinning result;
        EXPECT_EQ(ParsePublicKeyPinsHeader(text, chain, result), is_valid) << text;
        // Each valid case has two pins and 10 seconds, the second one because its later max-age
        // wins over the 5. A refused header leaves the fresh structure empty.
        EXPECT_EQ(result.pins.size(), is_valid ? 2 : 0) << text;
        EXPECT_EQ(result.max_age, is_valid ? 10s : 0s) << text;
        EXPECT_EQ(result.include_subdomains, is_valid) << text;
    }
}

TEST(TransportSecurityState, TheNearestDomainDecidesUntilItExpires) {
    dulm::SimulatedWorld world;
    TransportSecurityState state;
    int changes = 0;
    state.set_change_listener([&] { ++changes; });
    EXPECT_TRUE(state.ApplyHstsHeader("Example.com", "max-age=1000; includeSubDomains"));
    EXPECT_TRUE(state.ApplyHstsHeader("b.example.com.", "max-age=100"));
    EXPECT_FALSE(state.ApplyHstsHeader("c.com", "max-age"));
    EXPECT_TRUE(state.ApplyHstsHeader("a..b", "max-age=1"));  // can be no host
    // Only the first two headers were stored. The third is invalid; the fourth is valid, but its
    // name is none, so nothing is kept.
    EXPECT_EQ(changes, 2);
    // The third host is covered by example.com, the last one by its own entry.
    for (const char* host : {"example.com", "EXAMPLE.com.", "x.y.example.com", "b.example.com"}) {
        EXPECT_TRUE(state.MustUpgradeToHttps(host)) << host;
        EXPECT_TRUE(state.ErrorsAreFatal(host)) << host;
    }
    // The entry of b.example.com is nearer to a.b.example.com and doesn't include subdomains, so
    // example.com isn't asked. The name xexample.com only ends in the same letters and is no
    // subdomain.
    for (const char* host : {"com", "xexample.com", "a.b.example.com", "a..b", ""}) EXPECT_FALSE(state.MustUpgradeToHttps(host)) << host;

    // One second past the 100 of b.example.com, well within the 1000 of example.com.
    world.run(101s);
    EXPECT_TRUE(state.MustUpgradeToHttps("a.b.example.com"));
    // The lookup just before removed the stale entry, and that is the third change.
    EXPECT_EQ(changes, 3);
    TransportSecurityState::HstsEntry entry;
    ASSERT_TRUE(state.LookupDynamicHsts("A.b.example.com", entry));
    // The answer names the domain that matched, in lower case, not the host that was asked for.
    EXPECT_EQ(entry.domain, "example.com");
    EXPECT_TRUE(state.ApplyHstsHeader("example.com", "max-age=0"));
    // Nothing else is known of the host, as this state has neither a list nor pins.
    EXPECT_FALSE(state.ErrorsAreFatal("example.com"));
}

TEST(TransportSecurityState, OnlyChainsWithAPinnedKeyPass) {
    dulm::SimulatedWorld world;
    // Failed checks are logged. This listener swallows the text and is taken away again at the
    // end.
    SetLogListener([](const std::string&) {});
    TransportSecurityState state;
    SSLInfo ssl_info;
    ssl_info.public_key_hashes = {Hash('a')};
    // Neither b nor c is in the chain, which has only a.
    EXPECT_FALSE(state.ApplyPinsHeader("example.com", Pin('b') + Pin('c') + "max-age=10", ssl_info));
    EXPECT_TRUE(state.ApplyPinsHeader("example.com", Pin('a') + Pin('c') + "max-age=10", ssl_info));
    EXPECT_TRUE(state.HostHasPins("example.com") && state.ErrorsAreFatal("example.com"));
    // Pins make errors fatal but don't ask for https.
    EXPECT_FALSE(state.MustUpgradeToHttps("example.com"));

    std::string log;
    // The reserve key c is as good as the one in use, and one match in the chain is enough.
    EXPECT_TRUE(state.VerifyPublicKeyPins("example.com", true, {Hash('x'), Hash('c')}, log));
    // The header didn't include subdomains, so this host has no pins and its chain isn't checked.
    EXPECT_TRUE(state.VerifyPublicKeyPins("a.example.com", true, {Hash('x')}, log));
    // A chain that doesn't end in a known root passes with the wrong key too.
    EXPECT_TRUE(state.VerifyPublicKeyPins("example.com", false, {Hash('x')}, log));
    EXPECT_EQ(log, "");
    // The log was empty until here, so the next check can compare the whole text.
    EXPECT_FALSE(state.VerifyPublicKeyPins("example.com", true, {Hash('x')}, log));
    EXPECT_EQ(log, "Rejecting public key chain for domain example.com. Validated chain: " + Hash('x').ToString() +
                       ", expected: " + Hash('a').ToString() + "," + Hash('c').ToString());
    // An empty chain can't show a pinned key and fails.
    EXPECT_FALSE(state.VerifyPublicKeyPins("example.com", true, {}, log));

    // The pins must be valid even to be withdrawn, so the same two are sent with a max-age of 0.
    EXPECT_TRUE(state.ApplyPinsHeader("example.com", Pin('a') + Pin('c') + "max-age=0", ssl_info));
    EXPECT_FALSE(state.HostHasPins("example.com"));
    SetLogListener(nullptr);
}

PreloadRecord Preloaded(bool include_subdomains, bool force_https) {
    PreloadRecord record;
    record.hsts_include_subdomains = include_subdomains;
    record.force_https = force_https;
    return record;
}
PreloadRecord Pinned(bool hsts_include_subdomains, bool pins_include_subdomains) {
    PreloadRecord record = Preloaded(hsts_include_subdomains, true);
    record.has_pins = true;
    record.pins_include_subdomains = pins_include_subdomains;
    // Needs all 9 bits that the list has for this number. The pinset stays 0, the first one.
    record.domain = 300;
    return record;
}

TEST(TransportSecurityState, KnowsHostsFromTheList) {
    dulm::SimulatedWorld world;
    SetLogListener([](const std::string&) {});
    // The names share endings of different lengths, and one is the parent of another, so nodes
    // with and without a record of their own occur. The pinset accepts a key of a's and rejects
    // one of b's.
    const PreloadList list = EncodePreloadList(
        {
            {"example.com", Preloaded(true, true)},
            {"plain.example.com", Preloaded(false, false)},
            {"alone.com", Preloaded(false, true)},
            {"pinned.com", Pinned(false, true)},
            {"x", Preloaded(true, true)},
        },
        {{{std::string(20, 'a')}, {std::string(20, 'b')}}});
    TransportSecurityState state(list);
    const std::tuple<const char*, bool, bool> cases[] = {
        {"example.com", true, true},
        {"EXAMPLE.com.", true, true},
        {"a.b.example.com", true, true},
        {"plain.example.com", false, true},
        {"b.plain.example.com", false, false},  // the nearest one doesn't speak of it
        {"alone.com", true, true},
        {"a.alone.com", false, false},
        {"pinned.com", true, true},
        {"a.pinned.com", false, true},
        {"a.x", true, true},
        {"com", false, false},
        {"xample.com", false, false},
        {"anexample.com", false, false},
    };
    for (const auto& [host, must_upgrade, is_known] : cases) {
        // The two answers differ for plain.example.com, which is listed without forcing https, and
        // for a.pinned.com, which is covered by the pins alone.
        EXPECT_EQ(state.MustUpgradeToHttps(host), must_upgrade) << host;
        EXPECT_EQ(state.ErrorsAreFatal(host), is_known) << host;
    }

    std::string log;
    const HashValue accepted{HASH_VALUE_SHA1, std::string(20, 'a')}, rejected{HASH_VALUE_SHA1, std::string(20, 'b')};
    // Preloaded pins are off at first, so even a rejected key passes.
    EXPECT_TRUE(state.VerifyPublicKeyPins("pinned.com", true, {rejected}, log));  // its pins may be out of date
    state.set_preloaded_pins_enabled(true);
    // The entry of pinned.com extends its pins, though not its HSTS, to subdomains.
    EXPECT_TRUE(state.VerifyPublicKeyPins("a.pinned.com", true, {accepted}, log));
    // The rejected key decides, although an accepted one is there too.
    EXPECT_FALSE(state.VerifyPublicKeyPins("a.pinned.com", true, {accepted, rejected}, log));
    EXPECT_NE(log.find("pinned.com. Validated chain: "), log.npos);
    SetLogListener(nullptr);
}

TEST(PreloadList, FindsEachOfThousandsAndSurvivesDamage) {
    // 10007 is prime, so the products leave 3000 different remainders, and no two names are the
    // same. They are spread over seven last labels, and every other one includes subdomains.
    std::vector<PreloadedHost> hosts;
    for (int i = 0; i < 3000; ++i)
        hosts.push_back({"host-" + std::to_string(i * 7919 % 10007) + ".example" + std::to_string(i % 7), Preloaded(i % 2, true)});
    PreloadList list = EncodePreloadList(hosts);
    for (const PreloadedHost& host : hosts) {
        const auto found = DecodePreloadEntry(list, host.name);
        // An offset of 0 means that the whole name matched and not a domain above it.
        ASSERT_TRUE(found && found->force_https && found->matched_name_offset == 0) << host.name;
        ASSERT_EQ(found->hsts_include_subdomains, host.record.hsts_include_subdomains) << host.name;
        // The added letter changes the last label, so neither the name nor a parent of it is on
        // the list.
        ASSERT_FALSE(DecodePreloadEntry(list, host.name + "x"));
    }
    const std::string trie = list.trie;
    for (size_t i = 0; i < trie.size(); i += 5) {
        // Earlier bytes stay inverted, so the damage grows with each round. What is found doesn't
        // matter, only that the search returns.
        list.trie[i] = char(~trie[i]);
        DecodePreloadEntry(list, hosts[i % hosts.size()].name);
    }
    // The root is written last, so with half the bits it lies beyond the end, and nothing can be
    // found.
    list.trie_bits /= 2;
    EXPECT_FALSE(DecodePreloadEntry(list, hosts[0].name));
}

}  // namespace
}  // namespace net
