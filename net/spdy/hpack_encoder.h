#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "net/spdy/hpack_header_table.h"
#include "net/spdy/hpack_output_stream.h"
#include "net/spdy/spdy_protocol.h"

namespace net {

class HpackHuffmanTable;

/// Encodes the header blocks of one HTTP/2 connection. They must be sent in the order in which they were encoded, and
/// none may be left out, or the peer's table falls out of step.
class HpackEncoder {
public:
    explicit HpackEncoder(const HpackHuffmanTable& huffman_table) : huffman_table_(huffman_table) {}

    std::string EncodeHeaders(const SpdyHeaderBlock& block);
    /// Plain texts only; the table is neither used nor changed.
    std::string EncodeHeadersUncompressed(const SpdyHeaderBlock& block);
    /// The peer's SETTINGS_HEADER_TABLE_SIZE. The table follows it, up to the 4096 bytes that it has at first, and the next
    /// block opens by saying so.
    void ApplyHeaderTableSizeSetting(uint64_t size);
    const HpackHeaderTable& header_table() const { return header_table_; }

private:
    struct Field {
        std::string_view name;
        std::string_view value;
    };

    static void SplitAtNul(const Field& field, std::vector<Field>* fields);
    static void SplitCookie(const Field& field, std::vector<Field>* fields);
    void WriteTableSizeUpdates();
    bool WriteIfIndexed(const Field& field);
    void WriteLiteralWithIndexing(const Field& field);
    void WriteLiteralWithoutIndexing(const Field& field);
    void WriteString(std::string_view text);

    const HpackHuffmanTable& huffman_table_;
    HpackHeaderTable header_table_;
    HpackOutputStream output_;
    bool huffman_allowed_ = true;
    std::optional<uint64_t> least_untold_size_;  // of the table, since the last block
};

}  // namespace net
