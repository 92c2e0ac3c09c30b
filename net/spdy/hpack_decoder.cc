/*
 * Turns HPACK blocks into header fields. AppendBlockData gathers the bytes of a block and
 * DecodeBlock then reads them one representation at a time, passing fields through AddField into
 * result_block_. The dynamic part of header_table_ lives on from block to block, so blocks must be
 * decoded in the order they were sent.
 */
#include "net/spdy/hpack_decoder.h"

#include "net/spdy/hpack_huffman_table.h"

namespace net {

constexpr uint32_t kMaxLiteralLength = 16384;
constexpr size_t kMaxBlockSize = 32768;
/// One byte can repeat a field of 4 kB, so a small block could ask for 100 MB.
constexpr size_t kMaxDecodedSize = 1 << 20;

bool HpackDecoder::AppendBlockData(std::string_view bytes) {
    // Written as a subtraction so that a huge piece cannot overflow a sum. A refused piece leaves
    // the earlier ones in the buffer.
    if (bytes.size() > kMaxBlockSize - block_buffer_.size()) return false;
    block_buffer_ += bytes;
    return true;
}

bool HpackDecoder::DecodeBlock() {
    // The results of the last block go, but header_table_ stays, because later blocks refer to its
    // entries.
    result_block_.clear();
    joined_cookie_.clear();
    regular_field_seen_ = false;
    decoded_size_ = 0;
    HpackInputStream input(kMaxLiteralLength, block_buffer_);
    bool good = true;
    while (good && input.HasMore()) good = DecodeRepresentation(&input);
    block_buffer_.clear();
    // Added only when the whole block was good. After a failure result_block_ may hold the fields
    // read so far.
    if (good && !joined_cookie_.empty()) result_block_["cookie"] = joined_cookie_;
    return good;
}

bool HpackDecoder::DecodeRepresentation(HpackInputStream* input) {
    // A match consumes the prefix bits and leaves the rest to the integer: byte 0x82 loses its top
    // bit and gives index 2.
    if (input->ConsumeIfPrefix(kIndexedField)) return DecodeIndexedField(input);
    if (input->ConsumeIfPrefix(kLiteralWithIndexing)) return DecodeLiteralField(input, true);
    if (input->ConsumeIfPrefix(kLiteralWithoutIndexing) || input->ConsumeIfPrefix(kLiteralNeverIndexed)) {
        return DecodeLiteralField(input, false);
    }
    return input->ConsumeIfPrefix(kTableSizeUpdate) && DecodeSizeUpdate(input);
}

bool HpackDecoder::DecodeIndexedField(HpackInputStream* input) {
    uint32_t index;
    if (!input->ReadInteger(&index)) return false;
    const HpackTableEntry* entry = header_table_.EntryAt(index);
    return entry && AddField(entry->name, entry->value);
}

bool HpackDecoder::DecodeLiteralField(HpackInputStream* input, bool insert) {
    std::string_view name, value;
    // The name may still be a view of name_buffer_ while the value is read, hence two buffers. A
    // field that AddField refuses is not put into the table.
    if (!DecodeName(input, &name) || !DecodeString(input, &value_buffer_, &value) || !AddField(name, value)) return false;
    if (insert) header_table_.AddEntry(name, value);  // one that is too large leaves the table empty: no error
    return true;
}

bool HpackDecoder::DecodeSizeUpdate(HpackInputStream* input) {
    uint32_t size;
    // A size equal to the bound is allowed; a larger one fails the block.
    if (!input->ReadInteger(&size) || size > header_table_.settings_size_bound()) return false;
    header_table_.SetMaximumSize(size);
    return true;
}

bool HpackDecoder::DecodeName(HpackInputStream* input, std::string_view* name) {
    uint32_t index;
    if (!input->ReadInteger(&index)) return false;
    // Index 0 means that the name itself follows as a string.
    if (index == 0) return DecodeString(input, &name_buffer_, name);
    const HpackTableEntry* entry = header_table_.EntryAt(index);
    if (entry) *name = entry->name;
    return entry;
}

bool HpackDecoder::DecodeString(HpackInputStream* input, std::string* buffer, std::string_view* text) {
    // Raw text does not go through `buffer`; only Huffman text is decoded into it, and the view
    // then lasts until its next use.
    if (!input->ConsumeIfPrefix(kHuffmanString)) return input->ConsumeIfPrefix(kRawString) && input->ReadRawString(text);
    if (!input->ReadHuffmanString(huffman_table_, buffer)) return false;
    *text = *buffer;
    return true;
}

bool HpackDecoder::AddField(std::string_view name, std::string_view value) {
    decoded_size_ += name.size() + value.size();
    // Checked before anything is stored. Fields of 4096 bytes pass 256 times, and the next one
    // fails.
    if (decoded_size_ > kMaxDecodedSize) return false;

    if (name.starts_with(':')) {
        // Names with a colon have to come before the regular ones. An empty name counts as
        // neither.
        if (regular_field_seen_) return false;
    } else if (!name.empty()) {
        regular_field_seen_ = true;
    }
    if (name == "cookie") {
        // "a=1" and "b=2" become "a=1; b=2". An empty first cookie adds no separator.
        if (!joined_cookie_.empty()) joined_cookie_ += "; ";
        joined_cookie_ += value;
        return true;
    }
    // Values of a repeated name share one entry, parted by a zero byte, in the order they came.
    const auto field = result_block_.find(name);
    if (field == result_block_.end())
        result_block_.emplace(name, value);
    else
        (field->second += '\0') += value;
    return true;
}

}  // namespace net
