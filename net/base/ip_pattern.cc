#include "net/base/ip_pattern.h"

#include <algorithm>

#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"

namespace net {

bool IPPattern::ParsePattern(std::string_view text) {
    components_.clear();
    is_ipv4_ = text.find(':') == std::string_view::npos;
    std::vector<RangeSet> components;
    for (const std::string_view piece : SplitTextAtAnyDelimiter(text, is_ipv4_ ? "." : ":"))
        if (!ParseComponent(piece, components.emplace_back())) return false;
    if (components.size() != (is_ipv4_ ? 4 : 8)) return false;
    components_ = std::move(components);
    return true;
}

bool IPPattern::ParseComponent(std::string_view text, RangeSet& ranges) const {
    if (text == "*") {
        ranges = {{0, LargestValue()}};
        return true;
    }
    if (uint32_t value = 0; ParseValue(text, value)) {
        ranges = {{value, value}};
        return true;
    }
    if (text.size() <= 2 || text.front() != '[' || text.back() != ']') return false;
    for (const std::string_view piece : SplitTextAtAnyDelimiter(text.substr(1, text.size() - 2), ","))
        if (!ParseRange(piece, ranges.emplace_back())) return false;
    return true;
}

bool IPPattern::ParseRange(std::string_view text, Range& range) const {
    const auto ends = SplitTextAtAnyDelimiter(text, "-", SplitWhitespace::kKeep, SplitResult::kNonEmpty);
    return (ends.size() == 1 || ends.size() == 2) && ParseValue(ends.front(), range.minimum) && ParseValue(ends.back(), range.maximum);
}

bool IPPattern::ParseValue(std::string_view text, uint32_t& value) const {
    return (is_ipv4_ ? ParseUInt32(text, value) : HexStringToUInt32(text, value)) && value <= LargestValue();
}

bool IPPattern::Match(const IPAddressNumber& address) const {
    if (components_.empty() || address.size() != (is_ipv4_ ? kIPv4AddressSize : kIPv6AddressSize)) return false;
    for (size_t i = 0; i < components_.size(); ++i) {
        const uint32_t value = is_ipv4_ ? address[i] : address[2 * i] << 8 | address[2 * i + 1];
        const auto holds_value = [&](Range range) { return range.minimum <= value && value <= range.maximum; };
        if (std::none_of(components_[i].begin(), components_[i].end(), holds_value)) return false;
    }
    return true;
}

}  // namespace net
