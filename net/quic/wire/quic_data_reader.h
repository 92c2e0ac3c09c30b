#pragma once
#include <cstdint>
#include <cstring>
#include <string_view>

namespace net {

/// Reads numbers, low byte first, and bytes from somebody else's buffer. A read past the end gives false and leaves nothing to read.
class QuicDataReader {
public:
    explicit QuicDataReader(std::string_view bytes) : rest_(bytes) {}

    bool ReadU8(uint8_t* value) { return ReadNumber(1, value); }
    bool ReadU16(uint16_t* value) { return ReadNumber(2, value); }
    bool ReadU32(uint32_t* value) { return ReadNumber(4, value); }
    bool ReadU64(uint64_t* value) { return ReadNumber(8, value); }
    /// Of up to eight bytes. The value is 0 when they aren't there.
    template <class Number>
    bool ReadNumber(size_t size, Number* value) {
        *value = 0;
        std::string_view bytes;
        if (!ReadView(&bytes, size)) return false;
        uint64_t number = 0;
        for (size_t i = size; i-- > 0;) number = number << 8 | uint8_t(bytes[i]);
        *value = Number(number);
        return true;
    }
    /// Two bytes that stand for up to 42 bits: see QuicDataWriter.
    bool ReadUFloat16(uint64_t* value) {
        uint16_t stored;
        *value = 0;
        if (!ReadU16(&stored)) return false;
        const int exponent = stored < 4096 ? 0 : (stored >> 11) - 1;
        *value = (uint64_t(stored) - (uint64_t(exponent) << 11)) << exponent;
        return true;
    }
    bool ReadBytes(void* destination, size_t size) {
        std::string_view bytes;
        if (!ReadView(&bytes, size)) return false;
        if (size > 0) std::memcpy(destination, bytes.data(), size);
        return true;
    }

    // These point into the buffer.
    bool ReadPrefixed16(std::string_view* bytes) {  // with its length in front
        uint16_t length;
        return ReadU16(&length) && ReadView(bytes, length);
    }
    bool ReadView(std::string_view* bytes, size_t size) {
        const bool is_there = size <= rest_.size();
        *bytes = is_there ? rest_.substr(0, size) : std::string_view();
        rest_.remove_prefix(is_there ? size : rest_.size());
        return is_there;
    }
    std::string_view ReadRest() {
        std::string_view bytes;
        ReadView(&bytes, rest_.size());
        return bytes;
    }
    std::string_view PeekRest() const { return rest_; }

    bool AtEnd() const { return rest_.empty(); }
    size_t Remaining() const { return rest_.size(); }

private:
    std::string_view rest_;
};

}  // namespace net
