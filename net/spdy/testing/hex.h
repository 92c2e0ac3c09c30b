#pragma once
#include <string>
#include <string_view>

#include "platform/base/encoding.h"

namespace net {

/// "82 86" or "8286" as bytes. Tests only: what isn't a digit is skipped.
inline std::string FromHex(std::string_view text) {
    std::string digits(text);
    std::erase_if(digits, [](char c) { return dulm::hexDigitValue(c) < 0; });
    return dulm::bytesFromHex(digits).value();
}

inline std::string ToHex(std::string_view bytes) { return dulm::lowercaseHex(bytes); }

}  // namespace net
