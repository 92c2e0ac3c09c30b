#pragma once
#include <cstdint>
#include <string_view>

// The hash of Fowler, Noll and Vo (FNV-1a). It finds accidents, not attacks.

namespace net {

using QuicUint128 = unsigned __int128;

constexpr uint64_t Fnv1a64(std::string_view bytes) {
    uint64_t hash = 0xCBF29CE484222325;
    for (const char byte : bytes) hash = (hash ^ uint8_t(byte)) * 0x100000001B3;
    return hash;
}

/// Of both texts, one after the other.
constexpr QuicUint128 Fnv1a128(std::string_view first, std::string_view second = {}) {
    constexpr QuicUint128 prime = (QuicUint128(1) << 88) + 0x13B;
    QuicUint128 hash = QuicUint128(0x6C62272E07BB0142) << 64 | 0x62B821756295C58D;
    for (const std::string_view bytes : {first, second})
        for (const char byte : bytes) hash = (hash ^ uint8_t(byte)) * prime;
    return hash;
}

}  // namespace net
