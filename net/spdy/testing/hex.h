#pragma once
#include <string>
#include <string_view>

namespace net {

/// "82 86" or "8286" as bytes. Tests only: what isn't a digit is skipped.
inline std::string FromHex(std::string_view text) {
    std::string bytes;
    int high = -1;
    for (char c : text) {
        const size_t digit = std::string_view("0123456789abcdef").find(c);
        if (digit == std::string_view::npos) continue;
        if (high < 0) {
            high = int(digit);
        } else {
            bytes += char(high * 16 + digit);
            high = -1;
        }
    }
    return bytes;
}

inline std::string ToHex(std::string_view bytes) {
    std::string text;
    for (unsigned char byte : bytes) text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text;
}

}  // namespace net
