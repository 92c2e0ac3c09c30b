/*
 * Tests and trims short texts by the platform's character sets, so that letters and spaces outside
 * ASCII count as well.
 */
#pragma once
#include "platform/text/character_set.h"

namespace dulm {

inline bool isAlphanumeric(std::string_view text) {  // an empty text is
    return skipCharacters(text, NSCharacterSet::alphanumericCharacterSet()) == text.size();
}
inline std::string stringByTrimmingWhitespace(std::string_view text) {
    return trim(text, NSCharacterSet::whitespaceAndNewlineCharacterSet());
}
inline bool hasNonWhitespace(std::string_view text) { return !stringByTrimmingWhitespace(text).empty(); }

}  // namespace dulm
