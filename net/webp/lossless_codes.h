#pragma once
#include <array>
#include <cstdint>
#include <vector>

#include "net/webp/lossless_bit_reader.h"
#include "net/webp/prefix_table.h"

namespace net::webp {

// The green symbols: values of green, then prefixes of copy lengths, then colors of the cache.
inline constexpr int kLiteralCodes = 256;
inline constexpr int kLengthCodes = 24;
inline constexpr int kDistanceCodes = 40;

/// The five prefix codes with which a part of the picture is written.
struct CodeGroup {
    enum Alphabet { kGreen, kRed, kBlue, kAlpha, kDistance, kAlphabetCount };
    static constexpr int kPackedBits = 6;

    /// All of a pixel by its first few bits, for groups whose codes are that short.
    struct PackedEntry {
        uint32_t value;  // the pixel, or the green symbol of something else
        uint8_t bits;
        bool is_pixel;
    };

    std::array<PrefixTable, kAlphabetCount> tables{};
    // Where a code has a single symbol it takes no bits, and the symbol stands in literal_bits.
    bool single_alpha = false;
    bool single_literal = false;  // red, blue and alpha
    bool single_code = false;     // green as well
    uint32_t literal_bits = 0;
    bool packed_lookup_on = false;
    std::array<PackedEntry, 1 << kPackedBits> packed_lookup{};
};

/// The prefix codes of one picture, or of one of the small ones within it.
class LosslessCodes {
public:
    LosslessCodes() = default;
    LosslessCodes(LosslessCodes&&) = default;  // groups point into the tables, so there are no copies
    LosslessCodes& operator=(LosslessCodes&&) = default;

    /// False for corrupt data.
    bool Read(LosslessBitReader& reader, size_t color_cache_size, size_t group_count);

    const CodeGroup& Group(size_t index) const { return groups_[index]; }

private:
    struct CodeShape {
        size_t begin;  // in the tables
        int longest;   // 0 for a code of a single symbol
    };
    bool ReadCode(LosslessBitReader& reader, size_t alphabet_size, CodeShape& shape);

    std::vector<uint8_t> lengths_;  // of the code being read
    std::vector<TableEntry> tables_;
    std::vector<CodeGroup> groups_;
};

}  // namespace net::webp
