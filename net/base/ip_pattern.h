#pragma once
#include <string_view>
#include <vector>

#include "net/base/ip_address.h"

namespace net {

/// A set of addresses, written like one: "10.1.*.[1-10,20]". IPv6 is hexadecimal and has all its eight components, without "::".
class IPPattern {
public:
    /// After a failure, as before the first time, nothing matches.
    bool ParsePattern(std::string_view text);
    bool Match(const IPAddressNumber& address) const;

private:
    struct Range {
        uint32_t minimum = 0, maximum = 0;
    };
    using RangeSet = std::vector<Range>;

    bool ParseComponent(std::string_view text, RangeSet& ranges) const;
    bool ParseRange(std::string_view text, Range& range) const;
    bool ParseValue(std::string_view text, uint32_t& value) const;
    uint32_t LargestValue() const { return is_ipv4_ ? 0xFF : 0xFFFF; }

    bool is_ipv4_ = true;
    std::vector<RangeSet> components_;
};

}  // namespace net
