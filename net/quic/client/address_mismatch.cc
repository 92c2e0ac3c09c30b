/*
 * Compares two endpoints after unmapping their addresses and adds up one number from what differs
 * and the families.
 */
#include "net/quic/client/address_mismatch.h"

namespace net {

IPAddressNumber UnmapIPv4(const IPAddressNumber& address) {
    static const IPAddressNumber kMappedPrefix = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
    const bool is_mapped = address.size() == kIPv6AddressSize && std::equal(kMappedPrefix.begin(), kMappedPrefix.end(), address.begin());
    return is_mapped ? IPAddressNumber(address.end() - kIPv4AddressSize, address.end()) : address;
}

int QuicAddressMismatch(const IPAndPort& first, const IPAndPort& second) {
    if (first.address.empty() || second.address.empty()) return -1;
    const IPAddressNumber a = UnmapIPv4(first.address), b = UnmapIPv4(second.address);
    const bool a_is_ipv4 = a.size() == kIPv4AddressSize, b_is_ipv4 = b.size() == kIPv4AddressSize;
    const int base = a != b ? 0 : first.port != second.port ? 4 : 6;
    return base + (a_is_ipv4 != b_is_ipv4 ? 2 : 0) + (a_is_ipv4 ? 0 : 1);
}

}  // namespace net
