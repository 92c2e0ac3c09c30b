/*
 * Reads the prefix codes of a picture and turns them into lookup tables. The lengths of a code
 * either follow from one or two named symbols or are prefix coded themselves; BuildPrefixTable
 * then appends a table to the one vector that serves all groups. Only after the last code is read
 * do the groups get pointers into that vector, and the shortcuts are then worked out from the
 * tables.
 */
#include "net/webp/lossless_codes.h"

#include <algorithm>

namespace net::webp {
namespace {

// The lengths of these codes are read from 3 bits each, so 7 is the longest and a single lookup
// finds any of them.
constexpr int kCodeLengthRootBits = 7;
constexpr int kCodeLengthCodes = 19;
constexpr uint8_t kCodeLengthOrder[kCodeLengthCodes] = {17, 18, 0, 1, 2, 3, 4, 5, 16, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

// The length codes above the lengths themselves: they repeat the last length that was not zero, or zero.
constexpr int kFirstRepeatCode = 16;
constexpr uint8_t kDefaultRepeatedLength = 8;
// Code 16 repeats 3 to 6 times, 17 gives 3 to 10 zeros and 18 gives 11 to 138.
constexpr struct { int extra_bits, offset; } kRepeats[] = {{2, 3}, {3, 3}, {7, 11}};

// Five codes of one symbol each. More groups than there are bits for would only cost memory.
constexpr int kSmallestGroupBits = 20;
// The short form can name a symbol up to 255 even in the distance alphabet of 40, so the array of
// lengths needs room for it.
constexpr size_t kLargestSimpleAlphabet = 256;

bool ReadCodeLengths(LosslessBitReader& reader, std::span<uint8_t> lengths) {
    uint8_t length_code_lengths[kCodeLengthCodes] = {};
    const int given = 4 + int(reader.ReadBits(4));
    for (int i = 0; i < given; ++i) length_code_lengths[kCodeLengthOrder[i]] = uint8_t(reader.ReadBits(3));
    std::vector<TableEntry> table;
    if (!BuildPrefixTable(table, kCodeLengthRootBits, length_code_lengths)) return false;

    size_t most_codes = lengths.size();
    if (reader.ReadBits(1)) {
        const int bits = 2 + 2 * int(reader.ReadBits(3));
        most_codes = 2 + reader.ReadBits(bits);
        if (most_codes > lengths.size()) return false;
    }
    uint8_t last_length = kDefaultRepeatedLength;
    // most_codes counts codes, not symbols, so a whole run costs one. Symbols that are not reached
    // keep the zeros the caller put there.
    for (size_t symbol = 0; symbol < lengths.size() && most_codes > 0; --most_codes) {
        reader.FillWindow();
        const TableEntry entry = table[reader.Peek() & ((1 << kCodeLengthRootBits) - 1)];
        reader.Skip(entry.bits);
        if (entry.value < kFirstRepeatCode) {
            lengths[symbol++] = uint8_t(entry.value);
            // Zeros leave it alone: after lengths 5 and 0, the repeat code still gives 5.
            if (entry.value) last_length = uint8_t(entry.value);
            continue;
        }
        const auto& repeat = kRepeats[entry.value - kFirstRepeatCode];
        const size_t count = repeat.offset + reader.ReadBits(repeat.extra_bits);
        if (count > lengths.size() - symbol) return false;
        std::fill_n(lengths.begin() + symbol, count, entry.value == kFirstRepeatCode ? last_length : 0);
        symbol += count;
    }
    return true;
}

// Follows the codes of a whole pixel through the few bits of `prefix`.
CodeGroup::PackedEntry LookUpPixel(const CodeGroup& group, uint32_t prefix) {
    auto look_up = [&](int alphabet, uint32_t bits) { return group.tables[alphabet].entries[bits & group.tables[alphabet].root_mask]; };
    const TableEntry green = look_up(CodeGroup::kGreen, prefix);
    CodeGroup::PackedEntry entry{green.value, green.bits, green.value < kLiteralCodes};
    if (!entry.is_pixel) return entry;
    entry.value <<= 8;
    for (const auto& [alphabet, shift] : {std::pair(CodeGroup::kRed, 16), {CodeGroup::kBlue, 0}, {CodeGroup::kAlpha, 24}}) {
        // Each code starts where the one before ended: after 2 bits of green and 1 of red, blue
        // begins at bit 3.
        const TableEntry color = look_up(alphabet, prefix >> entry.bits);
        entry.value |= uint32_t(color.value) << shift;
        entry.bits += color.bits;
    }
    return entry;
}

void FindShortcuts(CodeGroup& group, int longest_pixel) {
    // The mask is 0 for a table of one entry, which ReadCode makes when a code has a single
    // symbol.
    auto only_symbol = [&](int alphabet) { return group.tables[alphabet].root_mask == 0; };
    auto first_symbol = [&](int alphabet) { return uint32_t(group.tables[alphabet].entries[0].value); };
    group.single_alpha = only_symbol(CodeGroup::kAlpha);
    group.single_literal = group.single_alpha && only_symbol(CodeGroup::kRed) && only_symbol(CodeGroup::kBlue);
    group.single_code = group.single_literal && only_symbol(CodeGroup::kGreen) && first_symbol(CodeGroup::kGreen) < kLiteralCodes;
    if (group.single_alpha) group.literal_bits = first_symbol(CodeGroup::kAlpha) << 24;
    if (group.single_literal) group.literal_bits |= first_symbol(CodeGroup::kRed) << 16 | first_symbol(CodeGroup::kBlue);
    if (group.single_code) group.literal_bits |= first_symbol(CodeGroup::kGreen) << 8;

    // The longest pixel then has at most 5 bits, so a prefix of 6 holds any pixel whole and the
    // root tables are enough.
    group.packed_lookup_on = !group.single_code && longest_pixel < CodeGroup::kPackedBits;
    if (!group.packed_lookup_on) return;
    for (uint32_t prefix = 0; prefix < group.packed_lookup.size(); ++prefix) group.packed_lookup[prefix] = LookUpPixel(group, prefix);
}

}  // namespace

bool LosslessCodes::Read(LosslessBitReader& reader, size_t color_cache_size, size_t group_count) {
    // Checked before anything is allocated: 100 bytes left are 800 bits, enough for 40 groups at
    // most.
    if (group_count > reader.BitsLeft() / kSmallestGroupBits) return false;
    const size_t alphabet_sizes[] = {kLiteralCodes + kLengthCodes + color_cache_size, 256, 256, 256, kDistanceCodes};
    // Holds offsets, not pointers, because tables_ may move in memory while later codes are
    // appended.
    std::vector<std::array<CodeShape, CodeGroup::kAlphabetCount>> shapes(group_count);
    for (auto& codes : shapes) {
        for (int i = 0; i < CodeGroup::kAlphabetCount; ++i) {
            if (!ReadCode(reader, alphabet_sizes[i], codes[i])) return false;
        }
    }

    groups_.resize(group_count);
    for (size_t i = 0; i < group_count; ++i) {
        int longest_pixel = 0;
        for (int alphabet = 0; alphabet < CodeGroup::kAlphabetCount; ++alphabet) {
            const CodeShape& shape = shapes[i][alphabet];
            // A longest code of 3 bits gives the mask 7; longer codes than the root takes still
            // index it with the root's bits.
            groups_[i].tables[alphabet] = {tables_.data() + shape.begin, (1u << std::min(shape.longest, kPrefixRootBits)) - 1};
            if (alphabet != CodeGroup::kDistance) longest_pixel += shape.longest;
        }
        FindShortcuts(groups_[i], longest_pixel);
    }
    return true;
}

bool LosslessCodes::ReadCode(LosslessBitReader& reader, size_t alphabet_size, CodeShape& shape) {
    lengths_.assign(std::max(alphabet_size, kLargestSimpleAlphabet), 0);
    // A symbol beyond the alphabet falls outside this span. If no other is left, there is no table
    // to build and the read fails.
    const std::span<uint8_t> lengths = std::span(lengths_).first(alphabet_size);
    if (reader.ReadBits(1)) {
        const bool has_second = reader.ReadBits(1);
        const bool is_first_long = reader.ReadBits(1);
        lengths_[reader.ReadBits(is_first_long ? 8 : 1)] = 1;
        if (has_second) lengths_[reader.ReadBits(8)] = 1;
    } else if (!ReadCodeLengths(reader, lengths)) {
        return false;
    }
    // Past the end the reader gives zeros, and those could pass for a valid code.
    if (reader.IsPastEnd()) return false;
    // Small codes get small tables: a picture may have very many of them.
    const bool has_one_symbol = std::count(lengths.begin(), lengths.end(), 0) + 1 == std::ptrdiff_t(lengths.size());
    shape.begin = tables_.size();
    shape.longest = has_one_symbol ? 0 : *std::max_element(lengths.begin(), lengths.end());
    return BuildPrefixTable(tables_, std::min(shape.longest, kPrefixRootBits), lengths) > 0;
}

}  // namespace net::webp
