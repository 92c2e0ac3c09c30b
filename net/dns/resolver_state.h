#pragma once
#include "net/dns/dns_config.h"

// The one place that asks the system's resolver library how it is set up.

struct __res_state;

namespace net {

/// The numbers are recorded.
enum ResolverStateResult {
    kResolverStateOk = 0,
    kResolverInitFailed = 1,
    kResolverStateNotInitialized = 2,
    kBadNameServerAddress = 3,
    kNullNameServerAddress = 5,
    kNoNameServers = 6,
    // With these two, the settings are filled all the same, and say that they have unhandled options.
    kMissingResolverOptions = 7,
    kUnhandledResolverOptions = 8,
};

ResolverStateResult ReadResolverState(DnsSettings& settings);  // blocks
ResolverStateResult ConvertResolverState(const struct __res_state& state, DnsSettings& settings);

}  // namespace net
