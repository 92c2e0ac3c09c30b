/*
 * Turns the code lengths of a prefix code into the lookup tables that ReadSymbol walks. Lengths
 * are counted and checked first, and the table grows only once they are known to be good. Then
 * symbols are placed by length and value while NextKey steps through their codes. A short code
 * fills every root entry that ends in its bits; longer ones go to second tables appended behind
 * the root.
 */
#include "net/webp/prefix_table.h"

#include <array>

namespace net::webp {
namespace {

using LengthCounts = std::array<int, kLongestPrefixCode + 1>;

// Codes are read lowest bit first, so the next code is found by counting up from the highest bit.
uint32_t NextKey(uint32_t key, int length) {
    // With length 2 the keys run 0, 2, 1, 3. After the last code all bits are set, `step` becomes
    // 0 and the key stays.
    uint32_t step = 1u << (length - 1);
    while (key & step) step >>= 1;
    return step ? (key & (step - 1)) + step : key;
}

// The size of the second table that begins with a code of this length: it must hold all codes with the same root bits.
int SecondTableBits(const LengthCounts& left, int length, int root_bits) {
    // With 8 root bits, one code of 9 bits and two of 10: room 2 - 1 = 1, doubled to 2, less 2 is
    // 0, so the table takes 2 bits.
    int room = 1 << (length - root_bits);
    for (; length < kLongestPrefixCode; ++length, room <<= 1) {
        room -= left[length];
        if (room <= 0) break;
    }
    return length - root_bits;
}

}  // namespace

size_t BuildPrefixTable(std::vector<TableEntry>& table, int root_bits, std::span<const uint8_t> code_lengths) {
    LengthCounts left{};
    for (const uint8_t length : code_lengths) {
        if (length > kLongestPrefixCode) return 0;
        ++left[length];
    }
    const size_t symbol_count = code_lengths.size() - left[0];
    if (symbol_count == 0) return 0;

    const size_t root = table.size();
    const size_t root_size = size_t(1) << root_bits;
    // Has to come before the check for completeness, which a single code of one bit would fail.
    if (symbol_count == 1) {
        size_t symbol = 0;
        while (!code_lengths[symbol]) ++symbol;
        table.resize(root + root_size, {0, uint16_t(symbol)});
        return root_size;
    }

    // Only a complete code fills the tables, and nothing beyond them.
    uint64_t filled = 0;
    // A code of length n covers 2^(15 - n) of the 2^15 patterns: lengths 1, 2, 2 give 16384 + 8192
    // + 8192 = 32768.
    for (int length = 1; length <= kLongestPrefixCode; ++length) filled += uint64_t(left[length]) << (kLongestPrefixCode - length);
    if (filled != 1 << kLongestPrefixCode) return 0;

    std::array<size_t, kLongestPrefixCode + 1> next_of_length{};
    for (int length = 1; length < kLongestPrefixCode; ++length) next_of_length[length + 1] = next_of_length[length] + left[length];
    std::vector<uint16_t> sorted(symbol_count);
    for (size_t symbol = 0; symbol < code_lengths.size(); ++symbol) {
        // Symbols of equal length stay in rising order, as a canonical code demands.
        if (const uint8_t length = code_lengths[symbol]) sorted[next_of_length[length]++] = uint16_t(symbol);
    }

    table.resize(root + root_size);
    size_t second = 0;
    int second_bits = 0;
    uint32_t second_prefix = UINT32_MAX;
    uint32_t key = 0;
    for (const uint16_t symbol : sorted) {
        const int length = code_lengths[symbol];
        if (length <= root_bits) {
            for (size_t i = key; i < root_size; i += size_t(1) << length) table[root + i] = {uint8_t(length), symbol};
        } else {
            const uint32_t prefix = key & (root_size - 1);
            // Codes with the same root bits follow one another, so remembering the last prefix is
            // enough.
            if (prefix != second_prefix) {
                second_prefix = prefix;
                second = table.size();
                second_bits = SecondTableBits(left, length, root_bits);
                table.resize(second + (size_t(1) << second_bits));
                // The distance counts from this root entry, since ReadSymbol adds it to its entry
                // pointer. ReadSymbol also takes off kPrefixRootBits, so a root with second tables
                // must have exactly that many bits.
                table[root + prefix] = {uint8_t(root_bits + second_bits), uint16_t(second - root - prefix)};
            }
            for (size_t i = key >> root_bits; i < size_t(1) << second_bits; i += size_t(1) << (length - root_bits)) {
                table[second + i] = {uint8_t(length - root_bits), symbol};
            }
        }
        // Only now, because SecondTableBits counts the current code among those still to be
        // placed.
        --left[length];
        key = NextKey(key, length);
    }
    return table.size() - root;
}

}  // namespace net::webp
