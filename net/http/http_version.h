#pragma once
#include <cstdint>

namespace net {

/// The major number in the high half, the minor one in the low half, so that versions compare.
enum class HttpVersion : uint32_t {
    kUnknown = 0,
    k0_9 = 9,
    k1_0 = 0x10000,
    k1_1 = 0x10001,
};

}  // namespace net
