#include "net/base/ip_address.h"

#include <gtest/gtest.h>

#include "net/base/host_port_pair.h"
#include "platform/sockets/network.h"

namespace net {
namespace {

IPAddressNumber Address(std::string_view text) {
    IPAddressNumber address;
    ParseIPLiteral(text, address);
    return address;
}

TEST(IPAddress, IsReadAsInAURL) {
    const std::pair<const char*, const char*> cases[] = {
        {"1.2.3.4", "1.2.3.4:80"},
        {"127.1", "127.0.0.1:80"},
        {"0x7f.1", "127.0.0.1:80"},
        {"0:0::01", "[::1]:80"},
        {"::FFFF:1.2.3.4", "[::ffff:102:304]:80"},
    };
    for (const auto& [text, canonical] : cases) {
        const IPAndPort endpoint{Address(text), 80};
        EXPECT_EQ(endpoint.Text(), canonical);
        EXPECT_EQ(HostPortPair::FromIPAndPort(endpoint).Text(), canonical);
    }
    for (const char* text : {"", "1.2.3.256", "[::1]", "::1]", "host", "1.2.3.4:80", "1::2::3"}) EXPECT_TRUE(Address(text).empty()) << text;
}

TEST(IPAddress, MatchesPrefixesAcrossFamilies) {
    const std::tuple<const char*, const char*, size_t, bool> cases[] = {
        {"10.127.0.1", "10.0.0.0", 9, true},
        {"10.128.0.1", "10.0.0.0", 9, false},
        {"1.2.3.4", "9.9.9.9", 0, true},
        {"1.2.3.4", "1.2.3.4", 32, true},
        {"1.2.3.4", "1.2.3.4", 33, false},
        {"::ffff:127.0.0.9", "127.0.0.0", 8, true},
        {"127.0.0.9", "::ffff:127.0.0.0", 104, true},
        {"::127.0.0.9", "127.0.0.0", 8, false},
    };
    for (const auto& [address, prefix, bits, matches] : cases)
        EXPECT_EQ(MatchesIPPrefix(Address(address), Address(prefix), bits), matches) << address << " " << bits;
}

TEST(IPAddress, MayBeReservedOrThisMachine) {
    for (const char* text : {"100.64.0.1", "198.19.255.255", "172.31.0.1", "255.255.255.255", "fe80::1", "::1", "fd00::"})
        EXPECT_TRUE(IsReservedIPAddress(Address(text))) << text;
    for (const char* text : {"11.22.33.44", "100.128.0.1", "172.32.0.1", "192.0.3.1", "2001:db8::1", "ff02::1", "none"})
        EXPECT_FALSE(IsReservedIPAddress(Address(text))) << text;
    for (const char* host : {"LOCALHOST.", "a.localhost", "localhost6", "127.9.9.9", "0::1"}) EXPECT_TRUE(IsLoopbackHost(host)) << host;
    for (const char* host : {"localhost.example", "notlocalhost", "128.0.0.1", "::2", ""}) EXPECT_FALSE(IsLoopbackHost(host)) << host;
}

TEST(IPAndPort, OrdersAndGoesToSockets) {
    const IPAndPort in_order[] = {{Address("1.0.0.0"), 9}, {Address("255.0.0.0"), 1}, {Address("255.0.0.0"), 2}, {Address("::1"), 0}};
    for (size_t i = 1; i < std::size(in_order); ++i) EXPECT_TRUE(in_order[i - 1] < in_order[i] && !(in_order[i] < in_order[i - 1])) << i;

    IPAndPort endpoint;
    dulm::SocketAddress address;
    EXPECT_FALSE(endpoint.FillSockAddr(address));
    EXPECT_TRUE(endpoint.SetFromSockAddr({"fe80::1%eth0", 443}));
    EXPECT_FALSE(endpoint.SetFromSockAddr({"host", 1}));
    EXPECT_TRUE(endpoint.FillSockAddr(address));
    EXPECT_EQ(address, (dulm::SocketAddress{"fe80::1", 443}));
}

}  // namespace
}  // namespace net
