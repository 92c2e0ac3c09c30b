/*
 * Copies the system resolver's state into DnsSettings and sums up in one result whether it can be
 * used. ReadResolverState obtains a state and releases it; ConvertResolverState does the judging
 * and also works on a state that the caller has filled in.
 */
#include "net/dns/resolver_state.h"

#include <netinet/in.h>
#include <resolv.h>

#include <algorithm>

namespace net {
namespace {

constexpr unsigned long kRequiredResolverOptions = RES_RECURSE | RES_DEFNAMES | RES_DNSRCH;
constexpr unsigned long kUnsupportedResolverOptions = RES_USEVC | RES_IGNTC | RES_USE_DNSSEC;

IPAndPort NameServerFromBytes(const void* address, size_t size, in_port_t port) {
    const auto* bytes = static_cast<const uint8_t*>(address);
    // The address stays in network byte order, the port is turned into the host's.
    return {{bytes, bytes + size}, ntohs(port)};
}

/// IPv6 addresses don't fit the library's old list, and lie in a second one at the same place.
std::optional<IPAndPort> NameServerAt(const struct __res_state& state, int index) {
    if (const sockaddr_in& v4 = state.nsaddr_list[index]; v4.sin_family == AF_INET)
        return NameServerFromBytes(&v4.sin_addr, kIPv4AddressSize, v4.sin_port);
    if (const sockaddr_in6* v6 = state._u._ext.nsaddrs[index]; v6 && v6->sin6_family == AF_INET6)
        return NameServerFromBytes(&v6->sin6_addr, kIPv6AddressSize, v6->sin6_port);
    return std::nullopt;
}

}  // namespace

ResolverStateResult ReadResolverState(DnsSettings& settings) {
    struct __res_state state {};
    if (res_ninit(&state) != 0) return kResolverInitFailed;
    const ResolverStateResult result = ConvertResolverState(state, settings);
    // Only after the conversion, which still follows pointers held by the state.
    res_nclose(&state);
    return result;
}

ResolverStateResult ConvertResolverState(const struct __res_state& state, DnsSettings& settings) {
    // Cleared first, so nothing old survives an early return. If the second server is bad, the
    // settings hold the first one and defaults for the rest.
    settings = {};
    if (!(state.options & RES_INIT)) return kResolverStateNotInitialized;
    for (int i = 0; i < std::min(state.nscount, MAXNS); ++i) {
        const auto server = NameServerAt(state, i);
        if (!server) return kBadNameServerAddress;
        settings.nameservers.push_back(*server);
    }
    // The list ends at a null pointer, or at its full length.
    for (int i = 0; i < MAXDNSRCH && state.dnsrch[i]; ++i) settings.search.emplace_back(state.dnsrch[i]);
    settings.ndots = state.ndots;
    settings.timeout = std::chrono::seconds(state.retrans);
    settings.attempts = state.retry;
    settings.rotate = state.options & RES_ROTATE;
    settings.edns0 = state.options & RES_USE_EDNS0;

    // Missing options win over unsupported ones when both apply, and either wins over the
    // complaints about name servers below.
    const bool lacks_options = (state.options & kRequiredResolverOptions) != kRequiredResolverOptions;
    settings.unhandled_options = lacks_options || (state.options & kUnsupportedResolverOptions);
    if (settings.unhandled_options) return lacks_options ? kMissingResolverOptions : kUnhandledResolverOptions;

    if (settings.nameservers.empty()) return kNoNameServers;
    const auto is_null = [](const IPAndPort& server) { return server.address == IPAddressNumber(kIPv4AddressSize); };
    return std::any_of(settings.nameservers.begin(), settings.nameservers.end(), is_null) ? kNullNameServerAddress : kResolverStateOk;
}

}  // namespace net
