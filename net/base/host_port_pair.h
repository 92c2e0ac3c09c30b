#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "net/base/ip_address.h"

namespace net {

/// Where a connection goes. An IPv6 address stands without its brackets.
struct HostPortPair {
    std::string host;
    uint16_t port = 0;

    /// Reads "host:port". The default pair for anything else, and so for an IPv6 address.
    static HostPortPair Parse(std::string_view text);
    static HostPortPair FromIPAndPort(const IPAndPort& endpoint) { return {endpoint.AddressText(), endpoint.port}; }
    std::string BracketedHost() const;  // as it stands in a URL
    std::string Text() const { return BracketedHost() + ":" + std::to_string(port); }

    friend bool operator==(const HostPortPair&, const HostPortPair&) = default;
    friend bool operator<(const HostPortPair& a, const HostPortPair& b) { return a.port != b.port ? a.port < b.port : a.host < b.host; }
};

/// Sends connections elsewhere than their URLs say. Patterns match as MatchWildcardPattern does.
struct HostMappingRules {
    struct MapRule {
        std::string pattern;  // of the host, or of "host:port"
        std::string replacement_host;
        int replacement_port = -1;  // -1: as it is
    };
    std::vector<MapRule> map_rules;            // the first that matches
    std::vector<std::string> exclusion_rules;  // patterns of hosts that always stay

    /// False when nothing changed.
    bool RewriteHost(HostPortPair& endpoint) const;
};

}  // namespace net
