#pragma once
#include <string>
#include <vector>

#include "net/base/ip_address.h"
#include "net/dns/dns_hosts.h"
#include "net/runtime/time.h"
#include "net/runtime/values.h"

namespace net {

/// How the system's resolver is set up.
struct DnsSettings {
    std::vector<IPAndPort> nameservers;
    std::vector<std::string> search;  // domains that are tried behind a name
    bool unhandled_options = false;   // it does something that these fields can't tell
    bool append_to_multi_label_name = true;
    int ndots = 1;  // a name with so many dots is first tried as it stands
    Duration timeout = std::chrono::seconds(1);
    int attempts = 2;
    bool rotate = false;
    bool edns0 = false;
    bool use_local_ipv6 = false;  // IPv6 addresses are of use even where IPv6 doesn't reach the internet

    friend bool operator==(const DnsSettings&, const DnsSettings&) = default;
};

/// The same with the hosts file, which is read apart. As it is made, it says that nothing is known.
struct DnsConfig : DnsSettings {
    DnsHosts hosts;

    bool IsValid() const { return !nameservers.empty(); }
    bool SameExceptHosts(const DnsSettings& other) const { return static_cast<const DnsSettings&>(*this) == other; }
    void CopyExceptHosts(const DnsSettings& other) { DnsSettings::operator=(other); }
    DictValue ToLogValue() const;

    friend bool operator==(const DnsConfig&, const DnsConfig&) = default;
};

}  // namespace net
