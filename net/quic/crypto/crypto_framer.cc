/*
 * Reads handshake messages from a stream of bytes and writes them in the same layout: a tag, an
 * entry count, a table of tags and end offsets, then the values. ProcessInput buffers what arrives
 * and lets Process go as far as the bytes allow, with state_ and the parsed table kept between
 * calls. A finished message or an error goes to the visitor, which must be set before input comes.
 * ConstructHandshakeMessage sorts its entries because ReadTagsAndLengths accepts only rising tags.
 */
#include "net/quic/crypto/crypto_framer.h"

#include <utility>

#include "net/quic/wire/quic_data_writer.h"

namespace net {
namespace {

constexpr size_t kMaxEntries = 128;
/// Whoever sends the message isn't known yet: it mustn't make us keep more than any handshake needs.
constexpr size_t kMaxValuesLength = 1 << 20;
constexpr size_t kEntrySize = 8;  // a tag, and where its value ends

struct OneMessageVisitor : CryptoFramerVisitor {
    void OnError(CryptoFramer*) override {}
    void OnHandshakeMessage(const CryptoHandshakeMessage& delivered) override {
        // The delivered message is a local of ProcessInput and is gone after the call, so a copy
        // is kept.
        message = std::make_unique<CryptoHandshakeMessage>(delivered);
    }
    std::unique_ptr<CryptoHandshakeMessage> message;
};

}  // namespace

std::unique_ptr<CryptoHandshakeMessage> CryptoFramer::ParseMessage(std::string_view bytes) {
    OneMessageVisitor visitor;
    CryptoFramer framer;
    framer.set_visitor(&visitor);
    // Leftover bytes make the result null. A message cut off right after its tag also leaves the
    // buffer empty, but then the visitor has received nothing.
    const bool is_whole = framer.ProcessInput(bytes) && framer.buffer_.empty();
    return is_whole ? std::move(visitor.message) : nullptr;
}

bool CryptoFramer::ProcessInput(std::string_view bytes) {
    if (error_ != QUIC_NO_ERROR) return false;
    buffer_ += bytes;
    QuicDataReader reader(buffer_);
    const std::optional<CryptoHandshakeMessage> message = Process(&reader);
    // The reader looks into buffer_, so erasing waits until Process is done. What was read goes
    // even if the message is incomplete, since state_ remembers it: of 20 bytes with 8 remaining,
    // 12 are erased.
    buffer_.erase(0, buffer_.size() - reader.Remaining());
    if (error_ != QUIC_NO_ERROR) {
        visitor_->OnError(this);
        return false;
    }
    if (message) visitor_->OnHandshakeMessage(*message);
    return true;
}

std::optional<CryptoHandshakeMessage> CryptoFramer::Process(QuicDataReader* reader) {
    // The steps run on into each other within one call. Each waits until its bytes are there in
    // full before it reads, so a later call can resume at the same step.
    if (state_ == STATE_READING_TAG) {
        if (reader->Remaining() < 4) return std::nullopt;
        QuicTag tag;
        reader->ReadU32(&tag);
        message_.set_tag(tag);
        state_ = STATE_READING_NUM_ENTRIES;
    }
    if (state_ == STATE_READING_NUM_ENTRIES) {
        if (reader->Remaining() < 4) return std::nullopt;
        uint16_t padding;
        reader->ReadNumber(2, &entry_count_);
        reader->ReadU16(&padding);
        if (entry_count_ > kMaxEntries) {
            error_ = QUIC_CRYPTO_TOO_MANY_ENTRIES;
            return std::nullopt;
        }
        state_ = STATE_READING_TAGS_AND_LENGTHS;
    }
    if (state_ == STATE_READING_TAGS_AND_LENGTHS) {
        // Three entries need 24 bytes here. The count was limited above, so the wait is for at
        // most 1024.
        if (reader->Remaining() < entry_count_ * kEntrySize || !ReadTagsAndLengths(reader)) return std::nullopt;
        state_ = STATE_READING_VALUES;
    }
    if (reader->Remaining() < values_length_) return std::nullopt;
    for (const Entry& entry : entries_) {
        std::string_view value;
        reader->ReadView(&value, entry.length);
        message_.SetStringPiece(entry.tag, value);
    }
    state_ = STATE_READING_TAG;
    // The exchange leaves an empty message for the next one to fill.
    return std::exchange(message_, {});
}

bool CryptoFramer::ReadTagsAndLengths(QuicDataReader* reader) {
    entries_.clear();
    values_length_ = 0;
    for (size_t i = 0; i < entry_count_; ++i) {
        QuicTag tag;
        uint32_t end_offset;
        reader->ReadU32(&tag);
        reader->ReadU32(&end_offset);
        // Tags must rise strictly, so comparing with the last one also finds duplicates.
        if (i > 0 && tag == entries_.back().tag) {
            error_ = QUIC_CRYPTO_DUPLICATE_TAG;
        } else if ((i > 0 && tag < entries_.back().tag) || end_offset < values_length_) {
            error_ = QUIC_CRYPTO_TAGS_OUT_OF_ORDER;
        } else if (end_offset > kMaxValuesLength) {
            error_ = QUIC_CRYPTO_INVALID_VALUE_LENGTH;
        }
        if (error_ != QUIC_NO_ERROR) return false;
        // End offsets 4, 4 and 10 give the lengths 4, 0 and 6. An offset below the previous one
        // was refused above, so the difference can't wrap around.
        entries_.push_back({tag, end_offset - values_length_});
        values_length_ = end_offset;
    }
    return true;
}

std::optional<std::string> CryptoFramer::ConstructHandshakeMessage(const CryptoHandshakeMessage& message) {
    std::map<QuicTag, std::string_view> entries(message.tag_value_map().begin(), message.tag_value_map().end());
    std::string padding;
    size_t length = message.size();
    if (length < message.minimum_size()) {
        // A message of 100 bytes with a minimum of 150 gets 42 bytes of padding, as the entry
        // itself takes 8. If only 5 are missing, the padding is empty and the message ends up at
        // 108.
        const size_t missing = message.minimum_size() - length;
        if (missing > kEntrySize) padding.assign(missing - kEntrySize, '-');
        length += kEntrySize + padding.size();
        // The map holds views, so the padding must have its final content by now. A message that
        // already has this tag can't be padded and fails.
        if (!entries.emplace("PAD"_tag, padding).second) return std::nullopt;
    }
    if (entries.size() > kMaxEntries) return std::nullopt;

    std::string bytes(length, '\0');
    QuicDataWriter writer(bytes.size(), bytes.data());
    writer.WriteU32(message.tag());
    writer.WriteU16(uint16_t(entries.size()));
    writer.WriteU16(0);
    size_t end_offset = 0;
    for (const auto& [tag, value] : entries) {
        end_offset += value.size();
        writer.WriteU32(tag);
        writer.WriteU32(uint32_t(end_offset));
    }
    // The values follow in the order of the table, which the offsets rely on.
    for (const auto& [tag, value] : entries) writer.WriteBytes(value);
    return bytes;
}

}  // namespace net
