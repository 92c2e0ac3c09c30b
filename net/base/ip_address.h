#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace dulm {
struct SocketAddress;
}

namespace net {

/// 4 bytes for IPv4 or 16 for IPv6, in network order. Any other length is no address.
using IPAddressNumber = std::vector<uint8_t>;
constexpr size_t kIPv4AddressSize = 4, kIPv6AddressSize = 16;

enum AddressFamily { FAMILY_UNSPECIFIED, FAMILY_IPV4, FAMILY_IPV6 };
AddressFamily AddressFamilyOfIPNumber(const IPAddressNumber& address);

/// Reads what a URL's host may be, so "127.1" and "0x7f.1" too; IPv6 without its brackets. A failure leaves the output alone.
bool ParseIPLiteral(std::string_view text, IPAddressNumber& address);
std::string FormatIPAddress(const IPAddressNumber& address);                        // "::1"; it has to be an address
std::string FormatIPAddressAndPort(const IPAddressNumber& address, uint16_t port);  // "[::1]:443"

IPAddressNumber IPv4ToMappedIPv6(const IPAddressNumber& address);  // ::ffff:a.b.c.d
/// Whether the first bits are the same. Where the families differ, the IPv4 side counts in its mapped form.
bool MatchesIPPrefix(const IPAddressNumber& address, const IPAddressNumber& prefix, size_t prefix_bits);
/// Not to be found on the public internet.
bool IsReservedIPAddress(const IPAddressNumber& address);
bool IsLoopbackAddress(const IPAddressNumber& address);

// The names of this machine. The two tests take a name that is normalized: in lower case, without one dot at its end.
std::string NormalizeHostnameForLocalCheck(std::string_view host);
bool IsLocalhostName(std::string_view name);
bool IsLocalhost6Name(std::string_view name);
/// Whether a host, by name or as an address without brackets, is this machine.
bool IsLoopbackHost(std::string_view host);

/// One end of a connection. IPv4 orders before IPv6, then the bytes count, then the port.
struct IPAndPort {
    IPAddressNumber address;  // empty while it isn't set
    uint16_t port = 0;

    AddressFamily Family() const { return AddressFamilyOfIPNumber(address); }
    std::string Text() const { return FormatIPAddressAndPort(address, port); }
    std::string AddressText() const { return FormatIPAddress(address); }

    // To and from the platform's sockets. False, and nothing changes, where there is no address.
    bool FillSockAddr(dulm::SocketAddress& socket_address) const;
    bool SetFromSockAddr(const dulm::SocketAddress& socket_address);

    friend bool operator==(const IPAndPort&, const IPAndPort&) = default;
    friend bool operator<(const IPAndPort& a, const IPAndPort& b);
};

}  // namespace net
