#pragma once
#include <string_view>
#include <vector>

#include "net/spdy/hpack_header_table.h"
#include "net/spdy/hpack_huffman_table.h"

namespace net {

/// The code of RFC 7541, appendix B: 256 bytes and the end of a string.
std::vector<HpackHuffmanSymbol> BuildHpackHuffmanCode();

/// One of each for the whole process, made on first use by whichever thread comes first.
const HpackHuffmanTable& SharedHpackHuffmanTable();
const HpackStaticTable& SharedHpackStaticTable();

}  // namespace net
