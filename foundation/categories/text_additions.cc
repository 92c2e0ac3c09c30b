#include "foundation/categories/text_additions.h"

#include "platform/base/text.h"
#include "platform/text/character_set.h"
#include "platform/text/unicode.h"

namespace dulm {

bool contains(std::string_view text, std::string_view what, unsigned options) { return rangeOfString(text, what, options).found(); }

static std::string_view withoutPrefix(std::string_view text, std::string_view prefix) {
    if (text.starts_with(prefix)) text.remove_prefix(prefix.size());
    return text;
}

static std::string_view withoutSuffix(std::string_view text, std::string_view suffix) {
    if (text.ends_with(suffix)) text.remove_suffix(suffix.size());
    return text;
}

std::string readableURLString(std::string_view url) {
    for (const char* start : {"http://", "https://", "www."}) url = withoutPrefix(url, start);
    return std::string(withoutSuffix(withoutSuffix(url, "?"), "/"));
}

std::string stripOutsideWhitespaceAndNewlines(std::string_view text) {
    return trim(text, NSCharacterSet::whitespaceAndNewlineCharacterSet());
}

std::vector<std::string> componentsSeparatedByWhitespaceAndSeparator(std::string_view text, std::string_view separator) {
    auto pieces = split(text, separator);
    for (auto& piece : pieces) piece = stripOutsideWhitespaceAndNewlines(piece);
    return pieces;
}

std::string bxr_stringByStrippingTrailingSlash(std::string_view text) { return std::string(withoutSuffix(text, "/")); }
std::string bxr_stringByStrippingLeadingSlash(std::string_view text) { return std::string(withoutPrefix(text, "/")); }
std::string bxr_stringByStrippingPrefix(std::string_view text, std::string_view prefix) { return std::string(withoutPrefix(text, prefix)); }
std::string bxr_stringByStrippingSuffix(std::string_view text, std::string_view suffix) { return std::string(withoutSuffix(text, suffix)); }

const std::map<char16_t, std::string>& escapedJavaScriptCharacters() {
    static const std::map<char16_t, std::string> escapes{{'\'', "\\'"}, {'\0', "\\0"}, {'\b', "\\b"}, {'\f', "\\f"}, {'\n', "\\n"},
                                                         {'\r', "\\r"}, {'\t', "\\t"}, {'"', "\\\""}, {'\\', "\\\\"}};
    return escapes;
}

bool isJavaScriptEscapedCharacter(char16_t character) { return escapedJavaScriptCharacters().contains(character); }

std::string stringByEscapingJavaScript(std::string_view text) {
    std::string result;
    for (const char c : text) {
        const auto escape = escapedJavaScriptCharacters().find(char16_t(uint8_t(c)));
        if (escape == escapedJavaScriptCharacters().end())
            result += c;
        else
            result += escape->second;
    }
    return result;
}

}  // namespace dulm
