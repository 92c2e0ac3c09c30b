/*
 * Converts names between dotted text and the form with length bytes that DNS messages use.
 * `a.test` becomes 1, `a`, 4, `test`, 0: eight bytes for six characters.
 */
#include "net/dns/dns_name.h"

#include "net/runtime/strings.h"

namespace net {

constexpr size_t kLongestDnsLabelBytes = 63, kLongestDnsNameBytes = 255;

std::optional<std::string> EncodeDnsName(std::string_view name) {
    if (name.ends_with('.')) name.remove_suffix(1);
    if (name.empty() || name.size() + 2 > kLongestDnsNameBytes) return std::nullopt;  // the first length and the zero come on top
    std::string encoded;
    for (const std::string_view label : SplitTextAtAnyDelimiter(name, ".", SplitWhitespace::kKeep)) {
        if (label.empty() || label.size() > kLongestDnsLabelBytes) return std::nullopt;
        encoded += char(label.size());
        encoded += label;
    }
    return encoded + '\0';
}

std::string DecodeDnsName(std::string_view encoded) {
    std::string name;
    while (!encoded.empty() && encoded.front() != '\0') {
        const size_t size = uint8_t(encoded.front());
        // The label needs `size` bytes behind its length, so a length of 4 with three bytes left
        // is refused. A closing zero isn't required: the loop also ends when the input does.
        if (size > kLongestDnsLabelBytes || size >= encoded.size()) return {};
        if (!name.empty()) name += '.';
        name += encoded.substr(1, size);
        encoded.remove_prefix(1 + size);
    }
    return name;
}

}  // namespace net
