/*
 * Reads a family number, the address and a port, and refuses other lengths.
 */
#include "net/quic/wire/client_address.h"

#include "net/quic/wire/quic_data_reader.h"

namespace net {

std::optional<IPAndPort> DecodeClientAddress(std::string_view bytes) {
    constexpr uint16_t ipv4 = 2, ipv6 = 10;
    QuicDataReader reader(bytes);
    uint16_t family;
    if (!reader.ReadU16(&family) || (family != ipv4 && family != ipv6)) return std::nullopt;
    IPAndPort address;
    address.address.resize(family == ipv4 ? kIPv4AddressSize : kIPv6AddressSize);
    // The family decides the length: IPv4 takes 2 + 4 + 2 = 8 bytes, and a ninth makes AtEnd fail.
    if (!reader.ReadBytes(address.address.data(), address.address.size()) || !reader.ReadU16(&address.port) || !reader.AtEnd()) {
        return std::nullopt;
    }
    return address;
}

}  // namespace net
