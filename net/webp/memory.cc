#include "net/webp/memory.h"

#include <cstdlib>

namespace net::webp {

constexpr uint64_t kLargestAllocation = uint64_t(1) << 40;

void* SafeMalloc(uint64_t count, uint64_t size) {
    if (count > 0 && kLargestAllocation / count < size) return nullptr;
    return std::malloc(count * size);
}

void SafeFree::operator()(void* memory) const { std::free(memory); }

}  // namespace net::webp
