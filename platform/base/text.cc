/*
 * Reads numbers from text, cuts and joins text, and converts between UTF-8 and UTF-16, all without
 * a locale. The number readers stop at the first character that doesn't fit instead of failing.
 * UTF-8 is decoded by nextCodePoint, which reports a wrong sequence and moves on by one byte:
 * isValidUtf8 refuses such text, while the conversions write U+FFFD for it. utf16Length counts by
 * the same steps, so it agrees with the length of what utf16FromUtf8 returns.
 */
#include "platform/base/text.h"

#include <charconv>

namespace dulm {

static size_t skipBlanks(std::string_view text) {
    const size_t at = text.find_first_not_of(" \t\r\n\v\f");
    return at == std::string_view::npos ? text.size() : at;
}

int64_t integerFromText(std::string_view text) {
    size_t at = skipBlanks(text);
    const bool negative = at < text.size() && text[at] == '-';
    if (at < text.size() && (text[at] == '-' || text[at] == '+')) ++at;
    int64_t result = 0;
    for (; at < text.size() && text[at] >= '0' && text[at] <= '9'; ++at) {
        const int digit = text[at] - '0';
        // Each digit is added with the sign already on it, because INT64_MIN has no positive
        // counterpart: "-9223372036854775808" is reached without an overflow, and anything beyond
        // ends at the limit.
        if (__builtin_mul_overflow(result, 10, &result) || __builtin_add_overflow(result, negative ? -digit : digit, &result))
            return negative ? INT64_MIN : INT64_MAX;
    }
    return result;
}

double realFromText(std::string_view text) {
    text.remove_prefix(skipBlanks(text));
    // from_chars accepts a minus but no plus. When it finds no number it leaves `result` alone,
    // hence the 0 above.
    if (text.starts_with('+')) text.remove_prefix(1);
    double result = 0;
    std::from_chars(text.data(), text.data() + text.size(), result);
    return result;
}

bool booleanFromText(std::string_view text) {
    size_t at = skipBlanks(text);
    if (at < text.size() && (text[at] == '-' || text[at] == '+')) ++at;
    while (at < text.size() && text[at] == '0') ++at;
    // "007" is true by its 7; "0" runs out of text and "no" stops at a letter outside the list, so
    // both are false.
    return at < text.size() && std::string_view("YyTt123456789").find(text[at]) != std::string_view::npos;
}

std::vector<std::string> split(std::string_view text, std::string_view separator) {
    std::vector<std::string> pieces;
    for (size_t from = 0;;) {
        // An empty separator would be found at `from` again and again without moving on, so it
        // counts as not found and the text stays whole.
        const size_t to = separator.empty() ? std::string_view::npos : text.find(separator, from);
        // For the last piece `to` is npos, and substr cuts the huge count at the end. After a
        // closing separator `from` equals the size, which substr allows: "a," gives "a" and "".
        pieces.emplace_back(text.substr(from, to - from));
        if (to == std::string_view::npos) return pieces;
        from = to + separator.size();
    }
}

std::string join(const std::vector<std::string>& pieces, std::string_view separator) {
    std::string text;
    for (size_t i = 0; i < pieces.size(); ++i) (text += i ? separator : "") += pieces[i];
    return text;
}

std::string trim(std::string_view text, std::string_view characters) {
    const size_t from = text.find_first_not_of(characters);
    if (from == std::string_view::npos) return {};
    return std::string(text.substr(from, text.find_last_not_of(characters) - from + 1));
}

std::string replaceAll(std::string text, std::string_view what, std::string_view with) {
    if (what.empty()) return text;
    return join(split(text, what), with);
}

static char lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }
static char upper(char c) { return c >= 'a' && c <= 'z' ? char(c - 32) : c; }

std::string lowercaseAscii(std::string_view text) {
    std::string result(text);
    for (char& c : result) c = lower(c);
    return result;
}

std::string uppercaseAscii(std::string_view text) {
    std::string result(text);
    for (char& c : result) c = upper(c);
    return result;
}

bool equalIgnoringAsciiCase(std::string_view a, std::string_view b) {
    // The sizes come first, since std::equal reads as many characters from b as a has.
    return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin(), [](char x, char y) { return lower(x) == lower(y); });
}

// UTF

constexpr char32_t replacement = 0xfffd;
constexpr char32_t invalid = invalidCodePoint;

char32_t nextCodePoint(std::string_view text, size_t& at) {
    const auto first = uint8_t(text[at]);
    const size_t start = at++;
    if (first < 0x80) return first;
    // 0x80 to 0xc1 and 0xf5 upwards can't begin a sequence; 0xc0 and 0xc1 could only spell ASCII
    // in two bytes.
    const int more = first >= 0xf0 && first <= 0xf4 ? 3 : first >= 0xe0 && first < 0xf0 ? 2 : first >= 0xc2 && first < 0xe0 ? 1 : 0;
    if (!more || start + more >= text.size()) return invalid;
    char32_t code = first & (0x3f >> more);
    for (int i = 1; i <= more; ++i) {
        const auto byte = uint8_t(text[start + i]);
        if ((byte & 0xc0) != 0x80) return invalid;
        code = code << 6 | (byte & 0x3f);
    }
    // Right in shape but still wrong: overlong forms (0xe0 0x80 0x80 would be 0), surrogates, and
    // codes past U+10FFFF. `at` has moved by one byte only, so the caller goes on right after the
    // first.
    if ((more == 2 && code < 0x800) || (more == 3 && code < 0x10000) || code > 0x10ffff || (code >= 0xd800 && code < 0xe000))
        return invalid;
    at = start + 1 + more;
    return code;
}

bool isValidUtf8(std::string_view text) {
    size_t at = 0;
    for (uint64_t eight; at + sizeof eight <= text.size(); at += sizeof eight) {  // most text is ASCII
        std::memcpy(&eight, text.data() + at, sizeof eight);
        // A high bit in one of the eight bytes means it isn't ASCII. `at` stays before the block,
        // and the loop below takes over from there.
        if (eight & 0x8080808080808080) break;
    }
    while (at < text.size()) {
        if (uint8_t(text[at]) < 0x80) ++at;
        else if (nextCodePoint(text, at) == invalid) return false;
    }
    return true;
}

std::optional<std::string> textFromUtf8(std::string_view bytes) {
    if (!isValidUtf8(bytes)) return std::nullopt;
    return std::string(bytes);
}

void appendUtf8(std::string& text, char32_t code) {
    // invalidCodePoint and lone surrogates end here as U+FFFD, so what is appended is valid UTF-8.
    if (code > 0x10ffff || (code >= 0xd800 && code < 0xe000)) code = replacement;
    if (code < 0x80) {
        text += char(code);
    } else if (code < 0x800) {
        text += {char(0xc0 | code >> 6), char(0x80 | (code & 0x3f))};
    } else if (code < 0x10000) {
        text += {char(0xe0 | code >> 12), char(0x80 | (code >> 6 & 0x3f)), char(0x80 | (code & 0x3f))};
    } else {
        text += {char(0xf0 | code >> 18), char(0x80 | (code >> 12 & 0x3f)), char(0x80 | (code >> 6 & 0x3f)), char(0x80 | (code & 0x3f))};
    }
}

std::u16string utf16FromUtf8(std::string_view text) {
    std::u16string result;
    result.reserve(text.size());
    for (size_t at = 0; at < text.size();) {
        char32_t code = nextCodePoint(text, at);
        if (code == invalid) code = replacement;
        // 0xd7c0 is 0xd800 less 0x40, which takes off the 0x10000 in the same sum: U+1F600 becomes
        // 0xd83d 0xde00.
        if (code < 0x10000)
            result += char16_t(code);
        else
            result += {char16_t(0xd7c0 + (code >> 10)), char16_t(0xdc00 | (code & 0x3ff))};
    }
    return result;
}

std::string utf8FromUtf16(std::u16string_view text) {
    std::string result;
    result.reserve(text.size());
    for (size_t at = 0; at < text.size(); ++at) {
        char32_t code = text[at];
        if (code >= 0xd800 && code < 0xdc00 && at + 1 < text.size() && text[at + 1] >= 0xdc00 && text[at + 1] < 0xe000)
            code = 0x10000 + ((code - 0xd800) << 10) + (text[++at] - 0xdc00);
        appendUtf8(result, code);
    }
    return result;
}

size_t utf16Length(std::string_view text) {
    size_t units = 0;
    for (size_t at = 0; at < text.size();) {
        const char32_t code = nextCodePoint(text, at);
        // invalidCodePoint is above 0x10000 as well, but stands for a single U+FFFD and so for one
        // unit.
        units += code != invalid && code >= 0x10000 ? 2 : 1;
    }
    return units;
}

std::string utf16Substring(std::string_view text, size_t from, size_t count) {
    const std::u16string units = utf16FromUtf8(text);
    // A cut through a surrogate pair leaves a half, which comes back as U+FFFD. Past the end
    // substr would throw, hence the check.
    return from >= units.size() ? std::string() : utf8FromUtf16(std::u16string_view(units).substr(from, count));
}

}  // namespace dulm
