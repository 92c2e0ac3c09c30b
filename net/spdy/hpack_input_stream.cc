/*
 * Reads prefixes, integers and strings from the front of a header block. A matched prefix stays in
 * the buffer and is only noted as taken; ReadInteger reads the rest of that byte and then drops
 * it, so an integer must follow a prefix.
 */
#include "net/spdy/hpack_input_stream.h"

#include "net/spdy/hpack_huffman_table.h"

namespace net {

bool HpackInputStream::ConsumeIfPrefix(HpackPrefix prefix) {
    if (buffer_.empty() || uint8_t(buffer_.front()) >> (8 - prefix.bit_size) != prefix.bits) return false;
    bit_position_ = prefix.bit_size;
    return true;
}

bool HpackInputStream::ReadInteger(uint32_t* value) {
    if (buffer_.empty()) return false;
    const uint8_t max = 0xFF >> bit_position_;
    bit_position_ = 0;
    uint64_t sum = buffer_.front() & max;
    buffer_.remove_prefix(1);
    if (sum == max) {
        for (int shift = 0;; shift += 7) {
            // Five further bytes carry 35 bits, enough for 32-bit values; a sixth is refused even
            // if it adds nothing.
            if (shift == 35 || buffer_.empty()) return false;
            const uint8_t byte = buffer_.front();
            buffer_.remove_prefix(1);
            sum += uint64_t(byte & 0x7F) << shift;
            if (byte < 0x80) break;
        }
    }
    *value = uint32_t(sum);
    return sum <= UINT32_MAX;
}

bool HpackInputStream::ReadRawString(std::string_view* text) {
    uint32_t length;
    if (!ReadInteger(&length) || length > max_literal_length_ || length > buffer_.size()) return false;
    *text = buffer_.substr(0, length);
    buffer_.remove_prefix(length);
    return true;
}

bool HpackInputStream::ReadHuffmanString(const HpackHuffmanTable& table, std::string* text) {
    uint32_t length;
    if (!ReadInteger(&length) || length > buffer_.size()) return false;
    const std::string_view coded = buffer_.substr(0, length);
    buffer_.remove_prefix(length);
    // The limit applies to the decoded text, which can be longer than its coded bytes.
    return table.Decode(coded, max_literal_length_, text);
}

}  // namespace net
