/*
 * Turns blocks of header fields into HPACK bytes while keeping a table that the peer's decoder
 * mirrors. A block first announces pending size changes, then its fields are cut into pieces, and
 * a piece is written as an index if the table holds it and as a literal otherwise. Literals with
 * indexing change the table too, so the order of writing decides what later indexes mean. The
 * writers append to one output stream, which is emptied when the block is done.
 */
#include "net/spdy/hpack_encoder.h"

#include <algorithm>
#include <set>
#include <utility>

#include "net/spdy/hpack_huffman_table.h"

namespace net {

std::string HpackEncoder::EncodeHeaders(const SpdyHeaderBlock& block) {
    WriteTableSizeUpdates();
    // The pieces are views into `block`. There are two lists because a decoder refuses a
    // pseudo-header that follows a regular field.
    std::vector<Field> pseudo_headers, regular;
    for (const auto& [name, value] : block) {
        if (name == "cookie")
            SplitCookie({name, value}, &regular);
        else
            SplitAtNul({name, value}, name.starts_with(':') ? &pseudo_headers : &regular);
    }
    // Paths and the like are seldom asked for twice: they would only push other fields out of the table.
    for (const Field& field : pseudo_headers) {
        if (WriteIfIndexed(field)) continue;
        if (field.name == ":authority")
            WriteLiteralWithIndexing(field);
        else
            WriteLiteralWithoutIndexing(field);
    }
    for (const Field& field : regular) {
        if (!WriteIfIndexed(field)) WriteLiteralWithIndexing(field);
    }
    return output_.Take();
}

std::string HpackEncoder::EncodeHeadersUncompressed(const SpdyHeaderBlock& block) {
    WriteTableSizeUpdates();
    huffman_allowed_ = false;
    for (const auto& [name, value] : block) WriteLiteralWithoutIndexing({name, value});
    huffman_allowed_ = true;
    return output_.Take();
}

void HpackEncoder::ApplyHeaderTableSizeSetting(uint64_t size) {
    size = std::min(size, header_table_.settings_size_bound());
    if (size == header_table_.max_size()) return;
    header_table_.SetMaximumSize(size);
    // Settings of 1024 and then 4096 between two blocks leave 1024 here, and the next block
    // announces both.
    least_untold_size_ = std::min(size, least_untold_size_.value_or(size));
}

/// The least size too, so that the peer drops the same entries: RFC 7541, section 4.2.
void HpackEncoder::WriteTableSizeUpdates() {
    const auto least = std::exchange(least_untold_size_, std::nullopt);
    if (!least) return;
    const auto write = [this](uint64_t size) {
        output_.WritePrefix(kTableSizeUpdate);
        output_.WriteInteger(size);
    };
    if (*least < header_table_.max_size()) write(*least);
    write(header_table_.max_size());
}

void HpackEncoder::SplitAtNul(const Field& field, std::vector<Field>* fields) {
    // The last piece has no NUL behind it: `end` is npos, and substr cuts the overlong count at
    // the end of the text. An empty value still gives one empty piece, so the field isn't lost.
    for (size_t from = 0, end = 0; end != std::string_view::npos; from = end + 1) {
        end = field.value.find('\0', from);
        fields->push_back({field.name, field.value.substr(from, end - from)});
    }
}

/// Each crumb once: those that stay the same from request to request then take a byte. Of two with one name, servers take the first, which
/// is the one that is meant for the page.
void HpackEncoder::SplitCookie(const Field& field, std::vector<Field>* fields) {
    std::set<std::string_view> crumbs;
    for (size_t from = 0, end = 0; end != std::string_view::npos; from = end + 1) {
        // One space after a semicolon belongs to the separator; a space that opens the whole value
        // stays.
        if (from > 0 && field.value.substr(from).starts_with(' ')) ++from;
        end = field.value.find(';', from);
        const std::string_view crumb = field.value.substr(from, end - from);
        if (crumbs.insert(crumb).second) fields->push_back({field.name, crumb});
    }
}

bool HpackEncoder::WriteIfIndexed(const Field& field) {
    const HpackTableEntry* entry = header_table_.FindByNameAndValue(field.name, field.value);
    if (!entry) return false;
    output_.WritePrefix(kIndexedField);
    output_.WriteInteger(header_table_.IndexOfEntry(*entry));
    return true;
}

void HpackEncoder::WriteLiteralWithIndexing(const Field& field) {
    output_.WritePrefix(kLiteralWithIndexing);
    const HpackTableEntry* entry = header_table_.FindByName(field.name);
    // Index 0 says that the name follows as a string. The number is taken before AddEntry, which
    // shifts the numbers and may drop this very entry.
    output_.WriteInteger(entry ? header_table_.IndexOfEntry(*entry) : 0);
    if (!entry) WriteString(field.name);
    WriteString(field.value);
    header_table_.AddEntry(field.name, field.value);
}

void HpackEncoder::WriteLiteralWithoutIndexing(const Field& field) {
    output_.WritePrefix(kLiteralWithoutIndexing);
    output_.WriteInteger(0);
    WriteString(field.name);
    WriteString(field.value);
}

void HpackEncoder::WriteString(std::string_view text) {
    const size_t coded_length = huffman_allowed_ ? huffman_table_.EncodedLength(text) : text.size();
    // A tie goes to the raw form: "b" has a six-bit code, which still fills one byte.
    const bool coded = coded_length < text.size();
    output_.WritePrefix(coded ? kHuffmanString : kRawString);
    output_.WriteInteger(coded ? coded_length : text.size());
    if (coded)
        huffman_table_.Encode(text, &output_);
    else
        output_.WriteBytes(text);
}

}  // namespace net
