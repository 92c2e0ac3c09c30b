#pragma once
#include <string>
#include <string_view>
#include <utility>

#include "net/spdy/hpack_input_stream.h"

namespace net {

/// Writes a header block bit by bit.
class HpackOutputStream {
public:
    /// The `count` low bits, 1 to 8 of them.
    void WriteBits(uint8_t bits, int count) {
        const int end = bit_position_ + count;
        if (bit_position_ == 0)
            buffer_ += char(bits << (8 - count));
        else if (end <= 8)
            buffer_.back() |= char(bits << (8 - end));
        else {
            buffer_.back() |= char(bits >> (end - 8));
            buffer_ += char(bits << (16 - end));
        }
        bit_position_ = end % 8;
    }
    void WritePrefix(HpackPrefix prefix) { WriteBits(prefix.bits, prefix.bit_size); }
    /// Only where a byte ends.
    void WriteBytes(std::string_view bytes) { buffer_ += bytes; }
    /// Fills the rest of the byte, and goes on in whole bytes when that is too small.
    void WriteInteger(size_t value) {
        const uint8_t max = 0xFF >> bit_position_;
        const int bits = 8 - bit_position_;
        if (value < max) return WriteBits(uint8_t(value), bits);
        WriteBits(max, bits);
        for (value -= max; value >= 0x80; value >>= 7) buffer_ += char(value | 0x80);
        buffer_ += char(value);
    }
    /// Hands over what was written and starts anew.
    std::string Take() {
        bit_position_ = 0;
        return std::exchange(buffer_, {});
    }

private:
    std::string buffer_;
    int bit_position_ = 0;  // bits used of the last byte; 0 when it is full
};

}  // namespace net
