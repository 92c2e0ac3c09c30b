#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace net {

class HpackHuffmanTable;

/// The bits with which a representation or a string begins, right-aligned. The integer that follows fills the rest
/// of the byte.
struct HpackPrefix {
    uint8_t bits;
    int bit_size;
};

constexpr HpackPrefix kIndexedField{0b1, 1};
constexpr HpackPrefix kLiteralWithIndexing{0b01, 2};
constexpr HpackPrefix kLiteralWithoutIndexing{0b0000, 4};
constexpr HpackPrefix kLiteralNeverIndexed{0b0001, 4};
constexpr HpackPrefix kTableSizeUpdate{0b001, 3};
constexpr HpackPrefix kHuffmanString{0b1, 1};
constexpr HpackPrefix kRawString{0b0, 1};

/// Reads a header block without copying it. A reader that gives false leaves the stream of no further use.
class HpackInputStream {
public:
    HpackInputStream(uint32_t max_literal_length, std::string_view bytes) : max_literal_length_(max_literal_length), buffer_(bytes) {}

    bool HasMore() const { return !buffer_.empty(); }
    /// Takes the prefix when it comes next, and nothing otherwise. Prefixes start on a byte.
    bool ConsumeIfPrefix(HpackPrefix prefix);
    bool ReadInteger(uint32_t* value);
    bool ReadRawString(std::string_view* text);
    bool ReadHuffmanString(const HpackHuffmanTable& table, std::string* text);

private:
    uint32_t max_literal_length_;  // of a string, after decoding
    std::string_view buffer_;
    int bit_position_ = 0;  // bits of the first byte that a prefix has taken
};

}  // namespace net
