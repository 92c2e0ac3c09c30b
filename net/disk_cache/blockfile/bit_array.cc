/*
 * Fills and searches ranges of bits a whole word at a time, and takes over raw bytes as its
 * contents.
 */
#include "net/disk_cache/blockfile/bit_array.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace net {

void BitArray::FillRange(int begin, int end, bool value) {
    for (int index = begin; index < end;) {
        const int last = std::min(end, (index / 32 + 1) * 32);
        // Made in 64 bits, as a full word shifts by 32. Filling [30, 35) takes two steps:
        // 0xC0000000 in word 0, then 7 in word 1.
        const uint32_t bits = uint32_t(((uint64_t(1) << (last - index)) - 1) << (index % 32));
        uint32_t& word = words_[size_t(index) / 32];
        word = value ? word | bits : word & ~bits;
        index = last;
    }
}

std::optional<int> BitArray::NextBitWithValue(int index, int limit, bool value) const {
    limit = std::min(limit, size());
    while (index < limit) {
        // Inverted when a clear bit is wanted; the shift drops the bits before index.
        const uint32_t word = words_[size_t(index) / 32], rest = (value ? word : ~word) >> (index % 32);
        if (rest) {
            index += std::countr_zero(rest);
            return index < limit ? std::optional(index) : std::nullopt;
        }
        index = (index / 32 + 1) * 32;
    }
    return std::nullopt;
}

void BitArray::SetBytes(std::string_view bytes) {
    Resize(int(bytes.size()) * 8);
    memcpy(words_.data(), bytes.data(), bytes.size());
}

}  // namespace net
