#pragma once
#include <string>
#include <string_view>

#include "net/spdy/hpack_header_table.h"
#include "net/spdy/hpack_input_stream.h"
#include "net/spdy/spdy_protocol.h"

namespace net {

/// Decodes the header blocks of one HTTP/2 connection, in the order in which they arrive. After a failure the
/// connection can't go on: its table may have missed a change.
class HpackDecoder {
public:
    explicit HpackDecoder(const HpackHuffmanTable& huffman_table) : huffman_table_(huffman_table) {}

    /// Adds a fragment of the current block. False when the block gets too long.
    bool AppendBlockData(std::string_view bytes);
    /// Decodes the block, which is complete now.
    bool DecodeBlock();
    /// The fields of the last block, until the next one is decoded.
    const SpdyHeaderBlock& result_block() const { return result_block_; }
    const HpackHeaderTable& header_table() const { return header_table_; }

private:
    bool DecodeRepresentation(HpackInputStream* input);
    bool DecodeIndexedField(HpackInputStream* input);
    bool DecodeLiteralField(HpackInputStream* input, bool insert);
    bool DecodeSizeUpdate(HpackInputStream* input);
    bool DecodeName(HpackInputStream* input, std::string_view* name);
    bool DecodeString(HpackInputStream* input, std::string* buffer, std::string_view* text);
    bool AddField(std::string_view name, std::string_view value);

    const HpackHuffmanTable& huffman_table_;
    HpackHeaderTable header_table_;
    std::string block_buffer_;
    SpdyHeaderBlock result_block_;
    std::string name_buffer_;
    std::string value_buffer_;

    // Of the block being decoded.
    std::string joined_cookie_;
    bool regular_field_seen_ = false;
    size_t decoded_size_ = 0;
};

}  // namespace net
