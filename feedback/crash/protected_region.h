#pragma once
#include <cstddef>
#include <new>
#include <utility>

namespace dulm::quemba_shunwick {

/// Pages that are read-only except for the moment of a change, so that a program that runs wild can't spoil what its crash report needs.
class ProtectedRegion {
public:
    explicit ProtectedRegion(size_t size);  // writable at first
    ProtectedRegion(const ProtectedRegion&) = delete;
    ~ProtectedRegion();  // destroys nothing that was made in it

    bool isValid() const { return base_ != nullptr; }
    void* allocate(size_t bytes);  // null when it is full or invalid
    template <class T, class... A>
    T* create(A&&... arguments) {
        static_assert(sizeof(T) % alignof(void*) == 0, "the next one would be misaligned");
        void* place = allocate(sizeof(T));
        return place ? new (place) T(std::forward<A>(arguments)...) : nullptr;
    }

    void protect() const;
    void unprotect() const;

    /// Writable for as long as this lives.
    class Opened {
    public:
        explicit Opened(const ProtectedRegion& region) : region_(region) { region.unprotect(); }
        Opened(const Opened&) = delete;
        ~Opened() { region_.protect(); }

    private:
        const ProtectedRegion& region_;
    };

private:
    const size_t size_;
    std::byte* base_ = nullptr;
    size_t used_ = 0;
};

}  // namespace dulm::quemba_shunwick
