#pragma once
#include "platform/system/security.h"

namespace dulm::watch {

/// The name of a message or an asset: its SHA-1 in 27 characters.
inline std::string digestOf(std::string_view bytes) {
    static const char alphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
    std::string text;
    unsigned held = 0;
    int bits = 0;
    for (char byte : sha1(bytes)) {
        held = held << 8 | uint8_t(byte);
        for (bits += 8; bits >= 6; bits -= 6) text += alphabet[held >> (bits - 6) & 63];
    }
    if (bits) text += alphabet[held << (6 - bits) & 63];
    return text;
}

}  // namespace dulm::watch
