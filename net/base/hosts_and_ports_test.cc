#include "net/base/hosts_and_ports.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

TEST(HostsAndPorts, PortsOfOtherServicesAreRefused) {
    dulm::SimulatedWorld world;
    const std::tuple<int, const char*, bool> cases[] = {
        {80, "http", true},  {6667, "http", false}, {65535, "http", false}, {65536, "http", false},
        {-1, "http", false}, {21, "http", false},   {21, "ftp", true},      {23, "ftp", false},
    };
    for (const auto& [port, scheme, is_permitted] : cases) EXPECT_EQ(PortPermitted(port, scheme), is_permitted) << port << scheme;
    AllowPort(6667);
    EXPECT_TRUE(PortPermitted(6667, "http"));
}

TEST(HostsAndPorts, KnowsNamesThatMeanAnotherMachineElsewhere) {
    for (const char* host : {"router", "a.internal", "10.0.0.1", "::1", "fe80::1", "localhost"}) EXPECT_TRUE(IsNonUniqueHost(host)) << host;
    for (const char* host : {"example.com", "8.8.8.8", "2001:4860::8888", ""}) EXPECT_FALSE(IsNonUniqueHost(host)) << host;
}

TEST(HostsAndPorts, TheMakersServicesAreItsDomainAndWhatLiesBelow) {
    for (const char* host : {"maker.test", "a.maker.test", "A.MAKER.test"})
        EXPECT_TRUE(IsFirstPartyServiceHost(host, "maker.test")) << host;
    for (const char* host : {"bookmaker.test", "maker.test.evil", "test", ""})
        EXPECT_FALSE(IsFirstPartyServiceHost(host, "maker.test")) << host;
    EXPECT_FALSE(IsFirstPartyServiceHost("a.test", ""));
}

TEST(HostsAndPorts, ANameIsInLowerCaseBetweenSingleDots) {
    for (const char* host : {"a", "a.b-c_d.1.", "-a.b"}) EXPECT_TRUE(IsLowercaseHostName(host)) << host;
    for (const char* host : {"", ".", "A.b", "a..b", "a.b..", ".a", "a.-b", "a.b c"}) EXPECT_FALSE(IsLowercaseHostName(host)) << host;
}

TEST(HostsAndPorts, AURLTellsItsHostAndPort) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"https://a.com/b", "a.com:443", "a.com"}, {"http://[::1]:8080/", "[::1]:8080", "[::1]:8080"}, {"http://a:80", "a:80", "a"}};
    for (const auto& [url, with_port, with_named_port] : cases) {
        EXPECT_EQ(FormatUrlHostAndPort(QURL::FromText(url)), with_port);
        EXPECT_EQ(FormatUrlHostAndOptionalPort(QURL::FromText(url)), with_named_port);
    }
}

}  // namespace
}  // namespace net
