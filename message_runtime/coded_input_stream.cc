/*
 * Holds the parts of the reader that aren't inline: raising, length-prefixed values, nested
 * messages and groups, and skipping. Nested readers go one level deeper, let the message or field
 * set read its own fields, and then use the last tag to tell how it ended: 0 for the end of the
 * input or limit, an end-group tag for a group. A raise leaves depth and limit as they are, since
 * the stream isn't used afterwards.
 */
#include "message_runtime/coded_input_stream.h"

#include <bit>

#include "message_runtime/descriptor.h"
#include "message_runtime/generated_message.h"
#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

// readFixed copies wire bytes straight into numbers, which is right only in this byte order.
static_assert(std::endian::native == std::endian::little);

void PBCodedInputStream::raise(const char* reason, int64_t argument) {
    throw NSException(NSException::parseError, format(reason, argument));
}

void PBCodedInputStream::raiseTruncated() {
    position_ = end_;
    raise("");
}

void PBCodedInputStream::raiseLastTag(uint32_t expected) const {
    throw NSException(NSException::parseError, format("Last tag: %d should be %d", int32_t(lastTag_), int32_t(expected)));
}

// Only the last byte of a varint is below 0x80, so 96 01 05 (hex) counts as two. One cut off at
// the end isn't counted.
uint64_t PBCodedInputStream::countVarints() const {
    return std::count_if(position_, end_, [](uint8_t byte) { return byte < 0x80; });
}

uint32_t PBCodedInputStream::readLength() {
    const uint32_t length = readVarint32();
    need(length);
    return length;
}

std::string PBCodedInputStream::readString() {
    const uint32_t length = readLength();
    const std::string_view text(reinterpret_cast<const char*>(position_), length);
    // Moves on even when the text turns out not to be UTF-8, so the next field is still read from
    // its proper place.
    position_ += length;
    return isValidUtf8(text) ? std::string(text) : std::string();
}

std::optional<Data> PBCodedInputStream::readData() {
    const uint32_t length = readVarint32();
    if (int32_t(length) < 0) return std::nullopt;
    need(length);
    // Shares the input where that keeps little else of it alive.
    const bool isMostOfIt = length >= data_.size() / 2;
    // Of 100 bytes of input, a length of 50 shares and 49 copies. Must come before position_
    // moves, as both ways start from it.
    Data data = isMostOfIt ? data_.subdata(position(), length) : Data(position_, length);
    position_ += length;
    return data;
}

Data PBCodedInputStream::readFieldData() {
    auto data = readData();
    if (!data) raiseTruncated();
    return *std::move(data);
}

void PBCodedInputStream::raiseDepth() const {
    throw NSException(NSException::parseError, format("recursionDepth(%ld) >= %ld", recursionDepth_, deepest));
}

void PBCodedInputStream::raiseMemory() const {
    throw NSException(NSException::parseError, format("%ld bytes want more than %ld of memory", data_.size(), memory_));
}

void PBCodedInputStream::raiseLimit(uint64_t limit) const {
    throw NSException(NSException::invalidArgument, format("byteLimit > oldLimit: %ld > %ld", limit, limit_));
}

void PBCodedInputStream::readMessage(PBGeneratedMessage& message, const PBExtensionRegistry* registry) {
    const uint32_t length = readVarint32();
    if (int32_t(length) < 0) raiseTruncated();
    enter();
    // The limit may lie beyond the data while end_ cannot: with 10 bytes of input, a length of 20
    // read up to position 2 gives limit 22 but end 10. Merging then stops at 10 with tag 0, and
    // only the comparison with limit_ below notices.
    const uint64_t oldLimit = pushLimit(length);
    message.mergeFromCodedInputStream(*this, registry);
    checkLastTagWas(0);
    exit();
    if (position() != limit_) raiseTruncated();  // the input was over before the message was
    popLimit(oldLimit);
}

void PBCodedInputStream::readGroup(uint32_t fieldNumber, PBGeneratedMessage& message, const PBExtensionRegistry* registry) {
    enter();
    message.mergeFromCodedInputStream(*this, registry);
    // A group has no length, so its end tag must carry the same number: for field 3 that is 3 << 3
    // | 4 = 28. Input that ends early leaves 0 and raises too.
    checkLastTagWas(fieldNumber << 3 | PBWireEndGroup);
    exit();
}

void PBCodedInputStream::readUnknownGroup(uint32_t fieldNumber, PBUnknownFieldSet& fields) {
    enter();
    // Paid before merging, so a group that is too costly raises before its contents are read.
    payFor(sizeof(PBField));
    fields.mergeFromCodedInputStream(*this);
    checkLastTagWas(fieldNumber << 3 | PBWireEndGroup);
    exit();
}

bool PBCodedInputStream::skipField(uint32_t tag) {
    switch (tag & 7) {
        case PBWireVarint:
            // Consumes a 64-bit value as well; only the upper bits are dropped, not their bytes.
            readVarint32();
            return true;
        case PBWireFixed64:
            readFixed64();
            return true;
        case PBWireLengthDelimited: {
            const uint32_t length = readLength();
            position_ += length;
            return true;
        }
        case PBWireStartGroup:
            enter();
            skipMessage();
            checkLastTagWas((tag & ~7u) | PBWireEndGroup);
            exit();
            return true;
        case PBWireEndGroup:
            return false;
        case PBWireFixed32:
            readFixed32();
            return true;
        default:
            raise("Invalid tag %d", int32_t(tag));
    }
}

// Stops at tag 0 or at an end-group tag without judging which was right; the caller finds out with
// checkLastTagWas.
void PBCodedInputStream::skipMessage() {
    for (uint32_t tag = readTag(); tag && skipField(tag);) tag = readTag();
}

}  // namespace dulm
