#pragma once
#include "net/base/ip_address.h"

namespace net {

/// How two endpoints differ, as histograms have it: 0 to 3 in their addresses, 4 and 5 only in their ports, 6 and 7 not at all; then by
/// family. An IPv4 address counts as such also in its mapped form. -1: one of them is unknown.
int QuicAddressMismatch(const IPAndPort& first, const IPAndPort& second);
/// The same without the mapping.
IPAddressNumber UnmapIPv4(const IPAddressNumber& address);

}  // namespace net
