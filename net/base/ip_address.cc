#include "net/base/ip_address.h"

#include <algorithm>
#include <span>
#include <tuple>

#include "net/runtime/logging.h"
#include "net/runtime/strings.h"
#include "net/url/url_canon.h"
#include "platform/sockets/network.h"

namespace net {

namespace {

struct ReservedIPRange {
    uint8_t first_bytes[3];
    size_t bits;
};

constexpr ReservedIPRange kReservedIPv4Ranges[] = {
    {{0}, 8},          {{10}, 8},           {{100, 64}, 10},  {{127}, 8},      {{169, 254}, 16},     {{172, 16}, 12},
    {{192, 0, 2}, 24}, {{192, 88, 99}, 24}, {{192, 168}, 16}, {{198, 18}, 15}, {{198, 51, 100}, 24}, {{203, 0, 113}, 24},
    {{224}, 3},
};
constexpr ReservedIPRange kReservedIPv6Ranges[] = {
    {{0x00}, 8}, {{0x40}, 2}, {{0x80}, 2}, {{0xC0}, 3},        {{0xE0}, 4},        {{0xF0}, 5},
    {{0xF8}, 6}, {{0xFC}, 7}, {{0xFE}, 9}, {{0xFE, 0x80}, 10}, {{0xFE, 0xC0}, 10},
};

bool HaveSameLeadingBits(const uint8_t* a, const uint8_t* b, size_t bits) {
    const size_t bytes = bits / 8, rest = bits % 8;
    if (!std::equal(a, a + bytes, b)) return false;
    return rest == 0 || (a[bytes] ^ b[bytes]) >> (8 - rest) == 0;
}

bool LiesInAnyIPRange(const IPAddressNumber& address, std::span<const ReservedIPRange> ranges) {
    return std::any_of(ranges.begin(), ranges.end(),
                       [&](const ReservedIPRange& range) { return HaveSameLeadingBits(address.data(), range.first_bytes, range.bits); });
}

}  // namespace

AddressFamily AddressFamilyOfIPNumber(const IPAddressNumber& address) {
    if (address.size() == kIPv4AddressSize) return FAMILY_IPV4;
    return address.size() == kIPv6AddressSize ? FAMILY_IPV6 : FAMILY_UNSPECIFIED;
}

bool ParseIPLiteral(std::string_view text, IPAddressNumber& address) {
    const bool is_ipv6 = text.find(':') != std::string_view::npos;
    IPAddressNumber parsed(is_ipv6 ? kIPv6AddressSize : kIPv4AddressSize);
    int components = 0;
    const bool is_address = is_ipv6 ? ParseIPv6Literal("[" + std::string(text) + "]", parsed.data())
                                    : ParseIPv4Literal(text, parsed.data(), components) == HostFamily::kIPv4;
    if (is_address) address = std::move(parsed);
    return is_address;
}

std::string FormatIPAddress(const IPAddressNumber& address) {
    if (AddressFamilyOfIPNumber(address) == FAMILY_UNSPECIFIED)
        CheckFailed("false. Invalid IP address with length: ", std::to_string(address.size()), __FILE__, __LINE__);
    std::string text;
    CanonicalizerOutput output(text);
    if (address.size() == kIPv4AddressSize)
        AppendIPv4Address(address.data(), output);
    else
        AppendIPv6Address(address.data(), output);
    return text;
}

std::string FormatIPAddressAndPort(const IPAddressNumber& address, uint16_t port) {
    const std::string text = FormatIPAddress(address);
    return (address.size() == kIPv6AddressSize ? "[" + text + "]" : text) + ":" + std::to_string(port);
}

IPAddressNumber IPv4ToMappedIPv6(const IPAddressNumber& address) {
    Check(address.size() == kIPv4AddressSize, "address.size() == kIPv4AddressSize");
    return {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, address[0], address[1], address[2], address[3]};
}

bool MatchesIPPrefix(const IPAddressNumber& address, const IPAddressNumber& prefix, size_t prefix_bits) {
    if (AddressFamilyOfIPNumber(address) == FAMILY_UNSPECIFIED || AddressFamilyOfIPNumber(prefix) == FAMILY_UNSPECIFIED) return false;
    if (prefix_bits > prefix.size() * 8) return false;
    if (address.size() < prefix.size()) return MatchesIPPrefix(IPv4ToMappedIPv6(address), prefix, prefix_bits);
    if (address.size() > prefix.size()) return MatchesIPPrefix(address, IPv4ToMappedIPv6(prefix), prefix_bits + 96);
    return HaveSameLeadingBits(address.data(), prefix.data(), prefix_bits);
}

bool IsReservedIPAddress(const IPAddressNumber& address) {
    if (address.size() == kIPv4AddressSize) return LiesInAnyIPRange(address, kReservedIPv4Ranges);
    return address.size() == kIPv6AddressSize && LiesInAnyIPRange(address, kReservedIPv6Ranges);
}

bool IsLoopbackAddress(const IPAddressNumber& address) {
    if (address.size() == kIPv4AddressSize) return address[0] == 127;
    return address.size() == kIPv6AddressSize && FormatIPAddress(address) == "::1";
}

std::string NormalizeHostnameForLocalCheck(std::string_view host) {
    std::string name = lowercaseAscii(host);
    if (name.ends_with('.')) name.pop_back();
    return name;
}

bool IsLocalhostName(std::string_view name) {
    return name == "localhost" || name == "localhost.localdomain" || name.ends_with(".localhost");
}
bool IsLocalhost6Name(std::string_view name) { return name == "localhost6" || name == "localhost6.localdomain6"; }

bool IsLoopbackHost(std::string_view host) {
    if (IPAddressNumber address; ParseIPLiteral(host, address)) return IsLoopbackAddress(address);
    const std::string name = NormalizeHostnameForLocalCheck(host);
    return IsLocalhostName(name) || IsLocalhost6Name(name);
}

bool IPAndPort::FillSockAddr(dulm::SocketAddress& socket_address) const {
    if (Family() == FAMILY_UNSPECIFIED) return false;
    socket_address = {AddressText(), port};
    return true;
}

bool IPAndPort::SetFromSockAddr(const dulm::SocketAddress& socket_address) {
    const std::string_view text = socket_address.address;
    if (!ParseIPLiteral(text.substr(0, text.find('%')), address)) return false;  // an endpoint knows no zones: "fe80::1%eth0"
    port = socket_address.port;
    return true;
}

bool operator<(const IPAndPort& a, const IPAndPort& b) {
    if (a.address.size() != b.address.size()) return a.address.size() < b.address.size();
    return std::tie(a.address, a.port) < std::tie(b.address, b.port);
}

}  // namespace net
