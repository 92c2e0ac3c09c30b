#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace net {

/// Hosts that ask for safe connections before anybody has met them, packed into bits: thousands of them fit into a few pages, and are
/// searched as they lie.
///
/// They are a tree of their names, read from the end. A node is the characters that all names below it share (their number as that many
/// ones and a zero, then each), and a table that leads on by the next character. The names' own ends stand first in it, with what is
/// known of the host. Characters have codes of different lengths.
struct PreloadList {
    std::string trie;
    size_t trie_bits = 0;
    size_t root_position = 0;  // of its first bit
    std::string huffman_tree;  // two bytes a node, for a 0 and a 1: a character with its top bit set, or the number of the next node

    struct Pinset {
        std::vector<std::string> accepted, rejected;  // SHA-1 digests of public keys
    };
    std::vector<Pinset> pinsets;
};

// Characters with a meaning of their own in the tables.
constexpr char kEndOfPreloadedName = 0, kEndOfPreloadTable = 127;

struct PreloadRecord {
    uint32_t pinset = 0, domain = 0;  // the number by which histograms know the domain
    size_t matched_name_offset = 0;   // where the entry's name begins in the host's
    bool hsts_include_subdomains = false, pins_include_subdomains = false;
    bool force_https = false;
    bool has_pins = false;
};

/// What is known of a host or the domains above it. The name is in lower case, without dots at its end. None, too, when the list is
/// damaged.
std::optional<PreloadRecord> DecodePreloadEntry(const PreloadList& list, std::string_view host);

}  // namespace net
