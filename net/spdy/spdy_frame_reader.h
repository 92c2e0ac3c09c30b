#pragma once
#include <cstdint>
#include <string_view>

namespace net {

/// Reads numbers, high byte first, and texts from a frame. A read past the end gives false, as does every later one.
class SpdyFrameReader {
public:
    explicit SpdyFrameReader(std::string_view bytes) : rest_(bytes) {}

    bool ReadUInt8(uint8_t* value) { return ReadNumber(1, value); }
    bool ReadUInt16(uint16_t* value) { return ReadNumber(2, value); }
    bool ReadUInt24(uint32_t* value) { return ReadNumber(3, value); }
    bool ReadUInt32(uint32_t* value) { return ReadNumber(4, value); }
    bool ReadUInt64(uint64_t* value) { return ReadNumber(8, value); }
    /// A stream id: the bit above it is reserved.
    bool ReadUInt31(uint32_t* value) {
        const bool read = ReadUInt32(value);
        *value &= 0x7FFFFFFF;
        return read;
    }
    /// Texts with their length in front. They point into the frame.
    bool ReadStringPiece16(std::string_view* text) {
        uint16_t length;
        return ReadUInt16(&length) && ReadBytes(length, text);
    }
    bool ReadStringPiece32(std::string_view* text) {
        uint32_t length;
        return ReadUInt32(&length) && ReadBytes(length, text);
    }
    bool Seek(size_t count) {
        std::string_view skipped;
        return ReadBytes(count, &skipped);
    }
    std::string_view rest() const { return rest_; }

private:
    template <class Number>
    bool ReadNumber(size_t size, Number* value) {
        *value = 0;
        std::string_view bytes;
        if (!ReadBytes(size, &bytes)) return false;
        uint64_t number = 0;
        for (uint8_t byte : bytes) number = number << 8 | byte;
        *value = Number(number);
        return true;
    }
    bool ReadBytes(size_t count, std::string_view* bytes) {
        if (failed_ || count > rest_.size()) {
            failed_ = true;
            rest_ = {};
            return false;
        }
        *bytes = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return true;
    }

    std::string_view rest_;
    bool failed_ = false;
};

}  // namespace net
