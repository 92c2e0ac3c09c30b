/*
 * Cuts allocations off the front of the newest mapping and maps more pages when too little is left
 * there.
 */
#include "feedback/crash/dump/page_arena.h"

#include <sys/mman.h>

#include <new>
#include <utility>

#include "platform/system/process_info.h"

namespace dulm::quemba_shunwick {

PageArena::~PageArena() {
    while (last_) {
        // The link lies in the pages to be unmapped, so it is read first.
        Mapping* mapping = std::exchange(last_, last_->next);
        munmap(mapping, mapping->pages * pageSize());
    }
}

void* PageArena::allocate(size_t bytes) {
    bytes = roundedUp(bytes, alignof(std::max_align_t));
    // What is left of the older mapping is never used again.
    if (bytes > rest_.size()) {
        const size_t size = roundedUp(sizeof(Mapping) + bytes, pageSize());
        void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (memory == MAP_FAILED) return nullptr;
        last_ = new (memory) Mapping{last_, size / pageSize()};
        rest_ = std::span(static_cast<std::byte*>(memory), size).subspan(sizeof(Mapping));
    }
    return std::exchange(rest_, rest_.subspan(bytes)).data();
}

}  // namespace dulm::quemba_shunwick
