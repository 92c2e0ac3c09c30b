#pragma once
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

namespace net {

/// The low bytes of a number, as a text of their own.
inline std::string LittleEndianBytes(uint64_t value, int size = 8) {
    std::string bytes;
    for (int i = 0; i < size; ++i) bytes += char(value >> (8 * i));
    return bytes;
}

/// Writes numbers, low byte first, and bytes into somebody else's buffer. What doesn't fit gives false; the buffer is then of no use.
class QuicDataWriter {
public:
    QuicDataWriter(size_t capacity, char* buffer) : buffer_(buffer), capacity_(capacity) {}

    bool WriteU8(uint8_t value) { return WriteNumber(value, 1); }
    bool WriteU16(uint16_t value) { return WriteNumber(value, 2); }
    bool WriteU32(uint32_t value) { return WriteNumber(value, 4); }
    bool WriteU48(uint64_t value) { return WriteNumber(value, 6); }
    bool WriteU64(uint64_t value) { return WriteNumber(value, 8); }
    /// The low bytes of the value.
    bool WriteNumber(uint64_t value, size_t size) {
        char bytes[8];
        for (size_t i = 0; i < size; ++i) bytes[i] = char(value >> (8 * i));
        return WriteBytes({bytes, size});
    }
    /// Two bytes: below 4096 the value itself, above an exponent (5 bits) and what follows the leading 1 (11 bits). Lower bits are lost,
    /// and what is too large becomes the largest, about 4.4 * 10^12.
    bool WriteUFloat16(uint64_t value) {
        if (value < 4096) return WriteU16(uint16_t(value));
        if (value >= uint64_t(4095) << 30) return WriteU16(0xFFFF);
        const int exponent = 52 - __builtin_clzll(value);  // leaves 12 bits
        return WriteU16(uint16_t((value >> exponent) + (uint64_t(exponent) << 11)));
    }

    bool WritePrefixed16(std::string_view bytes) {  // with its length in front
        return bytes.size() < 65536 && WriteU16(uint16_t(bytes.size())) && WriteBytes(bytes);
    }
    bool WriteBytes(std::string_view bytes) {
        if (bytes.size() > Room()) return false;
        if (!bytes.empty()) std::memcpy(buffer_ + length_, bytes.data(), bytes.size());
        length_ += bytes.size();
        return true;
    }
    bool WriteRepeated(char byte, size_t count) {
        if (count > Room()) return false;
        if (count > 0) std::memset(buffer_ + length_, byte, count);
        length_ += count;
        return true;
    }
    void FillRemaining() { WriteRepeated('\0', Room()); }

    char* data() const { return buffer_; }
    size_t length() const { return length_; }
    size_t Room() const { return capacity_ - length_; }
    std::string_view Written() const { return {buffer_, length_}; }

private:
    char* const buffer_;
    const size_t capacity_;
    size_t length_ = 0;
};

}  // namespace net
