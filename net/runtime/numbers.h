#pragma once
#include <cstdint>
#include <string>
#include <string_view>

// Numbers as text, the same in every locale. Whole numbers are written by std::to_string.

namespace net {

/// True only when the whole text is one number that fits. The output gets what could be read all the same: 12 of "12a", the
/// nearest limit of what is too large. Leading blanks are skipped but make the result false. The unsigned parsers refuse a
/// minus sign and leave the output alone.
bool ParseInt32(std::string_view text, int32_t& output);
bool ParseUInt32(std::string_view text, uint32_t& output);
bool ParseInt64(std::string_view text, int64_t& output);
bool ParseUInt64(std::string_view text, uint64_t& output);

/// The same for hexadecimal digits of either case, with or without "0x".
bool HexStringToInt32(std::string_view text, int32_t& output);
bool HexStringToUInt32(std::string_view text, uint32_t& output);
bool HexStringToUInt64(std::string_view text, uint64_t& output);

/// The shortest digits that read back as the same number: .5, 100000, 1e+06, -0, Infinity. No zero stands before the point.
std::string FormatDouble(double value);
/// Reads what FormatDouble writes, and "inf" and "nan" in any case. What is too large or too small for a double gives false.
bool ParseDouble(const std::string& text, double& output);

constexpr bool IsDecimalDigit(char c) { return c >= '0' && c <= '9'; }
constexpr bool IsHexDigit(char c) { return IsDecimalDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }
/// 0 for what is no hexadecimal digit.
constexpr int HexDigitValue(char c) { return IsDecimalDigit(c) ? c - '0' : IsHexDigit(c) ? (c | 0x20) - 'a' + 10 : 0; }
std::string EncodeHexUpper(std::string_view bytes);

/// "1.5 kB", "100 kB": for people.
std::u16string FormatByteSize(int64_t bytes);

}  // namespace net
