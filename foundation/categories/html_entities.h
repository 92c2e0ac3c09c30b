#pragma once
#include <span>
#include <string>
#include <string_view>

namespace dulm {

// Text in HTML and back.

struct HTMLEscapeMap {
    const char* reference;  // "&amp;"
    char16_t unit;
};
extern const std::span<const HTMLEscapeMap> unicodeHTMLEscapeMap;  // what has a meaning in HTML, and a few signs
extern const std::span<const HTMLEscapeMap> asciiHTMLEscapeMap;    // everything that has a name

std::string bvk_stringByEscapingForHTML(std::string_view text);       // leaves letters such as "é" alone
std::string bvk_stringByEscapingForAsciiHTML(std::string_view text);  // pure ASCII
/// The table is sorted by character; with the flag, what is neither in it nor ASCII becomes "&#233;".
std::string bvk_stringByEscapingHTMLUsingTable(std::string_view text, std::span<const HTMLEscapeMap> table, bool escapingUnicode);

/// Named and numeric references become their characters; what is none stays.
std::string bvk_stringByUnescapingFromHTML(std::string_view text);

}  // namespace dulm
