/*
 * Looks up a host in a preloaded list packed as a trie of bits, with characters in a Huffman code.
 * The walk goes from the host's last character to its first, so that a parent domain is met before
 * its subdomains. A node is known by its bit position and holds a shared prefix, then a table of
 * records and children. Malformed data gives no result at all, not even a match found earlier.
 */
#include "net/http/transport_security/preload_list.h"

#include <utility>

namespace net {
namespace {

/// Reads bits, the most significant of each byte first. After what isn't there, all fails.
class PreloadBitReader {
public:
    PreloadBitReader(const PreloadList& list, size_t position) : list_(list), position_(position) {}

    bool has_failed() const { return has_failed_; }
    size_t position() const { return position_; }

    uint32_t NextBit() {
        // Both limits count, as the last byte may hold bits beyond trie_bits. Failure sticks and
        // further bits read as 0, which also ends ReadUnary.
        if (position_ >= list_.trie_bits || position_ / 8 >= list_.trie.size()) has_failed_ = true;
        if (has_failed_) return 0;
        const uint8_t byte = uint8_t(list_.trie[position_ / 8]);
        // Position 10 is in byte 1, shifted right by 5: the third bit from the top.
        return byte >> (7 - position_++ % 8) & 1;
    }
    uint32_t ReadBits(uint32_t count) {
        uint32_t value = 0;
        while (count-- > 0) value = value << 1 | NextBit();
        return value;
    }
    size_t ReadUnary() {
        size_t ones = 0;
        while (NextBit()) ++ones;
        return ones;
    }
    char ReadCharacter() {
        // A node is a pair of bytes and the root is the last pair: in a table of 6 bytes, node 2
        // at bytes 4 and 5. A byte with its top bit set holds a character, any other the number of
        // the next node. Callers must check has_failed() before they use the result.
        size_t node = list_.huffman_tree.size() / 2 - 1;
        while (!has_failed_) {
            const size_t next = node * 2 + NextBit();
            if (next >= list_.huffman_tree.size()) break;
            const uint8_t byte = uint8_t(list_.huffman_tree[next]);
            if (byte & 0x80) return char(byte & 0x7F);
            node = byte;
        }
        has_failed_ = true;
        return kEndOfPreloadTable;
    }

private:
    const PreloadList& list_;
    size_t position_;
    bool has_failed_ = false;
};

PreloadRecord ReadRecord(PreloadBitReader& reader) {
    PreloadRecord record;
    record.hsts_include_subdomains = reader.NextBit();
    record.force_https = reader.NextBit();
    record.has_pins = reader.NextBit();
    record.pins_include_subdomains = record.hsts_include_subdomains;
    if (!record.has_pins) return record;
    record.pinset = reader.ReadBits(4);
    record.domain = reader.ReadBits(9);
    // This bit is stored only when the HSTS flag doesn't already cover subdomains; reading it
    // otherwise would shift all that follows.
    if (!record.hsts_include_subdomains) record.pins_include_subdomains = reader.NextBit();
    return record;
}

/// The first child lies before its parent, the others behind one another.
bool ReadChildPosition(PreloadBitReader& reader, size_t node, std::optional<size_t>& child) {
    // Later children add to the position of the one before, by a number of 7 bits or of 8 to 23.
    // Staying below the parent's position is what makes the walk end.
    if (child) {
        *child += reader.ReadBits(reader.NextBit() ? reader.ReadBits(4) + 8 : 7);
        return *child < node;
    }
    // Five bits give the width of the distance. For a node at 100, width 4 and bits 1100 put the
    // child at 88.
    const size_t distance = reader.ReadBits(reader.ReadBits(5));
    child = node - distance;
    return distance > 0 && distance <= node;
}

}  // namespace

std::optional<PreloadRecord> DecodePreloadEntry(const PreloadList& list, std::string_view host) {
    std::optional<PreloadRecord> best;
    if (list.huffman_tree.empty() || host.empty()) return best;
    size_t node = list.root_position;
    // The characters from here on have been found.
    for (size_t position = host.size();; --position) {
        PreloadBitReader reader(list, node);
        for (size_t prefix = reader.ReadUnary(); prefix > 0; --prefix) {
            const char character = reader.ReadCharacter();
            if (reader.has_failed()) return std::nullopt;
            // The name in the trie differs here, so only a shorter one found earlier can apply.
            if (position == 0 || host[position - 1] != character) return best;
            --position;
        }

        std::optional<size_t> child;
        while (true) {
            const char character = reader.ReadCharacter();
            if (reader.has_failed()) return std::nullopt;
            if (character == kEndOfPreloadTable) return best;
            if (character == kEndOfPreloadedName) {
                PreloadRecord record = ReadRecord(reader);
                if (reader.has_failed()) return std::nullopt;
                record.matched_name_offset = position;
                if (position == 0) return record;
                // A name must begin at a label: "example.com" is no match for "badexample.com",
                // where the character before it is "d".
                if (host[position - 1] != '.') continue;
                record.force_https &= record.hsts_include_subdomains;
                // The longer name wins even when it doesn't cover subdomains: for "a.b.com", such
                // an entry for "b.com" clears what "com" gave.
                best = record.hsts_include_subdomains || record.pins_include_subdomains ? std::optional(record) : std::nullopt;
                continue;
            }
            // Tables are in ascending order, so once past the host's character there is nothing
            // left to find.
            if (position == 0 || host[position - 1] < character) return best;
            // Read even for a child that isn't taken, since the next position counts from it.
            if (!ReadChildPosition(reader, node, child) || reader.has_failed()) return std::nullopt;
            // Leaving the table lets the outer loop's decrement consume this character.
            if (host[position - 1] == character) break;
        }
        node = *child;
    }
}

}  // namespace net
