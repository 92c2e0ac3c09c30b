/*
 * Reads numbers from text and writes them as text. The integer parsers share one template that
 * differs by type and base. FormatDouble takes its digits from std::to_chars and sets the point
 * itself, while ParseDouble leaves the reading to strtod_l and adds stricter checks. A parser that
 * returns false may still have changed its output.
 */
#include "net/runtime/numbers.h"

#include <cerrno>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "net/runtime/strings.h"
#include "platform/base/encoding.h"
#include "platform/base/format.h"

namespace net {

template <class Integer, int base>
static bool ParseInteger(std::string_view text, Integer& output) {
    using Limits = std::numeric_limits<Integer>;
    const std::string_view number = TrimPieceCharacters(text, kAsciiWhitespace, kTrimLeading);
    std::string_view digits = number;
    const bool negative = digits.starts_with('-');
    if (negative && !Limits::is_signed) return false;
    if (negative || digits.starts_with('+')) digits.remove_prefix(1);
    // The prefix goes only when something follows it: "0x" alone is read as 0 and fails at the x.
    // As the sign is already gone, "-0x10" gives -16.
    if (base == 16 && digits.size() > 2 && digits[0] == '0' && (digits[1] == 'x' || digits[1] == 'X')) digits.remove_prefix(2);

    // Set only after a minus sign has been refused, which is why that case leaves the output
    // alone. A lone sign gives 0 and false.
    output = 0;
    if (digits.empty()) return false;
    for (char c : digits) {
        if (!(base == 16 ? IsHexDigit(c) : IsDecimalDigit(c))) return false;
        const Integer digit = Integer(HexDigitValue(c));
        Integer value;
        // Negative numbers are built downwards, since the lowest has no positive counterpart:
        // "-2147483648" goes from -214748364 to -2147483640 and then to -2147483648.
        if (__builtin_mul_overflow(output, Integer(base), &value) ||
            (negative ? __builtin_sub_overflow(value, digit, &value) : __builtin_add_overflow(value, digit, &value))) {
            output = negative ? Limits::min() : Limits::max();
            return false;
        }
        output = value;
    }
    return number.size() == text.size();
}

bool ParseInt32(std::string_view text, int32_t& output) { return ParseInteger<int32_t, 10>(text, output); }
bool ParseUInt32(std::string_view text, uint32_t& output) { return ParseInteger<uint32_t, 10>(text, output); }
bool ParseInt64(std::string_view text, int64_t& output) { return ParseInteger<int64_t, 10>(text, output); }
bool ParseUInt64(std::string_view text, uint64_t& output) { return ParseInteger<uint64_t, 10>(text, output); }
bool HexStringToInt32(std::string_view text, int32_t& output) { return ParseInteger<int32_t, 16>(text, output); }
bool HexStringToUInt32(std::string_view text, uint32_t& output) { return ParseInteger<uint32_t, 16>(text, output); }
bool HexStringToUInt64(std::string_view text, uint64_t& output) { return ParseInteger<uint64_t, 16>(text, output); }

std::string FormatDouble(double value) {
    const std::string sign = std::signbit(value) ? "-" : "";
    if (std::isnan(value)) return sign + "NaN";
    if (std::isinf(value)) return sign + "Infinity";

    // The library finds the shortest digits ("1.25e+02"); where the point goes is up to us.
    char buffer[32];
    const auto end = std::to_chars(buffer, buffer + sizeof buffer, std::fabs(value), std::chars_format::scientific).ptr;
    const std::string_view scientific(buffer, end - buffer);
    const size_t e = scientific.find('e');
    std::string digits(1, scientific[0]);
    // A single digit comes without a point, as in "1e+06", where e is 1 and there is nothing more
    // to take.
    if (e > 1) digits += scientific.substr(2, e - 2);
    int32_t exponent = 0;
    ParseInt32(scientific.substr(e + 1), exponent);

    // For 125 the digits are "125", the exponent 2 and the point 3. 100000 has one digit and point
    // 6, which is just within count + 5; 1000000 has point 7 and becomes "1e+06". At the other end
    // .0001 has point -3 and .00001 has -4, so that one becomes "1e-05".
    const int count = int(digits.size()), point = exponent + 1;  // the value is 0.digits × 10^point
    if (point <= -4 || point > count + 5) {
        if (count > 1) digits.insert(1, ".");
        const std::string power = std::to_string(std::abs(exponent));
        return sign + digits + (exponent < 0 ? "e-" : "e+") + (power.size() < 2 ? "0" : "") + power;
    }
    if (point <= 0) return sign + "." + std::string(-point, '0') + digits;
    if (point < count)
        digits.insert(point, ".");
    else
        digits.append(point - count, '0');
    return sign + digits;
}

bool ParseDouble(const std::string& text, double& output) {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    // The library would read hexadecimal floating notation, which is no number here: "0x1p3" is a 0 and a rest.
    const std::string_view unsignedText = TrimPieceCharacters(text, "+- \t\n\v\f\r", kTrimLeading);
    if (unsignedText.starts_with("0x") || unsignedText.starts_with("0X")) {
        output = 0;
        return false;
    }
    // strtod_l reports a range error through errno but doesn't clear it on success, so it starts
    // from 0 here, and the caller's value is put back afterwards.
    const int before = errno;
    errno = 0;
    char* end;
    output = strtod_l(text.c_str(), &end, plain);
    // Subnormal numbers count as too small even where the library reads them without an error;
    // zero itself passes.
    const bool inRange = errno == 0 && std::fpclassify(output) != FP_SUBNORMAL;
    errno = before;
    if (std::isnan(output)) output = std::copysign(output, 1.0);
    // The end is compared with the size of the text because strtod_l stops at a null character,
    // which a std::string may contain. It also skips leading blanks, hence the look at the first
    // character.
    return inRange && !text.empty() && end == text.c_str() + text.size() && kAsciiWhitespace.find(text[0]) == std::string_view::npos;
}

std::string EncodeHexUpper(std::string_view bytes) { return dulm::uppercaseHex(bytes); }

std::u16string FormatByteSize(int64_t bytes) {
    static constexpr const char* units[] = {" B", " kB", " MB", " GB", " TB", " PB"};
    double size = double(bytes);
    size_t unit = 0;
    // Stops at the last unit, so the largest int64_t reads "8192 PB". Negative sizes are never
    // divided and stay in bytes.
    for (; size >= 1024 && unit < std::size(units) - 1; ++unit) size /= 1024;
    const std::string text = dulm::format(unit > 0 && size < 100 ? "%.1lf%s" : "%.0lf%s", size, units[unit]);
    return {text.begin(), text.end()};
}

}  // namespace net
