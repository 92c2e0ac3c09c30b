#pragma once
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace dulm::sm {

void wipe(void* bytes, size_t size);  // in a way that no compiler leaves out

/// Bytes that may be secret: memory that has held them is zeroed before it is given back, also when the buffer grows.
class ByteBuffer {
public:
    ByteBuffer() = default;
    explicit ByteBuffer(std::string_view bytes) : bytes_(bytes.begin(), bytes.end()) {}
    ByteBuffer(const void* bytes, size_t size) : ByteBuffer(std::string_view(static_cast<const char*>(bytes), size)) {}
    explicit ByteBuffer(size_t zeros) : bytes_(zeros) {}
    ByteBuffer(const ByteBuffer&) = default;
    ByteBuffer(ByteBuffer&&) = default;
    ByteBuffer& operator=(ByteBuffer other) {  // never in place: the tail of the old content would stay
        bytes_.swap(other.bytes_);
        return *this;
    }

    static ByteBuffer Concat(std::string_view first, std::string_view second);
    std::optional<ByteBuffer> SubArray(size_t start, size_t length) const;  // none beyond the end, unless the length is 0
    void Append(size_t count, unsigned char byte) { bytes_.insert(bytes_.end(), count, byte); }
    void Prepend(std::string_view bytes) { *this = Concat(bytes, view()); }

    unsigned char* data() { return bytes_.data(); }
    const unsigned char* data() const { return bytes_.data(); }
    size_t size() const { return bytes_.size(); }
    bool empty() const { return bytes_.empty(); }
    std::string_view view() const { return {reinterpret_cast<const char*>(data()), size()}; }

    bool operator==(const ByteBuffer& other) const;  // takes as long whichever byte differs

private:
    template <class T>
    struct WipingAllocator {
        using value_type = T;
        T* allocate(size_t count) { return std::allocator<T>().allocate(count); }
        void deallocate(T* memory, size_t count) {
            wipe(memory, count * sizeof(T));
            std::allocator<T>().deallocate(memory, count);
        }
        bool operator==(const WipingAllocator&) const = default;
    };
    std::vector<unsigned char, WipingAllocator<unsigned char>> bytes_;
};

}  // namespace dulm::sm
