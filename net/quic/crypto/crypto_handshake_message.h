#pragma once
#include <concepts>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "net/quic/protocol/quic_errors.h"
#include "net/quic/protocol/quic_tag.h"

namespace net {

/// A message of the crypto handshake: a tag ("CHLO", "REJ", …) and a value for each of some other tags.
class CryptoHandshakeMessage {
public:
    using TagValueMap = std::map<QuicTag, std::string>;

    CryptoHandshakeMessage() = default;
    explicit CryptoHandshakeMessage(QuicTag tag) : tag_(tag) {}

    QuicTag tag() const { return tag_; }
    void set_tag(QuicTag tag) { tag_ = tag; }
    const TagValueMap& tag_value_map() const { return values_; }
    void Clear() { *this = {}; }

    // These don't look whether the message was serialized before: MarkDirty says so.
    void SetStringPiece(QuicTag tag, std::string_view value) { values_[tag] = value; }
    void SetValue(QuicTag tag, uint32_t value) { SetVector(tag, std::vector{value}); }
    template <std::unsigned_integral Number>
    void SetVector(QuicTag tag, const std::vector<Number>& numbers) {
        std::string& value = values_[tag];
        value.clear();
        for (const Number number : numbers)
            for (size_t i = 0; i < sizeof number; ++i) value += char(number >> (8 * i));
    }
    void SetTaglist(QuicTag tag, const QuicTagVector& tags) { SetVector(tag, tags); }

    // Each tells QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND or, where the value is malformed, QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER. The
    // result is then empty or 0.
    bool GetStringPiece(QuicTag tag, std::string_view* value) const;
    QuicErrorCode GetTaglist(QuicTag tag, QuicTagVector* tags) const;
    QuicErrorCode GetUint32(QuicTag tag, uint32_t* value) const;
    QuicErrorCode GetUint64(QuicTag tag, uint64_t* value) const;
    /// One of several texts, each with its length in three bytes in front. QUIC_CRYPTO_MESSAGE_INDEX_NOT_FOUND: there are fewer.
    QuicErrorCode GetNthValue24(QuicTag tag, size_t index, std::string_view* value) const;

    size_t size() const;  // serialized, but without padding
    /// The serialized message is padded to at least this many bytes.
    void set_minimum_size(size_t size);
    size_t minimum_size() const { return minimum_size_; }

    /// The same bytes until MarkDirty. Null: it has too many values, or one that stands for padding.
    const std::string* GetSerialized() const;
    void MarkDirty() { serialized_.reset(); }

    /// For people, on several lines.
    std::string DebugString(int indent = 0) const;

private:
    template <class Number>
    QuicErrorCode GetNumber(QuicTag tag, Number* value) const;

    QuicTag tag_ = 0;
    TagValueMap values_;
    size_t minimum_size_ = 0;
    mutable std::optional<std::string> serialized_;
};

}  // namespace net
