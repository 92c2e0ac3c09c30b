#pragma once
#include <string>
#include <string_view>

#include "net/base/ip_address.h"
#include "net/url/url_parse.h"

namespace net {

/// Reads "host", "host:port" or "[IPv6]:port". The host comes without brackets; a missing port is kPortUnspecified. False, and nothing
/// changes, for anything else: with a user's name, or a colon that no port follows.
inline bool SplitHostAndPort(std::string_view text, std::string& host, int& port) {
    if (text.find('@') != text.npos) return false;
    const bool is_bracketed = text.starts_with('[');
    const size_t colon = text.find(':', is_bracketed ? text.find(']') : 0);
    std::string_view name = text.substr(0, colon);
    const int number = colon == text.npos ? kPortUnspecified : ParsePortNumber(text.substr(colon + 1));
    if (name.empty() || (colon != text.npos && number < 0)) return false;
    if (is_bracketed) {
        if (!name.ends_with(']')) return false;
        name = name.substr(1, name.size() - 2);
        IPAddressNumber address;
        if (!ParseIPLiteral(name, address) || address.size() != kIPv6AddressSize) return false;
    }
    host = name;
    port = number;
    return true;
}

}  // namespace net
