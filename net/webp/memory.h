#pragma once
#include <cstdint>
#include <memory>

namespace net::webp {

/// Null when there is no memory, or when it would be more than 1 TiB. The sizes often come from a picture's header.
void* SafeMalloc(uint64_t count, uint64_t size);

struct SafeFree {
    void operator()(void* memory) const;
};

template <class T>
using OwnedArray = std::unique_ptr<T[], SafeFree>;

/// Not cleared: for pixels, which are all written before anybody reads them.
template <class T>
OwnedArray<T> AllocateArray(uint64_t count) {
    return OwnedArray<T>(static_cast<T*>(SafeMalloc(count, sizeof(T))));
}

void CopyPlane(const uint8_t* from, ptrdiff_t from_stride, uint8_t* to, ptrdiff_t to_stride, int width, int height);

}  // namespace net::webp
