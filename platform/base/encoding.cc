/*
 * Writes bytes as hex, base64 or UUID text, and reads the first two back. A decoder gives up on
 * the whole text at the first bad character, never returning part of it. Both base64 directions
 * push bits into `waiting` and count in `bits` how many are still unused; older ones simply shift
 * out at the top.
 */
#include "platform/base/encoding.h"

#include <cstdint>

#include "platform/dispatch/engine.h"

namespace dulm {

static std::string hexWithDigits(std::string_view bytes, const char* digits) {
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const uint8_t byte : bytes) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

std::string lowercaseHex(std::string_view bytes) { return hexWithDigits(bytes, "0123456789abcdef"); }
std::string uppercaseHex(std::string_view bytes) { return hexWithDigits(bytes, "0123456789ABCDEF"); }

int hexDigitValue(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
    if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
    return -1;
}

std::optional<std::string> bytesFromHex(std::string_view text) {
    // Two digits make a byte, so an odd length is an error, while empty text gives empty bytes.
    if (text.size() % 2) return std::nullopt;
    std::string bytes;
    for (size_t i = 0; i < text.size(); i += 2) {
        const int high = hexDigitValue(text[i]);
        const int low = hexDigitValue(text[i + 1]);
        if (high < 0 || low < 0) return std::nullopt;
        bytes += char(high << 4 | low);
    }
    return bytes;
}

static std::string_view base64Digits(Base64 alphabet) {
    return alphabet == Base64::webSafe ? "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_"
                                       : "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
}

std::string base64FromBytes(std::string_view bytes, Base64 alphabet, Padding padding) {
    const std::string_view digits = base64Digits(alphabet);
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    uint32_t waiting = 0;
    int bits = 0;
    for (const uint8_t byte : bytes) {
        waiting = waiting << 8 | byte;
        // For "Ma", the first byte gives T and leaves 2 bits; the second makes them 10, gives W
        // and leaves 4.
        for (bits += 8; bits >= 6; bits -= 6) text += digits[waiting >> (bits - 6) & 63];
    }
    // The 2 or 4 bits left are filled up with zeros on the right: "Ma" ends in E, and padding
    // makes it "TWE=".
    if (bits) text += digits[waiting << (6 - bits) & 63];
    while (padding == Padding::with && text.size() % 4) text += '=';
    return text;
}

std::optional<std::string> bytesFromBase64(std::string_view text, Base64 alphabet) {
    constexpr std::string_view whiteSpace = " \t\r\n";
    const std::string_view digits = base64Digits(alphabet);
    std::string bytes;
    uint32_t waiting = 0;
    int bits = 0;
    // Padding is cut off at the end only, whether complete or not; an equals sign further in is an
    // error. If nothing else is there, `npos + 1` is 0 and the text counts as empty.
    for (const char c : text.substr(0, text.find_last_not_of("= \t\r\n") + 1)) {
        const size_t value = digits.find(c);
        if (value == std::string_view::npos) {
            if (whiteSpace.find(c) == std::string_view::npos) return std::nullopt;
            continue;
        }
        waiting = waiting << 6 | uint32_t(value);
        bits += 6;
        if (bits < 8) continue;
        bits -= 8;
        // The cast keeps the low 8 bits, which drops those already used.
        bytes += char(waiting >> bits);
    }
    if (bits == 6) return std::nullopt;  // a lone digit holds no byte
    return bytes;
}

std::string uuidFromBytes(std::string_view sixteenBytes) {
    std::string text = uppercaseHex(sixteenBytes);
    // Each position counts the dashes put in before it: 13 is 12 digits and one dash.
    for (const size_t dash : {8, 13, 18, 23}) text.insert(dash, "-");
    return text;
}

std::string makeUUID() {
    std::string bytes = randomBytes(16);
    bytes[6] = char((bytes[6] & 0x0f) | 0x40);  // these bits mark it as a random one
    // The fourth group then starts with 8, 9, A or B: 0xff becomes 0xbf.
    bytes[8] = char((bytes[8] & 0x3f) | 0x80);
    return uuidFromBytes(bytes);
}

}  // namespace dulm
