/*
 * Gives typed access to the values of a handshake message, which are stored as raw bytes under
 * their tags, and turns the message into bytes or readable text. The typed getters go through
 * GetStringPiece and tell a missing value from a malformed one by their error codes. GetSerialized
 * has CryptoFramer build the bytes and keeps them, so a change to the message has to mark it
 * dirty. DebugString picks a format by tag and can go one level down into a nested config.
 */
#include "net/quic/crypto/crypto_handshake_message.h"

#include "net/quic/crypto/crypto_framer.h"
#include "net/quic/wire/client_address.h"
#include "net/quic/wire/quic_data_reader.h"
#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"

namespace net {
namespace {

std::string TextOfTaglist(const QuicTagVector& tags) {
    std::vector<std::string> texts;
    for (const QuicTag tag : tags) texts.push_back("'" + TagToText(tag) + "'");
    return JoinStrings(texts, ",");
}

std::string TextOfValue(const CryptoHandshakeMessage& message, QuicTag tag, std::string_view value, int indent) {
    // A value that doesn't parse as its tag demands breaks out of the switch and is shown as hex,
    // so malformed messages can be printed too.
    switch (tag) {
        case "ICSL"_tag:
        case "CFCW"_tag:
        case "SFCW"_tag:
        case "IRTT"_tag:
        case "MSPC"_tag:
        case "SRBF"_tag:
        case "SWND"_tag:
            if (uint32_t number; message.GetUint32(tag, &number) == QUIC_NO_ERROR) return std::to_string(number);
            break;
        case "KEXS"_tag:
        case "AEAD"_tag:
        case "COPT"_tag:
        case "PDMD"_tag:
        case "VER"_tag:
            if (QuicTagVector tags; message.GetTaglist(tag, &tags) == QUIC_NO_ERROR) return TextOfTaglist(tags);
            break;
        case "CADR"_tag:
            if (const auto address = DecodeClientAddress(value)) return address->Text();
            break;
        case "SCFG"_tag:
            if (indent > 0) break;  // no config holds another, but a hostile server may nest them without end
            if (const auto config = CryptoFramer::ParseMessage(value)) return "\n" + config->DebugString(indent + 2);
            break;
        case "PAD"_tag:
            return "(" + std::to_string(value.size()) + " bytes of padding)";
        case "SNI"_tag:
        case "UAID"_tag:
            return "\"" + std::string(value) + "\"";
    }
    return "0x" + EncodeHexUpper(value);
}

}  // namespace

bool CryptoHandshakeMessage::GetStringPiece(QuicTag tag, std::string_view* value) const {
    const auto found = values_.find(tag);
    // On failure the caller's view is left as it was. On success it points into this message and
    // lasts no longer than the stored value.
    if (found == values_.end()) return false;
    *value = found->second;
    return true;
}

QuicErrorCode CryptoHandshakeMessage::GetTaglist(QuicTag tag, QuicTagVector* tags) const {
    tags->clear();
    std::string_view value;
    if (!GetStringPiece(tag, &value)) return QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND;
    // Ten bytes are refused, and eight give two tags. An empty value is a valid empty list.
    if (value.size() % sizeof(QuicTag) != 0) return QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER;
    QuicDataReader reader(value);
    // The loop ends when no four bytes are left, which the check above makes the exact end.
    for (QuicTag each; reader.ReadU32(&each);) tags->push_back(each);
    return QUIC_NO_ERROR;
}

template <class Number>
QuicErrorCode CryptoHandshakeMessage::GetNumber(QuicTag tag, Number* value) const {
    *value = 0;
    std::string_view bytes;
    if (!GetStringPiece(tag, &bytes)) return QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND;
    // The size must match exactly: a 4-byte value can't be read as a 64-bit number. The caller's
    // number is zero after either error.
    if (bytes.size() != sizeof *value) return QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER;
    QuicDataReader(bytes).ReadNumber(sizeof *value, value);
    return QUIC_NO_ERROR;
}
QuicErrorCode CryptoHandshakeMessage::GetUint32(QuicTag tag, uint32_t* value) const { return GetNumber(tag, value); }
QuicErrorCode CryptoHandshakeMessage::GetUint64(QuicTag tag, uint64_t* value) const { return GetNumber(tag, value); }

// The value is a row of texts, each behind a 3-byte length. For index 1 in a row of "ab" and
// "cde", the first 5 bytes are skipped and "cde" is returned from offset 8.
QuicErrorCode CryptoHandshakeMessage::GetNthValue24(QuicTag tag, size_t index, std::string_view* value) const {
    *value = {};
    std::string_view bytes;
    if (!GetStringPiece(tag, &bytes)) return QUIC_CRYPTO_MESSAGE_PARAMETER_NOT_FOUND;
    QuicDataReader reader(bytes);
    for (size_t i = 0;; ++i) {
        // The end is only looked for between texts, so an index too high is told apart from a text
        // that is cut off. Whatever follows the wanted text isn't checked.
        if (reader.AtEnd()) return QUIC_CRYPTO_MESSAGE_INDEX_NOT_FOUND;
        size_t length;
        std::string_view text;
        if (!reader.ReadNumber(3, &length) || !reader.ReadView(&text, length)) return QUIC_INVALID_CRYPTO_MESSAGE_PARAMETER;
        if (i < index) continue;
        *value = text;
        return QUIC_NO_ERROR;
    }
}

size_t CryptoHandshakeMessage::size() const {
    // This must agree with what ConstructHandshakeMessage writes, which sizes its buffer by it: 8
    // bytes of header and 8 for each entry. Two values of 4 and 10 bytes make 8 + 16 + 14 = 38.
    // The minimum size isn't counted.
    size_t size = 8 + 8 * values_.size();
    for (const auto& [tag, value] : values_) size += value.size();
    return size;
}

void CryptoHandshakeMessage::set_minimum_size(size_t size) {
    // Setting the same size again keeps the serialized bytes.
    if (size == minimum_size_) return;
    minimum_size_ = size;
    MarkDirty();
}

const std::string* CryptoHandshakeMessage::GetSerialized() const {
    // A failure isn't remembered: the result is null and the next call tries again.
    if (!serialized_) serialized_ = CryptoFramer::ConstructHandshakeMessage(*this);
    return serialized_ ? &*serialized_ : nullptr;
}

std::string CryptoHandshakeMessage::DebugString(int indent) const {
    // Each level of indent is two spaces. A config nested in a message at 0 is printed at 2, so
    // its margin is four spaces.
    const std::string margin(size_t(2 * indent), ' ');
    std::string text = margin + TagToText(tag_) + "<\n";
    for (const auto& [tag, value] : values_) text += margin + "  " + TagToText(tag) + ": " + TextOfValue(*this, tag, value, indent) + "\n";
    return text + margin + ">";
}

}  // namespace net
