/*
 * Hands out pieces of one anonymous mapping from front to back and switches the protection of the
 * whole mapping at once. Single pieces are never given back.
 */
#include "feedback/crash/protected_region.h"

#include <sys/mman.h>

namespace dulm::quemba_shunwick {

ProtectedRegion::ProtectedRegion(size_t size) : size_(size) {
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory != MAP_FAILED) base_ = static_cast<std::byte*>(memory);
}

ProtectedRegion::~ProtectedRegion() {
    if (base_) munmap(base_, size_);
}

void* ProtectedRegion::allocate(size_t bytes) {
    // Subtracting can't wrap, as used_ never exceeds size_; used_ + bytes could wrap for a huge
    // request and seem to fit.
    if (!base_ || bytes > size_ - used_) return nullptr;
    return base_ + std::exchange(used_, used_ + bytes);
}

void ProtectedRegion::protect() const {
    if (base_) mprotect(base_, size_, PROT_READ);
}

void ProtectedRegion::unprotect() const {
    if (base_) mprotect(base_, size_, PROT_READ | PROT_WRITE);
}

}  // namespace dulm::quemba_shunwick
