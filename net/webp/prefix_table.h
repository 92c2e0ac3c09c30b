#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "net/webp/lossless_bit_reader.h"

namespace net::webp {

inline constexpr int kLongestPrefixCode = 15;
inline constexpr int kPrefixRootBits = 8;

/// A symbol and the length of its code; or, for codes longer than the root table's bits, how far on the second table
/// lies and how many bits both take together.
struct TableEntry {
    uint8_t bits;
    uint16_t value;
};

/// Appends the decoding tables of the canonical prefix code with these lengths (0 for symbols without a code). Gives
/// the number of entries, or 0 and appends nothing when the lengths don't make a complete code. A symbol that is
/// alone takes no bits.
size_t BuildPrefixTable(std::vector<TableEntry>& table, int root_bits, std::span<const uint8_t> code_lengths);

/// A code ready for reading. Its root table has no more bits than its longest code, up to kPrefixRootBits.
struct PrefixTable {
    const TableEntry* entries = nullptr;
    uint32_t root_mask = 0;
};

/// Takes a code from the reader's window, at most kLongestPrefixCode bits.
inline uint32_t ReadSymbol(const PrefixTable& table, LosslessBitReader& reader) {
    const TableEntry* entry = table.entries + (reader.Peek() & table.root_mask);
    if (entry->bits > kPrefixRootBits) {
        const int more_bits = entry->bits - kPrefixRootBits;
        reader.Skip(kPrefixRootBits);
        entry += entry->value + (reader.Peek() & ((1 << more_bits) - 1));
    }
    reader.Skip(entry->bits);
    return entry->value;
}

}  // namespace net::webp
