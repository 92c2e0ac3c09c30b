/*
 * Checks a canonical Huffman code, builds its tables and uses them to code and decode header
 * strings. Initialize leaves two forms of the code: codes and lengths by symbol for encoding, and
 * chained lookup tables for decoding. Decode follows the chain with the next bits until a slot
 * names its own table, which marks the end of a code. Initialize must have succeeded before
 * strings are coded or decoded.
 */
#include "net/spdy/hpack_huffman_table.h"

#include <algorithm>
#include <tuple>

#include "net/runtime/logging.h"
#include "net/spdy/hpack_output_stream.h"

namespace net {

constexpr int kRootIndexBits = 9;
constexpr int kMaxInnerIndexBits = 6;

bool HpackHuffmanTable::Initialize(std::span<const HpackHuffmanSymbol> symbols) {
    Check(!IsInitialized(), "!IsInitialized()");
    for (size_t i = 0; i < symbols.size(); ++i) {
        // Encoding looks codes up by position, so a symbol's id must be its place in the list.
        if (symbols[i].id != i) {
            failed_symbol_ = uint16_t(i);
            return false;
        }
    }
    std::vector<HpackHuffmanSymbol> by_length(symbols.begin(), symbols.end());
    std::sort(by_length.begin(), by_length.end(),
              [](const auto& a, const auto& b) { return std::tie(a.length, a.id) < std::tie(b.length, b.id); });

    // 64 bits wide, because a complete code ends at 2^32. Two one-bit codes already reach that,
    // and no third code can match it.
    uint64_t expected = 0;  // each code follows the one before
    for (const HpackHuffmanSymbol& symbol : by_length) {
        if (symbol.length < 1 || symbol.length > 32 || symbol.code != expected) {
            failed_symbol_ = symbol.id;
            return false;
        }
        expected = symbol.code + (uint64_t(1) << (32 - symbol.length));
    }
    // Up to seven bits of padding must not complete a symbol, so they are taken from a code of at
    // least eight.
    if (by_length.empty() || by_length.back().length < 8) return false;
    pad_byte_ = by_length.back().code >> 24;

    BuildDecodeTables(by_length);
    for (const HpackHuffmanSymbol& symbol : symbols) {
        code_by_id_.push_back(symbol.code >> (32 - symbol.length));
        bit_length_by_id_.push_back(symbol.length);
    }
    return true;
}

uint8_t HpackHuffmanTable::AddDecodeTable(int prefix_bits, int index_bits) {
    Check(decode_tables_.size() < 255u, "decode_tables_.size() < 255u");
    decode_tables_.push_back({uint8_t(prefix_bits), uint8_t(index_bits), decode_entries_.size()});
    decode_entries_.resize(decode_entries_.size() + (size_t(1) << index_bits));
    return uint8_t(decode_tables_.size() - 1);
}

HpackHuffmanTable::DecodeEntry& HpackHuffmanTable::EntryFor(uint8_t table_index, uint32_t bits) {
    const DecodeTable& table = decode_tables_[table_index];
    // The left shift drops the bits that led here, the right shift keeps the table's own. With
    // prefix 9 and index 6 these are the tenth to fifteenth bits.
    return decode_entries_[table.entries_offset + (bits << table.prefix_bits >> (32 - table.index_bits))];
}

/// Longest codes first: the first one that passes through a slot tells how large the table behind it must be.
void HpackHuffmanTable::BuildDecodeTables(std::span<const HpackHuffmanSymbol> by_length) {
    AddDecodeTable(0, kRootIndexBits);
    for (auto symbol = by_length.rbegin(); symbol != by_length.rend(); ++symbol) {
        uint8_t table = 0;
        while (true) {
            const int reach = decode_tables_[table].prefix_bits + decode_tables_[table].index_bits;
            if (reach >= symbol->length) break;
            if (EntryFor(table, symbol->code).length == 0) {
                // A 30-bit code passes reaches of 9, 15, 21 and 27, and its last table needs only
                // 3 bits. The slot is looked up again below, since adding a table may move all
                // slots.
                const uint8_t next = AddDecodeTable(reach, std::min(kMaxInnerIndexBits, symbol->length - reach));
                EntryFor(table, symbol->code) = {next, symbol->length, 0};
            }
            table = EntryFor(table, symbol->code).next_table_index;
        }
        EntryFor(table, symbol->code) = {table, symbol->length, symbol->id};
    }
    for (const DecodeTable& table : decode_tables_) FillShortCodes(table);
}

/// A code shorter than a table's reach owns every slot that begins with it.
void HpackHuffmanTable::FillShortCodes(const DecodeTable& table) {
    const int reach = table.prefix_bits + table.index_bits;
    DecodeEntry* entries = &decode_entries_[table.entries_offset];
    for (size_t i = 0, count = size_t(1) << table.index_bits; i < count;) {
        const DecodeEntry entry = entries[i];
        // In the root table, with a reach of 9, a five-bit code owns 2^4 = 16 slots. The loop
        // skips over those it has filled.
        const size_t owned = entry.length > 0 && entry.length < reach ? size_t(1) << (reach - entry.length) : 1;
        std::fill_n(entries + i, owned, entry);
        i += owned;
    }
}

void HpackHuffmanTable::Encode(std::string_view text, HpackOutputStream* output) const {
    uint64_t bits = 0;
    int count = 0;  // of the low bits not written yet; below 8 between symbols
    for (uint8_t byte : text) {
        // At most 7 waiting bits and 32 new ones fit easily. Bits already written move up and are
        // cut off by the cast.
        bits = bits << bit_length_by_id_[byte] | code_by_id_[byte];
        for (count += bit_length_by_id_[byte]; count >= 8; count -= 8) output->WriteBits(uint8_t(bits >> (count - 8)), 8);
    }
    // For "a", 00011, the low three bits come from the padding: 00011111.
    if (count > 0) output->WriteBits(uint8_t(bits << (8 - count) | pad_byte_ >> count), 8);
}

size_t HpackHuffmanTable::EncodedLength(std::string_view text) const {
    size_t bits = 0;
    for (uint8_t byte : text) bits += bit_length_by_id_[byte];
    return (bits + 7) / 8;
}

bool HpackHuffmanTable::Decode(std::string_view coded, size_t max_length, std::string* text) const {
    text->clear();
    uint64_t window = 0;  // the next bits, left-aligned, zeros behind them
    int valid = 0;
    for (size_t next = 0;;) {
        // Refilling leaves at least 57 bits unless the input ends, more than the longest code
        // needs.
        for (; valid <= 56 && next < coded.size(); valid += 8) window |= uint64_t(uint8_t(coded[next++])) << (56 - valid);
        const uint32_t bits = uint32_t(window >> 32);
        uint8_t table_index = 0;
        const DecodeEntry* entry = &decode_entries_[bits >> (32 - kRootIndexBits)];
        while (entry->next_table_index != table_index) {
            table_index = entry->next_table_index;
            const DecodeTable& table = decode_tables_[table_index];
            entry = &decode_entries_[table.entries_offset + (bits << table.prefix_bits >> (32 - table.index_bits))];
        }
        // The lookup also sees the zeros behind the input. A code longer than the bits that remain
        // is no symbol, but the end.
        if (entry->length > valid) return valid < 8;  // up to seven bits of padding end the string
        if (entry->length == 0 || text->size() == max_length) return false;
        if (entry->symbol_id < 256) *text += char(entry->symbol_id);
        window <<= entry->length;
        valid -= entry->length;
    }
}

}  // namespace net
