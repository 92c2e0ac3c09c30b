#pragma once
#include "platform/text/scanner.h"

namespace dulm {

/// Cuts one block out of a longer text, from its bracket to the matching one, without reading what is inside. None when the text
/// goes on with something else, or ends before the block does; the scanner stands where that was seen.
std::optional<std::string> bvk_scanJSONString(NSScanner& scanner, char startChar, char endChar);
inline std::optional<std::string> bvk_scanJSONObjectString(NSScanner& scanner) { return bvk_scanJSONString(scanner, '{', '}'); }
inline std::optional<std::string> bvk_scanJSONArrayString(NSScanner& scanner) { return bvk_scanJSONString(scanner, '[', ']'); }

}  // namespace dulm
