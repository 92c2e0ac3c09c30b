/*
 * Packs host names and their records into the bits of a PreloadList. Names are reversed and sorted
 * in a map, so that those with a common ending lie side by side, and their characters are counted
 * to give each a Huffman code. TrieWriter then writes the tree from the leaves up, as a node can
 * only give the distances to children whose positions are known. The root therefore comes last,
 * and its position is handed over with the bits. The list of hosts must not be empty, because a
 * node is made from at least one entry.
 */
#include "net/http/transport_security/testing/preload_encoder.h"

#include <algorithm>
#include <bit>
#include <map>
#include <queue>

namespace net {
namespace {

using Bits = std::vector<bool>;

// Highest bit first: 5 in a width of 4 becomes 0101. Bits above the width are lost, so the width
// must fit the value.
void AppendNumber(uint32_t value, uint32_t width, Bits& bits) {
    while (width-- > 0) bits.push_back(value >> width & 1);
}

/// Codes for characters: the more often one occurs, the shorter.
class CharacterCodes {
public:
    // Joins the two rarest entries until one is left, which is the root. Characters must be below
    // 128, as the top bit marks a leaf. At most 128 of them make at most 127 nodes, so the number
    // of a node never has that bit.
    explicit CharacterCodes(const std::map<char, size_t>& occurrences) {
        // A leaf is a character with its top bit set, anything else the number of a node.
        std::priority_queue<std::pair<size_t, uint8_t>, std::vector<std::pair<size_t, uint8_t>>, std::greater<>> waiting;
        for (const auto& [character, count] : occurrences) waiting.push({count, uint8_t(character | 0x80)});
        while (waiting.size() > 1) {
            const auto [zero_count, zero] = waiting.top();
            waiting.pop();
            const auto [one_count, one] = waiting.top();
            waiting.pop();
            tree_ += {char(zero), char(one)};
            // The pair just appended is the new node, and its number is its place in the tree: the
            // first two bytes are node 0.
            waiting.push({zero_count + one_count, uint8_t(tree_.size() / 2 - 1)});
        }
        AssignCodes(waiting.top().second, {});
    }
    const std::string& tree() const { return tree_; }
    void Append(char character, Bits& bits) const {
        const Bits& code = codes_.at(character);
        bits.insert(bits.end(), code.begin(), code.end());
    }

private:
    void AssignCodes(uint8_t node, Bits code) {
        if (node & 0x80) {
            codes_[char(node & 0x7F)] = code;
            return;
        }
        // One code grows and shrinks along the path; a leaf keeps a copy of it.
        for (const bool bit : {false, true}) {
            code.push_back(bit);
            AssignCodes(uint8_t(tree_[size_t(node) * 2 + bit]), code);
            code.pop_back();
        }
    }
    std::string tree_;
    std::map<char, Bits> codes_;
};

/// From names that are written backwards and end in `kEndOfPreloadedName`.
class TrieWriter {
public:
    using Entries = std::map<std::string, PreloadRecord>;
    explicit TrieWriter(const CharacterCodes& codes) : codes_(codes) {}

    /// The node of a range of entries that are the same up to `depth`; its children come before it. Gives its position.
    size_t WriteNode(Entries::const_iterator begin, Entries::const_iterator end, size_t depth) {
        // The entries are sorted, so what the first and the last have in common all between them
        // share too.
        const std::string& first = begin->first;
        const std::string& last = std::prev(end)->first;
        const size_t prefix_begin = depth;
        while (first[depth] == last[depth] && first[depth] != kEndOfPreloadedName) ++depth;

        std::vector<std::pair<char, size_t>> children;
        // A name that ends here is the first of the range, because its end mark 0 sorts before
        // other characters. Keys are unique, so there is just one, and it becomes the node's
        // record, not a child.
        auto child = first[depth] == kEndOfPreloadedName ? std::next(begin) : begin;
        while (child != end) {
            const char character = child->first[depth];
            const auto next = std::find_if(child, end, [&](const auto& entry) { return entry.first[depth] != character; });
            children.emplace_back(character, WriteNode(child, next, depth + 1));
            child = next;
        }

        // Taken after the children are written; earlier, it would be the position of the first of
        // their bits.
        const size_t position = bits_.size();
        bits_.insert(bits_.end(), depth - prefix_begin, true);
        bits_.push_back(false);
        for (size_t i = prefix_begin; i < depth; ++i) codes_.Append(first[i], bits_);
        if (first[depth] == kEndOfPreloadedName) WriteRecord(begin->second);
        for (size_t i = 0; i < children.size(); ++i) {
            codes_.Append(children[i].first, bits_);
            // The first distance goes back from this node, the others forward from child to child.
            // Children at 10 and 50 under a node at 120 give 110 and 40.
            if (i == 0)
                WriteFirstDistance(uint32_t(position - children[0].second));
            else
                WriteDistance(uint32_t(children[i].second - children[i - 1].second));
        }
        codes_.Append(kEndOfPreloadTable, bits_);
        return position;
    }
    const Bits& bits() const { return bits_; }

private:
    void WriteRecord(const PreloadRecord& record) {
        codes_.Append(kEndOfPreloadedName, bits_);
        for (const bool flag : {record.hsts_include_subdomains, record.force_https, record.has_pins}) bits_.push_back(flag);
        if (!record.has_pins) return;
        // Four bits hold pinsets 0 to 15, nine bits hold domains 0 to 511. Larger numbers would
        // lose their upper bits.
        AppendNumber(record.pinset, 4, bits_);
        AppendNumber(record.domain, 9, bits_);
        // Written only when the other flag is off; otherwise the record's value doesn't reach the
        // bits.
        if (!record.hsts_include_subdomains) bits_.push_back(record.pins_include_subdomains);
    }
    void WriteFirstDistance(uint32_t distance) {
        // 110 needs 7 bits and becomes 00111 1101110.
        const auto width = uint32_t(std::bit_width(distance));
        AppendNumber(width, 5, bits_);
        AppendNumber(distance, width, bits_);
    }
    void WriteDistance(uint32_t distance) {
        const auto width = uint32_t(std::bit_width(distance));
        // Up to 127 a distance takes a 0 and 7 bits: 40 is 0 0101000. Longer ones give their width
        // less 8 in 4 bits, so 300 with its 9 bits is 1 0001 100101100.
        bits_.push_back(width > 7);
        if (width > 7) AppendNumber(width - 8, 4, bits_);
        AppendNumber(distance, std::max(width, 7u), bits_);
    }

    const CharacterCodes& codes_;
    Bits bits_;
};

}  // namespace

PreloadList EncodePreloadList(const std::vector<PreloadedHost>& hosts, std::vector<PreloadList::Pinset> pinsets) {
    TrieWriter::Entries entries;
    // The two marks occur in no host's name but need codes too. They also make sure that the tree
    // has at least one node.
    std::map<char, size_t> occurrences{{kEndOfPreloadedName, 1}, {kEndOfPreloadTable, 1}};
    for (const PreloadedHost& host : hosts) {
        // Of two hosts with the same name, the later record stays.
        entries[std::string(host.name.rbegin(), host.name.rend()) + kEndOfPreloadedName] = host.record;
        for (const char character : host.name) ++occurrences[character];
    }
    const CharacterCodes codes(occurrences);
    TrieWriter writer(codes);
    PreloadList list;
    list.root_position = writer.WriteNode(entries.begin(), entries.end(), 0);
    list.trie_bits = writer.bits().size();
    list.trie.resize((list.trie_bits + 7) / 8);
    // The first bit is the top one of its byte: bit 10 goes to byte 1, shifted by 5. The bytes
    // start as zeros, so setting bits is enough.
    for (size_t i = 0; i < list.trie_bits; ++i) list.trie[i / 8] = char(list.trie[i / 8] | writer.bits()[i] << (7 - i % 8));
    list.huffman_tree = codes.tree();
    list.pinsets = std::move(pinsets);
    return list;
}

}  // namespace net
