#include "net/url/percent_escape.h"

#include <algorithm>

#include "net/runtime/numbers.h"

namespace net {

void AppendPercentTriplet(unsigned char byte, std::string& output) {
    constexpr char digits[] = "0123456789ABCDEF";
    const char triplet[] = {'%', digits[byte >> 4], digits[byte & 15]};
    output.append(triplet, sizeof triplet);
}

bool DecodePercentTripletAt(std::string_view text, size_t position, unsigned char& byte) {
    if (position + 2 >= text.size() || text[position] != '%') return false;
    const char high = text[position + 1], low = text[position + 2];
    if (!IsHexDigit(high) || !IsHexDigit(low)) return false;
    byte = static_cast<unsigned char>(HexDigitValue(high) << 4 | HexDigitValue(low));
    return true;
}

static bool IsOneOf(std::string_view set, unsigned char c) { return set.find(char(c)) != std::string_view::npos; }

static bool MustEscapeInURL(unsigned char c) { return c <= ' ' || c >= 0x7F || IsOneOf("\"#%<>[\\]^`{|}", c); }
static bool MustEscapeInPath(unsigned char c) { return MustEscapeInURL(c) || c == ':' || c == '?'; }
static bool IsNotASCII(unsigned char c) { return c >= 0x80; }

static std::string Escape(std::string_view text, bool (*must_escape)(unsigned char), bool keep_triplets = false) {
    std::string result;
    result.reserve(text.size());
    unsigned char ignored;
    for (size_t i = 0; i < text.size(); ++i) {
        const bool kept = keep_triplets && DecodePercentTripletAt(text, i, ignored);
        if (!kept && must_escape(static_cast<unsigned char>(text[i])))
            AppendPercentTriplet(static_cast<unsigned char>(text[i]), result);
        else
            result += text[i];
    }
    return result;
}

std::string PercentEscapeForPath(std::string_view text) { return Escape(text, MustEscapeInPath); }
std::string PercentEscapeForURL(std::string_view text) { return Escape(text, MustEscapeInURL, true); }
std::string PercentEscapeNonASCII(std::string_view text) { return Escape(text, IsNotASCII); }

/// The length of an escaped character at the position that could deceive whoever reads the address; 0 when there is none.
static size_t DeceptiveSequenceAt(std::string_view text, size_t position) {
    static constexpr std::string_view deceptive[] = {
        "\xD8\x9C",                                                                                      // Arabic letter mark
        "\xE2\x80\x8E",     "\xE2\x80\x8F",                                                              // direction marks
        "\xE2\x80\xAA",     "\xE2\x80\xAB",     "\xE2\x80\xAC",     "\xE2\x80\xAD",     "\xE2\x80\xAE",  // embeddings, overrides
        "\xE2\x81\xA6",     "\xE2\x81\xA7",     "\xE2\x81\xA8",     "\xE2\x81\xA9",                      // isolates
        "\xF0\x9F\x94\x8F", "\xF0\x9F\x94\x90", "\xF0\x9F\x94\x92", "\xF0\x9F\x94\x93",                  // locks
    };
    std::string bytes;
    for (unsigned char byte; bytes.size() < 4 && DecodePercentTripletAt(text, position + 3 * bytes.size(), byte);) bytes += char(byte);
    for (std::string_view one : deceptive)
        if (bytes.starts_with(one)) return 3 * one.size();
    return 0;
}

static bool MayUnescape(unsigned char byte, uint32_t rules) {
    if (byte >= 0x80) return true;
    if (byte == ' ') return rules & kUnescapeSpaces;
    if (byte < ' ') return rules & kUnescapeControlChars;
    const bool always =
        IsDecimalDigit(char(byte)) || (byte >= 'A' && byte <= 'Z') || (byte >= 'a' && byte <= 'z') || IsOneOf("\"-<>_~", byte);
    return always || (rules & kUnescapeUrlSpecialChars);
}

std::string UnescapeURLComponentWithAdjustments(std::string_view text, uint32_t rules, OffsetAdjustments* adjustments) {
    if (adjustments) adjustments->clear();
    if (!rules) return std::string(text);
    std::string result;
    result.reserve(text.size());
    for (size_t i = 0; i < text.size();) {
        unsigned char byte;
        if (!DecodePercentTripletAt(text, i, byte)) {
            result += text[i] == '+' && (rules & kUnescapeAddSignAsSpace) ? ' ' : text[i];
            ++i;
        } else if (const size_t length = byte >= 0x80 && !(rules & kUnescapeControlChars) ? DeceptiveSequenceAt(text, i) : 0) {
            result += text.substr(i, length);
            i += length;
        } else if (MayUnescape(byte, rules)) {
            result += char(byte);
            if (adjustments) adjustments->push_back({i, 3, 1});
            i += 3;
        } else {
            result += text.substr(i, 3);
            i += 3;
        }
    }
    return result;
}

std::string UnescapeURLComponentWithRules(std::string_view text, uint32_t rules) {
    return UnescapeURLComponentWithAdjustments(text, rules, nullptr);
}

std::u16string UnescapeAndDecodeWithAdjustments(std::string_view text, uint32_t rules, OffsetAdjustments* adjustments) {
    OffsetAdjustments unescaped, decoded;
    std::u16string result;
    if (DecodeUTF8ToUTF16WithAdjustments(UnescapeURLComponentWithAdjustments(text, rules, &unescaped), result, decoded)) {
        MergeOffsetAdjustments(unescaped, decoded);
    } else {
        DecodeUTF8ToUTF16WithAdjustments(text, result, decoded);
    }
    if (adjustments) *adjustments = std::move(decoded);
    return result;
}

std::u16string UnescapeStringWithRules(std::string_view text, uint32_t rules) {
    return UnescapeAndDecodeWithAdjustments(text, rules, nullptr);
}

}  // namespace net
