#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Text is UTF-8 in std::string, UTF-16 where positions count in it, and one code point an element in std::u32string.

namespace net {

constexpr bool IsValidCodePoint(char32_t c) { return c <= 0xD7FF || (c >= 0xE000 && c <= 0x10FFFF); }

/// Reads the code point at the index and moves the index past it. Of what isn't valid, as much is taken as can't begin
/// anything else; the code point is then U+FFFD and the result false.
bool ReadCodePoint(std::string_view text, size_t& index, char32_t& codePoint);
bool ReadCodePoint(std::u16string_view text, size_t& index, char32_t& codePoint);
bool ReadCodePoint(std::u32string_view text, size_t& index, char32_t& codePoint);

void AppendCodePoint(char32_t codePoint, std::string& output);
void AppendCodePoint(char32_t codePoint, std::u16string& output);

// The converters always deliver everything. They answer false when they had to write U+FFFD for what wasn't valid.
bool ConvertUTF8ToUTF16String(std::string_view text, std::u16string& output);
bool ConvertUTF16ToUTF8String(std::u16string_view text, std::string& output);
bool ConvertWideToUTF16String(std::u32string_view text, std::u16string& output);
bool ConvertUTF16ToWideString(std::u16string_view text, std::u32string& output);
bool ConvertWideToUtf8(std::u32string_view text, std::string& output);
bool ConvertUtf8ToWide(std::string_view text, std::u32string& output);

/// A byte a unit, for text that is known to be ASCII.
std::u16string WidenAsciiToUTF16(std::string_view text);
std::string NarrowAsciiToString(std::u16string_view text);

/// Decodes text in a named character set. False, with nothing in the output, when the set isn't known or the text isn't
/// wholly in it. The UTF-8 form is normalised to NFC.
bool ConvertFromCodepageToUTF16(std::string_view text, const std::string& characterSet, std::u16string& output);
bool ConvertFromCodepageToUTF8(std::string_view text, const std::string& characterSet, std::string& output);

/// Guesses the character set of a text, by the Unicode library's name for it; an empty name for ASCII. False, and the name stays, when
/// there is no guess.
bool DetectCharacterEncoding(std::string_view text, std::string& encoding);

/// Whether the Unicode library has its data. The network stack can't start without.
bool InitializeICU();

/// One place where a changed text has another length than its original: where it began in the original, and both lengths.
struct OffsetAdjustment {
    size_t offset, original_length, output_length;
    friend bool operator==(const OffsetAdjustment&, const OffsetAdjustment&) = default;
};
using OffsetAdjustments = std::vector<OffsetAdjustment>;

/// As ConvertUTF8ToUTF16String; the list tells every place where the number of units differs from that of the bytes.
bool DecodeUTF8ToUTF16WithAdjustments(std::string_view text, std::u16string& output, OffsetAdjustments& adjustments);
/// Two changes, one after the other, as one: `second` then leads from the first one's original to the second one's output.
void MergeOffsetAdjustments(const OffsetAdjustments& first, OffsetAdjustments& second);

}  // namespace net
