#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace dulm {

bool contains(std::string_view text, std::string_view what, unsigned options = 0);  // options as for `compare`
std::string readableURLString(std::string_view url);                                // "https://www.example.com/" as "example.com"

// Without what stands around it.
std::string stripOutsideWhitespaceAndNewlines(std::string_view text);
std::vector<std::string> componentsSeparatedByWhitespaceAndSeparator(std::string_view text, std::string_view separator);  // each stripped
std::string bxr_stringByStrippingTrailingSlash(std::string_view text);                                                    // one
std::string bxr_stringByStrippingLeadingSlash(std::string_view text);                                                     // one
std::string bxr_stringByStrippingPrefix(std::string_view text, std::string_view prefix);
std::string bxr_stringByStrippingSuffix(std::string_view text, std::string_view suffix);

/// For use between the quotes of a script's string.
std::string stringByEscapingJavaScript(std::string_view text);
const std::map<char16_t, std::string>& escapedJavaScriptCharacters();
bool isJavaScriptEscapedCharacter(char16_t character);

}  // namespace dulm
