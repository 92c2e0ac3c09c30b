/*
 * Splits a mailto link at its first colon and the first question mark after it.
 */
#include "platform_utils/open_in_app/mailto_parser.h"

namespace dulm {

std::optional<VRNMailtoParser> VRNMailtoParser::parserWithMailtoURL(std::string_view url) {
    constexpr std::string_view scheme = "mailto";
    const size_t colon = url.find(':');
    if (colon == std::string_view::npos || url.substr(0, colon) != scheme) return std::nullopt;
    const std::string_view rest = url.substr(colon + 1);
    // Without a "?" find gives npos, so `mark` becomes the length of the rest and the query stays
    // empty.
    const size_t mark = std::min(rest.find('?'), rest.size());
    const std::string_view query = rest.substr(std::min(mark + 1, rest.size()));
    return VRNMailtoParser{std::string(scheme), std::string(rest.substr(0, mark)), std::string(query), parseQuery(query)};
}

}  // namespace dulm
