/*
 * Supplies the fixed tables of HPACK: the Huffman code and the static header fields. The code is
 * kept as a list of lengths, from which BuildHpackHuffmanCode derives the bits, and
 * SharedHpackHuffmanTable makes a lookup table of them. Both shared tables are built on first use
 * and then handed out by const reference.
 */
#include "net/spdy/hpack_constants.h"

#include <algorithm>
#include <iterator>

#include "net/runtime/logging.h"

namespace net {

/// The code is canonical: shorter codes first, symbols of one length in order. So the lengths tell everything.
// clang-format off
static constexpr uint8_t kCodeLengths[] = {
    13, 23, 28, 28, 28, 28, 28, 28, 28, 24, 30, 28, 28, 30, 28, 28, 28, 28, 28, 28, 28, 28, 30, 28, 28, 28, 28, 28, 28, 28, 28, 28,
    6, 10, 10, 12, 13, 6, 8, 11, 10, 10, 8, 11, 8, 6, 6, 6, 5, 5, 5, 6, 6, 6, 6, 6, 6, 6, 7, 8, 15, 6, 12, 10,
    13, 6, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 7, 8, 7, 8, 13, 19, 13, 14, 6,
    15, 5, 6, 5, 6, 5, 6, 6, 6, 5, 7, 7, 6, 6, 6, 5, 6, 7, 6, 5, 5, 6, 7, 7, 7, 7, 7, 15, 11, 14, 13, 28,
    20, 22, 20, 20, 22, 22, 22, 23, 22, 23, 23, 23, 23, 23, 24, 23, 24, 24, 22, 23, 24, 23, 23, 23, 23, 21, 22, 23, 22, 23, 23, 24,
    22, 21, 20, 22, 22, 23, 23, 21, 23, 22, 22, 24, 21, 22, 23, 23, 21, 21, 22, 21, 23, 22, 23, 23, 20, 22, 22, 22, 23, 22, 22, 23,
    26, 26, 20, 19, 22, 23, 22, 25, 26, 26, 26, 27, 27, 26, 24, 25, 19, 21, 26, 27, 27, 26, 27, 24, 21, 21, 26, 26, 28, 27, 27, 27,
    20, 24, 20, 21, 22, 21, 21, 23, 22, 22, 25, 25, 24, 24, 26, 23, 26, 27, 26, 26, 27, 27, 27, 27, 27, 28, 27, 27, 27, 27, 27, 26,
    30,
};
// clang-format on

static constexpr HpackStaticTable::Row kStaticTable[] = {
    {":authority", ""},
    {":method", "GET"},
    {":method", "POST"},
    {":path", "/"},
    {":path", "/index.html"},
    {":scheme", "http"},
    {":scheme", "https"},
    {":status", "200"},
    {":status", "204"},
    {":status", "206"},
    {":status", "304"},
    {":status", "400"},
    {":status", "404"},
    {":status", "500"},
    {"accept-charset", ""},
    {"accept-encoding", "gzip, deflate"},
    {"accept-language", ""},
    {"accept-ranges", ""},
    {"accept", ""},
    {"access-control-allow-origin", ""},
    {"age", ""},
    {"allow", ""},
    {"authorization", ""},
    {"cache-control", ""},
    {"content-disposition", ""},
    {"content-encoding", ""},
    {"content-language", ""},
    {"content-length", ""},
    {"content-location", ""},
    {"content-range", ""},
    {"content-type", ""},
    {"cookie", ""},
    {"date", ""},
    {"etag", ""},
    {"expect", ""},
    {"expires", ""},
    {"from", ""},
    {"host", ""},
    {"if-match", ""},
    {"if-modified-since", ""},
    {"if-none-match", ""},
    {"if-range", ""},
    {"if-unmodified-since", ""},
    {"last-modified", ""},
    {"link", ""},
    {"location", ""},
    {"max-forwards", ""},
    {"proxy-authenticate", ""},
    {"proxy-authorization", ""},
    {"range", ""},
    {"referer", ""},
    {"refresh", ""},
    {"retry-after", ""},
    {"server", ""},
    {"set-cookie", ""},
    {"strict-transport-security", ""},
    {"transfer-encoding", ""},
    {"user-agent", ""},
    {"vary", ""},
    {"via", ""},
    {"www-authenticate", ""},
};

// Walks the lengths upwards and gives each symbol the next free code, left-aligned in 32 bits. The
// first symbols of 5 bits are '0', '1' and '2', with 0x00000000, 0x08000000 and 0x10000000. After
// ten such codes the first one of 6 bits, the space, gets 0x50000000.
std::vector<HpackHuffmanSymbol> BuildHpackHuffmanCode() {
    std::vector<HpackHuffmanSymbol> symbols(std::size(kCodeLengths));
    // Reaches 2^32 after the last symbol, which needs more than 32 bits; the codes stored before
    // that all fit.
    uint64_t code = 0;
    for (uint8_t length = 1; length <= *std::max_element(std::begin(kCodeLengths), std::end(kCodeLengths)); ++length) {
        // Ascending ids settle the order among equal lengths. Another order would give codes that
        // no peer understands.
        for (size_t id = 0; id < symbols.size(); ++id) {
            if (kCodeLengths[id] != length) continue;
            symbols[id] = {uint32_t(code), length, uint16_t(id)};
            // A code of `length` bits covers this many 32-bit values, so the next code starts
            // right behind them.
            code += uint64_t(1) << (32 - length);
        }
    }
    return symbols;
}

const HpackHuffmanTable& SharedHpackHuffmanTable() {
    // The language runs this initializer once, even if several threads arrive together.
    static const HpackHuffmanTable table = [] {
        HpackHuffmanTable table;
        // The table is filled by this call itself, so Initialize must stay even if the check is
        // ever taken out.
        Check(table.Initialize(BuildHpackHuffmanCode()), "table.Initialize(BuildHpackHuffmanCode())");
        return table;
    }();
    return table;
}

const HpackStaticTable& SharedHpackStaticTable() {
    // The order of the rows is part of the protocol: a peer sends positions, counted from 1, so 2
    // stands for GET. Never sort or extend them.
    static const HpackStaticTable table(kStaticTable);
    return table;
}

}  // namespace net
