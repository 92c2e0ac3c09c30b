#pragma once
#include <cstddef>
#include <cstring>
#include <span>

namespace dulm::quemba_shunwick {

/// Memory for a process whose heap can't be trusted: whole pages straight from the kernel, given back all at once. For one thread.
class PageArena {
public:
    PageArena() = default;
    PageArena(const PageArena&) = delete;
    ~PageArena();

    void* allocate(size_t bytes);  // zeros, aligned for anything; null when the kernel has none

private:
    struct Mapping {
        Mapping* next;
        size_t pages;
    };
    Mapping* last_ = nullptr;
    std::span<std::byte> rest_;  // of the last mapping
};

/// A list of plain values that grows inside an arena.
template <class T>
class ArenaList {
public:
    explicit ArenaList(PageArena& arena) : arena_(arena) {}
    ArenaList(const ArenaList&) = delete;

    [[nodiscard]] bool add(const T& value) {
        if (size_ == capacity_ && !grow()) return false;
        values_[size_++] = value;
        return true;
    }
    std::span<T> all() const { return {values_, size_}; }

private:
    bool grow() {
        const size_t capacity = capacity_ ? 2 * capacity_ : 16;
        void* larger = arena_.allocate(capacity * sizeof(T));
        if (!larger) return false;
        if (values_) std::memcpy(larger, values_, size_ * sizeof(T));
        values_ = static_cast<T*>(larger);
        capacity_ = capacity;
        return true;
    }

    PageArena& arena_;
    T* values_ = nullptr;
    size_t size_ = 0, capacity_ = 0;
};

constexpr size_t roundedUp(size_t number, size_t unit) { return (number + unit - 1) / unit * unit; }

}  // namespace dulm::quemba_shunwick
