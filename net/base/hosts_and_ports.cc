#include "net/base/hosts_and_ports.h"

#include <algorithm>
#include <set>

#include "net/base/ip_address.h"
#include "net/base/registry_controlled_domains/registry_controlled_domain.h"
#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"
#include "net/url/url_canon.h"
#include "platform/dispatch/process.h"

namespace net {

constexpr int kRestrictedPorts[] = {
    1,   7,   9,   11,  13,  15,  17,  19,  20,  21,  22,  23,   25,   37,   42,   43,   53,   77,   79,   87,   95,    101,
    102, 103, 104, 109, 110, 111, 113, 115, 117, 119, 123, 135,  139,  143,  179,  389,  465,  512,  513,  514,  515,   526,
    530, 531, 532, 540, 556, 563, 587, 601, 636, 993, 995, 2049, 3659, 4045, 6000, 6665, 6666, 6667, 6668, 6669, 65535,
};

struct AllowedPorts : dulm::NSObject {
    std::set<int> ports;
};

void AllowPort(int port) { dulm::shared<AllowedPorts>().ports.insert(port); }

bool PortPermitted(int port, std::string_view scheme) {
    if (port < 0 || port > 65535) return false;
    if (scheme == "ftp" && (port == 21 || port == 22)) return true;
    return !std::binary_search(std::begin(kRestrictedPorts), std::end(kRestrictedPorts), port) ||
           dulm::shared<AllowedPorts>().ports.contains(port);
}

bool IsLowercaseHostName(std::string_view host) {
    const auto is_letter_or_digit = [](char c) { return IsDecimalDigit(c) || (c >= 'a' && c <= 'z'); };
    if (host.ends_with('.')) host.remove_suffix(1);
    const auto labels = SplitTextAtAnyDelimiter(host, ".", SplitWhitespace::kKeep);
    for (const std::string_view label : labels)
        if (label.empty() ||
            !std::all_of(label.begin(), label.end(), [&](char c) { return is_letter_or_digit(c) || c == '-' || c == '_'; }))
            return false;
    return !labels.empty() && is_letter_or_digit(labels.back().front());
}

HostPortPair HostPortPairOfURL(const QURL& url) { return {url.HostWithoutBrackets(), uint16_t(url.PortOrSchemeDefault())}; }

std::string FormatUrlHostAndPort(const QURL& url) { return std::string(url.Part(kHost)) + ":" + std::to_string(url.PortOrSchemeDefault()); }

std::string FormatUrlHostAndOptionalPort(const QURL& url) {
    std::string host(url.Part(kHost));
    return url.Has(kPort) ? host.append(":").append(url.Part(kPort)) : host;
}

bool IsFirstPartyServiceHost(std::string_view host, std::string_view makers_domain) {
    if (makers_domain.empty() || !EndsWithText(host, makers_domain, MatchCase::kIgnoreAscii)) return false;
    return host.size() == makers_domain.size() || host[host.size() - makers_domain.size() - 1] == '.';
}

bool IsNonUniqueHost(std::string_view host) {
    HostCanonInfo info;
    const bool is_ipv6 = host.find(':') != host.npos;
    const std::string canonical = CanonicalizeHostName(is_ipv6 ? "[" + std::string(host) + "]" : std::string(host), info);
    if (canonical.empty()) return false;
    if (!info.IsIPAddress())
        return RegistryLengthOfCanonicalHost(canonical, UnlistedSuffixFilter::kExclude, PrivateRegistryFilter::kInclude) == 0;
    const size_t size = info.family == HostFamily::kIPv4 ? kIPv4AddressSize : kIPv6AddressSize;
    return IsReservedIPAddress(IPAddressNumber(info.address.begin(), info.address.begin() + size));
}

}  // namespace net
