#include "net/base/host_port_pair.h"

#include <algorithm>

#include "net/runtime/logging.h"
#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"

namespace net {

HostPortPair HostPortPair::Parse(std::string_view text) {
    const auto pieces = SplitTextAtAnyDelimiter(text, ":");
    int32_t port;
    if (pieces.size() != 2 || !ParseInt32(pieces[1], port) || port < 0 || port > 65535) return {};
    return {std::string(pieces[0]), uint16_t(port)};
}

std::string HostPortPair::BracketedHost() const {
    if (host.find('\0') != std::string::npos) {
        std::string shown = host;
        ReplaceAllAfterOffset(shown, 0, std::string_view("\0", 1), "%00");
        LogError("Host has a null char: " + shown);
    }
    return host.find(':') == std::string::npos ? host : "[" + host + "]";
}

bool HostMappingRules::RewriteHost(HostPortPair& endpoint) const {
    const auto matches = [&](const std::string& pattern) { return MatchWildcardPattern(endpoint.host, pattern); };
    if (std::any_of(exclusion_rules.begin(), exclusion_rules.end(), matches)) return false;
    for (const MapRule& rule : map_rules) {
        if (!matches(rule.pattern) && !MatchWildcardPattern(endpoint.Text(), rule.pattern)) continue;
        endpoint.host = rule.replacement_host;
        if (rule.replacement_port != -1) endpoint.port = uint16_t(rule.replacement_port);
        return true;
    }
    return false;
}

}  // namespace net
