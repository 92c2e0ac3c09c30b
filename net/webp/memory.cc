/*
 * Allocates with a limit on the size, frees with the matching call, and copies planes row by row
 * between different strides.
 */
#include "net/webp/memory.h"

#include <cstdlib>
#include <cstring>

namespace net::webp {

constexpr uint64_t kLargestAllocation = uint64_t(1) << 40;

void* SafeMalloc(uint64_t count, uint64_t size) {
    // Dividing avoids the overflow that count * size could have; a count of 0 skips the division.
    if (count > 0 && kLargestAllocation / count < size) return nullptr;
    return std::malloc(count * size);
}

void SafeFree::operator()(void* memory) const { std::free(memory); }

void CopyPlane(const uint8_t* from, ptrdiff_t from_stride, uint8_t* to, ptrdiff_t to_stride, int width, int height) {
    for (int y = 0; y < height; ++y) std::memcpy(to + y * to_stride, from + y * from_stride, size_t(width));
}

}  // namespace net::webp
