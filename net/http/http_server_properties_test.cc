/*
 * Checks the store through its public methods: which services are probable enough, how a family
 * shares them, how long failures last and what is known of a server's protocols. Tests that need
 * timers or recorded statistics run in a PropertiesWorld, where time advances only as far as the
 * test asks, so delays of months can be checked to the second. The others make a bare store.
 */
#include "net/http/http_server_properties.h"

#include <gtest/gtest.h>

#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/testing/recorded_samples.h"
#include "platform/dispatch/testing/world.h"

using namespace std::chrono_literals;

namespace net {
namespace {

using Services = std::vector<AlternativeService>;

const HostPortPair kSomeServer{"a.example", 443};

// An empty host stands for that of whichever origin the service is looked up for.
AlternativeService Quic(const char* host, uint16_t port = 443) { return {AlternateProtocol::kQUIC, host, port}; }

TEST(HttpServerProperties, OnlyProbableServicesAreUsed) {
    HttpServerProperties properties;
    EXPECT_TRUE(properties.ReplaceAlternativeServices(kSomeServer, {{Quic(""), 0.5}, {Quic("b.example", 1), 1}}));
    // The same list again is no change, hence false.
    EXPECT_FALSE(properties.ReplaceAlternativeServices(kSomeServer, {{Quic(""), 0.5}, {Quic("b.example", 1), 1}}));
    // The threshold starts at 1, so the service with 0.5 is held back until the threshold is
    // lowered to 0.5; equal is enough.
    EXPECT_EQ(properties.FindAlternativeServices(kSomeServer), Services{Quic("b.example", 1)});
    properties.SetProbabilityThreshold(0.5);
    EXPECT_EQ(properties.FindAlternativeServices(kSomeServer), (Services{Quic("a.example"), Quic("b.example", 1)}));
    EXPECT_TRUE(properties.CanPrioritizeRequests(kSomeServer));
    // An empty list forgets the origin. The second time there is nothing to forget, and so no
    // change.
    EXPECT_TRUE(properties.ReplaceAlternativeServices(kSomeServer, {}));
    EXPECT_FALSE(properties.ReplaceAlternativeServices(kSomeServer, {}));
    EXPECT_FALSE(properties.CanPrioritizeRequests(kSomeServer));
}

struct PropertiesWorld : dulm::SimulatedWorld {
    PropertiesWorld() {
        StatisticsRecorder::Initialize();
        loop.Attach();
    }
    // Declared before properties and so destroyed after it: the expiry timer goes while the loop
    // still exists.
    MessageLoop loop;
    HttpServerProperties properties{{".cdn.example", ".img.example"}};
};

TEST(HttpServerProperties, AFamilyOfHostsSharesWhatWorks) {
    PropertiesWorld world;
    HttpServerProperties& properties = world.properties;
    // The capitals in a check that suffixes match in any case. The other two each differ from b in
    // one half of the family's key, the port or the suffix.
    const HostPortPair a{"a.CDN.example", 443}, b{"b.cdn.example", 443}, other_port{"a.cdn.example", 80}, other{"a.img.example", 443};
    properties.ReplaceAlternativeServices(b, {{Quic(""), 1}, {Quic("c.example"), 1}});
    // The empty host becomes a's, not that of b, which made the offer.
    EXPECT_EQ(properties.FindAlternativeServices(a), (Services{Quic("a.CDN.example"), Quic("c.example")}));
    EXPECT_EQ(properties.FindAlternativeServices(other_port), Services());
    EXPECT_EQ(properties.FindAlternativeServices(other), Services());

    // The origin has an entry by now, so this offer isn't counted as new.
    properties.ReplaceAlternativeServices(b, {{Quic(""), 1}, {Quic("c.example"), 1}});
    EXPECT_EQ(RecordedSamples("Net.AlternateProtocolUsage"), (CountsByBucket{{3, 1}}));  // newly known once

    // Named by b's full host, which is how the queue knows the service that b offered with an
    // empty one.
    properties.MarkAlternativeBroken(Quic("b.cdn.example"));
    EXPECT_EQ(properties.FindAlternativeServices(a), Services{Quic("c.example")});
    EXPECT_EQ(properties.FindAlternativeServices(b).size(), 2u);  // whoever asks for its own looks for itself
    const ArrayValue description = properties.DescribeAlternativeServices();
    EXPECT_EQ(*description[0].GetIfDictionary()->Find("alternative_service"),
              (ArrayValue{"quic :443, p=1.000000 (broken)", "quic c.example:443, p=1.000000"}));
    // The services that a saw were b's, so they go with it.
    properties.ClearAlternativeServicesOf(b);
    EXPECT_EQ(properties.FindAlternativeServices(a), Services());
}

TEST(HttpServerProperties, ABrokenServiceIsLeftAloneLongerEachTime) {
    PropertiesWorld world;
    HttpServerProperties& properties = world.properties;
    const AlternativeService service = Quic("a.example"), other = Quic("b.example");
    properties.SetOneAlternativeService(kSomeServer, service, 1);
    // Three failures at once still wait 300 s, as the first due time stands, but they raise the
    // count to 3.
    for (int i = 0; i < 3; ++i) properties.MarkAlternativeBroken(service);
    // One second short of the 300 s; the next run passes them by one.
    world.run(299s);
    EXPECT_TRUE(properties.IsAlternativeBroken(service));
    world.run(2s);
    EXPECT_FALSE(properties.IsAlternativeBroken(service));
    EXPECT_TRUE(properties.WasAlternativeRecentlyBroken(service));
    EXPECT_EQ(properties.FindAlternativeServices(kSomeServer), Services());  // until the server offers it again

    // The fourth failure: 300 s * 2^3 = 2400 s. The other service has failed once and is due after
    // 300 s, but it stands behind this one and has to wait for it.
    properties.MarkAlternativeBroken(service);
    properties.MarkAlternativeBroken(other);
    world.run(2399s);
    EXPECT_TRUE(properties.IsAlternativeBroken(service) && properties.IsAlternativeBroken(other));  // one after the other
    world.run(2s);
    EXPECT_FALSE(properties.IsAlternativeBroken(service) || properties.IsAlternativeBroken(other));

    properties.ConfirmAlternative(service);
    EXPECT_FALSE(properties.WasAlternativeRecentlyBroken(service));
    // The count was reset just before, so the first of these sets 300 s and the rest only raise
    // the count to 100.
    for (int i = 0; i < 100; ++i) properties.MarkAlternativeBroken(service);  // too many to double each time
    world.run(301s);
    properties.MarkAlternativeBroken(service);
    // A year is 31,536,000 s, about a tenth of the longest delay, so the mark must still stand.
    world.run(8760h);
    EXPECT_TRUE(properties.IsAlternativeBroken(service));
}

TEST(HttpServerProperties, RemembersWhatServersSpeak) {
    HttpServerProperties properties;
    // Without a host nothing may be stored, so each question about it has to be answered with no.
    const HostPortPair nowhere{"", 443};
    for (const HostPortPair& server : {kSomeServer, nowhere}) {
        properties.SetSpdyServer(server, true);
        properties.MarkNeedsHttp11(server);
    }
    EXPECT_TRUE(properties.IsSpdyServer(kSomeServer) && properties.CanPrioritizeRequests(kSomeServer) &&
                properties.NeedsHttp11(kSomeServer));
    EXPECT_FALSE(properties.IsSpdyServer(nowhere) || properties.CanPrioritizeRequests(nowhere) || properties.NeedsHttp11(nowhere));
    SSLSettings settings, others;
    settings.next_protocols = others.next_protocols = {kProtocolHTTP2, kProtocolHTTP11};
    properties.RestrictToHttp11IfNeeded(kSomeServer, settings);
    properties.RestrictToHttp11IfNeeded({"b.example", 443}, others);
    EXPECT_EQ(settings.next_protocols, std::vector{kProtocolHTTP11});
    EXPECT_EQ(others.next_protocols.size(), 2u);

    // This flag isn't the one that asks for storage, so the value must be refused and no entry may
    // appear.
    EXPECT_FALSE(properties.RememberSpdySetting(kSomeServer, SpdySettingsId::CURRENT_CWND, SETTINGS_FLAG_PERSISTED, 5));
    EXPECT_TRUE(properties.FindSpdySettings(kSomeServer).empty());
    EXPECT_TRUE(properties.RememberSpdySetting(kSomeServer, SpdySettingsId::CURRENT_CWND, SETTINGS_FLAG_PERSIST_VALUE, 5));
    EXPECT_EQ(properties.FindSpdySettings(kSomeServer), (SpdySettingsForServer{{SpdySettingsId::CURRENT_CWND, 5}}));

    properties.ClearAll();
    // The need for HTTP/1.1 outlasts ClearAll; the SPDY mark and the settings don't.
    EXPECT_TRUE(properties.NeedsHttp11(kSomeServer));
    EXPECT_FALSE(properties.IsSpdyServer(kSomeServer));
    EXPECT_TRUE(properties.FindSpdySettings(kSomeServer).empty());
}

}  // namespace
}  // namespace net
