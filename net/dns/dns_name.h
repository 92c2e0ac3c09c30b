#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace net {

/// A name as name servers get it: each label behind its length, and a zero. None for an empty name, an empty label (one dot at the end
/// makes none), a label of more than 63 bytes, or more than 255 bytes in all.
std::optional<std::string> EncodeDnsName(std::string_view name);
/// With dots again; empty when a label is too long or not all there.
std::string DecodeDnsName(std::string_view encoded);

}  // namespace net
