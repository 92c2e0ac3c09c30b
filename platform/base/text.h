#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace dulm {

// Text is UTF-8 in std::string. What needs rules of a language or of Unicode lives in platform/text.

/// Leading blanks, a sign, digits up to the first non-digit; none gives 0; clamped to 64 bits.
int64_t integerFromText(std::string_view text);
double realFromText(std::string_view text);  // always with "." as decimal point
/// Leading blanks, signs and zeros, then true for Y, y, T, t or 1 to 9.
bool booleanFromText(std::string_view text);

std::vector<std::string> split(std::string_view text, std::string_view separator);  // keeps empty pieces; "" gives one
std::string join(const std::vector<std::string>& pieces, std::string_view separator);
std::string trim(std::string_view text, std::string_view characters = " \t\r\n\v\f");
std::string replaceAll(std::string text, std::string_view what, std::string_view with);
std::string lowercaseAscii(std::string_view text);
std::string uppercaseAscii(std::string_view text);
bool equalIgnoringAsciiCase(std::string_view a, std::string_view b);

bool isValidUtf8(std::string_view text);
std::optional<std::string> textFromUtf8(std::string_view bytes);  // none when they aren't UTF-8
std::u16string utf16FromUtf8(std::string_view text);              // what isn't UTF-8 becomes U+FFFD
std::string utf8FromUtf16(std::u16string_view text);              // so do lone surrogates
/// For limits and positions that are counted in UTF-16 units.
size_t utf16Length(std::string_view text);
std::string utf16Substring(std::string_view text, size_t from, size_t count = std::string::npos);
/// Reads the code point at `at` and moves on; a wrong sequence gives `invalidCodePoint` and skips its first byte.
char32_t nextCodePoint(std::string_view text, size_t& at);
constexpr char32_t invalidCodePoint = 0xffffffff;
void appendUtf8(std::string& text, char32_t codePoint);

}  // namespace dulm
