#pragma once
#include <cstdint>
#include <vector>

namespace net::webp {

/// Recently decoded colors, found again by a few bits of their hash.
class ColorCache {
public:
    ColorCache() = default;
    explicit ColorCache(int hash_bits) : colors_(size_t(1) << hash_bits), hash_shift_(32 - hash_bits) {}

    size_t Size() const { return colors_.size(); }
    void Insert(uint32_t color) { colors_[(0x1e35a7bdu * color) >> hash_shift_] = color; }
    uint32_t Lookup(size_t index) const { return colors_[index]; }

private:
    std::vector<uint32_t> colors_;
    int hash_shift_ = 0;
};

}  // namespace net::webp
