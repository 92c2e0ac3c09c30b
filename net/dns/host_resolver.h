#pragma once
#include <cstdint>
#include <memory>
#include <optional>

#include "net/base/address_list.h"
#include "net/base/host_port_pair.h"
#include "net/base/log/net_log.h"
#include "net/base/net_errors.h"
#include "net/base/request_priority.h"

namespace net {

class HostCache;

using HostResolverFlags = int32_t;
enum : HostResolverFlags {
    RESOLVE_CANONICAL_NAME = 1,
    RESOLVE_LOOPBACK_ONLY = 2,          // also addresses of a family in which this machine has none of its own
    RESOLVE_FAMILY_FORCED_NO_IPV6 = 4,  // set by the resolver, when it asks for IPv4 only because IPv6 leads nowhere
    RESOLVE_SYSTEM_ONLY = 8,            // every lookup is the system's; it only keeps the answers apart
};

struct HostResolverRequestInfo {
    HostPortPair host_port_pair;
    AddressFamily address_family = FAMILY_UNSPECIFIED;
    HostResolverFlags flags = 0;
    bool allow_cached_response = true;
    bool is_speculative = false;  // asked in advance: nobody waits for it
};

/// Turns the name of a host into addresses. Lives on the network thread. When it dies, requests that still wait are never answered.
class HostResolver {
public:
    /// Stands for a request until it is answered or cancelled.
    struct Request {};
    using RequestHandle = Request*;

    virtual ~HostResolver() = default;

    /// Fills the list, with the port that was asked for, and gives OK; or an error; or ERR_IO_PENDING, and then the callback tells, unless
    /// the request is cancelled. The list must live that long. `request` may be null. A callback may do anything, also destroy the
    /// resolver.
    virtual int Resolve(const HostResolverRequestInfo& info, PriorityLevel priority, AddressList* addresses, CompletionCallback callback,
                        RequestHandle* request, const BoundNetLog& net_log) = 0;
    /// Only from what is at hand; else ERR_DNS_CACHE_MISS.
    virtual int ResolveFromCache(const HostResolverRequestInfo& info, AddressList* addresses, const BoundNetLog& net_log) = 0;
    virtual void CancelRequest(RequestHandle request) = 0;

    virtual HostCache* GetHostCache() { return nullptr; }

    // For a resolver that speaks to name servers itself; ours leaves that to the system.
    virtual void SetDnsClientEnabled(bool) {}
    virtual std::optional<DictValue> GetDnsConfigAsValue() const { return std::nullopt; }
};

/// The log may be null. Logs must last as long as the thread runs tasks: a lookup that was overtaken still reports, however late.
/// `well_known_host` has an IPv6 address; it is measured whether lookups find that.
std::unique_ptr<HostResolver> CreateDefaultHostResolver(NetLog* net_log, std::string well_known_host = "");

}  // namespace net
