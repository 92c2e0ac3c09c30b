#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace net {

class HpackOutputStream;

/// One code of a Huffman table.
struct HpackHuffmanSymbol {
    uint32_t code;  // left-aligned
    uint8_t length;
    uint16_t id;  // a byte, or 256 for the end of a string
};

/// Codes and decodes the strings of header blocks. Read-only once it is initialised.
///
/// Decoding looks up as many bits at once as a table has: 9 in the first one, up to 6 in each further one. A slot
/// either ends a code and names its own table, or names the table that looks at the bits behind.
class HpackHuffmanTable {
public:
    /// Takes a canonical code, in the order of its symbols. False for anything else; `failed_symbol` then tells where.
    bool Initialize(std::span<const HpackHuffmanSymbol> symbols);
    bool IsInitialized() const { return !code_by_id_.empty(); }
    uint16_t failed_symbol() const { return failed_symbol_; }

    /// Appends whole bytes; the output must stand where a byte ends.
    void Encode(std::string_view text, HpackOutputStream* output) const;
    size_t EncodedLength(std::string_view text) const;
    /// False when the bytes aren't a coded string of at most `max_length` bytes.
    bool Decode(std::string_view coded, size_t max_length, std::string* text) const;

    size_t decode_table_count() const { return decode_tables_.size(); }
    size_t decode_entry_count() const { return decode_entries_.size(); }

private:
    struct DecodeTable {
        uint8_t prefix_bits;  // that led here
        uint8_t index_bits;
        size_t entries_offset;
    };
    struct DecodeEntry {
        uint8_t next_table_index = 0;
        uint8_t length = 0;  // of the code that ends here, or of the longest one that passes; 0: no code does
        uint16_t symbol_id = 0;
    };

    uint8_t AddDecodeTable(int prefix_bits, int index_bits);
    DecodeEntry& EntryFor(uint8_t table_index, uint32_t bits);
    void BuildDecodeTables(std::span<const HpackHuffmanSymbol> by_length);
    void FillShortCodes(const DecodeTable& table);

    std::vector<DecodeTable> decode_tables_;
    std::vector<DecodeEntry> decode_entries_;
    std::vector<uint32_t> code_by_id_;  // right-aligned
    std::vector<uint8_t> bit_length_by_id_;
    uint8_t pad_byte_ = 0;  // begins the longest code: bits that never complete a symbol
    uint16_t failed_symbol_ = 0;
};

}  // namespace net
