/*
 * Writes a configuration into a dictionary for the log. Name servers go in as text with their
 * port, the timeout in seconds as a floating-point number, and of the hosts table just its number
 * of entries.
 */
#include "net/dns/dns_config.h"

namespace net {

DictValue DnsConfig::ToLogValue() const {
    ArrayValue servers;
    for (const IPAndPort& server : nameservers) servers.emplace_back(server.Text());
    DictValue value;
    value.Set("nameservers", std::move(servers));
    value.Set("search", ArrayValue(search.begin(), search.end()));
    value.Set("unhandled_options", unhandled_options);
    value.Set("append_to_multi_label_name", append_to_multi_label_name);
    value.Set("ndots", ndots);
    value.Set("timeout", timeout.InSecondsF());
    value.Set("attempts", attempts);
    value.Set("rotate", rotate);
    value.Set("edns0", edns0);
    value.Set("use_local_ipv6", use_local_ipv6);
    value.Set("num_hosts", int32_t(hosts.size()));
    return value;
}

}  // namespace net
