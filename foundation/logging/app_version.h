#pragma once
#include <cstdint>

namespace dulm {

/// The application's version, as servers, watch and user are told it.
struct BXRAppVersion {
    static constexpr const char* appVersionString() { return "1.6.10"; }
    static constexpr uint32_t appVersionInteger() { return 10610; }
};

}  // namespace dulm
