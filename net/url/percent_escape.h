#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "net/runtime/unicode.h"

// Bytes of a URL as "%" and two hexadecimal digits, and back.

namespace net {

void AppendPercentTriplet(unsigned char byte, std::string& output);
/// False when no complete triplet stands at the position.
bool DecodePercentTripletAt(std::string_view text, size_t position, unsigned char& byte);

std::string PercentEscapeForPath(std::string_view text);  // for a file name in a path
std::string PercentEscapeForURL(std::string_view text);   // for a part of a URL: triplets that are there stay
std::string PercentEscapeNonASCII(std::string_view text);

/// What else is unescaped besides letters, digits, a few signs and all that isn't ASCII. Without any rule, nothing is.
enum UnescapeRule : uint32_t {
    kUnescapeNone = 0,
    kUnescapeNormal = 1,
    kUnescapeSpaces = 2,
    kUnescapeUrlSpecialChars = 4,  // all visible characters, so also those that separate the parts of a URL
    kUnescapeControlChars = 8,     // and characters that turn the direction of writing or look like a browser's lock
    kUnescapeAddSignAsSpace = 16,
};

std::string UnescapeURLComponentWithRules(std::string_view text, uint32_t rules);
std::string UnescapeURLComponentWithAdjustments(std::string_view text, uint32_t rules, OffsetAdjustments* adjustments);

/// The same, decoded from UTF-8. What would not be UTF-8 once unescaped stays escaped as a whole.
std::u16string UnescapeStringWithRules(std::string_view text, uint32_t rules);
std::u16string UnescapeAndDecodeWithAdjustments(std::string_view text, uint32_t rules, OffsetAdjustments* adjustments);

}  // namespace net
