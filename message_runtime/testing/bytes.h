#pragma once
#include <string>
#include <string_view>

#include "platform/base/format.h"
#include "platform/base/result.h"

namespace dulm {

/// "08 ff" as bytes, and back.
inline Data bytes(std::string_view hex) {
    std::string out;
    for (size_t i = 0; i < hex.size(); i += 2) {
        while (hex[i] == ' ') ++i;
        out += char(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
    }
    return Data(out);
}

inline std::string hex(const Data& data) {
    std::string out;
    for (uint8_t byte : data) out += (out.empty() ? "" : " ") + format("%02x", byte);
    return out;
}

/// The name and reason of what the call raises.
template <class F>
std::string raised(F&& call) {
    try {
        call();
        return "nothing";
    } catch (const NSException& exception) { return exception.name() + ": " + exception.reason(); }
}

}  // namespace dulm
