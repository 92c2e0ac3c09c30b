#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/graphics/attributed_string.h"
#include "platform/graphics/geometry.h"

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

NSAttributedString underlinedAttributedStringWithFont(std::string_view text, const UIFont& font, const UIColor& color);
CGSize jeu_sizeWithFont(std::string_view text, const UIFont& font);  // on one line, in whole points
CGSize jeu_sizeWithFont(std::string_view text, const UIFont& font, double constrainedToWidth,
                        size_t maximumNumberOfLines);  // 0: any number
size_t jeu_numberOfLinesWithFont(std::string_view text, const UIFont& font, double constrainedToWidth);

}  // namespace dulm
